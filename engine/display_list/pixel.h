#pragma once

#include <cstdint>

// Reckoning with single pixels: 0xAARRGGBB, the channels from 0 to 255.
namespace engine {

// a * b / 255, rounded.
constexpr uint32_t MultiplyChannels(uint32_t a, uint32_t b) {
  const uint32_t product = a * b + 128;
  return (product + (product >> 8)) >> 8;
}

// From straight 0xAARRGGBB to colours multiplied by alpha, and back.
constexpr uint32_t Premultiply(uint32_t pixel) {
  const uint32_t alpha = pixel >> 24;
  if (alpha == 255) return pixel;
  return alpha << 24 | MultiplyChannels(pixel >> 16 & 255, alpha) << 16 |
         MultiplyChannels(pixel >> 8 & 255, alpha) << 8 | MultiplyChannels(pixel & 255, alpha);
}
constexpr uint32_t Unpremultiply(uint32_t pixel) {
  const uint32_t alpha = pixel >> 24;
  if (alpha == 255 || alpha == 0) return pixel;
  const auto divide = [alpha](uint32_t channel) {
    const uint32_t straight = (channel * 255 + alpha / 2) / alpha;
    return straight > 255 ? 255 : straight;
  };
  return alpha << 24 | divide(pixel >> 16 & 255) << 16 | divide(pixel >> 8 & 255) << 8 |
         divide(pixel & 255);
}

// A multiplied colour drawn over another.
constexpr uint32_t DrawOver(uint32_t top, uint32_t bottom) {
  const uint32_t rest = 255 - (top >> 24);
  return top + (MultiplyChannels(bottom >> 24, rest) << 24 |
                MultiplyChannels(bottom >> 16 & 255, rest) << 16 |
                MultiplyChannels(bottom >> 8 & 255, rest) << 8 |
                MultiplyChannels(bottom & 255, rest));
}

constexpr uint32_t SwapRedAndBlue(uint32_t pixel) {
  return (pixel & 0xff00ff00) | (pixel >> 16 & 255) | (pixel & 255) << 16;
}

}  // namespace engine
