#pragma once

#include <functional>
#include <memory>

#include "engine/display_list/bitmap.h"
#include "engine/display_list/display_list.h"
#include "engine/raster/pixel_view.h"

namespace engine {

// Draws a picture of this size, from (0, 0), onto transparent ground. Null when it can't have so
// many pixels (see Bitmap::Allocate). `is_over`: see DrawInto.
std::shared_ptr<Bitmap> DrawToBitmap(const DisplayList& list, int width, int height,
                                     const std::function<bool()>& is_over = {});

// Draws a part of the picture over what `target` holds already. Put side by side, the parts make
// the same picture as one target for all: `picture` says where that ends. `is_over` is asked
// between the operations; once it says so, the rest is left out.
void DrawInto(const PixelView& target, const IRect& picture, const DisplayList& list,
              const std::function<bool()>& is_over = {});

// What stands in for a graphics device. It draws on the processor, so every answer is there when a
// call returns, but it keeps a device's manners: callers have to cope with a limit and a loss.
class SurfaceContext {
 public:
  explicit SurfaceContext(int largest_target = kLongestEdge) : largest_target_(largest_target) {}
  virtual ~SurfaceContext() = default;

  // Has to succeed before drawing.
  virtual bool MakeCurrent() { return !is_abandoned_; }
  // The device is lost for good.
  void Abandon() { is_abandoned_ = true; }
  bool is_abandoned() const { return is_abandoned_; }

  // The longest edge that Draw takes.
  int largest_target() const { return largest_target_; }
  // A part of a picture. Null when the context is lost, the part empty or too large, or memory
  // short.
  std::shared_ptr<Bitmap> Draw(const DisplayList& list, const IRect& part, const IRect& picture);

 private:
  const int largest_target_;
  bool is_abandoned_ = false;
};

}  // namespace engine
