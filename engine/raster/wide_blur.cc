#include "engine/raster/wide_blur.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "engine/display_list/bounds.h"

namespace engine {
namespace {

int RoundDown(int pixel, int length) { return (pixel >= 0 ? pixel : pixel - length + 1) / length; }

// The cells that a picture touches in one direction, and one more on either side.
struct Cells {
  int length;  // pixels in each
  int first, count;
  // Of the cells around one, from left to right. They make means of sums, too.
  std::vector<float> weights;

  Cells(int start, int end, float sigma)
      : length(CellLength(sigma)),
        first(RoundDown(start, length) - 1),
        count(RoundDown(end - 1, length) + 2 - first) {
    // To gather pixels and to part them again is a blur by itself. The rest is left to the weights.
    const auto size = static_cast<float>(length);
    const float rest = std::sqrt(sigma * sigma - (size * size - 1) / 4) / size;
    const int reach = static_cast<int>(BlurReach(sigma) / size - 1.5f);
    float total = 0;
    for (int n = -reach; n <= reach; ++n) {
      weights.push_back(std::exp(-n * n / (2 * rest * rest)));
      total += weights.back();
    }
    for (float& weight : weights) weight /= total * size;
  }

  int Reach() const { return static_cast<int>(weights.size() / 2); }
  // Behind its last pixel.
  int EndOf(int cell) const { return (first + cell + 1) * length; }

  // The centre of a pixel lies between the centres of two cells.
  struct Place {
    int cell;
    float part;  // of the next one
  };
  Place PlaceOf(int pixel) const {
    const float place = (pixel - first * length + 0.5f) / length - 0.5f;
    const int cell = static_cast<int>(place);
    return {cell, place - cell};
  }
};

// Each value becomes the weighted sum of those that lie whole distances before and behind it.
void Smooth(std::vector<float>& values, const Cells& cells, size_t distance) {
  constexpr size_t kAtOnce = 16;  // sums that stay in registers
  const size_t margin = cells.Reach() * distance;
  std::vector<float> old(values.size() + 2 * margin + kAtOnce);
  std::ranges::copy(values, old.begin() + static_cast<ptrdiff_t>(margin));
  for (size_t start = 0; start < values.size(); start += kAtOnce) {
    float sums[kAtOnce] = {};
    const float* from = &old[start];
    for (const float weight : cells.weights) {
      for (size_t n = 0; n < kAtOnce; ++n) sums[n] += from[n] * weight;
      from += distance;
    }
    std::copy_n(sums, std::min(kAtOnce, values.size() - start), &values[start]);
  }
}

// A picture in cells: the values of each channel, row by row.
struct Grid {
  const int channels;
  const Cells across, down;
  const int row_length;  // with empty cells behind it, which keep the rows apart
  std::vector<float> values;

  Grid(const Channels& picture, float sigma_x, float sigma_y)
      : channels(picture.count),
        across(picture.bounds.left, picture.bounds.right, sigma_x),
        down(picture.bounds.top, picture.bounds.bottom, sigma_y),
        row_length((across.count + across.Reach()) * channels),
        values(static_cast<size_t>(row_length) * down.count) {}

  float* Row(int row) { return &values[static_cast<size_t>(row) * row_length]; }
};

uint8_t* RowOf(const Channels& picture, int y) {
  return picture.bytes + (y - picture.bounds.top) * picture.stride;
}

void Gather(const Channels& picture, Grid& grid) {
  const IRect& bounds = picture.bounds;
  const int channels = grid.channels, width = bounds.Width() * channels;
  std::vector<uint16_t> sums(width);  // of the pixels above each other in a cell, which are few
  for (int row = 1, y = bounds.top; y < bounds.bottom; ++row) {
    std::ranges::fill(sums, 0);
    for (const int end = std::min(grid.down.EndOf(row), bounds.bottom); y < end; ++y) {
      const uint8_t* bytes = RowOf(picture, y);
      for (int n = 0; n < width; ++n) sums[n] += bytes[n];
    }
    float* cell = grid.Row(row);
    const uint16_t* sum = sums.data();
    for (int column = 1, x = bounds.left; x < bounds.right; ++column) {
      cell += channels;
      for (const int end = std::min(grid.across.EndOf(column), bounds.right); x < end; ++x) {
        for (int channel = 0; channel < channels; ++channel) cell[channel] += *sum++;
      }
    }
  }
}

// Cells near an edge have gathered from fewer pixels than others. Divided by their share of them
// they look as if the picture went on.
void FillUp(Grid& grid, const IRect& bounds) {
  const auto shares = [](const Cells& cells, int start, int end) {
    std::vector<float> pixels;
    for (int cell = 0; cell < cells.count; ++cell) {
      const int first = std::max(cells.EndOf(cell - 1), start);
      pixels.push_back(static_cast<float>(std::max(std::min(cells.EndOf(cell), end) - first, 0)));
    }
    Smooth(pixels, cells, 1);
    return pixels;
  };
  const std::vector<float> across = shares(grid.across, bounds.left, bounds.right);
  const std::vector<float> down = shares(grid.down, bounds.top, bounds.bottom);
  for (int row = 0; row < grid.down.count; ++row) {
    float* value = grid.Row(row);
    for (const float share : across) {
      for (int channel = 0; channel < grid.channels; ++channel) *value++ /= share * down[row];
    }
  }
}

// Each pixel lies between four cells: first all rows of cells become as wide as the picture.
void Spread(Grid& grid, const Channels& picture) {
  const IRect& bounds = picture.bounds;
  const int channels = grid.channels, width = bounds.Width() * channels;
  std::vector<Cells::Place> places;
  for (int x = bounds.left; x < bounds.right; ++x) places.push_back(grid.across.PlaceOf(x));
  const auto widen = [&](int row, std::vector<uint8_t>& bytes) {
    uint8_t* byte = bytes.data();
    for (const auto& [column, part] : places) {
      const float *cell = grid.Row(row) + column * channels, *next = cell + channels;
      for (int channel = 0; channel < channels; ++channel) {
        const float value = cell[channel] + (next[channel] - cell[channel]) * part;
        *byte++ = static_cast<uint8_t>(value + 0.5f);
      }
    }
  };
  std::vector<uint8_t> upper(width), lower(width);
  int lower_row = grid.down.PlaceOf(bounds.top).cell;
  widen(lower_row, lower);
  for (int y = bounds.top; y < bounds.bottom; ++y) {
    const auto [row, part] = grid.down.PlaceOf(y);
    if (row == lower_row) {
      std::swap(upper, lower);
      widen(++lower_row, lower);
    }
    const auto lower_part = static_cast<uint16_t>(part * 256);
    const auto upper_part = static_cast<uint16_t>(256 - lower_part);
    uint8_t* bytes = RowOf(picture, y);
    for (int n = 0; n < width; ++n) {
      const auto sum = static_cast<uint16_t>(upper[n] * upper_part + lower[n] * lower_part + 128);
      bytes[n] = static_cast<uint8_t>(sum >> 8);
    }
  }
}

}  // namespace

int CellLength(float sigma) {
  constexpr float kCellsInSigma = 3;
  return sigma < kWideSigma ? 1 : std::max(2, static_cast<int>(sigma / kCellsInSigma));
}

void WideBlur(const Channels& picture, float sigma_x, float sigma_y, bool goes_on) {
  if (picture.bounds.IsEmpty()) return;
  Grid grid(picture, sigma_x, sigma_y);
  Gather(picture, grid);
  Smooth(grid.values, grid.across, grid.channels);
  Smooth(grid.values, grid.down, grid.row_length);
  if (goes_on) FillUp(grid, picture.bounds);
  Spread(grid, picture);
}

}  // namespace engine
