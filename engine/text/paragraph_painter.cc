/*
 * Draws the lines of a paragraph into a display list. Paint lays down the backgrounds of the whole
 * paragraph first, then goes line by line through shadows, lines under and over the text, letters
 * and the line through them, so that what comes later covers what came before. Backgrounds and
 * decorations work on segments, which SegmentsOf merges from neighbouring pieces, while glyphs are
 * placed piece by piece. Segments and placed runs point into the shaped text, so they must not
 * outlive it.
 */
#include <algorithm>
#include <cmath>
#include <memory>
#include <utility>
#include <vector>

#include "engine/text/line_layout.h"
#include "engine/text/paragraph.h"
#include "engine/text/shaped_text.h"

namespace engine {
namespace {

// Neighbours of one style: background and decoration run through them without a seam.
struct Segment {
  const ShapedText* text;
  uint32_t style_index;
  float left;
  float right;
  float baseline;

  const TextStyle& style() const { return text->source.styles[style_index]->style; }
  const FontFace::Metrics& metrics() const { return text->source.styles[style_index]->metrics; }
};

std::vector<Segment> SegmentsOf(const TextLine& line, Point origin) {
  std::vector<Segment> segments;
  // Also keeps `segments.back()` from being called on an empty list. A hanging piece or a
  // placeholder resets it, so neither gets a background or decoration, and the text after it
  // starts a segment of its own.
  bool goes_on = false;
  for (const LinePiece& piece : line.pieces) {
    if (piece.hangs || piece.run().placeholder >= 0) {
      goes_on = false;
      continue;
    }
    const float left = origin.x + piece.left, right = left + piece.width;
    const uint32_t style = piece.run().style;
    if (goes_on && segments.back().text == piece.text && segments.back().style_index == style) {
      // Just the right end moves, which counts on the pieces standing from left to right.
      segments.back().right = right;
    } else {
      segments.push_back({piece.text, style, left, right, origin.y + line.metrics.baseline});
    }
    goes_on = true;
  }
  return segments;
}

void PaintBackground(DisplayListBuilder& canvas, const Segment& segment) {
  const TextStyle& style = segment.style();
  if (style.background_color >> 24 == 0) return;
  const FontFace::Metrics& metrics = segment.metrics();
  // Metrics are in parts of the font size and y grows downwards: an ascent of 0.9 at size 20 puts
  // the top 18 above the baseline.
  canvas.DrawRect({segment.left, segment.baseline - metrics.ascent * style.font_size, segment.right,
                   segment.baseline + metrics.descent * style.font_size},
                  DlPaint::Fill(style.background_color));
}

// Null when there is nothing to see.
std::shared_ptr<const GlyphRun> MakeGlyphRun(const TextLine& line, const LinePiece& piece) {
  const ShapedText& text = *piece.text;
  const TextRun& run = piece.run();
  auto glyphs = std::make_shared<GlyphRun>(GlyphRun{.typeface = run.font.face->typeface(),
                                                    .font_size = text.StyleOf(run).font_size,
                                                    .embolden = run.font.embolden,
                                                    .slant = run.font.slant});
  float left = 0;
  for (uint32_t i = 0; i < piece.end - piece.first; ++i) {
    const bool is_rtl = piece.IsRightToLeft();
    // Clusters are in the order of the text but glyphs are placed from left to right, so a
    // right-to-left piece is read backwards: first 3 and end 6 give the indices 5, 4, 3.
    const uint32_t index = is_rtl ? piece.end - 1 - i : piece.first + i;
    const Cluster& cluster = text.clusters[index];
    const float width = line.WidthOf(text, index);
    // A stretched cluster grows behind its glyphs, on the left of what is read from there.
    float x = left + (is_rtl ? width - cluster.width : 0);
    for (uint32_t j = 0; j < cluster.glyph_count; ++j) {
      const ShapedGlyph& glyph = text.glyphs[cluster.first_glyph + j];
      // A space leaves no glyph unless the font draws something for it, and in a hanging piece not
      // even then. `x` moves on all the same.
      if (!cluster.is_space || (!piece.hangs && run.font.face->DrawsBlank(glyph.id))) {
        glyphs->glyphs.push_back({glyph.id, Point{x, 0} + glyph.offset});
      }
      x += glyph.advance;
    }
    left += width;
  }
  return glyphs->glyphs.empty() ? nullptr : glyphs;
}

// Calls `draw` with the left end of each repetition of a pattern.
template <typename Draw>
void Repeat(const Segment& segment, float period, Draw&& draw) {
  // Rounded up so that the pattern reaches the right end: a width of 10 with a period of 4 gives 3
  // repetitions, at 0, 4 and 8. The last one may stick out.
  const int count = static_cast<int>(std::ceil((segment.right - segment.left) / period));
  for (int i = 0; i < count; ++i) draw(segment.left + i * period);
}

Path DottedLine(const Segment& segment, float middle, float thickness) {
  Path path;
  Repeat(segment, 2 * thickness, [&](float x) {
    path.AddOval({x, middle - thickness / 2, x + thickness, middle + thickness / 2});
  });
  return path;
}

Path DashedLine(const Segment& segment, float middle, float thickness) {
  Path path;
  Repeat(segment, 5 * thickness, [&](float x) {
    // Three thicknesses of dash, two of gap. The last dash is cut at the end: thickness 1 from 0
    // to 11 gives 0 to 3, 5 to 8 and 10 to 11.
    path.AddRect({x, middle - thickness / 2, std::min(x + 3 * thickness, segment.right),
                  middle + thickness / 2});
  });
  return path;
}

// To be stroked.
Path WavyLine(const Segment& segment, float middle, float thickness) {
  Path path;
  path.MoveTo({segment.left, middle});
  float swing = 2 * thickness;
  Repeat(segment, 2 * thickness, [&](float x) {
    // A quadratic curve gets half as far as its control point, so the wave swings one thickness to
    // each side, first below the middle, then above.
    path.QuadTo({x + thickness, middle + swing}, {x + 2 * thickness, middle});
    swing = -swing;
  });
  return path;
}

void PaintLine(DisplayListBuilder& canvas, const Segment& segment, float middle, float thickness) {
  const TextStyle& style = segment.style();
  const DlPaint fill = DlPaint::Fill(style.decoration_color);
  const auto draw_solid = [&](float at) {
    canvas.DrawRect({segment.left, at - thickness / 2, segment.right, at + thickness / 2}, fill);
  };
  // Beyond these no pattern shows, and drawing it could take for ever.
  constexpr float kThinnestPattern = 0.1f;
  // At this length a dotted line has 20,000 / 2 = 10,000 dots and a dashed one 4,000 dashes.
  constexpr float kLongestPattern = 20'000;
  const bool has_pattern =
      thickness >= kThinnestPattern && segment.right - segment.left <= kLongestPattern * thickness;
  // Where no pattern fits, the line is still drawn, as a solid one; that goes for a double line as
  // well.
  switch (has_pattern ? style.decoration_style : DecorationStyle::kSolid) {
    case DecorationStyle::kSolid:
      return draw_solid(middle);
    case DecorationStyle::kDouble:
      draw_solid(middle);
      return draw_solid(middle + 2 * thickness);
    case DecorationStyle::kDotted:
      return canvas.DrawPath(DottedLine(segment, middle, thickness), fill);
    case DecorationStyle::kDashed:
      return canvas.DrawPath(DashedLine(segment, middle, thickness), fill);
    case DecorationStyle::kWavy:
      canvas.Save();
      // Cuts the last arc at the right end. The stroked wave reaches 1.5 thicknesses from the
      // middle, so nothing is lost above or below.
      canvas.ClipRect(
          {segment.left, middle - 3 * thickness, segment.right, middle + 3 * thickness});
      canvas.DrawPath(WavyLine(segment, middle, thickness),
                      DlPaint::Stroke(style.decoration_color, thickness));
      canvas.Restore();
  }
}

// Lines that run under the letters, and the one that runs over them.
void PaintDecoration(DisplayListBuilder& canvas, const Segment& segment, bool over_text) {
  const TextStyle& style = segment.style();
  const FontFace::Metrics& metrics = segment.metrics();
  const float size = style.font_size;
  // Sharp on a screen with two pixels for each unit, and never too thin to be seen.
  const auto whole = [](float length) { return std::floor(2 * length) / 2; };
  // NaN stands for a thickness that wasn't set and gives a tenth of the size: 16 makes 1.6,
  // rounded down to 1.5.
  const float thickness = std::max(
      whole(std::isnan(style.decoration_thickness) ? size / 10 : style.decoration_thickness), 0.5f);
  const auto paint = [&](float height) {
    // Snapping the top and not the middle puts both edges on half units, since the thickness is a
    // multiple of a half. Baseline 20, size 16, height -0.1 and thickness 1.5 give 20 + 1.6 - 0.75
    // = 20.85, so the line runs from 20.5 to 22.
    const float top = whole(segment.baseline - height * size - thickness / 2);
    PaintLine(canvas, segment, top + thickness / 2, thickness);
  };
  if (over_text) {
    if (style.decoration & kLineThrough) paint(metrics.line_through);
    return;
  }
  if (style.decoration & kUnderline) paint(metrics.underline);
  if (style.decoration & kOverline) paint(metrics.ascent);
}

// Shadows have one colour, also those of letters that bring their own, like emoji.
DlPaint ShadowPaint(const TextShadow& shadow, const FontFace& face) {
  DlPaint paint = DlPaint::Fill(shadow.color);
  paint.mask_blur.sigma = shadow.blur_sigma;
  // The filter keeps just the coverage of the glyphs and fills it with the shadow's colour. They
  // are drawn opaque first, so that the shadow's alpha counts once.
  if (face.has_colors()) {
    paint.color = 0xFF000000;
    paint.image_filter =
        ImageFilter::Make(ColorFilter{ColorFilter::Blend{shadow.color, DlBlendMode::kSrcIn}});
  }
  return paint;
}

}  // namespace

void Paragraph::Paint(DisplayListBuilder& canvas, Point origin) const {
  if (!origin.IsFinite()) return;
  // A pass of its own, so that the background of one line can't cover the letters of another where
  // lines overlap.
  for (const TextLine& line : lines_) {
    for (const Segment& segment : SegmentsOf(line, origin)) {
      PaintBackground(canvas, segment);
    }
  }
  for (const TextLine& line : lines_) {
    struct PlacedRun {
      std::shared_ptr<const GlyphRun> glyphs;
      Point origin;
      const TextStyle* style;
      const FontFace* face;
    };
    std::vector<PlacedRun> runs;
    for (const LinePiece& piece : line.pieces) {
      if (auto glyphs = MakeGlyphRun(line, piece)) {
        runs.push_back({std::move(glyphs), origin + Point{piece.left, line.metrics.baseline},
                        &piece.text->StyleOf(piece.run()), piece.run().font.face.get()});
      }
    }
    // No shadow falls on a letter of its own line.
    for (const PlacedRun& run : runs) {
      for (const TextShadow& shadow : run.style->shadows) {
        canvas.DrawGlyphs(run.glyphs, run.origin + shadow.offset, ShadowPaint(shadow, *run.face));
      }
    }
    const std::vector<Segment> segments = SegmentsOf(line, origin);
    for (const Segment& segment : segments) PaintDecoration(canvas, segment, false);
    for (const PlacedRun& run : runs) {
      canvas.DrawGlyphs(run.glyphs, run.origin, DlPaint::Fill(run.style->color));
    }
    for (const Segment& segment : segments) PaintDecoration(canvas, segment, true);
  }
}

}  // namespace engine
