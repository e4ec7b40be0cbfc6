/*
 * Turns a bitmap of premultiplied pixels into bytes for use outside the engine. Convert makes the
 * raw forms by running one conversion over all pixels; PNG takes the same path to get straight
 * alpha and then goes through libpng. Failure shows only as an empty result.
 */
#include "engine/codec/image_encoder.h"

#include <png.h>

#include <cstring>
#include <new>

#include "engine/display_list/pixel.h"

namespace engine {
namespace {

// Writes what `convert` makes of each pixel, one behind the other.
template <class Conversion>
std::vector<uint8_t> Convert(const Bitmap& bitmap, const Conversion& convert) {
  // 4 bytes for a converted integer, 16 for a FloatPixel; convert isn't called here.
  constexpr size_t kSize = sizeof(convert(0u));
  std::vector<uint8_t> bytes(bitmap.byte_size() / 4 * kSize);
  uint8_t* next = bytes.data();
  for (int y = 0; y < bitmap.height(); ++y) {
    for (const uint32_t pixel : bitmap.Row(y)) {
      const auto converted = convert(pixel);
      std::memcpy(next, &converted, kSize);
      next += kSize;
    }
  }
  return bytes;
}

struct FloatPixel {
  float red, green, blue, alpha;
};

FloatPixel ToFloats(uint32_t pixel) {
  const float alpha = float(pixel >> 24);
  // Divides out alpha and the range of 255 at once: red 64 at alpha 128 gives 0.5. Alpha 0 would
  // divide by zero, so its colours become 0.
  const float scale = alpha > 0 ? 1 / alpha : 0;
  return {float(pixel >> 16 & 255) * scale, float(pixel >> 8 & 255) * scale,
          float(pixel & 255) * scale, alpha / 255};
}

std::vector<uint8_t> EncodePng(const Bitmap& bitmap) {
  const std::vector<uint8_t> pixels = Convert(bitmap, Unpremultiply);
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  image.width = png_uint_32(bitmap.width());
  image.height = png_uint_32(bitmap.height());
  image.format = PNG_FORMAT_BGRA;
  // An upper bound for the allocation; writing then sets size to the bytes really used.
  png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(image);
  std::vector<uint8_t> png(size);
  if (!png_image_write_to_memory(&image, png.data(), &size, 0, pixels.data(), 0, nullptr))
    return {};
  png.resize(size);
  png.shrink_to_fit();
  return png;
}

}  // namespace

// The try covers the whole body, so running out of memory in any of the vectors ends in the same
// empty result as an unknown format.
std::vector<uint8_t> EncodeImage(const Bitmap& bitmap, ImageByteFormat format) try {
  switch (format) {
    case ImageByteFormat::kRawRgba:
    case ImageByteFormat::kRawUnmodified:
      return Convert(bitmap, SwapRedAndBlue);
    case ImageByteFormat::kRawStraightRgba:
      return Convert(bitmap, [](uint32_t pixel) { return SwapRedAndBlue(Unpremultiply(pixel)); });
    case ImageByteFormat::kRawExtendedRgba:
      return Convert(bitmap, ToFloats);
    case ImageByteFormat::kPng:
      return EncodePng(bitmap);
  }
  return {};
} catch (const std::bad_alloc&) {
  return {};
}

}  // namespace engine
