/*
 * Checks how declarations become computed values. Text goes through Parse to a list of
 * declarations, and Apply writes these in order over a clone of the initial style, which the tests
 * then compare, read back or inspect. kValues drives both the check of every longhand by itself
 * and the one of variables, so a new longhand needs an entry there. The lengths in the
 * expectations rest on the numbers in TestContext.
 */
#include "tarnwell/css/css_property.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <string>
#include <vector>

#include "tarnwell/css/computed_style.h"
#include "tarnwell/css/css_parser.h"

namespace tarnwell::css {
namespace {

using base::String;
using testing::HasSubstr;
using enum CSSPropertyID;

// The numbers tell the units apart: 1em is 10, 1rem is 20, 1vh is 8 and 10vmin is 40. Own and
// parent font size are equal, so an em in font-size gives the same as one elsewhere. Changing a
// number here changes expected results in several tests.
CSSApplyContext TestContext() {
  CSSApplyContext context;
  context.viewport_width = 400;
  context.viewport_height = 800;
  context.safe_area_inset_bottom = 34;
  context.font_size = 10;
  context.root_font_size = 20;
  context.parent_font_size = 10;
  return context;
}

// Returned by value, because the declaration that holds the list is a temporary and ends with this
// statement.
std::vector<CSSPropertyValue> Parse(const std::string& text) {
  return CSSParser::ParseInlineStyleWithoutCache(String::FromUtf8(text))->values();
}

// The initial style with these declarations.
base::RefPtr<ComputedStyle> Apply(const std::string& text,
                                  const CSSApplyContext& context = TestContext()) {
  base::RefPtr<ComputedStyle> style = ComputedStyle::Initial(context.feature_flags).Clone();
  // Applied in source order without a look at !important, so the last declaration of a property
  // wins.
  for (const CSSPropertyValue& declaration : Parse(text)) {
    const CSSProperty& property = GetProperty(declaration.name.id);
    // There is no parent here, so unset acts as initial even for a property that would inherit.
    if (declaration.value->As<CSSInitialValue>() || declaration.value->As<CSSUnsetValue>()) {
      property.ApplyInitial(context, *style);
    } else {
      property.ApplyValue(context, *style, *declaration.value);
    }
  }
  return style;
}

// A value for every property that holds one, none of them the initial one.
const std::map<CSSPropertyID, std::string> kValues = {
    {kFontSize, "font-size: 2em"},
    {kWidth, "width: calc(100% - 20px)"},
    {kHeight, "height: 50%"},
    {kMinWidth, "min-width: 3px"},
    {kMinHeight, "min-height: 750rpx"},
    {kMaxWidth, "max-width: 10vmin"},
    {kMaxHeight, "max-height: auto"},
    {kMarginLeft, "margin-left: auto"},
    {kMarginTop, "margin-top: -4px"},
    {kMarginRight, "margin-right: 1rem"},
    {kMarginBottom, "margin-bottom: env(safe-area-inset-bottom)"},
    {kPaddingLeft, "padding-left: 1px"},
    {kPaddingTop, "padding-top: 2px"},
    {kPaddingRight, "padding-right: 3px"},
    {kPaddingBottom, "padding-bottom: 4px"},
    {kFlexDirection, "flex-direction: row-reverse"},
    {kJustifyContent, "justify-content: space-evenly"},
    {kAlignContent, "align-content: space-around"},
    {kAlignItems, "align-items: self-end"},
    {kAlignSelf, "align-self: baseline"},
    {kFlexWrap, "flex-wrap: wrap-reverse"},
    {kFlexGrow, "flex-grow: 1.5"},
    {kFlexShrink, "flex-shrink: 0"},
    {kFlexBasis, "flex-basis: 25%"},
    {kOrder, "order: -2"},
    {kOverflow, "overflow-x: hidden"},
    {kDisplay, "display: inline-block"},
    {kBoxSizing, "box-sizing: content-box"},
    {kPosition, "position: fixed"},
    {kLeft, "left: 1px"},
    {kTop, "top: 0"},
    {kRight, "right: 10%"},
    {kBottom, "bottom: 1vh"},
    {kZIndex, "z-index: 7"},
    {kAspectRatio, "aspect-ratio: 16 / 9"},
    {kBorderLeftWidth, "border-left-width: 10px"},
    {kBorderTopWidth, "border-top-width: thin"},
    {kBorderRightWidth, "border-right-width: 1em"},
    {kBorderBottomWidth, "border-bottom-width: 0"},
    {kBorderLeftColor, "border-left-color: red"},
    {kBorderTopColor, "border-top-color: rgba(1, 2, 3, 0.5)"},
    {kBorderRightColor, "border-right-color: #123456"},
    {kBorderBottomColor, "border-bottom-color: transparent"},
    {kBorderLeftStyle, "border-left-style: solid"},
    {kBorderTopStyle, "border-top-style: dashed"},
    {kBorderRightStyle, "border-right-style: dotted"},
    {kBorderBottomStyle, "border-bottom-style: solid"},
    {kBorderTopLeftRadius, "border-top-left-radius: 10px 20px"},
    {kBorderTopRightRadius, "border-top-right-radius: 50%"},
    {kBorderBottomLeftRadius, "border-bottom-left-radius: 1em"},
    {kBorderBottomRightRadius, "border-bottom-right-radius: 2px"},
    {kBoxShadow, "box-shadow: inset 1px 2px 3px 4px red, 1em 0 currentcolor"},
    {kBackgroundColor, "background-color: white"},
    {kBackgroundImage, "background-image: url(a.png), linear-gradient(90deg, red, blue 50%)"},
    {kBackgroundRepeat, "background-repeat: no-repeat, repeat-x"},
    {kBackgroundSize, "background-size: cover, 50% auto"},
    {kBackgroundPositionX, "background-position-x: right 10px"},
    {kBackgroundPositionY, "background-position-y: 10px, bottom"},
    {kMaskImage, "mask-image: radial-gradient(circle at 1em 20px, red 0%, blue 100%)"},
    {kMaskRepeat, "mask-repeat: no-repeat"},
    {kMaskSize, "mask-size: contain"},
    {kMaskPositionX, "mask-position-x: 25%"},
    {kMaskPositionY, "mask-position-y: 25%"},
    {kOpacity, "opacity: 1.5"},
    {kVisibility, "visibility: hidden"},
    {kTransform, "transform: rotate(90deg) translate(50%, 1em) matrix(1, 2, 3, 4, 5, 6)"},
    {kTransformOrigin, "transform-origin: left 10px"},
    {kFilter, "filter: blur(4px) hue-rotate(0.5turn) grayscale(50%)"},
    {kBackdropFilter, "backdrop-filter: invert(1)"},
    {kTextAlign, "text-align: end"},
    {kDirection, "direction: rtl"},
    {kTextOverflow, "text-overflow: ellipsis"},
    {kColor, "color: #010203"},
    {kTextDecorationColor, "text-decoration-color: blue"},
    {kTextDecorationLine, "text-decoration-line: line-through"},
    {kTextDecorationStyle, "text-decoration-style: wavy"},
    {kTextShadow, "text-shadow: 1px 2px red"},
    {kFontWeight, "font-weight: 451"},
    {kFontStyle, "font-style: italic"},
    {kFontFamily, "font-family: 'Größe', fantasy"},
    {kFontFeatureSettings, "font-feature-settings: 'liga' 0, 'tnum'"},
    {kLineHeight, "line-height: 1.5"},
    {kLetterSpacing, "letter-spacing: 0.5em"},
    {kWordSpacing, "word-spacing: 2px"},
    {kWhiteSpace, "white-space: nowrap"},
    {kTransitionDelay, "transition-delay: -500ms"},
    {kTransitionDuration, "transition-duration: 1s, 200ms"},
    {kTransitionProperty, "transition-property: opacity, mask"},
    {kTransitionTimingFunction, "transition-timing-function: steps(4, jump-none)"},
    {kAnimationDelay, "animation-delay: 1s"},
    {kAnimationDirection, "animation-direction: alternate-reverse"},
    {kAnimationDuration, "animation-duration: 1500ms"},
    {kAnimationFillMode, "animation-fill-mode: both"},
    {kAnimationIterationCount, "animation-iteration-count: infinite, 2.5"},
    {kAnimationName, "animation-name: größer"},
    {kAnimationPlayState, "animation-play-state: paused"},
    {kAnimationTimingFunction, "animation-timing-function: cubic-bezier(0, 0, 1, 1)"},
    {kWillChange, "will-change: scroll-position, contents"},
    {kPointerEvents, "pointer-events: none"},
    {kVerticalAlign, "vertical-align: middle"},
    {kContent, "content: 'text'"},
};

// Applies each entry of kValues alone and expects exactly that property to differ from the initial
// style, so an entry that equals the initial value fails at once. Then the value is copied to
// another style by SubsumeProperty, read back and applied again, and at last reset.
TEST(CSSPropertyTest, EveryLonghandKeepsItsValueAndNoOther) {
  const CSSApplyContext context = TestContext();
  const ComputedStyle& initial = ComputedStyle::Initial({});
  // Stylesheets can't set the thickness of a decoration and the composition of animations.
  constexpr PropertySet kWithoutValue = {kTextDecorationThickness, kAnimationComposition};
// Expanded for each longhand in the included list. The two sides must differ, so a longhand needs
// either an entry in kValues or a place in kWithoutValue, and having both fails as well.
#define LONGHAND(name, ...)                                        \
  EXPECT_NE(kValues.contains(k##name), kWithoutValue.Has(k##name)) \
      << "kValues needs a value for the new longhand " #name;
#include "tarnwell/css/css_properties.inc"

  for (const auto& [id, text] : kValues) {
    SCOPED_TRACE(text);
    base::RefPtr<ComputedStyle> style = Apply(text);
    EXPECT_EQ(style->Differences(initial), PropertySet({id}));
    EXPECT_EQ(style->changed(), PropertySet({id}).Without(kUnmarkedProperties));

    const CSSProperty& property = GetProperty(id);
    // Starts from an untouched clone, so that what differs from the initial style afterwards comes
    // from the one copied property. declared() must record it as well.
    base::RefPtr<ComputedStyle> copy = initial.Clone();
    copy->SubsumeProperty(*style, id);
    EXPECT_TRUE(copy->Differences(*style).IsEmpty());
    EXPECT_TRUE(copy->declared().Has(id));

    // Read back, and set again. The other style needs a border, for one without a style has no
    // width.
    style = Apply(text + "; border-style: solid");
    // A property that can't be read back gives null here and skips the round trip.
    if (CSSValuePtr value = property.CSSValueFromComputedStyle(*style)) {
      copy = Apply("border-style: solid");
      property.ApplyValue(context, *copy, *value);
      if (id != kBorderLeftStyle && id != kBorderTopStyle && id != kBorderRightStyle) {
        EXPECT_TRUE(copy->Differences(*style).IsEmpty());
      }
      EXPECT_EQ(*property.CSSValueFromComputedStyle(*copy), *value);
    }

    // The style still has the solid border added above, which differs from the initial style too,
    // so only the property itself is looked for.
    property.ApplyInitial(context, *style);
    EXPECT_FALSE(style->Differences(initial).Has(id));
  }
}

// One row of the table in ComputedValues. holds is a plain function pointer, so its lambda can't
// capture and has to judge by the style alone.
struct ComputedCase {
  const char* declarations;
  bool (*holds)(const ComputedStyle& style);
};

TEST(CSSPropertyTest, ComputedValues) {
  using S = const ComputedStyle&;
  using Kind = Length::Kind;
  // Each row is applied to a fresh initial style. 750rpx span the viewport, so 375rpx are 375 /
  // 750 * 400 = 200. With a base of 200, 100% - 2em gives 200 - 20 = 180. A font-size takes
  // percentages from the parent: 50% of 10 plus 2 is 7. Percentages are kept as fractions, so 150%
  // is Percent(1.5), and an aspect-ratio of 4 / 2 is stored the same way as Percent(2). A
  // font-weight of 950 falls back to 400.
  const ComputedCase kCases[] = {
      // Lengths: against a viewport of 400 by 800, font sizes of 10 (own and parent) and 20 (root).
      {"width: 375rpx", [](S s) { return s.box().width == Length::Fixed(200); }},
      {"width: env(nothing, 20px)", [](S s) { return s.box().width == Length::Fixed(20); }},
      {"width: calc(100% - 2em)",
       [](S s) { return FloatValueForLength(s.box().width, 200) == 180; }},
      {"font-size: calc(50% + 2px)",
       [](S s) { return s.inherited().font_size == Length::Fixed(7); }},
      {"font-size: 1rem", [](S s) { return s.inherited().font_size == Length::Fixed(20); }},
      {"transform-origin: 10px 20px 30px",
       [](S s) {
         // The third value, the depth, isn't kept.
         return s.non_inherited().transform_origin ==
                OffsetLength{Length::Fixed(10), Length::Fixed(20)};
       }},
      // Numbers.
      {"order: 2; z-index: auto",
       [](S s) { return s.box().z_index == 0 && s.flexible().order == 2; }},
      {"aspect-ratio: 4 / 2", [](S s) { return s.box().aspect_ratio == Length::Percent(2); }},
      {"font-weight: 950", [](S s) { return s.inherited().font_weight == FontWeight::k400; }},
      {"font-weight: bold", [](S s) { return s.inherited().font_weight == FontWeight::k700; }},
      {"display: inline-flex",
       [](S s) { return s.non_inherited().display == bo::Display::InlineFlex; }},
      // What isn't supported: unset, though an alignment is normal, and a colour is transparent.
      {"justify-content: center; justify-content: left",
       [](S s) { return s.flexible().justify_content == bo::JustifyContent::FlexStart; }},
      {"align-content: space-evenly",
       [](S s) { return s.flexible().align_content == bo::AlignContent::Normal; }},
      {"color: currentcolor", [](S s) { return s.inherited().color == kTransparent; }},
      {"border-left-style: solid; border-left-style: groove",
       [](S s) { return s.surround().border.left.style == EBorderStyle::kNone; }},
      {"overflow-y: scroll",
       [](S s) { return s.non_inherited().overflow == OverflowType::kVisible; }},
      {"text-decoration-line: underline overline",
       [](S s) { return s.non_inherited().text_decoration_line == TextDecorationLine::kNone; }},
      {"background-image: url(a), url(b), url(c)",
       [](S s) { return s.background() == ComputedStyle::BackgroundData(); }},
      // The shorthand and its axes don't get into each other's way.
      {"background: url(a); background-position: center",
       [](S s) {
         // The keyword center is kept as 50% from the left or the top edge. Looking at the first
         // layer on one axis and at the second on the other shows that a single position fills
         // both.
         return s.background().position_x.first ==
                    EdgeOffset{CSSValueID::kLeft, Length::Percent(0.5)} &&
                s.background().position_y.second ==
                    EdgeOffset{CSSValueID::kTop, Length::Percent(0.5)};
       }},
      {"background-image: url()", [](S s) { return s.background().image.first.index() == 0; }},
      {"box-shadow: 2px 3px",
       [](S s) { return s.non_inherited().box_shadow[0].color == kTransparent; }},
      {"text-shadow: 2px 3px",
       [](S s) {
         // A text shadow without a colour is black, whereas the box shadow in the row before is
         // transparent. A blur that isn't given is 0.
         const ShadowData& shadow = s.inherited().text_shadow[0];
         return shadow.color == kBlack && shadow.blur == Length::Fixed(0);
       }},
      {"box-shadow: none; text-shadow: none",
       [](S s) {
         return s.non_inherited().box_shadow.empty() && s.inherited().text_shadow.empty();
       }},
      {"transform: none", [](S s) { return s.non_inherited().transform.operations.empty(); }},
      {"filter: url(a) blur(1em)",
       [](S s) {
         // The url() is dropped and blur(1em) stays, with 1 * 10. The count is tested first, so
         // the element is read and cast only when there is exactly one.
         const auto& operations = s.non_inherited().filter.operations;
         return operations.size() == 1 &&
                static_cast<const BlurFilterOperation&>(*operations[0]).std_deviation() ==
                    Length::Fixed(10);
       }},
      {"font-family: system-ui, 'A B', serif",
       [](S s) {
         // 'A B' comes first although system-ui is written ahead of it. The generic serif doesn't
         // stay as a name: Times follows right after 'A B'.
         return s.inherited().font_family.size() == 9 && s.inherited().font_family[0] == "A B" &&
                s.inherited().font_family[1] == "Times";
       }},
      {"font-feature-settings: 'ligature' 1, 'ab' 2",
       [](S s) {
         // A tag is packed from at most four characters, the first in the lowest byte: 'ab' is
         // 0x61 and 0x62, thus 0x6261. Of 'ligature' only the first four count, so it gives the
         // same number as 'liga'.
         return s.inherited().font_feature_settings ==
                std::vector<FontFeatureSetting>{{0x6167696C, 1}, {0x6261, 2}};
       }},
      {"line-height: 150%",
       [](S s) { return s.inherited().line_height == LineHeight(Length::Percent(1.5)); }},
      {"width: 10px; max-width: 5px; max-width: initial",
       [](S s) { return s.box().max_width.kind() == Kind::Undefined; }},
      {"content: ''", [](S s) { return s.non_inherited().content == ""; }},
      {"content: 'x'; content: none", [](S s) { return !s.non_inherited().content; }},
      // Motion.
      {"transition: margin 1s",
       [](S s) { return s.non_inherited().transitions->properties == std::vector{kInvalid}; }},
      {"transition: none",
       [](S s) { return s.non_inherited().transitions->properties == std::vector{kInvalid}; }},
      {"transition-property: mask, background-position, all",
       [](S s) {
         // Here mask stands for three longhands, its size and both positions, while
         // background-position stays one entry. The order of the source is kept.
         return s.non_inherited().transitions->properties ==
                std::vector{kMaskSize, kMaskPositionX, kMaskPositionY, kBackgroundPosition, kAll};
       }},
      {"transition-delay: -500ms",
       [](S s) {
         // The delay is kept in seconds and may be negative. Setting it alone creates the
         // transition data, with all as the property; the last row shows that transition-property:
         // all by itself creates none.
         return s.non_inherited().transitions->delays == std::vector{-0.5} &&
                s.non_inherited().transitions->properties == std::vector{kAll};
       }},
      {"animation-name: none",
       [](S s) {
         return s.non_inherited().animations->names[0] == CSSAnimationData::InitialName();
       }},
      {"transition-property: all", [](S s) { return !s.non_inherited().transitions.exists(); }},
  };
  for (const ComputedCase& test : kCases) {
    EXPECT_TRUE(test.holds(*Apply(test.declarations))) << test.declarations;
  }
}

// What a transform does to a point of a box of 200 by 100.
TEST(CSSPropertyTest, TransformFunctions) {
  struct Case {
    const char* transform;
    double from[3];
    double to[3];
  };
  // 50% of the width 200 is 100, and 1px more makes 101. The second scale has one number for both
  // axes, so y becomes 1 * 3 * 2 = 6 while z stays. matrix() takes (1, 1) to x = 1 + 3 + 5 = 9 and
  // y = 2 + 4 + 6 = 12. 0.25turn and 100grad are both 90 degrees.
  const Case kCases[] = {
      {"translate(50%, 10px) translate(1px)", {0, 0, 0}, {101, 10, 0}},
      {"translateX(1em) translateY(2px) translateZ(3px)", {0, 0, 0}, {10, 2, 3}},
      {"translate3d(1px, 2px, 3px)", {0, 0, 0}, {1, 2, 3}},
      {"scale(2, 3) scale(2)", {1, 1, 1}, {4, 6, 1}},
      {"scaleX(2) scaleY(3) scaleZ(4)", {1, 1, 1}, {2, 3, 4}},
      {"scale3d(2, 3, 4)", {1, 1, 1}, {2, 3, 4}},
      {"rotate(0.25turn)", {1, 0, 0}, {0, 1, 0}},
      {"rotateX(90deg)", {0, 1, 0}, {0, 0, 1}},
      {"rotate3d(0, 1, 0, 100grad)", {0, 0, 1}, {1, 0, 0}},
      {"skew(45deg, 0)", {0, 1, 0}, {1, 1, 0}},
      {"skewY(45deg)", {1, 0, 0}, {1, 1, 0}},
      {"matrix(1, 2, 3, 4, 5, 6)", {1, 1, 0}, {9, 12, 0}},
      {"matrix3d(1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 7, 8, 9, 1)", {0, 0, 0}, {7, 8, 9}},
  };
  for (const Case& test : kCases) {
    const auto style = Apply(std::string("transform: ").append(test.transform));
    TransformationMatrix matrix;
    style->non_inherited().transform.Apply(matrix, {.width = 200, .height = 100});
    for (int axis = 0; axis < 3; ++axis) {
      // The point is a row vector: row 3 of the matrix holds the translation, and rows 0 to 2 are
      // weighted with the coordinates. The fourth column isn't read, so a perspective would go
      // unnoticed.
      double result = matrix.m[3][axis];
      for (int i = 0; i < 3; ++i) result += test.from[i] * matrix.m[i][axis];
      // Sines and cosines of 90 degrees aren't exact in floating point, hence the tolerance.
      EXPECT_NEAR(result, test.to[axis], 1e-5) << test.transform;
    }
  }
}

TEST(CSSPropertyTest, FilterAmounts) {
  using enum FilterType;
  // The cast below needs each function in this text to give an AmountFilterOperation. A blur can't
  // be added, as it has a class of its own.
  const auto style = Apply(
      "filter: brightness(150%) contrast(0.5) saturate(2) hue-rotate(100grad) opacity(25%) "
      "sepia(0.5)");
  std::vector<std::pair<FilterType, double>> amounts;
  for (const auto& operation : style->non_inherited().filter.operations) {
    amounts.emplace_back(operation->GetType(),
                         static_cast<const AmountFilterOperation&>(*operation).amount());
  }
  // Percentages and plain numbers end up on the same scale, 150% as 1.5 and 25% as 0.25. Angles
  // are kept in degrees: 100grad are 100 * 0.9 = 90.
  EXPECT_EQ(amounts, (std::vector<std::pair<FilterType, double>>{{kBrightness, 1.5},
                                                                 {kContrast, 0.5},
                                                                 {kSaturate, 2},
                                                                 {kHueRotate, 90},
                                                                 {kOpacity, 0.25},
                                                                 {kSepia, 0.5}}));
}

TEST(CSSPropertyTest, FeatureFlagsChangeInitialValues) {
  CSSApplyContext context = TestContext();
  context.feature_flags = {.default_block_layout = true, .default_content_box = true};
  const char* const kInitial =
      "display: initial; flex-direction: initial; align-items: initial; align-content: initial; "
      "box-sizing: initial";
  // The empty text shows what Initial() makes of the flags, the other what ApplyInitial() does
  // with those in the context. The two have to agree, or declaring initial would change a style
  // that is already initial.
  for (const char* text : {"", kInitial}) {
    const base::RefPtr<ComputedStyle> style = Apply(text, context);
    EXPECT_EQ(style->non_inherited().display, bo::Display::Block);
    EXPECT_EQ(style->non_inherited().box_sizing, bo::BoxSizing::ContentBox);
    EXPECT_EQ(style->flexible().flex_direction, bo::FlexDirection::Row);
    EXPECT_EQ(style->flexible().align_items, bo::AlignItems::Normal);
    EXPECT_EQ(style->flexible().align_content, bo::AlignContent::Normal);
  }
  const base::RefPtr<ComputedStyle> plain = Apply(kInitial);
  EXPECT_EQ(plain->non_inherited().display, bo::Display::Flex);
  EXPECT_EQ(plain->flexible().align_content, bo::AlignContent::FlexStart);
  EXPECT_EQ(plain->non_inherited().box_sizing, bo::BoxSizing::BorderBox);
}

// A width of 10px is kept while the style is none, but reads as 0, both for a child that inherits
// it and for the value read back. Once the parent has a style, the 10 shows up without being set
// anew.
TEST(CSSPropertyTest, BorderWithoutStyleHasNoWidth) {
  const CSSApplyContext context = TestContext();
  const CSSProperty& width = GetProperty(kBorderLeftWidth);
  const base::RefPtr<ComputedStyle> parent = Apply("border-left-width: 10px");
  const base::RefPtr<ComputedStyle> child = Apply("border-left-style: solid");
  // The child has a solid border, so the 0 comes from the parent and not from the child's own
  // style.
  width.ApplyInherit(context, *child, *parent);
  EXPECT_EQ(child->GetBorderLeftWidth(), Length::Fixed(0));
  EXPECT_EQ(*width.CSSValueFromComputedStyle(*parent),
            *MakeValue<CSSLengthValue>(Length::Fixed(0)));

  parent->SetBorderLeftStyle(EBorderStyle::kSolid);
  width.ApplyInherit(context, *child, *parent);
  EXPECT_EQ(child->GetBorderLeftWidth(), Length::Fixed(10));
}

TEST(CSSPropertyTest, TellsWhetherTheFontSizeWasUsed) {
  // An em sets the flag, also inside calc(), a function or a shadow. A rem goes by the root's font
  // size and vw by the viewport, so they leave it alone.
  for (auto [text, uses_font_size] : {
           std::pair("width: 1em", true),
           std::pair("width: calc(100% - 1em)", true),
           std::pair("width: calc(100% - 1rem)", false),
           std::pair("transform: translate(0, 1em)", true),
           std::pair("box-shadow: 0 0 1em red", true),
           std::pair("background-size: 1em", true),
           std::pair("filter: blur(1em)", true),
           std::pair("margin: 10vw", false),
       }) {
    // Made anew for each text, since the flag would stay set from an earlier one. It is written
    // even though the context is const.
    const CSSApplyContext context = TestContext();
    Apply(text, context);
    EXPECT_EQ(context.font_size_was_used, uses_font_size) << text;
  }
}

TEST(CSSPropertyTest, PreloadsImages) {
  std::vector<std::string> urls;
  CSSApplyContext context = TestContext();
  // Called while the declarations are applied, for each url in source order and without its
  // quotes. The none of mask-image gives no call.
  context.preload_image = [&](const std::string& url) { urls.push_back(url); };
  Apply("background-image: url(a.png), url('b c'); mask-image: none", context);
  EXPECT_EQ(urls, (std::vector<std::string>{"a.png", "b c"}));
}

TEST(CSSPropertyTest, Names) {
  EXPECT_EQ(GetProperty(kAll).GetPropertyName(), "all");
  EXPECT_EQ(GetProperty(kBorderTopLeftRadius).GetPropertyName(), "border-top-left-radius");
  EXPECT_EQ(GetProperty(kBorderTopLeftRadius).GetJSPropertyName(), "borderTopLeftRadius");
  // The id of a custom property says nothing about its name, which is held in CSSPropertyName.
  EXPECT_EQ(GetProperty(kVariable).GetPropertyName(), "");
  // Four sides times colour, style and width make 12. A longhand gives an empty list, as the last
  // line shows.
  EXPECT_EQ(ShorthandForProperty(kBorder).size(), 12u);
  EXPECT_EQ(ShorthandForProperty(kBorder)[0], kBorderTopColor);
  EXPECT_TRUE(ShorthandForProperty(kBorderLeftWidth).empty());
}

TEST(CSSPropertyTest, DeclarationsKeepOrderAndImportance) {
  const std::vector<CSSPropertyValue> values = Parse(
      "width: 1px !important; float: left; --größe: var(--b) ; color: currentcolor !important;"
      "left: 0; left: 1px; left: 2px; left: 3px; left: 4px; top: var(--a, 3px) !important");
  // Nine are left: float is dropped, while all five left declarations are kept. So the parser
  // doesn't merge repeated names, and top is at index 8.
  ASSERT_EQ(values.size(), 9u);
  EXPECT_TRUE(values[0].important);
  EXPECT_EQ(values[1].name, (CSSPropertyName{kVariable, base::AtomString::FromUtf8("--größe")}));
  EXPECT_FALSE(values[1].important);
  // A colour that isn't supported doesn't win over one that is.
  EXPECT_FALSE(values[2].important);
  EXPECT_TRUE(values[8].important);
  auto* reference = values[8].value->As<CSSVariableReference>();
  ASSERT_TRUE(reference);
  EXPECT_THAT(reference->value.text.Utf8(), HasSubstr("var(--a, 3px)"));
  // Not set, for top was declared by its own name and not through a shorthand.
  EXPECT_FALSE(reference->value.shorthand);
}

// Every property takes a variable, on its own as well as through a shorthand.
TEST(CSSPropertyTest, VariablesInEveryProperty) {
  for (const auto& [id, text] : kValues) {
    // The name is cut from the entry, up to its colon, and gets a variable instead of the value.
    // The entry for kOverflow is written overflow-x, so that spelling is the one tested.
    const std::string name = text.substr(0, text.find(':'));
    const std::vector<CSSPropertyValue> values = Parse(name + ": var(--a)");
    ASSERT_EQ(values.size(), 1u) << name;
    EXPECT_EQ(values[0].name.id, id);
    EXPECT_TRUE(values[0].value->As<CSSVariableReference>()) << name;
  }
  const std::vector<CSSPropertyValue> values = Parse("font: var(--f)");
  // The text can't be split among the longhands until the variable is known, so each of them holds
  // the text along with the name of the shorthand. The assertion also keeps the loop from passing
  // with no values.
  ASSERT_GE(values.size(), 5u);
  for (const CSSPropertyValue& value : values) {
    auto* reference = value.value->As<CSSVariableReference>();
    ASSERT_TRUE(reference);
    EXPECT_EQ(reference->value.shorthand->Utf8(), "font");
    EXPECT_THAT(reference->value.text.Utf8(), HasSubstr("var(--f)"));
  }
}

}  // namespace
}  // namespace tarnwell::css
