#pragma once

#include <span>

#include "engine/display_list/display_list.h"

namespace engine {

// How far a blur spreads what it blurs: as far as the painter's own blur reaches, in whole pixels.
float BlurReach(float sigma);

// Whether the filter leaves alone what is transparent.
bool KeepsTransparent(const ColorFilter& filter);

// What a filter makes of a picture that fills `drawn`.
Rect FilteredBounds(const ImageFilter& filter, const Rect& drawn);

// What a paint makes of a shape with these bounds: lines have a width, shadows spread.
Rect PaintedBounds(const DlPaint& paint, const Rect& shape);

// A rectangle around everything that the operations draw, in the coordinates of the first one. A
// restore too many ends them.
Rect DrawnBounds(std::span<const DlOperation> operations);
// The same of one, without opening its font.
Rect DrawnBounds(const op::DrawGlyphs& draw);

// The same, and tells each layer where its content ends, so that it takes no more pixels than that.
Rect LimitLayers(std::span<DlOperation> operations);

}  // namespace engine
