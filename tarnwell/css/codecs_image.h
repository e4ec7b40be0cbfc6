#pragma once

#include <optional>

#include "css/values/values.h"
#include "tarnwell/css/codec_support.h"
#include "tarnwell/css/css_apply_context.h"

// Colours and images; the images of backgrounds and masks with their position, size and repetition.
// A single value is meant for both layers, two for one each, and more aren't supported.
namespace tarnwell::css {

// What isn't a plain colour, as currentcolor, is transparent and loses its "!important".
struct ColorCodec {
  static CSSValuePtr Parse(const bo::ColorType& value);
  static std::optional<Color> ToComputed(const CSSApplyContext& context, const CSSValue& value);
  static CSSValuePtr ToValue(Color color) { return MakeValue<CSSColorValue>(color); }

  static constexpr std::string_view kReport = "[ZTSS] unsupported color type: ";
  static CSSValuePtr Unsupported() { return ToValue(kTransparent); }
  static constexpr bool kUnsupportedIsNotImportant = true;
};

// Of a colour that is part of another value.
Color GetColor(const bo::Color& color);

struct ImageCodec {
  using Images = Layers<BackgroundImageDatum>;

  static CSSValuePtr Parse(const bo::BackgroundImageType& value);
  static std::optional<Images> ToComputed(const CSSApplyContext& context, const CSSValue& value);
  static CSSValuePtr ToValue(const Images& images);
  static constexpr std::string_view kReport =
      "[ZTSS] background-image/mask-image unsupported value type: ";
};

struct ImageRepeatCodec {
  using Repeats = Layers<ImageRepeat>;

  static CSSValuePtr Parse(const bo::BackgroundRepeatType& value);
  static std::optional<Repeats> ToComputed(const CSSApplyContext& context, const CSSValue& value);
  static CSSValuePtr ToValue(const Repeats& repeats);
  static constexpr std::string_view kReport =
      "[ZTSS] unsupported background-repeat/mask-repeat value: ";
};

struct ImageSizeCodec {
  using Sizes = Layers<BackgroundSize>;

  static CSSValuePtr Parse(const bo::BackgroundSizeType& value);
  static std::optional<Sizes> ToComputed(const CSSApplyContext& context, const CSSValue& value);
  static CSSValuePtr ToValue(const Sizes& sizes);
  static constexpr std::string_view kReport =
      "[ZTSS] unsupported background-size/mask-size value: ";
};

// Of one axis.
struct ImagePositionCodec {
  using Positions = Layers<EdgeOffset>;

  static CSSValuePtr Parse(const bo::BackgroundPositionType& value);
  static std::optional<Positions> ToComputed(const CSSApplyContext& context, const CSSValue& value);
  static CSSValuePtr ToValue(const Positions& positions);
  static constexpr std::string_view kReport =
      "[ZTSS] unsupported background-position-(x|y)/mask-position-(x|y) value: ";
};

}  // namespace tarnwell::css
