#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "engine/raster/raster.h"

namespace engine {

struct SnapshotTile {
  int32_t width;
  int32_t height;
  int32_t x;  // of its corner in the whole picture
  int32_t y;
  bool operator==(const SnapshotTile&) const = default;
};

// Columns from the left, each downwards.
std::vector<SnapshotTile> SplitImage(int width, int height, int tile_size);

// Draws a picture that may be larger than the device takes. Each tile is drawn with the bounds of
// the whole picture, so that blurs have no seams. False when a tile was lost: `read` gets those
// before it, in their order.
bool DrawTiles(
    SurfaceContext& device, const DisplayList& list, int width, int height,
    const std::function<void(const SnapshotTile& tile, std::shared_ptr<Bitmap> pixels)>& read);

void CopyTile(const SnapshotTile& tile, const Bitmap& pixels, Bitmap& picture);

}  // namespace engine
