#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

#include "css/base/names.h"
#include "css/values/values.h"
#include "tarnwell/base/atom_string.h"
#include "tarnwell/css/css_value.h"
#include "tarnwell/css/developer_log.h"

// What the codecs share. A codec knows one family of values; the table of properties names one in
// each row. It is a class with static functions:
//
//   struct SomeCodec {
//     // From the stylesheet engine's form of it; words for all properties and var() never come
//     // here. Null if the renderer doesn't support it: that is reported and becomes unset.
//     static CSSValuePtr Parse(const bo::SomeType& value);
//     // What the style stores; nothing for a value of another kind.
//     static std::optional<Field> ToComputed(const CSSApplyContext&, const CSSValue& value);
//     // A value that ToComputed takes; null if there is none.
//     static CSSValuePtr ToValue(const Field& field);
//
//     // Optional. What the report says before the variant's name; empty for no report.
//     static constexpr std::string_view kReport = "[ZTSS] unsupported some value: ";
//     // Optional. What takes the place of an unsupported value.
//     static CSSValuePtr Unsupported();
//   };
namespace tarnwell::css {

inline base::AtomString ToAtom(const bo::StrRef& text) {
  return base::AtomString::FromUtf8(text.text());
}
inline std::string ToString(const bo::StrRef& text) { return std::string(text.text()); }

// The name of the variant that the stylesheet engine's value holds: "Px", "Invalid".
template <typename T>
std::string_view VariantName(const bo::Declared<T>& value) {
  constexpr auto& kNames = bo::enumerator_names<typename bo::Declared<T>::ValueTag>;
  if (!value.has_value()) return bo::enumerator_names<bo::Common>[value.tag()];
  const auto index = static_cast<size_t>(value.value_tag());
  return index < kNames.size() ? kNames[index] : std::string_view();
}
template <typename Variant>
std::string_view VariantName(const Variant& value) {
  constexpr auto& kNames = bo::enumerator_names<decltype(value.tag())>;
  const auto index = static_cast<size_t>(value.tag());
  return index < kNames.size() ? kNames[index] : std::string_view();
}

inline std::string Join(std::initializer_list<std::string_view> parts) {
  std::string text;
  for (std::string_view part : parts) text.append(part);
  return text;
}

}  // namespace tarnwell::css
