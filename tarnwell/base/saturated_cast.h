#pragma once

#include <cmath>
#include <concepts>
#include <limits>

namespace tarnwell::base {

// Cuts off the fraction. For numbers from stylesheets and scripts, which may be anything: what
// doesn't fit becomes the nearest value that does, and NaN becomes 0.
template <std::integral Integer>
Integer SaturatedCast(double value) {
  // The upper limit of 64-bit types rounds up to one more than the type can hold.
  constexpr double kMin = static_cast<double>(std::numeric_limits<Integer>::min());
  constexpr double kMax = static_cast<double>(std::numeric_limits<Integer>::max());
  if (std::isnan(value)) return 0;
  if (value <= kMin) return std::numeric_limits<Integer>::min();
  if (value >= kMax) return std::numeric_limits<Integer>::max();
  return static_cast<Integer>(value);
}

}  // namespace tarnwell::base
