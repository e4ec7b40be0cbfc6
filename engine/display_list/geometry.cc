/*
 * Fits rounded rectangles to their edges and reduces a full transform to the nine numbers that
 * count for flat drawings, then combines, inverts and applies them. PlaneMatrix::Of brings
 * mappings without perspective to the form that IsAffine() tests for, with i exactly 1, and
 * Inverse keeps that form, so Map can leave out the division. Values that can't be used end as
 * square corners, no inverse or empty bounds.
 */
#include "engine/display_list/geometry.h"

#include <limits>

namespace engine {

RRect RRect::Fitted() const {
  RRect fitted{rect.Sorted(), radii};
  for (Point& radius : fitted.radii) {
    // A corner needs both radii; this form also turns NaN into a square corner.
    if (!(radius.x > 0 && radius.y > 0)) radius = {};
  }
  // In double, for two large floats may add up to infinity. With an edge of 100 and radii of 80
  // and 120 the factor is 100 / 200, and they become 40 and 60.
  const auto shrink = [](float edge, float one, float other) {
    const double needed = static_cast<double>(one) + other;
    return needed > edge ? edge / needed : 1.0;
  };
  const auto& [top_left, top_right, bottom_right, bottom_left] = fitted.radii;
  const float width = fitted.rect.Width(), height = fitted.rect.Height();
  // The smallest factor goes for all four corners. An infinite radius on a finite edge makes it 0,
  // which turns the finite radii into square corners.
  const double factor = std::min(
      {shrink(width, top_left.x, top_right.x), shrink(width, bottom_left.x, bottom_right.x),
       shrink(height, top_left.y, bottom_left.y), shrink(height, top_right.y, bottom_right.y)});
  if (factor < 1) {
    for (Point& radius : fitted.radii) {
      // Infinite radii shrink by nothing to half an edge.
      const auto scaled = [factor](float value, float edge) {
        return std::isinf(value) ? edge / 2 : static_cast<float>(value * factor);
      };
      radius = {scaled(radius.x, width), scaled(radius.y, height)};
    }
  }
  return fitted;
}

PlaneMatrix PlaneMatrix::Of(const Matrix& matrix) {
  const auto& m = matrix.m;
  PlaneMatrix plane{m[0][0], m[0][1], m[1][0], m[1][1], m[3][0],
                    m[3][1], m[0][3], m[1][3], m[3][3]};
  return plane.g == 0 && plane.h == 0 && plane.i != 1 ? plane.WithoutPerspective() : plane;
}

PlaneMatrix PlaneMatrix::WithoutPerspective() const {
  // Also catches NaN. All points then fall onto the origin, and such a matrix has no inverse.
  if (!(i > 0)) return Scale(0, 0);
  return {a / i, b / i, c / i, d / i, e / i, f / i};
}

PlaneMatrix PlaneMatrix::operator*(const PlaneMatrix& first) const {
  const PlaneMatrix& o = first;
  // Translate(10, 0) * Scale(2, 2) takes x = 1 to 12: it is doubled first and then moved.
  return {
      a * o.a + c * o.b + e * o.g, b * o.a + d * o.b + f * o.g, a * o.c + c * o.d + e * o.h,
      b * o.c + d * o.d + f * o.h, a * o.e + c * o.f + e * o.i, b * o.e + d * o.f + f * o.i,
      g * o.a + h * o.b + i * o.g, g * o.c + h * o.d + i * o.h, g * o.e + h * o.f + i * o.i,
  };
}

std::optional<PlaneMatrix> PlaneMatrix::Inverse() const {
  const double determinant = a * (d * i - f * h) - c * (b * i - f * g) + e * (b * h - d * g);
  const double scale = 1 / determinant;
  // Beyond these bounds nothing is left of a picture: it covers less than a thousandth of a pixel,
  // or one of its pixels covers everything.
  if (!(std::abs(determinant) > 1e-12 && std::abs(determinant) < 1e18)) return std::nullopt;
  PlaneMatrix inverse{
      (d * i - f * h) * scale, (f * g - b * i) * scale, (e * h - c * i) * scale,
      (a * i - e * g) * scale, (c * f - e * d) * scale, (e * b - a * f) * scale,
      (b * h - d * g) * scale, (c * g - a * h) * scale, (a * d - b * c) * scale,
  };
  // Rounding could leave i beside 1, and IsAffine() compares exactly.
  if (IsAffine()) inverse.g = inverse.h = 0, inverse.i = 1;
  // A determinant within bounds doesn't keep a product such as c * f from overflowing.
  for (const double value : {inverse.a, inverse.b, inverse.c, inverse.d, inverse.e, inverse.f,
                             inverse.g, inverse.h, inverse.i}) {
    if (!std::isfinite(value)) return std::nullopt;
  }
  return inverse;
}

// Doesn't look at the sign of w: a point behind the viewer is mapped too, and w = 0 gives infinity
// or NaN.
Point PlaneMatrix::Map(Point point) const {
  const double x = a * point.x + c * point.y + e;
  const double y = b * point.x + d * point.y + f;
  if (IsAffine()) return {static_cast<float>(x), static_cast<float>(y)};
  const double w = g * point.x + h * point.y + i;
  return {static_cast<float>(x / w), static_cast<float>(y / w)};
}

Rect PlaneMatrix::MapBounds(const Rect& rect) const {
  if (rect.IsEmpty()) return {};
  struct Corner {
    double x, y, w;
  };
  // Not divided by w yet: along an edge x, y and w change evenly, which the cut below relies on.
  const auto corner = [this](double x, double y) {
    return Corner{a * x + c * y + e, b * x + d * y + f, g * x + h * y + i};
  };
  const std::array<Corner, 4> corners = {corner(rect.left, rect.top), corner(rect.right, rect.top),
                                         corner(rect.right, rect.bottom),
                                         corner(rect.left, rect.bottom)};
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  double left = kInfinity, top = kInfinity, right = -kInfinity, bottom = -kInfinity;
  const auto add = [&](const Corner& at) {
    left = std::min(left, at.x / at.w);
    right = std::max(right, at.x / at.w);
    top = std::min(top, at.y / at.w);
    bottom = std::max(bottom, at.y / at.w);
  };
  // An edge that passes the viewer is cut just before him.
  constexpr double kNearest = 1e-4;
  for (size_t n = 0; n < corners.size(); ++n) {
    const Corner& from = corners[n];
    const Corner& to = corners[(n + 1) % corners.size()];
    if (from.w >= kNearest) add(from);
    if ((from.w >= kNearest) != (to.w >= kNearest)) {
      // From w = 1 to w = -1 the part is 0.49995, just on the visible side of the middle.
      const double part = (kNearest - from.w) / (to.w - from.w);
      add({from.x + (to.x - from.x) * part, from.y + (to.y - from.y) * part, kNearest});
    }
  }
  // With all corners behind the viewer nothing was added, and left is still above right.
  if (!(left <= right && top <= bottom)) return {};
  return {static_cast<float>(left), static_cast<float>(top), static_cast<float>(right),
          static_cast<float>(bottom)};
}

}  // namespace engine
