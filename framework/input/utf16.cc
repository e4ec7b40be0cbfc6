/*
 * Converts text between UTF-8 and UTF-16; sequences that are cut short and surrogate halves
 * without a partner are left out, with nothing put in their place.
 */
#include "framework/input/utf16.h"

#include <cstdint>

namespace framework {

namespace {

bool IsHalf(char32_t unit) { return unit >= 0xD800 && unit < 0xE000; }

}  // namespace

std::u16string ToUtf16(std::string_view text) {
  std::u16string result;
  result.reserve(text.size());
  for (size_t i = 0; i < text.size();) {
    const auto first = static_cast<uint8_t>(text[i++]);
    const int more = first < 0x80       ? 0
                     : first >> 5 == 6  ? 1
                     : first >> 4 == 14 ? 2
                     : first >> 3 == 30 ? 3
                                        : -1;
    if (more < 0) continue;
    // The mask keeps the payload of the first byte: 0xE2 announces two more, 0x3F >> 2 is 0x0F and
    // leaves 2. With 0x82 and 0xAC that makes 0x20AC.
    char32_t code = more == 0 ? first : first & (0x3F >> more);
    int read = 0;
    while (read < more && i < text.size() && (text[i] & 0xC0) == 0x80) {
      code = code << 6 | (static_cast<uint8_t>(text[i++]) & 0x3F);
      ++read;
    }
    // The byte that broke off a sequence has not been consumed, so the next round reads it as a
    // beginning.
    if (read < more || IsHalf(code) || code > 0x10FFFF) continue;
    if (code < 0x10000) {
      result += static_cast<char16_t>(code);
    } else {
      // 0x1F600 less 0x10000 is 0xF600, which gives 0xD83D and 0xDE00.
      result += static_cast<char16_t>(0xD800 + ((code - 0x10000) >> 10));
      result += static_cast<char16_t>(0xDC00 + ((code - 0x10000) & 0x3FF));
    }
  }
  return result;
}

std::string ToUtf8(std::u16string_view text) {
  std::string result;
  result.reserve(text.size());
  const auto add = [&](uint32_t byte) { result += static_cast<char>(byte); };
  for (size_t i = 0; i < text.size(); ++i) {
    uint32_t code = text[i];
    if (IsHalf(code)) {
      // Drops a low half that comes first and a high half without a low one behind it. The unit
      // after it is still read for itself.
      if (code >= 0xDC00 || i + 1 == text.size() || text[i + 1] < 0xDC00 || text[i + 1] > 0xDFFF) {
        continue;
      }
      code = 0x10000 + ((code - 0xD800) << 10) + (text[++i] - 0xDC00);
    }
    if (code < 0x80) {
      add(code);
    } else if (code < 0x800) {
      add(0xC0 | code >> 6);
      add(0x80 | (code & 0x3F));
    } else if (code < 0x10000) {
      add(0xE0 | code >> 12);
      add(0x80 | (code >> 6 & 0x3F));
      add(0x80 | (code & 0x3F));
    } else {
      add(0xF0 | code >> 18);
      add(0x80 | (code >> 12 & 0x3F));
      add(0x80 | (code >> 6 & 0x3F));
      add(0x80 | (code & 0x3F));
    }
  }
  return result;
}

}  // namespace framework
