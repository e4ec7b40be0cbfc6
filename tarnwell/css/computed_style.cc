/*
 * Keeps a style as groups of fields that styles share until one of them writes, together with its
 * variables and the sets of declared and changed properties. A child takes the inherited group and
 * the variables from its parent, then gets its own properties set. CompareWith works out what
 * changed against a previous style, and AdjustStyle adds the properties that depend on those
 * changes, so it has to run after CompareWith. The list in css_properties.inc is expanded both for
 * copying and for comparing.
 */
#include "tarnwell/css/computed_style.h"

#include <algorithm>
#include <array>

#include "tarnwell/base/logging.h"

namespace tarnwell {

using enum CSSPropertyID;

ComputedStyle::ComputedStyle(const FeatureFlags& flags)
    : variables_(base::MakeRefCounted<StyleVariables>(nullptr, CustomProperties())) {
  if (flags.default_block_layout) {
    non_inherited_.Access().display = bo::Display::Block;
    FlexibleData& flexible = flexible_.Access();
    flexible.flex_direction = bo::FlexDirection::Row;
    flexible.align_content = bo::AlignContent::Normal;
    flexible.align_items = bo::AlignItems::Normal;
  }
  if (flags.default_content_box) non_inherited_.Access().box_sizing = bo::BoxSizing::ContentBox;
}

const ComputedStyle& ComputedStyle::Initial(const FeatureFlags& flags) {
  // Built once, on the first call, and never deleted, so the returned references stay valid until
  // the process ends.
  static const auto& styles = *new auto([] {
    std::array<base::RefPtr<const ComputedStyle>, 4> styles;
    for (int i = 0; i < 4; ++i) {
      styles[i] = base::MakeRefCounted<ComputedStyle>(
          FeatureFlags{.default_block_layout = bool(i & 1), .default_content_box = bool(i & 2)});
    }
    return styles;
  }());
  // Has to match the bits in the loop above: block layout is 1 and content box is 2, so both
  // together are index 3.
  return *styles[flags.default_block_layout + 2 * flags.default_content_box];
}

base::RefPtr<ComputedStyle> ComputedStyle::Clone() const {
  auto clone = base::MakeRefCounted<ComputedStyle>(*this);
  // The changes belong to the comparison made for the original, not to the copy.
  clone->changed_ = {};
  return clone;
}

void ComputedStyle::InheritFrom(const ComputedStyle& parent) {
  // Replaces the whole group, so inherited properties that were set before this call are lost.
  inherited_ = parent.InheritedByChildren();
  variables_ = parent.variables_;
}

LineHeight ComputedStyle::GetLineHeightForChildren() const {
  auto* length = std::get_if<Length>(&inherited_->line_height);
  if (!length || (length->kind() != Length::Kind::Percent && !length->IsCalculated())) {
    return inherited_->line_height;
  }
  // A relative line height is fixed with the font size of this style, not of the child: 150% at
  // 20px is inherited as 30px. Other line heights are passed on as they are.
  return Length::Fixed(FloatValueForLength(*length, inherited_->font_size.GetValue()));
}

const DataRef<ComputedStyle::InheritedData>& ComputedStyle::InheritedByChildren() const {
  // The source holds a reference to the group, so a later write to inherited_ goes to a new copy.
  // The groups then differ, and the result is made anew.
  if (for_children_.source && for_children_.source->IsSameAs(inherited_)) {
    return *for_children_.result;
  }
  LineHeight line_height = GetLineHeightForChildren();
  if (line_height == inherited_->line_height) return inherited_;
  // All three share one group until Access() detaches the result for the write.
  for_children_.source = for_children_.result = inherited_;
  for_children_.result->Access().line_height = std::move(line_height);
  return *for_children_.result;
}

void ComputedStyle::SubsumeProperty(const ComputedStyle& other, CSSPropertyID id) {
  declared_.Add(id);
  switch (id) {
// Makes one case for each longhand. It returns, so only an id that isn't in the list reaches the
// default.
#define LONGHAND(name, group, field, codec, flags) \
  case k##name:                                    \
    return Set##name(other.group##_->field);
#include "tarnwell/css/css_properties.inc"
    default:
      TARNWELL_LOG(kError) << "unreachable property: " << EnumeratorName(id);
  }
}

PropertySet ComputedStyle::Differences(const ComputedStyle& other) const {
  PropertySet differences;
  // Most groups are shared, so that a look at the group spares the look at its fields.
#define LONGHAND(name, group, field, codec, flags)                                         \
  if (!group##_.IsSameAs(other.group##_) && !(group##_->field == other.group##_->field)) { \
    differences.Add(k##name);                                                              \
  }
#include "tarnwell/css/css_properties.inc"
  // Variables built separately but with equal contents are no difference. Any other outcome counts
  // as the one property kVariable.
  if (variables_ != other.variables_ && !(*variables_ == *other.variables_)) {
    differences.Add(kVariable);
  }
  return differences;
}

void ComputedStyle::CompareWith(const ComputedStyle& previous) {
  changed_ = Differences(previous).Without(kUnmarkedProperties);
  // Equal contents are replaced by the group of the previous style, so that the next comparison
  // can stop at IsSameAs.
  auto share = [](auto& group, const auto& previous) {
    if (!group.IsSameAs(previous) && *group == *previous) group = previous;
  };
  share(box_, previous.box_);
  share(flexible_, previous.flexible_);
  share(surround_, previous.surround_);
  share(background_, previous.background_);
  share(mask_, previous.mask_);
  share(non_inherited_, previous.non_inherited_);
  share(inherited_, previous.inherited_);
  if (*variables_ == *previous.variables_) variables_ = previous.variables_;
}

void ComputedStyle::AdjustStyle() {
  constexpr PropertySet kBorderWidths = {kBorderLeftWidth, kBorderTopWidth, kBorderRightWidth,
                                         kBorderBottomWidth};
  constexpr PropertySet kBorderStyles = {kBorderLeftStyle, kBorderTopStyle, kBorderRightStyle,
                                         kBorderBottomStyle};
  constexpr PropertySet kBorderColors = {kBorderLeftColor, kBorderTopColor, kBorderRightColor,
                                         kBorderBottomColor};
  constexpr PropertySet kBorderRadii = {kBorderTopLeftRadius, kBorderTopRightRadius,
                                        kBorderBottomLeftRadius, kBorderBottomRightRadius};

  // The conditions test this copy, so that additions don't set off further ones: a new border
  // width may add kOverflow below, but that doesn't bring in kTextOverflow.
  const PropertySet changed = changed_;
  if (changed.HasAny(kBorderWidths | kBorderStyles | kBorderColors)) changed_.Add(kBorder);
  if (changed.Has(kFontSize)) changed_.Add(kLineHeight);
  if (changed.HasAny({kOverflow, kWhiteSpace}) && declared_.Has(kTextOverflow)) {
    changed_.Add(kTextOverflow);
  }
  // Hidden overflow is clipped at the inner edge of the border.
  if (changed.HasAny(kBorderWidths | kBorderStyles | kBorderRadii) &&
      non_inherited_->overflow == OverflowType::kHidden) {
    changed_.Add(kOverflow);
  }
  // Such a shadow is stored the same before and after, though the color it takes from the style is
  // a new one.
  const auto follows_color = [&](const std::vector<ShadowData>& shadows) {
    return changed.Has(kColor) && std::ranges::any_of(shadows, &ShadowData::is_current_color);
  };
  if (follows_color(non_inherited_->box_shadow)) changed_.Add(kBoxShadow);
  if (follows_color(inherited_->text_shadow)) changed_.Add(kTextShadow);
  if (changed.HasAny(kBorderRadii) && declared_.Has(kBackdropFilter)) {
    changed_.Add(kBackdropFilter);
  }
  // The image brings along its repeat, size and position even where their own values are the same.
  if (changed.Has(kBackgroundImage)) {
    changed_ |= {kBackgroundRepeat, kBackgroundSize, kBackgroundPositionX, kBackgroundPositionY};
  }
  if (changed.Has(kMaskImage)) {
    changed_ |= {kMaskRepeat, kMaskSize, kMaskPositionX, kMaskPositionY};
  }
}

}  // namespace tarnwell
