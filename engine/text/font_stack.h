#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/text/font_face.h"
#include "engine/text/system_fonts.h"
#include "engine/text/text_style.h"

namespace engine {

// Adds what is missing from a face to look as it was asked for.
FontRef MakeFontRef(std::shared_ptr<const FontFace> face, const FontChoice& choice);

// The fonts that a FontChoice comes to. Any thread may use it.
class FontStack {
 public:
  // `preferred` are the fonts of the families that exist.
  FontStack(const FontChoice& choice, std::vector<FontRef> preferred);

  // Sets the height of lines.
  const FontRef& primary() const { return preferred_.front(); }
  // The font for what is read as one character, such as a letter with its accents or an emoji of
  // several parts. When no font has all of it, one that has its beginning, or else the primary.
  FontRef FontFor(std::u32string_view grapheme) const;

 private:
  FontRef Search(std::u32string_view grapheme) const;

  const FontChoice choice_;
  std::vector<FontRef> preferred_;  // never empty

  mutable std::mutex mutex_;
  mutable std::unique_ptr<const system_fonts::SearchOrder> search_order_;
  mutable std::unordered_map<std::u32string, FontRef> found_;
};

}  // namespace engine
