// One program for each format: READ_IMAGE names the reader.
#include <algorithm>

#include "engine/codec/formats.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const auto generator = engine::READ_IMAGE({nullptr, {data, size}});
  // Large pictures take their time even when nothing is wrong.
  if (!generator || int64_t{generator->width()} * generator->height() > 1 << 16) return 0;
  std::string error;
  const auto canvas = engine::Bitmap::Allocate(generator->width(), generator->height());
  const int frame_count = std::min<int>(generator->frames().size(), 10);
  for (int i = 0; i < frame_count; ++i) generator->DrawFrame(i, *canvas, error);
  generator->Decode(20, 10, error);
  return 0;
}
