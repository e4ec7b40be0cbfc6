#pragma once
// The names of a keyword enum's values, taken from the compiler so that no list has to be kept.

#include <array>
#include <cstddef>
#include <string_view>
#include <utility>

namespace bo::layout {
namespace keyword_name_internal {

// Empty for a number that is no enumerator.
template <auto kValue>
constexpr std::string_view NameOf() {
  std::string_view text = __PRETTY_FUNCTION__;  // "... kValue = bo::Display::Block]"
  text = text.substr(0, text.find_first_of(";]", text.find("kValue = ")));
  if (text.find(')', text.find("kValue = ")) != text.npos) return {};
  return text.substr(text.rfind(':') + 1);
}

template <class Keyword, size_t... kIndices>
constexpr auto NamesOf(std::index_sequence<kIndices...>) {
  return std::array{NameOf<static_cast<Keyword>(kIndices)>()...};
}

}  // namespace keyword_name_internal

template <class Keyword>
constexpr std::string_view KeywordName(Keyword keyword) {
  constexpr auto kNames = keyword_name_internal::NamesOf<Keyword>(std::make_index_sequence<16>());
  const size_t index = static_cast<size_t>(keyword);
  return index < kNames.size() ? kNames[index] : std::string_view();
}

}  // namespace bo::layout
