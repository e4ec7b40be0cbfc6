/*
 * Checks transform operations by the matrices they produce for one box, and filter lists by
 * comparison. Short helpers build the operations, and MatrixOf applies one to a fresh matrix, so
 * that Near can compare results whatever their class. Tables of cases cover applying, blending in
 * pairs and the properties that operations report. The later tests nest interpolations in one
 * another and compare whole lists, where equality goes by value and not by object.
 */
#include "tarnwell/common/transform_operations.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <optional>
#include <ostream>

#include "tarnwell/common/calculation_value.h"
#include "tarnwell/common/filter_operations.h"

namespace tarnwell {

// GoogleTest finds this by argument-dependent lookup when it has to print a matrix, so it stays
// outside the unnamed namespace below, which that lookup doesn't search.
void PrintTo(const TransformationMatrix& matrix, std::ostream* stream) {
  for (const auto& row : matrix.m) {
    *stream << "\n";
    for (double value : row) *stream << value << " ";
  }
}

namespace {

using base::MakeRefCounted;
using Op = TransformOperation;

constexpr double kPi = std::numbers::pi;
// The sides differ so that a percentage taken of the wrong one shows: 10% is 20 pixels across but
// 10 down.
constexpr Size kBox{200, 100};

TransformOperationPtr Scale(double x, double y, double z = 1, Op::OperationType type = Op::Scale) {
  return MakeRefCounted<ScaleTransformOperation>(x, y, z, type);
}
TransformOperationPtr Translate(Length x, Length y = Length::Fixed(0), double z = 0,
                                Op::OperationType type = Op::Translate) {
  return MakeRefCounted<TranslateTransformOperation>(x, y, z, type);
}
// Takes degrees and hands on radians. The axis goes through unchanged, so axes of a length other
// than 1 can be tested too.
TransformOperationPtr Rotate(float x, float y, float z, double degrees,
                             Op::OperationType type = Op::Rotate3D) {
  return MakeRefCounted<RotateTransformOperation>(Rotation{x, y, z, degrees * kPi / 180}, type);
}
TransformOperationPtr RotateAround(double degrees, double x, double y) {
  return MakeRefCounted<RotateAroundOriginTransformOperation>(degrees * kPi / 180, x, y);
}
// The angles are in radians here, unlike those of Rotate.
TransformOperationPtr Skew(double x, double y) {
  return MakeRefCounted<SkewTransformOperation>(x, y, Op::Skew);
}
TransformOperationPtr Matrix(double a, double b, double c, double d, double e, double f) {
  return MakeRefCounted<MatrixTransformOperation>(a, b, c, d, e, f);
}
TransformOperationPtr Perspective(std::optional<double> distance) {
  return MakeRefCounted<PerspectiveTransformOperation>(distance);
}
// `percent` is a fraction: Calc(1, 0.5) on a side of 100 pixels comes to 51.
Length Calc(float pixels, float percent) {
  return Length(MakeRefCounted<CalculationValue>(PixelsAndPercent{pixels, percent}));
}

TransformationMatrix MatrixOf(const TransformOperation& operation) {
  TransformationMatrix matrix;
  operation.Apply(matrix, kBox);
  return matrix;
}

bool Near(const TransformationMatrix& a, const TransformationMatrix& b) {
  for (int i = 0; i < 4; ++i) {
    for (int j = 0; j < 4; ++j) {
      // Written as a negation so that NaN, for which the comparison is false, counts as a
      // difference. The tolerance leaves room for expected values that are given to six decimals.
      if (!(std::abs(a.m[i][j] - b.m[i][j]) < 1e-5)) return false;
    }
  }
  return true;
}

TEST(TransformOperation, Applies) {
  // Both the sine and the cosine of 45 degrees.
  const double turn = std::sqrt(0.5);
  TransformationMatrix perspective;
  perspective.m[2][3] = -0.01;
  TransformationMatrix nearest;
  // A distance of 0.5 counts as 1, so the entry is -1 / 1 and not -1 / 0.5.
  nearest.m[2][3] = -1;
  // For "rotate around", the corner (0, 0) is (-10, -20) as seen from the origin of the turn. A
  // quarter turn makes that (20, -10), and adding (10, 20) back gives the 30 and 10 of the
  // expected matrix.
  const struct {
    const char* name;
    TransformOperationPtr operation;
    TransformationMatrix expected;
  } cases[] = {
      {"scale", Scale(2, 3), TransformationMatrix::Affine(2, 0, 0, 3, 0, 0)},
      {"translate", Translate(Length::Percent(0.1), Calc(1, 0.5)),
       TransformationMatrix::Affine(1, 0, 0, 1, 20, 51)},
      {"rotate", Rotate(0, 0, 1, 45), TransformationMatrix::Affine(turn, turn, -turn, turn, 0, 0)},
      {"rotate around", RotateAround(90, 10, 20),
       TransformationMatrix::Affine(0, 1, -1, 0, 30, 10)},
      {"skew", Skew(kPi / 4, 0), TransformationMatrix::Affine(1, 0, 1, 1, 0, 0)},
      {"matrix", Matrix(1, 2, 3, 4, 5, 6), TransformationMatrix::Affine(1, 2, 3, 4, 5, 6)},
      {"perspective", Perspective(100), perspective},
      {"perspective below a pixel", Perspective(0.5), nearest},
      {"no perspective", Perspective(std::nullopt), TransformationMatrix()},
  };
  for (const auto& c : cases) {
    EXPECT_PRED2(Near, MatrixOf(*c.operation), c.expected) << c.name;
    EXPECT_TRUE(*c.operation == *c.operation) << c.name;
  }
}

TEST(TransformOperation, Blends) {
  const TransformOperationPtr none;
  const float diagonal = std::sqrt(0.5f);
  // The two quarter turns have the quaternions (0, s, 0, s) and (s, 0, 0, s) with s = sqrt(0.5).
  // Half way between them w is sqrt(2 / 3), which makes a turn of about 70.5 degrees about the
  // diagonal of x and y.
  const double between = 2 * std::acos(std::sqrt(2.0 / 3)) * 180 / kPi;
  // A null `from` or `to` stands for a list that has ended, and a null `expected` for a pair
  // without a blended operation. "rotate about one axis" goes from 10 to 730 degrees and so passes
  // 370 half way: full turns are kept, although the two axes differ in length.
  const struct {
    const char* name;
    TransformOperationPtr from, to;
    double progress;
    TransformOperationPtr expected;
  } cases[] = {
      {"scales", Scale(1, 3, 1, Op::ScaleY), Scale(2, 1, 1, Op::ScaleX), 0.25, Scale(1.25, 2.5)},
      {"scale and scale3d", Scale(1, 1), Scale(3, 3, 3, Op::Scale3D), 0.5,
       Scale(2, 2, 2, Op::Scale3D)},
      {"scale from nothing", none, Scale(3, 3), 0.5, Scale(2, 2)},
      {"scale to nothing", Scale(3, 3), none, 0.25, Scale(2.5, 2.5)},
      {"translate to nothing", Translate(Length::Fixed(10)), none, 0.25,
       Translate(Length::Fixed(7.5))},
      {"mixed translate", Translate(Length::Fixed(10)), Translate(Length::Percent(0.5)), 0.5,
       Translate(Calc(5, 0.25))},
      {"rotate from zero", Rotate(0, 0, 1, 0, Op::Rotate), Rotate(0, 0, 1, 90, Op::Rotate), 0.5,
       Rotate(0, 0, 1, 45, Op::Rotate)},
      {"rotate about one axis", Rotate(0, 0, 2, 10), Rotate(0, 0, 1, 730), 0.5,
       Rotate(0, 0, 1, 370)},
      {"rotate from nothing", none, Rotate(0, 0, 2, 90), 0.5, Rotate(0, 0, 2, 45)},
      {"rotate to nothing", Rotate(0, 0, 2, 90), none, 0.25, Rotate(0, 0, 2, 67.5)},
      {"rotate about two axes", Rotate(0, 1, 0, 90, Op::RotateY), Rotate(1, 0, 0, 90, Op::RotateX),
       0.5, Rotate(diagonal, diagonal, 0, between)},
      {"rotate without an axis", Rotate(0, 0, 0, 90), Rotate(0, 0, 0, 10), 0.5, Rotate(0, 0, 1, 0)},
      {"rotate around", RotateAround(0, 0, 0), RotateAround(90, 10, 20), 0.5,
       RotateAround(45, 5, 10)},
      {"rotate around to nothing", RotateAround(90, 10, 20), none, 0.5, RotateAround(45, 10, 20)},
      {"skew", Skew(0.2, 0), Skew(0.4, 1), 0.5, Skew(0.3, 0.5)},
      {"matrix", Matrix(1, 0, 0, 1, 10, 0), Matrix(3, 0, 0, 1, 20, 0), 0.5,
       Matrix(2, 0, 0, 1, 15, 0)},
      {"matrix to nothing", Matrix(3, 0, 0, 1, 20, 0), none, 0.25, Matrix(2.5, 0, 0, 1, 15, 0)},
      {"flat matrix", none, Matrix(0, 0, 0, 0, 0, 0), 0.5, none},
      {"perspective", Perspective(100), Perspective(std::nullopt), 0.5, Perspective(200)},
      {"perspective to nothing", Perspective(100), none, 1, Perspective(std::nullopt)},
      {"perspective and scale", Scale(2, 2), Perspective(100), 0.5, Perspective(100)},
      {"strangers", Scale(2, 2), Translate(Length::Fixed(1)), 0.5, none},
      {"two ended lists", none, none, 0.5, none},
  };
  for (const auto& c : cases) {
    const TransformOperationPtr result =
        TransformOperations::BlendPair(c.from.get(), c.to.get(), c.progress);
    // Ends the test on a mismatch, because the lines below dereference both pointers.
    ASSERT_EQ(bool(result), bool(c.expected)) << c.name;
    if (!result) continue;
    // The matrix alone wouldn't tell a Scale from a Scale3D with the same factors.
    EXPECT_EQ(result->GetType(), c.expected->GetType()) << c.name;
    // Lengths become pixels of kBox here: 10 pixels and 50% of 200 meet half way at 55, which is
    // also what Calc(5, 0.25) gives.
    EXPECT_PRED2(Near, MatrixOf(*result), MatrixOf(*c.expected)) << c.name;
  }
}

// The matrices that a browser computes.
TEST(TransformOperation, BlendsInSpaceLikeBrowsers) {
  auto matrix3d = [](const TransformationMatrix& matrix) {
    return MakeRefCounted<Matrix3DTransformOperation>(matrix);
  };
  // The second case has opposite axes, so it runs from 100 to -100 degrees. The short way between
  // them is 160 degrees through the half turn, and a quarter of it leads to 140, whose cosine is
  // -0.766044.
  const struct {
    TransformOperationPtr from, to;
    double progress;
    TransformationMatrix expected;
  } cases[] = {
      {Rotate(1, 2, 3, 40),
       Rotate(3, -1, 2, 200),
       0.3,
       {.m = {{0.531322, 0.768196, 0.357172, 0},
              {-0.691930, 0.150245, 0.706158, 0},
              {0.488804, -0.622336, 0.611366, 0},
              {0, 0, 0, 1}}}},
      {Rotate(0, 0, 1, 100), Rotate(0, 0, -1, 100), 0.25,
       TransformationMatrix::Affine(-0.766044, 0.642788, -0.642788, -0.766044, 0, 0)},
      {matrix3d({.m = {{1, 0.2, 0, 0.001}, {0.3, 2, 0, 0}, {0, 0.5, 1, 0.002}, {10, 20, 30, 1}}}),
       matrix3d({.m = {{2, 0, 0.1, 0}, {0, 1, 0, 0.0005}, {0.4, 0, 3, 0}, {-5, 0, 7, 1}}}),
       0.6,
       {.m = {{1.603680, 0.126942, 0.048248, 0.000732},
              {0.088380, 1.372180, 0.004277, 0.000367},
              {0.227276, 0.450594, 2.194100, 0.002024},
              {1, 8, 16.2, 0.987964}}}},
      {matrix3d({.m = {{1, 0, 0, 0}, {0, -1, 0, 0}, {0, 0, -1, 0}, {0, 0, 0, 1}}}),
       matrix3d(TransformationMatrix::Affine(0, 1, -1, 0, 0, 0)),
       0.5,
       {.m = {{0.5, 0.5, 0.707107, 0},
              {-0.5, -0.5, 0.707107, 0},
              {0.707107, -0.707107, 0, 0},
              {0, 0, 0, 1}}}},
  };
  for (const auto& c : cases) {
    // Blend is called on the target and takes the start as its argument.
    EXPECT_PRED2(Near, MatrixOf(*c.to->Blend(c.from.get(), c.progress, false)), c.expected);
  }
}

TEST(TransformOperation, KnowsItsProperties) {
  // A rotation by 90 degrees isn't expected to count as upright, while a matrix with the same turn
  // is, since its entries are looked at. The 1e-6 in "slanted" is small but still above the
  // threshold for an entry that counts as zero.
  const struct {
    const char* name;
    TransformOperationPtr operation;
    bool upright, moves_only, is_3d;
    uint32_t depends;
  } cases[] = {
      {"scale", Scale(2, 1), true, false, false, 0},
      {"scale by 1", Scale(1, 1), true, true, false, 0},
      {"scale3d", Scale(1, 1, 2), true, false, true, 0},
      {"translate", Translate(Length::Fixed(10), Length::Percent(0.5)), true, true, false,
       Op::kDependsHeight},
      {"translate by calc()", Translate(Calc(10, 0.05), Length::Fixed(0), 1), true, true, true,
       Op::kDependsWidth},
      {"rotate", Rotate(0, 0, 1, 90), false, false, false, 0},
      {"rotateX", Rotate(1, 0, 0, 90), false, false, true, 0},
      {"quarter turn", Matrix(0, 1, -1, 0, 5, 5), true, false, false, 0},
      {"slanted", Matrix(1, 1e-6, 0, 1, 0, 0), false, false, false, 0},
      {"moved matrix", Matrix(1, 0, 0, 1, 5, 5), true, true, false, 0},
      {"perspective", Perspective(100), false, false, false, 0},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.operation->PreservesAxisAlignment(), c.upright) << c.name;
    EXPECT_EQ(c.operation->IsIdentityOrTranslation(), c.moves_only) << c.name;
    EXPECT_EQ(c.operation->HasNonTrivial3DComponent(), c.is_3d) << c.name;
    EXPECT_EQ(c.operation->BoxSizeDependencies(), c.depends) << c.name;
  }
}

TEST(InterpolatedTransformOperation, BlendsWhenTheBoxIsKnown) {
  // The starting index 1 leaves out the first pair. What remains is a move by 100 pixels and a
  // scale by 3, which half way make 50 pixels and 2.
  const TransformOperations from{{Scale(5, 5), Translate(Length::Percent(0.5))}};
  const TransformOperations to{{Scale(5, 5), Scale(3, 1)}};
  const TransformOperationPtr half = InterpolatedTransformOperation::Create(from, to, 1, 0.5);
  EXPECT_PRED2(Near, MatrixOf(*half), TransformationMatrix::Affine(2, 0, 0, 1, 50, 0));
  // The percentage is on x, so the height of the box has no influence.
  EXPECT_EQ(half->BoxSizeDependencies(), Op::kDependsWidth);
  EXPECT_TRUE(*half == *InterpolatedTransformOperation::Create(from, to, 1, 0.5));
  // The same start and progress don't suffice: the target lists differ.
  EXPECT_FALSE(*half == *InterpolatedTransformOperation::Create(from, from, 1, 0.5));

  // Without a target the blend goes towards the identity, so the scale falls from 2 to 1.5 and the
  // move from 50 to 25 pixels.
  const TransformOperationPtr quarter = TransformOperations::BlendPair(half.get(), nullptr, 0.5);
  EXPECT_PRED2(Near, MatrixOf(*quarter), TransformationMatrix::Affine(1.5, 0, 0, 1, 25, 0));
}

// A page that moves the goal on every frame.
TEST(InterpolatedTransformOperation, TakesEndlessNewGoals) {
  TransformOperations current{{Translate(Length::Percent(0.5))}};
  for (int i = 0; i < 20'000; ++i) {
    // The goals alternate between 0 and 100% of the width. The last index, 19999, is odd, so the
    // last step goes towards 200 pixels.
    const TransformOperations goal{{Scale(1, 1), Translate(Length::Percent(i % 2))}};
    // Wraps the former list in a new operation, which would end up 20,000 levels deep if Create
    // set no limit.
    current = {{InterpolatedTransformOperation::Create(current, goal, 0, 0.1)}};
  }
  // From the last goal but one, each step went a tenth of the way to 0 and to 200 pixels in turn.
  TransformationMatrix matrix;
  current.Apply(matrix, kBox);
  // This is about 105.26. Levels that were cut off would weigh about 0.9 to the power of 100, or
  // 0.00003, so even 200 pixels in them stay within the tolerance.
  EXPECT_NEAR(matrix.m[3][0], 200 * 0.1 / (1 - 0.9 * 0.9), 0.01);
}

TEST(TransformOperations, Compares) {
  const TransformOperations list{{Scale(2, 2), Translate(Length::Fixed(1))}};
  EXPECT_EQ(list, (TransformOperations{{Scale(2, 2), Translate(Length::Fixed(1))}}));
  EXPECT_NE(list, (TransformOperations{{Scale(2, 2)}}));
  // The same number with another unit is another length.
  EXPECT_NE(list, (TransformOperations{{Scale(2, 2), Translate(Length::Percent(1))}}));
  // The factors are equal, but the types differ.
  EXPECT_NE(list,
            (TransformOperations{{Scale(2, 2, 1, Op::Scale3D), Translate(Length::Fixed(1))}}));
}

TEST(FilterOperations, Compares) {
  auto blur = [](Length length) { return MakeRefCounted<BlurFilterOperation>(length); };
  auto sepia = [](double amount) {
    return MakeRefCounted<BasicColorMatrixFilterOperation>(amount, FilterType::kSepia);
  };
  auto invert = MakeRefCounted<BasicComponentTransferFilterOperation>(0.5, FilterType::kInvert);

  // The lists below get filters of their own, so equality has to come from the values, down to
  // those within a calculated length.
  const FilterOperations list{{blur(Calc(1, 0)), sepia(0.5)}};
  EXPECT_EQ(list, (FilterOperations{{blur(Calc(1, 0)), sepia(0.5)}}));
  EXPECT_NE(list, (FilterOperations{{blur(Calc(1, 0))}}));
  // A calculated length of one pixel isn't equal to a fixed one, even though both come to the same
  // distance.
  EXPECT_NE(list, (FilterOperations{{blur(Length::Fixed(1)), sepia(0.5)}}));
  EXPECT_NE(list, (FilterOperations{{blur(Calc(1, 0)), sepia(0.25)}}));
  // The amount is 0.5 in both, but class and filter type are different.
  EXPECT_NE(list, (FilterOperations{{blur(Calc(1, 0)), invert}}));
}

}  // namespace
}  // namespace tarnwell
