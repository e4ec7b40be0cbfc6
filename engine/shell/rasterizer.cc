#include "engine/shell/rasterizer.h"

#include <algorithm>
#include <span>

#include "engine/display_list/pixel.h"
#include "engine/layers/changed_parts.h"
#include "engine/raster/raster.h"
#include "tarnwell/base/logging.h"
#include "tarnwell/base/time_point.h"

namespace engine {
namespace {

int64_t NowMicros() { return tarnwell::base::TimePoint::Now().nanoseconds() / 1000; }

// Looks at all of them: without a way out of the loop, compilers can compare several at once.
bool IsReported(std::span<const uint32_t> row, std::span<const uint32_t> reported) {
  uint32_t difference = 0;
  for (size_t i = 0; i < row.size(); ++i) difference |= SwapRedAndBlue(row[i]) ^ reported[i];
  return difference == 0;
}

}  // namespace

void Rasterizer::Teardown() {
  if (surface_ && !surface_->MakeCurrent()) {
    TARNWELL_LOG(kError) << "eglMakeCurrent false, But MUST detach!";
  }
  surface_ = nullptr;
  frame_.reset();
  last_frame_ = nullptr;
  last_tree_ = nullptr;
  frame_rasterized_ = nullptr;
}

bool Rasterizer::Draw(const LayerTree& tree, ::ui::FrameTiming& timing,
                      const std::function<bool()>& is_over) {
  if (surface_context_.is_abandoned()) return true;
  if (!frame_) {
    timing.raster_start = NowMicros();
    BeginFrame(tree);
  }
  if (frame_->tree != &tree) return false;  // The one before it isn't there yet.
  if (!DrawChanges(*frame_, is_over)) {
    constexpr int64_t kLong = 5'000'000;
    if (NowMicros() - timing.raster_start > kLong &&
        !std::exchange(has_told_of_slow_frame_, true)) {
      TARNWELL_LOG(kWarning) << "A page takes more than 5 seconds to draw.";
    }
    return false;
  }
  const std::vector<IRect> changed = std::move(frame_->changed);
  frame_.reset();
  if (!changed.empty()) PresentAgain();
  timing.raster_finish = NowMicros();
  if (last_frame_) ReportPixels(*last_frame_, changed);
  return true;
}

// Only what has changed is drawn, over the last frame, even where that is everything: fresh memory
// costs more than drawing.
void Rasterizer::BeginFrame(const LayerTree& tree) {
  frame_.emplace(&tree);
  if (!tree.root()) return;
  // Somebody may still look at the last frame.
  if (last_frame_ && last_frame_.use_count() == 1 && last_frame_->width() == tree.width() &&
      last_frame_->height() == tree.height()) {
    frame_->changed = ChangedParts(*last_tree_, tree);
  } else if (auto pixels = Bitmap::Allocate(tree.width(), tree.height())) {
    last_frame_ = std::move(pixels);
    frame_->changed = {{0, 0, tree.width(), tree.height()}};
  } else {
    return;
  }
  last_tree_ = std::make_unique<const LayerTree>(tree);
}

bool Rasterizer::DrawChanges(Frame& frame, const std::function<bool()>& is_over) {
  const auto stops = [&] { return surface_context_.is_abandoned() || is_over(); };
  for (; frame.next < frame.changed.size(); ++frame.next, frame.drawing = nullptr) {
    if (!frame.drawing) {
      const PixelView pixels = PixelView::Of(*last_frame_);
      const IRect& part = frame.changed[frame.next];
      for (int y = part.top; y < part.bottom; ++y) {
        std::fill_n(pixels.Row(y) + part.left, part.Width(), 0);
      }
      frame.list = frame.tree->Flatten(part.ToRect(), &textures_);
      frame.drawing =
          std::make_unique<DrawingInTurns>(pixels.Part(part), pixels.bounds, *frame.list);
    }
    if (!frame.drawing->Continue(stops)) return false;
  }
  return true;
}

void Rasterizer::PresentAgain() {
  if (surface_ && last_frame_ && !frame_) surface_->Present(last_frame_);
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
      has_changed = has_changed || !IsReported(row, reported);
      if (has_changed) std::ranges::transform(row, reported.begin(), SwapRedAndBlue);
    }
  }
  // What moves behind a box is drawn, but changes nothing.
  if (!has_changed) return;
  frame_rasterized_(reinterpret_cast<const uint8_t*>(reported_pixels_.data()), frame.byte_size(),
                    told);
}

}  // namespace engine
