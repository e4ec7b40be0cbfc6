/*
 * Blurs, dilates, erodes, fades and recolours pixels in place. Blur, Dilate and Erode go through
 * FilterBothWays, which filters down the columns, then turns the picture on its side, filters
 * again and turns it back; wide blurs leave for WideBlur before that. Colour tables and the two
 * sRGB curves run through ChangeColors, which takes the alpha out of the colours and puts it back,
 * while a colour blend goes to BlendOnto. Colour pixels are multiplied by alpha on the way in and
 * on the way out.
 */
#include "engine/raster/filters.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <numbers>
#include <vector>

#include "engine/display_list/pixel.h"
#include "engine/raster/blend.h"
#include "engine/raster/resample.h"
#include "engine/raster/wide_blur.h"

namespace engine {
namespace {

// Filters along a column work on bytes side by side without knowing what they mean; those along a
// row turn the picture on its side first.
struct Rows {
  uint8_t* bytes;
  size_t stride;
  int width;  // bytes
  int count;

  uint8_t* operator[](int row) const { return bytes + row * stride; }
};

// Each row becomes the mean of the rows from `before` above it to `after` below it.
void BoxBlur(const Rows& from, const Rows& to, int before, int after, DlTileMode edge) {
  // Sums of a strip stay in the nearest cache.
  constexpr int kStrip = 512;
  const float share = 1.0f / (before + after + 1);
  uint32_t sums[kStrip];
  for (int left = 0; left < from.width; left += kStrip) {
    const int width = std::min(kStrip, from.width - left);
    std::fill_n(sums, width, 0);
    const auto add = [&](int row, uint32_t sign) {
      const int source = TileIndex(row, from.count, edge);
      // A negative index stands for an empty row: it adds nothing, yet `share` still counts it, so
      // the result fades towards the edge.
      if (source < 0) return;
      const uint8_t* bytes = from[source] + left;
      for (int x = 0; x < width; ++x) sums[x] += bytes[x] * sign;
    };
    // The window starts one row short: the loop adds the lowest row before it writes and takes the
    // highest away after. `from` has to stay unchanged meanwhile, or what is taken away wouldn't
    // be what was added.
    for (int row = -before; row < after; ++row) add(row, 1);
    for (int row = 0; row < from.count; ++row) {
      add(row + after, 1);
      uint8_t* bytes = to[row] + left;
      for (int x = 0; x < width; ++x) {
        bytes[x] = static_cast<uint8_t>(static_cast<int>(sums[x]) * share + 0.5f);
      }
      // Adding a byte times -1u wraps around to a subtraction; the sum itself never falls below
      // zero, as only rows added before are taken away.
      add(row - before, -1u);
    }
  }
}

// For small blurs, where three boxes are a poor likeness of the curve.
void CurveBlur(const Rows& from, const Rows& to, float sigma, DlTileMode edge) {
  // Beyond three sigmas the curve is next to nothing. A sigma of 2 reaches 6 rows each way, 13
  // weights in all.
  const int reach = static_cast<int>(std::ceil(3 * sigma));
  std::vector<float> weights;
  float total = 0;
  for (int offset = -reach; offset <= reach; ++offset) {
    weights.push_back(std::exp(-offset * offset / (2 * sigma * sigma)));
    total += weights.back();
  }
  std::vector<float> sums(from.width);
  for (int row = 0; row < from.count; ++row) {
    // The half makes the cut to whole numbers below round to the nearest.
    std::fill(sums.begin(), sums.end(), 0.5f);
    for (int offset = -reach; offset <= reach; ++offset) {
      const int source = TileIndex(row + offset, from.count, edge);
      if (source < 0) continue;
      const uint8_t* bytes = from[source];
      const float weight = weights[offset + reach] / total;
      for (int x = 0; x < from.width; ++x) sums[x] += bytes[x] * weight;
    }
    uint8_t* bytes = to[row];
    for (int x = 0; x < from.width; ++x) bytes[x] = static_cast<uint8_t>(static_cast<int>(sums[x]));
  }
}

// Leaves the result in `rows`; `spare` has the same size.
void BlurColumns(const Rows& rows, const Rows& spare, float sigma, DlTileMode edge) {
  constexpr float kSmall = 3;
  if (sigma < kSmall) {
    CurveBlur(rows, spare, sigma, edge);
    for (int row = 0; row < rows.count; ++row) std::memcpy(rows[row], spare[row], rows.width);
    return;
  }
  // Three boxes in a row come within 3% of the curve. Boxes of even size lean to one side and are
  // paired to lean to both.
  const int size =
      static_cast<int>(sigma * 3 * std::sqrt(2 * std::numbers::pi_v<float>) / 4 + 0.5f);
  // For a sigma of 4 the size is 8: half is 4 and lean 1. The first box takes 4 rows above and 3
  // below, the second 3 above and 4 below, and the third 4 on both sides, 9 rows in all. A sigma
  // of 5 gives three boxes of 9.
  const int half = size / 2, lean = size % 2 == 0 ? 1 : 0;
  BoxBlur(rows, spare, half, half - lean, edge);
  BoxBlur(spare, rows, half - lean, half, edge);
  BoxBlur(rows, spare, half, half, edge);
  for (int row = 0; row < rows.count; ++row) std::memcpy(rows[row], spare[row], rows.width);
}

template <typename Pixel>
void Transpose(const Pixel* from, size_t from_stride, Pixel* to, size_t to_stride, int width,
               int height) {
  // Small blocks keep the rows read and the rows written in the cache together; going straight
  // through, one of the two would jump a whole stride at each pixel.
  constexpr int kBlock = 16;
  for (int top = 0; top < height; top += kBlock) {
    for (int left = 0; left < width; left += kBlock) {
      const int bottom = std::min(top + kBlock, height), right = std::min(left + kBlock, width);
      for (int x = left; x < right; ++x) {
        for (int y = top; y < bottom; ++y) to[x * to_stride + y] = from[y * from_stride + x];
      }
    }
  }
}

// Runs `filter(rows, spare, length)` down the columns, then along the rows of a picture.
template <typename Pixel, typename Filter>
void FilterBothWays(Pixel* pixels, size_t stride, int width, int height, float down, float along,
                    Filter&& filter) {
  if (width <= 0 || height <= 0) return;
  const auto count = static_cast<size_t>(width) * height;
  std::vector<Pixel> spare(count);
  const auto rows = [](Pixel* first, size_t row_stride, int row_width, int row_count) {
    // Widths become bytes here. A channel has the same place in each pixel, so down a column it
    // only meets itself.
    return Rows{reinterpret_cast<uint8_t*>(first), row_stride * sizeof(Pixel),
                row_width * static_cast<int>(sizeof(Pixel)), row_count};
  };
  if (down > 0) {
    filter(rows(pixels, stride, width, height), rows(spare.data(), width, width, height), down);
  }
  if (along > 0) {
    std::vector<Pixel> turned(count);
    Transpose(pixels, stride, turned.data(), height, width, height);
    filter(rows(turned.data(), height, height, width), rows(spare.data(), height, height, width),
           along);
    Transpose(turned.data(), height, pixels, stride, height, width);
  }
}

template <typename Pixel>
void BlurPixels(Pixel* pixels, size_t stride, const IRect& bounds, float sigma_x, float sigma_y,
                DlTileMode edge) {
  // A NaN fails the comparison and counts as no blur, like a sigma too small to see.
  const auto safe = [](float sigma) { return sigma > 0.01f ? std::min(sigma, kLargestSigma) : 0; };
  const float across = safe(sigma_x), down = safe(sigma_y);
  const bool goes_on = edge == DlTileMode::kMirror;
  if ((goes_on || edge == DlTileMode::kDecal) && std::min(across, down) >= kWideSigma) {
    return WideBlur(
        {reinterpret_cast<uint8_t*>(pixels), stride * sizeof(Pixel), sizeof(Pixel), bounds}, across,
        down, goes_on);
  }
  FilterBothWays(pixels, stride, bounds.Width(), bounds.Height(), down, across,
                 [edge](const Rows& rows, const Rows& spare, float sigma) {
                   BlurColumns(rows, spare, sigma, edge);
                 });
}

// Each row becomes the extreme of the rows within the radius, empty ones beyond the edges included.
template <typename Choose>
void ExtremeOfColumns(const Rows& rows, int radius, Choose&& choose) {
  const int window = 2 * radius + 1;
  // The padding starts as zeros, which are the empty rows beyond the edges: Erode eats into a
  // picture there, and Dilate isn't changed by them.
  std::vector<uint8_t> padded(static_cast<size_t>(rows.count + 2 * radius) * rows.width);
  const auto at = [&](int row) { return padded.data() + static_cast<size_t>(row) * rows.width; };
  for (int row = 0; row < rows.count; ++row) std::memcpy(at(row + radius), rows[row], rows.width);
  // After each round a row holds the extreme of twice as many rows from itself downwards.
  int covered = 1;
  for (; covered * 2 <= window; covered *= 2) {
    // Going downwards, `below` still has its value of the round before. Rows too near the end keep
    // a shorter reach, but the loop after the rounds doesn't read those.
    for (int row = 0; row + covered < rows.count + 2 * radius; ++row) {
      uint8_t* here = at(row);
      const uint8_t* below = at(row + covered);
      for (int x = 0; x < rows.width; ++x) here[x] = choose(here[x], below[x]);
    }
  }
  for (int row = 0; row < rows.count; ++row) {
    // Two stretches of `covered` rows make up the window. For a radius of 3 the window is 7 and
    // `covered` ends at 4: one starts at the top row, the other 3 below, and the row they share
    // does no harm to an extreme.
    const uint8_t *upper = at(row), *lower = at(row + window - covered);
    uint8_t* result = rows[row];
    for (int x = 0; x < rows.width; ++x) result[x] = choose(upper[x], lower[x]);
  }
}

template <typename Choose>
void Extreme(const PixelView& view, float radius_x, float radius_y, Choose&& choose) {
  // Whole pixels only: a radius of 0.4 becomes 0, and that direction is skipped.
  const auto whole = [](float radius) {
    return radius > 0 ? std::round(std::min(radius, kLargestRadius)) : 0;
  };
  FilterBothWays(view.pixels, view.stride, view.bounds.Width(), view.bounds.Height(),
                 whole(radius_y), whole(radius_x),
                 [&](const Rows& rows, const Rows&, float radius) {
                   ExtremeOfColumns(rows, static_cast<int>(radius), choose);
                 });
}

// Calls `change` with the four colour values of each pixel, from 0 to 255 and not multiplied by
// alpha, in the order red, green, blue, alpha.
template <typename Change>
void ChangeColors(const PixelView& view, Change&& change) {
  const auto byte = [](float value) {
    return static_cast<uint32_t>(std::clamp(value, 0.0f, 255.0f) + 0.5f);
  };
  for (int y = view.bounds.top; y < view.bounds.bottom; ++y) {
    uint32_t* row = view.Row(y);
    // Pictures have long stretches of one colour.
    uint32_t last = 0, last_result = 0;
    // Without this a transparent first pixel would match the 0 in `last` and never reach `change`,
    // which may give it a colour.
    bool has_last = false;
    for (int x = 0; x < view.bounds.Width(); ++x) {
      if (has_last && row[x] == last) {
        row[x] = last_result;
        continue;
      }
      last = row[x];
      const float alpha = last >> 24;
      // A pixel of 0x80400000 has alpha 128, so its red of 64 becomes 127.5. At alpha 0 there is
      // no colour to get back, and nothing to divide by.
      const float scale = alpha > 0 ? 255 / alpha : 0;
      std::array<float, 4> color = {(last >> 16 & 0xFF) * scale, (last >> 8 & 0xFF) * scale,
                                    (last & 0xFF) * scale, alpha};
      change(color);
      // The new alpha covers the new colours, and both are clamped first, so no colour ends up
      // above its alpha.
      const float cover = std::clamp(color[3], 0.0f, 255.0f) / 255;
      const auto part = [&](float value) { return byte(std::clamp(value, 0.0f, 255.0f) * cover); };
      last_result =
          byte(color[3]) << 24 | part(color[0]) << 16 | part(color[1]) << 8 | part(color[2]);
      row[x] = last_result;
      has_last = true;
    }
  }
}

float LinearToSrgb(float value) {
  value /= 255;
  return 255 * (value <= 0.0031308f ? 12.92f * value : 1.055f * std::pow(value, 1 / 2.4f) - 0.055f);
}

float SrgbToLinear(float value) {
  value /= 255;
  return 255 * (value <= 0.04045f ? value / 12.92f : std::pow((value + 0.055f) / 1.055f, 2.4f));
}

}  // namespace

void Blur(const PixelView& view, float sigma_x, float sigma_y, DlTileMode edge) {
  BlurPixels(view.pixels, view.stride, view.bounds, sigma_x, sigma_y, edge);
}

void Blur(const Mask& mask, float sigma_x, float sigma_y) {
  BlurPixels(mask.values.get(), mask.stride, mask.bounds, sigma_x, sigma_y, DlTileMode::kDecal);
}

// The largest colour can't exceed the largest alpha, nor the smallest the smallest, so pixels stay
// properly multiplied by alpha after both this and Erode.
void Dilate(const PixelView& view, float radius_x, float radius_y) {
  Extreme(view, radius_x, radius_y, [](uint8_t a, uint8_t b) { return std::max(a, b); });
}

void Erode(const PixelView& view, float radius_x, float radius_y) {
  Extreme(view, radius_x, radius_y, [](uint8_t a, uint8_t b) { return std::min(a, b); });
}

void Fade(const PixelView& view, uint32_t alpha) {
  // Two channels at a time; the sums divide by 255 exactly.
  const auto part = [alpha](uint32_t channels) {
    // The largest product, 255 * 255 + 128 = 65153, fits in 16 bits, so the lower channel doesn't
    // spill into the upper. For 200 at alpha 128: 25600 + 128 = 25728, plus its own upper byte 100
    // is 25828, which gives 100.
    const uint32_t product = channels * alpha + 0x00800080;
    return (product + (product >> 8 & 0x00FF00FF)) >> 8 & 0x00FF00FF;
  };
  const int width = view.bounds.Width();  // A local one can't be one of the pixels.
  for (int y = view.bounds.top; y < view.bounds.bottom; ++y) {
    uint32_t* row = view.Row(y);
    for (int x = 0; x < width; ++x) {
      row[x] = part(row[x] & 0x00FF00FF) | part(row[x] >> 8 & 0x00FF00FF) << 8;
    }
  }
}

void ApplyColorFilter(const PixelView& view, const ColorFilter& filter) {
  struct Apply {
    const PixelView& view;

    void operator()(const ColorFilter::Blend& blend) const {
      const auto part = [&](int shift) { return (blend.color >> shift & 0xFF) / 255.0; };
      const CairoPattern color(cairo_pattern_create_rgba(part(16), part(8), part(0), part(24)));
      BlendOnto(view, color.get(), blend.mode);
    }
    void operator()(const ColorFilter::Table& table) const {
      ChangeColors(view, [&rows = table.rows](std::array<float, 4>& color) {
        // Each new value is made of all four old ones, so they can't be overwritten as it goes.
        const std::array<float, 4> old = color;
        for (size_t n = 0; n < 4; ++n) {
          const float* row = &rows[n * 5];
          color[n] = row[0] * old[0] + row[1] * old[1] + row[2] * old[2] + row[3] * old[3] + row[4];
          // Infinite factors can make a NaN, which would pass through the clamps and has no
          // defined value as a whole number.
          if (std::isnan(color[n])) color[n] = 0;
        }
      });
    }
    void operator()(const ColorFilter::LinearToSrgb&) const {
      ChangeColors(view, [](std::array<float, 4>& color) {
        for (int n = 0; n < 3; ++n) color[n] = LinearToSrgb(color[n]);
      });
    }
    void operator()(const ColorFilter::SrgbToLinear&) const {
      ChangeColors(view, [](std::array<float, 4>& color) {
        for (int n = 0; n < 3; ++n) color[n] = SrgbToLinear(color[n]);
      });
    }
  };
  if (!view.bounds.IsEmpty()) std::visit(Apply{view}, filter.kind);
}

uint32_t ApplyColorFilter(uint32_t color, const ColorFilter& filter) {
  // One pixel goes the way of all others; what it loses to its alpha doesn't show.
  uint32_t pixel = Premultiply(color);
  ApplyColorFilter(PixelView{&pixel, 1, {0, 0, 1, 1}}, filter);
  return Unpremultiply(pixel);
}

}  // namespace engine
