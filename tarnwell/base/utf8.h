#pragma once

// The characters of texts in UTF-8 and UTF-16, one at a time:
//
//   for (size_t i = 0; i < text.size();) {
//     AppendCharacter(TakeCharacter(text, i).value_or(kReplacement), out);
//   }
//
// Scripts cut texts anywhere: half of a surrogate pair is read and written like any other
// character. Who can't use it asks IsHalfOfPair.

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace tarnwell::base {

// Stands in the place of what is malformed.
inline constexpr char32_t kReplacement = 0xFFFD;

// Such a text is the same in every encoding. All bytes are read at once, not one after the other.
inline bool IsAscii(std::string_view text) {
  uint8_t all = 0;
  for (const char byte : text) all |= static_cast<uint8_t>(byte);
  return all < 0x80;
}

constexpr bool IsHalfOfPair(char32_t unit) { return unit >= 0xD800 && unit < 0xE000; }

// Nothing for malformed bytes; `i` then passes as many as one replacement stands for.
inline std::optional<char32_t> TakeCharacter(std::string_view text, size_t& i) {
  const auto first = static_cast<uint8_t>(text[i++]);
  if (first < 0x80) return first;
  if (first < 0xC0 || first >= 0xF8) return std::nullopt;
  const int more = first < 0xE0 ? 1 : first < 0xF0 ? 2 : 3;
  constexpr char32_t kSmallest[] = {0, 0x80, 0x800, 0x10000};
  char32_t character = first & (0x3F >> more);
  int read = 0;
  for (; read < more && i < text.size() && (text[i] & 0xC0) == 0x80; ++read) {
    character = character << 6 | (text[i++] & 0x3F);
  }
  const bool well_formed = read == more && character >= kSmallest[more] && character <= 0x10FFFF;
  return well_formed ? std::optional(character) : std::nullopt;
}

inline char32_t TakeCharacter(std::u16string_view text, size_t& i) {
  const char32_t unit = text[i++];
  const bool is_pair =
      unit >= 0xD800 && unit < 0xDC00 && i < text.size() && text[i] >= 0xDC00 && text[i] < 0xE000;
  return is_pair ? 0x10000 + ((unit - 0xD800) << 10) + (text[i++] - 0xDC00) : unit;
}

inline void AppendCharacter(char32_t character, std::string& text) {
  const auto add = [&](char32_t byte) { text += static_cast<char>(byte); };
  const auto add_continuation = [&](int shift) { add(0x80 | (character >> shift & 0x3F)); };
  if (character < 0x80) return add(character);
  if (character < 0x800) {
    add(0xC0 | character >> 6);
  } else {
    if (character < 0x10000) {
      add(0xE0 | character >> 12);
    } else {
      add(0xF0 | character >> 18);
      add_continuation(12);
    }
    add_continuation(6);
  }
  add_continuation(0);
}

inline void AppendCharacter(char32_t character, std::u16string& text) {
  if (character >= 0x10000) {
    text += static_cast<char16_t>(0xD800 + ((character - 0x10000) >> 10));
    character = 0xDC00 + ((character - 0x10000) & 0x3FF);
  }
  text += static_cast<char16_t>(character);
}

}  // namespace tarnwell::base
