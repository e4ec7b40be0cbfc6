/*
 * Cuts a picture into tiles that the device can take, draws them one by one and hands each on, to
 * be copied to its place in the whole.
 */
#include "engine/raster/tiles.h"

#include <algorithm>

namespace engine {

std::vector<SnapshotTile> SplitImage(int width, int height, int tile_size) {
  std::vector<SnapshotTile> tiles;
  // With a step of 0 or less the loops below would not end.
  if (tile_size <= 0) return tiles;
  for (int64_t x = 0; x < width; x += tile_size) {
    for (int64_t y = 0; y < height; y += tile_size) {
      // Tiles at the right and bottom get what is left: a width of 100 in tiles of 40 gives 40, 40
      // and 20.
      tiles.push_back({static_cast<int32_t>(std::min<int64_t>(tile_size, width - x)),
                       static_cast<int32_t>(std::min<int64_t>(tile_size, height - y)),
                       static_cast<int32_t>(x), static_cast<int32_t>(y)});
    }
  }
  return tiles;
}

bool DrawTiles(
    SurfaceContext& device, const DisplayList& list, int width, int height,
    const std::function<void(const SnapshotTile& tile, std::shared_ptr<Bitmap> pixels)>& read) {
  for (const SnapshotTile& tile : SplitImage(width, height, device.largest_target())) {
    const IRect part{tile.x, tile.y, tile.x + tile.width, tile.y + tile.height};
    auto pixels = device.Draw(list, part, {0, 0, width, height});
    if (!pixels) return false;
    read(tile, std::move(pixels));
  }
  return true;
}

void CopyTile(const SnapshotTile& tile, const Bitmap& pixels, Bitmap& picture) {
  for (int y = 0; y < tile.height; ++y) {
    // Copies the whole row of `pixels`, so that has to be exactly as wide as the tile.
    std::ranges::copy(pixels.Row(y), picture.Row(tile.y + y).subspan(tile.x).begin());
  }
}

}  // namespace engine
