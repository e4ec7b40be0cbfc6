/*
 * Checks how one CSS property is blended between two styles at a given progress. Between turns two
 * inline texts into computed styles, applies the interpolation to a fresh style and hands that
 * back, for a test to read the property from. The first test compares transforms as matrices, the
 * second goes through lengths, shadows, filters, keywords and colors, and the last checks which
 * properties have an interpolation type at all.
 */
#include "tarnwell/animation/css/interpolation_types.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>

#include "tarnwell/common/calculation_value.h"
#include "tarnwell/css/css_property.h"
#include "tarnwell/style/tests/test_document.h"

namespace tarnwell {
namespace {

using enum CSSPropertyID;

// One property half way, or so, between two styles.
base::RefPtr<const ComputedStyle> Between(const std::string& from, const std::string& to,
                                          CSSPropertyID property, double progress) {
  TestDocument document;
  ShadowNode& start = document.Add(document.root(), "view {" + from + "}");
  ShadowNode& end = document.Add(document.root(), "view {" + to + "}");
  // Both views need their computed styles before the interpolation reads them below.
  document.Update();
  // The result starts from initial values, not from either end, so a test should read from it only
  // the property it asked for.
  auto result = ComputedStyle::Initial({}).Clone();
  InvalidatableInterpolation{property, start.style_data.computed, end.style_data.computed}.Apply(
      progress, gfx::TimingFunction::LimitDirection::Right, *result);
  return result;
}

// The length must hold a calculation. Percent comes as a fraction: 50% - 5px reads {-5, .5}.
PixelsAndPercent Parts(const Length& length) {
  return length.AsCalculationValue()->pixels_and_percent();
}

// All values here and in the next test are those of a browser.
TEST(Interpolation, TurnsAndMoves) {
  // In the second case the moves pair up, 10 and 20 giving 15, but rotate and scale don't, so they
  // meet as matrices: 15 degrees at 1.5 times the size, hence 1.5 * cos 15 = 1.44889 and 1.5 * sin
  // 15 = .38823.
  const struct {
    const char *from, *to;
    std::array<double, 6> matrix;
  } kCases[] = {
      {"transform:none",
       "transform:translateX(100px) rotate(90deg)",
       {.70711, .70711, -.70711, .70711, 50, 0}},
      {"transform:translate(10px) rotate(30deg)",
       "transform:translate(20px) scale(2)",
       {1.44889, .38823, -.38823, 1.44889, 15, 0}},
      // More than half a turn, and one that depends on the box of 100 x 100.
      {"transform:rotate(0deg)", "transform:rotate(360deg)", {-1, 0, 0, -1, 0, 0}},
      {"transform:translateX(50%)", "transform:scale(3)", {2, 0, 0, 2, 25, 0}},
      // Nothing leads through a flat box: it jumps.
      {"transform:scale(0) rotate(1deg)", "transform:matrix(2,0,0,2,0,0)", {2, 0, 0, 2, 0, 0}},
  };
  for (const auto& [from, to, expected] : kCases) {
    TransformationMatrix matrix;
    Between(from, to, kTransform, .5)->non_inherited().transform.Apply(matrix, {100, 100});
    const auto& m = matrix.m;
    // The translation sits in the fourth row, m[3], as in the last two numbers of a CSS matrix().
    const std::array<double, 6> actual = {m[0][0], m[0][1], m[1][0], m[1][1], m[3][0], m[3][1]};
    for (int i = 0; i < 6; ++i) EXPECT_NEAR(actual[i], expected[i], 1e-4) << to << " " << i;
  }
}

// The last check goes past the end: at 1.2, red 240 becomes 288 and is held at 255, while 128
// becomes 153.6, rounded to 154 or 0x9A.
TEST(Interpolation, GoesBetweenValuesOfEachKind) {
  // Pixels and percent are blended apart: (-20 + 10) / 2 = -5, and half of 50% is .25.
  EXPECT_EQ(Parts(Between("width:calc(50% - 20px)", "width:10px", kWidth, .5)->box().width),
            (PixelsAndPercent{-5, .25}));
  EXPECT_EQ(Between("width:10px", "width:auto", kWidth, .49)->box().width, Length::Fixed(10));
  EXPECT_EQ(Between("width:10px", "width:auto", kWidth, .5)->box().width.kind(),
            Length::Kind::Auto);

  const auto shadows =
      Between("box-shadow:none", "box-shadow:#000 10px 20px 4px 2px", kBoxShadow, .25);
  // The missing shadow counts as a transparent one without size, so a quarter of each length is
  // left, and an alpha of 255 / 4, rounded to 0x40.
  const ShadowData expected{.color = Color(0x40000000),
                            .offset = {Length::Fixed(2.5), Length::Fixed(5)},
                            .blur = Length::Fixed(1),
                            .spread = Length::Fixed(.5)};
  EXPECT_EQ(shadows->non_inherited().box_shadow, std::vector{expected});
  const auto own_color =
      Between("color:#f00;box-shadow:none", "color:#f00;box-shadow:0 0", kBoxShadow, .25);
  EXPECT_EQ(own_color->non_inherited().box_shadow[0].color, Color(0x40FF0000));

  const auto position = Between("background-position-x:right 10px",
                                "background-position-x:left 0px", kBackgroundPositionX, .5);
  // Seen from the left, right 10px is 100% - 10px; half way to 0 that is 50% - 5px.
  EXPECT_EQ(position->background().position_x.first.edge, CSSValueID::kLeft);
  EXPECT_EQ(Parts(position->background().position_x.first.offset), (PixelsAndPercent{-5, .5}));

  EXPECT_EQ(Between("border:none", "border:2px solid", kBorderLeftWidth, .5)
                ->surround()
                .border.left.width,
            Length::Fixed(1));

  const auto filter =
      Between("filter:blur(2px) brightness(.5)", "filter:blur(6px) brightness(1.5)", kFilter, .25);
  const auto& operations = filter->non_inherited().filter.operations;
  ASSERT_EQ(operations.size(), 2u);
  EXPECT_EQ(static_cast<const BlurFilterOperation&>(*operations[0]).std_deviation(),
            Length::Fixed(3));
  EXPECT_EQ(static_cast<const AmountFilterOperation&>(*operations[1]).amount(), .75);

  // What is seen at one end is seen all the way.
  const auto visibility = [](const char* from, const char* to, double progress) {
    return Between(from, to, kVisibility, progress)->inherited().visibility;
  };
  for (const double progress : {0., .01, .99, 1.}) {
    EXPECT_EQ(visibility("visibility:visible", "visibility:hidden", progress),
              progress < 1 ? Visibility::kVisible : Visibility::kHidden);
    EXPECT_EQ(visibility("visibility:hidden", "visibility:visible", progress),
              progress > 0 ? Visibility::kVisible : Visibility::kHidden);
  }

  // An easing that overshoots doesn't turn light red into black.
  EXPECT_EQ(Between("color:#000", "color:#f08080", kColor, 1.2)->inherited().color,
            Color(0xFFFF9A9A));
}

TEST(Interpolation, LeavesAloneWhatJumps) {
  // Transitions take the first three, too.
  constexpr PropertySet kJumping = {kOrder, kFontWeight, kWillChange, kAspectRatio, kDisplay};
  (kAnimatableProperties | kJumping).ForEach([&](CSSPropertyID id) {
    // Exactly one of the two must hold: a property has an interpolation type or it is listed as
    // jumping.
    EXPECT_NE(CSSInterpolationTypesMap::Get(id) != nullptr, kJumping.Has(id))
        << css::GetProperty(id).GetPropertyName();
  });
}

}  // namespace
}  // namespace tarnwell
