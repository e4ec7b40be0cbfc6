#pragma once

#include <functional>
#include <string>

#include "tarnwell/base/geometry.h"
#include "tarnwell/common/length.h"
#include "tarnwell/css/feature_flags.h"

namespace tarnwell::css {

// What a value needs to know of its element when it is applied to a style: what its lengths refer
// to, and what the runtime has switched on. A plain value without a tree behind it, for any thread.
struct CSSApplyContext : LengthConversionData {
  float parent_font_size = 16;  // What em and percent mean in a font size.
  FeatureFlags feature_flags;
  // Starts loading an image ahead of its first use; may be empty.
  std::function<void(const std::string& url)> preload_image;

  // Set when a value depended on font_size: it has to be applied again when that changes. Whoever
  // wants to know clears it first.
  mutable bool font_size_was_used = false;

  void SetRoom(Size viewport, EdgeInsets safe_area) {
    viewport_width = viewport.width;
    viewport_height = viewport.height;
    safe_area_inset_top = safe_area.top;
    safe_area_inset_right = safe_area.right;
    safe_area_inset_bottom = safe_area.bottom;
    safe_area_inset_left = safe_area.left;
  }
};

}  // namespace tarnwell::css
