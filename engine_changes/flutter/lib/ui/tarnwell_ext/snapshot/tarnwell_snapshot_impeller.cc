/*
 * Draws a display list tile by tile on the raster thread, while the IO thread copies the tiles
 * into one bitmap, encodes it and sends the bytes on to the UI thread. Nothing waits for the
 * copies: they are posted to the IO runner before the encoding, and that order alone makes the
 * bitmap whole when it is read.
 */
#include "engine_changes/flutter/lib/ui/tarnwell_ext/snapshot/tarnwell_snapshot_impeller.h"

#include <utility>

#include "engine/raster/tiles.h"
#include "tarnwell/base/logging.h"

namespace engine {
namespace {

// The whole picture once the IO thread has done what it was given; null when a tile was lost.
std::shared_ptr<Bitmap> DoMakeRasterSnapshot(SurfaceContext& device, const DisplayList& list,
                                             int width, int height,
                                             const base::RefPtr<base::TaskRunner>& io) {
  auto picture = Bitmap::Allocate(width, height);
  if (!picture) {
    TARNWELL_LOG(kError) << "Bitmap tryAllocPixels failed.";
    return nullptr;
  }
  const auto read = [&](const SnapshotTile& tile, std::shared_ptr<Bitmap> pixels) {
    // Each copy shares the picture, so one still queued after a later tile was lost has memory to
    // write to.
    io->PostTask(
        [picture, tile, pixels = std::move(pixels)] { CopyTile(tile, *pixels, *picture); });
  };
  return DrawTiles(device, list, width, height, read) ? picture : nullptr;
}

}  // namespace

void TarnwellSnapshotImpeller::RasterizeToImage(UIDartState& state,
                                                std::shared_ptr<const DisplayList> list,
                                                int64_t application_id, uint32_t width,
                                                uint32_t height, ImageByteFormat format,
                                                SnapshotCallback done) {
  if (!CanBeSnapshot(width, height, format)) return;
  const TaskRunners& runners = state.task_runners();
  runners.raster->PostTask([runners, delegate = state.snapshot_delegate(application_id),
                            list = std::move(list), width, height, format, done = std::move(done)] {
    const auto alive = delegate.lock();
    if (!alive) return;
    // Only the clear case has a branch. While the device is forbidden nothing runs, and `done` is
    // dropped uncalled.
    alive->gpu_disabled().Execute({.when_clear = [&] {
      const auto picture =
          DoMakeRasterSnapshot(alive->surface_context(), *list, static_cast<int>(width),
                               static_cast<int>(height), runners.io);
      if (picture) DeliverSnapshot(runners, picture, format, done);
    }});
  });
}

}  // namespace engine
