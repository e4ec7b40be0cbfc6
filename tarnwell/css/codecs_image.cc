/*
 * Converts colours and the image, repetition, size and position of background and mask layers from
 * stylesheet values to CSSValue objects, then to computed values, and back. Parse checks the form
 * of the input and reports what it can't take, ToComputed resolves lengths that depend on the
 * context, and ToValue builds a CSSValue that ToComputed can read again. Layer properties hold two
 * layers at most: image, repetition and size go through ParseLayers and join two layers in a
 * CSSPairValue, while position uses a list. Apart from reports, the one effect on the outside is
 * the image preload callback.
 */
#include "tarnwell/css/codecs_image.h"

#include <utility>

#include "tarnwell/css/codecs_effect.h"
#include "tarnwell/css/codecs_length.h"

namespace tarnwell::css {

namespace {

Color FromRgba(const bo::Rgba& color) {
  return Color::FromARGB(color.alpha, color.red, color.green, color.blue);
}

// One value for each layer, or one for both; any other number is reported and becomes unset.
template <typename Item, typename ParseItem>
CSSValuePtr ParseLayers(const bo::Array<Item>& items, std::string_view report_for_more,
                        ParseItem parse_item) {
  // A single item stays bare instead of becoming a pair. ToComputed tells by this that one value
  // was given and decides itself what the second layer gets.
  if (items.size() == 1) return parse_item(items[0]);
  if (items.size() != 2) {
    ReportUnsupported(report_for_more);
    return UnsetKeyword();
  }
  // Braces evaluate their elements from left to right, so reports from the first layer come before
  // those from the second.
  return MakeValue<CSSPairValue>(CSSPair{parse_item(items[0]), parse_item(items[1])});
}

}  // namespace

// --- Colours ---

Color GetColor(const bo::Color& color) {
  // Gradient stops need some colour in every case, so a colour that isn't specified counts as
  // transparent here.
  auto* specified = color.get_if<bo::Color::Specified>();
  return specified ? FromRgba(*specified) : kTransparent;
}

CSSValuePtr ColorCodec::Parse(const bo::ColorType& value) {
  // Unlike GetColor, this gives null for a colour that isn't specified, so that it can't be
  // mistaken for a transparent one.
  if (!value.is(bo::Color::Specified)) return nullptr;
  return ToValue(FromRgba(value.get<bo::Color::Specified>()));
}

std::optional<Color> ColorCodec::ToComputed(const CSSApplyContext&, const CSSValue& value) {
  auto* color = value.As<CSSColorValue>();
  return color ? std::optional(color->value) : std::nullopt;
}

// --- Images ---

namespace {

// Conic stops are measured in whole turns: 90 degrees gives 90 / 360 = 0.25.
float AngleInTurns(const bo::Angle& angle) { return AngleInDegrees(angle) / 360; }

CSSValuePtr ParseGradient(const bo::LinearGradientItem& gradient) {
  LinearGradient result;
  result.angle = AngleInRadians(gradient.angle);
  for (const bo::GradientColorItem& item : gradient.items) {
    auto* stop = item.get_if<bo::GradientColorItem::ColorHint>();
    // An item of another kind is skipped before anything is added, so it leaves neither a colour
    // nor a stop.
    if (!stop) continue;
    result.colors.push_back(GetColor(stop->color));
    // Both pixel and ratio positions are kept as lengths here, whereas the radial gradient below
    // takes ratios alone and stores them as plain numbers.
    if (stop->position.is(bo::Length::Px) || stop->position.is(bo::Length::Ratio)) {
      result.stops.push_back(GetLength(stop->position));
    } else {
      ReportUnsupported(
          "[ZTSS] background-image/mask-image linear-gradient only support percentage / fixed "
          "length unit.");
    }
  }
  return MakeValue<CSSLinearGradientValue>(std::move(result));
}

CSSValuePtr ParseGradient(const bo::RadialGradientItem& gradient) {
  // Checked before anything is built: another shape drops the whole gradient, while an unsupported
  // radius or stop further down is only reported.
  if (gradient.shape != bo::GradientShape::Circle) {
    ReportUnsupported(
        "[ZTSS] background-image/mask-image radial-gradient only support circle shape.");
    return UnsetKeyword();
  }
  RadialGradient result;
  // The tag is cast directly, so the enumerators of RadialGradient::Size must keep the numbering
  // of the alternatives in bo::GradientSize.
  result.size = static_cast<RadialGradient::Size>(gradient.size.tag());
  // An explicit size takes its radius from x alone, as the shape is a circle. For keyword sizes,
  // or an x that isn't in pixels, radius keeps its default.
  if (auto* size = gradient.size.get_if<bo::GradientSize::Len>()) {
    if (auto* radius = size->x.get_if<bo::Length::Px>()) {
      result.radius = *radius;
    } else {
      ReportUnsupported(
          "[ZTSS] background-image/mask-image radial-gradient only support px length unit.");
    }
  }
  // The centre may still depend on the context, which Parse doesn't have; ImageToComputed resolves
  // it later.
  result.center = GetLength(gradient.position.get<bo::GradientPosition::Pos>());
  for (const bo::GradientColorItem& item : gradient.items) {
    auto* stop = item.get_if<bo::GradientColorItem::ColorHint>();
    if (!stop) continue;
    result.colors.push_back(GetColor(stop->color));
    if (auto* fraction = stop->position.get_if<bo::Length::Ratio>()) {
      result.stops.push_back(*fraction);
    } else {
      ReportUnsupported(
          "[ZTSS] background-image/mask-image radial-gradient only support percentage length "
          "unit.");
    }
  }
  return MakeValue<CSSRadialGradientValue>(std::move(result));
}

CSSValuePtr ParseGradient(const bo::ConicGradientItem& gradient) {
  ConicGradient result;
  // The starting angle is in radians, but the stops below are in turns, so the two can't be
  // compared directly.
  result.angle = AngleInRadians(gradient.angle);
  result.center = GetLength(gradient.position.get<bo::GradientPosition::Pos>());
  for (const bo::GradientColorItem& item : gradient.items) {
    auto* stop = item.get_if<bo::GradientColorItem::AngleOrPercentageColorHint>();
    if (!stop) continue;
    using bo::AngleOrPercentage;
    result.colors.push_back(GetColor(stop->color));
    // Angles are converted to turns and percentages are stored as they come, so both kinds end up
    // in one list of numbers. A stop at 180 degrees is stored as 0.5.
    result.stops.push_back(stop->position.is(AngleOrPercentage::Angle)
                               ? AngleInTurns(stop->position.get<AngleOrPercentage::Angle>())
                               : stop->position.get<AngleOrPercentage::Percentage>());
  }
  return MakeValue<CSSConicGradientValue>(std::move(result));
}

CSSValuePtr ParseImage(const bo::BackgroundImageItem& image) {
  using Item = bo::BackgroundImageItem;
  using Gradient = bo::BackgroundImageGradientItem;
  if (image.is(Item::None)) return Identifier(CSSValueID::kNone);
  if (auto* url = image.get_if<Item::Url>()) return MakeValue<CSSStringValue>(ToString(*url));
  auto* gradient = image.get_if<Item::Gradient>();
  // The image is neither "none", a URL nor a gradient, so this layer alone becomes unset; the
  // other layer is still parsed.
  if (!gradient) return UnsetKeyword();
  switch (gradient->tag()) {
    case Gradient::LinearGradient:
      return ParseGradient(gradient->get<Gradient::LinearGradient>());
    case Gradient::RadialGradient:
      return ParseGradient(gradient->get<Gradient::RadialGradient>());
    case Gradient::ConicGradient:
      return ParseGradient(gradient->get<Gradient::ConicGradient>());
  }
  return UnsetKeyword();
}

// Gives the computed image of one layer. The keyword "none" has no branch of its own: it matches
// no type below and ends as the empty datum, like any other value not handled here.
BackgroundImageDatum ImageToComputed(const CSSApplyContext& context, const CSSValue& value) {
  if (auto* url = value.As<CSSStringValue>()) {
    // An empty URL counts as no image and must return before the preload callback is reached.
    if (url->value.empty()) return {};
    // The callback is optional, hence the test. It runs on every computation of a URL, so the same
    // image can be announced more than once.
    if (context.preload_image) context.preload_image(url->value);
    return url->value;
  }
  if (auto* linear = value.As<CSSLinearGradientValue>()) return linear->value;
  if (auto* radial = value.As<CSSRadialGradientValue>()) {
    // The gradient is copied because the CSSValue is const and must keep its unresolved centre for
    // a later computation with another context.
    RadialGradient gradient = radial->value;
    gradient.center = ResolveLength(context, gradient.center);
    return gradient;
  }
  if (auto* conic = value.As<CSSConicGradientValue>()) {
    ConicGradient gradient = conic->value;
    gradient.center = ResolveLength(context, gradient.center);
    return gradient;
  }
  return {};
}

CSSValuePtr ImageToValue(const BackgroundImageDatum& image) {
  // std::visit needs an overload for each alternative, so a new kind of image in
  // BackgroundImageDatum has to be added here as well as in ImageToComputed.
  struct Visitor {
    CSSValuePtr operator()(std::monostate) const { return Identifier(CSSValueID::kNone); }
    CSSValuePtr operator()(const std::string& url) const { return MakeValue<CSSStringValue>(url); }
    CSSValuePtr operator()(const LinearGradient& gradient) const {
      return MakeValue<CSSLinearGradientValue>(gradient);
    }
    CSSValuePtr operator()(const RadialGradient& gradient) const {
      return MakeValue<CSSRadialGradientValue>(gradient);
    }
    CSSValuePtr operator()(const ConicGradient& gradient) const {
      return MakeValue<CSSConicGradientValue>(gradient);
    }
  };
  return std::visit(Visitor(), image);
}

}  // namespace

CSSValuePtr ImageCodec::Parse(const bo::BackgroundImageType& value) {
  if (!value.is(bo::BackgroundImage::List)) return nullptr;
  return ParseLayers(value.get<bo::BackgroundImage::List>(),
                     "[ZTSS] background-image/mask-image currently only support dual values (one "
                     "image and one gradient)",
                     ParseImage);
}

std::optional<ImageCodec::Images> ImageCodec::ToComputed(const CSSApplyContext& context,
                                                         const CSSValue& value) {
  if (auto* pair = value.As<CSSPairValue>()) {
    return Images{ImageToComputed(context, *pair->value.first),
                  ImageToComputed(context, *pair->value.second)};
  }
  // A single image fills the first layer and leaves the second empty. Repetition, size and
  // position differ: they apply a single value to both layers.
  return Images{ImageToComputed(context, value), {}};
}

CSSValuePtr ImageCodec::ToValue(const Images& images) {
  const CSSValuePtr first = ImageToValue(images.first);
  // An empty second layer is left out, and ToComputed makes it empty again. An empty first layer
  // before a real second one is still written as "none" in a pair, so the second keeps its place.
  if (std::holds_alternative<std::monostate>(images.second)) return first;
  return MakeValue<CSSPairValue>(CSSPair{first, ImageToValue(images.second)});
}

// --- Repetition ---

namespace {

CSSValuePtr ParseRepeat(const bo::BackgroundRepeatItem& item) {
  using bo::BackgroundRepeatValue;
  const auto& [x, y] = item.get<bo::BackgroundRepeatItem::Pos>();
  const bool repeats_x = x == BackgroundRepeatValue::Repeat;
  const bool repeats_y = y == BackgroundRepeatValue::Repeat;
  // With x repeating, y alone decides: Repeat on both axes gives "repeat", while Repeat with
  // NoRepeat gives "repeat-x".
  if (repeats_x) return Identifier(repeats_y ? CSSValueID::kRepeat : CSSValueID::kRepeatX);
  if (x == BackgroundRepeatValue::NoRepeat && y == BackgroundRepeatValue::NoRepeat) {
    return Identifier(CSSValueID::kNoRepeat);
  }
  // "space" and "round" are no different from "repeat".
  return Identifier(repeats_y ? CSSValueID::kRepeatY : CSSValueID::kRepeat);
}

// The keywords and the computed values have the same order.
ImageRepeat RepeatToComputed(const CSSValue& value) {
  auto* keyword = value.As<CSSIdentifierValue>();
  // The range test must come before the cast below, since a keyword outside kRepeat to kNoRepeat
  // would give a number that ImageRepeat doesn't have. Such a value counts as "repeat".
  if (!keyword || keyword->value < CSSValueID::kRepeat || keyword->value > CSSValueID::kNoRepeat) {
    return ImageRepeat::kRepeat;
  }
  // Subtracting kRepeat turns the keyword into an index: kRepeat itself gives 0 and the keyword
  // after it gives 1. RepeatToValue adds the same base back, so reordering either enumeration
  // breaks both directions.
  return static_cast<ImageRepeat>(static_cast<int32_t>(keyword->value) -
                                  static_cast<int32_t>(CSSValueID::kRepeat));
}

CSSValuePtr RepeatToValue(ImageRepeat repeat) {
  return Identifier(static_cast<CSSValueID>(static_cast<int32_t>(CSSValueID::kRepeat) +
                                            static_cast<int32_t>(repeat)));
}

}  // namespace

CSSValuePtr ImageRepeatCodec::Parse(const bo::BackgroundRepeatType& value) {
  if (!value.is(bo::BackgroundRepeat::List)) return nullptr;
  return ParseLayers(value.get<bo::BackgroundRepeat::List>(),
                     "[ZTSS] background-repeat/mask-repeat does not support multiple pairs",
                     ParseRepeat);
}

std::optional<ImageRepeatCodec::Repeats> ImageRepeatCodec::ToComputed(const CSSApplyContext&,
                                                                      const CSSValue& value) {
  if (auto* pair = value.As<CSSPairValue>()) {
    return Repeats{RepeatToComputed(*pair->value.first), RepeatToComputed(*pair->value.second)};
  }
  return Repeats{RepeatToComputed(value), RepeatToComputed(value)};
}

// Writes a pair even when both layers are equal, so reading it back takes the pair branch and
// yields the same two values.
CSSValuePtr ImageRepeatCodec::ToValue(const Repeats& repeats) {
  return MakeValue<CSSPairValue>(
      CSSPair{RepeatToValue(repeats.first), RepeatToValue(repeats.second)});
}

// --- Size ---

namespace {

// Read in both directions, by keyword in SizeToComputed and by fit in SizeToValue. The first match
// wins, so each keyword and each fit should occur once, or a value won't survive the round trip.
constexpr std::pair<CSSValueID, BoxFit> kSizeKeywords[] = {
    {CSSValueID::kAuto, BoxFit::kCenter},
    {CSSValueID::kCover, BoxFit::kAspectFill},
    {CSSValueID::kContain, BoxFit::kAspectFit},
};

CSSValuePtr ParseSize(const bo::BackgroundSizeItem& size) {
  using Item = bo::BackgroundSizeItem;
  auto* lengths = size.get_if<Item::Length>();
  // The stylesheet engine writes "auto" as two lengths as well.
  if (lengths && !(lengths->x.is(bo::Length::Auto) && lengths->y.is(bo::Length::Auto))) {
    return MakeValue<CSSOffsetLengthValue>(GetLength(*lengths));
  }
  return Identifier(size.is(Item::Cover)     ? CSSValueID::kCover
                    : size.is(Item::Contain) ? CSSValueID::kContain
                                             : CSSValueID::kAuto);
}

BackgroundSize SizeToComputed(const CSSApplyContext& context, const CSSValue& value) {
  if (auto* lengths = value.As<CSSOffsetLengthValue>()) {
    return ResolveLength(context, lengths->value);
  }
  // Lengths have been dealt with above, so what remains should be a keyword; one that isn't in the
  // table gets kCenter, the same result as "auto".
  for (auto [keyword, fit] : kSizeKeywords) {
    if (value.Is(keyword)) return fit;
  }
  return BoxFit::kCenter;
}

CSSValuePtr SizeToValue(const BackgroundSize& size) {
  if (auto* lengths = std::get_if<OffsetLength>(&size)) {
    return MakeValue<CSSOffsetLengthValue>(*lengths);
  }
  for (auto [keyword, fit] : kSizeKeywords) {
    // std::get throws if the variant holds another type, so this relies on the branch for
    // OffsetLength having returned already.
    if (std::get<BoxFit>(size) == fit) return Identifier(keyword);
  }
  return Identifier(CSSValueID::kAuto);
}

}  // namespace

CSSValuePtr ImageSizeCodec::Parse(const bo::BackgroundSizeType& value) {
  if (!value.is(bo::BackgroundSize::List)) return nullptr;
  return ParseLayers(value.get<bo::BackgroundSize::List>(),
                     "[ZTSS] background-size/mask-size does not support multiple pairs", ParseSize);
}

std::optional<ImageSizeCodec::Sizes> ImageSizeCodec::ToComputed(const CSSApplyContext& context,
                                                                const CSSValue& value) {
  if (auto* pair = value.As<CSSPairValue>()) {
    return Sizes{SizeToComputed(context, *pair->value.first),
                 SizeToComputed(context, *pair->value.second)};
  }
  // Resolved once and used for both layers, since one size applies to each of them.
  const BackgroundSize size = SizeToComputed(context, value);
  return Sizes(size, size);
}

CSSValuePtr ImageSizeCodec::ToValue(const Sizes& sizes) {
  return MakeValue<CSSPairValue>(CSSPair{SizeToValue(sizes.first), SizeToValue(sizes.second)});
}

// --- Position ---

namespace {

// An edge and the offset from it; null for a form that only the shorthand has.
CSSValuePtr ParsePosition(const bo::BackgroundPositionItem& item) {
  auto* value = item.get_if<bo::BackgroundPositionItem::Value>();
  if (!value) {
    ReportUnsupported(
        Join({"[ZTSS] background-position-(x|y)/mask-position-(x|y) not supported type: ",
              VariantName(item)}));
    return nullptr;
  }
  // Indexed by the tag of the value, so the order must match that of its alternatives: tag 0 is
  // the top edge and tag 2 the left. A new alternative needs an entry here.
  constexpr CSSValueID kEdges[] = {CSSValueID::kTop, CSSValueID::kBottom, CSSValueID::kLeft,
                                   CSSValueID::kRight};
  // The payload type depends on the tag, so a generic lambda picks the right one and GetLength
  // brings each to a Length.
  const Length offset = value->visit([&](auto tag) { return GetLength(value->payload(tag)); });
  return MakeValue<CSSPairValue>(
      CSSPair{Identifier(kEdges[value->tag()]), MakeValue<CSSLengthValue>(offset)});
}

std::optional<EdgeOffset> PositionToComputed(const CSSApplyContext& context,
                                             const CSSValue& value) {
  auto* pair = value.As<CSSPairValue>();
  // Both halves are tested for null before they are dereferenced below. Any mismatch gives no
  // value instead of a default position.
  if (!pair || !pair->value.first || !pair->value.second) return std::nullopt;
  auto* edge = pair->value.first->As<CSSIdentifierValue>();
  auto* offset = pair->value.second->As<CSSLengthValue>();
  if (!edge || !offset) return std::nullopt;
  return EdgeOffset{edge->value, ResolveLength(context, offset->value)};
}

CSSValuePtr PositionToValue(const EdgeOffset& position) {
  return MakeValue<CSSPairValue>(
      CSSPair{Identifier(position.edge), MakeValue<CSSLengthValue>(position.offset)});
}

}  // namespace

CSSValuePtr ImagePositionCodec::Parse(const bo::BackgroundPositionType& value) {
  if (!value.is(bo::BackgroundPosition::List)) return nullptr;
  const bo::Array<bo::BackgroundPositionItem>& items = value.get<bo::BackgroundPosition::List>();
  // The count is checked here because ParseLayers would join two layers in a CSSPairValue, which
  // PositionToComputed would take for one edge with its offset.
  if (items.size() != 1 && items.size() != 2) {
    ReportUnsupported(
        "[ZTSS] background-position-(x|y)/mask-position-(x|y) only support dual value");
    return UnsetKeyword();
  }
  CSSValues layers;
  for (const bo::BackgroundPositionItem& item : items) {
    CSSValuePtr position = ParsePosition(item);
    // One layer that can't be parsed makes the whole property unset, even if the other was fine;
    // ParsePosition has already reported it.
    if (!position) return UnsetKeyword();
    layers.push_back(std::move(position));
  }
  // Both layers in a list, for a pair is already the form of one.
  return layers.size() == 1 ? layers[0] : MakeValue<CSSValueList>(std::move(layers));
}

std::optional<ImagePositionCodec::Positions> ImagePositionCodec::ToComputed(
    const CSSApplyContext& context, const CSSValue& value) {
  auto* layers = value.As<CSSValueList>();
  // A list must have exactly two entries, which also makes the indexing below valid. Parse returns
  // a single position without a list around it.
  if (layers && layers->value.size() != 2) return std::nullopt;
  const auto first = PositionToComputed(context, layers ? *layers->value[0] : value);
  // A lone position is copied to the second layer. If either layer fails to convert, the result is
  // empty and the good one is dropped too.
  const auto second = layers ? PositionToComputed(context, *layers->value[1]) : first;
  return first && second ? std::optional(Positions(*first, *second)) : std::nullopt;
}

// Always a list of two, even for equal layers, which is the list length that ToComputed accepts.
CSSValuePtr ImagePositionCodec::ToValue(const Positions& positions) {
  return MakeValue<CSSValueList>(
      CSSValues{PositionToValue(positions.first), PositionToValue(positions.second)});
}

}  // namespace tarnwell::css
