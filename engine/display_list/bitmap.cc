/*
 * Allocates zeroed pixel memory and makes copies of half the size by averaging blocks of two by
 * two. HalfSize keeps its copy in the bitmap, and the once flag lets threads that share a const
 * bitmap ask for it at the same time.
 */
#include "engine/display_list/bitmap.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace engine {
namespace {

// The mean of four pixels, two channels of 8 bits at a time.
uint32_t Mean(uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
  constexpr uint32_t kMask = 0x00FF00FF, kRound = 0x00020002;
  // Each channel has 16 bits of room, and four times 255 plus 2 is just 1022. The 2 rounds to
  // nearest: 1, 2, 2, 2 give 9 >> 2 = 2.
  const uint32_t even = (a & kMask) + (b & kMask) + (c & kMask) + (d & kMask) + kRound;
  const uint32_t odd =
      (a >> 8 & kMask) + (b >> 8 & kMask) + (c >> 8 & kMask) + (d >> 8 & kMask) + kRound;
  return (even >> 2 & kMask) | (odd >> 2 & kMask) << 8;
}

}  // namespace

void Bitmap::Free::operator()(uint32_t* pixels) const { std::free(pixels); }

Bitmap::Bitmap(int width, int height, Pixels pixels)
    : width_(width), height_(height), pixels_(std::move(pixels)) {}

std::shared_ptr<Bitmap> Bitmap::Allocate(int64_t width, int64_t height) {
  constexpr int64_t kMostPixels = kMostBytes / 4;
  // Dividing avoids a product that could overflow; 16384 by 16384 just fits.
  if (width <= 0 || height <= 0 || width > kMostPixels / height) return nullptr;
  // calloc takes fresh pages as they are, which are zero already.
  Pixels pixels(static_cast<uint32_t*>(std::calloc(width * height, 4)));
  if (!pixels) return nullptr;
  return std::shared_ptr<Bitmap>(
      new Bitmap(static_cast<int>(width), static_cast<int>(height), std::move(pixels)));
}

std::shared_ptr<const Bitmap> Bitmap::MakeHalfSize() const {
  const auto half = Allocate(std::max(1, width_ / 2), std::max(1, height_ / 2));
  if (!half) return nullptr;
  for (int y = 0; y < half->height(); ++y) {
    // A single row is averaged with itself. Of a longer odd side the last is left out: 5 rows
    // become 2, made from rows 0 to 3.
    const auto upper = Row(2 * y), lower = Row(std::min(2 * y + 1, height_ - 1));
    const auto to = half->Row(y);
    for (int x = 0; x < half->width(); ++x) {
      const int left = 2 * x, right = std::min(left + 1, width_ - 1);
      to[x] = Mean(upper[left], upper[right], lower[left], lower[right]);
    }
  }
  return half;
}

std::shared_ptr<const Bitmap> Bitmap::HalfSize() const {
  std::call_once(half_size_made_, [this] { half_size_ = MakeHalfSize(); });
  return half_size_;
}

}  // namespace engine
