/*
 * Reads the values of single properties, one function for each kind of value, from a token stream
 * into the typed value. Most of them try fixed words first, then the general form, and give
 * nothing when neither fits; tokens behind a complete value are left for the caller. Helpers carry
 * the rules that several properties share: sets of keywords, shadows, filter functions and
 * transform arguments. Lists separated by commas go through list_of with a reader for one item,
 * and the readers of background and mask layers come from the image grammar.
 */
#include "css/parser/longhands.h"

#include <algorithm>
#include <array>
#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "css/values/calc.h"

namespace bo::grammar {
namespace {

// These three fix the unit in which defaults and neutral values are stored.
Length pixels(float value) { return Length(as<Length::Px>, value); }
Length ratio(float fraction) { return Length(as<Length::Ratio>, fraction); }
Angle degrees(float value) { return Angle(as<Angle::Deg>, value); }

// Some properties leave out a keyword that others of the same type have.
template <class Enum>
std::optional<Enum> keyword_except(TokenStream& in, Enum refused) {
  const auto found = keyword<Enum>(in);
  // An empty result is not equal to the refused keyword, so it passes on as the failure that it
  // is.
  if (found == refused) return in.fail();
  return found;
}

// Keywords that add up, each at most once. The list has them in a fixed order.
template <class Enum>
std::optional<Array<Enum>> keyword_set(TokenStream& in, std::initializer_list<Enum> order) {
  // The order of writing doesn't matter for the result: "paint size" and "size paint" both give
  // size, then paint.
  std::vector<Enum> found;
  while (in.attempt([&] {
    const auto next = keyword<Enum>(in);
    // A repeated keyword ends the set and is put back by `attempt`, so it isn't dropped silently
    // but left in the stream.
    if (!next || std::ranges::count(found, *next) > 0) return false;
    found.push_back(*next);
    return true;
  })) {
  }
  if (found.empty()) return in.fail();
  // The rank of a keyword is its position in `order`, so that list should name each one the
  // property can have.
  const auto place = [&](Enum value) { return std::ranges::find(order, value); };
  std::ranges::sort(found, {}, place);
  return Array<Enum>::take(found);
}

}  // namespace

// --- Boxes ---

std::optional<PointerEvents> pointer_events(TokenStream& in) {
  // This property and the one below share an enum, and each refuses a word that belongs to the
  // other.
  return keyword_except(in, PointerEvents::ZtRoot);
}
std::optional<PointerEvents> pointer_event_root(TokenStream& in) {
  return keyword_except(in, PointerEvents::None);
}
std::optional<Scrollbar> scrollbar(TokenStream& in) { return keyword_except(in, Scrollbar::Auto); }

std::optional<ZIndex> z_index(TokenStream& in) {
  if (in.accept("auto")) return ZIndex(ZIndex::Auto);
  auto value = integer(in);
  if (!value) return in.fail();
  return ZIndex(as<ZIndex::Num>, std::move(*value));
}

std::optional<AspectRatio> aspect_ratio(TokenStream& in) {
  if (in.accept("auto")) return AspectRatio(AspectRatio::Auto);
  auto width = number(in);
  if (!width) return in.fail();
  // The slash and the second number come together or not at all: a slash without a number is put
  // back. A single number is a ratio to 1, so "2" means 2/1.
  auto height = in.attempt([&] { return in.accept('/') ? number(in) : std::nullopt; });
  return AspectRatio(as<AspectRatio::Ratio>, std::move(*width),
                     height ? std::move(*height) : Number(1.0f));
}

std::optional<Contain> contain(TokenStream& in) {
  // These words can't be combined with others, so they are tried before the set.
  if (auto alone = leading_keyword<Contain, 3>(in)) return alone;
  using Keyword = ContainKeyword;
  auto keywords =
      keyword_set<Keyword>(in, {Keyword::Size, Keyword::Layout, Keyword::Style, Keyword::Paint});
  if (!keywords) return std::nullopt;
  return Contain(as<Contain::Multiple>, std::move(*keywords));
}

std::optional<Content> content(TokenStream& in) {
  // Both words have to be tested before string_or_identifier, which would take them for text.
  if (in.accept("none")) return Content(Content::None);
  if (in.accept("normal")) return Content(Content::Normal);
  if (auto address = in.attempt([&] { return url(in); })) {
    return Content(as<Content::Url>, in.string(*address));
  }
  const auto text = string_or_identifier(in);
  if (!text) return std::nullopt;
  return Content(as<Content::Str>, in.string(*text));
}

std::optional<BorderRadius> corner_radius(TokenStream& in) {
  Few<Length> radii = up_to<2>(in, length);
  if (radii.empty()) return in.fail();
  // Gives the corner its horizontal and vertical radius from one or two lengths.
  auto [horizontal, vertical] = split_hv(std::move(radii));
  return BorderRadius(Lengths2{std::move(horizontal), std::move(vertical)});
}

namespace {

// Two lengths or more, and a colour in front of them or behind.
struct Shadow {
  Few<Length> lengths;
  std::optional<Color> color;
};

template <size_t most_lengths>
std::optional<Shadow> read_shadow(TokenStream& in) {
  const auto read_color = [&] { return color(in); };
  // The colour is tried in front first. Only if it isn't there is it looked for behind the
  // lengths, so a second colour is never taken.
  Shadow shadow{.lengths = {}, .color = in.attempt(read_color)};
  shadow.lengths = up_to<most_lengths>(in, length);
  // The two offsets are required; what a third or fourth length means is up to the caller.
  if (shadow.lengths.size() < 2) return in.fail();
  if (!shadow.color) shadow.color = in.attempt(read_color);
  return shadow;
}

std::optional<BoxShadowItem> read_box_shadow(TokenStream& in) {
  using Part = ShadowItemType;
  // Taken only in front of the rest.
  const bool inset = in.accept("inset");
  auto shadow = read_shadow<4>(in);
  if (!shadow) return std::nullopt;
  Few<Length>& lengths = shadow->lengths;
  while (lengths.size() < 4) lengths.push_back(pixels(0));
  // Missing lengths have become 0px above. A blur without a plain number, such as a calculation,
  // can't be judged yet and passes; the negated comparison refuses NaN along with negative
  // numbers.
  const float* blur = number_of(lengths[2]);
  if (blur && !(*blur >= 0)) return in.fail();

  // The count has to match the parts written below exactly: two offsets, blur, spread and colour,
  // and the inset mark if there is one.
  Array<Part> parts(inset ? 6 : 5);
  Part* next = parts.begin();
  if (inset) *next++ = Part::Inset;
  *next++ = Part(as<Part::OffsetX>, std::move(lengths[0]));
  *next++ = Part(as<Part::OffsetY>, std::move(lengths[1]));
  *next++ = Part(as<Part::BlurRadius>, std::move(lengths[2]));
  *next++ = Part(as<Part::SpreadRadius>, std::move(lengths[3]));
  *next++ = Part(as<Part::Color>, shadow->color.value_or(Color::CurrentColor));
  return BoxShadowItem(std::move(parts));
}

std::optional<AnimateableFeature> read_feature(TokenStream& in) {
  // Known words come first, since any identifier would fit the general case below.
  if (auto keyword = leading_keyword<AnimateableFeature, 2>(in)) return keyword;
  const auto name = string_or_identifier(in);
  if (!name) return std::nullopt;
  return AnimateableFeature(as<AnimateableFeature::CustomIdent>, in.string(*name));
}

}  // namespace

std::optional<BoxShadow> box_shadow(TokenStream& in) {
  // "none" stands for the whole value; it is not an item of the list.
  if (in.accept("none")) return BoxShadow(BoxShadow::None);
  auto shadows = list_of<Array<BoxShadowItem>>(in, read_box_shadow);
  if (!shadows) return in.fail();
  return BoxShadow(as<BoxShadow::List>, std::move(*shadows));
}

std::optional<WillChange> will_change(TokenStream& in) {
  if (in.accept("auto")) return WillChange(WillChange::Auto);
  auto features = list_of<Array<AnimateableFeature>>(in, read_feature);
  if (!features) return std::nullopt;
  return WillChange(as<WillChange::List>, std::move(*features));
}

// --- Filters ---

namespace {

// Functions whose argument is a number or a percentage.
struct AmountFunction {
  // One row for each function. They differ only in the name, the amount for empty parentheses and
  // the tag of the result, so a single loop reads them all.
  std::string_view name;
  float default_amount;
  FilterFunc (*make)(float amount);
};

template <FilterFunc::Tag tag>
FilterFunc make_amount(float amount) {
  // The amount is stored as a ratio whether it was written as 0.5 or 50%.
  return FilterFunc(as<tag>, ratio(amount));
}

constexpr AmountFunction amount_functions[] = {
    {"brightness", 1, make_amount<FilterFunc::Brightness>},
    {"contrast", 1, make_amount<FilterFunc::Contrast>},
    {"grayscale", 0, make_amount<FilterFunc::Grayscale>},
    {"invert", 0, make_amount<FilterFunc::Invert>},
    {"opacity", 1, make_amount<FilterFunc::Opacity>},
    {"saturate", 1, make_amount<FilterFunc::Saturate>},
    {"sepia", 0, make_amount<FilterFunc::Sepia>},
};

std::optional<FilterFunc> read_filter_function(TokenStream& in) {
  // A reference to a filter by its address takes the place of a function.
  if (auto address = in.attempt([&] { return url(in); })) {
    return FilterFunc(as<FilterFunc::Url>, in.string(*address));
  }
  const Token& token = in.next();
  if (!token.is(TokenKind::Function)) return in.fail();
  const auto is = [&](std::string_view name) { return equals_ignoring_case(token.text(), name); };
  // Every argument can be left out.
  const auto argument = [&](auto read, auto default_value) {
    // Inside `nested` the end is that of the parentheses, so an empty pair yields the default. A
    // wrong argument is still a failure and doesn't fall back to it.
    return in.nested([&] { return in.at_end() ? std::optional(default_value) : read(in); });
  };
  if (is("blur")) {
    auto radius = argument(length_without_percentage, pixels(0));
    if (!radius) return std::nullopt;
    return FilterFunc(as<FilterFunc::Blur>, std::move(*radius));
  }
  if (is("hue-rotate")) {
    auto rotation = argument(angle, degrees(0));
    if (!rotation) return std::nullopt;
    return FilterFunc(as<FilterFunc::HueRotate>, std::move(*rotation));
  }
  // The name is compared before the argument is read, so at most one row touches the stream.
  for (const AmountFunction& function : amount_functions) {
    if (!is(function.name)) continue;
    const auto amount = argument(factor, function.default_amount);
    return amount ? std::optional(function.make(*amount)) : std::nullopt;
  }
  return in.fail();
}

template <class Value>
std::optional<Value> read_filter(TokenStream& in) {
  if (in.accept("none")) return Value(Value::None);
  std::vector<FilterFunc> functions;
  // Functions follow one another without commas, up to the end of the value. A single faulty one
  // makes the whole filter fail, and an empty stream gives an empty list.
  while (!in.at_end()) {
    auto function = read_filter_function(in);
    if (!function) return in.fail();
    functions.push_back(std::move(*function));
  }
  return Value(as<Value::List>, Array<FilterFunc>::take(functions));
}

}  // namespace

std::optional<Filter> filter(TokenStream& in) { return read_filter<Filter>(in); }
std::optional<BackdropFilter> backdrop_filter(TokenStream& in) {
  return read_filter<BackdropFilter>(in);
}

// --- Transforms ---

namespace {

using Item = TransformItem;

// The axes that the arguments of a function are for: from `first` on, `least` to `most` of them.
struct Axes {
  // For example {1, 1, 1} is one required value for the second axis, as in translateY, and {0, 1,
  // 2} takes one or two values from the first axis on. `first + most` must not be more than the
  // number of axes, since read_axes uses it to index its array.
  size_t first;
  size_t least;
  size_t most;
};

// A value for each of `count` axes; those without an argument keep the neutral value.
template <size_t count, Axes given, class Value>
std::optional<std::array<Value, count>> read_axes(TokenStream& in,
                                                  std::optional<Value> (*read)(TokenStream&),
                                                  const Value& neutral) {
  // Reads between `least` and `most` values with commas between them. For translate(10px) the
  // first round stores 10px, the second finds the end and stops, and the vertical offset stays
  // 0px.
  std::array<Value, count> values;
  values.fill(neutral);
  for (size_t i = 0; i < given.most; ++i) {
    // Missing values are accepted only from `least` on. Before that the end of the arguments runs
    // into the test for a comma or into `read`, and fails there.
    if (i >= given.least && in.at_end()) break;
    // The comma belongs to the value behind it, so none is taken after the last value;
    // read_rotation_around_axis relies on that.
    if (i > 0 && !in.accept(TokenKind::Comma)) return in.fail();
    auto value = read(in);
    if (!value) return std::nullopt;
    values[given.first + i] = std::move(*value);
  }
  return values;
}

template <Item::Tag tag, size_t count>
std::optional<Item> read_matrix(TokenStream& in) {
  // With `least` equal to `most`, each of the numbers is required and the neutral value is never
  // seen.
  const auto numbers = read_axes<count, Axes{0, count, count}>(in, plain_number, 0.0f);
  return numbers ? std::optional(Item(as<tag>, *numbers)) : std::nullopt;
}

template <size_t count, Axes given>
std::optional<Item> read_translation(TokenStream& in) {
  // The neutral offset is 0px, so translateX becomes a two-dimensional item with no vertical
  // movement and translateZ a three-dimensional one that moves in depth only.
  auto offsets = read_axes<count, given>(in, length, pixels(0));
  if (!offsets) return std::nullopt;
  auto& offset = *offsets;
  if constexpr (count == 2) {
    return Item(as<Item::Translate2D>, std::move(offset[0]), std::move(offset[1]));
  } else {
    return Item(as<Item::Translate3D>, std::move(offset[0]), std::move(offset[1]),
                std::move(offset[2]));
  }
}

template <size_t count, Axes given>
std::optional<Item> read_scale(TokenStream& in) {
  // The neutral factor is 1: scaleY(2) gives 1 and 2. A zero here would make the element vanish
  // along the other axis.
  const auto factors = read_axes<count, given>(in, factor, 1.0f);
  if (!factors) return std::nullopt;
  if constexpr (count == 2) {
    return Item(as<Item::Scale2D>, *factors);
  } else {
    return Item(as<Item::Scale3D>, *factors);
  }
}

// A single factor is for both axes.
std::optional<Item> read_plain_scale(TokenStream& in) {
  // scale(2) gives 2 and 2, which read_axes can't express, as it would fill the second axis with
  // 1. So a lone factor is tried first, and for anything else the stream goes back to the start
  // and exactly two are read.
  const auto start = in.save();
  const auto first = factor(in);
  if (first && in.at_end()) return Item(as<Item::Scale2D>, std::array{*first, *first});
  in.restore(start);
  return read_scale<2, Axes{0, 2, 2}>(in);
}

template <Axes given>
std::optional<Item> read_skew(TokenStream& in) {
  // An axis without an angle isn't skewed.
  auto angles = read_axes<2, given>(in, angle, degrees(0));
  if (!angles) return std::nullopt;
  return Item(as<Item::Skew>, std::move((*angles)[0]), std::move((*angles)[1]));
}

std::optional<Item> read_rotation(TokenStream& in) {
  auto rotation = angle(in);
  return rotation ? std::optional(Item(as<Item::Rotate2D>, std::move(*rotation))) : std::nullopt;
}

// The three numbers give the direction of the axis and are stored as written, without bringing
// them to length 1.
std::optional<Item> rotate_around(TokenStream& in, std::array<float, 3> axis) {
  auto rotation = angle(in);
  if (!rotation) return std::nullopt;
  return Item(as<Item::Rotate3D>, axis[0], axis[1], axis[2], std::move(*rotation));
}

std::optional<Item> read_rotation_around_axis(TokenStream& in) {
  const auto axis = read_axes<3, Axes{0, 3, 3}>(in, plain_number, 0.0f);
  // read_axes stops behind the third number, so the comma before the angle is taken here.
  if (!axis || !in.accept(TokenKind::Comma)) return in.fail();
  return rotate_around(in, *axis);
}

std::optional<Item> read_perspective(TokenStream& in) {
  auto distance = length(in);
  return distance ? std::optional(Item(as<Item::Perspective>, std::move(*distance))) : std::nullopt;
}

struct TransformFunction {
  std::string_view name;
  std::optional<Item> (*read)(TokenStream&);
};

// Names are in lower case and compared without regard to case, so "translateX" finds "translatex".
// The template arguments say how many axes the item has and which of them the arguments fill.
constexpr TransformFunction transform_functions[] = {
    {"matrix", read_matrix<Item::Matrix, 6>},
    {"matrix3d", read_matrix<Item::Matrix3D, 16>},
    {"translate", read_translation<2, Axes{0, 1, 2}>},
    {"translatex", read_translation<2, Axes{0, 1, 1}>},
    {"translatey", read_translation<2, Axes{1, 1, 1}>},
    {"translatez", read_translation<3, Axes{2, 1, 1}>},
    {"translate3d", read_translation<3, Axes{0, 3, 3}>},
    {"scale", read_plain_scale},
    {"scalex", read_scale<2, Axes{0, 1, 1}>},
    {"scaley", read_scale<2, Axes{1, 1, 1}>},
    {"scalez", read_scale<3, Axes{2, 1, 1}>},
    {"scale3d", read_scale<3, Axes{0, 3, 3}>},
    {"rotate", read_rotation},
    {"rotatex",
     [](TokenStream& in) {
       return rotate_around(in, {1, 0, 0});
     }},
    {"rotatey",
     [](TokenStream& in) {
       return rotate_around(in, {0, 1, 0});
     }},
    {"rotatez",
     [](TokenStream& in) {
       return rotate_around(in, {0, 0, 1});
     }},
    {"rotate3d", read_rotation_around_axis},
    {"skew", read_skew<Axes{0, 1, 2}>},
    {"skewx", read_skew<Axes{0, 1, 1}>},
    {"skewy", read_skew<Axes{1, 1, 1}>},
    {"perspective", read_perspective},
};

std::optional<Item> read_transform_function(TokenStream& in) {
  const Token& token = in.next();
  if (!token.is(TokenKind::Function)) return in.fail();
  for (const TransformFunction& function : transform_functions) {
    if (equals_ignoring_case(token.text(), function.name)) {
      // The reader sees only what is inside the parentheses.
      return in.nested([&] { return function.read(in); });
    }
  }
  return in.fail();
}

// --- The point around which an element is transformed ---

std::optional<Length> read_side(TokenStream& in, std::array<std::string_view, 3> sides) {
  // The words have to be given from the start edge to the end edge: the index 0, 1 or 2 divided by
  // 2 is the fraction 0, 0.5 or 1.
  const auto side = one_of(in, sides);
  return side ? std::optional(ratio(float(*side) / 2)) : std::nullopt;
}
std::optional<Length> read_horizontal(TokenStream& in) {
  auto side = read_side(in, {"left", "center", "right"});
  // No word was found, so the same token is read as a length.
  return side ? side : length(in);
}
std::optional<Length> read_vertical_side(TokenStream& in) {
  // Takes no length, because a length in front is always the horizontal one; transform_origin
  // needs this to tell the two orders apart.
  return read_side(in, {"top", "center", "bottom"});
}
std::optional<Length> read_vertical(TokenStream& in) {
  auto side = read_vertical_side(in);
  return side ? side : length(in);
}

}  // namespace

std::optional<Transform> transform(TokenStream& in) {
  std::vector<Item> items;
  while (!in.at_end()) {
    // Has to stand before the test for identifiers, which would pass over this word too. It ends
    // the reading wherever it appears, and functions collected before it are dropped.
    if (in.accept("none")) return Transform(Transform::Series);
    // Words that mean nothing have always been passed over.
    if (in.accept(TokenKind::Ident)) continue;
    auto item = read_transform_function(in);
    if (!item) return in.fail();
    items.push_back(std::move(*item));
  }
  return Transform(Array<Item>::take(items));
}

std::optional<TransformOrigin> transform_origin(TokenStream& in) {
  // Tries horizontal then vertical, then the reverse. "center left" fails the first way, because
  // "left" is no vertical side, and succeeds the second way with the centre as the vertical
  // position.
  std::optional<Length> x;
  std::optional<Length> y;
  std::optional<Length> z;
  // The vertical side may stand in front.
  const bool has_both =
      in.attempt([&] { return (x = read_horizontal(in)) && (y = read_vertical(in)); }) ||
      in.attempt([&] { return (y = read_vertical_side(in)) && (x = read_horizontal(in)); });
  if (has_both) {
    // Only a value with both sides can have a depth behind them.
    z = in.attempt([&] { return length(in); });
  } else {
    // Both are assigned anew: a failed attempt gives back its tokens but leaves what it stored in
    // these variables. For "left" the first attempt has already set x, for "top" the second has
    // set y.
    x = in.attempt([&] { return read_horizontal(in); });
    y = x ? std::nullopt : read_vertical_side(in);
    if (!x && !y) return in.fail();
  }
  // What is missing is the middle of the element, with no depth.
  return TransformOrigin(as<TransformOrigin::LengthTuple>, x ? std::move(*x) : ratio(0.5f),
                         y ? std::move(*y) : ratio(0.5f), z ? std::move(*z) : pixels(0));
}

// --- Layers of backgrounds and masks ---

std::optional<BackgroundImage> images(TokenStream& in) {
  // From here on each function reads a whole list, one item for each layer, and the item readers
  // know nothing of the commas.
  return list_of<BackgroundImage>(in, image);
}
std::optional<BackgroundSize> sizes(TokenStream& in) { return list_of<BackgroundSize>(in, size); }
std::optional<BackgroundRepeat> repeats(TokenStream& in) {
  return list_of<BackgroundRepeat>(in, repeat);
}
std::optional<BackgroundAttachment> attachments(TokenStream& in) {
  return list_of<BackgroundAttachment>(in, keyword<BackgroundAttachmentItem>);
}
std::optional<BackgroundClip> clips(TokenStream& in) {
  return list_of<BackgroundClip>(in, keyword<BackgroundClipItem>);
}
std::optional<BackgroundOrigin> origins(TokenStream& in) {
  return list_of<BackgroundOrigin>(in, keyword<BackgroundOriginItem>);
}
std::optional<BackgroundPosition> positions(TokenStream& in) {
  return list_of<BackgroundPosition>(in, position);
}
std::optional<BackgroundPosition> positions_x(TokenStream& in) {
  // Both axes use the same type of list; the item reader decides which edges are allowed.
  return list_of<BackgroundPosition>(in, position_x);
}
std::optional<BackgroundPosition> positions_y(TokenStream& in) {
  return list_of<BackgroundPosition>(in, position_y);
}
std::optional<MaskMode> mask_mode(TokenStream& in) {
  return list_of<MaskMode>(in, keyword<MaskModeItem>);
}

// --- Transitions and animations ---

namespace {

std::optional<StepsTiming> read_steps(TokenStream& in) {
  const auto count = plain_number(in);
  if (!count) return std::nullopt;
  // Without a second argument the jump is at the end of each step.
  StepsTiming steps{to_i32(*count), StepPosition::End};
  if (in.at_end()) return steps;
  // Anything behind the count has to be a comma and a position, so a trailing comma fails.
  if (!in.accept(TokenKind::Comma)) return in.fail();
  const auto position = keyword<StepPosition>(in);
  if (!position) return std::nullopt;
  steps.position = *position;
  return steps;
}

}  // namespace

std::optional<TransitionTimingFnItem> timing_function(TokenStream& in) {
  using Item = TransitionTimingFnItem;
  // Named curves are tried before the functions.
  if (auto keyword = leading_keyword<Item, 7>(in)) return keyword;
  const Token& token = in.next();
  if (!token.is(TokenKind::Function)) return in.fail();
  if (equals_ignoring_case(token.text(), "steps")) {
    const auto steps = in.nested([&] { return read_steps(in); });
    return steps ? std::optional(Item(as<Item::Steps>, *steps)) : std::nullopt;
  }
  if (equals_ignoring_case(token.text(), "cubic-bezier")) {
    // The coordinates of a curve are no axes, but the rule is the same: exactly four numbers with
    // commas between them.
    const auto curve = in.nested([&] {
      return read_axes<4, Axes{0, 4, 4}>(in, plain_number, 0.0f);
    });
    if (!curve) return std::nullopt;
    const auto [x1, y1, x2, y2] = *curve;
    return Item(as<Item::CubicBezier>, x1, y1, x2, y2);
  }
  return in.fail();
}

std::optional<TransitionPropertyItem> transition_property_name(TokenStream& in) {
  // The enum has this value, but the property doesn't take it as a word.
  return keyword_except(in, TransitionPropertyItem::Font);
}

std::optional<AnimationIterationCountItem> iteration_count(TokenStream& in) {
  using Item = AnimationIterationCountItem;
  if (in.accept("infinite")) return Item(Item::Infinite);
  const auto count = plain_number(in);
  return count ? std::optional(Item(as<Item::Number>, *count)) : std::nullopt;
}

std::optional<AnimationNameItem> animation_ident(TokenStream& in) {
  using Item = AnimationNameItem;
  // Tested before the general name, which would otherwise store the word as the name of an
  // animation.
  if (in.accept("none")) return Item(Item::None);
  const auto name = string_or_identifier(in);
  return name ? std::optional(Item(as<Item::CustomIdent>, in.string(*name))) : std::nullopt;
}

std::optional<TransitionProperty> transition_property(TokenStream& in) {
  return list_of<TransitionProperty>(in, transition_property_name);
}
std::optional<TransitionTime> durations(TokenStream& in) {
  // Durations are unsigned and delays signed, since a delay may be negative and start an animation
  // part of the way through. The two lists therefore have tags of their own in the same type.
  auto times = list_of<Array<uint32_t>>(in, duration);
  if (!times) return std::nullopt;
  return TransitionTime(as<TransitionTime::List>, std::move(*times));
}
std::optional<TransitionTime> delays(TokenStream& in) {
  auto times = list_of<Array<int32_t>>(in, delay);
  if (!times) return std::nullopt;
  return TransitionTime(as<TransitionTime::ListI32>, std::move(*times));
}
std::optional<TransitionTimingFn> timing_functions(TokenStream& in) {
  return list_of<TransitionTimingFn>(in, timing_function);
}
std::optional<AnimationIterationCount> animation_iteration_count(TokenStream& in) {
  return list_of<AnimationIterationCount>(in, iteration_count);
}
std::optional<AnimationDirection> animation_direction(TokenStream& in) {
  return list_of<AnimationDirection>(in, keyword<AnimationDirectionItem>);
}
std::optional<AnimationFillMode> animation_fill_mode(TokenStream& in) {
  return list_of<AnimationFillMode>(in, keyword<AnimationFillModeItem>);
}
std::optional<AnimationPlayState> animation_play_state(TokenStream& in) {
  return list_of<AnimationPlayState>(in, keyword<AnimationPlayStateItem>);
}
std::optional<AnimationName> animation_name(TokenStream& in) {
  return list_of<AnimationName>(in, animation_ident);
}

// --- Fonts ---

std::optional<Direction> direction(TokenStream& in) { return keyword_except(in, Direction::Auto); }

std::optional<WordBreak> word_break(TokenStream& in) {
  // "normal" is stored as BreakWord, so the two can't be told apart afterwards.
  if (in.accept("normal")) return WordBreak::BreakWord;
  return keyword<WordBreak>(in);
}

std::optional<LineHeight> line_height(TokenStream& in) {
  if (in.accept("normal")) return LineHeight(LineHeight::Normal);
  // A bare number is a factor of the font size, so it is tried before a length; a plain 0 is
  // therefore a factor too. "24px" is no number and goes on to the length.
  if (auto factor = in.attempt([&] { return non_negative_number(in); })) {
    return LineHeight(as<LineHeight::Num>, std::move(*factor));
  }
  auto height = non_negative_length(in);
  if (!height) return in.fail();
  return LineHeight(as<LineHeight::Length>, std::move(*height));
}

std::optional<FontWeight> font_weight(TokenStream& in) {
  // Words first, then a number such as 600.
  if (auto keyword = leading_keyword<FontWeight, 4>(in)) return keyword;
  auto weight = number(in);
  if (!weight) return std::nullopt;
  return FontWeight(as<FontWeight::Num>, std::move(*weight));
}

std::optional<FontStyle> font_style(TokenStream& in) {
  if (in.accept("normal")) return FontStyle(FontStyle::Normal);
  if (in.accept("italic")) return FontStyle(FontStyle::Italic);
  if (!in.accept("oblique")) return in.fail();
  // The angle is optional. A bare "oblique" slants by 14 degrees, and something else behind it is
  // left in the stream.
  auto slant = in.attempt([&] { return angle(in); });
  return FontStyle(as<FontStyle::Oblique>, slant ? std::move(*slant) : degrees(14));
}

std::optional<FontFamilyName> font_family_name(TokenStream& in) {
  using Name = FontFamilyName;
  // A generic family stands for itself only as a single word without quotes.
  const auto generic = in.attempt([&]() -> std::optional<Name> {
    // The index in the table of words is also the tag, which the cast below depends on.
    const auto family = one_of(in, keyword_texts<Name::Tag>);
    // A further word means that this was the start of a longer name: "serif pro" is put back and
    // read as a title. Title itself is refused because that tag carries text and can't stand for a
    // generic family.
    if (!family || *family == Name::Title || in.peek().is(TokenKind::Ident)) return std::nullopt;
    return Name(Name::Tag(*family));
  });
  if (generic) return generic;
  // Text in quotes is a complete name, even if it spells a generic family.
  if (in.peek().is(TokenKind::String)) return Name(as<Name::Title>, in.string(in.next().text()));
  std::string words;
  while (in.peek().is(TokenKind::Ident)) {
    // Words are joined by one space, however many stood between them: "Times   New Roman" becomes
    // "Times New Roman".
    if (!words.empty()) words += ' ';
    words += in.next().text();
  }
  if (words.empty()) return in.fail();
  return Name(as<Name::Title>, in.string(words));
}

std::optional<FontFamily> font_family(TokenStream& in) {
  return list_of<FontFamily>(in, font_family_name);
}

namespace {

std::optional<Number> read_feature_value(TokenStream& in) {
  // The words are short forms of 1 and 0; other numbers can choose among variants of a feature.
  if (in.accept("on")) return Number(1.0f);
  if (in.accept("off")) return Number(0.0f);
  return non_negative_number(in);
}

std::optional<FeatureTag> read_font_feature(TokenStream& in) {
  const auto tag = string_or_identifier(in);
  if (!tag) return std::nullopt;
  // A tag without a value switches the feature on, the same as "on" or 1.
  auto value = in.attempt([&] { return read_feature_value(in); });
  return FeatureTag{in.string(*tag), value ? std::move(*value) : Number(1.0f)};
}

}  // namespace

std::optional<FontFeatureSettings> font_feature_settings(TokenStream& in) {
  if (in.accept("normal")) return FontFeatureSettings(FontFeatureSettings::Normal);
  auto features = list_of<Array<FeatureTag>>(in, read_font_feature);
  if (!features) return in.fail();
  return FontFeatureSettings(as<FontFeatureSettings::FeatureTags>, std::move(*features));
}

// --- Text ---

namespace {

template <class Spacing>
std::optional<Spacing> read_spacing(TokenStream& in) {
  // Both spacing properties have this form and differ only in the type of the result.
  if (in.accept("normal")) return Spacing(Spacing::Normal);
  auto space = length(in);
  if (!space) return std::nullopt;
  return Spacing(as<Spacing::Length>, std::move(*space));
}

std::optional<TextShadowItem> read_text_shadow(TokenStream& in) {
  auto shadow = read_shadow<3>(in);
  if (!shadow) return std::nullopt;
  Few<Length>& lengths = shadow->lengths;
  // Unlike in a box shadow, a missing blur and a missing colour stay undefined here, so the user
  // of the value can tell them from a written 0 or a written colour.
  if (lengths.size() < 3) lengths.push_back(Length::Undefined);
  return TextShadowItem(as<TextShadowItem::TextShadowValue>, std::move(lengths[0]),
                        std::move(lengths[1]), std::move(lengths[2]),
                        shadow->color.value_or(Color::Undefined));
}

}  // namespace

std::optional<LetterSpacing> letter_spacing(TokenStream& in) {
  return read_spacing<LetterSpacing>(in);
}
std::optional<WordSpacing> word_spacing(TokenStream& in) { return read_spacing<WordSpacing>(in); }

std::optional<TextShadow> text_shadow(TokenStream& in) {
  if (in.accept("none")) return TextShadow(TextShadow::None);
  auto shadows = list_of<Array<TextShadowItem>>(in, read_text_shadow);
  if (!shadows) return in.fail();
  return TextShadow(as<TextShadow::List>, std::move(*shadows));
}

std::optional<TextDecorationLine> text_decoration_line(TokenStream& in) {
  // As in `contain`, the words that exclude all others come before the set.
  if (auto alone = leading_keyword<TextDecorationLine, 3>(in)) return alone;
  using Line = TextDecorationLineItem;
  // Stored in this order whatever the order of writing, so equal sets give equal lists.
  auto lines =
      keyword_set<Line>(in, {Line::Underline, Line::Overline, Line::LineThrough, Line::Blink});
  if (!lines) return std::nullopt;
  return TextDecorationLine(as<TextDecorationLine::List>, std::move(*lines));
}

std::optional<TextDecorationThickness> text_decoration_thickness(TokenStream& in) {
  // Tried before the length, which covers the remaining values.
  if (in.accept("from-font")) return TextDecorationThickness(TextDecorationThickness::FromFont);
  auto thickness = length(in);
  if (!thickness) return in.fail();
  return TextDecorationThickness(as<TextDecorationThickness::Length>, std::move(*thickness));
}

std::optional<ListStyleType> list_style_type(TokenStream& in) {
  return leading_keyword<ListStyleType, 16>(in);
}

std::optional<ListStyleImage> list_style_image(TokenStream& in) {
  // Besides this word only an address is accepted; gradients and other images are not read here.
  if (in.accept("none")) return ListStyleImage(ListStyleImage::None);
  const auto address = url(in);
  if (!address) return std::nullopt;
  return ListStyleImage(as<ListStyleImage::Url>, in.string(*address));
}

}  // namespace bo::grammar
