#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>

namespace engine {

// Pixels in the form that the painter works on: one 32-bit word each, 0xAARRGGBB with the colours
// multiplied by alpha, rows packed, the first at the top. In memory that is blue first; whoever
// hands pixels in or out in another form converts them there.
//
// A bitmap is filled by the one who made it and then shared as `std::shared_ptr<const Bitmap>`,
// from where on any thread may read it and nobody writes.
class Bitmap {
 public:
  static constexpr uint64_t kMostBytes = uint64_t{1} << 30;

  // Transparent. Null when a side isn't positive, when it would be above kMostBytes, or when there
  // isn't so much memory.
  static std::shared_ptr<Bitmap> Allocate(int64_t width, int64_t height);

  int width() const { return width_; }
  int height() const { return height_; }
  size_t row_bytes() const { return size_t{4} * width_; }
  size_t byte_size() const { return row_bytes() * height_; }

  std::span<uint32_t> Row(int y) { return {&pixels_[size_t(y) * width_], size_t(width_)}; }
  std::span<const uint32_t> Row(int y) const {
    return {&pixels_[size_t(y) * width_], size_t(width_)};
  }
  uint32_t At(int x, int y) const { return Row(y)[x]; }

  // A copy of half the width and height (at least 1), for drawing much smaller than life. Null when
  // memory is short.
  std::shared_ptr<const Bitmap> MakeHalfSize() const;
  // The same, made at the first call and kept.
  std::shared_ptr<const Bitmap> HalfSize() const;

 private:
  struct Free {
    void operator()(uint32_t* pixels) const;
  };
  using Pixels = std::unique_ptr<uint32_t[], Free>;

  Bitmap(int width, int height, Pixels pixels);

  int width_;
  int height_;
  Pixels pixels_;
  mutable std::once_flag half_size_made_;
  mutable std::shared_ptr<const Bitmap> half_size_;
};

}  // namespace engine
