#include <png.h>

#include "engine/codec/formats.h"
#include "engine/display_list/pixel.h"

namespace engine {
namespace {

// libpng's reader for a whole picture in memory.
class PngReader {
 public:
  explicit PngReader(std::span<const uint8_t> bytes) {
    image_.version = PNG_IMAGE_VERSION;
    png_image_begin_read_from_memory(&image_, bytes.data(), bytes.size());
  }
  ~PngReader() { png_image_free(&image_); }
  PngReader(const PngReader&) = delete;

  bool failed() const { return PNG_IMAGE_FAILED(image_); }
  const char* message() const { return image_.message; }
  int width() const { return int(image_.width); }
  int height() const { return int(image_.height); }

  bool ReadInto(Bitmap& bitmap) {
    image_.format = PNG_FORMAT_BGRA;
    image_.flags |= PNG_IMAGE_FLAG_16BIT_sRGB;  // as browsers take a deep picture without a profile
    return png_image_finish_read(&image_, nullptr, bitmap.Row(0).data(), int(bitmap.row_bytes()),
                                 nullptr);
  }

 private:
  png_image image_{};
};

class PngGenerator : public ImageGenerator {
 public:
  PngGenerator(EncodedImage image, int width, int height)
      : ImageGenerator(width, height), image_(std::move(image)) {}

  bool DrawFrame(int, Bitmap& canvas, std::string& error) const override {
    PngReader reader(image_.bytes);
    if (reader.failed() || !reader.ReadInto(canvas)) {
      error = reader.message();
      return false;
    }
    for (int y = 0; y < height(); ++y) {
      for (uint32_t& pixel : canvas.Row(y)) pixel = Premultiply(pixel);
    }
    return true;
  }

 private:
  const EncodedImage image_;
};

}  // namespace

std::unique_ptr<ImageGenerator> ReadPng(EncodedImage image) {
  const PngReader reader(image.bytes);
  if (reader.failed()) return nullptr;
  return std::make_unique<PngGenerator>(std::move(image), reader.width(), reader.height());
}

}  // namespace engine
