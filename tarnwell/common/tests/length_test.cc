/*
 * Tests lengths and the handle table under them. The first tests run tables of cases through
 * resolving, conversion to pixels and blending, with helpers that build calculated lengths and
 * small expression trees. The later ones cover equality and follow handles through copies, release
 * and reuse, also from several threads.
 */
#include "tarnwell/common/length.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <ostream>
#include <thread>
#include <vector>

#include "tarnwell/common/calculation_value.h"

namespace tarnwell {

// Has to stand outside the unnamed namespace for GoogleTest to find it by argument-dependent
// lookup. A calculated length shows only its pixels.
void PrintTo(const Length& length, std::ostream* stream) {
  *stream << "kind " << static_cast<int>(length.kind()) << " value " << length.GetValue();
}

namespace {

using base::MakeRefCounted;
using base::RefPtr;
using Kind = Length::Kind;
using Operator = MathBinaryExpression::Operator;
using Node = RefPtr<MathExpression>;

constexpr float kMax = std::numeric_limits<float>::max();

Length Calculated(float pixels, float percent) {
  return Length(MakeRefCounted<CalculationValue>(PixelsAndPercent{pixels, percent}));
}

Node Number(float value) { return MakeRefCounted<MathNumberExpression>(value); }
Node Of(Length length) { return MakeRefCounted<MathLengthExpression>(std::move(length)); }
Node Px(float value) { return Of(Length::Fixed(value)); }
Node Join(Node left, Operator op, Node right) {
  return MakeRefCounted<MathBinaryExpression>(op, std::move(left), std::move(right));
}

// The insets differ so that a mixed-up side shows. Percentages stay as they are despite
// percentage_base, since resolve_percentage is left false.
LengthConversionData PhoneData() {
  return {.viewport_width = 375,
          .viewport_height = 812,
          .safe_area_inset_top = 1,
          .safe_area_inset_right = 2,
          .safe_area_inset_bottom = 3,
          .safe_area_inset_left = 4,
          .font_size = 20,
          .root_font_size = 16,
          .percentage_base = 200};
}

TEST(Length, Resolves) {
  // The insets come from the data alone, so the 9 must vanish. 50vw is 0.5 * 375 = 187.5.
  const struct {
    Kind kind;
    float value;
    Length expected;
  } cases[] = {
      {Kind::Undefined, 0, Length()},
      {Kind::Fixed, 7, Length::Fixed(7)},
      {Kind::Percent, 0.5, Length::Percent(0.5)},
      {Kind::Auto, 0, Length(Kind::Auto)},
      {Kind::ViewportWidth, 0.5, Length::Fixed(187.5)},
      {Kind::ViewportHeight, 0.5, Length::Fixed(406)},
      {Kind::ViewportMin, 1, Length::Fixed(375)},
      {Kind::ViewportMax, 1, Length::Fixed(812)},
      {Kind::Em, 1.5, Length::Fixed(30)},
      {Kind::Rem, 1.5, Length::Fixed(24)},
      {Kind::SafeAreaInsetTop, 9, Length::Fixed(1)},
      {Kind::SafeAreaInsetRight, 9, Length::Fixed(2)},
      {Kind::SafeAreaInsetBottom, 9, Length::Fixed(3)},
      {Kind::SafeAreaInsetLeft, 9, Length::Fixed(4)},
  };
  for (const auto& c : cases) EXPECT_EQ(Length(c.kind, c.value).Resolve(PhoneData()), c.expected);
  EXPECT_EQ(Calculated(3, 0.25).Resolve(PhoneData()), Calculated(3, 0.25));

  LengthConversionData with_base = PhoneData();
  with_base.resolve_percentage = true;
  EXPECT_EQ(Length::Percent(0.5).Resolve(with_base), Length::Fixed(100));
}

TEST(Length, ResolvesExpressions) {
  const Node percent = Of(Length::Percent(1));
  // 1em + 50vw is 20 + 187.5 = 207.5 pixels. The rows with {} can't be reduced, and Resolve turns
  // them into 0px and 0%.
  const struct {
    const char* text;
    Node expression;
    PixelsAndPercent expected;
  } cases[] = {
      {"100% - 20px", Join(percent, Operator::Subtract, Px(20)), {-20, 1}},
      {"1em + 50vw",
       Join(Of(Length(Kind::Em, 1)), Operator::Add, Of(Length(Kind::ViewportWidth, 0.5))),
       {207.5, 0}},
      {"2 * 100%", Join(Number(2), Operator::Multiply, percent), {0, 2}},
      {"10px * 3", Join(Px(10), Operator::Multiply, Number(3)), {30, 0}},
      {"10px / 4", Join(Px(10), Operator::Divide, Number(4)), {2.5, 0}},
      {"10px / 0", Join(Px(10), Operator::Divide, Number(0)), {INFINITY, NAN}},
      {"10px * 10px", Join(Px(10), Operator::Multiply, Px(10)), {}},
      {"2 / 10px", Join(Number(2), Operator::Divide, Px(10)), {}},
      {"(2 * 3) * 10px",
       Join(Join(Number(2), Operator::Multiply, Number(3)), Operator::Multiply, Px(10)),
       {}},
      {"10px + auto", Join(Px(10), Operator::Add, Of(Length(Kind::Auto))), {}},
  };
  for (const auto& c : cases) {
    const Length resolved =
        Length(MakeRefCounted<CalculationValue>(c.expression)).Resolve(PhoneData());
    const PixelsAndPercent result = resolved.AsCalculationValue()->pixels_and_percent();
    EXPECT_EQ(result.pixels, c.expected.pixels) << c.text;
    // NaN equals nothing, not even itself, so an expected NaN lets the percent pass; 10px / 0 has
    // 0 / 0 there.
    EXPECT_TRUE(result.percent == c.expected.percent || std::isnan(c.expected.percent)) << c.text;
  }
}

// As long as a stylesheet cares to make it.
TEST(Length, ResolvesVeryLongSums) {
  Node sum = Px(1);
  // Each round puts the sum so far on the left, so the tree grows a million levels deep, where
  // recursion could exhaust the stack. The total is below 2^24, so a float holds it exactly.
  for (int i = 0; i < 1'000'000; ++i) sum = Join(std::move(sum), Operator::Add, Px(1));
  Length length(MakeRefCounted<CalculationValue>(std::move(sum)));
  EXPECT_EQ(length.Resolve(PhoneData()).GetValue(), 1'000'001);
}

TEST(Length, GivesPixels) {
  // calc(100% - 20px) in 300 is 300 - 20 = 280. Infinite pixels end at the largest float of their
  // sign.
  const struct {
    Length length;
    float in_300;
  } cases[] = {
      {Length::Fixed(7), 7},
      {Length::Percent(0.5), 150},
      {Calculated(-20, 1), 280},
      {Calculated(INFINITY, 0), kMax},
      {Calculated(-INFINITY, 0), -kMax},
      {Calculated(NAN, 0), 0},
      {Length(Kind::Auto), 300},
      {Length(), 0},
      {Length(Kind::Em, 2), 0},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(FloatValueForLength(c.length, 300), c.in_300) << testing::PrintToString(c.length);
  }
  EXPECT_EQ(Calculated(-20, 1).GetValue(), -20);
}

TEST(Length, Blends) {
  const Length px10 = Length::Fixed(10), px20 = Length::Fixed(20);
  // Progress outside 0 to 1 runs on past the ends: 10 + 10 * 1.5 = 25. Towards Calculated(20, 1)
  // at 0.25 the pixels are 10 + 10 * 0.25 = 12.5.
  const struct {
    Length from, to;
    double progress;
    Length expected;
  } cases[] = {
      {px10, px20, 0.5, Length::Fixed(15)},
      {px10, px20, 1.5, Length::Fixed(25)},
      {px10, px20, -1, Length::Fixed(0)},
      {Length::Percent(0), px20, 0.5, px10},
      {px10, Length::Percent(0), 0.5, Length::Fixed(5)},
      {px10, Length::Percent(0), 1, Length::Percent(0)},
      {Length::Percent(0), Length::Fixed(0), 0.5, Length::Fixed(0)},
      {px10, Length::Percent(0.5), 0.5, Calculated(5, 0.25)},
      {px10, Length::Percent(0.5), 1, Length::Percent(0.5)},
      {px10, Calculated(20, 1), 0.25, Calculated(12.5, 0.25)},
      {Length(MakeRefCounted<CalculationValue>(Px(3))), px10, 0.5, Calculated(0, 0)},
  };
  for (const auto& c : cases) EXPECT_EQ(c.to.Blend(c.from, c.progress), c.expected);
}

TEST(Length, Compares) {
  EXPECT_EQ(Length::Fixed(1), Length::Fixed(1));
  EXPECT_NE(Length::Fixed(1), Length::Percent(1));
  EXPECT_NE(Length::Fixed(1), Length::Fixed(2));
  EXPECT_EQ(Calculated(1, 2), Calculated(1, 2));
  EXPECT_NE(Calculated(1, 2), Calculated(1, 3));
  EXPECT_FALSE(Length::Fixed(1).IsCalculatedEqual(Calculated(1, 0)));

  // The same node makes two values equal; a second Px(1) doesn't, nor does the resolved 1px.
  const Node expression = Px(1);
  const Length unresolved(MakeRefCounted<CalculationValue>(expression));
  EXPECT_EQ(unresolved, Length(MakeRefCounted<CalculationValue>(expression)));
  EXPECT_NE(unresolved, Length(MakeRefCounted<CalculationValue>(Px(1))));
  EXPECT_NE(unresolved, Calculated(1, 0));
}

TEST(Length, HandleLivesAsLongAsItsLengths) {
  // Gives the number without keeping a reference: the parameter hands its own over, and
  // DecrementRef returns it. So the number stays good only while another length holds the entry.
  auto handle_of = [](Length length) {
    int32_t handle = std::move(length).TakeCalculatedHandle();
    CalcHandles().DecrementRef(handle);
    return handle;
  };
  Length first = Calculated(1, 0);
  const int32_t handle = handle_of(first);
  EXPECT_NE(handle, 0);
  std::vector<Length> copies(3, first);
  const Length& itself = first;
  // Self-assignment: the by-value parameter of operator= holds another reference during the swap,
  // so the entry survives.
  first = itself;
  first = Length::Fixed(1);
  copies.erase(copies.begin());
  copies.pop_back();
  EXPECT_EQ(Length::ResolveFromCalculatedHandle(handle, 0), 1);
  EXPECT_NE(handle_of(Calculated(2, 0)), handle);

  copies.clear();
  EXPECT_EQ(Length::ResolveFromCalculatedHandle(handle, 0), 0);
  // A released number goes to the next value, so a handle kept too long may mean another length.
  EXPECT_EQ(handle_of(Calculated(2, 0)), handle);
  for (int32_t unknown : {0, -1, 1'000'000}) {
    EXPECT_EQ(Length::ResolveFromCalculatedHandle(unknown, 10), 0);
  }
}

// A value that the caller still holds, and one with a calculated length inside.
TEST(Length, ValueMayOutliveItsHandle) {
  RefPtr<CalculationValue> value = MakeRefCounted<CalculationValue>(Of(Calculated(5, 0)));
  { Length length(value); }
  { Length again(value); }
  // Each block put the value in the table and took it out again; only the caller's reference may
  // remain.
  EXPECT_TRUE(value->HasOneRef());
  // Now the length holds the last reference. Its end destroys the value and with it the inner
  // length, which gives back a handle of its own.
  Length length(std::move(value));
}

TEST(Length, SharedByThreads) {
  const Length shared = Calculated(1, 1);
  // Declared after `shared`, so the threads are joined before it goes; the lambda refers to it.
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&, i] {
      for (int round = 0; round < 5000; ++round) {
        // The copies change the count of one entry from four threads at once, while `own` adds and
        // removes entries beside it. 1px + 100% of 10 is 11.
        Length copy = shared;
        Length own = Calculated(i, 0);
        ASSERT_EQ(FloatValueForLength(copy, 10), 11);
        ASSERT_EQ(own.GetValue(), i);
      }
    });
  }
}

}  // namespace
}  // namespace tarnwell
