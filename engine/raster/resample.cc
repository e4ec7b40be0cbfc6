#include "engine/raster/resample.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

namespace engine {
namespace {

// The four channels of a pixel with room between them, so that all are reckoned with at once.
uint64_t Part(uint32_t pixel) { return (pixel | uint64_t{pixel} << 24) & 0x00FF00FF00FF00FF; }
uint32_t Join(uint64_t channels) { return static_cast<uint32_t>(channels | channels >> 24); }
// `part` of 256 belongs to `b`.
uint64_t Mix(uint64_t a, uint64_t b, uint32_t part) {
  return (a * (256 - part) + b * part + 0x0080008000800080) >> 8 & 0x00FF00FF00FF00FF;
}

class Resampler {
 public:
  Resampler(const PixelView& source, const Resampling& how)
      : source_(source),
        how_(how),
        // Between the centres of four pixels lies a mixture of them.
        map_(PlaneMatrix::Translate(-source.bounds.left - (how.smooth ? 0.5 : 0),
                                    -source.bounds.top - (how.smooth ? 0.5 : 0)) *
             how.to_source * PlaneMatrix::Translate(0.5, 0.5)) {}

  // The pixels of row `y` from `left` on, of which there are no more than kMost.
  void Fill(int y, int left, std::span<uint32_t> pixels) const {
    // On its way the place doesn't turn back, so what holds for both ends holds between them.
    const int right = left + static_cast<int>(pixels.size()) - 1;
    if (IsSeen(left, y) && IsSeen(right, y)) return FillSeen(y, left, pixels);
    if (pixels.size() == 1) {
      pixels[0] = 0;
      return;
    }
    const size_t half = pixels.size() / 2;
    Fill(y, left, pixels.first(half));
    Fill(y, left + static_cast<int>(half), pixels.subspan(half));
  }
  static constexpr int kMost = 64;

 private:
  // Places are whole numbers of 256ths of a pixel. As none lies further off than this, they are
  // positive once it is added, and round down.
  static constexpr int kFarthest = 1 << 21;

  bool IsSeen(int x, int y) const {
    const double w = map_.g * x + map_.h * y + map_.i;
    return w > 0 && std::abs(map_.a * x + map_.c * y + map_.e) < kFarthest * w &&
           std::abs(map_.b * x + map_.d * y + map_.f) < kFarthest * w;
  }

  void FillSeen(int y, int left, std::span<uint32_t> pixels) const {
    // Plain loops, for registers that hold several numbers.
    double across[kMost], down[kMost];
    const PlaneMatrix map = map_;
    const auto count = static_cast<int>(pixels.size());
    for (int i = 0; i < count; ++i) {
      const double x = left + i, w = map.g * x + map.h * y + map.i;
      across[i] = (map.a * x + map.c * y + map.e) / w;
      down[i] = (map.b * x + map.d * y + map.f) / w;
    }
    int32_t columns[kMost], rows[kMost];
    for (int i = 0; i < count; ++i)
      columns[i] = static_cast<int32_t>((across[i] + kFarthest) * 256);
    for (int i = 0; i < count; ++i) rows[i] = static_cast<int32_t>((down[i] + kFarthest) * 256);
    for (int i = 0; i < count; ++i) pixels[i] = Join(At(columns[i], rows[i]));
  }

  uint64_t At(int32_t x, int32_t y) const {
    const int column = (x >> 8) - kFarthest, row = (y >> 8) - kFarthest;
    if (!how_.smooth) return Pixel(column, row);
    const uint32_t right_part = x & 255, lower_part = y & 255;
    const IRect& edges = source_.bounds;
    if (column >= 0 && row >= 0 && column < edges.Width() - 1 && row < edges.Height() - 1) {
      const uint32_t* upper = source_.pixels + row * source_.stride + column;
      const uint32_t* lower = upper + source_.stride;
      // Pictures have large areas of one colour.
      if (upper[0] == upper[1] && upper[0] == lower[0] && upper[0] == lower[1])
        return Part(upper[0]);
      return Mix(Mix(Part(upper[0]), Part(upper[1]), right_part),
                 Mix(Part(lower[0]), Part(lower[1]), right_part), lower_part);
    }
    return Mix(Mix(Pixel(column, row), Pixel(column + 1, row), right_part),
               Mix(Pixel(column, row + 1), Pixel(column + 1, row + 1), right_part), lower_part);
  }

  uint64_t Pixel(int x, int y) const {
    const int column = TileIndex(x, source_.bounds.Width(), how_.horizontal);
    const int row = TileIndex(y, source_.bounds.Height(), how_.vertical);
    return column < 0 || row < 0 ? 0 : Part(source_.pixels[row * source_.stride + column]);
  }

  const PixelView source_;
  const Resampling how_;
  const PlaneMatrix map_;
};

// Whether each pixel is the same mixture of four, and nothing lies beyond the edges.
bool OnlyMoves(const Resampling& how) {
  constexpr int kFarthest = 1 << 20;
  const PlaneMatrix& map = how.to_source;
  return how.smooth && how.horizontal == DlTileMode::kDecal && how.vertical == DlTileMode::kDecal &&
         map.IsAffine() && map.a == 1 && map.b == 0 && map.c == 0 && map.d == 1 &&
         std::abs(map.e) < kFarthest && std::abs(map.f) < kFarthest;
}

// As many pixels of a row as there is room for, from `left` on. Beyond the edges lies nothing.
void ReadRow(const PixelView& source, int y, int left, std::span<uint32_t> pixels) {
  std::ranges::fill(pixels, 0);
  const IRect& edges = source.bounds;
  const int start = std::max(left, edges.left);
  const int end = std::min(left + static_cast<int>(pixels.size()), edges.right);
  if (y < edges.top || y >= edges.bottom || start >= end) return;
  std::copy_n(source.Row(y) + (start - edges.left), end - start, pixels.begin() + (start - left));
}

// `part` of 256 belongs to `b`. A plain loop over bytes, for registers that hold many.
void MixRows(const uint32_t* a, const uint32_t* b, uint16_t part, std::span<uint32_t> mixed) {
  const auto* from_a = reinterpret_cast<const uint8_t*>(a);
  const auto* from_b = reinterpret_cast<const uint8_t*>(b);
  auto* to = reinterpret_cast<uint8_t*>(mixed.data());
  const auto rest = static_cast<uint16_t>(256 - part);
  for (size_t i = 0; i < mixed.size_bytes(); ++i) {
    to[i] =
        static_cast<uint8_t>(static_cast<uint16_t>(from_a[i] * rest + from_b[i] * part + 128) >> 8);
  }
}

// The place of the target's origin in the source is x, y.
void Move(const PixelView& source, double x, double y, const PixelView& target) {
  const int column = static_cast<int>(std::floor(x)), row = static_cast<int>(std::floor(y));
  const auto right_part = static_cast<uint16_t>((x - column) * 256);
  const auto lower_part = static_cast<uint16_t>((y - row) * 256);
  const IRect& bounds = target.bounds;
  const auto width = static_cast<size_t>(bounds.Width());
  std::vector<uint32_t> upper(width + 1), lower(width + 1), mixed(width + 1);
  ReadRow(source, bounds.top + row, bounds.left + column, lower);
  for (int at = bounds.top; at < bounds.bottom; ++at) {
    std::swap(upper, lower);
    ReadRow(source, at + row + 1, bounds.left + column, lower);
    MixRows(upper.data(), lower.data(), lower_part, mixed);
    MixRows(mixed.data(), mixed.data() + 1, right_part, {target.Row(at), width});
  }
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
  if (OnlyMoves(how)) return Move(source, how.to_source.e, how.to_source.f, target);
  const Resampler resampler(source, how);
  const IRect& bounds = target.bounds;
  for (int y = bounds.top; y < bounds.bottom; ++y) {
    for (int left = bounds.left; left < bounds.right; left += Resampler::kMost) {
      const int count = std::min(Resampler::kMost, bounds.right - left);
      resampler.Fill(y, left, {target.Row(y) + (left - bounds.left), static_cast<size_t>(count)});
    }
  }
}

}  // namespace engine
