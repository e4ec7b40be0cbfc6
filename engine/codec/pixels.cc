#include "engine/codec/pixels.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>
#include <vector>

namespace engine {
namespace {

// Which pixels of a row or column a new one is made of, and how much each counts.
struct Mixture {
  int first;
  std::vector<float> weights;  // their sum is 1
};

// Each pixel of the old row reaches half way into its neighbours, and so does each new one: that is
// linear when the row grows, and a mean over everything below when it shrinks.
std::vector<Mixture> MixRow(int old_size, int new_size) {
  const double step = double(old_size) / new_size;
  const double reach = std::max(step, 1.0);
  std::vector<Mixture> mixtures(new_size);
  for (int i = 0; i < new_size; ++i) {
    const double center = (i + 0.5) * step - 0.5;
    const int first = std::max(0, int(std::floor(center - reach)) + 1);
    const int last = std::min(old_size - 1, int(std::ceil(center + reach)) - 1);
    mixtures[i].first = first;
    double sum = 0;
    for (int k = first; k <= last; ++k) {
      const double weight = 1 - std::abs(k - center) / reach;
      mixtures[i].weights.push_back(float(weight));
      sum += weight;
    }
    for (float& weight : mixtures[i].weights) weight = float(weight / sum);
  }
  return mixtures;
}

using Channels = std::array<float, 4>;

void Add(Channels& sum, uint32_t pixel, float weight) {
  for (int i = 0; i < 4; ++i) sum[i] += weight * float(pixel >> 8 * i & 255);
}

uint32_t Round(const Channels& channels) {
  uint32_t pixel = 0;
  for (int i = 0; i < 4; ++i) pixel |= std::min(uint32_t(channels[i] + 0.5f), 255u) << 8 * i;
  return pixel;
}

}  // namespace

std::shared_ptr<Bitmap> Stretch(const Bitmap& source, int width, int height) {
  // Nobody sees a longer side, and what has to be known about each of its pixels takes far more
  // memory than they do.
  constexpr int kLongestSide = 1 << 20;
  if (width > kLongestSide || height > kLongestSide) return nullptr;
  // Rows first, so that the columns run over the smaller picture when it shrinks.
  const auto narrow = Bitmap::Allocate(width, source.height());
  const auto target = Bitmap::Allocate(width, height);
  if (!narrow || !target) return nullptr;

  const std::vector<Mixture> columns = MixRow(source.width(), width);
  for (int y = 0; y < source.height(); ++y) {
    const auto from = source.Row(y);
    const auto to = narrow->Row(y);
    for (int x = 0; x < width; ++x) {
      Channels sum{};
      const Mixture& mixture = columns[x];
      for (size_t k = 0; k < mixture.weights.size(); ++k) {
        Add(sum, from[mixture.first + k], mixture.weights[k]);
      }
      to[x] = Round(sum);
    }
  }

  const std::vector<Mixture> rows = MixRow(source.height(), height);
  std::vector<Channels> sums(width);
  for (int y = 0; y < height; ++y) {
    std::fill(sums.begin(), sums.end(), Channels{});
    for (size_t k = 0; k < rows[y].weights.size(); ++k) {
      const auto from = std::as_const(*narrow).Row(rows[y].first + int(k));
      for (int x = 0; x < width; ++x) Add(sums[x], from[x], rows[y].weights[k]);
    }
    const auto to = target->Row(y);
    for (int x = 0; x < width; ++x) to[x] = Round(sums[x]);
  }
  return target;
}

}  // namespace engine
