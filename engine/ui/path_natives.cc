// Paths and their measures.
#include "engine/ui/native_call.h"
#include "engine/ui/path_op.h"

namespace engine::natives {
namespace {

// Puts a finished path behind a new instance. Path_clone, Path_shift, Path_transform and
// PathMeasure_getSegment end here, so the collector learns the size of their results.
Path& Make(New<Path> path, engine::Path value) {
  auto object = std::make_unique<Path>();
  object->path = std::move(value);
  // Read before the call below, whose arguments are evaluated in no fixed order: the move could
  // otherwise empty `object` first.
  const size_t byte_size = object->path.ByteSize();
  return path.Attach(std::move(object), byte_size);
}

// Begins with the shift and multiplies the matrix into it. The order matters as soon as the matrix
// scales or turns: with a scale of 2 and a shift of 10, an x of 3 becomes 16 if the scale applies
// first and 26 if the shift does.
Matrix Shifted(const Matrix& matrix, Point by) {
  Matrix result = Matrix::Affine(1, 0, 0, 1, by.x, by.y);
  result.Multiply(matrix);
  return result;
}

}  // namespace

void Path_Create(New<Path> path) { path.Make(); }
void Path_clone(Path& path, New<Path> copy) { Make(copy, path.path); }
void Path_reset(Path& path) { path.path.Reset(); }

int64_t Path_getFillType(Path& path) { return static_cast<int64_t>(path.path.fill_type()); }
void Path_setFillType(Path& path, int64_t type) {
  path.path.set_fill_type(ToEnum(type, FillType::kEvenOdd));
}

// ---- Lines and curves -----------------------------------------------------------------------

void Path_moveTo(Path& path, Point to) { path.path.MoveTo(to); }
void Path_lineTo(Path& path, Point to) { path.path.LineTo(to); }
void Path_quadraticBezierTo(Path& path, Point control, Point to) { path.path.QuadTo(control, to); }
void Path_cubicTo(Path& path, Point control1, Point control2, Point to) {
  path.path.CubicTo(control1, control2, to);
}
void Path_conicTo(Path& path, Point control, Point to, double weight) {
  path.path.ConicTo(control, to, static_cast<float>(weight));
}
void Path_close(Path& path) { path.path.Close(); }
void Path_arcTo(Path& path, const Rect& oval, double start_angle, double sweep_angle,
                bool new_contour) {
  path.path.ArcTo(oval, static_cast<float>(start_angle), static_cast<float>(sweep_angle),
                  new_contour);
}
void Path_arcToPoint(Path& path, Point to, Point radii, double rotation, bool large_arc,
                     bool clockwise) {
  path.path.ArcToPoint(to, radii, static_cast<float>(rotation), large_arc, clockwise);
}

// From the current point.
void Path_relativeMoveTo(Path& path, Point by) { path.path.MoveTo(path.path.CurrentPoint() + by); }
void Path_relativeLineTo(Path& path, Point by) { path.path.LineTo(path.path.CurrentPoint() + by); }
void Path_relativeQuadraticBezierTo(Path& path, Point control, Point by) {
  // Read once, before the curve is added, so that both points count from where the curve starts.
  const Point from = path.path.CurrentPoint();
  path.path.QuadTo(from + control, from + by);
}
// The three points are relative to the start of the curve, not to one another. From (10, 10), a
// control1 of (5, 0) and a `by` of (20, 0) give (15, 10) and (30, 10).
void Path_relativeCubicTo(Path& path, Point control1, Point control2, Point by) {
  const Point from = path.path.CurrentPoint();
  path.path.CubicTo(from + control1, from + control2, from + by);
}
void Path_relativeConicTo(Path& path, Point control, Point by, double weight) {
  const Point from = path.path.CurrentPoint();
  path.path.ConicTo(from + control, from + by, static_cast<float>(weight));
}
// Only the end point is relative. Radii, rotation and both flags go on unchanged.
void Path_relativeArcToPoint(Path& path, Point by, Point radii, double rotation, bool large_arc,
                             bool clockwise) {
  Path_arcToPoint(path, path.path.CurrentPoint() + by, radii, rotation, large_arc, clockwise);
}

// ---- Shapes ---------------------------------------------------------------------------------

void Path_addRect(Path& path, const Rect& rect) { path.path.AddRect(rect); }
void Path_addRRect(Path& path, const RRect& rrect) { path.path.AddRRect(rrect); }
void Path_addOval(Path& path, const Rect& bounds) { path.path.AddOval(bounds); }
void Path_addArc(Path& path, const Rect& oval, double start_angle, double sweep_angle) {
  path.path.AddArc(oval, static_cast<float>(start_angle), static_cast<float>(sweep_angle));
}
void Path_addPolygon(Path& path, std::span<float> points, bool close) {
  // The floats are read in place as pairs of x and y, which relies on a Point being two floats and
  // nothing else. Seven floats give three points; the odd one is left out.
  path.path.AddPolygon({reinterpret_cast<const Point*>(points.data()), points.size() / 2}, close);
}

// The default matrix leaves the points as they are, so only the offset has an effect.
void Path_addPath(Path& path, Path& other, Point offset) {
  Path_addPathWithMatrix(path, other, offset, Matrix());
}
void Path_addPathWithMatrix(Path& path, Path& other, Point offset, const Matrix& matrix) {
  // A copy, for it may be the path itself.
  path.path.AddPath(engine::Path(other.path), Shifted(matrix, offset));
}
void Path_extendWithPath(Path& path, Path& other, Point offset) {
  Path_extendWithPathAndMatrix(path, other, offset, Matrix());
}
// Differs from Path_addPathWithMatrix in the last argument alone. The copy is needed here as well,
// since a path may be extended with itself.
void Path_extendWithPathAndMatrix(Path& path, Path& other, Point offset, const Matrix& matrix) {
  path.path.AddPath(engine::Path(other.path), Shifted(matrix, offset), true);
}

// The outcome goes to a new instance, unlike Path_addPath, which changes the path it is called on.
void Path_shift(Path& path, New<Path> result, Point offset) {
  Make(result, path.path.Transformed(Shifted(Matrix(), offset)));
}
void Path_transform(Path& path, New<Path> result, const Matrix& matrix) {
  Make(result, path.path.Transformed(matrix));
}

// False, and nothing has changed, when one of them has no area that could be reckoned with.
bool Path_op(Path& path, Path& first, Path& second, int64_t operation) {
  auto combined =
      Combine(first.path, second.path, ToEnum(operation, PathOperation::kReverseDifference));
  // Written only after Combine has returned a path of its own, so `path` may also be `first` or
  // `second`. The fill type is replaced along with the lines: the result of Combine is filled by
  // the even-odd rule.
  if (combined) path.path = std::move(*combined);
  return combined.has_value();
}

bool Path_contains(Path& path, Point point) { return path.path.Contains(point); }
Numbers Path_getBounds(Path& path) {
  const Rect bounds = path.path.Bounds();
  return {bounds.left, bounds.top, bounds.right, bounds.bottom};
}

// ---- Measures -------------------------------------------------------------------------------

namespace {

// Null for a contour that isn't there.
const engine::PathMeasure::Contour* ContourAt(const PathMeasure& measure, int64_t index) {
  // A measure without a path and a negative index are sorted out before the cast below, which
  // would make a huge number of -1.
  if (!measure.measure || index < 0) return nullptr;
  const auto& contours = measure.measure->contours();
  // With two contours, 0 and 1 are found and 2 gives null. The pointer leads into the measure, so
  // it mustn't be used after PathMeasure_setPath has replaced that.
  return static_cast<size_t>(index) < contours.size() ? &contours[index] : nullptr;
}

}  // namespace

void PathMeasure_Create(New<PathMeasure> measure) { measure.Make(); }
// Replaces an earlier measure and goes back to the first contour; without the reset,
// PathMeasure_nextContour would go on counting from the old path.
void PathMeasure_setPath(PathMeasure& measure, Path& path, bool force_closed) {
  measure.measure.emplace(path.path, force_closed);
  measure.contour = 0;
}
// A missing contour gives -1, which can't be mistaken for a contour of length 0.
double PathMeasure_getLength(PathMeasure& measure, int64_t contour) {
  const auto* found = ContourAt(measure, contour);
  return found ? found->length() : -1;
}
// Whether there is such a place, then the place and its tangent.
Numbers PathMeasure_getPosTan(PathMeasure& measure, int64_t contour, double distance) {
  const auto* found = ContourAt(measure, contour);
  const auto place = found ? found->At(static_cast<float>(distance)) : std::nullopt;
  // Five numbers here too, so the caller can read a list of fixed length and look at the first
  // number to learn whether the rest mean anything.
  if (!place) return {0, 0, 0, 0, 0};
  return {1, place->position.x, place->position.y, place->tangent.x, place->tangent.y};
}
// The instance gets a path in either case; for a contour that isn't there, it is an empty one.
void PathMeasure_getSegment(PathMeasure& measure, New<Path> result, int64_t contour, double from,
                            double to, bool start_with_move_to) {
  engine::Path segment;
  if (const auto* found = ContourAt(measure, contour)) {
    // AppendSegment takes the opposite flag, hence the negation.
    found->AppendSegment(static_cast<float>(from), static_cast<float>(to), !start_with_move_to,
                         segment);
  }
  Make(result, std::move(segment));
}
bool PathMeasure_isClosed(PathMeasure& measure, int64_t contour) {
  const auto* found = ContourAt(measure, contour);
  return found && found->is_closed();
}
// Steps first and looks afterwards. With two contours, the first call after PathMeasure_setPath
// looks at 1 and returns true, the second looks at 2 and returns false.
bool PathMeasure_nextContour(PathMeasure& measure) {
  return ContourAt(measure, static_cast<int64_t>(++measure.contour));
}

}  // namespace engine::natives
