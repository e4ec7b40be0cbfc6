#pragma once

#include <vector>

#include "engine/display_list/dl_paint.h"
#include "engine/raster/pixel_view.h"

namespace engine {

// What a shape is filled with, in the picture's coordinates.
struct Source {
  CairoPattern pattern;                               // null: nothing is drawn
  std::vector<std::shared_ptr<const Bitmap>> pixels;  // what the pattern draws from
};

// A part of an image and where it goes.
struct PlacedImage {
  const DlImage* image;
  Rect source;
  Rect destination;
  ImageQuality quality;
};

// The colour, shader and colour filter of a paint. `to_picture` maps the coordinates of the drawing
// to the picture's and has no perspective; outside `region` the source may be anything.
Source SourceOf(const DlPaint& paint, const PlaneMatrix& to_picture, const IRect& region);
// The same with an image in place of the paint's shader.
Source SourceOf(const DlPaint& paint, const PlacedImage& image, const PlaneMatrix& to_picture,
                const IRect& region);

}  // namespace engine
