/*
 * Carries transforms, filters and shadows from the stylesheet engine's form to what a style
 * stores, in two steps. Parse works without a context and produces lists of named functions or
 * shadows with unresolved lengths; ToComputed resolves these against a CSSApplyContext into
 * operations or shadow data. The steps agree only by position: ToComputed reads arguments by the
 * index at which Parse wrote them, so both must change together. Angles are plain numbers from the
 * first step on, in radians for transforms and in degrees for hue-rotate(). An unsupported
 * function is reported and left out while the rest of its list stays.
 */
#include "tarnwell/css/codecs_effect.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "tarnwell/css/codecs_image.h"
#include "tarnwell/css/codecs_length.h"

namespace tarnwell::css {

namespace {

// A float on purpose of the arithmetic below: with a double, the products would be computed in
// double precision and could differ in the last digit.
constexpr float kPi = 3.1415927f;

CSSValuePtr Number(float number) { return MakeValue<CSSNumberValue>(number); }
// There is no context yet at this point, so relative units stay as they are until ResolveLength.
CSSValuePtr LengthArgument(const bo::Length& length) {
  return MakeValue<CSSLengthValue>(GetLength(length));
}

void ReportAngle(const bo::Angle& angle) {
  ReportUnsupported(Join({"[ZTSS] unsupported angle unit: ", VariantName(angle)}));
}

}  // namespace

// The order of the operations matters: others compute the same numbers.
float AngleInRadians(const bo::Angle& angle) {
  // Every supported unit returns from within the switch; what leaves it by break is reported and
  // counts as 0.
  switch (angle.tag()) {
    case bo::Angle::Deg:
      // 90deg gives 90 * kPi / 180, about 1.5708.
      return angle.get<bo::Angle::Deg>() * kPi / 180;
    case bo::Angle::Grad:
      // A full circle has 400 grads, so 100grad gives the same 1.5708 as 90deg.
      return angle.get<bo::Angle::Grad>() * kPi / 200;
    case bo::Angle::Rad:
      return angle.get<bo::Angle::Rad>();
    case bo::Angle::Turn:
      // 0.25turn gives 2 * 0.25 * kPi, again about 1.5708.
      return 2 * angle.get<bo::Angle::Turn>() * kPi;
    case bo::Angle::Calc:
      break;
  }
  ReportAngle(angle);
  // With 0 the function around the angle keeps its place and its other arguments, instead of
  // dropping out of the list.
  return 0;
}

// Serves hue-rotate(), whose amount is kept in degrees; transforms use AngleInRadians.
float AngleInDegrees(const bo::Angle& angle) {
  switch (angle.tag()) {
    case bo::Angle::Deg:
      return angle.get<bo::Angle::Deg>();
    case bo::Angle::Grad:
      // 360 degrees are 400 grads, hence 0.9: 100grad is 90 degrees.
      return angle.get<bo::Angle::Grad>() * 0.9f;
    case bo::Angle::Rad:
      return angle.get<bo::Angle::Rad>() * 180 / kPi;
    case bo::Angle::Turn:
      return angle.get<bo::Angle::Turn>() * 360;
    case bo::Angle::Calc:
      break;
  }
  ReportAngle(angle);
  return 0;
}

// --- Transforms ---

namespace {

// Null for "none" between other functions.
CSSValuePtr ParseTransformFunction(const bo::TransformItem& item) {
  using Item = bo::TransformItem;
  auto function = [](CSSValueID name, CSSValues arguments) {
    return MakeValue<CSSFunctionValue>(CSSFunction{name, std::move(arguments)});
  };
  // Writes the numbers in the order of the source, where CreateTransformOperation looks them up: 0
  // to 5 for matrix(), 0 to 15 for matrix3d().
  auto numbers = [&](CSSValueID name, const auto& numbers) {
    CSSValues arguments;
    std::ranges::transform(numbers, std::back_inserter(arguments), Number);
    return function(name, std::move(arguments));
  };
  switch (item.tag()) {
    case Item::Matrix:
      return numbers(CSSValueID::kMatrix, item.get<Item::Matrix>());
    case Item::Matrix3D:
      return numbers(CSSValueID::kMatrix3d, item.get<Item::Matrix3D>());
    case Item::Translate2D: {
      const auto& [x, y] = item.get<Item::Translate2D>();
      return function(CSSValueID::kTranslate, {LengthArgument(x), LengthArgument(y)});
    }
    case Item::Translate3D: {
      const auto& [x, y, z] = item.get<Item::Translate3D>();
      return function(CSSValueID::kTranslate3d,
                      {LengthArgument(x), LengthArgument(y), LengthArgument(z)});
    }
    case Item::Scale2D:
      return numbers(CSSValueID::kScale, item.get<Item::Scale2D>());
    case Item::Scale3D:
      return numbers(CSSValueID::kScale3d, item.get<Item::Scale3D>());
    case Item::Rotate2D:
      // Exactly one argument: three would be read later as an angle and a point to turn about.
      return function(CSSValueID::kRotate, {Number(AngleInRadians(item.get<Item::Rotate2D>()))});
    case Item::Rotate3D: {
      const auto& [x, y, z, angle] = item.get<Item::Rotate3D>();
      // The angle comes last here, at index 3, while the other rotations have it at index 0.
      return function(CSSValueID::kRotate3d,
                      {Number(x), Number(y), Number(z), Number(AngleInRadians(angle))});
    }
    case Item::Skew: {
      const auto& [x, y] = item.get<Item::Skew>();
      return function(CSSValueID::kSkew, {Number(AngleInRadians(x)), Number(AngleInRadians(y))});
    }
    case Item::Perspective:
      return function(CSSValueID::kPerspective, {LengthArgument(item.get<Item::Perspective>())});
    case Item::None:
      break;
  }
  // Reached by None and by a tag without a case above. The caller skips the null and goes on with
  // the next function.
  ReportUnsupported(Join({"[ZTSS] unsupported transform value: ", VariantName(item)}));
  return nullptr;
}

// The arguments of a function, each read as what the function expects in its place; 0 for what
// isn't there or is something else.
class Arguments {
 public:
  // Keeps references only, so context and values must outlive the object. The ToComputed functions
  // create it as a temporary that ends with the call that reads it.
  Arguments(const CSSApplyContext& context, const CSSValues& values)
      : context_(context), values_(values) {}

  size_t count() const { return values_.size(); }

  double NumberAt(size_t index) const {
    if (index >= count()) return 0;
    // A number may come as a literal or as a CSSNumberValue, so both kinds are tried before the
    // argument counts as 0.
    if (auto* literal = values_[index]->As<CSSNumericLiteralValue>()) return literal->value.value;
    auto* number = values_[index]->As<CSSNumberValue>();
    if (!number) return 0;
    // The value is a variant, and the visit turns whichever number type it holds into a double.
    return std::visit([](auto number) { return static_cast<double>(number); }, number->value);
  }
  Length LengthAt(size_t index) const {
    // The index is tested before the element is touched. A missing argument thus takes the same
    // way as one of another kind: translate(10px) gets a y of 0.
    auto* length = index < count() ? values_[index]->As<CSSLengthValue>() : nullptr;
    return length ? ResolveLength(context_, length->value) : Length::Fixed(0);
  }
  // Returns the bare number without its unit, so it is meant for places that take no percentage,
  // such as a z offset, a perspective or the point of a rotation.
  double PixelsAt(size_t index) const { return LengthAt(index).GetValue(); }
  // A plain number that the parser keeps as a length; percent as a fraction.
  double AmountAt(size_t index) const {
    // Not resolved against the context, for the length only carries the amount: 50% and 0.5 both
    // give 0.5. A CSSNumberValue is no length and gives 0 here.
    auto* length = index < count() ? values_[index]->As<CSSLengthValue>() : nullptr;
    return length ? length->value.GetValue() : 0;
  }

 private:
  const CSSApplyContext& context_;
  const CSSValues& values_;
};

// Null for a function that is no transform.
TransformOperationPtr CreateTransformOperation(CSSValueID function, const Arguments& arguments) {
  using Operation = TransformOperation;
  // The count of arguments picks the form: rotate() with 1.5, 10px and 20px turns about the point
  // (10, 20), while any count but three turns about the axis the caller names.
  auto rotate = [&](float x, float y, float z, Operation::OperationType type) {
    // With a point behind the angle, about that point of the plane.
    if (arguments.count() == 3) {
      return TransformOperationPtr(base::MakeRefCounted<RotateAroundOriginTransformOperation>(
          arguments.NumberAt(0), arguments.PixelsAt(1), arguments.PixelsAt(2)));
    }
    return TransformOperationPtr(base::MakeRefCounted<RotateTransformOperation>(
        Rotation{x, y, z, arguments.NumberAt(0)}, type));
  };
  auto scale = [](double x, double y, double z, Operation::OperationType type) {
    return TransformOperationPtr(base::MakeRefCounted<ScaleTransformOperation>(x, y, z, type));
  };
  auto skew = [](double x, double y, Operation::OperationType type) {
    return TransformOperationPtr(base::MakeRefCounted<SkewTransformOperation>(x, y, type));
  };
  auto translate = [](Length x, Length y, double z, Operation::OperationType type) {
    return TransformOperationPtr(
        base::MakeRefCounted<TranslateTransformOperation>(std::move(x), std::move(y), z, type));
  };
  auto number = [&](size_t index) { return arguments.NumberAt(index); };
  const Length zero = Length::Fixed(0);

  // Knows more names than ParseTransformFunction writes: single-axis functions such as scaleX() or
  // rotateZ() appear only in values made elsewhere.
  switch (function) {
    case CSSValueID::kMatrix:
      return base::MakeRefCounted<MatrixTransformOperation>(number(0), number(1), number(2),
                                                            number(3), number(4), number(5));
    case CSSValueID::kMatrix3d: {
      TransformationMatrix matrix;
      // matrix3d() lists its numbers column by column, so the first index of m is the column.
      // Number 12, the x translation, lands in m[3][0], since 12 / 4 = 3 and 12 % 4 = 0.
      for (size_t i = 0; i < 16; ++i) matrix.m[i / 4][i % 4] = number(i);
      return base::MakeRefCounted<Matrix3DTransformOperation>(matrix);
    }
    case CSSValueID::kPerspective:
      return base::MakeRefCounted<PerspectiveTransformOperation>(arguments.PixelsAt(0));
    case CSSValueID::kRotate:
      return rotate(0, 0, 1, Operation::Rotate);
    case CSSValueID::kRotateX:
      return rotate(1, 0, 0, Operation::RotateX);
    case CSSValueID::kRotateY:
      return rotate(0, 1, 0, Operation::RotateY);
    case CSSValueID::kRotateZ:
      return rotate(0, 0, 1, Operation::RotateZ);
    case CSSValueID::kRotate3d:
      // Doesn't go through the rotate helper, which takes the angle from index 0. The casts are
      // needed because braces don't allow narrowing from double to the float axis.
      return base::MakeRefCounted<RotateTransformOperation>(
          Rotation{static_cast<float>(number(0)), static_cast<float>(number(1)),
                   static_cast<float>(number(2)), number(3)},
          Operation::Rotate3D);
    case CSSValueID::kScale:
      // A single factor holds for both axes: scale(2) reads index 0 twice and gives (2, 2, 1).
      // Reading index 1 regardless would yield 0 and flatten the box.
      return scale(number(0), number(arguments.count() > 1 ? 1 : 0), 1, Operation::Scale);
    case CSSValueID::kScaleX:
      return scale(number(0), 1, 1, Operation::ScaleX);
    case CSSValueID::kScaleY:
      return scale(1, number(0), 1, Operation::ScaleY);
    case CSSValueID::kScaleZ:
      return scale(1, 1, number(0), Operation::ScaleZ);
    case CSSValueID::kScale3d:
      return scale(number(0), number(1), number(2), Operation::Scale3D);
    case CSSValueID::kSkew:
      // Needs no fallback like that of scale(): a missing second angle reads as 0, which is what
      // skew() with one angle means.
      return skew(number(0), number(1), Operation::Skew);
    case CSSValueID::kSkewX:
      return skew(number(0), 0, Operation::SkewX);
    case CSSValueID::kSkewY:
      return skew(0, number(0), Operation::SkewY);
    case CSSValueID::kTranslate:
      return translate(arguments.LengthAt(0), arguments.LengthAt(1), 0, Operation::Translate);
    case CSSValueID::kTranslateX:
      return translate(arguments.LengthAt(0), zero, 0, Operation::TranslateX);
    case CSSValueID::kTranslateY:
      return translate(zero, arguments.LengthAt(0), 0, Operation::TranslateY);
    case CSSValueID::kTranslateZ:
      // z is resolved to pixels here, unlike x and y, which stay lengths until the box is known.
      return translate(zero, zero, arguments.PixelsAt(0), Operation::TranslateZ);
    case CSSValueID::kTranslate3d:
      return translate(arguments.LengthAt(0), arguments.LengthAt(1), arguments.PixelsAt(2),
                       Operation::Translate3D);
    default:
      return nullptr;
  }
}

}  // namespace

CSSValuePtr TransformCodec::Parse(const bo::TransformType& value) {
  // By the rule for codecs, null means that the declaration becomes unset.
  if (!value.is(bo::Transform::Series)) return nullptr;
  CSSValues functions;
  for (const bo::TransformItem& item : value.get<bo::Transform::Series>()) {
    if (CSSValuePtr function = ParseTransformFunction(item)) functions.push_back(function);
  }
  // If every function was left out, this is an empty list and not null: the declaration still
  // counts and computes to a transform without functions.
  return MakeValue<CSSValueList>(std::move(functions));
}

std::optional<TransformOperations> TransformCodec::ToComputed(const CSSApplyContext& context,
                                                              const CSSValue& value) {
  // Already computed, so it passes through unchanged and the context isn't needed.
  if (auto* transform = value.As<CSSTransformListValue>()) return transform->value;
  // Stays empty for a value that is neither kind, such as the word none. This function returns a
  // list in every case and never nullopt.
  TransformOperations transform;
  if (auto* functions = value.As<CSSValueList>()) {
    for (const CSSValuePtr& item : functions->value) {
      auto* function = item->As<CSSFunctionValue>();
      if (!function) continue;
      TransformOperationPtr operation = CreateTransformOperation(
          function->value.name, Arguments(context, function->value.arguments));
      // Names that are no transform give null, which must not enter the list: its users call the
      // operations without expecting gaps.
      if (operation) transform.operations.push_back(std::move(operation));
    }
  }
  return transform;
}

// --- Filters ---

namespace {

// "filter" or "backdrop-filter" is the property's name in reports.
CSSValuePtr ParseFilterFunctions(const bo::Array<bo::FilterFunc>& functions,
                                 std::string_view property) {
  using Function = bo::FilterFunc;
  CSSValues result;
  // Gives each function exactly one argument, the count at which CreateFilterOperation reads an
  // amount instead of taking its default.
  auto add = [&](CSSValueID name, CSSValuePtr argument) {
    result.push_back(
        MakeValue<CSSFunctionValue>(CSSFunction{name, CSSValues{std::move(argument)}}));
  };
  for (const Function& function : functions) {
    switch (function.tag()) {
      case Function::Url:
      case Function::DropShadow:
        // Only this function is lost: blur(2px) url(#a) still yields a list with the blur.
        ReportUnsupported(
            Join({"[ZTSS] ", property, " function ",
                  function.is(Function::Url) ? "url()" : "drop-shadow()", " is not supported"}));
        break;
      case Function::Blur:
        add(CSSValueID::kBlur, LengthArgument(function.get<Function::Blur>()));
        break;
      case Function::Brightness:
        // Amounts travel as lengths, which can hold a plain number as well as a percentage;
        // AmountAt reads them back.
        add(CSSValueID::kBrightness, LengthArgument(function.get<Function::Brightness>()));
        break;
      case Function::Contrast:
        add(CSSValueID::kContrast, LengthArgument(function.get<Function::Contrast>()));
        break;
      case Function::Grayscale:
        add(CSSValueID::kGrayscale, LengthArgument(function.get<Function::Grayscale>()));
        break;
      case Function::HueRotate:
        // An angle is stored as a number and not as a length, so it is read back with NumberAt.
        add(CSSValueID::kHueRotate, Number(AngleInDegrees(function.get<Function::HueRotate>())));
        break;
      case Function::Invert:
        add(CSSValueID::kInvert, LengthArgument(function.get<Function::Invert>()));
        break;
      case Function::Opacity:
        add(CSSValueID::kOpacity, LengthArgument(function.get<Function::Opacity>()));
        break;
      case Function::Saturate:
        add(CSSValueID::kSaturate, LengthArgument(function.get<Function::Saturate>()));
        break;
      case Function::Sepia:
        add(CSSValueID::kSepia, LengthArgument(function.get<Function::Sepia>()));
        break;
    }
  }
  return MakeValue<CSSValueList>(std::move(result));
}

// A template because filter and backdrop-filter have separate types in the stylesheet engine,
// though with the same None and List.
template <typename Filter>
CSSValuePtr ParseFilter(const bo::Declared<Filter>& value, std::string_view property) {
  // The word stays a value of its own. FilterCodec::ToComputed finds no list in it and returns one
  // without operations.
  if (value.is(Filter::None)) return Identifier(CSSValueID::kNone);
  if (!value.is(Filter::List)) return nullptr;
  return ParseFilterFunctions(value.template get<Filter::List>(), property);
}

// Null for a function that is no filter.
base::RefPtr<const FilterOperation> CreateFilterOperation(CSSValueID function,
                                                          const Arguments& arguments) {
  // Without an argument the amount is 1: the full effect for grayscale(), no change for
  // brightness(). hue-rotate() and blur() read their argument themselves and ignore this.
  const double amount = arguments.count() == 1 ? arguments.AmountAt(0) : 1;
  // Grayscale, sepia, saturate and hue-rotate compute a color channel from several others, which
  // takes a matrix. The remaining amounts change each channel by itself and go through
  // change_channels.
  auto mix_channels = [](double amount, FilterType type) {
    return base::MakeRefCounted<BasicColorMatrixFilterOperation>(amount, type);
  };
  auto change_channels = [](double amount, FilterType type) {
    return base::MakeRefCounted<BasicComponentTransferFilterOperation>(amount, type);
  };
  switch (function) {
    case CSSValueID::kInvert:
      return change_channels(amount, FilterType::kInvert);
    case CSSValueID::kGrayscale:
      return mix_channels(amount, FilterType::kGrayscale);
    case CSSValueID::kSepia:
      return mix_channels(amount, FilterType::kSepia);
    case CSSValueID::kSaturate:
      return mix_channels(amount, FilterType::kSaturate);
    case CSSValueID::kHueRotate:
      return mix_channels(arguments.NumberAt(0), FilterType::kHueRotate);
    case CSSValueID::kOpacity:
      return change_channels(amount, FilterType::kOpacity);
    case CSSValueID::kBrightness:
      return change_channels(amount, FilterType::kBrightness);
    case CSSValueID::kContrast:
      return change_channels(amount, FilterType::kContrast);
    case CSSValueID::kBlur:
      // A missing radius resolves to a fixed 0, which means no blur.
      return base::MakeRefCounted<BlurFilterOperation>(arguments.LengthAt(0));
    default:
      return nullptr;
  }
}

}  // namespace

CSSValuePtr FilterCodec::Parse(const bo::FilterType& value) { return ParseFilter(value, "filter"); }

CSSValuePtr BackdropFilterCodec::Parse(const bo::BackdropFilterType& value) {
  return ParseFilter(value, "backdrop-filter");
}

std::optional<FilterOperations> FilterCodec::ToComputed(const CSSApplyContext& context,
                                                        const CSSValue& value) {
  if (auto* filter = value.As<CSSFilterValue>()) return filter->value;
  // As with transforms, any other kind of value leaves this empty, and nullopt is never returned.
  FilterOperations filter;
  if (auto* functions = value.As<CSSValueList>()) {
    for (const CSSValuePtr& item : functions->value) {
      auto* function = item->As<CSSFunctionValue>();
      if (!function) continue;
      auto operation = CreateFilterOperation(function->value.name,
                                             Arguments(context, function->value.arguments));
      if (operation) filter.operations.push_back(std::move(operation));
    }
  }
  return filter;
}

// --- Shadows ---

CSSValuePtr BoxShadowCodec::Parse(const bo::BoxShadowType& value) {
  // Kept as a word here; ShadowCodec::ToComputed turns it into an empty list.
  if (value.is(bo::BoxShadow::None)) return Identifier(CSSValueID::kNone);
  if (!value.is(bo::BoxShadow::List)) return nullptr;
  using Part = bo::ShadowItemType;
  CSSValues shadows;
  for (const bo::BoxShadowItem& item : value.get<bo::BoxShadow::List>()) {
    // Starts from the defaults of ShadowData, which remain for each part the sheet leaves out.
    ShadowData shadow;
    // The parts come tagged, so their order doesn't matter; if one kind came twice, the later
    // would win.
    for (const Part& part : item.get<bo::BoxShadowItem::List>()) {
      switch (part.tag()) {
        case Part::Inset:
          shadow.inset = true;
          break;
        case Part::OffsetX:
          shadow.offset.x = GetLength(part.get<Part::OffsetX>());
          break;
        case Part::OffsetY:
          shadow.offset.y = GetLength(part.get<Part::OffsetY>());
          break;
        case Part::BlurRadius:
          shadow.blur = GetLength(part.get<Part::BlurRadius>());
          break;
        case Part::SpreadRadius:
          shadow.spread = GetLength(part.get<Part::SpreadRadius>());
          break;
        case Part::Color:
          // The element's own color isn't known while parsing, so the flag records that it is
          // wanted.
          shadow.is_current_color = part.get<Part::Color>().is(bo::Color::CurrentColor);
          shadow.color = GetColor(part.get<Part::Color>());
          break;
      }
    }
    shadows.push_back(MakeValue<CSSShadowValue>(std::move(shadow)));
  }
  return MakeValue<CSSValueList>(std::move(shadows));
}

CSSValuePtr TextShadowCodec::Parse(const bo::TextShadowType& value) {
  if (value.is(bo::TextShadow::None)) return Identifier(CSSValueID::kNone);
  if (!value.is(bo::TextShadow::List)) return nullptr;
  CSSValues shadows;
  for (const bo::TextShadowItem& item : value.get<bo::TextShadow::List>()) {
    const bo::TextShadowParts& parts = item.get<bo::TextShadowItem::TextShadowValue>();
    ShadowData shadow;
    shadow.offset = {GetLength(parts.offset_x), GetLength(parts.offset_y)};
    // The blur is optional. Undefined is tested first so that the default stays and GetLength
    // doesn't see it.
    if (!parts.blur_radius.is(bo::Length::Undefined)) shadow.blur = GetLength(parts.blur_radius);
    shadow.is_current_color = parts.color.is(bo::Color::CurrentColor);
    // A text shadow without a color is black, and its flag for the current color is false.
    shadow.color = parts.color.is(bo::Color::Undefined) ? kBlack : GetColor(parts.color);
    shadows.push_back(MakeValue<CSSShadowValue>(std::move(shadow)));
  }
  return MakeValue<CSSValueList>(std::move(shadows));
}

std::optional<std::vector<ShadowData>> ShadowCodec::ToComputed(const CSSApplyContext& context,
                                                               const CSSValue& value) {
  std::vector<ShadowData> shadows;
  // No shadows is a valid result, an empty list. It has to be told apart from nullopt below, which
  // means that the value is of another kind.
  if (value.Is(CSSValueID::kNone)) return shadows;
  auto* list = value.As<CSSValueList>();
  if (!list) return std::nullopt;
  for (const CSSValuePtr& item : list->value) {
    auto* shadow = item->As<CSSShadowValue>();
    if (!shadow) continue;
    // Resolved in a copy, because the parsed value may be applied again with another context,
    // where the same relative length gives other pixels.
    ShadowData resolved = shadow->value;
    resolved.offset = ResolveLength(context, resolved.offset);
    resolved.blur = ResolveLength(context, resolved.blur);
    resolved.spread = ResolveLength(context, resolved.spread);
    // Only lengths have been resolved; the color and its flag go on as they were parsed.
    shadows.push_back(std::move(resolved));
  }
  return shadows;
}

// Gives a list even when there are no shadows, not the word none; ToComputed reads both as an
// empty vector.
CSSValuePtr ShadowCodec::ToValue(const std::vector<ShadowData>& shadows) {
  CSSValues list;
  for (const ShadowData& shadow : shadows) list.push_back(MakeValue<CSSShadowValue>(shadow));
  return MakeValue<CSSValueList>(std::move(list));
}

}  // namespace tarnwell::css
