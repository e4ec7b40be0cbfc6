#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "engine/text/text_style.h"

namespace engine {

// The fonts that text is set in: those added from memory before those of the system. Any thread may
// use it. Paragraphs that are built keep the fonts they were built with.
class FontCollection {
 public:
  FontCollection();
  ~FontCollection();

  // Copies a font file (TrueType, OpenType or a collection of them) and knows it by this family
  // name, or by its own when that is empty. False when the bytes aren't such a file.
  bool AddFont(std::span<const uint8_t> bytes, std::string_view family = {});
  // Whether a font was added under this name. Upper and lower case count as the same.
  bool HasFont(std::string_view family) const;
  // Drops all that were added.
  void RemoveFonts();
};

}  // namespace engine
