#pragma once

#include <list>
#include <vector>

#include "engine/display_list/dl_paint.h"
#include "engine/raster/pixel_view.h"

namespace engine {

// Softens masks, and remembers the last results: the shadows of rows that scroll are the same in
// each frame, but for their place.
class SoftMasks {
 public:
  // Keeps the part of the result that is wanted. Sigma is in pixels.
  void Soften(Mask& mask, MaskBlur::Part part, const Point& sigma);

 private:
  struct Known {
    IRect bounds;
    Point sigma;
    MaskBlur::Part part;
    std::vector<uint8_t> sharp, soft;

    bool FitsPlace(const IRect& other) const;
  };

  std::list<Known> known_;  // the last one used in front
  size_t bytes_ = 0;        // of all sharp ones
};

}  // namespace engine
