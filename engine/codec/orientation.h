#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "engine/display_list/bitmap.h"

namespace engine {

// How a camera was held, as it notes it in its pictures: which way to turn them for people.
struct Orientation {
  bool transposed = false;  // rows become columns
  bool mirrored = false;    // columns run from right to left in the stored picture
  bool flipped = false;     // rows run from bottom to top in it

  bool IsUpright() const { return !transposed && !mirrored && !flipped; }

  // From the Exif block of a JPEG; upright when it says nothing usable.
  static Orientation FromExif(std::span<const uint8_t> exif);
};

// Null when there is no memory for it.
std::shared_ptr<Bitmap> TurnUpright(const Bitmap& stored, Orientation orientation);

}  // namespace engine
