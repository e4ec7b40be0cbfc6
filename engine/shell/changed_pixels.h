#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

#include "engine/display_list/irect.h"

namespace engine {

// The parts of a frame that aren't as they were in the one that was told before.
struct ChangedPixels {
  int width = 0;  // of the whole frame
  std::vector<IRect> parts;
};

// Red, green, blue and alpha of each pixel, valid during the call. Raster thread.
using FrameRasterizedCallback =
    std::function<void(const uint8_t* pixels, size_t size, const ChangedPixels& changed)>;

}  // namespace engine
