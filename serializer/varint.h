#pragma once

// Integers of variable length: below 251 one byte, otherwise a marker and 2, 4 or 8 bytes, the
// lowest first.

#include <cstddef>
#include <cstdint>
#include <cstring>

namespace bo {

inline constexpr uint8_t kMarker16 = 251;
inline constexpr uint8_t kMarker32 = 252;
inline constexpr uint8_t kMarker64 = 253;
inline constexpr uint8_t kMarker128 = 254;

constexpr size_t varint_size(uint64_t value) {
  return value < kMarker16 ? 1 : value <= UINT16_MAX ? 3 : value <= UINT32_MAX ? 5 : 9;
}

// Small numbers of either sign become small unsigned ones: 0, -1, 1, -2 are 0, 1, 2, 3.
constexpr uint64_t zigzag(int64_t value) { return uint64_t(value) << 1 ^ uint64_t(value >> 63); }
constexpr int64_t unzigzag(uint64_t value) { return int64_t(value >> 1 ^ (0 - (value & 1))); }

// Writes `width` bytes of the value, the lowest first.
inline uint8_t* put_little_endian(uint8_t* out, uint64_t value, size_t width) {
  for (size_t i = 0; i < width; ++i) *out++ = uint8_t(value >> 8 * i);
  return out;
}

// Returns the end of what was written: at most 9 bytes.
inline uint8_t* put_varint(uint8_t* out, uint64_t value) {
  const size_t size = varint_size(value);
  if (size == 1) {
    *out = uint8_t(value);
    return out + 1;
  }
  *out = size == 3 ? kMarker16 : size == 5 ? kMarker32 : kMarker64;
  return put_little_endian(out + 1, value, size - 1);
}

}  // namespace bo
