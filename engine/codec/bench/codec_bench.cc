/*
 * Times the decoding of a 4000 by 3000 JPEG at three widths and the encoding of a 750 by 1334
 * bitmap as PNG. Both inputs are computed from Pixel, so no image file is needed and each run
 * works on the same pixels. The JPEG is made once and shared by the decoding runs.
 */
#include <benchmark/benchmark.h>

#include <cstdio>
// This needs the one above.
#include <jpeglib.h>

#include <cstdlib>

#include "engine/codec/image_encoder.h"
#include "engine/codec/image_generator.h"

namespace engine {
namespace {

constexpr int kWidth = 4000;
constexpr int kHeight = 3000;

// Smooth with some grain, like a photo.
uint32_t Pixel(int x, int y) {
  // The top four bits give a grain of 0 to 15 that depends only on x and y.
  const uint32_t grain = (x * 2654435761u ^ y * 40503u) >> 28;
  return 0xff000000 | (x / 16 + grain) << 16 | (y / 12 + grain) << 8 | ((x + y) / 32 + grain);
}

std::shared_ptr<std::vector<uint8_t>> MakePhoto() {
  jpeg_compress_struct jpeg;
  jpeg_error_mgr errors;
  jpeg.err = jpeg_std_error(&errors);
  jpeg_create_compress(&jpeg);
  // libjpeg allocates this buffer with malloc and may replace it as it grows, so pointer and size
  // are final only after jpeg_finish_compress, and freeing it is left to us.
  unsigned char* bytes = nullptr;
  unsigned long size = 0;
  jpeg_mem_dest(&jpeg, &bytes, &size);
  jpeg.image_width = kWidth;
  jpeg.image_height = kHeight;
  jpeg.input_components = 4;
  jpeg.in_color_space = JCS_EXT_BGRX;
  jpeg_set_defaults(&jpeg);
  jpeg_set_quality(&jpeg, 85, true);
  jpeg_start_compress(&jpeg, true);
  std::vector<uint32_t> row(kWidth);
  for (int y = 0; y < kHeight; ++y) {
    for (int x = 0; x < kWidth; ++x) row[x] = Pixel(x, y);
    auto* line = reinterpret_cast<JSAMPROW>(row.data());
    jpeg_write_scanlines(&jpeg, &line, 1);
  }
  jpeg_finish_compress(&jpeg);
  jpeg_destroy_compress(&jpeg);
  const auto photo = std::make_shared<std::vector<uint8_t>>(bytes, bytes + size);
  std::free(bytes);
  return photo;
}

void DecodePhoto(benchmark::State& state) {
  static const auto photo = MakePhoto();
  std::string error;
  for (auto _ : state) {
    // Made anew in each round, so reading the header counts towards the time.
    const auto generator = ImageGenerator::Create(photo, *photo);
    benchmark::DoNotOptimize(
        generator->Decode(int(state.range(0)), int(state.range(0)) * 3 / 4, error));
  }
}
BENCHMARK(DecodePhoto)
    ->ArgName("width")
    ->Arg(kWidth)
    ->Arg(750)
    ->Arg(100)
    ->Unit(benchmark::kMillisecond);

void EncodePng(benchmark::State& state) {
  const auto bitmap = Bitmap::Allocate(750, 1334);
  for (int y = 0; y < bitmap->height(); ++y) {
    // Rounding down to multiples of 50 gives flat squares: x from 100 to 149 all take the colour
    // at 100.
    for (int x = 0; x < bitmap->width(); ++x) bitmap->Row(y)[x] = Pixel(x / 50 * 50, y / 50 * 50);
  }
  for (auto _ : state) {
    benchmark::DoNotOptimize(EncodeImage(*bitmap, ImageByteFormat::kPng));
  }
}
BENCHMARK(EncodePng)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace engine
