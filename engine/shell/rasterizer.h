#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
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
  // Any thread: nothing more is drawn. Comes before Teardown, for which somebody waits.
  void Stop() { surface_context_.Abandon(); }
  // Lets go of the surface and of the last frame.
  void Teardown();

  // Draws and shows it, and notes when in its timing. For DrawInTurns.
  bool Draw(const LayerTree& tree, ::ui::FrameTiming& timing, const std::function<bool()>& is_over);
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
  // One that is being drawn into `last_frame_`.
  struct Frame {
    explicit Frame(const LayerTree* tree) : tree(tree) {}

    const LayerTree* const tree;
    std::vector<IRect> changed;  // The parts that aren't as before; empty if it can't be had.
    size_t next = 0;             // Of these parts.
    std::shared_ptr<const DisplayList> list;
    std::unique_ptr<DrawingInTurns> drawing;  // Null before the next part has begun.
  };
  void BeginFrame(const LayerTree& tree);
  // False when its turn has ended before all is drawn.
  bool DrawChanges(Frame& frame, const std::function<bool()>& is_over);
  void ReportPixels(const Bitmap& frame, const std::vector<IRect>& changed);

  std::unique_ptr<Surface> surface_;
  SurfaceContext surface_context_;
  const std::shared_ptr<SyncSwitch> gpu_disabled_;
  TextureRegistry textures_;
  FrameRasterizedCallback frame_rasterized_;
  std::unique_ptr<const LayerTree> last_tree_;
  std::shared_ptr<Bitmap> last_frame_;
  std::optional<Frame> frame_;
  bool has_told_of_slow_frame_ = false;
  std::vector<uint32_t> reported_pixels_;  // kept, for every frame needs as many
  std::atomic<int64_t> application_id_ = -1;
};

}  // namespace engine
