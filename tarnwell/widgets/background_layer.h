#pragma once

#include <string>
#include <variant>

#include "tarnwell/css/computed_style.h"

namespace tarnwell {

// One of the two layers of a background or a mask.
struct BackgroundLayer {
  const BackgroundImageDatum* image = nullptr;  // Null: there is none.
  ImageRepeat repeat{};
  const BackgroundSize* size = nullptr;
  const EdgeOffset* x = nullptr;
  const EdgeOffset* y = nullptr;
};

inline bool IsUrl(const BackgroundImageDatum& image) {
  return std::holds_alternative<std::string>(image);
}
inline bool IsGradient(const BackgroundImageDatum& image) {
  return !IsUrl(image) && !std::holds_alternative<std::monostate>(image);
}

// The last one with an image of this kind.
inline BackgroundLayer FindLayer(const ComputedStyle::BackgroundData& data,
                                 bool (*is_wanted)(const BackgroundImageDatum&)) {
  if (is_wanted(data.image.second)) {
    return {&data.image.second, data.repeat.second, &data.size.second, &data.position_x.second,
            &data.position_y.second};
  }
  if (is_wanted(data.image.first)) {
    return {&data.image.first, data.repeat.first, &data.size.first, &data.position_x.first,
            &data.position_y.first};
  }
  return {};
}

}  // namespace tarnwell
