#pragma once

#include <cstdint>
#include <memory>

#include "engine/display_list/bitmap.h"
#include "engine/display_list/display_list.h"
#include "engine/raster/raster.h"
#include "engine/ui/sync_switch.h"

namespace engine {

// Draws pictures that aren't shown, for one application. Used and locked on the raster thread.
class SnapshotDelegate {
 public:
  virtual ~SnapshotDelegate() = default;

  // On the device unless that must be left alone. Null when the device is lost or memory short.
  std::shared_ptr<Bitmap> DrawSnapshot(const DisplayList& list, int width, int height);

  virtual SurfaceContext& surface_context() = 0;
  virtual SyncSwitch& gpu_disabled() = 0;

  virtual int64_t GetApplicationId() const = 0;
  virtual void SetApplicationId(int64_t application_id) = 0;
};

}  // namespace engine
