#pragma once

#include <cstddef>
#include <cstdint>

#include "engine/display_list/irect.h"

// What a wide blur leaves is so smooth that few cells hold it: the means of many pixels each,
// between which every pixel finds its place again. So the cost grows with the picture alone, not
// with sigma.
namespace engine {

// From this sigma on.
inline constexpr float kWideSigma = 4;

// Pixels in the cells of such a blur, in one direction. Cells lie at multiples of their length in
// the whole picture, so that a part of it comes out as in the whole.
int CellLength(float sigma);

struct Channels {
  uint8_t* bytes;
  size_t stride;
  int count;  // in a pixel
  IRect bounds;
};
// In place. Beyond the bounds lies nothing, or more of what is seen at them if the picture goes on
// there. Doesn't look further than BlurReach.
void WideBlur(const Channels& picture, float sigma_x, float sigma_y, bool goes_on);

}  // namespace engine
