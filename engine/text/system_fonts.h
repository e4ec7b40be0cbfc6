#pragma once

#include <fontconfig/fontconfig.h>

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "engine/text/font_face.h"
#include "engine/text/text_style.h"

// The fonts that are installed. Files are mapped and opened once per process and stay open. Any
// thread may call.
namespace engine::system_fonts {

// The generic family that stands in for what the families lack.
std::string GenericOf(const std::vector<std::string>& families);

// Null when the family isn't installed. Generic names ("serif", "emoji") and the metric twins that
// the system names for a family count as installed.
std::shared_ptr<const FontFace> FindFamily(const std::string& family, const FontChoice& choice);

// All fonts, the most suitable first, without those that would add no character.
class SearchOrder {
 public:
  explicit SearchOrder(FontChoice choice);
  // The first font that has the character and satisfies the caller. Null when none does.
  std::shared_ptr<const FontFace> Find(char32_t character,
                                       const std::function<bool(const FontFace&)>& accepts) const;

 private:
  struct Deleter {
    void operator()(FcFontSet* fonts) const { FcFontSetDestroy(fonts); }
  };
  std::unique_ptr<FcFontSet, Deleter> fonts_;
};

}  // namespace engine::system_fonts
