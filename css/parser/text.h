// Small questions about text that several readers ask.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>

namespace bo {

// `lower` is written in lower case. Only ASCII letters have two cases in CSS.
inline bool equals_ignoring_case(std::string_view text, std::string_view lower) {
  // Grammars try many words on one text: most differ in length.
  return text.size() == lower.size() &&
         std::equal(text.begin(), text.end(), lower.begin(), [](char a, char b) {
           return (a >= 'A' && a <= 'Z' ? a + ('a' - 'A') : a) == b;
         });
}

// Without the whitespace at an end or both, in the sense of Unicode.
std::string_view trim_start(std::string_view text);
std::string_view trim_end(std::string_view text);
std::string_view trim(std::string_view text);

// In double quotes, with backslashes in front of quotes, backslashes and control characters.
std::string quoted(std::string_view text);

}  // namespace bo
