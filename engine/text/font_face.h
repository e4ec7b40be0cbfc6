#pragma once

#include <hb.h>

#include <memory>
#include <span>
#include <string>

#include "engine/display_list/glyph_run.h"

namespace engine {

// A font opened for shaping and measuring. It never changes, so threads share it.
class FontFace {
 public:
  // Lengths in font sizes, upwards from the baseline.
  struct Metrics {
    float ascent = 0;
    float descent = 0;  // positive, though it goes down
    float line_gap = 0;
    float underline = 0;  // the middle of the line
    float line_through = 0;
  };

  // How many faces a font file holds; 0 when it isn't one.
  static unsigned Count(std::span<const uint8_t> bytes);
  // Null when the bytes hold no such face. `instance` counts the named variations of a variable
  // font from 1; 0 is the font as it is.
  static std::shared_ptr<const FontFace> Open(std::shared_ptr<const void> owner,
                                              std::span<const uint8_t> bytes, int face_index,
                                              int instance = 0);
  // Stands in where there is no font at all: without glyphs, but with the height of a usual one.
  static const std::shared_ptr<const FontFace>& Nothing();
  // A variable font in this weight, and otherwise as it is. Null if it has no such weight.
  std::shared_ptr<const FontFace> InWeight(int weight) const;
  ~FontFace();
  FontFace(const FontFace&) = delete;
  FontFace& operator=(const FontFace&) = delete;

  const std::shared_ptr<const Typeface>& typeface() const { return typeface_; }
  // Counts in units of the font.
  hb_font_t* font() const { return font_; }
  float units_per_em() const { return units_per_em_; }
  const Metrics& metrics() const { return metrics_; }
  const std::string& family() const { return family_; }
  int weight() const { return weight_; }  // 400 is normal
  bool is_italic() const { return is_italic_; }
  bool has_colors() const { return has_colors_; }
  // Whether a blank with this glyph may be more than room: fonts of barcodes have bars for it, as a
  // rule only once the text is shaped.
  bool DrawsBlank(uint32_t glyph) const { return glyph != 0 && glyph != empty_blank_; }

  bool Has(char32_t character) const {
    hb_codepoint_t glyph;
    return hb_font_get_nominal_glyph(font_, character, &glyph);
  }

 private:
  FontFace(std::shared_ptr<const Typeface> typeface, hb_face_t* face);

  const std::shared_ptr<const Typeface> typeface_;
  hb_font_t* const font_;
  float units_per_em_;
  Metrics metrics_;
  std::string family_;
  int weight_;
  bool is_italic_;
  bool has_colors_;
  hb_codepoint_t empty_blank_ = 0;  // the glyph of a blank, if there is nothing in it
};

// Done to a file before it is opened: the drawing library takes the pictures of an "SVG " table for
// the letters, and can't draw them.
void HidePictures(std::span<uint8_t> font);

// A face with what has to be made up because the family lacks it.
struct FontRef {
  std::shared_ptr<const FontFace> face;
  bool embolden = false;
  bool slant = false;

  bool operator==(const FontRef&) const = default;
};

}  // namespace engine
