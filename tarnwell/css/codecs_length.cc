#include "tarnwell/css/codecs_length.h"

#include <cmath>
#include <limits>
#include <utility>

#include "tarnwell/base/logging.h"

namespace tarnwell::css {

namespace {

using Kind = Length::Kind;

// The full width has 750 rpx. Five decimals, so that the same size comes out of every way to it.
float FractionOfRpx(float rpx) { return std::round(rpx / 750 * 100000) / 100000; }

Length GetEnvironmentLength(const bo::EnvLength& env) {
  static constexpr std::pair<std::string_view, Kind> kInsets[] = {
      {"safe-area-inset-top", Kind::SafeAreaInsetTop},
      {"safe-area-inset-right", Kind::SafeAreaInsetRight},
      {"safe-area-inset-bottom", Kind::SafeAreaInsetBottom},
      {"safe-area-inset-left", Kind::SafeAreaInsetLeft},
  };
  for (auto [name, kind] : kInsets) {
    if (env.name.text() == name) return Length(kind);
  }
  return GetLength(*env.fallback);
}

Length GetLengthOfExpression(const bo::LengthExpr& expression) {
  using bo::LengthExpr;
  switch (expression.tag()) {
    case LengthExpr::Env:
      return GetEnvironmentLength(expression.get<LengthExpr::Env>());
    case LengthExpr::Calc:
      return Length(base::MakeRefCounted<CalculationValue>(
          ParseMathExpression(*expression.get<LengthExpr::Calc>())));
    case LengthExpr::Invalid:
      break;
  }
  ReportUnsupported(Join({"[ZTSS] unsupported css expression type:", VariantName(expression)}));
  return Length(Kind::Auto);
}

// Both forms of the stylesheet engine's lengths have the same variants.
template <typename EngineLength>
Length GetLengthOf(const EngineLength& length, bo::LengthTags::Tag tag) {
  using bo::Length;
  using Result = tarnwell::Length;
  switch (tag) {
    case Length::Auto:
      return Result(Kind::Auto);
    case Length::Px:
      return Result::Fixed(length.template get<Length::Px>());
    case Length::Vw:
      return Result(Kind::ViewportWidth, length.template get<Length::Vw>() / 100);
    case Length::Vh:
      return Result(Kind::ViewportHeight, length.template get<Length::Vh>() / 100);
    case Length::Vmin:
      return Result(Kind::ViewportMin, length.template get<Length::Vmin>() / 100);
    case Length::Vmax:
      return Result(Kind::ViewportMax, length.template get<Length::Vmax>() / 100);
    case Length::Rem:
      return Result(Kind::Rem, length.template get<Length::Rem>());
    case Length::Em:
      return Result(Kind::Em, length.template get<Length::Em>());
    case Length::Rpx:
      return Result(Kind::ViewportWidth, FractionOfRpx(length.template get<Length::Rpx>()));
    case Length::Ratio:
      return Result::Percent(length.template get<Length::Ratio>());
    case Length::Expr:
      return GetLengthOfExpression(length.template get<Length::Expr>());
    case Length::Undefined:
      break;
  }
  ReportUnsupported(Join({"[ZTSS] unsupported length unit: ", VariantName(length)}));
  return Result(Kind::Auto);
}

float NumberOperand(const bo::Number& number) {
  if (auto* integer = number.get_if<bo::Number::I32>()) return static_cast<float>(*integer);
  return number.get<bo::Number::F32>();
}

bool UsesFontSize(const Length& length) {
  if (length.kind() == Kind::Em) return true;
  if (!length.IsCalculated()) return false;
  const base::RefPtr<CalculationValue> value = length.AsCalculationValue();
  if (!value->expression()) return false;
  // Whatever takes part in a calculation as not-a-number makes the result one.
  LengthConversionData data;
  data.font_size = std::numeric_limits<float>::quiet_NaN();
  const std::optional<PixelsAndPercent> result = value->expression()->ToPixelsAndPercent(data);
  return result && std::isnan(result->pixels);
}

}  // namespace

Length GetLength(const bo::Length& length) { return GetLengthOf(length, length.tag()); }

Length GetLength(const bo::LengthType& length) {
  return GetLengthOf(length, length.has_value() ? length.value_tag() : bo::Length::Undefined);
}

OffsetLength GetLength(const bo::Lengths2& lengths) {
  return {GetLength(lengths.x), GetLength(lengths.y)};
}

base::RefPtr<MathExpression> ParseMathExpression(const bo::CalcExpr& expression) {
  using bo::CalcExpr;
  using Operator = MathBinaryExpression::Operator;
  auto binary = [](Operator op, const bo::CalcOperands& operands) {
    return base::MakeRefCounted<MathBinaryExpression>(op, ParseMathExpression(*operands.left),
                                                      ParseMathExpression(*operands.right));
  };
  switch (expression.tag()) {
    case CalcExpr::Length:
      return base::MakeRefCounted<MathLengthExpression>(
          GetLength(*expression.get<CalcExpr::Length>()));
    case CalcExpr::Number: {
      const bo::Number& number = *expression.get<CalcExpr::Number>();
      if (auto* nested = number.get_if<bo::Number::Calc>()) return ParseMathExpression(**nested);
      return base::MakeRefCounted<MathNumberExpression>(NumberOperand(number));
    }
    case CalcExpr::Plus:
      return binary(Operator::Add, expression.get<CalcExpr::Plus>());
    case CalcExpr::Sub:
      return binary(Operator::Subtract, expression.get<CalcExpr::Sub>());
    case CalcExpr::Mul:
      return binary(Operator::Multiply, expression.get<CalcExpr::Mul>());
    case CalcExpr::Div:
      return binary(Operator::Divide, expression.get<CalcExpr::Div>());
    case CalcExpr::Angle:
      TARNWELL_LOG(kError) << "Not implemented in: " << __PRETTY_FUNCTION__;
  }
  return base::MakeRefCounted<MathNumberExpression>(0.0f);
}

Length ResolveLength(const CSSApplyContext& context, const Length& length) {
  if (!context.font_size_was_used) context.font_size_was_used = UsesFontSize(length);
  return length.Resolve(context);
}

OffsetLength ResolveLength(const CSSApplyContext& context, const OffsetLength& length) {
  return {ResolveLength(context, length.x), ResolveLength(context, length.y)};
}

// --- Codecs ---

CSSValuePtr LengthCodec::Parse(const bo::LengthType& value) { return ToValue(GetLength(value)); }

std::optional<Length> LengthCodec::ToComputed(const CSSApplyContext& context,
                                              const CSSValue& value) {
  if (auto* length = value.As<CSSLengthValue>()) return ResolveLength(context, length->value);
  if (value.Is(CSSValueID::kAuto)) return Length(Kind::Auto);
  if (value.Is(CSSValueID::kNone)) return Length(Kind::Undefined);
  return std::nullopt;
}

std::optional<Length> FontSizeCodec::ToComputed(const CSSApplyContext& context,
                                                const CSSValue& value) {
  auto* length = value.As<CSSLengthValue>();
  if (!length || length->value.kind() == Kind::Auto) return std::nullopt;
  LengthConversionData data = context;
  data.font_size = context.parent_font_size;
  data.percentage_base = context.parent_font_size;
  data.resolve_percentage = true;
  return Length::Fixed(FloatValueForLength(length->value.Resolve(data), context.parent_font_size));
}

namespace {

template <typename Spacing>
CSSValuePtr ParseSpacing(const bo::Declared<Spacing>& value) {
  if (value.is(Spacing::Normal)) return Identifier(CSSValueID::kNormal);
  if (!value.is(Spacing::Length)) return nullptr;
  return MakeValue<CSSLengthValue>(GetLength(value.template get<Spacing::Length>()));
}

}  // namespace

CSSValuePtr SpacingCodec::Parse(const bo::LetterSpacingType& value) { return ParseSpacing(value); }
CSSValuePtr SpacingCodec::Parse(const bo::WordSpacingType& value) { return ParseSpacing(value); }

std::optional<Length> SpacingCodec::ToComputed(const CSSApplyContext& context,
                                               const CSSValue& value) {
  if (value.Is(CSSValueID::kNormal)) return Length::Fixed(0);
  auto* length = value.As<CSSLengthValue>();
  return length ? std::optional(ResolveLength(context, length->value)) : std::nullopt;
}

CSSValuePtr ThicknessCodec::Parse(const bo::TextDecorationThicknessType& value) {
  using bo::TextDecorationThickness;
  if (value.is(TextDecorationThickness::Auto)) return ToValue(Length(Kind::Auto));
  if (!value.is(TextDecorationThickness::Length)) return nullptr;
  return ToValue(GetLength(value.get<TextDecorationThickness::Length>()));
}

CSSValuePtr RadiusCodec::Parse(const bo::BorderRadiusType& value) {
  if (!value.is(bo::BorderRadius::Pos)) return nullptr;
  return ToValue(GetLength(value.get<bo::BorderRadius::Pos>()));
}

std::optional<OffsetLength> RadiusCodec::ToComputed(const CSSApplyContext& context,
                                                    const CSSValue& value) {
  auto* radius = value.As<CSSOffsetLengthValue>();
  return radius ? std::optional(ResolveLength(context, radius->value)) : std::nullopt;
}

CSSValuePtr TransformOriginCodec::Parse(const bo::TransformOriginType& value) {
  if (!value.is(bo::TransformOrigin::LengthTuple)) return nullptr;
  const bo::Lengths3& origin = value.get<bo::TransformOrigin::LengthTuple>();
  return MakeValue<CSSValueList>(CSSValues{LengthCodec::ToValue(GetLength(origin.x)),
                                           LengthCodec::ToValue(GetLength(origin.y)),
                                           LengthCodec::ToValue(GetLength(origin.z))});
}

std::optional<OffsetLength> TransformOriginCodec::ToComputed(const CSSApplyContext& context,
                                                             const CSSValue& value) {
  // Of a list the third, the distance from the plane, has no use.
  auto* list = value.As<CSSValueList>();
  if (!list) return RadiusCodec::ToComputed(context, value);
  if (list->value.size() < 2) return std::nullopt;
  auto* x = list->value[0]->As<CSSLengthValue>();
  auto* y = list->value[1]->As<CSSLengthValue>();
  if (!x || !y) return std::nullopt;
  return ResolveLength(context, OffsetLength{x->value, y->value});
}

CSSValuePtr LineHeightCodec::Parse(const bo::LineHeightType& value) {
  using bo::LineHeight;
  if (value.is(LineHeight::Normal)) return Identifier(CSSValueID::kNormal);
  if (value.is(LineHeight::Length)) {
    return LengthCodec::ToValue(GetLength(value.get<LineHeight::Length>()));
  }
  if (!value.is(LineHeight::Num)) return nullptr;
  const bo::Number& number = value.get<LineHeight::Num>();
  if (number.is(bo::Number::Calc)) return nullptr;
  const float multiple = NumberOperand(number);
  return multiple < 0 ? UnsetKeyword() : MakeValue<CSSNumberValue>(multiple);
}

std::optional<LineHeight> LineHeightCodec::ToComputed(const CSSApplyContext& context,
                                                      const CSSValue& value) {
  if (value.Is(CSSValueID::kNormal)) return Length(Kind::Auto);
  if (auto* length = value.As<CSSLengthValue>()) return ResolveLength(context, length->value);
  if (auto* number = value.As<CSSNumberValue>()) {
    return std::visit([](auto multiple) { return static_cast<float>(multiple); }, number->value);
  }
  return std::nullopt;
}

CSSValuePtr LineHeightCodec::ToValue(const LineHeight& line_height) {
  if (auto* multiple = std::get_if<float>(&line_height))
    return MakeValue<CSSNumberValue>(*multiple);
  return LengthCodec::ToValue(std::get<Length>(line_height));
}

}  // namespace tarnwell::css
