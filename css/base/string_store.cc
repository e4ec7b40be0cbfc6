#include "css/base/string_store.h"

#include <cstring>

namespace bo {

namespace {

// The length of the UTF-8 sequence at the start of the text, or 0 if it is invalid. Then `skip` is
// how much of it a replacement character stands for: its longest beginning that could have gone on.
size_t sequence_length(std::string_view text, size_t& skip) {
  const auto byte = [&](size_t i) -> uint8_t { return i < text.size() ? text[i] : 0; };
  skip = 1;
  const uint8_t first = byte(0);
  if (first < 0x80) return 1;
  if (first < 0xC2 || first > 0xF4) return 0;
  const size_t length = first < 0xE0 ? 2 : first < 0xF0 ? 3 : 4;
  // The second byte also rules out overlong forms, surrogates and what lies above U+10FFFF.
  const uint8_t lowest = first == 0xE0 ? 0xA0 : first == 0xF0 ? 0x90 : 0x80;
  const uint8_t highest = first == 0xED ? 0x9F : first == 0xF4 ? 0x8F : 0xBF;
  if (byte(1) < lowest || byte(1) > highest) return 0;
  for (skip = 2; skip < length; ++skip) {
    if ((byte(skip) & 0xC0) != 0x80) return 0;
  }
  return length;
}

// How many ASCII characters the text begins with, at least: they are counted in eights.
size_t skip_ascii(std::string_view text) {
  size_t length = 0;
  for (uint64_t eight; length + 8 <= text.size(); length += 8) {
    std::memcpy(&eight, text.data() + length, 8);
    if (eight & 0x8080'8080'8080'8080) break;
  }
  return length;
}

}  // namespace

std::string_view valid_utf8(std::string_view text, std::string& scratch) {
  size_t position = 0;
  size_t copied = 0;
  bool valid = true;
  while ((position += skip_ascii(text.substr(position))) < text.size()) {
    size_t skip;
    if (const size_t length = sequence_length(text.substr(position, 4), skip)) {
      position += length;
      continue;
    }
    if (valid) scratch.clear();
    valid = false;
    scratch.append(text, copied, position - copied).append("\uFFFD");
    position += skip;
    copied = position;
  }
  if (valid) return text;
  return scratch.append(text, copied);
}

}  // namespace bo
