#pragma once

#include <vector>

#include "tarnwell/animation/css/animation_effect.h"
#include "tarnwell/animation/css/interpolation_types.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/css/css_apply_context.h"
#include "tarnwell/css/stylesheet.h"

namespace tarnwell {

// The element's style with the declarations of a moment applied, so that lengths, keywords and what
// isn't declared have been settled.
struct Keyframe {
  double offset;
  base::RefPtr<ComputedStyle> style;
  PropertySet properties{};  // Declared here.
};

// All that a keyframes rule does to one element. Immutable.
class KeyframeEffectModel : public base::RefCountedThreadSafe<KeyframeEffectModel> {
 public:
  // In the order of their offsets, from 0 to 1. Where the first or the last of them leaves out a
  // property of the others, `style` has its value.
  KeyframeEffectModel(const std::vector<Keyframe>& keyframes,
                      const base::RefPtr<const ComputedStyle>& style, TimingFunction::Ptr easing);

  const PropertySet& properties() const { return properties_; }
  void Apply(const AnimationMoment& moment, ComputedStyle& result) const;

 private:
  std::vector<InvalidatableInterpolation> interpolations_;
  PropertySet properties_;
};

base::RefPtr<const KeyframeEffectModel> CreateKeyframeEffectModel(
    const CSSKeyframesRule& rule, const base::RefPtr<const ComputedStyle>& style,
    const css::CSSApplyContext& context, TimingFunction::Ptr easing);

struct KeyframeEffect : AnimationEffect {
  base::RefPtr<const KeyframeEffectModel> model;
};

}  // namespace tarnwell
