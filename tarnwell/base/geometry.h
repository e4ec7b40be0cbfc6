#pragma once

#include <algorithm>

// Plain geometry in logical pixels.
namespace tarnwell {

struct Point {
  float x = 0;
  float y = 0;

  bool operator==(const Point&) const = default;
};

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

  static constexpr Rect FromEdges(float left, float top, float right, float bottom) {
    return {left, top, right - left, bottom - top};
  }

  constexpr float right() const { return x + width; }
  constexpr float bottom() const { return y + height; }

  // Also true for a rectangle with a NaN in its size.
  constexpr bool IsEmpty() const { return !(width > 0 && height > 0); }

  // Empty when the two only touch.
  constexpr Rect Intersection(const Rect& other) const {
    float left = std::max(x, other.x);
    float top = std::max(y, other.y);
    float new_right = std::min(right(), other.right());
    float new_bottom = std::min(bottom(), other.bottom());
    if (!(left < new_right && top < new_bottom)) return {};
    return FromEdges(left, top, new_right, new_bottom);
  }

  // The smallest rectangle around both; an empty one adds nothing.
  constexpr Rect Union(const Rect& other) const {
    if (other.IsEmpty()) return *this;
    if (IsEmpty()) return other;
    return FromEdges(std::min(x, other.x), std::min(y, other.y), std::max(right(), other.right()),
                     std::max(bottom(), other.bottom()));
  }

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
