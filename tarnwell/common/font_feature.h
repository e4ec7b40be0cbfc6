#pragma once

#include <cstdint>

namespace tarnwell {

// One feature of a font that a text turns on, off or up.
struct FontFeatureSetting {
  uint32_t tag;  // Up to four characters, the first in the lowest byte.
  int32_t value;

  bool operator==(const FontFeatureSetting&) const = default;
};

}  // namespace tarnwell
