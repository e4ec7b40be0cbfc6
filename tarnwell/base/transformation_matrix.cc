/*
 * Builds, combines, inverts and blends 4 x 4 matrices. A blend takes both matrices apart into
 * scales, skews, a quaternion, a translation and a perspective, interpolates these parts and
 * multiplies them together again. Taking apart and putting together are mirror images: a change to
 * the order, the signs or the meaning of a part in one needs the same change in the other. The
 * quaternion helpers form such a pair too, and the determinant and the inverse share one set of
 * minors.
 */
#include "tarnwell/base/transformation_matrix.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

namespace tarnwell {
namespace {

// NaN needs its own test, because clamping works by comparisons and would let it through. Infinity
// becomes the largest float, so that later products don't meet infinity times zero, which is NaN.
double ToFiniteFloatRange(double value) {
  constexpr double kMax = std::numeric_limits<float>::max();
  return std::isnan(value) ? 0 : std::clamp(value, -kMax, kMax);
}

// Progress isn't limited to 0..1: from 2 to 4, a progress of 1.5 gives 5. Without the test for
// equality, two infinite values would give infinity minus infinity, which is NaN.
double Interpolate(double from, double to, double progress) {
  // Equal values stay exact, infinite ones included.
  return from == to ? to : from + (to - from) * progress;
}

using Row = std::array<double, 3>;

double Dot(const Row& a, const Row& b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }

Row Cross(const Row& a, const Row& b) {
  return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
}

void SubtractScaled(Row& row, const Row& other, double factor) {
  for (int i = 0; i < 3; ++i) row[i] -= factor * other[i];
}

// Returns the length that the row had.
double Normalize(Row& row) {
  double length = std::sqrt(Dot(row, row));
  // A row of zeros stays as it is and reports 0, instead of turning into NaN.
  if (length != 0) {
    for (double& value : row) value /= length;
  }
  return length;
}

// From the rows of a rotation matrix. Starting at the largest diagonal entry keeps the divisor away
// from zero for turns of nearly half a circle.
Quaternion QuaternionFromRows(const Row& a, const Row& b, const Row& c) {
  // For a rotation this sum is 4 * w * w, so half its root is w, and the differences across the
  // diagonal are 4 * w times x, y and z. A quarter turn about z has the rows (0, 1, 0), (-1, 0,
  // 0), (0, 0, 1): the sum is 2, and both w and z come out as 0.707.
  double trace = a[0] + b[1] + c[2] + 1;
  if (trace > 0.001) {
    double s = std::sqrt(trace);
    double k = 0.5 / s;
    return {k * (b[2] - c[1]), k * (c[0] - a[2]), k * (a[1] - b[0]), 0.5 * s};
  }
  // Here w is nearly 0 and can't be the divisor, so the largest of x, y and z takes its place. A
  // half turn about x has the diagonal 1, -1, -1: s is 2, x is 1 and the others are 0.
  if (a[0] > b[1] && a[0] > c[2]) {
    double s = std::sqrt(1 + a[0] - b[1] - c[2]);
    double k = 0.5 / s;
    return {0.5 * s, k * (a[1] + b[0]), k * (a[2] + c[0]), k * (b[2] - c[1])};
  }
  if (b[1] > c[2]) {
    double s = std::sqrt(1 - a[0] + b[1] - c[2]);
    double k = 0.5 / s;
    return {k * (a[1] + b[0]), 0.5 * s, k * (b[2] + c[1]), k * (c[0] - a[2])};
  }
  double s = std::sqrt(1 - a[0] - b[1] + c[2]);
  double k = 0.5 / s;
  return {k * (a[2] + c[0]), k * (b[2] + c[1]), 0.5 * s, k * (a[1] - b[0])};
}

// Expects a unit quaternion; another length would add scaling to the rotation. The last row and
// column stay those of the identity.
TransformationMatrix MatrixFromQuaternion(const Quaternion& q) {
  TransformationMatrix result;
  auto& m = result.m;
  m[0][0] = 1 - 2 * (q.y * q.y + q.z * q.z);
  m[0][1] = 2 * (q.x * q.y + q.z * q.w);
  m[0][2] = 2 * (q.x * q.z - q.y * q.w);
  m[1][0] = 2 * (q.x * q.y - q.z * q.w);
  m[1][1] = 1 - 2 * (q.x * q.x + q.z * q.z);
  m[1][2] = 2 * (q.y * q.z + q.x * q.w);
  m[2][0] = 2 * (q.x * q.z + q.y * q.w);
  m[2][1] = 2 * (q.y * q.z - q.x * q.w);
  m[2][2] = 1 - 2 * (q.x * q.x + q.y * q.y);
  return result;
}

// The 2 x 2 determinants of the upper and of the lower two rows: all that the determinant and the
// inverse are made of.
struct Minors {
  explicit Minors(const double (&m)[4][4]) {
    // Counts the column pairs in the order given below at the fields. The determinant and the
    // inverse pick minors by this position.
    int i = 0;
    for (int left = 0; left < 3; ++left) {
      for (int right = left + 1; right < 4; ++right, ++i) {
        upper[i] = m[0][left] * m[1][right] - m[0][right] * m[1][left];
        lower[i] = m[2][left] * m[3][right] - m[2][right] * m[3][left];
      }
    }
  }

  double Determinant() const {
    // Each upper minor meets the lower one of the two remaining columns, so the indices of a pair
    // add up to 5. For the identity only upper[0] * lower[5] is left, which is 1.
    return upper[0] * lower[5] - upper[1] * lower[4] + upper[2] * lower[3] + upper[3] * lower[2] -
           upper[4] * lower[1] + upper[5] * lower[0];
  }

  // Of the columns 01, 02, 03, 12, 13, 23.
  double upper[6];
  double lower[6];
};

}  // namespace

Quaternion Slerp(const Quaternion& from, const Quaternion& to, double progress) {
  double dot = from.x * to.x + from.y * to.y + from.z * to.z + from.w * to.w;
  // Rounding can lift the product of two unit quaternions slightly above 1, and the root below
  // would then be NaN.
  double cosine = std::min(1.0, std::abs(dot));
  double sine = std::sqrt(1 - cosine * cosine);
  // The two are nearly the same rotation, and the weights would be quotients of two tiny numbers.
  if (sine < 1e-5) return from;

  double angle = std::acos(cosine);
  // A quaternion and its negative are the same rotation. With a negative dot product, flipping one
  // of them makes the way the shorter one. For an angle of 60 degrees and a progress of 0.5 both
  // weights are 0.577.
  double from_weight = std::sin((1 - progress) * angle) / sine * (dot < 0 ? -1 : 1);
  double to_weight = std::sin(progress * angle) / sine;
  return {from.x * from_weight + to.x * to_weight, from.y * from_weight + to.y * to_weight,
          from.z * from_weight + to.z * to_weight, from.w * from_weight + to.w * to_weight};
}

TransformationMatrix TransformationMatrix::Affine(double a, double b, double c, double d, double e,
                                                  double f) {
  // A point (x, y) goes to (a * x + c * y + e, b * x + d * y + f).
  return {.m = {{a, b, 0, 0}, {c, d, 0, 0}, {0, 0, 1, 0}, {e, f, 0, 1}}};
}

void TransformationMatrix::Multiply(const TransformationMatrix& other) {
  // The result is collected apart, because all the old entries are still being read, and `other`
  // may be this very matrix.
  TransformationMatrix product;
  for (int i = 0; i < 4; ++i) {
    for (int j = 0; j < 4; ++j) {
      product.m[i][j] = ToFiniteFloatRange(other.m[i][0] * m[0][j] + other.m[i][1] * m[1][j] +
                                           other.m[i][2] * m[2][j] + other.m[i][3] * m[3][j]);
    }
  }
  *this = product;
}

void TransformationMatrix::Translate3d(double x, double y, double z) {
  for (int j = 0; j < 4; ++j) {
    // The same as multiplying by a translation matrix, which changes only this row. The offset
    // passes through the existing transform: after a scale of 2, moving by 10 adds 20.
    m[3][j] = ToFiniteFloatRange(x * m[0][j] + y * m[1][j] + z * m[2][j] + m[3][j]);
  }
}

void TransformationMatrix::Scale3d(double x, double y, double z) {
  for (int j = 0; j < 4; ++j) {
    m[0][j] = ToFiniteFloatRange(m[0][j] * x);
    m[1][j] = ToFiniteFloatRange(m[1][j] * y);
    m[2][j] = ToFiniteFloatRange(m[2][j] * z);
  }
}

void TransformationMatrix::Rotate3d(const Rotation& rotation) {
  double length = std::hypot(double{rotation.x}, double{rotation.y}, double{rotation.z});
  // Written as a negation so that a NaN length ends here too. Without a usable axis the matrix
  // stays unchanged.
  if (!(length > 0 && std::isfinite(length))) return;
  // Dividing by the length gives a unit quaternion for an axis of any length: (0, 0, 2) with half
  // a turn gives z = 1 and w = 0, up to rounding.
  double half_angle_sine = std::sin(rotation.angle / 2) / length;
  Multiply(MatrixFromQuaternion({rotation.x * half_angle_sine, rotation.y * half_angle_sine,
                                 rotation.z * half_angle_sine, std::cos(rotation.angle / 2)}));
}

double TransformationMatrix::Determinant() const { return Minors(m).Determinant(); }

// The same test as in Inverse(), so that the two agree. It also turns down a determinant that
// isn't 0 but so small that its reciprocal overflows.
bool TransformationMatrix::IsInvertible() const { return std::isfinite(1 / Determinant()); }

std::optional<TransformationMatrix> TransformationMatrix::Inverse() const {
  const Minors minors(m);
  const auto& u = minors.upper;
  const auto& l = minors.lower;
  const double k = 1 / minors.Determinant();
  if (!std::isfinite(k)) return std::nullopt;
  // The matrix of cofactors, transposed and divided by the determinant. The first two columns use
  // the lower minors, the last two the upper ones. For a scale of 2 in x, the first entry is 1 * 1
  // * 0.5.
  return TransformationMatrix{.m = {{(m[1][1] * l[5] - m[1][2] * l[4] + m[1][3] * l[3]) * k,
                                     (-m[0][1] * l[5] + m[0][2] * l[4] - m[0][3] * l[3]) * k,
                                     (m[3][1] * u[5] - m[3][2] * u[4] + m[3][3] * u[3]) * k,
                                     (-m[2][1] * u[5] + m[2][2] * u[4] - m[2][3] * u[3]) * k},
                                    {(-m[1][0] * l[5] + m[1][2] * l[2] - m[1][3] * l[1]) * k,
                                     (m[0][0] * l[5] - m[0][2] * l[2] + m[0][3] * l[1]) * k,
                                     (-m[3][0] * u[5] + m[3][2] * u[2] - m[3][3] * u[1]) * k,
                                     (m[2][0] * u[5] - m[2][2] * u[2] + m[2][3] * u[1]) * k},
                                    {(m[1][0] * l[4] - m[1][1] * l[2] + m[1][3] * l[0]) * k,
                                     (-m[0][0] * l[4] + m[0][1] * l[2] - m[0][3] * l[0]) * k,
                                     (m[3][0] * u[4] - m[3][1] * u[2] + m[3][3] * u[0]) * k,
                                     (-m[2][0] * u[4] + m[2][1] * u[2] - m[2][3] * u[0]) * k},
                                    {(-m[1][0] * l[3] + m[1][1] * l[1] - m[1][2] * l[0]) * k,
                                     (m[0][0] * l[3] - m[0][1] * l[1] + m[0][2] * l[0]) * k,
                                     (-m[3][0] * u[3] + m[3][1] * u[1] - m[3][2] * u[0]) * k,
                                     (m[2][0] * u[3] - m[2][1] * u[1] + m[2][2] * u[0]) * k}}};
}

bool TransformationMatrix::Decompose(DecomposedType& result) const {
  // `result` is written only at the end, so every failure leaves it untouched.
  if (m[3][3] == 0) return false;
  TransformationMatrix normalized = *this;
  // Multiplying all entries by one factor doesn't change where points end up, so m44 can be
  // brought to 1. The divisor is read from this matrix, not from the copy that is changing.
  for (auto& row : normalized.m) {
    for (double& value : row) value /= m[3][3];
  }
  const auto& n = normalized.m;

  TransformationMatrix without_perspective = normalized;
  for (int i = 0; i < 4; ++i) without_perspective.m[i][3] = i == 3;
  // With the last column set to 0, 0, 0, 1, this is the determinant of the upper left 3 x 3 part.
  // It is 0 when an axis is flattened, and a length used as a divisor below could then be 0.
  if (without_perspective.Determinant() == 0) return false;

  double perspective[4] = {0, 0, 0, 1};
  // Recompose() multiplies the perspective by the other parts, so the last column has to be
  // brought back through their inverse. With m34 = -0.01 and a z translation of 10, perspective_w
  // is 1.1, and recomposing gives 1.1 - 0.1 = 1 for m44 again.
  if (n[0][3] != 0 || n[1][3] != 0 || n[2][3] != 0) {
    std::optional<TransformationMatrix> inverse = without_perspective.Inverse();
    if (!inverse) return false;
    for (int i = 0; i < 4; ++i) {
      perspective[i] = 0;
      for (int j = 0; j < 4; ++j) perspective[i] += inverse->m[i][j] * n[j][3];
    }
  }

  Row row0 = {n[0][0], n[0][1], n[0][2]};
  Row row1 = {n[1][0], n[1][1], n[1][2]};
  Row row2 = {n[2][0], n[2][1], n[2][2]};

  // Makes the rows perpendicular one after the other; what is taken away becomes the skew. For
  // rows (2, 0, 0) and (3, 4, 0), scale_x is 2, the second row loses 3 times the first axis,
  // scale_y is 4 and skew_xy is 3 / 4 = 0.75.
  double scale_x = Normalize(row0);
  double skew_xy = Dot(row0, row1);
  SubtractScaled(row1, row0, skew_xy);

  double scale_y = Normalize(row1);
  // Recompose() scales whole rows after the skew, so the skew is kept relative to the scale of its
  // row.
  skew_xy /= scale_y;
  double skew_xz = Dot(row0, row2);
  SubtractScaled(row2, row0, skew_xz);
  double skew_yz = Dot(row1, row2);
  SubtractScaled(row2, row1, skew_yz);

  double scale_z = Normalize(row2);
  skew_xz /= scale_z;
  skew_yz /= scale_z;

  // The rows may describe a mirrored space: then the scales carry the mirroring.
  if (!(Dot(row0, Cross(row1, row2)) >= 0)) {
    // Negating scales and axes together leaves their products and the skews as they are, but makes
    // the axes a proper rotation, which a quaternion can express. Mirroring x alone thus becomes
    // three scales of -1 and a half turn about x.
    scale_x = -scale_x;
    scale_y = -scale_y;
    scale_z = -scale_z;
    for (Row* row : {&row0, &row1, &row2}) {
      for (double& value : *row) value = -value;
    }
  }

  result = {.scale_x = scale_x,
            .scale_y = scale_y,
            .scale_z = scale_z,
            .skew_xy = skew_xy,
            .skew_xz = skew_xz,
            .skew_yz = skew_yz,
            .quaternion = QuaternionFromRows(row0, row1, row2),
            .translate_x = n[3][0],
            .translate_y = n[3][1],
            .translate_z = n[3][2],
            .perspective_x = perspective[0],
            .perspective_y = perspective[1],
            .perspective_z = perspective[2],
            .perspective_w = perspective[3]};
  return true;
}

TransformationMatrix TransformationMatrix::Recompose(const DecomposedType& parts) {
  TransformationMatrix result;
  result.m[0][3] = parts.perspective_x;
  result.m[1][3] = parts.perspective_y;
  result.m[2][3] = parts.perspective_z;
  result.m[3][3] = parts.perspective_w;
  // The perspective has to be in place already, as the translation multiplies it into m44.
  result.Translate3d(parts.translate_x, parts.translate_y, parts.translate_z);
  result.Multiply(MatrixFromQuaternion(parts.quaternion));

  auto apply_skew = [&result](int row, int column, double skew) {
    if (skew == 0) return;
    TransformationMatrix matrix;
    matrix.m[row][column] = skew;
    result.Multiply(matrix);
  };
  // The order matters: if skew_xy came first, the second row would already contain some of the
  // first, and skew_yz would carry that into the third.
  apply_skew(2, 1, parts.skew_yz);
  apply_skew(2, 0, parts.skew_xz);
  apply_skew(1, 0, parts.skew_xy);

  result.Scale3d(parts.scale_x, parts.scale_y, parts.scale_z);
  return result;
}

void TransformationMatrix::Blend(const TransformationMatrix& from, double progress) {
  if (IsIdentity() && from.IsIdentity()) return;

  DecomposedType start, end;
  // This matrix is the end of the way. On failure it stays as it is from a progress of 0.5 on.
  if (!from.Decompose(start) || !Decompose(end)) {
    if (progress < 0.5) *this = from;
    return;
  }

  // Names every number of the decomposed type except the quaternion, whose parts can't be
  // interpolated singly without losing the unit length. A new field has to be added here, or it
  // jumps to its end value.
  for (double DecomposedType::*part :
       {&DecomposedType::scale_x, &DecomposedType::scale_y, &DecomposedType::scale_z,
        &DecomposedType::skew_xy, &DecomposedType::skew_xz, &DecomposedType::skew_yz,
        &DecomposedType::translate_x, &DecomposedType::translate_y, &DecomposedType::translate_z,
        &DecomposedType::perspective_x, &DecomposedType::perspective_y,
        &DecomposedType::perspective_z, &DecomposedType::perspective_w}) {
    end.*part = Interpolate(start.*part, end.*part, progress);
  }
  end.quaternion = Slerp(start.quaternion, end.quaternion, progress);
  *this = Recompose(end);
}

}  // namespace tarnwell
