/*
 * Draws a display list into a new bitmap, or gives null when that fails. The switch picks the way:
 * tiles on the graphics surface, copied one by one into the bitmap, or DrawToBitmap when the
 * device must be left alone. The switch stays locked until the chosen handler has finished, so it
 * can't change halfway.
 */
#include "engine/ui/snapshot_delegate.h"

#include "engine/raster/tiles.h"
#include "tarnwell/base/logging.h"

namespace engine {

std::shared_ptr<Bitmap> SnapshotDelegate::DrawSnapshot(const DisplayList& list, int width,
                                                       int height) {
  std::shared_ptr<Bitmap> picture;
  const auto draw_in_tiles = [&] {
    // All of it at first: without that the tiles would be drawn for nothing.
    picture = Bitmap::Allocate(width, height);
    if (!picture) {
      TARNWELL_LOG(kError) << "Bitmap tryAllocPixels failed.";
      return;
    }
    const bool is_whole =
        DrawTiles(surface_context(), list, width, height,
                  [&](const SnapshotTile& tile, const std::shared_ptr<Bitmap>& pixels) {
                    CopyTile(tile, *pixels, *picture);
                  });
    // When drawing stops early, some tiles may have been copied already, so the incomplete bitmap
    // is dropped and not returned.
    if (is_whole) return;
    TARNWELL_LOG(kError) << "DoMakeRasterSnapshot can not create GPU render target";
    picture = nullptr;
  };
  // Both handlers write to picture by reference. That works because Execute runs one of them
  // before it returns.
  gpu_disabled().Execute({.when_set = [&] { picture = DrawToBitmap(list, width, height); },
                          .when_clear = draw_in_tiles});
  return picture;
}

}  // namespace engine
