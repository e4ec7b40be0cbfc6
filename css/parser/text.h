// Small questions about text that several readers ask.
#pragma once

#include <string>
#include <string_view>

namespace bo {

// `lower` is written in lower case. Only ASCII letters have two cases in CSS.
bool equals_ignoring_case(std::string_view text, std::string_view lower);

// Without the whitespace at an end or both, in the sense of Unicode.
std::string_view trim_start(std::string_view text);
std::string_view trim_end(std::string_view text);
std::string_view trim(std::string_view text);

// In double quotes, with backslashes in front of quotes, backslashes and control characters.
std::string quoted(std::string_view text);

}  // namespace bo
