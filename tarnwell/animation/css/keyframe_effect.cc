/*
 * Turns a keyframes rule into a list of interpolations for one element and applies those that hold
 * at a moment. CreateKeyframeEffectModel gathers the declarations by offset, each offset on its
 * own clone of the element's style. The model's constructor then joins, for each property by
 * itself, the neighbouring keyframes that declare it. Apply only reads that list.
 */
#include "tarnwell/animation/css/keyframe_effect.h"

#include <map>
#include <utility>

#include "tarnwell/css/css_property.h"

namespace tarnwell {
namespace {

// The document itself has to know display and position; nobody shows the unmarked ones.
constexpr PropertySet kNotInKeyframes =
    kUnmarkedProperties | PropertySet{CSSPropertyID::kDirection, CSSPropertyID::kDisplay,
                                      CSSPropertyID::kPosition, CSSPropertyID::kVariable};

void Declare(const CSSStyleDeclaration& declaration, const css::CSSApplyContext& context,
             Keyframe& keyframe) {
  for (const CSSPropertyValue& declared : declaration.values()) {
    const CSSPropertyID id = declared.name.id;
    // Without a parent here, the element's own value counts.
    if (kNotInKeyframes.Has(id) || css::CSSProperty::MayAskParent(*declared.value)) continue;
    // The null is the missing parent, which is why values that may ask for one were passed over. A
    // skipped declaration isn't added to `properties` and so counts as undeclared.
    css::GetProperty(id).Apply(context, *keyframe.style, nullptr, *declared.value);
    keyframe.properties.Add(id);
  }
}

}  // namespace

KeyframeEffectModel::KeyframeEffectModel(const std::vector<Keyframe>& keyframes,
                                         const base::RefPtr<const ComputedStyle>& style,
                                         TimingFunction::Ptr easing) {
  for (const Keyframe& keyframe : keyframes) properties_ |= keyframe.properties;
  properties_.ForEach([&](CSSPropertyID property) {
    // Each property sets out from the element's own style at 0. Declared at 0.3 alone, it gets one
    // part from 0 to 0.3 and another from there back to `style` at 1.
    InvalidatableInterpolation next{property, style, style, 0, 0, easing};
    const auto go_to = [&](double offset, const base::RefPtr<const ComputedStyle>& to) {
      next.end = offset;
      next.to = to;
      // A keyframe at 0 makes no part, but still sets what the next one starts from.
      if (next.end > next.start) interpolations_.push_back(next);
      next.start = offset;
      next.from = to;
    };
    for (const Keyframe& keyframe : keyframes) {
      if (keyframe.properties.Has(property)) go_to(keyframe.offset, keyframe.style);
    }
    if (next.start < 1) go_to(1, style);
  });
}

void KeyframeEffectModel::Apply(const AnimationMoment& moment, ComputedStyle& result) const {
  for (const InvalidatableInterpolation& interpolation : interpolations_) {
    // Parts are half open: at 0.5 the one from 0 to 0.5 has ended, and the one from 0.5 to 1
    // applies. A part that ends at 1 has no successor, so it still holds there.
    const bool has_ended = moment.progress >= interpolation.end && interpolation.end < 1;
    if (moment.progress < interpolation.start || has_ended) continue;
    interpolation.Apply(moment.progress, moment.limit, result);
  }
}

base::RefPtr<const KeyframeEffectModel> CreateKeyframeEffectModel(
    const CSSKeyframesRule& rule, const base::RefPtr<const ComputedStyle>& style,
    const css::CSSApplyContext& context, TimingFunction::Ptr easing) {
  std::map<double, Keyframe> by_offset;  // Later declarations for an offset win.
  for (const CSSKeyframe& declared : rule.keyframes) {
    for (const double offset : declared.offsets) {
      // Written this way round, the test turns away NaN, too.
      if (!(offset >= 0 && offset <= 1)) continue;
      // The map sorts by offset, as the constructor needs. A repeated offset goes on with the
      // keyframe, and the cloned style, that it already has.
      Keyframe& keyframe = by_offset.try_emplace(offset, offset).first->second;
      if (!keyframe.style) keyframe.style = style->Clone();
      Declare(*declared.declaration, context, keyframe);
    }
  }
  std::vector<Keyframe> keyframes;
  for (auto& [offset, keyframe] : by_offset) keyframes.push_back(std::move(keyframe));
  return base::MakeRefCounted<KeyframeEffectModel>(keyframes, style, std::move(easing));
}

}  // namespace tarnwell
