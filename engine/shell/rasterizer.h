#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "engine/layers/layer_tree.h"
#include "engine/shell/changed_pixels.h"
#include "engine/shell/surface.h"
#include "engine/ui/include/ui_data.h"
#include "engine/ui/snapshot_delegate.h"

namespace engine {

// Draws the frames of one window. Made on the platform thread, then used on the raster thread.
class Rasterizer final : public SnapshotDelegate {
 public:
  explicit Rasterizer(std::shared_ptr<SyncSwitch> gpu_disabled)
      : gpu_disabled_(std::move(gpu_disabled)) {}

  void Setup(std::unique_ptr<Surface> surface) { surface_ = std::move(surface); }
  // Any thread: nothing more is drawn, for somebody waits for Teardown.
  void Stop() { is_stopped_ = true; }
  // Lets go of the surface and of the last frame.
  void Teardown();

  // Draws and shows it, and notes when in its timing.
  void Draw(const LayerTree& tree, ::ui::FrameTiming& timing);
  void SetFrameRasterizedCallback(FrameRasterizedCallback callback) {
    frame_rasterized_ = std::move(callback);
    reported_pixels_.clear();
  }
  // Shows the last frame again.
  void PresentAgain();

  TextureRegistry& textures() { return textures_; }

  SurfaceContext& surface_context() override { return surface_context_; }
  SyncSwitch& gpu_disabled() override { return *gpu_disabled_; }
  int64_t GetApplicationId() const override { return application_id_; }
  void SetApplicationId(int64_t application_id) override { application_id_ = application_id; }

 private:
  // The parts of the frame that aren't as before; empty if it can't be had.
  std::vector<IRect> DrawChanges(const LayerTree& tree);
  void ReportPixels(const Bitmap& frame, const std::vector<IRect>& changed);

  std::atomic<bool> is_stopped_ = false;
  std::unique_ptr<Surface> surface_;
  SurfaceContext surface_context_;
  const std::shared_ptr<SyncSwitch> gpu_disabled_;
  TextureRegistry textures_;
  FrameRasterizedCallback frame_rasterized_;
  std::unique_ptr<const LayerTree> last_tree_;
  std::shared_ptr<Bitmap> last_frame_;
  std::vector<uint32_t> reported_pixels_;  // kept, for every frame needs as many
  std::atomic<int64_t> application_id_ = -1;
};

}  // namespace engine
