/*
 * Works out the fonts and line heights that follow from a style before any text is shaped.
 * LineExtent turns font metrics into pixels above and below the baseline, and StrutExtent reuses
 * it for the least line height. The two looks resolve their fonts once, when they are constructed,
 * and keep the results as constants.
 */
#include "engine/text/text_look.h"

#include <cmath>
#include <utility>

#include "engine/text/font_collection.h"
#include "engine/text/font_stack.h"

namespace engine {
namespace {

std::optional<Extent> StrutExtent(const std::optional<StrutStyle>& strut, FontCollection& fonts) {
  if (!strut) return std::nullopt;
  FontFace::Metrics metrics = fonts.Resolve(strut->font)->primary().face->metrics();
  // The font's gap counts only if neither height nor leading is set. It is taken out of the
  // metrics so that LineExtent doesn't add it a second time.
  const float own_gap = std::isnan(strut->height) ? metrics.line_gap : 0;
  metrics.line_gap = 0;
  Extent extent = LineExtent(metrics, strut->font_size, strut->height, strut->half_leading);
  const float gap = (strut->leading >= 0 ? strut->leading : own_gap) * strut->font_size;
  return Extent{extent.ascent + gap / 2, extent.descent + gap / 2};
}

}  // namespace

Extent LineExtent(const FontFace::Metrics& metrics, float font_size, float height,
                  bool half_leading) {
  const float ascent = metrics.ascent * font_size, descent = metrics.descent * font_size;
  if (std::isnan(height)) {
    const float half_gap = metrics.line_gap * font_size / 2;
    return {ascent + half_gap, descent + half_gap};
  }
  // With ascent 16, descent 4 and 30 wanted, half leading gives 21 and 9, scaling 24 and 6.
  const float wanted = height * font_size, natural = ascent + descent;
  if (half_leading) {
    const float half_extra = (wanted - natural) / 2;
    return {ascent + half_extra, descent + half_extra};
  }
  const float factor = natural > 0 ? wanted / natural : 0;
  return {ascent * factor, descent * factor};
}

// The parameter has been moved from, so the later members read `this->style`, which is declared
// and thus initialised first.
TextLook::TextLook(TextStyle style, FontCollection& fonts)
    : style(std::move(style)),
      fonts(fonts.Resolve(this->style.font)),
      metrics(this->fonts->primary().face->metrics()) {}

ParagraphLook::ParagraphLook(ParagraphStyle style, FontCollection& fonts)
    : style(std::move(style)),
      text(std::make_shared<const TextLook>(this->style.text, fonts)),
      strut(StrutExtent(this->style.strut, fonts)) {}

}  // namespace engine
