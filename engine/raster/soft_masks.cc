/*
 * Blurs a mask in place, or copies the result of an equal mask softened before. A match needs the
 * same sigma, part, size and sharp values, and a place that differs by whole cells of the blur.
 * Results are kept in order of use, and the oldest go when the sharp copies exceed the limit.
 */
#include "engine/raster/soft_masks.h"

#include <algorithm>
#include <span>

#include "engine/raster/filters.h"
#include "engine/raster/wide_blur.h"

namespace engine {
namespace {

constexpr size_t kMostBytes = 3 << 20;  // two screens full of shadows, and as much for the results

void Blur(Mask& mask, std::span<const uint8_t> sharp, MaskBlur::Part part, const Point& sigma) {
  Blur(mask, sigma.x, sigma.y);
  if (part == MaskBlur::Part::kAll) return;
  // Where soft is 64 and full 255, inner gives 64, outer 0 and the rest 255; where full is 0, they
  // give 0, 64 and 64.
  for (size_t n = 0; n < sharp.size(); ++n) {
    const uint32_t soft = mask.values[n], full = sharp[n];
    const uint32_t both = (soft * full + 127) / 255;
    mask.values[n] = static_cast<uint8_t>(part == MaskBlur::Part::kInner   ? both
                                          : part == MaskBlur::Part::kOuter ? soft - both
                                                                           : soft + full - both);
  }
}

}  // namespace

// Of the same size, and as far from the cells of a wide blur.
bool SoftMasks::Known::FitsPlace(const IRect& other) const {
  return bounds.Width() == other.Width() && bounds.Height() == other.Height() &&
         (bounds.left - other.left) % CellLength(sigma.x) == 0 &&
         (bounds.top - other.top) % CellLength(sigma.y) == 0;
}

void SoftMasks::Soften(Mask& mask, MaskBlur::Part part, const Point& sigma) {
  const std::span values(mask.values.get(), mask.stride * mask.bounds.Height());
  const auto found = std::ranges::find_if(known_, [&](const Known& known) {
    return known.sigma == sigma && known.part == part && known.FitsPlace(mask.bounds) &&
           std::ranges::equal(known.sharp, values);
  });
  if (found != known_.end()) {
    std::ranges::copy(found->soft, values.begin());
    // Moves the entry to the front without copying it.
    known_.splice(known_.begin(), known_, found);
    return;
  }
  // Taken before the blur overwrites the mask, as both the mixing and later comparisons need it.
  std::vector<uint8_t> sharp(values.begin(), values.end());
  Blur(mask, sharp, part, sigma);
  // As no entry exceeds half the limit, the loop below never drops the one just added.
  if (sharp.size() > kMostBytes / 2) return;
  bytes_ += sharp.size();
  known_.push_front({mask.bounds, sigma, part, std::move(sharp), {values.begin(), values.end()}});
  while (bytes_ > kMostBytes) {
    bytes_ -= known_.back().sharp.size();
    known_.pop_back();
  }
}

}  // namespace engine
