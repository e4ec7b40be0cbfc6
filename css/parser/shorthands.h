// The names that stand for several properties. Each row has the properties in the order in which
// they are declared, and the reader of their common value.
#pragma once

#include <array>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "css/parser/longhands.h"
#include "css/parser/token_stream.h"
#include "css/values/property.h"

namespace bo::grammar {

using Declarations = std::vector<Property>;

// The views in a row own nothing. The rows below point at string literals and at
// `detail::tag_list`, which last as long as the program.
struct Shorthand {
  std::string_view name;
  std::span<const PropertyTag> longhands;
  // Appends what the value sets. After a refusal the caller puts the stream and the list back.
  bool (*read)(TokenStream& in, Declarations& out);
};

bool overflow(TokenStream& in, Declarations& out);
bool flex(TokenStream& in, Declarations& out);
bool font(TokenStream& in, Declarations& out);
bool background(TokenStream& in, Declarations& out);
bool background_position(TokenStream& in, Declarations& out);
bool mask(TokenStream& in, Declarations& out);
bool mask_position(TokenStream& in, Declarations& out);
bool border(TokenStream& in, Declarations& out);
bool border_radius(TokenStream& in, Declarations& out);
bool transition(TokenStream& in, Declarations& out);
bool animation(TokenStream& in, Declarations& out);
bool scrollbar_color(TokenStream& in, Declarations& out);

namespace detail {

// The reader that a property has in its table.
template <PropertyTag>
inline constexpr auto reader_of = nullptr;
// A null reader with a name, of the same type as the default above. A property with either one has
// nothing to call: `read_longhand` for its tag doesn't compile.
inline constexpr auto none = nullptr;
// The reader comes last and is taken as `__VA_ARGS__`, since commas outside parentheses, say
// between template arguments, would otherwise split it into several macro arguments.
#define PROPERTY(name, css_name, value, stored_id, inherited, initial, ...) \
  template <>                                                               \
  inline constexpr auto reader_of<PropertyTag::name> = __VA_ARGS__;
#include "css/values/properties.inc"

// One array with static storage for each list of tags. A span may point at it after the function
// that built the row has returned, which a local array wouldn't allow.
template <PropertyTag... tags>
inline constexpr PropertyTag tag_list[] = {tags...};

}  // namespace detail

template <PropertyTag tag>
bool read_longhand(TokenStream& in, Declarations& out) {
  // The list grows only after a success, so a refused longhand leaves no entry behind.
  auto value = detail::reader_of<tag>(in);
  if (!value) return false;
  out.emplace_back(as<tag>, std::move(*value));
  return true;
}

// The values of the properties in any order. Those that are missing stay as they are.
template <PropertyTag... tags>
bool any_of(TokenStream& in, Declarations& out) {
  // The pack makes one lambda for each tag, and each appends its property when it succeeds, so
  // `out` follows the order of the text and not that of the tags. If the whole is refused,
  // refuse() notes the place and answers false; what was appended by then stays for the caller to
  // remove.
  return in_any_order(in, [&] { return read_longhand<tags>(in, out); }...) || in.refuse();
}

// One to four values for top, right, bottom and left.
template <PropertyTag top, PropertyTag right, PropertyTag bottom, PropertyTag left>
bool edges(TokenStream& in, Declarations& out) {
  // Only the reader of `top` is used, for all the values, so the four properties must have the
  // same type of value.
  auto values = up_to<4>(in, detail::reader_of<top>);
  if (values.empty()) return in.refuse();
  // The list is used up here. One to four values become four, appended in the order top, right,
  // bottom, left.
  auto [a, b, c, d] = split_edges(std::move(values));
  out.emplace_back(as<top>, std::move(a));
  out.emplace_back(as<right>, std::move(b));
  out.emplace_back(as<bottom>, std::move(c));
  out.emplace_back(as<left>, std::move(d));
  return true;
}

namespace detail {

// A row whose reader follows from its longhands.
template <PropertyTag... tags>
constexpr Shorthand any_of_row(std::string_view name) {
  // The same pack gives the list and the reader, so the two can't disagree.
  return {name, tag_list<tags...>, any_of<tags...>};
}
template <PropertyTag... tags>
constexpr Shorthand edges_row(std::string_view name) {
  // Needs exactly four tags in the order top, right, bottom, left. Another number doesn't compile;
  // another order does, and puts values on the wrong sides.
  return {name, tag_list<tags...>, edges<tags...>};
}
// Nothing ties the tags to `read` here: whoever changes what a reader appends has to adapt its
// list in the table as well.
template <PropertyTag... tags>
constexpr Shorthand row(std::string_view name, bool (*read)(TokenStream&, Declarations&)) {
  return {name, tag_list<tags...>, read};
}

// Derived, so that Color is the property here and not the type.
struct ShorthandTable : PropertyTags {
  static constexpr auto rows() {
    // `to_array` counts the rows. A longhand may stand in several of them: BorderTopWidth belongs
    // to "border-top", "border-width" and "border", so a search that starts from a longhand can't
    // stop at the first row.
    return std::to_array<Shorthand>({
        row<OverflowX, OverflowY>("overflow", overflow),
        any_of_row<FlexDirection, FlexWrap>("flex-flow"),
        row<FlexGrow, FlexShrink, FlexBasis>("flex", flex),
        row<FontSize, FontFamily, FontStyle, FontWeight, LineHeight>("font", font),
        row<BackgroundColor, BackgroundImage, BackgroundRepeat, BackgroundPosition,
            BackgroundPositionX, BackgroundPositionY, BackgroundSize, BackgroundAttachment,
            BackgroundOrigin, BackgroundClip>("background", background),
        row<BackgroundPosition, BackgroundPositionX, BackgroundPositionY>("background-position",
                                                                          background_position),
        row<MaskImage, MaskRepeat, MaskPosition, MaskPositionX, MaskPositionY, MaskSize, MaskOrigin,
            MaskClip>("mask", mask),
        row<MaskPosition, MaskPositionX, MaskPositionY>("mask-position", mask_position),
        edges_row<PaddingTop, PaddingRight, PaddingBottom, PaddingLeft>("padding"),
        edges_row<MarginTop, MarginRight, MarginBottom, MarginLeft>("margin"),
        any_of_row<BorderTopWidth, BorderTopStyle, BorderTopColor>("border-top"),
        any_of_row<BorderRightWidth, BorderRightStyle, BorderRightColor>("border-right"),
        any_of_row<BorderBottomWidth, BorderBottomStyle, BorderBottomColor>("border-bottom"),
        any_of_row<BorderLeftWidth, BorderLeftStyle, BorderLeftColor>("border-left"),
        edges_row<BorderTopWidth, BorderRightWidth, BorderBottomWidth, BorderLeftWidth>(
            "border-width"),
        edges_row<BorderTopStyle, BorderRightStyle, BorderBottomStyle, BorderLeftStyle>(
            "border-style"),
        edges_row<BorderTopColor, BorderRightColor, BorderBottomColor, BorderLeftColor>(
            "border-color"),
        row<BorderTopWidth, BorderRightWidth, BorderBottomWidth, BorderLeftWidth, BorderTopStyle,
            BorderRightStyle, BorderBottomStyle, BorderLeftStyle, BorderTopColor, BorderRightColor,
            BorderBottomColor, BorderLeftColor>("border", border),
        row<BorderTopLeftRadius, BorderTopRightRadius, BorderBottomRightRadius,
            BorderBottomLeftRadius>("border-radius", border_radius),
        row<TransitionProperty, TransitionDuration, TransitionTimingFunction, TransitionDelay>(
            "transition", transition),
        row<AnimationDuration, AnimationTimingFunction, AnimationDelay, AnimationIterationCount,
            AnimationDirection, AnimationFillMode, AnimationPlayState, AnimationName>("animation",
                                                                                      animation),
        row<ZtScrollbarXColor, ZtScrollbarYColor>("-zt-scrollbar-color", scrollbar_color),
        any_of_row<ListStyleType, ListStylePosition, ListStyleImage>("list-style"),
        any_of_row<TextDecorationStyle, TextDecorationColor, TextDecorationThickness,
                   TextDecorationLine>("text-decoration"),
    });
  }
};

}  // namespace detail

inline constexpr auto shorthands = detail::ShorthandTable::rows();

}  // namespace bo::grammar
