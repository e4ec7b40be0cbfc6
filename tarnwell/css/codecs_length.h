#pragma once

#include <optional>

#include "css/values/values.h"
#include "tarnwell/common/calculation_value.h"
#include "tarnwell/css/codec_support.h"
#include "tarnwell/css/css_apply_context.h"

// Lengths, alone and as parts of other values.
namespace tarnwell::css {

// The stylesheet engine's length. What isn't supported is reported and counts as auto.
Length GetLength(const bo::Length& length);
Length GetLength(const bo::LengthType& length);
OffsetLength GetLength(const bo::Lengths2& lengths);
base::RefPtr<MathExpression> ParseMathExpression(const bo::CalcExpr& expression);

// Pixels, or percent where the context doesn't say of what. Notes in the context whether the font
// size had a part in it.
Length ResolveLength(const CSSApplyContext& context, const Length& length);
OffsetLength ResolveLength(const CSSApplyContext& context, const OffsetLength& length);

struct LengthCodec {
  static CSSValuePtr Parse(const bo::LengthType& value);
  // Takes the words "auto" and "none" as well.
  static std::optional<Length> ToComputed(const CSSApplyContext& context, const CSSValue& value);
  static CSSValuePtr ToValue(const Length& length) { return MakeValue<CSSLengthValue>(length); }
};

// em and percent refer to the parent's font size; the result is in pixels.
struct FontSizeCodec : LengthCodec {
  static std::optional<Length> ToComputed(const CSSApplyContext& context, const CSSValue& value);
};

// The length between letters or words: "normal" is 0.
struct SpacingCodec : LengthCodec {
  static CSSValuePtr Parse(const bo::LetterSpacingType& value);
  static CSSValuePtr Parse(const bo::WordSpacingType& value);
  static std::optional<Length> ToComputed(const CSSApplyContext& context, const CSSValue& value);
};

// The thickness of a text decoration, which stylesheets can't set.
struct ThicknessCodec : LengthCodec {
  static CSSValuePtr Parse(const bo::TextDecorationThicknessType& value);
  static constexpr std::string_view kReport = "";
};

// Corner radii.
struct RadiusCodec {
  static CSSValuePtr Parse(const bo::BorderRadiusType& value);
  static std::optional<OffsetLength> ToComputed(const CSSApplyContext& context,
                                                const CSSValue& value);
  static CSSValuePtr ToValue(const OffsetLength& radius) {
    return MakeValue<CSSOffsetLengthValue>(radius);
  }
};

struct TransformOriginCodec : RadiusCodec {
  static CSSValuePtr Parse(const bo::TransformOriginType& value);
  static std::optional<OffsetLength> ToComputed(const CSSApplyContext& context,
                                                const CSSValue& value);
  static constexpr std::string_view kReport = "[ZTSS] unsupported transform-origin type: ";
};

struct LineHeightCodec {
  static CSSValuePtr Parse(const bo::LineHeightType& value);
  static std::optional<LineHeight> ToComputed(const CSSApplyContext& context,
                                              const CSSValue& value);
  static CSSValuePtr ToValue(const LineHeight& line_height);
};

}  // namespace tarnwell::css
