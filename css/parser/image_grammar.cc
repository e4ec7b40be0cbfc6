/*
 * Reads one layer of a background or mask: its image, position, size and repetition. Gradients
 * take most of the code: an optional shape in front of the first comma is tried and stepped back
 * from if it doesn't fit, then the stops are read into a plain list, completed there and converted
 * to the items of the result. Gradient centres use the same position reader as the position
 * properties, and turn offsets from the right or bottom into offsets from the left or top.
 * Optional parts are read inside `attempt`, so that a failed try leaves its tokens to the next
 * reader.
 */
#include "css/parser/image_grammar.h"

#include <algorithm>
#include <string_view>
#include <utility>
#include <vector>

#include "css/parser/value_grammar.h"
#include "css/values/calc.h"

namespace bo::grammar {
namespace {

// Percentages are held as fractions: 50% is 0.5.
Length ratio(float fraction) { return Length(as<Length::Ratio>, fraction); }

// --- Positions ---

enum class Side { Center, Left, Top, Right, Bottom };
// In the order of Side, because read_side casts the index of the word that it found.
constexpr std::string_view side_words[] = {"center", "left", "top", "right", "bottom"};

bool is_any(Side) { return true; }
bool is_horizontal(Side side) { return side == Side::Left || side == Side::Right; }
bool is_vertical(Side side) { return side == Side::Top || side == Side::Bottom; }

template <bool (*fits)(Side) = is_any>
std::optional<Side> read_side(TokenStream& in) {
  // Callers go on to try a length when this finds nothing, so a token that is none of the words
  // has to stay in the stream.
  const auto found = one_of(in, side_words);
  if (!found || !fits(Side(*found))) return in.fail();
  return Side(*found);
}

// What a position says about one axis: a side, an offset from it, or an offset alone.
struct AxisPosition {
  std::optional<Side> side;
  std::optional<Length> offset;
};

// An axis has a start edge (left, top), where lone offsets and percentages count from, and an end.
template <BackgroundPositionValue::Tag start, BackgroundPositionValue::Tag end>
BackgroundPositionValue place(AxisPosition axis) {
  // An empty side is equal to neither, so a lone offset counts from the start edge.
  const bool at_end = axis.side == Side::Right || axis.side == Side::Bottom;
  // The tag keeps the edge and the length stays as written: "right 10px" becomes Right with 10px,
  // not a sum.
  if (axis.offset) {
    return at_end ? BackgroundPositionValue(as<end>, std::move(*axis.offset))
                  : BackgroundPositionValue(as<start>, std::move(*axis.offset));
  }
  // A side without an offset is always expressed from the start edge: "right" becomes Left with
  // 100%, "center" Left with 50%.
  const float fraction = at_end ? 1 : axis.side == Side::Center ? 0.5f : 0;
  return BackgroundPositionValue(as<start>, ratio(fraction));
}
constexpr auto place_x = place<BackgroundPositionValue::Left, BackgroundPositionValue::Right>;
constexpr auto place_y = place<BackgroundPositionValue::Top, BackgroundPositionValue::Bottom>;

// A side, a length, or a side with an offset from it.
std::optional<BackgroundPositionItem> read_single_axis(
    TokenStream& in, bool (*is_other_axis)(Side), BackgroundPositionValue (*place)(AxisPosition)) {
  // Braces evaluate from left to right, so the side is read before the offset, as it is written.
  AxisPosition axis{read_side(in), in.attempt([&] { return length(in); })};
  if (!axis.side && !axis.offset) return in.fail();
  // "center" belongs to neither axis and passes here for both properties.
  if (axis.side && is_other_axis(*axis.side)) return in.fail();
  // An offset needs an edge to count from, and the centre is none.
  if (axis.side == Side::Center && axis.offset) return in.fail();
  return BackgroundPositionItem(as<BackgroundPositionItem::Value>, place(std::move(axis)));
}

// --- Gradients ---

// A stop without a position is at "auto", a position without a colour has none yet.
struct ColorStop {
  Color color;
  Length position;

  // Open stops exist only while the list is being read; fill_positions closes them.
  bool is_open() const { return position.is(Length::Auto); }
  // An undefined colour is the mark of a hint until read_stops puts a mixed colour in its place.
  bool is_hint() const { return color.is(Color::Undefined); }
};
using ColorStops = std::vector<ColorStop>;

bool read_stop(TokenStream& in, std::optional<Length> (*read_position)(TokenStream&),
               ColorStops& stops) {
  // Adds one stop, two, or a hint. "red 10% 20%" becomes red at 10% and red at 20%, a stripe of
  // one colour; a lone "30%" becomes a hint.
  const auto stop_color = in.attempt([&] { return color(in); });
  auto positions = up_to<2>(in, read_position);
  if (!stop_color) {
    // A hint lies between two colours, so it can neither come first nor follow another hint. That
    // none comes last is checked in read_stops, once the list is complete.
    if (positions.size() != 1 || stops.empty() || stops.back().is_hint()) return false;
    stops.push_back({Color::Undefined, std::move(positions[0])});
    // A hint at "auto" is refused, because a hint consists of nothing but its position.
    return !stops.back().is_open();
  }
  // Marks the stop as open; its place depends on stops that may not have been read yet.
  if (positions.empty()) positions.push_back(Length::Auto);
  for (Length& position : positions) stops.push_back({*stop_color, std::move(position)});
  return true;
}

// Spreads the open stops between two others evenly. Different units can't be compared here; then
// the nearest percentages around them count. `next_ratio` is where the next one was found for the
// gap before, so that many gaps don't search the same stops again and again.
void fill_between(ColorStops& stops, size_t first, size_t last, size_t& next_ratio) {
  // Both ends must have a position; the stops strictly between them get one. `next_ratio` is an
  // index into the list that only grows from one gap to the next.
  Length from = stops[first].position;
  Length to = stops[last].position;
  // A length without a plain number, such as a calculation, can't be divided here even if both
  // ends are of that kind.
  if (from.tag() != to.tag() || !number_of(from)) {
    const auto is_ratio = [](const ColorStop& stop) { return stop.position.is(Length::Ratio); };
    // This reverse iterator starts at stops[first] itself and runs down to the start of the list.
    const auto before = std::find_if(stops.rend() - first - 1, stops.rend(), is_ratio);
    // Gaps are filled from left to right, so a percentage found for an earlier gap is still the
    // nearest one unless it lies before `last`.
    next_ratio = std::max(next_ratio, last);
    while (next_ratio < stops.size() && !is_ratio(stops[next_ratio])) ++next_ratio;
    // Without a percentage on a side, the ends of the gradient line count. For "red 10px, blue,
    // green 50%" the range is 0 to 0.5, and blue goes to 0.25.
    from = before == stops.rend() ? ratio(0) : before->position;
    to = next_ratio == stops.size() ? ratio(1) : stops[next_ratio].position;
  }
  // The dereferences hold because both ends now have the same tag, and one that carries a number.
  const float start = *number_of(from);
  const float distance = *number_of(to) - start;
  for (size_t i = first + 1; i < last; ++i) {
    // The copy brings the unit along, then its number is replaced. Between 10px and 40px two open
    // stops get 10 + 1 * 30 / 3 = 20px and 10 + 2 * 30 / 3 = 30px.
    stops[i].position = from;
    *number_of(stops[i].position) = start + float(i - first) * distance / float(last - first);
  }
}

// Needs a list that isn't empty. The ends are closed first, which bounds each gap on both sides;
// percentages are put in order next, because fill_between reads them as its limits.
void fill_positions(ColorStops& stops) {
  if (stops.front().is_open()) stops.front().position = ratio(0);
  if (stops.back().is_open()) stops.back().position = ratio(1);
  const float* highest = nullptr;
  for (ColorStop& stop : stops) {
    if (!stop.position.is(Length::Ratio)) continue;
    float& fraction = stop.position.get<Length::Ratio>();
    // A percentage can't lie before an earlier one: 60% followed by 30% becomes 60% twice. Other
    // units are skipped, as their place on the line isn't known here.
    if (highest) fraction = std::max(fraction, *highest);
    // Points into the list, which doesn't grow while this loop runs.
    highest = &fraction;
  }
  size_t previous = 0;
  size_t next_ratio = 0;
  for (size_t i = 1; i < stops.size(); ++i) {
    if (stops[i].is_open()) continue;
    // Neighbours without an open stop between them need no work.
    if (i > previous + 1) fill_between(stops, previous, i, next_ratio);
    previous = i;
  }
}

// Weighs each channel by alpha and rounds to the nearest value. Opaque red and a fully transparent
// colour give the same red with an alpha of (255 + 1) / 2 = 128.
Color mean(const Color& a, const Color& b) {
  // A colour that isn't given in channels can't be mixed here, so the first one stands in for the
  // mean.
  if (!a.is(Color::Specified) || !b.is(Color::Specified)) return a;
  const Rgba& left = a.get<Color::Specified>();
  const Rgba& right = b.get<Color::Specified>();
  const int weights = left.alpha + right.alpha;
  // Two fully transparent colours would lead to a division by zero below.
  if (weights == 0) return a;
  // A transparent colour has no say in the hue.
  const auto channel = [&](uint8_t x, uint8_t y) {
    return uint8_t((x * left.alpha + y * right.alpha + weights / 2) / weights);
  };
  return Color(as<Color::Specified>, channel(left.red, right.red), channel(left.green, right.green),
               channel(left.blue, right.blue), uint8_t((weights + 1) / 2));
}

// The list behind the first comma, or all of the arguments. In the result every stop has a colour
// and a position: a hint becomes a stop halfway between the colours around it.
std::optional<ColorStops> read_stops(TokenStream& in,
                                     std::optional<Length> (*read_position)(TokenStream&)) {
  ColorStops stops;
  stops.reserve(4);
  if (!in.comma_list([&] { return read_stop(in, read_position, stops); })) return in.fail();
  // With no hint at the end, stops[i + 1] below exists for every hint, and read_stop has made sure
  // that neither neighbour is a hint itself.
  if (stops.size() < 2 || stops.back().is_hint()) return in.fail();
  // Hints take part as closed stops, since they always have a position.
  fill_positions(stops);
  for (size_t i = 1; i < stops.size(); ++i) {
    if (stops[i].is_hint()) stops[i].color = mean(stops[i - 1].color, stops[i + 1].color);
  }
  return stops;
}

// Positions keep their units here. They are moved out of the list, which isn't used afterwards.
std::optional<Array<GradientColorItem>> read_length_stops(TokenStream& in) {
  auto stops = read_stops(in, length);
  if (!stops) return std::nullopt;
  Array<GradientColorItem> items(stops->size());
  std::ranges::transform(*stops, items.begin(), [](ColorStop& stop) {
    return GradientColorItem(as<GradientColorItem::ColorHint>, stop.color,
                             std::move(stop.position));
  });
  return items;
}

// An angle or a percentage, as a part of the full turn.
std::optional<Length> part_of_turn(TokenStream& in) {
  // 90deg and 25% both become 0.25. With a single unit for all stops, the gaps between them can
  // always be divided directly.
  if (auto direction = in.attempt([&] { return angle(in); })) {
    // The fraction of a turn has to be known now, and a calculation has none yet.
    if (direction->is(Angle::Calc)) return in.fail();
    return ratio(to_turns(*direction));
  }
  const auto fraction = factor(in);
  return fraction ? std::optional(ratio(*fraction)) : std::nullopt;
}

std::optional<Array<GradientColorItem>> read_turn_stops(TokenStream& in) {
  // part_of_turn gives ratios and fill_positions adds nothing else, so taking the ratio of each
  // stop below is valid.
  auto stops = read_stops(in, part_of_turn);
  if (!stops) return std::nullopt;
  Array<GradientColorItem> items(stops->size());
  std::ranges::transform(*stops, items.begin(), [](const ColorStop& stop) {
    return GradientColorItem(
        as<GradientColorItem::AngleOrPercentageColorHint>, stop.color,
        AngleOrPercentage(as<AngleOrPercentage::Percentage>, stop.position.get<Length::Ratio>()));
  });
  return items;
}

// An offset from the right or the bottom, seen from the left or the top.
Length from_start(BackgroundPositionValue& value) {
  // Offsets from the start edge are moved out as they are, so the value is used up by this call.
  switch (value.tag()) {
    case BackgroundPositionValue::Left:
      return std::move(value.get<BackgroundPositionValue::Left>());
    case BackgroundPositionValue::Top:
      return std::move(value.get<BackgroundPositionValue::Top>());
    default:
      break;
  }
  Length& offset = value.is(BackgroundPositionValue::Right)
                       ? value.get<BackgroundPositionValue::Right>()
                       : value.get<BackgroundPositionValue::Bottom>();
  // Percentages can be turned round at once: 20% from the right is 80% from the left. Other
  // lengths become a calculation: 10px from the right is 100% minus 10px.
  if (offset.is(Length::Ratio)) return ratio(1 - offset.get<Length::Ratio>());
  CalcExpr difference = add(CalcExpr::Sub, CalcExpr(as<CalcExpr::Length>, ratio(1)),
                            CalcExpr(as<CalcExpr::Length>, std::move(offset)));
  return Length(as<Length::Expr>, LengthExpr(as<LengthExpr::Calc>, std::move(difference)));
}

GradientPosition middle() { return GradientPosition(Lengths2{ratio(0.5f), ratio(0.5f)}); }

// "at" and a position; without "at" the centre is in the middle.
std::optional<GradientPosition> read_center(TokenStream& in) {
  if (!in.accept("at")) return middle();
  auto item = position(in);
  if (!item) return std::nullopt;
  // `position` gives no other kind of item than Pos, so this needs no check.
  PositionPair& pair = item->get<BackgroundPositionItem::Pos>();
  Lengths2 center{from_start(pair.horizontal), from_start(pair.vertical)};
  // The subtraction in from_start can nest the offset one level deeper than it was read, so the
  // limit is tested again on the result.
  if (std::max(depth_of(center.x), depth_of(center.y)) > max_tree_depth) return in.fail();
  return GradientPosition(std::move(center));
}

// What may stand in front of the colours, with a comma behind it.
template <class Shape>
std::optional<Shape> read_shape(TokenStream& in, std::optional<Shape> (*read)(TokenStream&)) {
  // Steps back when the shape doesn't fit or no comma follows it, and the same tokens are then
  // read as stops. "red, blue" takes this way.
  return in.attempt([&] {
    // Radial and conic shapes may be empty and still succeed. Without this test a leading comma
    // would pass as the end of an empty shape.
    auto shape = in.peek().is(TokenKind::Comma) ? std::nullopt : read(in);
    return in.accept(TokenKind::Comma) ? shape : std::nullopt;
  });
}

// An angle, or "to" and one or two sides. A corner is taken to be where it is in a square.
std::optional<Angle> read_direction(TokenStream& in) {
  // Degrees run clockwise from the top: "to right" is 90, "to bottom left" is 225.
  if (!in.accept("to")) return angle(in);
  std::optional<Side> horizontal;
  std::optional<Side> vertical;
  if (!in_any_order(in, into(horizontal, in, read_side<is_horizontal>),
                    into(vertical, in, read_side<is_vertical>))) {
    return in.fail();
  }
  const bool top = vertical == Side::Top;
  const bool left = horizontal == Side::Left;
  // If one side is missing the other is there, so "not top" means bottom in the first case, and
  // "not left" means right in the second.
  const float degrees = !horizontal ? (top ? 0 : 180)
                        : !vertical ? (left ? 270 : 90)
                        : top       ? (left ? 315 : 45)
                                    : (left ? 225 : 135);
  return Angle(as<Angle::Deg>, degrees);
}

// The defaults hold for whatever the value leaves out, and for a gradient without a shape.
struct RadialShape {
  GradientShape shape = GradientShape::Ellipse;
  GradientSize size;
  GradientPosition center = middle();
};

// A single radius makes a circle, unless the shape says otherwise.
struct Extent {
  GradientSize size;
  bool is_single_radius = false;
};

std::optional<Length> read_radius(TokenStream& in) {
  const Token& token = in.peek();
  // Keeps words and functions out of the radii, so "at" is left for read_center, and a radius
  // can't be "auto" or a calculation.
  if (token.is(TokenKind::Ident) || token.is(TokenKind::Function)) return in.fail();
  return length(in);
}

std::optional<Extent> read_extent(TokenStream& in) {
  if (auto side = leading_keyword<GradientSize, 4>(in)) return Extent{std::move(*side)};
  Few<Length> radii = up_to<2>(in, read_radius);
  if (radii.empty()) return in.fail();
  // Taken before the radii are moved away, because split_hv returns two values in either case.
  const bool is_single = radii.size() == 1;
  auto [x, y] = split_hv(std::move(radii));
  return Extent{GradientSize(as<GradientSize::Len>, std::move(x), std::move(y)), is_single};
}

std::optional<RadialShape> read_radial_shape(TokenStream& in) {
  std::optional<GradientShape> shape;
  std::optional<Extent> extent;
  // The result is ignored, unlike in read_direction, because both parts may be missing.
  in_any_order(in, into(shape, in, keyword<GradientShape>), into(extent, in, read_extent));
  auto center = read_center(in);
  if (!center) return std::nullopt;
  RadialShape result;
  result.center = std::move(*center);
  if (extent) {
    // "50px" alone makes a circle. The written shape is applied after this, so "ellipse 50px"
    // stays an ellipse.
    if (extent->is_single_radius) result.shape = GradientShape::Circle;
    result.size = std::move(extent->size);
  }
  if (shape) result.shape = *shape;
  return result;
}

struct ConicShape {
  Angle start{as<Angle::Deg>, 0.0f};
  GradientPosition center = middle();
};

// "from" comes before "at", and each may be missing. Once "from" is there, an angle has to follow.
std::optional<ConicShape> read_conic_shape(TokenStream& in) {
  ConicShape result;
  if (in.accept("from")) {
    auto start = angle(in);
    if (!start) return std::nullopt;
    result.start = std::move(*start);
  }
  auto center = read_center(in);
  if (!center) return std::nullopt;
  result.center = std::move(*center);
  return result;
}

std::optional<BackgroundImageGradientItem> read_linear_gradient(TokenStream& in) {
  // A faulty direction isn't reported here: read_shape steps back, and the reader of the stops
  // then fails on it as a colour.
  auto direction = read_shape(in, read_direction);
  auto stops = read_length_stops(in);
  if (!stops) return std::nullopt;
  // Without a direction the gradient runs from top to bottom.
  if (!direction) direction = Angle(as<Angle::Deg>, 180.0f);
  return BackgroundImageGradientItem(as<BackgroundImageGradientItem::LinearGradient>,
                                     std::move(*direction), std::move(*stops));
}

std::optional<BackgroundImageGradientItem> read_radial_gradient(TokenStream& in) {
  // An absent shape and a shape that didn't fit look the same here; the second is found out when
  // the stops are read.
  auto shape = read_shape(in, read_radial_shape).value_or(RadialShape());
  auto stops = read_length_stops(in);
  if (!stops) return std::nullopt;
  return BackgroundImageGradientItem(as<BackgroundImageGradientItem::RadialGradient>, shape.shape,
                                     std::move(shape.size), std::move(shape.center),
                                     std::move(*stops));
}

std::optional<BackgroundImageGradientItem> read_conic_gradient(TokenStream& in) {
  auto shape = read_shape(in, read_conic_shape).value_or(ConicShape());
  // Conic stops lie around a circle, so their positions are parts of a turn and not lengths.
  auto stops = read_turn_stops(in);
  if (!stops) return std::nullopt;
  return BackgroundImageGradientItem(as<BackgroundImageGradientItem::ConicGradient>,
                                     std::move(shape.start), std::move(shape.center),
                                     std::move(*stops));
}

// --- image() and element() ---

// A text direction, an address and a colour, all optional.
std::optional<ImageFunction> read_image_function(TokenStream& in) {
  ImageFunction result{};
  // A word other than the two directions stays in the stream, since it may be the name of a
  // colour. "ltr" is taken but leaves the tags as they are.
  if (in.peek().is(TokenKind::Ident)) {
    const std::string_view word = in.peek().text();
    if (word == "rtl") result.tags = ImageTags::RTL;
    if (word == "rtl" || word == "ltr") in.next();
  }
  // Nothing is required: empty parentheses, or a direction alone, give a result too.
  if (in.at_end()) return result;
  if (auto address = in.attempt(
          [&] { return in.peek().is(TokenKind::String) ? string_or_identifier(in) : url(in); })) {
    result.source = ImageSource(as<ImageSource::Url>, in.string(*address));
    // A comma after the address promises a colour, so from there on a missing colour is a failure.
    // Without an address the colour follows directly.
    if (!in.accept(TokenKind::Comma)) return result;
  }
  auto fallback = color(in);
  if (!fallback) return std::nullopt;
  result.color = *fallback;
  return result;
}

std::optional<StrRef> read_element_id(TokenStream& in) {
  const Token& token = in.next();
  if (!token.is(TokenKind::IdHash)) return in.fail();
  return in.string(token.text());
}

// Wraps what was read, if anything was.
template <BackgroundImageItem::Tag tag, class Value>
std::optional<BackgroundImageItem> item(std::optional<Value> value) {
  if (!value) return std::nullopt;
  return BackgroundImageItem(as<tag>, std::move(*value));
}

}  // namespace

// --- Layers ---

std::optional<BackgroundImageItem> image(TokenStream& in) {
  using Item = BackgroundImageItem;
  if (in.accept("none")) return Item(Item::None);
  // Tried before the general function below, so that an address isn't turned away as an unknown
  // name.
  if (auto address = in.attempt([&] { return url(in); })) {
    return Item(as<Item::Url>, in.string(*address));
  }
  const Token& token = in.next();
  if (!token.is(TokenKind::Function)) return in.fail();
  const std::string_view name = token.text();
  // `nested` confines the reader to the parentheses, where `at_end` means the end of the
  // arguments.
  const auto arguments = [&](auto read) { return in.nested([&] { return read(in); }); };
  if (name == "linear-gradient") return item<Item::Gradient>(arguments(read_linear_gradient));
  if (name == "radial-gradient") return item<Item::Gradient>(arguments(read_radial_gradient));
  if (name == "conic-gradient") return item<Item::Gradient>(arguments(read_conic_gradient));
  if (name == "image") return item<Item::Image>(arguments(read_image_function));
  if (name == "element") return item<Item::Element>(arguments(read_element_id));
  return in.fail();
}

std::optional<BackgroundPositionItem> position(TokenStream& in) {
  // Works in two steps: collects words and lengths in the order written, then joins them into two
  // axes. "right 10px bottom 20%" gives four parts and the axes right 10px and bottom 20%, whereas
  // "left 10px" is two axes, with 10px as the vertical one.
  Few<AxisPosition> parts;
  while (parts.size() < parts.capacity) {
    AxisPosition part{.side = read_side(in), .offset = {}};
    if (!part.side) part.offset = in.attempt([&] { return length(in); });
    // Whatever isn't part of a position is left for the next component of a shorthand.
    if (!part.side && !part.offset) break;
    parts.push_back(std::move(part));
  }
  Few<AxisPosition> axes;
  for (AxisPosition& part : parts) {
    // From three parts on, a length is the offset from the side in front of it.
    if (part.offset && parts.size() > 2) {
      // A length with no side in front of it, or a second one behind the same side, has nothing to
      // belong to.
      if (axes.empty() || axes.back().offset) return in.fail();
      axes.back().offset = std::move(part.offset);
    } else {
      axes.push_back(std::move(part));
    }
  }
  // The missing axis is centred. A lone "top" first lands on the horizontal axis and is put right
  // by the swap below.
  if (axes.size() == 1) axes.push_back({.side = Side::Center, .offset = {}});
  // Also catches an empty value and three sides in a row.
  if (axes.size() != 2) return in.fail();

  AxisPosition& x = axes[0];
  AxisPosition& y = axes[1];
  const auto is = [](const AxisPosition& axis, bool (*kind)(Side)) {
    return axis.side && kind(*axis.side);
  };
  // Two sides may stand in any order.
  if (x.side && y.side && (is(x, is_vertical) || is(y, is_horizontal))) std::swap(x, y);
  // Catches what the swap can't mend: two sides of the same axis, as in "left right", and a side
  // in the wrong place next to a length, as in "10px left".
  if (is(x, is_vertical) || is(y, is_horizontal)) return in.fail();
  for (const AxisPosition& axis : axes) {
    if (axis.side == Side::Center && axis.offset) return in.fail();
  }
  return BackgroundPositionItem(as<BackgroundPositionItem::Pos>, place_x(std::move(x)),
                                place_y(std::move(y)));
}

std::optional<BackgroundPositionItem> position_x(TokenStream& in) {
  // The words of the other axis are passed in, so that they are refused while "center" is let
  // through.
  return read_single_axis(in, is_vertical, place_x);
}
std::optional<BackgroundPositionItem> position_y(TokenStream& in) {
  return read_single_axis(in, is_horizontal, place_y);
}

std::optional<BackgroundSizeItem> size(TokenStream& in) {
  if (in.accept("cover")) return BackgroundSizeItem(BackgroundSizeItem::Cover);
  if (in.accept("contain")) return BackgroundSizeItem(BackgroundSizeItem::Contain);
  Few<Length> lengths = up_to<2>(in, length);
  if (lengths.empty()) return in.fail();
  // A single length is the width, and the height follows from "auto".
  if (lengths.size() == 1) lengths.push_back(Length::Auto);
  return BackgroundSizeItem(as<BackgroundSizeItem::Length>, std::move(lengths[0]),
                            std::move(lengths[1]));
}

std::optional<BackgroundRepeatItem> repeat(TokenStream& in) {
  using Value = BackgroundRepeatValue;
  // These two words set both axes at once, so they can't be combined with a second keyword.
  if (in.accept("repeat-x")) return RepeatPair{Value::Repeat, Value::NoRepeat};
  if (in.accept("repeat-y")) return RepeatPair{Value::NoRepeat, Value::Repeat};
  Few<Value> values = up_to<2>(in, keyword<Value>);
  if (values.empty()) return in.fail();
  const auto [horizontal, vertical] = split_hv(std::move(values));
  return RepeatPair{horizontal, vertical};
}

}  // namespace bo::grammar
