/*
 * Draws a display list into a bitmap piece by piece, so that a long picture can pause and go on
 * later. DrawSnapshot calls Prepare in turns until it returns true, then hands over the pixels,
 * which are null if the application has ended or the allocation failed.
 */
#include "engine/ui/deferred_image.h"

#include "tarnwell/base/logging.h"

namespace engine {

bool DeferredImage::Prepare(const std::function<bool()>& is_over) const {
  if (!list_) return true;
  const auto delegate = delegate_.lock();
  const SurfaceContext* const device = delegate ? &delegate->surface_context() : nullptr;
  const auto has_ended = [device] { return !device || device->is_abandoned(); };
  if (!has_ended() && (drawing_ || Begin())) {
    const auto stops = [&] { return has_ended() || (is_over && is_over()); };
    // Stopped by is_over alone: drawing_ and list_ stay, and the next call goes on from there.
    if (!drawing_->Continue(stops) && !has_ended()) return false;
  }
  // Even a finished drawing is dropped once the surface context is gone or abandoned.
  if (has_ended()) pixels_ = nullptr;
  drawing_ = nullptr;
  list_ = nullptr;
  return true;
}

bool DeferredImage::Begin() const {
  pixels_ = Bitmap::Allocate(width_, height_);
  if (!pixels_) {
    TARNWELL_LOG(kError) << "Bitmap tryAllocPixels failed.";
    return false;
  }
  drawing_ = std::make_unique<DrawingInTurns>(PixelView::Of(*pixels_), IRect{0, 0, width_, height_},
                                              *list_);
  return true;
}

void DrawSnapshot(UIDartState& state, int64_t application_id,
                  std::shared_ptr<const DisplayList> list, int width, int height,
                  std::function<void(std::shared_ptr<const Bitmap>)> done) {
  const auto delegate = state.snapshot_delegate(application_id);
  DrawInTurns(state.task_runners().raster,
              [delegate, done = std::move(done),
               image = std::make_shared<const DeferredImage>(std::move(list), width, height,
                                                             delegate)](const auto& is_over) {
                const auto alive = delegate.lock();
                // Without a delegate no turn is asked for; Prepare then ends at once and `done`
                // still gets its null.
                if ((alive && !alive->TakeTurn(image)) || !image->Prepare(is_over)) return false;
                done(image->Pixels());
                return true;
              });
}

}  // namespace engine
