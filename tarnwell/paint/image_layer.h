#pragma once

#include "engine/display_list/display_list.h"
#include "tarnwell/paint/base_image_painter.h"

namespace tarnwell::paint {

// Asks the painter for the pixels that its layer takes in this box. False: there is nothing to
// draw.
bool PrepareImageLayer(BaseImagePainter& painter, const engine::Rect& box);
// Fills the box as the layer's size, position and repetition say, and nothing outside of it.
void DrawImageLayer(const BaseImagePainter& painter, const engine::Rect& box,
                    engine::DisplayListBuilder& canvas);

}  // namespace tarnwell::paint
