/*
 * Checks a request, has the display list drawn, encodes the bitmap on the IO thread and hands the
 * bytes to the callback on the UI thread. A refused request ends at the check and its callback
 * stays silent. A drawing that failed travels on as a null picture and arrives as an empty vector,
 * so callers can tell the two apart.
 */
#include "engine_changes/flutter/lib/ui/tarnwell_ext/snapshot/tarnwell_snapshot_skia.h"

#include <utility>

#include "engine/ui/deferred_image.h"
#include "tarnwell/base/logging.h"

namespace engine {

bool CanBeSnapshot(uint32_t width, uint32_t height, ImageByteFormat format) {
  // Callers cast both sides to int afterwards: 2147483647 still fits, 2147483648 would come out
  // negative.
  if (width == 0 || height == 0 || width > INT32_MAX || height > INT32_MAX) {
    TARNWELL_LOG(kError) << "Image dimensions for scene were invalid.";
    return false;
  }
  if (format == ImageByteFormat::kRawRgba || format == ImageByteFormat::kPng) return true;
  TARNWELL_LOG(kError)
      << "kRawStraightRGBA / kRawUnmodified / kRawExtendedRGBA128 are not supported now";
  return false;
}

void DeliverSnapshot(const TaskRunners& runners, std::shared_ptr<const Bitmap> picture,
                     ImageByteFormat format, SnapshotCallback done) {
  runners.io->PostTask(
      [ui = runners.ui, picture = std::move(picture), format, done = std::move(done)] {
        auto bytes = picture ? EncodeImage(*picture, format) : std::vector<uint8_t>();
        ui->PostTask([done, bytes = std::move(bytes)] { done(bytes); });
      });
}

void TarnwellSnapshotSkia::RasterizeToImage(UIDartState& state,
                                            std::shared_ptr<const DisplayList> list,
                                            int64_t application_id, uint32_t width, uint32_t height,
                                            ImageByteFormat format, SnapshotCallback done) {
  if (!CanBeSnapshot(width, height, format)) return;
  // The callback holds its own copy of the runners and so doesn't need `state` while the drawing
  // is under way.
  DrawSnapshot(state, application_id, std::move(list), static_cast<int>(width),
               static_cast<int>(height),
               [runners = state.task_runners(), format,
                done = std::move(done)](std::shared_ptr<const Bitmap> picture) {
                 DeliverSnapshot(runners, std::move(picture), format, done);
               });
}

}  // namespace engine
