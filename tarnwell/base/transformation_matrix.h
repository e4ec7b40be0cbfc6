#pragma once

#include <optional>

#include "tarnwell/base/geometry.h"

namespace tarnwell {

// About an axis of any length, by an angle in radians.
struct Rotation {
  float x = 0;
  float y = 0;
  float z = 0;
  double angle = 0;

  bool operator==(const Rotation&) const = default;
};

struct Quaternion {
  double x = 0;
  double y = 0;
  double z = 0;
  double w = 1;

  bool operator==(const Quaternion&) const = default;
};

// Between two unit quaternions, on the shorter way.
Quaternion Slerp(const Quaternion& from, const Quaternion& to, double progress);

// A 4 x 4 matrix that is applied to points as columns. The entries are stored in the order of
// matrix3d() in CSS: m[3][0], m[3][1] and m[3][2] (m41, m42, m43) are the translation, m[0][3],
// m[1][3] and m[2][3] (m14, m24, m34) carry the perspective. The identity by default.
//
// Operations multiply from the right, as a list of CSS functions is read: what is added last is
// applied to a point first. They never leave a value that isn't finite as a 32-bit float.
struct TransformationMatrix {
  struct DecomposedType {
    double scale_x, scale_y, scale_z;
    double skew_xy, skew_xz, skew_yz;
    Quaternion quaternion;
    double translate_x, translate_y, translate_z;
    double perspective_x, perspective_y, perspective_z, perspective_w;
  };

  // The two-dimensional matrix(a, b, c, d, e, f).
  static TransformationMatrix Affine(double a, double b, double c, double d, double e, double f);

  void Multiply(const TransformationMatrix& other);
  void Translate3d(double x, double y, double z);
  void Scale3d(double x, double y, double z);
  void Rotate3d(const Rotation& rotation);

  bool IsIdentity() const { return *this == TransformationMatrix(); }
  double Determinant() const;
  bool IsInvertible() const;
  std::optional<TransformationMatrix> Inverse() const;

  // False for a matrix that flattens space or has no m44.
  bool Decompose(DecomposedType& result) const;
  static TransformationMatrix Recompose(const DecomposedType& parts);

  // Becomes the matrix at `progress` on the way from `from` to this one. Where one of the two can't
  // be decomposed, it jumps half way.
  void Blend(const TransformationMatrix& from, double progress);

  bool operator==(const TransformationMatrix&) const = default;

  double m[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
};
// The framework reads the entries in place.
static_assert(sizeof(TransformationMatrix) == 16 * sizeof(double));

}  // namespace tarnwell
