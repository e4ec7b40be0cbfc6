/*
 * Checks how 4x4 matrices are built, multiplied, inverted, decomposed and blended, against results
 * known from geometry or by going there and back. Points are row vectors, so m[3] holds the
 * translation. Most comparisons allow for rounding through Near; the exact ones concern identity
 * and clamped values.
 */
#include "tarnwell/base/transformation_matrix.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <limits>
#include <numbers>
#include <ostream>

namespace tarnwell {

// Must stay in the namespace of TransformationMatrix and out of the unnamed one, or GoogleTest's
// argument-dependent lookup won't find it.
void PrintTo(const TransformationMatrix& matrix, std::ostream* stream) {
  for (const auto& row : matrix.m) {
    *stream << "\n";
    for (double value : row) *stream << value << " ";
  }
}

namespace {

constexpr double kPi = std::numbers::pi;

bool Near(const TransformationMatrix& a, const TransformationMatrix& b, double tolerance = 1e-9) {
  for (int i = 0; i < 4; ++i) {
    for (int j = 0; j < 4; ++j) {
      // Negated so that NaN, for which the comparison is false, counts as a difference.
      if (!(std::abs(a.m[i][j] - b.m[i][j]) <= tolerance)) return false;
    }
  }
  return true;
}

TransformationMatrix Built(const std::function<void(TransformationMatrix&)>& build) {
  TransformationMatrix matrix;
  build(matrix);
  return matrix;
}

TransformationMatrix Perspective(double distance) {
  TransformationMatrix matrix;
  // A point at z gets w = 1 - z / distance: with a distance of 400 and z = 200 that is 0.5, so it
  // appears twice as large.
  matrix.m[2][3] = -1 / distance;
  return matrix;
}

TEST(TransformationMatrix, AppliesTheLastOperationFirst) {
  // translate(10px, 20px) rotate(90deg) scale(2, 3) takes (1, 1) to (2, 3), (-3, 2), (7, 22).
  auto matrix = Built([](auto& m) {
    m.Translate3d(10, 20, 0);
    m.Rotate3d({0, 0, 5, kPi / 2});
    m.Scale3d(2, 3, 1);
  });
  EXPECT_TRUE(Near(matrix, TransformationMatrix::Affine(0, 2, -3, 0, 10, 20)));
}

TEST(TransformationMatrix, RotatesAboutAnyAxis) {
  // A third of a turn about the diagonal takes x to y, y to z and z to x.
  TransformationMatrix expected{.m = {{0, 1, 0, 0}, {0, 0, 1, 0}, {1, 0, 0, 0}, {0, 0, 0, 1}}};
  EXPECT_TRUE(Near(Built([](auto& m) { m.Rotate3d({2, 2, 2, 2 * kPi / 3}); }), expected));
  // An axis without length gives no direction, so the matrix stays as it was.
  EXPECT_TRUE(Built([](auto& m) { m.Rotate3d({0, 0, 0, 1}); }).IsIdentity());
}

TEST(TransformationMatrix, StaysFinite) {
  constexpr double kMax = std::numeric_limits<float>::max();
  TransformationMatrix matrix;
  matrix.Multiply(TransformationMatrix::Affine(1e300, 1, 2, -1e300, 5, 6));
  EXPECT_EQ(matrix, TransformationMatrix::Affine(kMax, 1, 2, -kMax, 5, 6));
  // The NaN spreads into the sum for m[3][0], which becomes 0; the 5 that stood there is lost.
  matrix.Multiply(TransformationMatrix::Affine(1, 0, 0, 1, NAN, 0));
  EXPECT_EQ(matrix.m[3][0], 0);
}

// Multiples of a matrix map points alike, and Recompose gives the one whose m44 is 1. The last
// matrix below needs this: its m44 is 1 - 30 / 400 = 0.925. Not for an m44 of zero.
TransformationMatrix DividedByM44(TransformationMatrix matrix) {
  const double m44 = matrix.m[3][3];
  for (auto& row : matrix.m) {
    for (double& value : row) value /= m44;
  }
  return matrix;
}

// Inverse and decomposition must each lead back to the matrix.
TEST(TransformationMatrix, RoundTrips) {
  const TransformationMatrix matrices[] = {
      TransformationMatrix(),
      TransformationMatrix::Affine(2, 0.5, -1, 3, 40, -7),
      TransformationMatrix::Affine(-1, 0, 0, 1, 0, 0),  // Mirrored.
      Built([](auto& m) {
        // Near half a turn the trace of a rotation, 1 + 2 cos(angle), is close to -1, where
        // formulas that divide by the root of 1 + trace lose their precision. This case and the
        // next two let x, y and z lead in turn.
        m.Rotate3d({1, 0.01f, 0.02f, kPi * 179 / 180});
      }),
      Built([](auto& m) {
        m.Rotate3d({0.01f, 1, 0.02f, kPi});
      }),
      Built([](auto& m) {
        m.Rotate3d({0.01f, 0.02f, 1, kPi});
      }),
      Built([](auto& m) {
        m.Multiply(Perspective(400));
        m.Translate3d(10, 20, 30);
        m.Rotate3d({1, 2, 3, 0.7});
        m.Multiply(TransformationMatrix::Affine(1, 0.3, 0.2, 1, 0, 0));
        m.Scale3d(2, -3, 0.5);
      }),
  };
  for (const TransformationMatrix& matrix : matrices) {
    TransformationMatrix::DecomposedType parts;
    ASSERT_TRUE(matrix.Decompose(parts));
    EXPECT_PRED2([](auto& a, auto& b) { return Near(a, b); },
                 TransformationMatrix::Recompose(parts), DividedByM44(matrix));

    TransformationMatrix product = matrix;
    product.Multiply(matrix.Inverse().value());
    EXPECT_PRED2([](auto& a, auto& b) { return Near(a, b); }, product, TransformationMatrix());
  }
}

TEST(TransformationMatrix, Blends) {
  auto rotated = [](double angle) { return Built([&](auto& m) { m.Rotate3d({0, 0, 1, angle}); }); };
  auto translated = [](double x) { return Built([&](auto& m) { m.Translate3d(x, 0, 0); }); };
  auto scaled = [](double x) { return Built([&](auto& m) { m.Scale3d(x, x, x); }); };
  TransformationMatrix without_m44 = translated(5);
  without_m44.m[3][3] = 0;

  struct Case {
    const char* name;
    TransformationMatrix from, to;
    double progress;
    TransformationMatrix expected;
  };
  // From 3 to -3 radians the short way crosses pi and is about 0.28 long, not 6. Perspective
  // blends as -1 / distance, so halfway from 1/100 to 0 is 1/200. The last four cases have a
  // singular end: there the result jumps, and at 0.5 it is already the target.
  const Case cases[] = {
      {"translation", translated(10), translated(30), 0.25, translated(15)},
      {"beyond the end", translated(10), translated(30), 1.5, translated(40)},
      {"rotation", rotated(0.2), rotated(1.2), 0.4, rotated(0.6)},
      {"the shorter way", rotated(3), rotated(-3), 0.5, rotated(kPi)},
      {"scale", scaled(1), scaled(3), 0.5, scaled(2)},
      {"perspective", Perspective(100), TransformationMatrix(), 0.5, Perspective(200)},
      {"flat before half", scaled(0), scaled(2), 0.4, scaled(0)},
      {"flat after half", scaled(0), scaled(2), 0.6, scaled(2)},
      {"no m44 before half", without_m44, scaled(2), 0.4, without_m44},
      {"no m44 after half", scaled(2), without_m44, 0.5, without_m44},
  };
  for (const Case& c : cases) {
    // Blend works on the target in place and is given the start.
    TransformationMatrix result = c.to;
    result.Blend(c.from, c.progress);
    EXPECT_PRED2([](auto& a, auto& b) { return Near(a, b); }, result, c.expected) << c.name;
  }
}

}  // namespace
}  // namespace tarnwell
