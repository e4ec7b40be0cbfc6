#pragma once

#include <functional>

#include "engine/display_list/dl_paint.h"
#include "engine/display_list/path.h"
#include "engine/raster/fonts.h"
#include "engine/raster/pixel_view.h"

namespace engine {

// Something to be filled, in the coordinates of the picture.
struct Shape {
  Rect bounds;
  // Draws it with the source and operator that are set.
  std::function<void(cairo_t*)> draw;
};

// `to_picture` has no perspective. Nothing is drawn of a path that isn't finite. The arguments have
// to outlive the shape.
Shape ShapeOf(const Path& path, const PlaneMatrix& to_picture, const DlPaint& paint);
// Glyphs that can't be read are left out.
Shape ShapeOf(const GlyphRun& run, Point origin, ScaledFont& font, const PlaneMatrix& to_picture,
              const DlPaint& paint);

// Makes the path the current one of `cairo`, whose own matrix has to be the identity.
void AppendPath(cairo_t* cairo, const Path& path, const PlaneMatrix& to_picture);

}  // namespace engine
