#pragma once

#include "engine/display_list/geometry.h"
#include "tarnwell/base/geometry.h"
#include "tarnwell/paint/base_image_painter.h"

// Where images lie in their boxes. Rectangles are in points, and count from a whole pixel.
namespace tarnwell::paint {

// The pixels that a length takes, rounded up.
int ToPixels(float length, double device_pixel_ratio);

// Moves and resizes the box to where the image or its first tile lies, and tells the pixels that
// this takes. Nothing changes for an empty image or box, or when the window has gone.
void ComputeSizeAndPosition(const ImagePainterConfig& config, const engine::Rect& source,
                            engine::Rect& destination, int& width, int& height);

// The area is filled with copies of the tile, side by side.
struct Placement {
  engine::Rect tile, area;
};
Placement PlaceLayer(const ImagePainterConfig& config, const engine::Rect& tile,
                     const engine::Rect& box);

// Of an image element.
engine::Rect ComputeFit(BoxFit fit, Size image, const engine::Rect& content_box);

// Each edge on the next pixel.
engine::Rect EdgesOnPixels(const engine::Rect& box, double device_pixel_ratio);
// Of a picture in this box: whole pixels long, and beginning with one. Between them it would be
// stretched a little, and its edges and thin lines would be soft.
engine::Rect SharpPlace(const engine::Rect& place, const engine::Rect& box,
                        double device_pixel_ratio);

}  // namespace tarnwell::paint
