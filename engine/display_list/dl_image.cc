/*
 * Wraps a bitmap that is already in memory as a drawable image: FromBitmap answers a null bitmap
 * with a null image, so the wrapper asks its bitmap for the size without a check, and whoever
 * calls Pixels() shares that one bitmap.
 */
#include "engine/display_list/dl_image.h"

#include <utility>

namespace engine {
namespace {

class BitmapImage final : public DlImage {
 public:
  BitmapImage(std::shared_ptr<const Bitmap> bitmap, bool has_smaller_copies)
      : bitmap_(std::move(bitmap)), has_smaller_copies_(has_smaller_copies) {}

  int width() const override { return bitmap_->width(); }
  int height() const override { return bitmap_->height(); }
  bool has_smaller_copies() const override { return has_smaller_copies_; }
  std::shared_ptr<const Bitmap> Pixels() const override { return bitmap_; }

 private:
  const std::shared_ptr<const Bitmap> bitmap_;
  const bool has_smaller_copies_;
};

}  // namespace

std::shared_ptr<DlImage> DlImage::FromBitmap(std::shared_ptr<const Bitmap> bitmap,
                                             bool has_smaller_copies) {
  if (!bitmap) return nullptr;
  return std::make_shared<BitmapImage>(std::move(bitmap), has_smaller_copies);
}

}  // namespace engine
