#pragma once

// Names of types and enumerators as text, taken from the declarations themselves, so that error
// messages, log lines and CSS keywords never need a second list.

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>
#include <utility>

namespace bo {

namespace detail {

// Cuts "Name" out of the compiler's signature text "... [with <parameter> = bo::Name; ...]".
constexpr std::string_view name_in_signature(std::string_view signature,
                                             std::string_view parameter) {
  signature.remove_prefix(signature.find(parameter) + parameter.size());
  signature = signature.substr(0, signature.find_first_of(";]"));
  if (signature.find(')') != signature.npos) return {};  // "(bo::Display)8": no such enumerator
  return signature.substr(signature.rfind(':') + 1);
}

template <auto kEnumerator>
constexpr std::string_view enumerator_signature() {
  return name_in_signature(__PRETTY_FUNCTION__, "kEnumerator = ");
}

template <class NamedType>
constexpr std::string_view type_signature() {
  return name_in_signature(__PRETTY_FUNCTION__, "NamedType = ");
}

template <class Enum, uint32_t kFrom = 0>
constexpr size_t count_enumerators() {
  if constexpr (enumerator_signature<static_cast<Enum>(kFrom)>().empty()) {
    return kFrom;
  } else {
    return count_enumerators<Enum, kFrom + 1>();
  }
}

}  // namespace detail

template <class T>
inline constexpr std::string_view type_name = detail::type_signature<T>();

// The number of enumerators of an enum that counts from 0 without gaps.
template <class Enum>
inline constexpr size_t enumerator_count = detail::count_enumerators<Enum>();

// The names of all enumerators in order.
template <class Enum>
inline constexpr auto enumerator_names = []<size_t... kValues>(std::index_sequence<kValues...>) {
  return std::array<std::string_view, sizeof...(kValues)>{
      detail::enumerator_signature<static_cast<Enum>(kValues)>()...};
}
(std::make_index_sequence<enumerator_count<Enum>>());

}  // namespace bo
