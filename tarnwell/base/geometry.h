/*
 * Plain aggregates whose fields all start at zero; equality compares the floats exactly, without
 * tolerance, so a NaN makes a value unequal to itself.
 */
#pragma once

// Plain geometry in logical pixels.
namespace tarnwell {

struct Size {
  float width = 0;
  float height = 0;

  bool operator==(const Size&) const = default;
};

struct Rect {
  float x = 0;
  float y = 0;
  float width = 0;
  float height = 0;

  bool operator==(const Rect&) const = default;
};

struct EdgeInsets {
  float left = 0;
  float top = 0;
  float right = 0;
  float bottom = 0;

  bool operator==(const EdgeInsets&) const = default;
};

}  // namespace tarnwell
