#pragma once

#include <memory>

#include "engine/display_list/bitmap.h"

namespace engine {

// Where frames are shown. Raster thread.
class Surface {
 public:
  virtual ~Surface() = default;

  // Before it is given up. False when what it shows frames with has been lost.
  virtual bool MakeCurrent() { return true; }
  virtual bool Present(const std::shared_ptr<const Bitmap>& frame) = 0;
};

}  // namespace engine
