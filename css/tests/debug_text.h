// Any value as text for the eyes of a developer: variants with their names, whatever they hold in
// parentheses, as in "Translate2D(Px(10), Ratio(0.5))".
#pragma once

#include <charconv>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>

#include "css/base/names.h"
#include "css/values/property.h"

namespace bo {

// Declared ahead because the helpers below call it for payloads and fields. For built-in types
// such as float, a later declaration wouldn't be found when the templates are instantiated.
template <class T>
std::string debug_text(const T& value);

namespace detail {

template <class First, class... Rest>
std::string joined(const First& first, const Rest&... rest) {
  return (debug_text(first) + ... + (", " + debug_text(rest)));
}

// An alternative whose payload is Unit is written as its bare name, as in Circle; others get their
// payload in parentheses.
template <class Tag, class... Payloads>
std::string variant_text(const Variant<Tag, Payloads...>& value) {
  return value.visit([&](auto index) {
    std::string text(enumerator_names<Tag>[index]);
    using Payload = std::decay_t<decltype(value.payload(index))>;
    if constexpr (!std::is_same_v<Payload, Unit>)
      text += "(" + debug_text(value.payload(index)) + ")";
    return text;
  });
}

}  // namespace detail

// The first branch that fits decides, so the order matters for types that would fit several.
template <class T>
[[gnu::noinline]] std::string debug_text(const T& value) {
  if constexpr (std::is_arithmetic_v<T>) {
    char digits[32];
    // Gives the shortest digits that read back as the same number, so 0.1f is written as 0.1.
    return std::string(digits, std::to_chars(digits, std::end(digits), value).ptr);
  } else if constexpr (std::is_enum_v<T>) {
    // The value is the index into the names, so enumerators have to count up from 0 without gaps.
    return std::string(enumerator_names<T>[size_t(value)]);
  } else if constexpr (std::is_same_v<T, StrRef>) {
    return '"' + std::string(value.text()) + '"';
  } else if constexpr (requires {
                         value.has_value();
                         value.to_inner_without_global();
                       }) {
    if (auto inner = value.to_inner_without_global()) return debug_text(*inner);
    // Reached when a global keyword stands in place of a value; anything but Initial is written as
    // Invalid.
    return "declared " + debug_text(value.is(Common::Initial) ? Common::Initial : Common::Invalid);
  } else if constexpr (requires { detail::variant_text(value); }) {
    return detail::variant_text(value);
  } else if constexpr (requires { value.begin(); }) {
    std::string text;
    for (const auto& item : value) text += (text.empty() ? "" : ", ") + debug_text(item);
    return "[" + text + "]";
  } else if constexpr (requires { *value; }) {
    // Boxes and optionals are written as what they hold, so they must hold something.
    return debug_text(*value);
  } else {
    return std::apply([](const auto&... fields) { return detail::joined(fields...); },
                      fields_of(value));
  }
}

// Being no template, this overload is preferred for a Property and puts the name in front.
inline std::string debug_text(const Property& property) {
  return std::string(property.get_property_name()) + ": " +
         property.visit([](auto, const auto& value) { return debug_text(value); });
}

}  // namespace bo
