#pragma once

#include <cstdint>
#include <optional>

#include "css/values/values.h"
#include "tarnwell/css/codec_support.h"
#include "tarnwell/css/css_apply_context.h"

namespace tarnwell::css {

// Stored as it comes, also outside of what makes sense.
struct NumberCodec {
  static CSSValuePtr Parse(const bo::NumberType& value);
  static std::optional<float> ToComputed(const CSSApplyContext& context, const CSSValue& value);
  static CSSValuePtr ToValue(float number) { return MakeValue<CSSNumberValue>(number); }
  static constexpr std::string_view kReport = "[ZTSS] unsupported number type:";
};

// Cuts off the fraction.
struct IntegerCodec : NumberCodec {
  static std::optional<int32_t> ToComputed(const CSSApplyContext& context, const CSSValue& value);
  static CSSValuePtr ToValue(int32_t number) { return MakeValue<CSSNumberValue>(number); }
};

// "auto" is 0 and reads back as a number.
struct ZIndexCodec {
  static CSSValuePtr Parse(const bo::ZIndexType& value);
  static std::optional<int32_t> ToComputed(const CSSApplyContext& context, const CSSValue& value);
  static CSSValuePtr ToValue(int32_t number) {
    return MakeValue<CSSNumberValue>(static_cast<float>(number));
  }
  static constexpr std::string_view kReport = "[ZTSS] unsupported zindex value: ";
};

// Width through height as a length in percent; in pixels when it is read back.
struct AspectRatioCodec {
  static CSSValuePtr Parse(const bo::AspectRatioType& value);
  static std::optional<Length> ToComputed(const CSSApplyContext& context, const CSSValue& value);
  static CSSValuePtr ToValue(const Length& ratio);
  static constexpr std::string_view kReport = "[ZTSS] unsupported ratio type:";
};

// Whole hundreds; what is no weight is 400.
struct FontWeightCodec {
  static CSSValuePtr Parse(const bo::FontWeightType& value);
  static std::optional<FontWeight> ToComputed(const CSSApplyContext& context,
                                              const CSSValue& value);
  static CSSValuePtr ToValue(FontWeight weight);
};

}  // namespace tarnwell::css
