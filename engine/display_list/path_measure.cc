/*
 * Turns a path into contours that can be walked by distance. The constructor replays the verbs and
 * hands each line and curve to the contour being built, which stores the curve itself along with
 * samples that pair a distance with a t on it. Find looks a distance up among these samples, and
 * At and AppendSegment then work on the stored curve, so flattening affects which t is found but
 * not the curve's shape. Samples stay in order of distance.
 */
#include "engine/display_list/path_measure.h"

namespace engine {
namespace {

Point Between(Point from, Point to, float t) { return from + (to - from) * t; }
float Distance(Point from, Point to) { return std::hypot(to.x - from.x, to.y - from.y); }

}  // namespace

PathMeasure::PathMeasure(const Path& path, bool force_closed) {
  if (!path.IsFinite()) return;
  Contour contour;
  Point start, current;
  const auto finish = [&](bool close) {
    if (close && current != start) contour.AddLine(current, start);
    contour.is_closed_ = close;
    if (!contour.samples_.empty()) contours_.push_back(std::move(contour));
    contour = {};
  };
  const Point* next = path.points().data();
  for (const Path::Verb verb : path.verbs()) {
    switch (verb) {
      case Path::Verb::kMove:
        // Must come before `start` moves on: closing needs the start of the contour that ends
        // here.
        finish(force_closed);
        start = *next;
        break;
      case Path::Verb::kLine:
        contour.AddLine(current, next[0]);
        break;
      case Path::Verb::kCubic:
        contour.AddCubic(current, next[0], next[1], next[2]);
        break;
      case Path::Verb::kClose:
        finish(true);
        current = start;
        break;
    }
    next += Path::PointCount(verb);
    // `next` has already passed this verb's points, so the last of them is next[-1].
    if (verb != Path::Verb::kClose) current = next[-1];
  }
  finish(force_closed);
}

void PathMeasure::Contour::AddLine(Point from, Point to) {
  const float length = Distance(from, to);
  // Written this way round to turn away NaN as well as zero.
  if (!(length > 0)) return;
  const float before = samples_.empty() ? 0 : samples_.back().distance;
  const auto curve = static_cast<uint32_t>(curves_.size());
  // Inner points at the thirds make t run evenly: from 0 to 9 they are 3 and 6, and t 0.5 gives
  // 4.5.
  curves_.push_back({from, Between(from, to, 1.0f / 3), Between(from, to, 2.0f / 3), to, true});
  samples_.push_back({before, curve, 0});
  samples_.push_back({before + length, curve, 1});
}

void PathMeasure::Contour::AddCubic(Point from, Point control1, Point control2, Point to) {
  std::vector<Point> ends;
  FlattenCubic(from, control1, control2, to, 0.02f, [&](Point end) { ends.push_back(end); });
  float distance = samples_.empty() ? 0 : samples_.back().distance;
  const float before = distance;
  const auto curve = static_cast<uint32_t>(curves_.size());
  const size_t first_sample = samples_.size();
  samples_.push_back({distance, curve, 0});
  Point last = from;
  for (size_t n = 0; n < ends.size(); ++n) {
    distance += Distance(last, ends[n]);
    // FlattenCubic takes equal steps in t, so the first of four ends lies at 0.25.
    samples_.push_back({distance, curve, static_cast<float>(n + 1) / ends.size()});
    last = ends[n];
  }
  // The samples go again and the curve isn't stored, so the next curve gets this index and the two
  // lists still agree.
  if (!(distance > before)) return samples_.resize(first_sample);
  curves_.push_back({from, control1, control2, to, false});
}

PathMeasure::Contour::Spot PathMeasure::Contour::Find(float distance) const {
  // Where two curves meet, both have a sample at that distance, and the end of the earlier one is
  // found.
  const auto after =
      std::lower_bound(samples_.begin(), samples_.end(), distance,
                       [](const Sample& sample, float value) { return sample.distance < value; });
  if (after == samples_.end()) return {samples_.back().curve, 1};
  if (after == samples_.begin()) return {after->curve, after->t};
  const Sample& before = after[-1];
  if (before.curve != after->curve) return {after->curve, after->t};
  // `before` lies below `distance` and `after` doesn't, so the divisor is above zero. Between
  // samples at 0 and 10 with t 0 and 1, a distance of 4 gives t 0.4.
  const float part = (distance - before.distance) / (after->distance - before.distance);
  return {after->curve, before.t + (after->t - before.t) * part};
}

std::optional<PathMeasure::Place> PathMeasure::Contour::At(float distance) const {
  if (std::isnan(distance)) return std::nullopt;
  const Spot spot = Find(std::clamp(distance, 0.0f, length()));
  const Curve& curve = curves_[spot.curve];
  const Point a = Between(curve.from, curve.control1, spot.t);
  const Point b = Between(curve.control1, curve.control2, spot.t);
  const Point c = Between(curve.control2, curve.to, spot.t);
  const Point ab = Between(a, b, spot.t), bc = Between(b, c, spot.t);
  Point direction = bc - ab;
  // Where an inner point lies on an end the derivative vanishes; the curve still leads somewhere.
  if (direction == Point{}) direction = spot.t < 0.5f ? curve.control2 - curve.from : curve.to - a;
  if (direction == Point{}) direction = curve.to - curve.from;
  const float size = std::hypot(direction.x, direction.y);
  return Place{Between(ab, bc, spot.t), size > 0 ? direction * (1 / size) : Point{1, 0}};
}

void PathMeasure::Contour::AppendSegment(float from, float to, bool extend, Path& path) const {
  from = std::max(from, 0.0f);
  to = std::min(to, length());
  // NaN fails this too, so At(from) below has a value.
  if (!(from < to)) return;
  const Spot first = Find(from), last = Find(to);
  const Point start = At(from)->position;
  if (extend && !path.IsEmpty()) {
    path.LineTo(start);
  } else {
    path.MoveTo(start);
  }
  for (uint32_t n = first.curve; n <= last.curve; ++n) {
    Curve part = curves_[n];
    // Cuts the end off first, so that the start is found on what is left.
    const float end = n == last.curve ? last.t : 1;
    // A start right on a joint comes back as t 1 of the earlier curve, which then has nothing to
    // give.
    if (end <= 0 || (n == first.curve && first.t >= end)) continue;
    if (end < 1) {
      // Found before the next lines overwrite the inner points it needs.
      const Point b = Between(part.control1, part.control2, end);
      const Point c = Between(part.control2, part.to, end);
      part.control1 = Between(part.from, part.control1, end);
      part.control2 = Between(part.control1, b, end);
      part.to = Between(part.control2, Between(b, c, end), end);
    }
    // For t 0.25 to 0.5, the first cut leaves half the curve, and the start lies at 0.25 / 0.5 =
    // 0.5 of that.
    const float begin = n == first.curve ? first.t / end : 0;
    if (begin > 0) {
      const Point a = Between(part.from, part.control1, begin);
      const Point b = Between(part.control1, part.control2, begin);
      part.control2 = Between(part.control2, part.to, begin);
      part.control1 = Between(b, part.control2, begin);
      part.from = Between(Between(a, b, begin), part.control1, begin);
    }
    if (part.is_line) {
      path.LineTo(part.to);
    } else {
      path.CubicTo(part.control1, part.control2, part.to);
    }
  }
}

}  // namespace engine
