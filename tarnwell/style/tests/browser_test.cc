/*
 * Builds the document of each case, lets it compute its styles and compares them node by node with
 * styles made from the text of the case. An expected style starts from the initial values,
 * inherits from the expected style of its parent and takes the declarations of its own line, so an
 * error in the cascade can't slip into both sides. What differs is then put to IsNear(), which
 * forgives small deviations in lengths and nothing else.
 */
#include <gtest/gtest.h>

#include <map>
#include <string>
#include <vector>

#include "tarnwell/style/tests/browser_cases.h"
#include "tarnwell/style/tests/test_document.h"

// The judge is a browser: browser_cases.txt has its computed values for random documents.
namespace tarnwell {
namespace {

using base::String;

// All properties that the cases are about.
const PropertySet kProperties = {CSSPropertyID::kWidth,
                                 CSSPropertyID::kHeight,
                                 CSSPropertyID::kLeft,
                                 CSSPropertyID::kTop,
                                 CSSPropertyID::kMarginLeft,
                                 CSSPropertyID::kMarginTop,
                                 CSSPropertyID::kPaddingLeft,
                                 CSSPropertyID::kPaddingTop,
                                 CSSPropertyID::kFlexBasis,
                                 CSSPropertyID::kFlexGrow,
                                 CSSPropertyID::kFlexShrink,
                                 CSSPropertyID::kOrder,
                                 CSSPropertyID::kZIndex,
                                 CSSPropertyID::kOpacity,
                                 CSSPropertyID::kFlexDirection,
                                 CSSPropertyID::kFlexWrap,
                                 CSSPropertyID::kJustifyContent,
                                 CSSPropertyID::kAlignSelf,
                                 CSSPropertyID::kBoxSizing,
                                 CSSPropertyID::kBackgroundColor,
                                 CSSPropertyID::kColor,
                                 CSSPropertyID::kFontSize,
                                 CSSPropertyID::kFontWeight,
                                 CSSPropertyID::kFontStyle,
                                 CSSPropertyID::kTextAlign,
                                 CSSPropertyID::kLineHeight,
                                 CSSPropertyID::kLetterSpacing,
                                 CSSPropertyID::kWhiteSpace,
                                 CSSPropertyID::kVisibility,
                                 CSSPropertyID::kPointerEvents,
                                 CSSPropertyID::kMinWidth,
                                 CSSPropertyID::kMaxHeight,
                                 CSSPropertyID::kAspectRatio,
                                 CSSPropertyID::kAlignItems,
                                 CSSPropertyID::kBorderLeftWidth,
                                 CSSPropertyID::kBorderLeftStyle,
                                 CSSPropertyID::kBorderTopLeftRadius,
                                 CSSPropertyID::kTextOverflow,
                                 CSSPropertyID::kVerticalAlign,
                                 CSSPropertyID::kTextDecorationLine,
                                 CSSPropertyID::kTransform,
                                 CSSPropertyID::kTransformOrigin,
                                 CSSPropertyID::kFilter,
                                 CSSPropertyID::kBoxShadow,
                                 CSSPropertyID::kBackgroundImage,
                                 CSSPropertyID::kBackgroundSize,
                                 CSSPropertyID::kBackgroundRepeat,
                                 CSSPropertyID::kBackgroundPositionX,
                                 CSSPropertyID::kBackgroundPositionY,
                                 CSSPropertyID::kWordSpacing,
                                 CSSPropertyID::kDirection,
                                 CSSPropertyID::kTextShadow};

// The browser writes six digits, and calc(5% + 0px) as 5%.
bool IsNear(const Length& a, const Length& b) {
  // Auto has no number to compare, so it is near to nothing but auto.
  if (a.kind() == Length::Kind::Auto || b.kind() == Length::Kind::Auto) return a == b;
  auto difference = [&](float percentage_base) {
    return std::abs(FloatValueForLength(a, percentage_base) -
                    FloatValueForLength(b, percentage_base));
  };
  // Two bases are needed to tell fixed and relative parts apart: 10px and 10% are both 10 for a
  // base of 100, but 10 and 0 for a base of 0. 5% and calc(5% + 0px) agree for both.
  return difference(0) < 0.01 && difference(100) < 0.01;
}

// Asked only about properties that already differ exactly. Values that aren't lengths, such as
// colors or keywords, are never near, so each difference in them counts.
bool IsNear(CSSPropertyID id, const ComputedStyle& a, const ComputedStyle& b) {
  const CSSValuePtr a_value = css::GetProperty(id).CSSValueFromComputedStyle(a);
  const CSSValuePtr b_value = css::GetProperty(id).CSSValueFromComputedStyle(b);
  // A pair of lengths is near only if the other value is a pair too and both parts are near.
  if (auto* a_lengths = a_value->As<CSSOffsetLengthValue>()) {
    auto* b_lengths = b_value->As<CSSOffsetLengthValue>();
    return b_lengths && IsNear(a_lengths->value.x, b_lengths->value.x) &&
           IsNear(a_lengths->value.y, b_lengths->value.y);
  }
  auto* a_length = a_value->As<CSSLengthValue>();
  auto* b_length = b_value->As<CSSLengthValue>();
  // The pointers are null for values of another type, which makes the answer false.
  return a_length && b_length && IsNear(a_length->value, b_length->value);
}

TEST(StyleTest, ComputesWhatABrowserComputes) {
  // The document and the expected styles have to start from the same flags, or properties that no
  // rule mentions would differ.
  const FeatureFlags flags{.default_block_layout = true, .default_content_box = true};
  const std::vector<BrowserCase> cases = ReadBrowserCases();
  // Without this a file that wasn't found would give no cases, and the test would pass without
  // having compared anything.
  ASSERT_GT(cases.size(), 50u);
  for (const BrowserCase& expected : cases) {
    TestDocument document(expected.sheet, flags);
    document.Build(document.root(), expected.nodes);
    document.Update();

    std::map<const ShadowNode*, base::RefPtr<ComputedStyle>> styles;
    // The root has no line in a case. It is not compared, but its children inherit from this
    // style.
    styles[&document.root()] = ComputedStyle::Initial(flags).Clone();
    const ShadowNode* node = &document.root();
    for (size_t i = 0; i < expected.nodes.size(); ++i) {
      // Line i belongs to the i-th node after the root, so the lines of a case have to be in the
      // order of NextInOrder(), with one line for each node, skipped ones included.
      node = document.NextInOrder(*node);
      // The map is used again two lines below; std::map keeps this reference valid even so.
      base::RefPtr<ComputedStyle>& style = styles[node];
      style = ComputedStyle::Initial(flags).Clone();
      // The parent's entry must be filled by now, so a parent has to come before its children. A
      // line leaves out what is the same as in the parent: with a red parent and no color in the
      // line, red is expected.
      style->InheritFrom(*styles[node->parent()]);
      auto declarations =
          css::CSSParser::ParseInlineStyleWithoutCache(String::FromUtf8(expected.computed[i]));
      for (const CSSPropertyValue& value : declarations->values()) {
        // The context is empty, so the lines have to hold computed values and not ones that need a
        // font size or a variable.
        css::GetProperty(value.name.id).ApplyValue({}, *style, *value.value);
      }
      // Only now, as the children of a skipped node still inherit from the style made for it here.
      if (node->IsSkippedBySelectors()) continue;
      (style->Differences(*node->style_data.computed) & kProperties).ForEach([&](CSSPropertyID id) {
        // Differences() is exact, so a length that was merely rounded gets this far and is let off
        // here.
        if (IsNear(id, *style, *node->style_data.computed)) return;
        // Doesn't end the test, so one run lists the deviations of all cases.
        ADD_FAILURE() << "browser_cases.txt:" << expected.line << ": "
                      << css::GetProperty(id).GetPropertyName() << " of " << expected.nodes[i]
                      << " = " << expected.computed[i];
      });
    }
  }
}

}  // namespace
}  // namespace tarnwell
