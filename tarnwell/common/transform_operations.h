/*
 * Models a CSS transform as a list of immutable operations, each able to multiply its matrix into
 * another, to compare itself and to blend with a counterpart. Callers go through the list, which
 * applies its operations in order from a given start; percentages are settled only then, when the
 * border box is passed in. Blending makes a new operation and leaves its inputs as they were. Two
 * operations blend directly when their primitive types agree; for lists that don't match, one
 * operation carries both and blends their matrices when applied.
 */
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "tarnwell/base/geometry.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/base/transformation_matrix.h"
#include "tarnwell/common/length.h"

// A computed CSS transform: its functions in order, each an immutable object that styles, keyframes
// and widgets share.
namespace tarnwell {

// Declared ahead of the class because Blend, inside it, already returns this pointer type.
class TransformOperation;
using TransformOperationPtr = base::RefPtr<const TransformOperation>;

// The fields here and in the subclasses are const, so after construction only the reference count
// changes. A mutable field in a subclass would let one holder alter what the others see.
class TransformOperation : public base::RefCountedThreadSafe<TransformOperation> {
 public:
  // The order carries meaning, for Is3DType tests a range: the 3D types must stay together from 12
  // to 21, and a new planar type belongs outside. RotateAroundOrigin, at 22, is therefore not a 3D
  // type.
  enum OperationType : int32_t {
    ScaleX = 0,
    ScaleY = 1,
    Scale = 2,
    TranslateX = 3,
    TranslateY = 4,
    Translate = 5,
    Rotate = 6,
    RotateZ = 7,
    SkewX = 8,
    SkewY = 9,
    Skew = 10,
    Matrix = 11,
    ScaleZ = 12,
    Scale3D = 13,
    TranslateZ = 14,
    Translate3D = 15,
    RotateX = 16,
    RotateY = 17,
    Rotate3D = 18,
    Matrix3D = 19,
    Perspective = 20,
    Interpolated = 21,        // Made by animations from two lists that don't match.
    RotateAroundOrigin = 22,  // About a point of the plane.
  };
  // Bits, so that one mask can name both sides: 1 | 2 = 3. That sum is no enumerator, which is why
  // the queries return uint32_t.
  enum BoxSizeDependency : uint32_t { kDependsNone = 0, kDependsWidth = 1, kDependsHeight = 2 };

  // These objects are owned through pointers to the base, so destruction has to reach the fields
  // of the subclass, such as the two lists of an interpolated operation.
  virtual ~TransformOperation() = default;

  virtual bool operator==(const TransformOperation& other) const = 0;

  // Multiplies the matrix by that of the operation.
  virtual void Apply(TransformationMatrix& transform, const Size& border_box) const = 0;

  // The operation at `progress` on the way from `from` to this one, where null stands for the
  // identity. With `blend_to_identity`, on the way from this one to the identity. Null when the two
  // can't be blended.
  virtual TransformOperationPtr Blend(const TransformOperation* from, double progress,
                                      bool blend_to_identity) const = 0;

  // The function as it was written. scaleX(2) gives ScaleX here but Scale3D from PrimitiveType,
  // and can so be blended with a scale3d().
  OperationType GetType() const { return type_; }
  // Operations of the same primitive type can be blended.
  virtual OperationType PrimitiveType() const { return type_; }

  // Whether upright boxes stay upright.
  virtual bool PreservesAxisAlignment() const { return false; }
  // False is the cautious default: a rotation by 0 answers false too, since its class doesn't look
  // at the angle for this.
  virtual bool IsIdentityOrTranslation() const { return false; }
  // Goes by the type alone unless a subclass looks at its numbers, as those for scale, translation
  // and rotation do.
  virtual bool HasNonTrivial3DComponent() const { return Is3DType(type_); }
  virtual uint32_t BoxSizeDependencies() const { return kDependsNone; }

  // Both ends are included, so an interpolated operation counts as 3D even when its two lists are
  // planar.
  static bool Is3DType(OperationType type) { return type >= ScaleZ && type <= Interpolated; }

 protected:
  explicit TransformOperation(OperationType type) : type_(type) {}

 private:
  const OperationType type_;
};

// Copying a list copies pointers and not operations, so both copies share the same objects.
struct TransformOperations {
  bool operator==(const TransformOperations& other) const;

  // From the operation at `start` on.
  void Apply(TransformationMatrix& transform, const Size& border_box, size_t start = 0) const;
  // Takes the same `start` as Apply, so that whoever applies only the tail of a list can ask about
  // that tail.
  uint32_t BoxSizeDependencies(size_t start = 0) const;

  // One position of two lists, either of which may have ended. Null when both have, or when the two
  // can't be blended.
  static TransformOperationPtr BlendPair(const TransformOperation* from,
                                         const TransformOperation* to, double progress);

  // Order matters because matrix products don't commute: translateX(10px) scale(2) moves by 10
  // pixels, scale(2) translateX(10px) by 20.
  std::vector<TransformOperationPtr> operations;
};

// One class stands for the whole family of scale functions. An axis that the function doesn't name
// holds 1, so scaleX(2) is kept as (2, 1, 1).
class ScaleTransformOperation final : public TransformOperation {
 public:
  ScaleTransformOperation(double x, double y, double z, OperationType type)
      : TransformOperation(type), x_(x), y_(y), z_(z) {}

  bool operator==(const TransformOperation& other) const override;
  void Apply(TransformationMatrix& transform, const Size&) const override;
  TransformOperationPtr Blend(const TransformOperation* from, double progress,
                              bool blend_to_identity) const override;
  OperationType PrimitiveType() const override { return Scale3D; }
  // Holds for negative factors and 0 as well: a box may flip or collapse, but its sides stay
  // parallel to the axes.
  bool PreservesAxisAlignment() const override { return true; }
  // An exact comparison: a factor that blending leaves a hair away from 1 makes this false.
  bool IsIdentityOrTranslation() const override { return x_ == 1 && y_ == 1 && z_ == 1; }
  bool HasNonTrivial3DComponent() const override { return z_ != 1; }

 private:
  const double x_, y_, z_;
};

// x and y stay lengths because a percentage needs the border box: 50% of a width of 200 is 100. A
// box has no depth to take a percentage of, so z is a plain number of pixels.
class TranslateTransformOperation final : public TransformOperation {
 public:
  TranslateTransformOperation(Length x, Length y, double z, OperationType type)
      : TransformOperation(type), x_(std::move(x)), y_(std::move(y)), z_(z) {}

  bool operator==(const TransformOperation& other) const override;
  void Apply(TransformationMatrix& transform, const Size& border_box) const override;
  TransformOperationPtr Blend(const TransformOperation* from, double progress,
                              bool blend_to_identity) const override;
  OperationType PrimitiveType() const override { return Translate3D; }
  bool PreservesAxisAlignment() const override { return true; }
  // True with a z offset as well, so a caller that needs a planar move has to ask
  // HasNonTrivial3DComponent too.
  bool IsIdentityOrTranslation() const override { return true; }
  bool HasNonTrivial3DComponent() const override { return z_ != 0; }
  uint32_t BoxSizeDependencies() const override;

 private:
  const Length x_, y_;
  const double z_;
};

class RotateTransformOperation : public TransformOperation {
 public:
  RotateTransformOperation(const Rotation& rotation, OperationType type)
      : TransformOperation(type), rotation_(rotation) {}

  bool operator==(const TransformOperation& other) const override;
  void Apply(TransformationMatrix& transform, const Size&) const override;
  TransformOperationPtr Blend(const TransformOperation* from, double progress,
                              bool blend_to_identity) const override;
  OperationType PrimitiveType() const override { return Rotate3D; }
  // Turning about the z axis stays in the plane. Only an axis with an x or y part leaves it, and
  // only if the angle isn't 0: rotateX(0) answers false.
  bool HasNonTrivial3DComponent() const override {
    return rotation_.angle != 0 && (rotation_.x != 0 || rotation_.y != 0);
  }

  const Rotation& rotation() const { return rotation_; }

 private:
  const Rotation rotation_;
};

// The base keeps the angle and the fixed axis (0, 0, 1), so the inherited 3D query is false for
// every angle. The point is in pixels.
class RotateAroundOriginTransformOperation final : public RotateTransformOperation {
 public:
  RotateAroundOriginTransformOperation(double angle, double origin_x, double origin_y)
      : RotateTransformOperation({0, 0, 1, angle}, RotateAroundOrigin),
        origin_x_(origin_x),
        origin_y_(origin_y) {}

  bool operator==(const TransformOperation& other) const override;
  void Apply(TransformationMatrix& transform, const Size&) const override;
  TransformOperationPtr Blend(const TransformOperation* from, double progress,
                              bool blend_to_identity) const override;
  // Differs from the base's Rotate3D, which keeps it from being paired with plain rotations: those
  // carry no point.
  OperationType PrimitiveType() const override { return RotateAroundOrigin; }

 private:
  const double origin_x_, origin_y_;
};

// Angles in radians.
class SkewTransformOperation final : public TransformOperation {
 public:
  // A function that names one axis leaves the other angle at 0. PrimitiveType isn't overridden, so
  // SkewX, SkewY and Skew are three primitive types, unlike the scales, which share one.
  SkewTransformOperation(double angle_x, double angle_y, OperationType type)
      : TransformOperation(type), angle_x_(angle_x), angle_y_(angle_y) {}

  bool operator==(const TransformOperation& other) const override;
  void Apply(TransformationMatrix& transform, const Size&) const override;
  TransformOperationPtr Blend(const TransformOperation* from, double progress,
                              bool blend_to_identity) const override;

 private:
  const double angle_x_, angle_y_;
};

// What matrix() and matrix3d() have in common.
class AnyMatrixTransformOperation : public TransformOperation {
 public:
  bool operator==(const TransformOperation& other) const override;
  void Apply(TransformationMatrix& transform, const Size&) const override;
  TransformOperationPtr Blend(const TransformOperation* from, double progress,
                              bool blend_to_identity) const override;
  // A matrix can be anything from the identity to a projection, so this answer and the next can't
  // be constants of the class.
  bool PreservesAxisAlignment() const override;
  bool IsIdentityOrTranslation() const override;

 protected:
  AnyMatrixTransformOperation(const TransformationMatrix& matrix, OperationType type)
      : TransformOperation(type), matrix_(matrix) {}

 private:
  const TransformationMatrix matrix_;
};

// The six numbers are widened to a full matrix, after which only the type tells this from
// matrix3d(). That type, 11, lies below the 3D range.
class MatrixTransformOperation final : public AnyMatrixTransformOperation {
 public:
  MatrixTransformOperation(double a, double b, double c, double d, double e, double f)
      : AnyMatrixTransformOperation(TransformationMatrix::Affine(a, b, c, d, e, f), Matrix) {}
};

// Counts as 3D by its type, even when its sixteen numbers describe a planar transform.
class Matrix3DTransformOperation final : public AnyMatrixTransformOperation {
 public:
  explicit Matrix3DTransformOperation(const TransformationMatrix& matrix)
      : AnyMatrixTransformOperation(matrix, Matrix3D) {}
};

class PerspectiveTransformOperation final : public TransformOperation {
 public:
  // Without a distance there is no perspective.
  explicit PerspectiveTransformOperation(std::optional<double> perspective)
      : TransformOperation(Perspective), perspective_(perspective) {}

  bool operator==(const TransformOperation& other) const override;
  void Apply(TransformationMatrix& transform, const Size&) const override;
  TransformOperationPtr Blend(const TransformOperation* from, double progress,
                              bool blend_to_identity) const override;
  // Overrides the answer of the 3D range: a perspective alone leaves points with z = 0 where they
  // are, and shows only together with an operation that gives depth.
  bool HasNonTrivial3DComponent() const override { return false; }

 private:
  // No perspective is the limit of an ever greater distance, whose inverse tends to 0. The inverse
  // thus has a finite value where the distance has none.
  double InverseDepth() const;

  const std::optional<double> perspective_;
};

// Blends two lists as matrices each time it is applied, for their matrices depend on the box.
class InterpolatedTransformOperation final : public TransformOperation {
 public:
  // The operations before `starting_index` are left out.
  static TransformOperationPtr Create(TransformOperations from, TransformOperations to,
                                      int32_t starting_index, double progress);
  InterpolatedTransformOperation(TransformOperations from, TransformOperations to,
                                 int32_t starting_index, double progress);

  bool operator==(const TransformOperation& other) const override;
  void Apply(TransformationMatrix& transform, const Size& border_box) const override;
  TransformOperationPtr Blend(const TransformOperation* from, double progress,
                              bool blend_to_identity) const override;
  bool PreservesAxisAlignment() const override;
  bool IsIdentityOrTranslation() const override;
  uint32_t BoxSizeDependencies() const override;

 private:
  // A list may hold interpolated operations that have lists of their own. Without a limit the
  // depth, and with it the work of one Apply, would grow with each blend that starts from the
  // result of another.
  static int Nesting(const TransformOperations& list);
  static TransformOperations LimitNesting(const TransformOperations& list, int limit);

  const TransformOperations from_, to_;
  // One index for both lists. For translate() scale() against translate() rotate(), an index of 1
  // leaves the translations to be blended as a pair.
  const int32_t starting_index_;
  const double progress_;
  const int nesting_;  // How many of these lie in each other, this one included.
};

}  // namespace tarnwell
