#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "engine/display_list/geometry.h"

namespace engine {

// Which points a path with crossing contours holds.
enum class FillType { kNonZero, kEvenOdd };

// A shape made of contours of lines and cubic curves; every other curve is turned into these as it
// is added. A plain value. Coordinates may be any float: a path with one that isn't finite is kept
// as it is, draws nothing and holds no point.
class Path {
 public:
  enum class Verb : unsigned char { kMove, kLine, kCubic, kClose };
  // How many points each verb has.
  static constexpr size_t PointCount(Verb verb) {
    return verb == Verb::kClose ? 0 : verb == Verb::kCubic ? 3 : 1;
  }

  static Path FromRect(const Rect& rect);
  static Path FromRRect(const RRect& rrect);
  static Path FromOval(const Rect& bounds);

  void MoveTo(Point to);
  void LineTo(Point to);
  void QuadTo(Point control, Point to);
  // A conic section; the weight is 1 for a parabola, below 1 for an ellipse.
  void ConicTo(Point control, Point to, float weight);
  void CubicTo(Point control1, Point control2, Point to);
  void Close();

  // Angles are radians, clockwise from the positive x axis. ArcTo goes on from the current point
  // with a line, unless `new_contour`; AddArc always begins a contour.
  void ArcTo(const Rect& oval, float start_angle, float sweep_angle, bool new_contour);
  void AddArc(const Rect& oval, float start_angle, float sweep_angle);
  // The arc of an ellipse with these radii, turned by `rotation` degrees, from the current point.
  void ArcToPoint(Point to, Point radii, float rotation, bool large_arc, bool clockwise);

  void AddRect(const Rect& rect);
  void AddRRect(const RRect& rrect);
  void AddOval(const Rect& bounds);
  void AddPolygon(std::span<const Point> points, bool close);
  // `extend` joins the first contour of `other` to the current one by a line.
  void AddPath(const Path& other, const Matrix& matrix = {}, bool extend = false);

  void Reset() { *this = Path(); }
  Path Transformed(const Matrix& matrix) const;

  FillType fill_type() const { return fill_type_; }
  void set_fill_type(FillType type) { fill_type_ = type; }

  bool IsEmpty() const { return verbs_.empty(); }
  bool IsFinite() const;
  // Where the next line begins; (0, 0) before the first point.
  Point CurrentPoint() const;
  // The bounds of all points, those that steer a curve among them.
  Rect Bounds() const;
  bool Contains(Point point) const;

  std::span<const Verb> verbs() const { return verbs_; }
  std::span<const Point> points() const { return points_; }
  size_t ByteSize() const { return verbs_.size() + points_.size() * sizeof(Point); }

  bool operator==(const Path&) const = default;

 private:
  // A curve needs a contour to belong to: after a close it goes on where that contour began.
  void BeginContour();

  std::vector<Verb> verbs_;
  std::vector<Point> points_;
  Point contour_start_;
  FillType fill_type_ = FillType::kNonZero;
};

// Splits a cubic curve into lines that stray from it by at most `tolerance`, and hands each end to
// `line_to`, the last one being exactly the curve's end.
template <typename LineTo>
void FlattenCubic(Point from, Point control1, Point control2, Point to, float tolerance,
                  LineTo&& line_to) {
  // A bound on the second derivative tells how many equal steps are enough.
  const Point bend1 = from - control1 * 2 + control2;
  const Point bend2 = control1 - control2 * 2 + to;
  const double bend = std::max(std::hypot(bend1.x, bend1.y), std::hypot(bend2.x, bend2.y));
  const double wanted = std::ceil(std::sqrt(0.75 * bend / tolerance));
  constexpr double kMostSteps = 500;
  const int steps = wanted >= 1 ? static_cast<int>(std::min(wanted, kMostSteps)) : 1;
  for (int step = 1; step < steps; ++step) {
    const float t = static_cast<float>(step) / steps, s = 1 - t;
    line_to(from * (s * s * s) + control1 * (3 * s * s * t) + control2 * (3 * s * t * t) +
            to * (t * t * t));
  }
  line_to(to);
}

}  // namespace engine
