/*
 * Carries points and rectangles through a 4 x 4 matrix and back, for things that lie flat at z =
 * 0, so the third row and column are left out. Forward mapping multiplies; the way back solves the
 * remaining 3 x 3 system. Rectangles go corner by corner, and the result is the upright box around
 * the four.
 */
#include "framework/render/mapping.h"

#include <algorithm>
#include <cmath>

namespace framework {

bool MapBack(const TransformationMatrix& matrix, Point& point) {
  const auto& m = matrix.m;
  // The plane's own 3 x 3 matrix, column by column.
  const double a = m[0][0], b = m[0][1], c = m[0][3];
  const double d = m[1][0], e = m[1][1], f = m[1][3];
  const double g = m[3][0], h = m[3][1], i = m[3][3];
  const double determinant = a * (e * i - h * f) - d * (b * i - h * c) + g * (b * f - e * c);
  // Negated so that NaN fails as well; the point is then left as it was.
  if (!(std::abs(determinant) > 1e-12)) return false;
  const double x = (e * i - h * f) * point.x + (g * f - d * i) * point.y + (d * h - g * e);
  const double y = (h * c - b * i) * point.x + (a * i - g * c) * point.y + (g * b - a * h);
  const double w = (b * f - e * c) * point.x + (d * c - a * f) * point.y + (a * e - d * b);
  // Behind the eye there is nothing to touch.
  if (!(w / determinant > 0)) return false;
  // The determinant cancels out here. Scaled by 2 and moved by 10, x = 30 gives (60 - 20) / 4 =
  // 10.
  point = {x / w, y / w};
  return true;
}

Rect BoundsOf(const TransformationMatrix& matrix, const Rect& rect) {
  const auto& m = matrix.m;
  double left = INFINITY, top = INFINITY, right = -INFINITY, bottom = -INFINITY;
  for (const double x : {rect.x, rect.x + rect.width}) {
    for (const double y : {rect.y, rect.y + rect.height}) {
      const double w = m[0][3] * x + m[1][3] * y + m[3][3];
      const double across = (m[0][0] * x + m[1][0] * y + m[3][0]) / w;
      const double down = (m[0][1] * x + m[1][1] * y + m[3][1]) / w;
      left = std::min(left, across), right = std::max(right, across);
      top = std::min(top, down), bottom = std::max(bottom, down);
    }
  }
  // A corner with w = 0 can end up at infinity; the answer is then an empty rectangle.
  if (!std::isfinite(right - left) || !std::isfinite(bottom - top)) return {};
  return {static_cast<float>(left), static_cast<float>(top), static_cast<float>(right - left),
          static_cast<float>(bottom - top)};
}

namespace {

// Without it w is 1 for each point, so Through needs no division.
bool HasPerspective(const TransformationMatrix& matrix) {
  return matrix.m[0][3] != 0 || matrix.m[1][3] != 0 || matrix.m[3][3] != 1;
}

// Around the corners of a part, each mapped by itself.
template <typename Map>
engine::Rect Around(const engine::Rect& part, const Map& map) {
  // Inside out, so that the first corner sets all four edges.
  engine::Rect bounds{INFINITY, INFINITY, -INFINITY, -INFINITY};
  for (const float x : {part.left, part.right}) {
    for (const float y : {part.top, part.bottom}) {
      const engine::Point corner = ToFloats(map(Point{x, y}));
      bounds = {std::min(bounds.left, corner.x), std::min(bounds.top, corner.y),
                std::max(bounds.right, corner.x), std::max(bounds.bottom, corner.y)};
    }
  }
  return bounds;
}

}  // namespace

engine::Rect Through(const TransformationMatrix& matrix, const engine::Rect& part) {
  if (HasPerspective(matrix)) return engine::Rect::Largest();
  // Around would sort the edges of an inverted part and make it look filled.
  if (part.IsEmpty()) return {};
  const auto& m = matrix.m;
  return Around(part, [&m](Point point) -> Point {
    return {m[0][0] * point.x + m[1][0] * point.y + m[3][0],
            m[0][1] * point.x + m[1][1] * point.y + m[3][1]};
  });
}

engine::Rect SeenThrough(const TransformationMatrix& matrix, const engine::Rect& seen) {
  if (HasPerspective(matrix)) return engine::Rect::Largest();
  // Without perspective, success doesn't depend on the point, so one trial answers for all
  // corners.
  if (Point point; seen.IsEmpty() || !MapBack(matrix, point)) return {};
  return Around(seen, [&matrix](Point point) {
    MapBack(matrix, point);
    return point;
  });
}

}  // namespace framework
