/*
 * Spells enumerator names as CSS words at compile time, in two tables for an enum: css_words owns
 * the letters, and keyword_texts holds views into them. Both are indexed by the enumerator's
 * number.
 */
#pragma once

// The CSS words of keywords: keyword_texts<Display>[size_t(Display::InlineBlock)] is
// "inline-block". They are the names of the enumerators in CSS spelling, apart from the few below.

#include <array>
#include <cstddef>
#include <string_view>

#include "css/base/names.h"

namespace bo {

namespace detail {

struct CssWord {
  std::array<char, 32> letters{};
  size_t length = 0;
};

constexpr CssWord css_word(std::string_view name) {
  // The general rule would give "no-wrap" and "zindex". The replacements go through the loop too,
  // so "-ztPreEdit" ends as "-zt-pre-edit".
  if (name == "NoWrap") name = "nowrap";
  if (name == "ZIndex") name = "zIndex";
  if (name == "ZtRoot") name = "root";
  if (name == "ZtPreEdit") name = "-ztPreEdit";
  constexpr auto is_upper = [](char c) { return c >= 'A' && c <= 'Z'; };
  CssWord word;
  for (size_t i = 0; i < name.size(); ++i) {
    // A hyphen goes only before a capital that follows a non-capital: InlineBlock gives
    // "inline-block", LTR gives "ltr".
    if (is_upper(name[i]) && i > 0 && !is_upper(name[i - 1])) word.letters[word.length++] = '-';
    word.letters[word.length++] = is_upper(name[i]) ? char(name[i] - 'A' + 'a') : name[i];
  }
  return word;
}

template <class Enum>
inline constexpr auto css_words = [] {
  std::array<CssWord, enumerator_count<Enum>> words;
  for (size_t i = 0; i < words.size(); ++i) words[i] = css_word(enumerator_names<Enum>[i]);
  return words;
}();

}  // namespace detail

template <class Enum>
inline constexpr auto keyword_texts = [] {
  std::array<std::string_view, enumerator_count<Enum>> texts;
  for (size_t i = 0; i < texts.size(); ++i) {
    // Has to be a reference: the view would otherwise point into a local copy.
    const detail::CssWord& word = detail::css_words<Enum>[i];
    texts[i] = {word.letters.data(), word.length};
  }
  return texts;
}();

}  // namespace bo
