#pragma once

#include "engine_changes/flutter/lib/ui/tarnwell_ext/snapshot/tarnwell_snapshot_skia.h"

namespace engine {

// The same on a device whose pixels are read one tile after the other, on the IO thread.
//
// Where there is no such application, no device may be used or it is lost, or memory is short, the
// callback isn't called.
struct TarnwellSnapshotImpeller {
  static void RasterizeToImage(UIDartState& state, std::shared_ptr<const DisplayList> list,
                               int64_t application_id, uint32_t width, uint32_t height,
                               ImageByteFormat format, SnapshotCallback done);
};

}  // namespace engine
