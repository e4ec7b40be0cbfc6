#pragma once

#include <memory>
#include <optional>

#include "engine/text/font_face.h"
#include "engine/text/text_style.h"

// What follows from a style before there are words. Texts that look alike share it, with the fonts
// of the time when it was made.
namespace engine {

class FontCollection;
class FontStack;

// How far something reaches above and below the baseline.
struct Extent {
  float ascent = 0;
  float descent = 0;

  float Height() const { return ascent + descent; }
};

// The height of a line in this font and size, `height` as in TextStyle.
Extent LineExtent(const FontFace::Metrics& metrics, float font_size, float height,
                  bool half_leading);

struct TextLook {
  TextLook(TextStyle style, FontCollection& fonts);

  const TextStyle style;
  const std::shared_ptr<const FontStack> fonts;
  const FontFace::Metrics metrics;  // of the first font, which sets the height of lines
};

struct ParagraphLook {
  ParagraphLook(ParagraphStyle style, FontCollection& fonts);

  const ParagraphStyle style;
  const std::shared_ptr<const TextLook> text;  // of text to which no other look is given
  const std::optional<Extent> strut;           // how far every line reaches at least
};

}  // namespace engine
