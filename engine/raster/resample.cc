#include "engine/raster/resample.h"

#include <cmath>

namespace engine {
namespace {

// Two channels of 8 bits at a time; `part` of 256 belongs to `b`.
uint32_t Mix(uint32_t a, uint32_t b, uint32_t part) {
  constexpr uint32_t kMask = 0x00FF00FF;
  const uint32_t even = ((a & kMask) * (256 - part) + (b & kMask) * part + 0x00800080) >> 8 & kMask;
  const uint32_t odd =
      ((a >> 8 & kMask) * (256 - part) + (b >> 8 & kMask) * part + 0x00800080) & ~kMask;
  return even | odd;
}

}  // namespace

int TileIndex(int index, int count, DlTileMode mode) {
  if (index >= 0 && index < count) return index;
  switch (mode) {
    case DlTileMode::kClamp:
      return index < 0 ? 0 : count - 1;
    case DlTileMode::kRepeat:
      return (index % count + count) % count;
    case DlTileMode::kMirror: {
      const int64_t period = int64_t{2} * count;
      const int64_t place = (index % period + period) % period;
      return static_cast<int>(place < count ? place : period - 1 - place);
    }
    case DlTileMode::kDecal:
      break;
  }
  return -1;
}

void Resample(const PixelView& source, const Resampling& how, const PixelView& target) {
  const PlaneMatrix& map = how.to_source;
  const IRect& edges = source.bounds;
  const auto pixel = [&](int x, int y) -> uint32_t {
    const int column = TileIndex(x, edges.Width(), how.horizontal);
    const int row = TileIndex(y, edges.Height(), how.vertical);
    return column < 0 || row < 0 ? 0 : source.pixels[row * source.stride + column];
  };
  // Between the centres of four pixels lies a mixture of them.
  const double shift = how.smooth ? 0.5 : 0;
  for (int y = target.bounds.top; y < target.bounds.bottom; ++y) {
    uint32_t* row = target.Row(y);
    for (int x = target.bounds.left; x < target.bounds.right; ++x, ++row) {
      const double at_x = x + 0.5, at_y = y + 0.5;
      const double w = map.g * at_x + map.h * at_y + map.i;
      const double from_x = (map.a * at_x + map.c * at_y + map.e) / w - edges.left - shift;
      const double from_y = (map.b * at_x + map.d * at_y + map.f) / w - edges.top - shift;
      constexpr double kFarthest = 1 << 30;
      if (!(w > 0 && std::abs(from_x) < kFarthest && std::abs(from_y) < kFarthest)) {
        *row = 0;
        continue;
      }
      const double left = std::floor(from_x), top = std::floor(from_y);
      const int column = static_cast<int>(left), line = static_cast<int>(top);
      if (!how.smooth) {
        *row = pixel(column, line);
        continue;
      }
      const auto right_part = static_cast<uint32_t>((from_x - left) * 256);
      const auto lower_part = static_cast<uint32_t>((from_y - top) * 256);
      *row = Mix(Mix(pixel(column, line), pixel(column + 1, line), right_part),
                 Mix(pixel(column, line + 1), pixel(column + 1, line + 1), right_part), lower_part);
    }
  }
}

}  // namespace engine
