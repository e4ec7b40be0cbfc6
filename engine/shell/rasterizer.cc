#include "engine/shell/rasterizer.h"

#include <algorithm>

#include "engine/display_list/pixel.h"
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
  frame_rasterized_ = nullptr;
}

void Rasterizer::Draw(const LayerTree& tree, ::ui::FrameTiming& timing) {
  timing.raster_start = NowMicros();
  const Rect bounds{0, 0, static_cast<float>(tree.width()), static_cast<float>(tree.height())};
  if (const auto list = tree.Flatten(bounds, &textures_)) {
    if (auto frame = DrawToBitmap(*list, tree.width(), tree.height())) {
      last_frame_ = std::move(frame);
      PresentAgain();
    }
  }
  timing.raster_finish = NowMicros();
  if (last_frame_) ReportPixels(*last_frame_);
}

void Rasterizer::PresentAgain() {
  if (surface_ && last_frame_) surface_->Present(last_frame_);
}

void Rasterizer::ReportPixels(const Bitmap& frame) {
  if (!frame_rasterized_) return;
  reported_pixels_.resize(frame.byte_size() / sizeof(uint32_t));
  auto* target = reported_pixels_.data();
  for (int y = 0; y < frame.height(); ++y) {
    target = std::ranges::transform(frame.Row(y), target, SwapRedAndBlue).out;
  }
  frame_rasterized_(reinterpret_cast<const uint8_t*>(reported_pixels_.data()), frame.byte_size());
}

}  // namespace engine
