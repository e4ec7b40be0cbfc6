#pragma once

#include "framework/box/box_shape.h"

namespace framework {

// What a border takes away from its box: whole pixels, but no line that is asked for vanishes. A
// side without a style has no width.
EdgeInsets BorderWidths(const Border& border, double pixel_ratio);

// Whether nothing shines through at the edge of the box.
bool HidesEdge(const Border& border);

// Draws the border within its box.
void PaintBorder(ui::Ref<ui::Canvas> canvas, const Border& border, const ui::RRect& box,
                 const EdgeInsets& widths);

}  // namespace framework
