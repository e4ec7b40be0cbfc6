/*
 * Trims Unicode whitespace from UTF-8 text and writes text in quotes. The trimming loops ask for
 * the length of one whitespace character at an end and stop at 0; their results are views of the
 * caller's text.
 */
#include "css/parser/text.h"

#include <algorithm>
#include <cstdio>

namespace bo {
namespace {

// How many bytes of whitespace the text starts with: one character or none.
size_t leading_space(std::string_view text) {
  auto starts_with_any = [&](std::initializer_list<std::string_view> spaces) {
    return std::ranges::any_of(spaces, [&](std::string_view s) { return text.starts_with(s); });
  };
  if (text.empty()) return 0;
  auto first = static_cast<unsigned char>(text[0]);
  if (first == ' ' || (first >= '\t' && first <= '\r')) return 1;
  if (first == 0xc2) return starts_with_any({"\u0085", "\u00a0"}) ? 2 : 0;
  // The spaces of three bytes begin with e1, e2 or e3: U+1680 is e1 9a 80, U+3000 is e3 80 80.
  if (first < 0xe1 || first > 0xe3) return 0;
  if (text.starts_with("\xe2\x80") && text.size() > 2) {
    auto last = static_cast<unsigned char>(text[2]);  // U+2000 to U+203F
    return last <= 0x8a || last == 0xa8 || last == 0xa9 || last == 0xaf ? 3 : 0;
  }
  return starts_with_any({"\u1680", "\u205f", "\u3000"}) ? 3 : 0;
}

// Steps back over continuation bytes to the start of the last character. In "a" with U+00A0, bytes
// 61 c2 a0, `start` goes from 3 to 1, and both bytes left are space: 2.
size_t trailing_space(std::string_view text) {
  size_t start = text.size();
  while (start > 0 && (static_cast<unsigned char>(text[start - 1]) & 0xc0) == 0x80) --start;
  if (start > 0) --start;
  std::string_view last = text.substr(start);
  return leading_space(last) == last.size() ? last.size() : 0;
}

}  // namespace

std::string_view trim_start(std::string_view text) {
  while (size_t length = leading_space(text)) text.remove_prefix(length);
  return text;
}

std::string_view trim_end(std::string_view text) {
  while (size_t length = trailing_space(text)) text.remove_suffix(length);
  return text;
}

std::string_view trim(std::string_view text) { return trim_end(trim_start(text)); }

std::string quoted(std::string_view text) {
  std::string result = "\"";
  for (char c : text) {
    switch (c) {
      case '"':
      case '\\':
        result.append({'\\', c});
        break;
      case '\n':
        result += "\\n";
        break;
      case '\r':
        result += "\\r";
        break;
      case '\t':
        result += "\\t";
        break;
      default:
        if (static_cast<unsigned char>(c) < 0x20 || c == 0x7f) {
          char code[8];
          snprintf(code, sizeof code, "\\u{%x}", c);
          result += code;
        } else {
          result += c;
        }
    }
  }
  return result + '"';
}

}  // namespace bo
