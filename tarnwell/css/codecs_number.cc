/*
 * Carries number-valued properties through three steps: Parse turns the stylesheet engine's value
 * into a CSSValue, ToComputed turns that into the type a style stores, and ToValue leads back to a
 * CSSValue. Parse gives null for a form it can't express, and ToComputed gives nothing for a value
 * of the wrong kind. How fractions and numbers out of range end up is decided in ToComputed, by
 * each codec for itself.
 */
#include "tarnwell/css/codecs_number.h"

#include <cmath>

#include "tarnwell/base/saturated_cast.h"

namespace tarnwell::css {

namespace {

// Nothing for a calc() that the stylesheet engine couldn't compute.
std::optional<float> PlainNumber(const bo::Number& number) {
  if (auto* real = number.get_if<bo::Number::F32>()) return *real;
  if (auto* integer = number.get_if<bo::Number::I32>()) return static_cast<float>(*integer);
  return std::nullopt;
}

std::optional<double> NumberIn(const CSSValue& value) {
  auto* number = value.As<CSSNumberValue>();
  if (!number) return std::nullopt;
  // A double holds a float or an int32_t exactly, so rounding is left to the callers.
  return std::visit([](auto number) { return static_cast<double>(number); }, number->value);
}

CSSValuePtr ParseNumber(const bo::Number& number) {
  const std::optional<float> plain = PlainNumber(number);
  return plain ? MakeValue<CSSNumberValue>(*plain) : nullptr;
}

}  // namespace

CSSValuePtr NumberCodec::Parse(const bo::NumberType& value) {
  if (value.is(bo::Number::F32)) return ToValue(value.get<bo::Number::F32>());
  // IntegerCodec inherits this Parse, so its integers also pass through float, which is exact up
  // to 16777216.
  if (value.is(bo::Number::I32)) return ToValue(static_cast<float>(value.get<bo::Number::I32>()));
  return nullptr;
}

std::optional<float> NumberCodec::ToComputed(const CSSApplyContext&, const CSSValue& value) {
  const std::optional<double> number = NumberIn(value);
  return number ? std::optional(static_cast<float>(*number)) : std::nullopt;
}

std::optional<int32_t> IntegerCodec::ToComputed(const CSSApplyContext&, const CSSValue& value) {
  const std::optional<double> number = NumberIn(value);
  // A plain static_cast would be undefined for a double beyond int32_t, such as 3e9.
  return number ? std::optional(base::SaturatedCast<int32_t>(*number)) : std::nullopt;
}

CSSValuePtr ZIndexCodec::Parse(const bo::ZIndexType& value) {
  if (value.is(bo::ZIndex::Auto)) return Identifier(CSSValueID::kAuto);
  return value.is(bo::ZIndex::Num) ? ParseNumber(value.get<bo::ZIndex::Num>()) : nullptr;
}

std::optional<int32_t> ZIndexCodec::ToComputed(const CSSApplyContext& context,
                                               const CSSValue& value) {
  // The keyword has to be tested first, because IntegerCodec would give nothing for it.
  return value.Is(CSSValueID::kAuto) ? 0 : IntegerCodec::ToComputed(context, value);
}

CSSValuePtr AspectRatioCodec::Parse(const bo::AspectRatioType& value) {
  using bo::AspectRatio;
  if (value.is(AspectRatio::Auto)) return MakeValue<CSSLengthValue>(Length(Length::Kind::Auto));
  if (!value.is(AspectRatio::Ratio)) return nullptr;
  const bo::WidthToHeight& ratio = value.get<AspectRatio::Ratio>();
  // The quotient isn't multiplied by 100: 16 / 9 is stored as Percent(1.78). A side that is an
  // uncomputed calc() counts as 1.
  return MakeValue<CSSLengthValue>(Length::Percent(PlainNumber(ratio.width).value_or(1) /
                                                   PlainNumber(ratio.height).value_or(1)));
}

std::optional<Length> AspectRatioCodec::ToComputed(const CSSApplyContext&, const CSSValue& value) {
  auto* ratio = value.As<CSSLengthValue>();
  if (!ratio) return std::nullopt;
  if (ratio->value.kind() == Length::Kind::Auto) return ratio->value;
  // Takes the bare number of whatever length comes in, so that the Fixed(1.5) from ToValue becomes
  // Percent(1.5) again.
  return Length::Percent(ratio->value.GetValue());
}

CSSValuePtr AspectRatioCodec::ToValue(const Length& ratio) {
  return MakeValue<CSSLengthValue>(
      ratio.kind() == Length::Kind::Auto ? ratio : Length::Fixed(ratio.GetValue()));
}

CSSValuePtr FontWeightCodec::Parse(const bo::FontWeightType& value) {
  if (value.is(bo::FontWeight::Normal)) return Identifier(CSSValueID::kNormal);
  if (value.is(bo::FontWeight::Bold)) return Identifier(CSSValueID::kBold);
  return value.is(bo::FontWeight::Num) ? ParseNumber(value.get<bo::FontWeight::Num>()) : nullptr;
}

std::optional<FontWeight> FontWeightCodec::ToComputed(const CSSApplyContext&,
                                                      const CSSValue& value) {
  if (value.Is(CSSValueID::kNormal)) return FontWeight::k400;
  if (value.Is(CSSValueID::kBold)) return FontWeight::k700;
  const std::optional<double> number = NumberIn(value);
  if (!number) return std::nullopt;
  // The enum counts from 0 for 100. 450 gives 4.5, rounds to 5 and becomes index 4, which is 500;
  // 950 rounds to 10, falls out of the range and becomes 400.
  const double hundreds = std::round(*number / 100);
  return hundreds >= 1 && hundreds <= 9 ? static_cast<FontWeight>(hundreds - 1) : FontWeight::k400;
}

CSSValuePtr FontWeightCodec::ToValue(FontWeight weight) {
  return MakeValue<CSSNumberValue>(100 * (static_cast<int32_t>(weight) + 1));
}

}  // namespace tarnwell::css
