/*
 * Converts between UTF-8 and UTF-16 one character at a time, leaving out malformed input and lone
 * halves of surrogate pairs.
 */
#include "framework/text/utf16.h"

#include "tarnwell/base/utf8.h"

namespace framework {

using namespace tarnwell::base;

std::u16string ToUtf16(std::string_view text) {
  std::u16string result;
  // Enough for any input, as no character has more units in UTF-16 than bytes in UTF-8.
  result.reserve(text.size());
  for (size_t i = 0; i < text.size();) {
    // TakeCharacter moves i on, so the loop has no step of its own.
    const std::optional<char32_t> character = TakeCharacter(text, i);
    if (character && !IsHalfOfPair(*character)) AppendCharacter(*character, result);
  }
  return result;
}

std::string ToUtf8(std::u16string_view text) {
  std::string result;
  // Only a first guess: a single unit can take three bytes, and the string grows then.
  result.reserve(text.size());
  for (size_t i = 0; i < text.size();) {
    const char32_t character = TakeCharacter(text, i);
    if (!IsHalfOfPair(character)) AppendCharacter(character, result);
  }
  return result;
}

}  // namespace framework
