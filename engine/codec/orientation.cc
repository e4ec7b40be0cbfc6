/*
 * Reads from a picture's Exif block how it has to be turned, and makes a turned copy of its
 * pixels. The block is a mark followed by a small TIFF file, whose first directory is searched for
 * the orientation entry. Reads beyond the end yield 0, so a block that is cut short ends up as
 * upright instead of failing.
 */
#include "engine/codec/orientation.h"

#include <algorithm>
#include <string_view>

namespace engine {
namespace {

// The length is given because the two zeros belong to the mark, and a bare literal would stop at
// the first.
constexpr std::string_view kExifMark{"Exif\0\0", 6};
constexpr uint32_t kOrientationTag = 0x0112;
constexpr size_t kEntrySize = 12;

// The numbers of a TIFF file, which says itself which byte comes first. 0 beyond the end.
class TiffNumbers {
 public:
  explicit TiffNumbers(std::span<const uint8_t> bytes)
      : bytes_(bytes), big_endian_(!bytes.empty() && bytes[0] == 'M') {}

  uint32_t Get(size_t offset, int size) const {
    // The offset is compared first, as the subtraction would wrap around for one beyond the end.
    if (offset > bytes_.size() || bytes_.size() - offset < size_t(size)) return 0;
    uint32_t number = 0;
    for (int i = 0; i < size; ++i) {
      number = number << 8 | bytes_[offset + (big_endian_ ? i : size - 1 - i)];
    }
    return number;
  }

 private:
  const std::span<const uint8_t> bytes_;
  const bool big_endian_;
};

}  // namespace

Orientation Orientation::FromExif(std::span<const uint8_t> exif) {
  if (exif.size() < kExifMark.size() ||
      !std::equal(kExifMark.begin(), kExifMark.end(), exif.begin())) {
    return {};
  }
  const TiffNumbers tiff(exif.subspan(kExifMark.size()));
  const size_t directory = tiff.Get(4, 4);
  const size_t entry_count = tiff.Get(directory, 2);
  for (size_t i = 0; i < entry_count; ++i) {
    const size_t entry = directory + 2 + i * kEntrySize;
    if (tiff.Get(entry, 2) != kOrientationTag) continue;
    switch (tiff.Get(entry + 8, 2)) {
      case 2:
        return {.mirrored = true};
      case 3:
        return {.mirrored = true, .flipped = true};
      case 4:
        return {.flipped = true};
      case 5:
        return {.transposed = true};
      case 6:
        return {.transposed = true, .flipped = true};
      case 7:
        return {.transposed = true, .mirrored = true, .flipped = true};
      case 8:
        return {.transposed = true, .mirrored = true};
    }
    // Leaves the loop: the first entry with this tag decides, and a value without a case, such as
    // 1, means upright.
    break;
  }
  return {};
}

std::shared_ptr<Bitmap> TurnUpright(const Bitmap& stored, Orientation orientation) {
  const int width = stored.width();
  const int height = stored.height();
  const auto upright =
      orientation.transposed ? Bitmap::Allocate(height, width) : Bitmap::Allocate(width, height);
  if (!upright) return nullptr;
  for (int y = 0; y < height; ++y) {
    // Mirroring and flipping pick the stored pixel, then the axes are exchanged. For value 6 and 3
    // by 2 pixels, the top left of the 2 by 3 result comes from row 1, column 0.
    const auto from = stored.Row(orientation.flipped ? height - 1 - y : y);
    for (int x = 0; x < width; ++x) {
      const uint32_t pixel = from[orientation.mirrored ? width - 1 - x : x];
      (orientation.transposed ? upright->Row(x)[y] : upright->Row(y)[x]) = pixel;
    }
  }
  return upright;
}

}  // namespace engine
