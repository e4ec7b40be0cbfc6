// One program for each format: READ_IMAGE names the reader.
#include <zlib.h>

#include <algorithm>
#include <string_view>
#include <vector>

#include "engine/codec/formats.h"

namespace {

// Each part of a PNG ends with a checksum, by which nearly every change would be refused at the
// door.
void RepairPngChecksums(std::vector<uint8_t>& bytes) {
  constexpr std::string_view kSignature = "\x89PNG\r\n\x1a\n";
  if (!std::equal(kSignature.begin(), kSignature.end(), bytes.begin(),
                  bytes.begin() + std::min(bytes.size(), kSignature.size()),
                  [](char a, uint8_t b) { return static_cast<uint8_t>(a) == b; })) {
    return;
  }
  // Length, type, content, checksum.
  for (size_t at = kSignature.size(); at + 12 <= bytes.size();) {
    const uint8_t* part = &bytes[at];
    const size_t length = size_t{part[0]} << 24 | part[1] << 16 | part[2] << 8 | part[3];
    if (length > bytes.size() - at - 12) return;
    const auto sum = static_cast<uint32_t>(crc32(0, part + 4, static_cast<uInt>(length + 4)));
    for (int i = 0; i < 4; ++i) {
      bytes[at + 8 + length + i] = static_cast<uint8_t>(sum >> (24 - 8 * i));
    }
    at += 12 + length;
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  std::vector<uint8_t> bytes(data, data + size);
  RepairPngChecksums(bytes);
  const auto generator = engine::READ_IMAGE({nullptr, bytes});
  // Large pictures take their time even when nothing is wrong.
  if (!generator || int64_t{generator->width()} * generator->height() > 1 << 16) return 0;
  std::string error;
  const auto canvas = engine::Bitmap::Allocate(generator->width(), generator->height());
  const int frame_count = std::min<int>(generator->frames().size(), 10);
  for (int i = 0; i < frame_count; ++i) generator->DrawFrame(i, *canvas, error);
  generator->Decode(20, 10, error);
  return 0;
}
