#pragma once

#include <algorithm>
#include <cmath>

namespace tarnwell {

// How wide a line is: in whole pixels, at least one. What is drawn, what is cut off and what is
// laid out beside it have to agree.
inline float LineWidth(double points, double pixel_ratio) {
  if (!(points > 0)) return 0;
  constexpr double kRounding = 1e-3;
  return static_cast<float>(std::max(1.0, std::floor(points * pixel_ratio + kRounding)) /
                            pixel_ratio);
}

}  // namespace tarnwell
