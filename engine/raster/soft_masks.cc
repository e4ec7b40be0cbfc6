#include "engine/raster/soft_masks.h"

#include <algorithm>
#include <span>

#include "engine/raster/filters.h"

namespace engine {
namespace {

constexpr size_t kMostBytes = 3 << 20;  // two screens full of shadows, and as much for the results

void Blur(Mask& mask, std::span<const uint8_t> sharp, MaskBlur::Part part, const Point& sigma) {
  Blur(mask, sigma.x, sigma.y);
  if (part == MaskBlur::Part::kAll) return;
  for (size_t n = 0; n < sharp.size(); ++n) {
    const uint32_t soft = mask.values[n], full = sharp[n];
    const uint32_t both = (soft * full + 127) / 255;
    mask.values[n] = static_cast<uint8_t>(part == MaskBlur::Part::kInner   ? both
                                          : part == MaskBlur::Part::kOuter ? soft - both
                                                                           : soft + full - both);
  }
}

}  // namespace

void SoftMasks::Soften(Mask& mask, MaskBlur::Part part, const Point& sigma) {
  const int width = mask.bounds.Width(), height = mask.bounds.Height();
  const std::span values(mask.values.get(), mask.stride * height);
  const auto found = std::ranges::find_if(known_, [&](const Known& known) {
    return known.width == width && known.height == height && known.sigma == sigma &&
           known.part == part && std::ranges::equal(known.sharp, values);
  });
  if (found != known_.end()) {
    std::ranges::copy(found->soft, values.begin());
    known_.splice(known_.begin(), known_, found);
    return;
  }
  std::vector<uint8_t> sharp(values.begin(), values.end());
  Blur(mask, sharp, part, sigma);
  if (sharp.size() > kMostBytes / 2) return;
  bytes_ += sharp.size();
  known_.push_front({width, height, sigma, part, std::move(sharp), {values.begin(), values.end()}});
  while (bytes_ > kMostBytes) {
    bytes_ -= known_.back().sharp.size();
    known_.pop_back();
  }
}

}  // namespace engine
