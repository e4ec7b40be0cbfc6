#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "engine/raster/raster.h"

namespace engine {

// Pictures as text, for tests of exact pixels: a letter for each pixel of a full colour, '.' for a
// transparent one, '?' for any other.
inline std::string ToText(const Bitmap& bitmap) {
  std::string text;
  for (int y = 0; y < bitmap.height(); ++y) {
    text += '\n';
    for (const uint32_t pixel : bitmap.Row(y)) {
      switch (pixel) {
        case 0x00000000:
          text += '.';
          break;
        case 0xFF000000:
          text += 'K';
          break;
        case 0xFFFFFFFF:
          text += 'W';
          break;
        case 0xFFFF0000:
          text += 'R';
          break;
        case 0xFF00FF00:
          text += 'G';
          break;
        case 0xFF0000FF:
          text += 'B';
          break;
        default:
          text += '?';
      }
    }
  }
  return text;
}

inline constexpr uint32_t kBlack = 0xFF000000, kWhite = 0xFFFFFFFF, kRed = 0xFFFF0000,
                          kGreen = 0xFF00FF00, kBlue = 0xFF0000FF;

using Drawing = std::function<void(DisplayListBuilder&)>;

inline std::shared_ptr<Bitmap> Drawn(int width, int height, const Drawing& drawing) {
  DisplayListBuilder builder;
  drawing(builder);
  return DrawToBitmap(*builder.Build(), width, height);
}

// Equal within a rounding of the painter.
inline void ExpectColor(uint32_t actual, uint32_t expected, int tolerance = 1) {
  for (int shift = 0; shift < 32; shift += 8) {
    const int difference =
        static_cast<int>(actual >> shift & 0xFF) - static_cast<int>(expected >> shift & 0xFF);
    if (std::abs(difference) <= tolerance) continue;
    ADD_FAILURE() << std::hex << "is " << actual << ", not " << expected;
    return;
  }
}

}  // namespace engine
