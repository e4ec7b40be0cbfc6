/*
 * Blends colours onto pixels with cairo's operators, looked up in a table by the mode's number.
 * BlendsWithinShape tells a caller whether it may give cairo a shape with ToCairo's operator or
 * has to blend a full rectangle through BlendOnto. That one paints straight onto the view for the
 * modes cairo knows; for kModulate it paints the source into a picture of its own first and
 * multiplies the two pixel by pixel.
 */
#include "engine/raster/blend.h"

#include "engine/display_list/pixel.h"

namespace engine {
namespace {

constexpr cairo_operator_t kOperators[] = {
    CAIRO_OPERATOR_CLEAR,
    CAIRO_OPERATOR_SOURCE,
    CAIRO_OPERATOR_DEST,
    CAIRO_OPERATOR_OVER,
    CAIRO_OPERATOR_DEST_OVER,
    CAIRO_OPERATOR_IN,
    CAIRO_OPERATOR_DEST_IN,
    CAIRO_OPERATOR_OUT,
    CAIRO_OPERATOR_DEST_OUT,
    CAIRO_OPERATOR_ATOP,
    CAIRO_OPERATOR_DEST_ATOP,
    CAIRO_OPERATOR_XOR,
    CAIRO_OPERATOR_ADD,
    CAIRO_OPERATOR_OVER,  // kModulate, which cairo doesn't have
    CAIRO_OPERATOR_SCREEN,
    CAIRO_OPERATOR_OVERLAY,
    CAIRO_OPERATOR_DARKEN,
    CAIRO_OPERATOR_LIGHTEN,
    CAIRO_OPERATOR_COLOR_DODGE,
    CAIRO_OPERATOR_COLOR_BURN,
    CAIRO_OPERATOR_HARD_LIGHT,
    CAIRO_OPERATOR_SOFT_LIGHT,
    CAIRO_OPERATOR_DIFFERENCE,
    CAIRO_OPERATOR_EXCLUSION,
    CAIRO_OPERATOR_MULTIPLY,
    CAIRO_OPERATOR_HSL_HUE,
    CAIRO_OPERATOR_HSL_SATURATION,
    CAIRO_OPERATOR_HSL_COLOR,
    CAIRO_OPERATOR_HSL_LUMINOSITY,
};
// This catches a missing or extra entry, not two in the wrong order: the table has to follow the
// order of DlBlendMode.
static_assert(std::size(kOperators) == static_cast<size_t>(DlBlendMode::kLast) + 1);

// Alpha is multiplied like the colours, so pixels already multiplied by alpha stay that way.
uint32_t Modulate(uint32_t a, uint32_t b) {
  uint32_t product = 0;
  for (int shift = 0; shift < 32; shift += 8) {
    product |= MultiplyChannels(a >> shift & 0xFF, b >> shift & 0xFF) << shift;
  }
  return product;
}

}  // namespace

bool BlendsWithinShape(DlBlendMode mode) {
  switch (mode) {
    case DlBlendMode::kSrcIn:
    case DlBlendMode::kDstIn:
    case DlBlendMode::kSrcOut:
    case DlBlendMode::kDstATop:
    case DlBlendMode::kModulate:
    case DlBlendMode::kHue:
    case DlBlendMode::kSaturation:
    case DlBlendMode::kColor:
    case DlBlendMode::kLuminosity:
      return false;
    default:
      return true;
  }
}

cairo_operator_t ToCairo(DlBlendMode mode) { return kOperators[static_cast<size_t>(mode)]; }

void BlendOnto(const PixelView& view, cairo_pattern_t* source, DlBlendMode mode) {
  const auto paint = [source](const PixelView& to, cairo_operator_t how) {
    const CairoSurface surface = SurfaceOf(to);
    const Cairo cairo(cairo_create(surface.get()));
    cairo_set_operator(cairo.get(), how);
    cairo_set_source(cairo.get(), source);
    cairo_paint(cairo.get());
  };
  if (mode != DlBlendMode::kModulate) return paint(view, ToCairo(mode));
  const auto colors = Bitmap::Allocate(view.bounds.Width(), view.bounds.Height());
  // Without memory for the factors the view stays as it was.
  if (!colors) return;
  const PixelView factors = PixelView::Of(*colors, view.bounds.left, view.bounds.top);
  // The factors lie at the view's own place, so a pattern falls on the same pixels as it would in
  // the view.
  paint(factors, CAIRO_OPERATOR_SOURCE);
  for (int y = view.bounds.top; y < view.bounds.bottom; ++y) {
    uint32_t* pixel = view.Row(y);
    const uint32_t* factor = factors.Row(y);
    for (int x = 0; x < view.bounds.Width(); ++x) pixel[x] = Modulate(pixel[x], factor[x]);
  }
}

}  // namespace engine
