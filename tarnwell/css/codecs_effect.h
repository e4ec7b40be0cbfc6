/*
 * Declares the codecs that carry transform, filter and shadow properties between three forms: the
 * stylesheet engine's value, a CSSValue and the computed value. Parse makes the first step,
 * ToComputed the second with the apply context, and ToValue leads from computed back to CSSValue.
 * The codecs have only static members, so they hold no state and are picked by type.
 */
#pragma once

#include <optional>
#include <vector>

#include "css/values/values.h"
#include "tarnwell/css/codec_support.h"
#include "tarnwell/css/css_apply_context.h"

// Transforms, filters and shadows.
namespace tarnwell::css {

// In radians and in degrees. A calc() that the stylesheet engine couldn't compute is reported and
// counts as 0.
float AngleInRadians(const bo::Angle& angle);
float AngleInDegrees(const bo::Angle& angle);

struct TransformCodec {
  static CSSValuePtr Parse(const bo::TransformType& value);
  // What isn't a list is the transform "none".
  static std::optional<TransformOperations> ToComputed(const CSSApplyContext& context,
                                                       const CSSValue& value);
  static CSSValuePtr ToValue(const TransformOperations& transform) {
    return MakeValue<CSSTransformListValue>(transform);
  }
};

struct FilterCodec {
  static CSSValuePtr Parse(const bo::FilterType& value);
  static std::optional<FilterOperations> ToComputed(const CSSApplyContext& context,
                                                    const CSSValue& value);
  static CSSValuePtr ToValue(const FilterOperations& filter) {
    return MakeValue<CSSFilterValue>(filter);
  }
  static constexpr std::string_view kReport = "[ZTSS] unsupported filter value:";
};

// Hides Parse and kReport of the base and inherits ToComputed and ToValue, so both properties
// share one computed type, FilterOperations. Nothing is virtual: which kReport is seen depends on
// the type that names it.
struct BackdropFilterCodec : FilterCodec {
  static CSSValuePtr Parse(const bo::BackdropFilterType& value);
  static constexpr std::string_view kReport = "[ZTSS] unsupported backdrop_filter value:";
};

// Has no Parse of its own, as the two shadow properties arrive in different types; the derived
// codecs add it.
struct ShadowCodec {
  static std::optional<std::vector<ShadowData>> ToComputed(const CSSApplyContext& context,
                                                           const CSSValue& value);
  static CSSValuePtr ToValue(const std::vector<ShadowData>& shadows);
};
struct BoxShadowCodec : ShadowCodec {
  static CSSValuePtr Parse(const bo::BoxShadowType& value);
};
struct TextShadowCodec : ShadowCodec {
  static CSSValuePtr Parse(const bo::TextShadowType& value);
};

}  // namespace tarnwell::css
