#pragma once

#include <memory>

#include "engine/display_list/glyph_run.h"
#include "engine/raster/pixel_view.h"

namespace engine {

struct ScaledFontDeleter {
  void operator()(cairo_scaled_font_t* font) const { cairo_scaled_font_destroy(font); }
};

// What one thread has opened of a typeface.
struct OpenTypeface;

// The font of a glyph run at the size and slant of the picture.
struct ScaledFont {
  using Handle = std::unique_ptr<cairo_scaled_font_t, ScaledFontDeleter>;

  Handle font;  // null: it can't be drawn
  // cairo puts glyphs on whole pixels, which makes small text uneven. This font has each glyph in
  // kSteps places from one pixel to the next: glyph n moved by m steps is its glyph n * kSteps + m.
  // Null where text isn't level, or has colours.
  static constexpr int kSteps = 4;
  Handle stepped;
  bool has_colors = false;  // emoji bring their own
  OpenTypeface* typeface = nullptr;

  // False for a glyph that the font doesn't have, or that can't be read. Shown to cairo, one would
  // leave an error that blanks the rest of the picture.
  bool Has(uint32_t glyph) const;
  // Draws nothing more of this typeface on this thread.
  void GiveUp();
};

// `to_picture` has no perspective. Valid until the thread opens another.
ScaledFont OpenScaledFont(const GlyphRun& run, const PlaneMatrix& to_picture);

}  // namespace engine
