#include "engine/vm/lib/string.h"

#include <unicode/utf16.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <cstring>

namespace vm {
namespace {

// Negative for malformed bytes. Half a surrogate pair isn't malformed: scripts cut texts anywhere,
// and the renderer writes what is left of a pair like any other character.
UChar32 NextCodePoint(const uint8_t* bytes, int64_t& i, int64_t length) {
  if (length - i >= 3 && bytes[i] == 0xED && (bytes[i + 1] & 0xE0) == 0xA0 &&
      U8_IS_TRAIL(bytes[i + 2])) {
    const UChar32 half = 0xD000 | (bytes[i + 1] & 0x3F) << 6 | (bytes[i + 2] & 0x3F);
    i += 3;
    return half;
  }
  UChar32 code_point;
  U8_NEXT(bytes, i, length, code_point);
  return code_point;
}

// Calls `visit` with each code point, U+FFFD for malformed bytes.
template <typename Visit>
void ForEachCodePoint(std::string_view text, Visit visit) {
  const auto* bytes = reinterpret_cast<const uint8_t*>(text.data());
  const int64_t length = text.size();
  for (int64_t i = 0; i < length;) {
    const UChar32 code_point = NextCodePoint(bytes, i, length);
    visit(code_point < 0 ? 0xFFFD : code_point);
  }
}

bool IsAscii(std::string_view text) {
  return std::ranges::all_of(text, [](char c) { return static_cast<uint8_t>(c) < 0x80; });
}

String& NewOneByteString(Heap& heap, int64_t length) {
  String& string = heap.New<String>(kOneByteStringClass, length);
  string.length = length;
  return string;
}

}  // namespace

bool IsWellFormedUtf8(std::string_view text) {
  const auto* bytes = reinterpret_cast<const uint8_t*>(text.data());
  const int64_t length = text.size();
  for (int64_t i = 0; i < length;) {
    if (NextCodePoint(bytes, i, length) < 0) return false;
  }
  return true;
}

String& NewString(Heap& heap, std::string_view utf8) {
  if (IsAscii(utf8)) {
    String& string = NewOneByteString(heap, utf8.size());
    std::memcpy(string.bytes(), utf8.data(), utf8.size());
    return string;
  }

  int64_t length = 0;
  UChar32 largest = 0;
  ForEachCodePoint(utf8, [&](UChar32 code_point) {
    length += U16_LENGTH(code_point);
    largest = std::max(largest, code_point);
  });
  if (largest < 0x100) {
    String& string = NewOneByteString(heap, length);
    uint8_t* out = string.bytes();
    ForEachCodePoint(utf8, [&](UChar32 code_point) { *out++ = static_cast<uint8_t>(code_point); });
    return string;
  }
  String& string = heap.New<String>(kTwoByteStringClass, length * sizeof(char16_t));
  string.length = length;
  char16_t* units = string.units();
  int64_t i = 0;
  ForEachCodePoint(utf8, [&](UChar32 code_point) { U16_APPEND_UNSAFE(units, i, code_point); });
  return string;
}

String& NewString(Heap& heap, std::u16string_view units) {
  if (std::ranges::all_of(units, [](char16_t unit) { return unit < 0x100; })) {
    String& string = NewOneByteString(heap, units.size());
    std::ranges::copy(units, string.bytes());
    return string;
  }
  String& string = heap.New<String>(kTwoByteStringClass, units.size() * sizeof(char16_t));
  string.length = units.size();
  std::ranges::copy(units, string.units());
  return string;
}

std::u16string UnitsOf(String& string) {
  if (string.is_one_byte()) return {string.bytes(), string.bytes() + string.length};
  return {string.units(), string.units() + string.length};
}

std::string_view MemoryOf(String& string) {
  const int64_t size = string.is_one_byte() ? string.length : 2 * string.length;
  return {reinterpret_cast<const char*>(string.bytes()), static_cast<size_t>(size)};
}

bool AreEqual(String& a, String& b) {
  return a.class_id == b.class_id && MemoryOf(a) == MemoryOf(b);
}

std::string ToUtf8(String& string) {
  std::string text;
  const auto append = [&](UChar32 code_point) {
    char bytes[U8_MAX_LENGTH];
    int length = 0;
    U8_APPEND_UNSAFE(bytes, length, code_point);
    text.append(bytes, length);
  };
  if (string.is_one_byte()) {
    const std::string_view bytes(reinterpret_cast<char*>(string.bytes()), string.length);
    if (IsAscii(bytes)) return std::string(bytes);
    text.reserve(bytes.size() + bytes.size() / 4);
    for (char byte : bytes) append(static_cast<uint8_t>(byte));
    return text;
  }
  text.reserve(string.length * 3);
  const char16_t* units = string.units();
  for (int64_t i = 0; i < string.length;) {
    UChar32 code_point;
    U16_NEXT_OR_FFFD(units, i, string.length, code_point);
    append(code_point);
  }
  return text;
}

}  // namespace vm
