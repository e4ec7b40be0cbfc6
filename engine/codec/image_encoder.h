#pragma once

#include <cstdint>
#include <vector>

#include "engine/display_list/bitmap.h"

namespace engine {

// The forms in which pixels leave the engine; the numbers arrive from outside. Raw ones have red
// first and no gaps between rows.
enum class ImageByteFormat {
  kRawRgba = 0,          // colours multiplied by alpha
  kRawStraightRgba = 1,  // not multiplied
  kRawUnmodified = 2,    // as kRawRgba, for every bitmap here is of that kind
  kRawExtendedRgba = 3,  // not multiplied, four floats a pixel
  kPng = 4,
};

// Empty when there isn't so much memory, or for a number that is no format.
std::vector<uint8_t> EncodeImage(const Bitmap& bitmap, ImageByteFormat format);

}  // namespace engine
