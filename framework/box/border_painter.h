#pragma once

#include "framework/box/box_shape.h"

namespace framework {

// What a border takes away from its box: whole pixels, but no line that is asked for vanishes. A
// side without a style has no width.
EdgeInsets BorderWidths(const Border& border, double pixel_ratio);

// Whether it is one line all around that nothing shines through.
bool IsClosedAndOpaque(const Border& border, bool of_one_color);

// Draws the border within its box.
void PaintBorder(ui::Ref<ui::Canvas> canvas, const Border& border, const ui::RRect& box,
                 const EdgeInsets& widths);

}  // namespace framework
