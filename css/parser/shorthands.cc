/*
 * Splits the value of a shorthand into its longhands: each function outside the unnamed namespaces
 * reads the tokens and appends a declaration for every longhand to `out`. A part that the value
 * leaves out is declared with a default instead of being skipped, so an earlier longhand does not
 * show through. Reading comes first and declaring last, so a refused value leaves `out` as it was.
 * The list shorthands gather one item for each entry between commas and then turn the items into
 * one list per longhand; these lists are equally long, and the same index means the same item.
 */
#include "css/parser/shorthands.h"

#include <algorithm>
#include <optional>

namespace bo::grammar {
namespace {

template <PropertyTag tag>
void declare(Declarations& out, DeclaredOf<tag> value) {
  out.emplace_back(as<tag>, std::move(value));
}

template <class Value>
Value take_or(std::optional<Value>& value, Value other) {
  return value ? std::move(*value) : std::move(other);
}

}  // namespace

bool overflow(TokenStream& in, Declarations& out) {
  // One or two values may come. split_hv() makes an x and a y of either, so "hidden" alone still
  // declares both longhands.
  const Few<Overflow> values = up_to<2>(in, keyword<Overflow>);
  if (values.empty()) return in.refuse();
  const auto [x, y] = split_hv(values);
  declare<Property::OverflowX>(out, x);
  declare<Property::OverflowY>(out, y);
  return true;
}

bool scrollbar_color(TokenStream& in, Declarations& out) {
  const Few<Color> values = up_to<2>(in, color);
  if (values.empty()) return in.refuse();
  const auto [x, y] = split_hv(values);
  declare<Property::ZtScrollbarXColor>(out, x);
  declare<Property::ZtScrollbarYColor>(out, y);
  return true;
}

// The word auto stands for 1 1 auto and none for 0 0 auto. Otherwise factors and basis may come in
// either order: "2" gives grow 2, shrink 1 and a basis of ratio 0, while "2 3 10px" names all
// three.
bool flex(TokenStream& in, Declarations& out) {
  Few<Number> factors;
  std::optional<Length> basis;
  if (in.accept("auto")) {
    factors.push_back(Number(1.0f));
    factors.push_back(Number(1.0f));
    basis = Length::Auto;
  } else if (in.accept("none")) {
    factors.push_back(Number(0.0f));
    factors.push_back(Number(0.0f));
    basis = Length::Auto;
  } else {
    // Each call overwrites the factors, even with an empty list, so this must not be called again
    // once it has succeeded.
    const auto read_factors = [&] { return !(factors = up_to<2>(in, number)).empty(); };
    if (!in_any_order(in, read_factors, into(basis, in, length))) return in.refuse();
    if (factors.empty()) factors.push_back(Number(0.0f));
    if (factors.size() == 1) factors.push_back(Number(1.0f));
  }
  declare<Property::FlexGrow>(out, std::move(factors[0]));
  declare<Property::FlexShrink>(out, std::move(factors[1]));
  declare<Property::FlexBasis>(out, take_or(basis, Length(as<Length::Ratio>, 0.0f)));
  return true;
}

bool font(TokenStream& in, Declarations& out) {
  std::optional<FontStyle> style;
  std::optional<FontWeight> weight;
  // The result does not matter, as both parts may be missing. They have to be read before the
  // size, because everything after them has a fixed order.
  in_any_order(in, into(style, in, font_style), into(weight, in, font_weight));
  auto size = non_negative_length(in);
  if (!size) return false;
  // A height is looked for only behind a slash. "italic 16px/1.5 serif" gives a height of 1.5 and,
  // as no weight is named, FontWeight::Normal.
  auto height = in.attempt([&] { return in.accept('/') ? line_height(in) : std::nullopt; });
  auto family = font_family(in);
  if (!family) return false;
  declare<Property::FontSize>(out, std::move(*size));
  declare<Property::FontFamily>(out, std::move(*family));
  declare<Property::FontStyle>(out, take_or<FontStyle>(style, FontStyle::Normal));
  declare<Property::FontWeight>(out, take_or<FontWeight>(weight, FontWeight::Normal));
  declare<Property::LineHeight>(out, take_or<LineHeight>(height, LineHeight::Normal));
  return true;
}

// --- Borders ---

namespace {

// Reads as many values as there are edges and keeps the first: a border is the same all around.
template <class Value>
auto first_into(std::optional<Value>& slot, TokenStream& in,
                std::optional<Value> (*read)(TokenStream&)) {
  // With "1px 2px" both widths are used up and 1px is kept. Reading only one would leave 2px
  // behind for the readers of style and colour, which have no use for it.
  return [&slot, &in, read] {
    Few<Value> values = up_to<4>(in, read);
    if (!values.empty()) slot = std::move(values[0]);
    return slot.has_value();
  };
}

// The value comes by const reference and is copied for each edge; moving it would leave nothing
// for the edges after the first.
template <PropertyTag... edges, class Value>
void declare_edges(Declarations& out, const Declared<Value>& value) {
  (declare<edges>(out, value), ...);
}

}  // namespace

bool border(TokenStream& in, Declarations& out) {
  std::optional<Length> width;
  std::optional<BorderStyle> style;
  std::optional<Color> edge_color;
  if (!in_any_order(in, first_into(width, in, line_width),
                    first_into(style, in, keyword<BorderStyle>),
                    first_into(edge_color, in, color))) {
    return in.refuse();
  }
  // Width and colour fall back on the keyword Initial, the style on None. "solid" alone therefore
  // declares four widths and four colours as Initial and four solid styles.
  declare_edges<Property::BorderTopWidth, Property::BorderRightWidth, Property::BorderBottomWidth,
                Property::BorderLeftWidth>(
      out, width ? LengthType(std::move(*width)) : LengthType(Common::Initial));
  declare_edges<Property::BorderTopStyle, Property::BorderRightStyle, Property::BorderBottomStyle,
                Property::BorderLeftStyle>(out, BorderStyleType(style.value_or(BorderStyle::None)));
  declare_edges<Property::BorderTopColor, Property::BorderRightColor, Property::BorderBottomColor,
                Property::BorderLeftColor>(
      out, edge_color ? ColorType(*edge_color) : ColorType(Common::Initial));
  return true;
}

bool border_radius(TokenStream& in, Declarations& out) {
  Few<Length> horizontal = up_to<4>(in, length);
  if (horizontal.empty()) return in.refuse();
  // Without a slash the vertical radii are the same as the horizontal ones; "10px / 5px" makes
  // corners 10px wide and 5px high. The second check is for a slash with no length behind it.
  Few<Length> vertical = horizontal;
  if (in.accept('/')) vertical = up_to<4>(in, length);
  if (vertical.empty()) return in.refuse();
  auto x = split_edges(std::move(horizontal));
  auto y = split_edges(std::move(vertical));
  const auto corner = [&](size_t i) {
    // Moves the values out, so each index may be used only once. The indices go clockwise from the
    // top left.
    return BorderRadius(Lengths2{std::move(x[i]), std::move(y[i])});
  };
  declare<Property::BorderTopLeftRadius>(out, corner(0));
  declare<Property::BorderTopRightRadius>(out, corner(1));
  declare<Property::BorderBottomRightRadius>(out, corner(2));
  declare<Property::BorderBottomLeftRadius>(out, corner(3));
  return true;
}

// --- Lists whose items have a part for each longhand ---

namespace {

// The same part of every item, or `missing` where an item has none.
template <class Item, class Part>
Array<Part> take_parts(std::vector<Item>& items, std::optional<Part> Item::*part,
                       const std::type_identity_t<Part>& missing) {
  // The array is as long as the item list, so index i stays with item i in every longhand. The
  // parts are moved out of the items, which allows one call for each part.
  Array<Part> parts(items.size());
  std::ranges::transform(items, parts.begin(), [&](Item& item) {
    return item.*part ? std::move(*(item.*part)) : missing;
  });
  return parts;
}

// `missing` takes no part in deduction: Part comes from the member pointer alone, and a plain 0 or
// an enumerator then converts to it.
template <PropertyTag tag, class Item, class Part>
void declare_parts(Declarations& out, std::vector<Item>& items, std::optional<Part> Item::*part,
                   const std::type_identity_t<Part>& missing) {
  Array<Part> parts = take_parts(items, part, missing);
  using List = ValueOf<tag>;
  // The signed parts are the delays, whose lists have an alternative of their own. Durations are
  // uint32_t and take the other branch.
  if constexpr (std::is_same_v<Part, int32_t>) {
    declare<tag>(out, List(as<List::ListI32>, std::move(parts)));
  } else {
    declare<tag>(out, List(as<List::List>, std::move(parts)));
  }
}

// Two times look alike, so their order decides: the duration is offered first, and "opacity 1s 2s"
// has a duration of 1s and a delay of 2s. The delay is signed because it may be negative.
struct TransitionItem {
  std::optional<TransitionPropertyItem> property;
  std::optional<uint32_t> duration;
  std::optional<TransitionTimingFnItem> timing;
  std::optional<int32_t> delay;
};

struct AnimationItem {
  std::optional<uint32_t> duration;
  std::optional<TransitionTimingFnItem> timing;
  std::optional<int32_t> delay;
  std::optional<AnimationIterationCountItem> iteration_count;
  std::optional<AnimationDirectionItem> direction;
  std::optional<AnimationFillModeItem> fill_mode;
  std::optional<AnimationPlayStateItem> play_state;
  std::optional<AnimationNameItem> name;
};

// One layer of a background or a mask. The colour is that of the whole background.
struct BackgroundLayer {
  std::optional<Color> color;
  std::optional<BackgroundImageItem> image;
  std::optional<BackgroundRepeatItem> repeat;
  std::optional<BackgroundPositionItem> position;
  std::optional<BackgroundSizeItem> size;
  std::optional<BackgroundAttachmentItem> attachment;
  std::optional<BackgroundOriginItem> origin;
  std::optional<BackgroundClipItem> clip;
};

// A position, maybe with "/" and a size behind it.
auto position_into(BackgroundLayer& layer, TokenStream& in) {
  return [&] {
    layer.position = position(in);
    // Without a slash the position is enough. Behind one a size has to follow, so "left /" fails,
    // and a size without a position cannot be given at all.
    if (!layer.position || !in.accept('/')) return layer.position.has_value();
    layer.size = size(in);
    return layer.size.has_value();
  };
}

// A single box is for both.
void complete_boxes(BackgroundLayer& layer) {
  // The origin is offered before the clip, so a single "content-box" lands in the origin and is
  // copied from there. Nothing is copied the other way: with only a clip, the origin gets its
  // default in declare_boxes().
  if (layer.origin && !layer.clip) layer.clip = BackgroundClipItem(*layer.origin);
}
// The conversion above goes by number, so both enums have to count alike; this compares them at
// ContentBox.
static_assert(int(BackgroundOriginItem::ContentBox) == int(BackgroundClipItem::ContentBox));

// Each item has to be a Pos pair, since the axes are read with get<Item::Pos>(). "left top, right
// bottom" declares the two pairs as they are, then left, right for x and top, bottom for y.
template <PropertyTag both, PropertyTag x, PropertyTag y>
void declare_positions(Declarations& out, Array<BackgroundPositionItem> items) {
  using Item = BackgroundPositionItem;
  const auto axis = [&](BackgroundPositionValue PositionPair::*value) {
    Array<Item> values(items.size());
    std::ranges::transform(items, values.begin(), [&](const Item& item) {
      return Item(as<Item::Value>, item.get<Item::Pos>().*value);
    });
    return BackgroundPosition(std::move(values));
  };
  // Both axes have to be copied out before the pairs are moved away below.
  BackgroundPosition horizontal = axis(&PositionPair::horizontal);
  BackgroundPosition vertical = axis(&PositionPair::vertical);
  declare<both>(out, BackgroundPosition(std::move(items)));
  declare<x>(out, std::move(horizontal));
  declare<y>(out, std::move(vertical));
}

// The parts that backgrounds and masks share and declare alike.
template <PropertyTag images, PropertyTag repeats, PropertyTag positions, PropertyTag positions_x,
          PropertyTag positions_y, PropertyTag sizes>
void declare_images(Declarations& out, std::vector<BackgroundLayer>& layers) {
  using Edge = BackgroundPositionValue;
  const Length zero(as<Length::Ratio>, 0.0f);
  const BackgroundPositionItem corner(as<BackgroundPositionItem::Pos>, Edge(as<Edge::Left>, zero),
                                      Edge(as<Edge::Top>, zero));
  constexpr auto tiled = BackgroundRepeatValue::Repeat;
  declare_parts<images>(out, layers, &BackgroundLayer::image, BackgroundImageItem::None);
  declare_parts<repeats>(out, layers, &BackgroundLayer::repeat, RepeatPair{tiled, tiled});
  declare_positions<positions, positions_x, positions_y>(
      out, take_parts(layers, &BackgroundLayer::position, corner));
  declare_parts<sizes>(out, layers, &BackgroundLayer::size, BackgroundSizeItem::Auto);
}

template <PropertyTag origins, PropertyTag clips>
void declare_boxes(Declarations& out, std::vector<BackgroundLayer>& layers) {
  // Has to run before the defaults are filled in. These differ, so a lone "content-box" would
  // otherwise leave the clip at BorderBox.
  std::ranges::for_each(layers, complete_boxes);
  declare_parts<origins>(out, layers, &BackgroundLayer::origin, BackgroundOriginItem::PaddingBox);
  declare_parts<clips>(out, layers, &BackgroundLayer::clip, BackgroundClipItem::BorderBox);
}

}  // namespace

bool transition(TokenStream& in, Declarations& out) {
  std::vector<TransitionItem> items;
  const auto read_item = [&] {
    // The reference, and the readers made from it, hold only until the next emplace_back(), which
    // may move the items. By then this item has been read.
    TransitionItem& item = items.emplace_back();
    return in_any_order(in, into(item.property, in, transition_property_name),
                        into(item.duration, in, duration), into(item.timing, in, timing_function),
                        into(item.delay, in, delay));
  };
  if (!in.comma_list(read_item)) return in.refuse();
  using Item = TransitionItem;
  declare_parts<Property::TransitionProperty>(out, items, &Item::property,
                                              TransitionPropertyItem::All);
  declare_parts<Property::TransitionDuration>(out, items, &Item::duration, 0);
  declare_parts<Property::TransitionTimingFunction>(out, items, &Item::timing,
                                                    TransitionTimingFnItem::Ease);
  declare_parts<Property::TransitionDelay>(out, items, &Item::delay, 0);
  return true;
}

bool animation(TokenStream& in, Declarations& out) {
  std::vector<AnimationItem> items;
  const auto read_item = [&] {
    // In "spin 2s ease 1s 3" the first time is the duration, the second the delay and 3 the
    // iteration count. No other part wants spin, so it becomes the name.
    AnimationItem& item = items.emplace_back();
    // The name comes last: it takes every word that no other part wants.
    return in_any_order(in, into(item.duration, in, duration),
                        into(item.timing, in, timing_function), into(item.delay, in, delay),
                        into(item.iteration_count, in, iteration_count),
                        into(item.direction, in, keyword<AnimationDirectionItem>),
                        into(item.fill_mode, in, keyword<AnimationFillModeItem>),
                        into(item.play_state, in, keyword<AnimationPlayStateItem>),
                        into(item.name, in, animation_ident));
  };
  if (!in.comma_list(read_item)) return in.refuse();
  using Item = AnimationItem;
  using Count = AnimationIterationCountItem;
  declare_parts<Property::AnimationDuration>(out, items, &Item::duration, 0);
  declare_parts<Property::AnimationTimingFunction>(out, items, &Item::timing,
                                                   TransitionTimingFnItem::Ease);
  declare_parts<Property::AnimationDelay>(out, items, &Item::delay, 0);
  declare_parts<Property::AnimationIterationCount>(out, items, &Item::iteration_count,
                                                   Count(as<Count::Number>, 1.0f));
  declare_parts<Property::AnimationDirection>(out, items, &Item::direction,
                                              AnimationDirectionItem::Normal);
  declare_parts<Property::AnimationFillMode>(out, items, &Item::fill_mode,
                                             AnimationFillModeItem::None);
  declare_parts<Property::AnimationPlayState>(out, items, &Item::play_state,
                                              AnimationPlayStateItem::Running);
  declare_parts<Property::AnimationName>(out, items, &Item::name, AnimationNameItem::None);
  return true;
}

// --- Backgrounds and masks ---

bool background_position(TokenStream& in, Declarations& out) {
  auto items = list_of<Array<BackgroundPositionItem>>(in, position);
  if (!items) return false;
  declare_positions<Property::BackgroundPosition, Property::BackgroundPositionX,
                    Property::BackgroundPositionY>(out, std::move(*items));
  return true;
}

bool mask_position(TokenStream& in, Declarations& out) {
  auto items = list_of<Array<BackgroundPositionItem>>(in, position);
  if (!items) return false;
  declare_positions<Property::MaskPosition, Property::MaskPositionX, Property::MaskPositionY>(
      out, std::move(*items));
  return true;
}

bool background(TokenStream& in, Declarations& out) {
  std::vector<BackgroundLayer> layers;
  const auto read_layer = [&] {
    // Only the last layer may have a colour, behind all images.
    if (!layers.empty() && layers.back().color) return false;
    BackgroundLayer& layer = layers.emplace_back();
    return in_any_order(in, into(layer.color, in, color), into(layer.image, in, image),
                        into(layer.repeat, in, repeat), position_into(layer, in),
                        into(layer.attachment, in, keyword<BackgroundAttachmentItem>),
                        into(layer.origin, in, keyword<BackgroundOriginItem>),
                        into(layer.clip, in, keyword<BackgroundClipItem>));
  };
  if (!in.comma_list(read_layer)) return in.refuse();
  // A colour in an earlier layer makes read_layer() fail at the next one, so the last layer is the
  // only place to look. Without a colour the background is fully transparent.
  declare<Property::BackgroundColor>(
      out, layers.back().color.value_or(Color(as<Color::Specified>, Rgba{0, 0, 0, 0})));
  declare_images<Property::BackgroundImage, Property::BackgroundRepeat,
                 Property::BackgroundPosition, Property::BackgroundPositionX,
                 Property::BackgroundPositionY, Property::BackgroundSize>(out, layers);
  declare_parts<Property::BackgroundAttachment>(out, layers, &BackgroundLayer::attachment,
                                                BackgroundAttachmentItem::Scroll);
  declare_boxes<Property::BackgroundOrigin, Property::BackgroundClip>(out, layers);
  return true;
}

bool mask(TokenStream& in, Declarations& out) {
  std::vector<BackgroundLayer> layers;
  const auto read_layer = [&] {
    BackgroundLayer& layer = layers.emplace_back();
    // There is no reader for a colour or an attachment, so neither is declared. The rest takes the
    // same steps as in background(), with the longhands of the mask.
    return in_any_order(in, into(layer.image, in, image), into(layer.repeat, in, repeat),
                        position_into(layer, in),
                        into(layer.origin, in, keyword<BackgroundOriginItem>),
                        into(layer.clip, in, keyword<BackgroundClipItem>));
  };
  if (!in.comma_list(read_layer)) return in.refuse();
  declare_images<Property::MaskImage, Property::MaskRepeat, Property::MaskPosition,
                 Property::MaskPositionX, Property::MaskPositionY, Property::MaskSize>(out, layers);
  declare_boxes<Property::MaskOrigin, Property::MaskClip>(out, layers);
  return true;
}

}  // namespace bo::grammar
