#pragma once

#include "engine/display_list/dl_paint.h"
#include "engine/raster/pixel_view.h"

namespace engine {

// Which of `count` places in a row stands for one beyond them; -1 for none.
int TileIndex(int index, int count, DlTileMode mode);

// Fills the target with the source as seen through a mapping from the target's coordinates to the
// source's. This is for what cairo can't do: perspective, and edges that differ by direction.
struct Resampling {
  PlaneMatrix to_source;
  DlTileMode horizontal = DlTileMode::kDecal;
  DlTileMode vertical = DlTileMode::kDecal;
  bool smooth = true;
};
void Resample(const PixelView& source, const Resampling& how, const PixelView& target);

}  // namespace engine
