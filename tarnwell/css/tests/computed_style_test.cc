/*
 * Checks how computed styles share their groups of values, track what changed and turn into text.
 * Several tests compare addresses, not only values: two styles that return the same object for a
 * group share it, which is what keeps clones and children cheap. The others look at changed(),
 * which setters, SubsumeProperty, CompareWith and AdjustStyle all affect.
 */
#include "tarnwell/css/computed_style.h"

#include <gtest/gtest.h>

#include "tarnwell/css/css_text.h"

namespace tarnwell {
namespace {

using enum CSSPropertyID;

// Cloned so that the tests can write to it without touching the shared initial style.
base::RefPtr<ComputedStyle> NewStyle() { return ComputedStyle::Initial({}).Clone(); }

TEST(ComputedStyleTest, ClonesShareUntilTheyAreWritten) {
  const base::RefPtr<ComputedStyle> style = NewStyle();
  style->SetWidth(Length::Fixed(1));
  const base::RefPtr<ComputedStyle> clone = style->Clone();
  EXPECT_EQ(&clone->box(), &style->box());
  EXPECT_TRUE(clone->changed().IsEmpty());

  // Setting the value that is already there must neither split the group from the original nor
  // count as a change.
  clone->SetWidth(Length::Fixed(1));
  EXPECT_EQ(&clone->box(), &style->box());
  EXPECT_TRUE(clone->changed().IsEmpty());
  clone->SetWidth(Length::Fixed(2));
  clone->SetTransitionDelay({3});
  EXPECT_EQ(style->box().width, Length::Fixed(1));
  EXPECT_FALSE(style->non_inherited().transitions.exists());
  // The transition delay was written as well but isn't among the changes; only the width is.
  EXPECT_EQ(clone->changed(), PropertySet({kWidth}));
}

TEST(ComputedStyleTest, PercentLineHeightIsInheritedAsALength) {
  const base::RefPtr<ComputedStyle> parent = NewStyle();
  parent->SetFontSize(Length::Fixed(20));
  parent->SetLineHeight(Length::Percent(1.5));
  const base::RefPtr<ComputedStyle> child = NewStyle();
  const base::RefPtr<ComputedStyle> other_child = NewStyle();
  child->InheritFrom(*parent);
  other_child->InheritFrom(*parent);
  // 1.5 times the parent's font size of 20 is 30. The parent keeps its percentage, and both
  // children get the very same inherited object although the length had to be worked out.
  EXPECT_EQ(child->inherited().line_height, LineHeight(Length::Fixed(30)));
  EXPECT_EQ(parent->inherited().line_height, LineHeight(Length::Percent(1.5)));
  EXPECT_EQ(&child->inherited(), &other_child->inherited());

  // With a font size of 10 the same percentage gives 15. The other child keeps 30, for it doesn't
  // inherit again.
  parent->SetFontSize(Length::Fixed(10));
  child->InheritFrom(*parent);
  EXPECT_EQ(child->inherited().line_height, LineHeight(Length::Fixed(15)));
  EXPECT_EQ(other_child->inherited().line_height, LineHeight(Length::Fixed(30)));
}

TEST(ComputedStyleTest, ComparedStylesShareWhatIsEqual) {
  const base::RefPtr<ComputedStyle> previous = NewStyle();
  previous->SetWidth(Length::Fixed(1));
  previous->SetOrder(1);
  const base::RefPtr<ComputedStyle> style = NewStyle();
  style->SetWidth(Length::Fixed(1));
  style->SetOrder(2);
  style->SetContent("text");
  style->SetVariables(base::MakeRefCounted<const StyleVariables>(
      nullptr, CustomProperties{{base::AtomString::FromUtf8("--a"), base::AtomString()}}));
  // The equal width is missing here although the setter was called on both styles.
  EXPECT_EQ(style->Differences(*previous), PropertySet({kOrder, kContent, kVariable}));

  style->CompareWith(*previous);
  // The content differs too, but CompareWith doesn't list it as changed, unlike Differences. The
  // box group is equal and becomes the previous style's object, while the groups that differ keep
  // their own values.
  EXPECT_EQ(style->changed(), PropertySet({kOrder, kVariable}));
  EXPECT_EQ(&style->box(), &previous->box());
  EXPECT_EQ(style->flexible().order, 2);
  EXPECT_EQ(style->non_inherited().content, "text");
}

TEST(ComputedStyleTest, SomeChangesBringOthers) {
  struct Case {
    PropertySet changed;
    PropertySet added;
    bool clips = false;
  };
  const PropertySet declared = {kTextOverflow, kBackdropFilter};
  // Each case names the properties changed, those that AdjustStyle has to add, and whether the
  // style hides its overflow. With hidden overflow a border's width, style or radius brings
  // kOverflow along, but its colour doesn't.
  const Case kCases[] = {
      {{kWidth}, {}},
      {{kFontSize}, {kLineHeight}},
      {{kWhiteSpace}, {kTextOverflow}},
      {{kBorderLeftColor}, {kBorder}, true},
      {{kBorderLeftWidth}, {kBorder}},
      {{kBorderLeftWidth}, {kBorder, kOverflow}, true},
      {{kBorderTopStyle}, {kBorder, kOverflow}, true},
      {{kBorderTopLeftRadius}, {kBackdropFilter}},
      {{kBorderTopLeftRadius}, {kBackdropFilter, kOverflow}, true},
      {{kMaskImage}, {kMaskRepeat, kMaskSize, kMaskPositionX, kMaskPositionY}},
  };
  const ComputedStyle& initial = ComputedStyle::Initial({});
  // Holds a new value for every property that the cases name, as the source for SubsumeProperty.
  const base::RefPtr<ComputedStyle> different = NewStyle();
  different->SetWidth(Length::Fixed(1));
  different->SetFontSize(Length::Fixed(1));
  different->SetWhiteSpace(WhiteSpaceType::kNowrap);
  different->SetBorderLeftColor(kTransparent);
  different->SetBorderLeftWidth(Length::Fixed(1));
  different->SetBorderTopStyle(EBorderStyle::kSolid);
  different->SetBorderTopLeftRadius({Length::Fixed(1), Length::Fixed(1)});
  different->SetMaskImage({"a", {}});
  const base::RefPtr<ComputedStyle> clipping = NewStyle();
  clipping->SetOverflow(OverflowType::kHidden);
  for (const Case& test : kCases) {
    // A fresh clone for each case starts with no changes, so those of one case can't leak into the
    // next.
    const base::RefPtr<ComputedStyle> style = (test.clips ? *clipping : initial).Clone();
    test.changed.ForEach([&](CSSPropertyID id) { style->SubsumeProperty(*different, id); });
    style->SetDeclared(declared);
    style->AdjustStyle();
    EXPECT_EQ(style->changed(), test.changed | test.added) << "case " << (&test - kCases);
  }
}

TEST(ComputedStyleTest, Texts) {
  // The highest byte is alpha: 0x80010203 is printed as rgba(1, 2, 3, 128), with alpha from 0 to
  // 255 as well.
  const std::vector<Color> colors = {Color(0xFFFF0000), Color(0x80010203)};
  const OffsetLength center = {Length::Percent(0.5), Length::Fixed(10)};
  // The first gradient has two colours but one stop, so the second colour is printed without a
  // position. Its angle of 0 is left out, while 1.5 appears in radians. A conic gradient prints
  // its stop of 0.5 as a plain fraction, not in percent.
  const std::pair<BackgroundImageDatum, std::string> kCases[] = {
      {{}, ""},
      {"a.png", "url(\"a.png\")"},
      {LinearGradient{.angle = 0, .colors = colors, .stops = {Length::Percent(0.25)}},
       "linear-gradient(rgba(255, 0, 0, 255) 25.000000%, rgba(1, 2, 3, 128))"},
      {LinearGradient{.angle = 1.5, .colors = {colors[0]}, .stops = {}, .repeating = true},
       "repeating-linear-gradient(1.500000rad, rgba(255, 0, 0, 255))"},
      {RadialGradient{.center = center,
                      .size = RadialGradient::Size::kClosestSide,
                      .colors = {colors[0]},
                      .stops = {0.5}},
       "radial-gradient(circle cloest-side at 50.000000% 10.000000px, rgba(255, 0, 0, 255) "
       "50.000000%)"},
      {ConicGradient{.angle = 1, .center = center, .colors = {colors[0]}, .stops = {0.5}},
       "conic-gradient(from 1.000000rad at 50.000000% 10.000000px, rgba(255, 0, 0, 255) "
       "0.500000)"},
  };
  for (const auto& [image, text] : kCases) EXPECT_EQ(ToString(image), text);
}

}  // namespace
}  // namespace tarnwell
