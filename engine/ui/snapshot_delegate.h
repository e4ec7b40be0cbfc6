#pragma once

#include <cstdint>
#include <memory>

#include "engine/raster/raster.h"
#include "engine/ui/sync_switch.h"

namespace engine {

// What pictures that aren't shown are drawn with, for one application. Used and locked on the
// raster thread.
class SnapshotDelegate {
 public:
  virtual ~SnapshotDelegate() = default;

  // True: this one may be drawn from now on. They come one after the other, as they were asked for:
  // what is half drawn takes much memory.
  bool TakeTurn(const std::shared_ptr<const DlImage>& snapshot) {
    if (current_.expired()) current_ = snapshot;
    return current_.lock() == snapshot;
  }

  virtual SurfaceContext& surface_context() = 0;
  virtual SyncSwitch& gpu_disabled() = 0;

  virtual int64_t GetApplicationId() const = 0;
  virtual void SetApplicationId(int64_t application_id) = 0;

 private:
  std::weak_ptr<const DlImage> current_;
};

}  // namespace engine
