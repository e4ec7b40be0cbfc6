#pragma once

#include "engine/display_list/dl_paint.h"
#include "engine/raster/pixel_view.h"

namespace engine {

// Whether cairo blends a shape in this mode by itself. The others, in its hands, erase what lies
// outside the shape, lose their colours at its edges, or are unknown to it: they go through
// BlendOnto.
bool BlendsWithinShape(DlBlendMode mode);

// For all modes but kModulate.
cairo_operator_t ToCairo(DlBlendMode mode);

// Blends the source onto every pixel of the view.
void BlendOnto(const PixelView& view, cairo_pattern_t* source, DlBlendMode mode);

}  // namespace engine
