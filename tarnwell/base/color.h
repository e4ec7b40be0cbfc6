#pragma once

#include <cstdint>

namespace tarnwell {

// A colour as one word: alpha in the top byte, then red, green and blue, not premultiplied.
class Color {
 public:
  constexpr Color() = default;  // Transparent.
  explicit constexpr Color(uint32_t argb) : argb_(argb) {}
  static constexpr Color FromARGB(uint8_t alpha, uint8_t red, uint8_t green, uint8_t blue) {
    return Color(uint32_t{alpha} << 24 | uint32_t{red} << 16 | uint32_t{green} << 8 | blue);
  }

  constexpr uint32_t argb() const { return argb_; }
  constexpr uint8_t alpha() const { return static_cast<uint8_t>(argb_ >> 24); }
  constexpr uint8_t red() const { return static_cast<uint8_t>(argb_ >> 16); }
  constexpr uint8_t green() const { return static_cast<uint8_t>(argb_ >> 8); }
  constexpr uint8_t blue() const { return static_cast<uint8_t>(argb_); }

  constexpr bool operator==(const Color&) const = default;

 private:
  uint32_t argb_ = 0;
};

inline constexpr Color kTransparent{0x00000000};
inline constexpr Color kBlack{0xFF000000};

}  // namespace tarnwell
