/*
 * Joins image filters and decodes the words of a paint: Read starts from a default paint and XORs
 * each word that holds a number into the default it finds there, so words that are all zero leave
 * it as it was.
 */
#include "engine/display_list/dl_paint.h"

#include <bit>

namespace engine {

std::shared_ptr<const ImageFilter> ImageFilter::Compose(const ImageFilter* outer,
                                                        const ImageFilter* inner) {
  auto both = std::make_shared<ImageFilter>();
  // The order here is the order of work. Null filters add nothing, so two of them give a filter
  // without steps, not a null pointer.
  for (const ImageFilter* filter : {inner, outer}) {
    if (filter) both->steps.insert(both->steps.end(), filter->steps.begin(), filter->steps.end());
  }
  return both;
}

PaintWords PaintWords::Read(std::span<const uint32_t, kCount> words) {
  // `value` must still hold its default: kSrcOver is 3, so a blend mode word of 0 gives 3 and a
  // word of 3 gives 0, kClear.
  const auto choice = [&]<typename Enum>(Index index, Enum& value, Enum last) {
    const uint32_t number = words[index] ^ static_cast<uint32_t>(value);
    if (number <= static_cast<uint32_t>(last)) value = static_cast<Enum>(number);
  };
  const auto number = [&](Index index, float& value) {
    value = std::bit_cast<float>(words[index] ^ std::bit_cast<uint32_t>(value));
  };
  PaintWords result;
  DlPaint& paint = result.paint;
  paint.anti_alias = words[kNoAntiAlias] == 0;
  paint.color ^= words[kColor];
  choice(kBlendMode, paint.blend_mode, DlBlendMode::kLast);
  choice(kStyle, paint.style, DlDrawStyle::kStroke);
  number(kStrokeWidth, paint.stroke_width);
  choice(kStrokeCap, paint.stroke_cap, DlStrokeCap::kSquare);
  choice(kStrokeJoin, paint.stroke_join, DlStrokeJoin::kBevel);
  number(kStrokeMiter, paint.stroke_miter);
  choice(kQuality, result.quality, ImageQuality::kCubic);
  if (words[kHasMaskBlur] != 0) {
    choice(kMaskBlurPart, paint.mask_blur.part, MaskBlur::Part::kInner);
    number(kMaskBlurSigma, paint.mask_blur.sigma);
  }
  if (words[kInvertColors] != 0) {
    // Each colour row gives 255 minus the old value, so 55 becomes 200; alpha stays.
    paint.color_filter = std::make_shared<const ColorFilter>(ColorFilter{
        ColorFilter::Table{{-1, 0, 0, 0, 255, 0, -1, 0, 0, 255, 0, 0, -1, 0, 255, 0, 0, 0, 1, 0}}});
  }
  return result;
}

}  // namespace engine
