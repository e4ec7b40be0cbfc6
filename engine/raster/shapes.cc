/*
 * Turns paths and glyph runs into shapes: bounds in the picture's coordinates, and a function that
 * draws later with whatever source cairo holds then. Paths are mapped point by point before cairo
 * gets them, so they are laid under the identity matrix, while glyphs are laid under the picture's
 * matrix. Outlines of both end in the same stroking step, which needs the path in place and the
 * matrix at identity. Each drawing function leaves the identity matrix behind for the next one.
 */
#include "engine/raster/shapes.h"

#include <cmath>

#include "engine/display_list/bounds.h"

namespace engine {
namespace {

// cairo reckons with fixed-point numbers that wrap around, some of them as near as 2^19. What lies
// so far outside may as well lie here.
constexpr double kFarthest = 1 << 18;

// Each coordinate is clamped by itself, so a line to a far point may change its direction:
// (600000, 300000) becomes (262144, 262144).
struct CairoPoint {
  double x, y;

  explicit CairoPoint(Point point) : x(Near(point.x)), y(Near(point.y)) {}
  static double Near(double value) { return std::clamp(value, -kFarthest, kFarthest); }
};

// Strokes the current path, which has to be in the picture's coordinates already, under the
// identity matrix. The tables are indexed by the enumerators' values, so their order has to follow
// that of the enums.
void Stroke(cairo_t* cairo, const DlPaint& paint, const PlaneMatrix& to_picture) {
  constexpr cairo_line_cap_t kCaps[] = {CAIRO_LINE_CAP_BUTT, CAIRO_LINE_CAP_ROUND,
                                        CAIRO_LINE_CAP_SQUARE};
  constexpr cairo_line_join_t kJoins[] = {CAIRO_LINE_JOIN_MITER, CAIRO_LINE_JOIN_ROUND,
                                          CAIRO_LINE_JOIN_BEVEL};
  cairo_set_line_cap(cairo, kCaps[static_cast<int>(paint.stroke_cap)]);
  cairo_set_line_join(cairo, kJoins[static_cast<int>(paint.stroke_join)]);
  cairo_set_miter_limit(cairo, paint.stroke_miter >= 1 ? paint.stroke_miter : 1);
  // Zero, negative and NaN widths all give a line one pixel wide, however much the picture is
  // enlarged, because the matrix is still the identity here.
  if (!(paint.stroke_width > 0)) {
    cairo_set_line_width(cairo, 1);
    return cairo_stroke(cairo);
  }
  // The path is in place already; this shapes the pen that follows it.
  const double stretch = std::max(to_picture.Stretch().x, to_picture.Stretch().y);
  constexpr double kWidest = 1 << 17;
  // The limit holds for the width in pixels, but cairo wants it in the pen's own units, hence the
  // division below. At a stretch of 2, a width of 3 makes 6 pixels and goes back to 3.
  const double width = std::min(paint.stroke_width * stretch, kWidest);
  cairo_set_line_width(cairo, width / stretch);
  // A pen of a thousand corners at each turn of a path would take minutes.
  constexpr double kFinest = 0.1;
  // Up to 200 pixels of width the tolerance stays at 0.1; at 2000 it is 1.
  cairo_set_tolerance(cairo, std::max(kFinest, width / 2000));
  cairo_matrix_t pen = ToCairo(to_picture);
  pen.x0 = pen.y0 = 0;
  cairo_set_matrix(cairo, &pen);
  cairo_stroke(cairo);
  cairo_identity_matrix(cairo);
  cairo_set_tolerance(cairo, kFinest);
}

}  // namespace

// The fill rule is set each time too, since cairo would otherwise keep that of the path before.
void AppendPath(cairo_t* cairo, const Path& path, const PlaneMatrix& to_picture) {
  cairo_new_path(cairo);
  const Point* next = path.points().data();
  for (const Path::Verb verb : path.verbs()) {
    const auto place = [&](int n) { return CairoPoint(to_picture.Map(next[n])); };
    switch (verb) {
      case Path::Verb::kMove:
        cairo_move_to(cairo, place(0).x, place(0).y);
        break;
      case Path::Verb::kLine:
        cairo_line_to(cairo, place(0).x, place(0).y);
        break;
      case Path::Verb::kCubic: {
        const CairoPoint control1 = place(0), control2 = place(1), to = place(2);
        cairo_curve_to(cairo, control1.x, control1.y, control2.x, control2.y, to.x, to.y);
        break;
      }
      case Path::Verb::kClose:
        cairo_close_path(cairo);
        break;
    }
    // Has to match the number of points the case above has read, or all later verbs would take the
    // wrong ones.
    next += Path::PointCount(verb);
  }
  cairo_set_fill_rule(cairo, path.fill_type() == FillType::kEvenOdd ? CAIRO_FILL_RULE_EVEN_ODD
                                                                    : CAIRO_FILL_RULE_WINDING);
}

Shape ShapeOf(const Path& path, const PlaneMatrix& to_picture, const DlPaint& paint) {
  if (path.IsEmpty() || !path.IsFinite()) return {};
  DlPaint outline = paint;
  // The drawing function neither blurs nor filters, so the bounds are those of the sharp shape.
  outline.mask_blur = {};
  outline.image_filter = nullptr;
  return {to_picture.MapBounds(PaintedBounds(outline, path.Bounds())).Outset(1, 1),
          [&path, &to_picture, &paint](cairo_t* cairo) {
            cairo_set_antialias(cairo,
                                paint.anti_alias ? CAIRO_ANTIALIAS_DEFAULT : CAIRO_ANTIALIAS_NONE);
            AppendPath(cairo, path, to_picture);
            if (paint.style == DlDrawStyle::kStroke) {
              Stroke(cairo, paint, to_picture);
            } else {
              cairo_fill(cairo);
            }
          }};
}

// Glyphs are kept in the run's coordinates. If the font has a stepped variant, a second list holds
// them moved to the nearest fraction of a pixel across.
Shape ShapeOf(const GlyphRun& run, Point origin, ScaledFont& font, const PlaneMatrix& to_picture,
              const DlPaint& paint) {
  std::vector<cairo_glyph_t> glyphs, stepped_glyphs;
  glyphs.reserve(run.glyphs.size());
  for (const GlyphRun::Glyph& glyph : run.glyphs) {
    const Point place = origin + glyph.position;
    const Point seen = to_picture.Map(place);
    // Far glyphs are dropped, not clamped as points are, which would pile them up at the limit.
    // NaN fails the comparison as well.
    if (font.Has(glyph.id) && std::abs(seen.x) < kFarthest && std::abs(seen.y) < kFarthest) {
      glyphs.push_back({glyph.id, place.x, place.y});
      if (!font.stepped) continue;
      // If kSteps were 4, x = 10.3 would give 41 steps: pixel 10, step 1. Rounding down keeps the
      // step from being negative left of 0: -0.3 gives pixel -1, step 3.
      const double steps = std::round(static_cast<double>(seen.x) * ScaledFont::kSteps);
      const double pixel = std::floor(steps / ScaledFont::kSteps);
      // The place across is mapped back, so that the matrix puts it on a whole pixel again. This
      // reckons with c being 0 and a not.
      stepped_glyphs.push_back({glyph.id * ScaledFont::kSteps +
                                    static_cast<unsigned long>(steps - pixel * ScaledFont::kSteps),
                                (pixel - to_picture.e) / to_picture.a, place.y});
    }
  }
  if (glyphs.empty()) return {};
  cairo_text_extents_t extents;
  cairo_scaled_font_glyph_extents(font.font.get(), glyphs.data(), static_cast<int>(glyphs.size()),
                                  &extents);
  // An error stays in a scaled font, and would pass to any cairo context that is given it.
  if (cairo_scaled_font_status(font.font.get()) != CAIRO_STATUS_SUCCESS) {
    font.GiveUp();
    return {};
  }
  // The bearings are relative to the first glyph's place.
  const auto left = static_cast<float>(extents.x_bearing + glyphs[0].x);
  const auto top = static_cast<float>(extents.y_bearing + glyphs[0].y);
  const Rect ink = Rect::FromSize(left, top, static_cast<float>(extents.width),
                                  static_cast<float>(extents.height));
  DlPaint outline = paint;
  outline.mask_blur = {};
  outline.image_filter = nullptr;
  return {
      to_picture.MapBounds(PaintedBounds(outline, ink)).Outset(2, 2),
      [&, glyphs = std::move(glyphs), stepped_glyphs = std::move(stepped_glyphs)](cairo_t* cairo) {
        const cairo_matrix_t matrix = ToCairo(to_picture);
        cairo_set_matrix(cairo, &matrix);
        // The outline of an emoji would be that of each of its pixels.
        const bool is_outline = paint.style == DlDrawStyle::kStroke && !font.has_colors;
        const bool is_stepped = font.stepped && !is_outline;
        cairo_set_scaled_font(cairo, (is_stepped ? font.stepped : font.font).get());
        const auto& shown = is_stepped ? stepped_glyphs : glyphs;
        const int count = static_cast<int>(shown.size());
        if (is_outline) {
          cairo_new_path(cairo);
          cairo_glyph_path(cairo, shown.data(), count);
          // The outline was laid under the matrix and is in place now. Stroke needs the identity,
          // or its thinnest line would be scaled.
          cairo_identity_matrix(cairo);
          cairo_set_antialias(cairo, CAIRO_ANTIALIAS_DEFAULT);
          Stroke(cairo, paint, to_picture);
        } else {
          cairo_show_glyphs(cairo, shown.data(), count);
          cairo_identity_matrix(cairo);
        }
      }};
}

}  // namespace engine
