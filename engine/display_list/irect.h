/*
 * Keeps a rectangle of whole pixels by its edges; unlike those of the float Rect its sums can
 * overflow, so edges must stay well within the range of int.
 */
#pragma once

#include <algorithm>

#include "engine/display_list/geometry.h"

namespace engine {

// A rectangle of whole pixels.
struct IRect {
  int left = 0;
  int top = 0;
  int right = 0;
  int bottom = 0;

  int Width() const { return right - left; }
  int Height() const { return bottom - top; }
  bool IsEmpty() const { return left >= right || top >= bottom; }
  bool operator==(const IRect&) const = default;

  IRect Intersect(const IRect& other) const {
    const IRect both{std::max(left, other.left), std::max(top, other.top),
                     std::min(right, other.right), std::min(bottom, other.bottom)};
    // Rectangles that don't meet give all zeros, so every empty result compares equal.
    return both.IsEmpty() ? IRect{} : both;
  }
  IRect Outset(int horizontal, int vertical) const {
    return {left - horizontal, top - vertical, right + horizontal, bottom + vertical};
  }
  // Exact up to 16777216 either way; beyond that a float rounds some whole numbers.
  Rect ToRect() const {
    return {static_cast<float>(left), static_cast<float>(top), static_cast<float>(right),
            static_cast<float>(bottom)};
  }
};

}  // namespace engine
