/*
 * Builds outlines from four verbs, move, line, cubic and close, and answers questions about them.
 * verbs_ and points_ run side by side: each verb owns the next few points, so both must grow
 * together and in the same order. Quadratics, conics, arcs and ovals are all turned into cubics on
 * the way in, which leaves Transformed, Bounds and Contains little to tell apart. contour_start_
 * remembers where the current contour began; after a close, drawing goes on from there.
 */
#include "engine/display_list/path.h"

#include <numbers>

namespace engine {
namespace {

constexpr double kPi = std::numbers::pi;

struct Ellipse {
  Point center;
  Point radii;
  double rotation = 0;

  Point At(double angle) const { return Mapped(std::cos(angle), std::sin(angle)); }
  // Takes a place relative to the unit circle, stretches it by the radii and only then turns it.
  // Control points lie off the circle, so they can't be given as an angle to At().
  Point Mapped(double x, double y) const {
    const double along = x * radii.x, across = y * radii.y;
    return {
        static_cast<float>(center.x + along * std::cos(rotation) - across * std::sin(rotation)),
        static_cast<float>(center.y + along * std::sin(rotation) + across * std::cos(rotation))};
  }
};

// The path stands at the arc's start already.
void AppendArc(Path& path, const Ellipse& ellipse, double start, double sweep) {
  // One cubic for each quarter turn at most: 100 degrees take two of 50 each. The small
  // subtraction keeps a sweep that rounding put just above a quarter turn from taking a second
  // piece.
  const int pieces = std::max(1, static_cast<int>(std::ceil(std::abs(sweep) / (kPi / 2) - 1e-6)));
  const double step = sweep / pieces;
  // Length of the control arms on the unit circle, about 0.5523 for a quarter turn. It is negative
  // for a negative sweep, so the arms point along the direction of travel.
  const double reach = 4.0 / 3 * std::tan(step / 4);
  for (int piece = 0; piece < pieces; ++piece) {
    const double from = start + piece * step, to = from + step;
    path.CubicTo(
        ellipse.Mapped(std::cos(from) - reach * std::sin(from),
                       std::sin(from) + reach * std::cos(from)),
        ellipse.Mapped(std::cos(to) + reach * std::sin(to), std::sin(to) - reach * std::cos(to)),
        ellipse.At(to));
  }
}

}  // namespace

Path Path::FromRect(const Rect& rect) {
  Path path;
  path.AddRect(rect);
  return path;
}

Path Path::FromRRect(const RRect& rrect) {
  Path path;
  path.AddRRect(rrect);
  return path;
}

Path Path::FromOval(const Rect& bounds) {
  Path path;
  path.AddOval(bounds);
  return path;
}

void Path::MoveTo(Point to) {
  // Of several moves in a row only the last counts, so no contour consists of a move that another
  // one follows.
  if (!verbs_.empty() && verbs_.back() == Verb::kMove) {
    points_.back() = to;
  } else {
    verbs_.push_back(Verb::kMove);
    points_.push_back(to);
  }
  contour_start_ = to;
}

void Path::BeginContour() {
  // Gives each contour a move of its own, even where the caller draws on straight after a close.
  // Line and cubic both depend on it.
  if (verbs_.empty() || verbs_.back() == Verb::kClose) MoveTo(contour_start_);
}

void Path::LineTo(Point to) {
  BeginContour();
  verbs_.push_back(Verb::kLine);
  points_.push_back(to);
}

void Path::QuadTo(Point control, Point to) {
  const Point from = CurrentPoint();
  // The same curve as a cubic, without loss: from 0 over 3 to 6 the controls are 2 and 4.
  constexpr float kPart = 2.0f / 3;
  CubicTo(from + (control - from) * kPart, to + (control - to) * kPart, to);
}

void Path::ConicTo(Point control, Point to, float weight) {
  // Written this way round so that NaN gives a straight line too. An infinite weight pulls the
  // curve right into its control point, which leaves two lines.
  if (!(weight > 0)) return LineTo(to);
  if (std::isinf(weight)) {
    LineTo(control);
    return LineTo(to);
  }
  // Equal pieces of the conic's parameter, each close to a parabola.
  const Point from = CurrentPoint();
  constexpr int kPieces = 8;
  struct Place {
    Point point, derivative;
  };
  // Point and derivative of the conic at t, the latter by the quotient rule. With a positive
  // weight w stays above 0 from t = 0 to 1.
  const auto at = [&](double t) {
    const double s = 1 - t;
    const double w = s * s + 2 * s * t * weight + t * t;
    const double dw = 2 * (t - s) + 2 * (s - t) * weight;
    const auto axis = [&](double p0, double p1, double p2) {
      const double value = s * s * p0 + 2 * s * t * weight * p1 + t * t * p2;
      const double slope = -2 * s * p0 + 2 * (s - t) * weight * p1 + 2 * t * p2;
      return std::pair(static_cast<float>(value / w),
                       static_cast<float>((slope * w - value * dw) / (w * w)));
    };
    const auto [x, dx] = axis(from.x, control.x, to.x);
    const auto [y, dy] = axis(from.y, control.y, to.y);
    return Place{{x, y}, {dx, dy}};
  };
  Place start = at(0);
  for (int piece = 1; piece <= kPieces; ++piece) {
    const Place end = at(static_cast<double>(piece) / kPieces);
    // The arms of a cubic are a third of its derivative, and each piece covers an eighth of the
    // parameter: 1 / 24 in all.
    constexpr float kReach = 1.0f / (3 * kPieces);
    // The last piece takes `to` itself, so that rounding doesn't shift the end.
    CubicTo(start.point + start.derivative * kReach, end.point - end.derivative * kReach,
            piece == kPieces ? to : end.point);
    start = end;
  }
}

void Path::CubicTo(Point control1, Point control2, Point to) {
  BeginContour();
  verbs_.push_back(Verb::kCubic);
  points_.insert(points_.end(), {control1, control2, to});
}

void Path::Close() {
  // Closing an empty path or closing twice adds nothing.
  if (!verbs_.empty() && verbs_.back() != Verb::kClose) verbs_.push_back(Verb::kClose);
}

void Path::ArcTo(const Rect& oval, float start_angle, float sweep_angle, bool new_contour) {
  const Ellipse ellipse{oval.Center(), {oval.Width() / 2, oval.Height() / 2}};
  // More than one turn draws the same points again.
  const double sweep = std::clamp<double>(sweep_angle, -2 * kPi, 2 * kPi);
  const Point start = ellipse.At(start_angle);
  // Unless a new contour is wanted, a line joins the current point to the start of the arc; no
  // line is added where they are equal.
  if (new_contour || verbs_.empty()) {
    MoveTo(start);
  } else if (CurrentPoint() != start) {
    LineTo(start);
  }
  // An infinite sweep has become a full turn above, so only NaN fails the first test. The move or
  // line to the start stays in either case.
  if (std::isfinite(sweep) && sweep != 0) AppendArc(*this, ellipse, start_angle, sweep);
}

void Path::AddArc(const Rect& oval, float start_angle, float sweep_angle) {
  // The float nearest to a full turn lies just above 2 * kPi, so it passes. The result is closed
  // and starts at angle 0, whatever `start_angle` is.
  if (std::abs(sweep_angle) >= 2 * kPi) return AddOval(oval);
  ArcTo(oval, start_angle, sweep_angle, true);
}

// Here `rotation` is in degrees, while the angles of ArcTo are in radians. Two ellipses of the
// given size usually pass through both points, each with a short and a long arc; the two flags
// choose one of the four.
void Path::ArcToPoint(Point to, Point radii, float rotation, bool large_arc, bool clockwise) {
  const Point from = CurrentPoint();
  double rx = std::abs(radii.x), ry = std::abs(radii.y);
  if (from == to) return;
  // One product tests three numbers: it isn't finite if one of them isn't.
  if (!(rx > 0 && ry > 0) || !std::isfinite(rx * ry * rotation)) return LineTo(to);
  // In the ellipse's own axes, with the middle of the two points as the origin.
  const double turn = rotation * kPi / 180;
  const double half_x = (from.x - to.x) / 2.0, half_y = (from.y - to.y) / 2.0;
  // Here the path stands at (x, y) and goes to (-x, -y).
  const double x = half_x * std::cos(turn) + half_y * std::sin(turn);
  const double y = half_y * std::cos(turn) - half_x * std::sin(turn);
  // Radii too small to reach both points grow until they do.
  const double lack = std::hypot(x / rx, y / ry);
  // From (0, 0) to (10, 0) with radii of 2 the lack is 2.5: the radii become 5 and the arc a half
  // circle.
  if (lack > 1) rx *= lack, ry *= lack;
  const double across = std::hypot(x / rx, y / ry);
  // How far the centre lies from the middle, measured in half chords. With a half chord of 3 and a
  // radius of 5, across is 0.6 and the offset 4 / 3, so the distance is 4. After growing, across
  // is about 1, and rounding could put a negative number under the root.
  double offset = std::sqrt(std::max(0.0, 1 / (across * across) - 1));
  // The other sign gives the centre on the other side of the chord.
  if (large_arc == clockwise) offset = -offset;
  const double center_x = offset * rx * y / ry, center_y = -offset * ry * x / rx;
  const Ellipse ellipse{{static_cast<float>((from.x + to.x) / 2.0 + center_x * std::cos(turn) -
                                            center_y * std::sin(turn)),
                         static_cast<float>((from.y + to.y) / 2.0 + center_x * std::sin(turn) +
                                            center_y * std::cos(turn))},
                        {static_cast<float>(rx), static_cast<float>(ry)},
                        turn};
  // Dividing by the radii gives the angle on the unit circle that Ellipse::At expects, not the one
  // seen on the ellipse.
  const double start = std::atan2((y - center_y) / ry, (x - center_x) / rx);
  double sweep = std::atan2((-y - center_y) / ry, (-x - center_x) / rx) - start;
  // The difference of two angles may have the wrong sign for the direction; a full turn mends that
  // and keeps the end. As y grows downwards, rising angles run clockwise.
  if (clockwise && sweep < 0) sweep += 2 * kPi;
  if (!clockwise && sweep > 0) sweep -= 2 * kPi;
  if (!std::isfinite(sweep)) return LineTo(to);
  AppendArc(*this, ellipse, start, sweep);
  // The computed end is off by rounding; what follows must start exactly at `to`.
  points_.back() = to;
}

void Path::AddRect(const Rect& rect) {
  // Clockwise for sorted edges, as in AddRRect and AddOval, so the windings of overlapping shapes
  // add up rather than cancel out.
  MoveTo({rect.left, rect.top});
  LineTo({rect.right, rect.top});
  LineTo({rect.right, rect.bottom});
  LineTo({rect.left, rect.bottom});
  Close();
}

void Path::AddRRect(const RRect& rrect) {
  const RRect shape = rrect.Fitted();
  const Rect& edges = shape.rect;
  const auto corner = [&](RRect::Corner which, Point center, double start) {
    const Point radii = shape.radii[which];
    const Ellipse ellipse{center, radii};
    if (radii.x > 0) {
      LineTo(ellipse.At(start));
      AppendArc(*this, ellipse, start, kPi / 2);
    } else {
      // Without radii the centre is the corner itself.
      LineTo(center);
    }
  };
  const auto& [top_left, top_right, bottom_right, bottom_left] = shape.radii;
  MoveTo({edges.left + top_left.x, edges.top});
  corner(RRect::kTopRight, {edges.right - top_right.x, edges.top + top_right.y}, -kPi / 2);
  corner(RRect::kBottomRight, {edges.right - bottom_right.x, edges.bottom - bottom_right.y}, 0);
  corner(RRect::kBottomLeft, {edges.left + bottom_left.x, edges.bottom - bottom_left.y}, kPi / 2);
  // A square corner here is where the path began, so Close() alone draws the left edge up to it.
  if (top_left.x > 0) {
    corner(RRect::kTopLeft, {edges.left + top_left.x, edges.top + top_left.y}, kPi);
  }
  Close();
}

void Path::AddOval(const Rect& bounds) {
  const Ellipse ellipse{bounds.Center(), {bounds.Width() / 2, bounds.Height() / 2}};
  MoveTo(ellipse.At(0));
  AppendArc(*this, ellipse, 0, 2 * kPi);
  Close();
}

void Path::AddPolygon(std::span<const Point> points, bool close) {
  if (points.empty()) return;
  MoveTo(points.front());
  for (const Point point : points.subspan(1)) LineTo(point);
  if (close) Close();
}

void Path::AddPath(const Path& other, const Matrix& matrix, bool extend) {
  if (other.IsEmpty()) return;
  // A copy even for the identity, so a path can be added to itself: inserting a vector's own
  // elements would leave the iterators dangling.
  const Path added = other.Transformed(matrix);
  size_t first = 0;
  // The line takes the place of the first move. A move has one verb and one point, so `first`
  // skips the right number in both lists.
  if (extend && !verbs_.empty() && added.verbs_.front() == Verb::kMove) {
    LineTo(added.points_.front());
    first = 1;
  }
  verbs_.insert(verbs_.end(), added.verbs_.begin() + first, added.verbs_.end());
  points_.insert(points_.end(), added.points_.begin() + first, added.points_.end());
  // If the only move became a line, the contour is still the one begun here, and a later close
  // must return to its start.
  if (std::count(added.verbs_.begin(), added.verbs_.end(), Verb::kMove) > static_cast<int>(first)) {
    contour_start_ = added.contour_start_;
  }
}

Path Path::Transformed(const Matrix& matrix) const {
  if (matrix.IsIdentity()) return *this;
  const PlaneMatrix plane = PlaneMatrix::Of(matrix);
  Path result = *this;
  for (Point& point : result.points_) point = plane.Map(point);
  // The next contour may begin here without a move from the caller, so it has to be mapped as
  // well.
  result.contour_start_ = plane.Map(contour_start_);
  return result;
}

bool Path::IsFinite() const {
  // One product in place of a test for each number: zero times infinity or NaN is NaN.
  float product = 0;
  for (const Point point : points_) product = product * point.x * point.y;
  // Minus zero equals zero, so negative numbers pass. An empty path counts as finite.
  return product == 0;
}

Point Path::CurrentPoint() const {
  // After a close the last point is the end of the contour, but drawing goes on from its start.
  if (verbs_.empty() || verbs_.back() == Verb::kClose) return contour_start_;
  return points_.back();
}

// Takes in the control points of curves, so it may be larger than the outline but never cuts it: a
// cubic stays within the hull of its four points.
Rect Path::Bounds() const {
  if (points_.empty() || !IsFinite()) return {};
  Rect bounds{points_[0].x, points_[0].y, points_[0].x, points_[0].y};
  for (const Point point : points_) {
    bounds.left = std::min(bounds.left, point.x);
    bounds.top = std::min(bounds.top, point.y);
    bounds.right = std::max(bounds.right, point.x);
    bounds.bottom = std::max(bounds.bottom, point.y);
  }
  return bounds;
}

bool Path::Contains(Point point) const {
  if (!point.IsFinite() || !IsFinite()) return false;
  // Counts the edges that a ray to the right crosses, downwards as one and upwards as minus one.
  int winding = 0;
  const auto edge = [&](Point from, Point to) {
    // An end at the height of the ray counts as above it, so a corner is counted once: at y = 10
    // an edge from 0 to 10 is passed over and the next from 10 to 20 counts. Level edges drop out
    // too, which keeps the division from a zero.
    if ((from.y <= point.y) == (to.y <= point.y)) return;
    const double x = from.x + (static_cast<double>(point.y) - from.y) *
                                  (static_cast<double>(to.x) - from.x) /
                                  (static_cast<double>(to.y) - from.y);
    if (x > point.x) winding += to.y > from.y ? 1 : -1;
  };
  const Point* next = points_.data();
  Point start, current;
  for (const Verb verb : verbs_) {
    switch (verb) {
      case Verb::kMove:
        // A contour left open is filled as if closed, here and after the last verb. Before the
        // first move both points are equal and nothing is counted.
        edge(current, start);
        start = current = *next;
        break;
      case Verb::kLine:
        edge(current, *next);
        current = *next;
        break;
      case Verb::kCubic:
        FlattenCubic(current, next[0], next[1], next[2], 0.01f, [&](Point to) {
          edge(current, to);
          current = to;
        });
        break;
      case Verb::kClose:
        edge(current, start);
        current = start;
        break;
    }
    next += PointCount(verb);
  }
  edge(current, start);
  // The remainder of a negative odd number is -1, hence the comparison with 0 and not with 1.
  return fill_type_ == FillType::kEvenOdd ? winding % 2 != 0 : winding != 0;
}

}  // namespace engine
