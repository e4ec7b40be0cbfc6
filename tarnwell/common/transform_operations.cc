/*
 * Applies, compares and blends transform operations, which stand in lists and are multiplied into
 * a matrix in list order. Blending a pair starts at BlendPair, which calls Blend on the target, or
 * on the start when there is no target. Simple kinds are blended field by field, and a null result
 * means that there is no blended operation for the pair. InterpolatedTransformOperation instead
 * keeps both lists and mixes their matrices in Apply, when the box is known. Such operations can
 * hold one another, so Create bounds how deep they nest.
 */
#include "tarnwell/common/transform_operations.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace tarnwell {

using base::MakeRefCounted;

namespace {

// `progress` isn't clamped: easing curves that overshoot lead beyond the ends, so 1.1 between 0
// and 10 gives 11.
double Interpolate(double from, double to, double progress) {
  return from + (to - from) * progress;
}

// Operations of one type are objects of one class.
template <typename Operation>
const Operation* OfSameType(const Operation& self, const TransformOperation& other) {
  // Compares the exact type and not the primitive one, so a ScaleX and a Scale with equal factors
  // are different. Callers have to check for null before they read any field.
  return self.GetType() == other.GetType() ? static_cast<const Operation*>(&other) : nullptr;
}

// Holds references and owns nothing. One of them may be the identity that a Blend method keeps as
// a local variable, so this mustn't outlive that call.
template <typename Operation>
struct BlendEnds {
  const Operation& from;
  const Operation& to;
};

// Puts `identity` in the place of the end that is missing. Nothing when the two don't go together.
template <typename Operation>
std::optional<BlendEnds<Operation>> FindBlendEnds(const Operation& self,
                                                  const TransformOperation* from,
                                                  const Operation& identity,
                                                  bool blend_to_identity) {
  // `from` is ignored in this case: the operation itself is the start and fades out.
  if (blend_to_identity) return BlendEnds<Operation>{self, identity};
  if (!from) return BlendEnds<Operation>{identity, self};
  // The primitive type is wider than the exact one, which lets ScaleX and ScaleY meet here. It
  // also has to match before the cast below.
  if (from->PrimitiveType() != self.PrimitiveType()) return std::nullopt;
  return BlendEnds<Operation>{static_cast<const Operation&>(*from), self};
}

// Of two scales or two translations; `flat` and `spatial` are the general types of the kind.
TransformOperation::OperationType BlendedType(TransformOperation::OperationType from,
                                              TransformOperation::OperationType to,
                                              TransformOperation::OperationType flat,
                                              TransformOperation::OperationType spatial) {
  // Two ScaleX stay a ScaleX. ScaleX with ScaleY becomes the flat type, as both axes may now
  // change, and one 3D type among the two makes the result spatial.
  if (from == to) return to;
  return TransformOperation::Is3DType(from) || TransformOperation::Is3DType(to) ? spatial : flat;
}

// True when no row and no column of the upper left 2x2 part has two entries that count. A quarter
// turn (0, 1, -1, 0) passes, since the entries lie on the other diagonal; (1, 1e-6, 0, 1) fails,
// as 1e-6 is above the threshold.
bool ScalesOrSwapsAxes(const TransformationMatrix& matrix) {
  constexpr double kEpsilon = 1.1920928955078125e-7;  // Of a 32-bit float.
  const bool a = std::abs(matrix.m[0][0]) > kEpsilon;
  const bool b = std::abs(matrix.m[0][1]) > kEpsilon;
  const bool c = std::abs(matrix.m[1][0]) > kEpsilon;
  const bool d = std::abs(matrix.m[1][1]) > kEpsilon;
  return !(a && b) && !(c && d) && !(a && c) && !(b && d);
}

struct Axis {
  float x, y, z;

  float Dot(const Axis& other) const { return x * other.x + y * other.y + z * other.z; }
  bool IsZero() const { return x == 0 && y == 0 && z == 0; }

  // Scales the axis to length 1. The squares are taken as doubles, which large floats can't
  // overflow. An axis shorter than 1e-6 has no usable direction and is replaced by z, while the
  // angle is kept.
  Rotation RotationBy(double angle) const {
    const double squared_length = double{x} * x + double{y} * y + double{z} * z;
    if (squared_length < 1e-12) return {0, 0, 1, angle};
    const double length = std::sqrt(squared_length);
    return {static_cast<float>(x / length), static_cast<float>(y / length),
            static_cast<float>(z / length), angle};
  }
};

// A unit quaternion holds the sine and cosine of half the angle, so 90 degrees about z become (0,
// 0, 0.707, 0.707). Dividing by the length allows axes that aren't normalised; one that is nearly
// zero gives the default quaternion.
Quaternion ToQuaternion(const Rotation& rotation) {
  const double length = std::hypot(double{rotation.x}, double{rotation.y}, double{rotation.z});
  if (length < 1e-5) return Quaternion();
  const double factor = std::sin(rotation.angle / 2) / length;
  return {rotation.x * factor, rotation.y * factor, rotation.z * factor,
          std::cos(rotation.angle / 2)};
}

Rotation ToRotation(const Quaternion& quaternion) {
  const Axis axis{static_cast<float>(quaternion.x), static_cast<float>(quaternion.y),
                  static_cast<float>(quaternion.z)};
  // Rounding can leave w slightly outside -1 to 1, where acos would return NaN.
  return axis.RotationBy(2 * std::acos(std::clamp(quaternion.w, -1.0, 1.0)));
}

// Turns about the common axis if there is one, so that more than a full turn is possible; otherwise
// on the shortest way.
Rotation BlendRotations(const Rotation& from, const Rotation& to, double progress) {
  const Axis from_axis{from.x, from.y, from.z};
  const Axis to_axis{to.x, to.y, to.z};

  bool from_is_trivial = from_axis.IsZero();
  bool to_is_trivial = to_axis.IsZero();
  // An angle near zero matters only when both ends have an axis. Such an end has no say in the
  // direction, so going from 0 degrees about x to 90 about z turns about z all the way.
  if (!from_is_trivial && !to_is_trivial) {
    from_is_trivial = std::abs(from.angle) < 1e-4;
    to_is_trivial = std::abs(to.angle) < 1e-4;
  }
  if (from_is_trivial && to_is_trivial) return {0, 0, 1, 0};
  if (from_is_trivial) return to_axis.RotationBy(Interpolate(0, to.angle, progress));
  if (to_is_trivial) return from_axis.RotationBy(Interpolate(from.angle, 0, progress));

  const double dot = from_axis.Dot(to_axis);
  // The squared dot product over this is the squared cosine between the axes, whatever their
  // lengths. The tolerance of 1e-4 accepts axes up to about 0.57 degrees apart.
  const double squared_lengths = double{from_axis.Dot(from_axis)} * to_axis.Dot(to_axis);
  // Opposite axes have a negative dot product and are left to Slerp. On a common axis the angles
  // are mixed as plain numbers, so half way from 10 to 730 degrees is 370.
  if (dot >= 0 && std::abs(1 - dot * dot / squared_lengths) <= 1e-4) {
    return from_axis.RotationBy(Interpolate(from.angle, to.angle, progress));
  }
  return ToRotation(Slerp(ToQuaternion(from), ToQuaternion(to), progress));
}

}  // namespace

// Lists of different lengths are unequal. The elements are dereferenced, so they mustn't be null,
// and separate objects with the same values count as equal.
bool TransformOperations::operator==(const TransformOperations& other) const {
  return std::ranges::equal(operations, other.operations,
                            [](const auto& a, const auto& b) { return *a == *b; });
}

// Operations before `start` are skipped, and a `start` at or past the end leaves `transform` as it
// is.
void TransformOperations::Apply(TransformationMatrix& transform, const Size& border_box,
                                size_t start) const {
  for (size_t i = start; i < operations.size(); ++i) operations[i]->Apply(transform, border_box);
}

uint32_t TransformOperations::BoxSizeDependencies(size_t start) const {
  uint32_t dependencies = TransformOperation::kDependsNone;
  for (size_t i = start; i < operations.size(); ++i) {
    dependencies |= operations[i]->BoxSizeDependencies();
  }
  return dependencies;
}

// Progress 0 stands for `from` and 1 for `to`, also when one of them is missing and the identity
// takes its place. The result is null when both are missing or when the pair can't be blended, so
// callers have to check it.
TransformOperationPtr TransformOperations::BlendPair(const TransformOperation* from,
                                                     const TransformOperation* to,
                                                     double progress) {
  if (to) return to->Blend(from, progress, false);
  if (from) return from->Blend(nullptr, progress, true);
  return nullptr;
}

bool ScaleTransformOperation::operator==(const TransformOperation& other) const {
  auto* scale = OfSameType(*this, other);
  return scale && x_ == scale->x_ && y_ == scale->y_ && z_ == scale->z_;
}

void ScaleTransformOperation::Apply(TransformationMatrix& transform, const Size&) const {
  transform.Scale3d(x_, y_, z_);
}

TransformOperationPtr ScaleTransformOperation::Blend(const TransformOperation* from,
                                                     double progress,
                                                     bool blend_to_identity) const {
  // The identity takes over this operation's type, so that a ScaleX that fades in or out remains
  // one. From 3 to nothing at 0.25 the factor is 3 + (1 - 3) * 0.25 = 2.5.
  const ScaleTransformOperation identity(1, 1, 1, GetType());
  auto ends = FindBlendEnds(*this, from, identity, blend_to_identity);
  if (!ends) return nullptr;
  return MakeRefCounted<ScaleTransformOperation>(
      Interpolate(ends->from.x_, ends->to.x_, progress),
      Interpolate(ends->from.y_, ends->to.y_, progress),
      Interpolate(ends->from.z_, ends->to.z_, progress),
      BlendedType(ends->from.GetType(), ends->to.GetType(), Scale, Scale3D));
}

bool TranslateTransformOperation::operator==(const TransformOperation& other) const {
  auto* translate = OfSameType(*this, other);
  return translate && x_ == translate->x_ && y_ == translate->y_ && z_ == translate->z_;
}

void TranslateTransformOperation::Apply(TransformationMatrix& transform,
                                        const Size& border_box) const {
  // Percentages on x refer to the width and those on y to the height: 10% of a width of 200 moves
  // by 20. z is a plain number and needs no box.
  transform.Translate3d(FloatValueForLength(x_, border_box.width),
                        FloatValueForLength(y_, border_box.height), z_);
}

TransformOperationPtr TranslateTransformOperation::Blend(const TransformOperation* from,
                                                         double progress,
                                                         bool blend_to_identity) const {
  const TranslateTransformOperation identity(Length::Fixed(0), Length::Fixed(0), 0, GetType());
  auto ends = FindBlendEnds(*this, from, identity, blend_to_identity);
  if (!ends) return nullptr;
  // The lengths blend themselves, as pixels and percentages can't be mixed into one number before
  // the box is known. Half way from 10 pixels to 50% is 5 pixels plus 25%.
  return MakeRefCounted<TranslateTransformOperation>(
      ends->to.x_.Blend(ends->from.x_, progress), ends->to.y_.Blend(ends->from.y_, progress),
      Interpolate(ends->from.z_, ends->to.z_, progress),
      BlendedType(ends->from.GetType(), ends->to.GetType(), Translate, Translate3D));
}

// A calculated length counts as dependent whatever it contains. Fixed lengths and z add nothing.
uint32_t TranslateTransformOperation::BoxSizeDependencies() const {
  auto depends = [](const Length& length) {
    return length.kind() == Length::Kind::Percent || length.IsCalculated();
  };
  return (depends(x_) ? kDependsWidth : kDependsNone) |
         (depends(y_) ? kDependsHeight : kDependsNone);
}

bool RotateTransformOperation::operator==(const TransformOperation& other) const {
  auto* rotate = OfSameType(*this, other);
  return rotate && rotation_ == rotate->rotation_;
}

void RotateTransformOperation::Apply(TransformationMatrix& transform, const Size&) const {
  transform.Rotate3d(rotation_);
}

TransformOperationPtr RotateTransformOperation::Blend(const TransformOperation* from,
                                                      double progress,
                                                      bool blend_to_identity) const {
  // With one end missing the axis stays as it is and the angle alone is scaled: 90 degrees on the
  // way to nothing are 67.5 at 0.25. This keeps the exact type as well.
  if (!from || blend_to_identity) {
    Rotation rotation = rotation_;
    rotation.angle *= blend_to_identity ? 1 - progress : progress;
    return MakeRefCounted<RotateTransformOperation>(rotation, GetType());
  }
  if (from->PrimitiveType() != PrimitiveType()) return nullptr;
  const auto& from_rotate = static_cast<const RotateTransformOperation&>(*from);
  // Two different types, such as RotateX and RotateY, can meet on an axis between them, which
  // Rotate3D can express.
  return MakeRefCounted<RotateTransformOperation>(
      BlendRotations(from_rotate.rotation_, rotation_, progress),
      from->GetType() == GetType() ? GetType() : Rotate3D);
}

bool RotateAroundOriginTransformOperation::operator==(const TransformOperation& other) const {
  auto* rotate = OfSameType(*this, other);
  return rotate && rotation() == rotate->rotation() && origin_x_ == rotate->origin_x_ &&
         origin_y_ == rotate->origin_y_;
}

void RotateAroundOriginTransformOperation::Apply(TransformationMatrix& transform,
                                                 const Size&) const {
  // The step written first acts last on a point: it is moved so that the origin lies at zero,
  // turned, and moved back. With 90 degrees about (10, 20), the point (0, 0) ends at (30, 10).
  transform.Translate3d(origin_x_, origin_y_, 0);
  transform.Rotate3d(rotation());
  transform.Translate3d(-origin_x_, -origin_y_, 0);
}

TransformOperationPtr RotateAroundOriginTransformOperation::Blend(const TransformOperation* from,
                                                                  double progress,
                                                                  bool blend_to_identity) const {
  // No turn about the same origin, so that the origin stays in place while the angle fades in or
  // out.
  const RotateAroundOriginTransformOperation identity(0, origin_x_, origin_y_);
  auto ends = FindBlendEnds(*this, from, identity, blend_to_identity);
  if (!ends) return nullptr;
  return MakeRefCounted<RotateAroundOriginTransformOperation>(
      Interpolate(ends->from.rotation().angle, ends->to.rotation().angle, progress),
      Interpolate(ends->from.origin_x_, ends->to.origin_x_, progress),
      Interpolate(ends->from.origin_y_, ends->to.origin_y_, progress));
}

bool SkewTransformOperation::operator==(const TransformOperation& other) const {
  auto* skew = OfSameType(*this, other);
  return skew && angle_x_ == skew->angle_x_ && angle_y_ == skew->angle_y_;
}

void SkewTransformOperation::Apply(TransformationMatrix& transform, const Size&) const {
  // The tangent of angle_y_ adds x to y and that of angle_x_ adds y to x. The angles are in
  // radians, so pi / 4 on x shifts a point by its whole y.
  transform.Multiply(
      TransformationMatrix::Affine(1, std::tan(angle_y_), std::tan(angle_x_), 1, 0, 0));
}

TransformOperationPtr SkewTransformOperation::Blend(const TransformOperation* from, double progress,
                                                    bool blend_to_identity) const {
  const SkewTransformOperation identity(0, 0, GetType());
  auto ends = FindBlendEnds(*this, from, identity, blend_to_identity);
  if (!ends) return nullptr;
  // The angles are mixed and not their tangents: half way from 0.2 to 0.4 is 0.3.
  return MakeRefCounted<SkewTransformOperation>(
      Interpolate(ends->from.angle_x_, ends->to.angle_x_, progress),
      Interpolate(ends->from.angle_y_, ends->to.angle_y_, progress), GetType());
}

bool AnyMatrixTransformOperation::operator==(const TransformOperation& other) const {
  // Tells Matrix and Matrix3D apart by type even when their numbers agree.
  auto* matrix = OfSameType(*this, other);
  return matrix && matrix_ == matrix->matrix_;
}

void AnyMatrixTransformOperation::Apply(TransformationMatrix& transform, const Size&) const {
  transform.Multiply(matrix_);
}

// Any kind of `from` will do, since it is turned into a matrix first. No box is known here, so it
// is applied with a default Size.
TransformOperationPtr AnyMatrixTransformOperation::Blend(const TransformOperation* from,
                                                         double progress,
                                                         bool blend_to_identity) const {
  TransformationMatrix start;
  TransformationMatrix result = matrix_;
  if (from && !blend_to_identity) from->Apply(start, Size());
  // A matrix that can't be inverted can't be taken apart for blending; a matrix of zeros ends
  // here.
  if (!start.IsInvertible() || !result.IsInvertible()) return nullptr;
  // `start` is still the default matrix at this point. Swapping makes this operation's matrix the
  // start and the identity the target, so a scale of 3 falls to 2.5 at 0.25.
  if (blend_to_identity) std::swap(start, result);
  result.Blend(start, progress);
  if (GetType() == Matrix3D) return MakeRefCounted<Matrix3DTransformOperation>(result);
  const auto& m = result.m;
  // A flat matrix keeps just these six entries: the upper left 2x2 part and the translation in the
  // last row.
  return MakeRefCounted<MatrixTransformOperation>(m[0][0], m[0][1], m[1][0], m[1][1], m[3][0],
                                                  m[3][1]);
}

// Entries in the last column of the x or y row would make the divisor depend on the position, and
// parallel edges could then lean towards each other.
bool AnyMatrixTransformOperation::PreservesAxisAlignment() const {
  return matrix_.m[0][3] == 0 && matrix_.m[1][3] == 0 && ScalesOrSwapsAxes(matrix_);
}

// Clears the translation in a copy, so what is left has to be the identity. This also rules out
// perspective entries and a last entry other than 1.
bool AnyMatrixTransformOperation::IsIdentityOrTranslation() const {
  TransformationMatrix without_translation = matrix_;
  for (int i = 0; i < 3; ++i) without_translation.m[3][i] = 0;
  return without_translation.IsIdentity();
}

bool PerspectiveTransformOperation::operator==(const TransformOperation& other) const {
  auto* perspective = OfSameType(*this, other);
  return perspective && perspective_ == perspective->perspective_;
}

void PerspectiveTransformOperation::Apply(TransformationMatrix& transform, const Size&) const {
  if (!perspective_) return;
  TransformationMatrix matrix;
  // The point is divided by 1 - z / distance, so what is nearer to the viewer grows. A distance of
  // 100 gives -0.01.
  matrix.m[2][3] = -InverseDepth();
  transform.Multiply(matrix);
}

// Nearer than one pixel counts as one pixel.
double PerspectiveTransformOperation::InverseDepth() const {
  if (!perspective_) return 0;
  return *perspective_ > 1 ? 1 / *perspective_ : 1;
}

TransformOperationPtr PerspectiveTransformOperation::Blend(const TransformOperation* from,
                                                           double progress,
                                                           bool blend_to_identity) const {
  const PerspectiveTransformOperation identity(std::nullopt);
  auto ends = FindBlendEnds(*this, from, identity, blend_to_identity);
  // Unlike the other kinds, this one returns itself and not null for a start of another kind, so
  // the target holds at any progress. The pointer shares ownership of this object.
  if (!ends) return TransformOperationPtr(this);
  // Mixes the inverses, because an infinite distance is an ordinary 0 there. Half way from 100 to
  // none is 0.005, a distance of 200.
  const double inverse_depth =
      Interpolate(ends->from.InverseDepth(), ends->to.InverseDepth(), progress);
  std::optional<double> perspective;
  // Progress beyond the ends can make the inverse negative, and dividing by a subnormal one could
  // overflow to infinity. These cases and 0 mean no perspective.
  if (inverse_depth > 0 && std::isnormal(inverse_depth)) perspective = 1 / inverse_depth;
  return MakeRefCounted<PerspectiveTransformOperation>(perspective);
}

TransformOperationPtr InterpolatedTransformOperation::Create(TransformOperations from,
                                                             TransformOperations to,
                                                             int32_t starting_index,
                                                             double progress) {
  // A transition that gets a new end before it is over starts from one of these: a page that does
  // so on every frame would nest them without end.
  constexpr int kMaxNesting = 100;
  // The new operation adds one level itself, so its lists may have 99 for a total of 100. The
  // limit bounds the recursion in Apply and in the comparison.
  return MakeRefCounted<InterpolatedTransformOperation>(LimitNesting(from, kMaxNesting - 1),
                                                        LimitNesting(to, kMaxNesting - 1),
                                                        starting_index, progress);
}

InterpolatedTransformOperation::InterpolatedTransformOperation(TransformOperations from,
                                                               TransformOperations to,
                                                               int32_t starting_index,
                                                               double progress)
    : TransformOperation(Interpolated),
      from_(std::move(from)),
      to_(std::move(to)),
      starting_index_(starting_index),
      progress_(progress),
      nesting_(1 + std::max(Nesting(from_), Nesting(to_))) {}

// The deepest level in the list, or 0 when it holds no interpolation. Inner operations have stored
// their own depth, so this needs no recursion.
int InterpolatedTransformOperation::Nesting(const TransformOperations& list) {
  int nesting = 0;
  for (const TransformOperationPtr& operation : list.operations) {
    if (operation->GetType() != Interpolated) continue;
    auto& inner = static_cast<const InterpolatedTransformOperation&>(*operation);
    nesting = std::max(nesting, inner.nesting_);
  }
  return nesting;
}

// Puts the end that they lead to in the place of the innermost ones, which hardly show any more.
TransformOperations InterpolatedTransformOperation::LimitNesting(const TransformOperations& list,
                                                                 int limit) {
  // The common case: nothing is too deep, and the copied list shares its operations with the old
  // one.
  if (Nesting(list) <= limit) return list;
  TransformOperations limited;
  for (const TransformOperationPtr& operation : list.operations) {
    if (Nesting({{operation}}) <= limit) {
      limited.operations.push_back(operation);
      continue;
    }
    // Other kinds have a nesting of 0 and were kept above, so this one has to be an interpolation.
    auto& inner = static_cast<const InterpolatedTransformOperation&>(*operation);
    auto used = [&inner](const TransformOperations& all) {
      // The lists can differ in length, so the index may lie past the end of one of them; nothing
      // of that list is used then.
      const size_t start = std::min<size_t>(inner.starting_index_, all.operations.size());
      return TransformOperations{{all.operations.begin() + start, all.operations.end()}};
    };
    if (limit > 0) {
      // Operations are rebuilt rather than changed, as other lists may share them. The starting
      // index becomes 0 because `used` has already dropped what came before it, and the
      // constructor is called directly since the lists are limited here.
      limited.operations.push_back(MakeRefCounted<InterpolatedTransformOperation>(
          LimitNesting(used(inner.from_), limit - 1), LimitNesting(used(inner.to_), limit - 1), 0,
          inner.progress_));
    } else {
      // No level is left, so the target's operations replace the interpolation. With a limit of 1
      // and two levels, the outer one is kept and the inner one gives way to its target.
      std::ranges::copy(LimitNesting(used(inner.to_), 0).operations,
                        std::back_inserter(limited.operations));
    }
  }
  return limited;
}

bool InterpolatedTransformOperation::operator==(const TransformOperation& other) const {
  auto* interpolated = OfSameType(*this, other);
  return interpolated && progress_ == interpolated->progress_ && from_ == interpolated->from_ &&
         to_ == interpolated->to_;
}

void InterpolatedTransformOperation::Apply(TransformationMatrix& transform,
                                           const Size& border_box) const {
  // Both lists are multiplied out apart from `transform`, so that only their own matrices are
  // mixed. Half way from a move by 100 pixels to a scale by 3 on x this gives 50 pixels and a
  // scale of 2.
  TransformationMatrix from, to;
  from_.Apply(from, border_box, starting_index_);
  to_.Apply(to, border_box, starting_index_);
  to.Blend(from, progress_);
  transform.Multiply(to);
}

TransformOperationPtr InterpolatedTransformOperation::Blend(const TransformOperation* from,
                                                            double progress,
                                                            bool blend_to_identity) const {
  // Puts this object into a list of its own, which shares ownership, so the blend becomes one more
  // level. It is worked out in Apply, which is why any kind of `from` is accepted here.
  const TransformOperations self{{TransformOperationPtr(this)}};
  // An empty list multiplies nothing and so acts as the identity. A missing `from` below leads to
  // an empty list in the same way.
  if (blend_to_identity) return Create(self, {}, 0, progress);
  TransformOperations start;
  if (from) start.operations.emplace_back(from);
  return Create(start, self, 0, progress);
}

// Asks the operations of both lists, including those before starting_index_. An empty list passes.
bool InterpolatedTransformOperation::PreservesAxisAlignment() const {
  auto preserves = [](const auto& operation) { return operation->PreservesAxisAlignment(); };
  return std::ranges::all_of(from_.operations, preserves) &&
         std::ranges::all_of(to_.operations, preserves);
}

bool InterpolatedTransformOperation::IsIdentityOrTranslation() const {
  auto moves_only = [](const auto& operation) { return operation->IsIdentityOrTranslation(); };
  return std::ranges::all_of(from_.operations, moves_only) &&
         std::ranges::all_of(to_.operations, moves_only);
}

// Operations before the starting index aren't applied here, so their percentages don't tie the
// result to the box. One side that depends on it is enough.
uint32_t InterpolatedTransformOperation::BoxSizeDependencies() const {
  return from_.BoxSizeDependencies(starting_index_) | to_.BoxSizeDependencies(starting_index_);
}

}  // namespace tarnwell
