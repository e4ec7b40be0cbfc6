/*
 * Wraps unencoded pixels as an image whose byte count is checked once on creation, so that drawing
 * can copy row after row and report no errors.
 */
#include <cstring>

#include "engine/codec/formats.h"
#include "engine/display_list/pixel.h"

namespace engine {
namespace {

class RawGenerator : public ImageGenerator {
 public:
  RawGenerator(EncodedImage image, int width, int height)
      : ImageGenerator(width, height), image_(std::move(image)) {}

  bool DrawFrame(int, Bitmap& canvas, std::string&) const override {
    for (int y = 0; y < height(); ++y) {
      const auto row = canvas.Row(y);
      // The canvas must be as wide as the image, since its row length is also the step through the
      // packed bytes.
      std::memcpy(row.data(), image_.bytes.data() + y * canvas.row_bytes(), canvas.row_bytes());
      for (uint32_t& pixel : row) pixel = SwapRedAndBlue(pixel);
    }
    return true;
  }

 private:
  const EncodedImage image_;
};

}  // namespace

std::unique_ptr<ImageGenerator> ImageGenerator::FromRawRgba(std::shared_ptr<const void> owner,
                                                            std::span<const uint8_t> bytes,
                                                            int width, int height) {
  // The signs are checked first, as -1 by -2 would wrap around to a product of 2. Without the
  // remainder, nine bytes would pass for two pixels.
  const bool fits = width > 0 && height > 0 && bytes.size() % 4 == 0 &&
                    bytes.size() / 4 == uint64_t(width) * uint64_t(height);
  if (!fits) return nullptr;
  return std::make_unique<RawGenerator>(EncodedImage{std::move(owner), bytes}, width, height);
}

}  // namespace engine
