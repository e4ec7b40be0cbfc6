/*
 * Holds the computed values of an element and changes them one declaration at a time. The
 * constructor copies inherited values from the parent, so the parent has to be finished before its
 * children are made. In merge_property a declared value is first made a computed one, then its
 * font-relative lengths become pixels, and only then does it replace the old value.
 */
#include "css/cascade/node_properties.h"

#include <type_traits>

#include "css/values/calc.h"
#include "css/values/css_text.h"
#include "css/values/initial_values.h"

namespace bo {
namespace {

// Properties whose percentages count in the font size too, not only lengths in "em".
template <PropertyTag tag>
constexpr bool has_font_percentages =
    tag == Property::TextIndent || tag == Property::LineHeight || tag == Property::LetterSpacing ||
    tag == Property::WordSpacing || tag == Property::TextDecorationThickness ||
    tag == Property::TextShadow;

// Turns the lengths that count in the font size into pixels, wherever they stand in a value. What
// stands in a calculation is left to whoever computes it.
template <bool with_percentages, class T>
[[gnu::noinline]] void resolve_font_size(T& value, float font_size) {
  // Goes down through lists, variants and structs until it meets a Length. Types that can't hold
  // one end the recursion in the empty branch.
  if constexpr (std::is_same_v<T, Length>) {
    const bool is_relative = value.is(Length::Em) || (with_percentages && value.is(Length::Ratio));
    // At a font size of 16, 2em becomes 32px. A ratio of 1.5 becomes 24px, but only for the
    // properties listed in has_font_percentages; elsewhere it stays a ratio.
    if (is_relative) value = Length(as<Length::Px>, *number_of(value) * font_size);
  } else if constexpr (std::is_same_v<T, Number> || std::is_same_v<T, Angle> ||
                       std::is_same_v<T, StrRef> || std::is_same_v<T, Unit> ||
                       std::is_arithmetic_v<T> || std::is_enum_v<T>) {
  } else if constexpr (requires { value.begin(); }) {
    for (auto& item : value) resolve_font_size<with_percentages>(item, font_size);
  } else if constexpr (requires { value.tag(); }) {
    value.visit(
        [&](auto index) { resolve_font_size<with_percentages>(value.payload(index), font_size); });
  } else {
    std::apply(
        [&](auto&... fields) { (resolve_font_size<with_percentages>(fields, font_size), ...); },
        fields_of(value));
  }
}

}  // namespace

// Without a parent, inherited properties start from their initial value too.
template <PropertyTag tag>
detail::ComputedValue<tag>::ComputedValue(const NodeProperties* parent)
    : value(parent && info_of(tag).inherited ? parent->get<tag>() : initial_value<tag>()) {}

NodeProperties::NodeProperties(const NodeProperties* parent) : values_(parent) {}

void NodeProperties::merge_property(const Property& declaration, const NodeProperties* parent,
                                    float font_size) {
  if (declaration.is(Property::Unknown)) return;
  declaration.visit([&]<PropertyTag tag>(As<tag>, const DeclaredOf<tag>& declared) {
    auto value = declared.to_inner(parent ? &parent->get<tag>() : nullptr, initial_value<tag>(),
                                   info_of(tag).inherited);
    // The property keeps the value it had.
    if (!value) return;
    // The caller has already worked out the size, so the declared value is replaced by it. With
    // 2em under a parent of 10, font_size is 20; resolving the 2em here would count it twice and
    // give 40.
    if constexpr (tag == Property::FontSize) {
      value = Length(as<Length::Px>, font_size);
    } else {
      resolve_font_size<has_font_percentages<tag>>(*value, font_size);
    }
    get<tag>() = std::move(*value);
  });
}

std::vector<std::pair<std::string_view, std::string>> NodeProperties::to_property_name_value_list()
    const {
  std::vector<std::pair<std::string_view, std::string>> list;
  // One less than the count, as Property::Unknown has no computed value.
  list.reserve(kPropertyCount - 1);
  const auto add = [&]<PropertyTag tag>(As<tag>) {
    list.emplace_back(info_of(tag).name, css_text(Property(as<tag>, get<tag>())));
  };
// The table expands this once for each property, which gives the list its order.
#define PROPERTY(name, ...) add(as<Property::name>);
#include "css/values/properties.inc"
  return list;
}

}  // namespace bo
