#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "tarnwell/base/transformation_matrix.h"

// Points, rectangles and mappings of drawing. Coordinates grow to the right and downwards; any
// float may arrive here, so nothing asserts on its values: a rectangle with a NaN edge is empty.
namespace engine {

// A transform as callers hand it over. Drawings are flat, so in the end only its PlaneMatrix
// counts, but turns about the x and y axes add up rightly only while all 16 numbers are kept.
using Matrix = tarnwell::TransformationMatrix;

struct Point {
  float x = 0;
  float y = 0;

  Point operator+(Point other) const { return {x + other.x, y + other.y}; }
  Point operator-(Point other) const { return {x - other.x, y - other.y}; }
  Point operator*(float factor) const { return {x * factor, y * factor}; }
  bool operator==(const Point&) const = default;
  bool IsFinite() const { return std::isfinite(x) && std::isfinite(y); }
};

// Kept by its edges, not its size, for edges may be infinite.
struct Rect {
  float left = 0;
  float top = 0;
  float right = 0;
  float bottom = 0;

  static Rect FromSize(float x, float y, float width, float height) {
    return {x, y, x + width, y + height};
  }
  // Larger than anything that can be drawn, yet safe to add to.
  static constexpr Rect Largest() { return {-1e9f, -1e9f, 1e9f, 1e9f}; }

  float Width() const { return right - left; }
  float Height() const { return bottom - top; }
  Point Center() const { return {(left + right) / 2, (top + bottom) / 2}; }
  bool IsEmpty() const { return !(left < right && top < bottom); }
  bool operator==(const Rect&) const = default;

  bool Contains(Point point) const {
    return point.x >= left && point.x < right && point.y >= top && point.y < bottom;
  }
  Rect Intersect(const Rect& other) const {
    const Rect both{std::max(left, other.left), std::max(top, other.top),
                    std::min(right, other.right), std::min(bottom, other.bottom)};
    return both.IsEmpty() ? Rect{} : both;
  }
  // The smallest rectangle around both; an empty one adds nothing.
  Rect Join(const Rect& other) const {
    if (IsEmpty()) return other;
    if (other.IsEmpty()) return *this;
    return {std::min(left, other.left), std::min(top, other.top), std::max(right, other.right),
            std::max(bottom, other.bottom)};
  }
  Rect Outset(float horizontal, float vertical) const {
    return {left - horizontal, top - vertical, right + horizontal, bottom + vertical};
  }
  Rect Shift(Point by) const { return {left + by.x, top + by.y, right + by.x, bottom + by.y}; }
  // Edges the wrong way round are swapped.
  Rect Sorted() const {
    return {std::min(left, right), std::min(top, bottom), std::max(left, right),
            std::max(top, bottom)};
  }
};

// A rectangle with elliptic corners.
struct RRect {
  enum Corner { kTopLeft, kTopRight, kBottomRight, kBottomLeft };

  Rect rect;
  // Horizontal and vertical radius of each Corner.
  std::array<Point, 4> radii;

  static RRect FromRadius(const Rect& rect, float radius) {
    const Point corner{radius, radius};
    return {rect, {corner, corner, corner, corner}};
  }
  bool operator==(const RRect&) const = default;

  // The same shape with its edges sorted and radii that fit: where two corners need more than an
  // edge has, all radii shrink by one factor.
  RRect Fitted() const;
};

// A mapping of the plane onto itself, with perspective: the point (x, y) goes to
// ((a x + c y + e) / w, (b x + d y + f) / w) where w = g x + h y + i.
struct PlaneMatrix {
  double a = 1, b = 0, c = 0, d = 1, e = 0, f = 0;
  double g = 0, h = 0, i = 1;

  static PlaneMatrix Of(const Matrix& matrix);
  static PlaneMatrix Translate(double x, double y) { return {1, 0, 0, 1, x, y}; }
  static PlaneMatrix Scale(double x, double y) { return {x, 0, 0, y, 0, 0}; }

  // `this` after `first`.
  PlaneMatrix operator*(const PlaneMatrix& first) const;
  // Nothing for a matrix that flattens the plane or has a number that isn't finite.
  std::optional<PlaneMatrix> Inverse() const;
  // Of a plane whose points are all equally far from the viewer: the same picture without
  // perspective. What lies behind him isn't seen.
  PlaneMatrix WithoutPerspective() const;
  bool IsAffine() const { return g == 0 && h == 0 && i == 1; }

  Point Map(Point point) const;
  // The bounds of a mapped rectangle. What perspective puts behind the viewer is left out.
  Rect MapBounds(const Rect& rect) const;
  // How far a unit length is stretched along each axis, for lengths such as a blur.
  Point Stretch() const {
    return {static_cast<float>(std::hypot(a, b)), static_cast<float>(std::hypot(c, d))};
  }
};

}  // namespace engine
