#include "engine/shell/rasterizer.h"

#include <algorithm>

#include "engine/display_list/pixel.h"
#include "engine/layers/changed_parts.h"
#include "engine/raster/raster.h"
#include "tarnwell/base/logging.h"
#include "tarnwell/base/time_point.h"

namespace engine {
namespace {
int64_t NowMicros() { return tarnwell::base::TimePoint::Now().nanoseconds() / 1000; }
}  // namespace

void Rasterizer::Teardown() {
  if (surface_ && !surface_->MakeCurrent()) {
    TARNWELL_LOG(kError) << "eglMakeCurrent false, But MUST detach!";
  }
  surface_ = nullptr;
  last_frame_ = nullptr;
  last_tree_ = nullptr;
  frame_rasterized_ = nullptr;
}

void Rasterizer::Draw(const LayerTree& tree, ::ui::FrameTiming& timing) {
  timing.raster_start = NowMicros();
  const std::vector<IRect> changed = DrawChanges(tree);
  if (!changed.empty()) PresentAgain();
  timing.raster_finish = NowMicros();
  if (last_frame_) ReportPixels(*last_frame_, changed);
}

// Only what has changed is drawn, over the last frame, even where that is everything: fresh memory
// costs more than drawing.
std::vector<IRect> Rasterizer::DrawChanges(const LayerTree& tree) {
  if (!tree.root() || is_stopped_) return {};
  // Other windows wait for this one's frame.
  constexpr int64_t kPatience = 5'000'000;
  const auto is_over = [this, end = NowMicros() + kPatience] {
    return is_stopped_ || NowMicros() > end;
  };
  const IRect all{0, 0, tree.width(), tree.height()};
  std::vector<IRect> parts{all};
  // Somebody may still look at the last frame.
  const bool draws_over = last_frame_ && last_frame_.use_count() == 1 &&
                          last_frame_->width() == all.right && last_frame_->height() == all.bottom;
  if (!draws_over) {
    auto frame =
        DrawToBitmap(*tree.Flatten(all.ToRect(), &textures_), all.right, all.bottom, is_over);
    if (!frame) return {};
    last_frame_ = std::move(frame);
  } else {
    parts = ChangedParts(*last_tree_, tree);
    const PixelView pixels = PixelView::Of(*last_frame_);
    for (const IRect& part : parts) {
      for (int y = part.top; y < part.bottom; ++y) {
        std::fill_n(pixels.Row(y) + part.left, part.Width(), 0);
      }
      DrawInto(pixels.Part(part), all, *tree.Flatten(part.ToRect(), &textures_), is_over);
    }
  }
  if (is_over()) TARNWELL_LOG(kError) << "A frame takes too long to draw, its rest is left out.";
  last_tree_ = std::make_unique<const LayerTree>(tree);
  return parts;
}

void Rasterizer::PresentAgain() {
  if (surface_ && last_frame_) surface_->Present(last_frame_);
}

void Rasterizer::ReportPixels(const Bitmap& frame, const std::vector<IRect>& changed) {
  if (!frame_rasterized_) return;
  ChangedPixels told{frame.width(), changed};
  const size_t size = frame.byte_size() / sizeof(uint32_t);
  bool has_changed = reported_pixels_.size() != size;
  if (has_changed) {
    reported_pixels_.resize(size);
    told.parts = {{0, 0, frame.width(), frame.height()}};
  }
  for (const IRect& part : told.parts) {
    for (int y = part.top; y < part.bottom; ++y) {
      const auto row = frame.Row(y).subspan(part.left, part.Width());
      const std::span reported(&reported_pixels_[size_t(y) * frame.width() + part.left],
                               row.size());
      has_changed = has_changed || !std::ranges::equal(row, reported, {}, SwapRedAndBlue);
      if (has_changed) std::ranges::transform(row, reported.begin(), SwapRedAndBlue);
    }
  }
  // What moves behind a box is drawn, but changes nothing.
  if (!has_changed) return;
  frame_rasterized_(reinterpret_cast<const uint8_t*>(reported_pixels_.data()), frame.byte_size(),
                    told);
}

}  // namespace engine
