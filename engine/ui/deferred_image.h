#pragma once

#include <functional>
#include <memory>

#include "engine/display_list/display_list.h"
#include "engine/raster/raster.h"
#include "engine/ui/snapshot_delegate.h"
#include "engine/ui/ui_dart_state.h"

namespace engine {

// A picture of an application that draws itself when its pixels are needed for the first time. It
// has none when the application has ended by then, or memory is short. Raster thread.
class DeferredImage final : public DlImage {
 public:
  DeferredImage(std::shared_ptr<const DisplayList> list, int width, int height,
                std::weak_ptr<SnapshotDelegate> delegate)
      : width_(width), height_(height), delegate_(std::move(delegate)), list_(std::move(list)) {}

  int width() const override { return width_; }
  int height() const override { return height_; }
  std::shared_ptr<const Bitmap> Pixels() const override { return Prepare({}) ? pixels_ : nullptr; }
  bool Prepare(const std::function<bool()>& is_over) const override;

 private:
  bool Begin() const;

  const int width_;
  const int height_;
  const std::weak_ptr<SnapshotDelegate> delegate_;
  mutable std::shared_ptr<const DisplayList> list_;  // Null when nothing is left to do.
  mutable std::shared_ptr<Bitmap> pixels_;
  mutable std::unique_ptr<DrawingInTurns> drawing_;
};

// Draws a picture in turns with the frames of windows. `done` gets it on the raster thread, or
// null.
void DrawSnapshot(UIDartState& state, int64_t application_id,
                  std::shared_ptr<const DisplayList> list, int width, int height,
                  std::function<void(std::shared_ptr<const Bitmap>)> done);

}  // namespace engine
