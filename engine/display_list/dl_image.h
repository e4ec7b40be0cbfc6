#pragma once

#include <atomic>
#include <cstddef>
#include <functional>
#include <memory>

#include "engine/display_list/bitmap.h"

namespace engine {

// An image that can be drawn. One kind holds its pixels (DlImage::FromBitmap); a deferred one
// knows only its size until the painter asks for them.
class DlImage {
 public:
  virtual ~DlImage() = default;

  virtual int width() const = 0;
  virtual int height() const = 0;
  virtual int bytes_per_pixel() const { return 4; }
  // Counts a third more memory for copies at a half, a quarter and so on.
  virtual bool has_smaller_copies() const { return false; }
  // Called where the drawing happens. Null when the pixels can't be had; nothing is drawn then.
  virtual std::shared_ptr<const Bitmap> Pixels() const = 0;
  // Does what would take long in Pixels(). False if `is_over` before all is done: who calls again
  // goes on. Without `is_over` all is done at once.
  virtual bool Prepare(const std::function<bool()>& /*is_over*/) const { return true; }

  // Memory of the pixels for the first who asks, and nothing for all others: many recordings may
  // hold one image.
  size_t TakeByteSize() const {
    return is_counted_.exchange(true) ? 0 : size_t{4} * width() * height();
  }

  // Null for a null bitmap.
  static std::shared_ptr<DlImage> FromBitmap(std::shared_ptr<const Bitmap> bitmap,
                                             bool has_smaller_copies = false);

 private:
  mutable std::atomic<bool> is_counted_ = false;
};

// How an image is drawn larger or smaller than it is; the numbers arrive from outside.
enum class ImageQuality {
  kNearest = 0,
  kLinear = 1,
  kSmallerCopies = 2,  // linear, from a copy that is close to the wanted size
  kCubic = 3,
};
// Numbers outside the range count as its nearest end.
constexpr ImageQuality ToImageQuality(int index) {
  return static_cast<ImageQuality>(index < 0 ? 0 : index > 3 ? 3 : index);
}

}  // namespace engine
