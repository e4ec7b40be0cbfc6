#pragma once

#include <cstdint>
#include <vector>

#include "tarnwell/base/ref_counted.h"
#include "tarnwell/css/computed_style.h"
#include "tarnwell/css/css_apply_context.h"
#include "tarnwell/css/css_property_id.h"
#include "tarnwell/css/stylesheet.h"

namespace tarnwell {

class WidgetManager;  // Whoever keeps one of these nodes includes widgets/widget_manager.h.

// What the UI thread gets of a node whose old or new style has animations or transitions: all that
// its movements need, so that they run while scripts are busy. Made on the thread of the scripts,
// never changed afterwards.
struct StyleShadowNode : base::RefCountedThreadSafe<StyleShadowNode> {
  uint32_t view_tag = 0;
  base::RefPtr<WidgetManager> chain;
  base::RefPtr<const ComputedStyle> old_style;  // Null for a first style.
  base::RefPtr<const ComputedStyle> style;
  PropertySet changed;  // As StyleSink hears it.
  // One for each name in the style's list of animations; null where there is no such rule.
  std::vector<base::RefPtr<const CSSKeyframesRule>> keyframes;
  css::CSSApplyContext context;  // For the keyframes' lengths; without preload_image.
};

}  // namespace tarnwell
