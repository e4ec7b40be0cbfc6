#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "engine/codec/image_encoder.h"
#include "engine/ui/ui_dart_state.h"

namespace engine {

// Gets the bytes of a picture on the UI thread, at most once.
using SnapshotCallback = std::function<void(std::vector<uint8_t>)>;

// A display list as bytes, drawn for one application. UI thread.
//
// The callback gets no bytes when there is no such application, the device is lost or memory short.
// It isn't called for a picture without a size and for formats other than raw RGBA and PNG.
struct TarnwellSnapshotSkia {
  static void RasterizeToImage(UIDartState& state, std::shared_ptr<const DisplayList> list,
                               int64_t application_id, uint32_t width, uint32_t height,
                               ImageByteFormat format, SnapshotCallback done);
};

// What both contracts refuse, with a line in the log.
bool CanBeSnapshot(uint32_t width, uint32_t height, ImageByteFormat format);
// Encodes on the IO thread. A null picture has no bytes.
void DeliverSnapshot(const TaskRunners& runners, std::shared_ptr<const Bitmap> picture,
                     ImageByteFormat format, SnapshotCallback done);

}  // namespace engine
