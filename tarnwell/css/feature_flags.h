#pragma once

#include <cstdint>

namespace tarnwell {

// What the host switches on for a whole runtime.
struct FeatureFlags {
  bool default_block_layout = false;  // Boxes start as blocks instead of flex columns.
  bool default_content_box = false;   // Widths start without border and padding.
  bool enable_image_preload = false;
  // Rules for tag names apply in every scope instead of their own alone.
  bool share_tag_rules = false;

  bool operator==(const FeatureFlags&) const = default;
};

// 0 in a rule: it applies in both.
enum class ColorScheme : uint8_t { kAny = 0, kLight = 1, kDark = 2 };

}  // namespace tarnwell
