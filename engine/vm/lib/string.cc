/*
 * Converts between UTF-8 and the strings of the heap, which take one byte for each code unit when
 * all are below 256, and two otherwise. Both ways of making a string end in the narrow form
 * whenever it fits, and AreEqual relies on that: equal texts have the same class and the same
 * bytes. The decoding loops leave it to TakeCharacter to move the index on, which it has to do for
 * malformed bytes too, or they wouldn't end.
 */
#include "engine/vm/lib/string.h"

#include <algorithm>
#include <cstring>

#include "tarnwell/base/utf8.h"

namespace vm {

using namespace tarnwell::base;

namespace {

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
  for (size_t i = 0; i < text.size();) {
    if (!TakeCharacter(text, i)) return false;
  }
  return true;
}

String& NewString(Heap& heap, std::string_view utf8) {
  if (IsAscii(utf8)) {
    String& string = NewOneByteString(heap, utf8.size());
    std::memcpy(string.bytes(), utf8.data(), utf8.size());
    return string;
  }
  // Not being ASCII doesn't make a string wide: "é" is two bytes of UTF-8 but the single unit
  // 0xE9, so the units decide.
  return NewString(heap, UnitsOf(utf8));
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

std::u16string UnitsOf(std::string_view utf8) {
  std::u16string units;
  // This is enough, as no character takes more units of UTF-16 than bytes of UTF-8.
  units.reserve(utf8.size());
  for (size_t i = 0; i < utf8.size();) {
    AppendCharacter(TakeCharacter(utf8, i).value_or(kReplacement), units);
  }
  return units;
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
  // Bytes alone don't tell: in little-endian memory those of "ab" are also those of the single
  // unit 0x6261.
  return a.class_id == b.class_id && MemoryOf(a) == MemoryOf(b);
}

std::string ToUtf8(String& string) {
  if (!string.is_one_byte()) return ToUtf8(std::u16string_view(string.units(), string.length));
  const std::string_view bytes(reinterpret_cast<char*>(string.bytes()), string.length);
  if (IsAscii(bytes)) return std::string(bytes);
  std::string text;
  // An estimate, not a bound: each byte from 0x80 on becomes two.
  text.reserve(bytes.size() + bytes.size() / 4);
  // Without the cast a byte like 0xE9 would be negative where char is signed, and so a wrong
  // character.
  for (char byte : bytes) AppendCharacter(static_cast<uint8_t>(byte), text);
  return text;
}

std::string ToUtf8(std::u16string_view units) {
  std::string text;
  // The most it can take: three bytes for a single unit, four for a pair.
  text.reserve(units.size() * 3);
  for (size_t i = 0; i < units.size();) {
    const char32_t character = TakeCharacter(units, i);
    AppendCharacter(IsHalfOfPair(character) ? kReplacement : character, text);
  }
  return text;
}

}  // namespace vm
