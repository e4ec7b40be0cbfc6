#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <vector>

#include "engine/display_list/bitmap.h"
#include "engine/display_list/display_list.h"
#include "engine/raster/pixel_view.h"
#include "tarnwell/base/task_runner.h"

namespace engine {

class Painter;

// Draws a picture of this size, from (0, 0), onto transparent ground. Null when it can't have so
// many pixels (see Bitmap::Allocate).
std::shared_ptr<Bitmap> DrawToBitmap(const DisplayList& list, int width, int height);

// Draws a part of the picture over what `target` holds already. Put side by side, the parts make
// the same picture as one target for all: `picture` says where that ends.
void DrawInto(const PixelView& target, const IRect& picture, const DisplayList& list);

// The same in turns, for a thread that has something else to do meanwhile:
//
//   DrawingInTurns drawing(target, picture, list);
//   while (!drawing.Continue([end] { return base::TimePoint::Now() > end; })) …
//
// The list and the pixels have to live as long as this.
class DrawingInTurns {
 public:
  DrawingInTurns(const PixelView& target, const IRect& picture, const DisplayList& list);
  ~DrawingInTurns();

  // Goes on until `is_over`, which is asked before each operation that may take long; never if it
  // is empty. True when all is drawn.
  bool Continue(const std::function<bool()>& is_over);

 private:
  void BeginPiece();

  const PixelView target_;
  const IRect picture_;
  const DisplayList& list_;
  const std::vector<IRect> pieces_;
  const int reach_;  // How far filters look beyond a piece.
  size_t next_ = 0;
  // Of the piece that is being drawn. It needs no surroundings of its own if nobody looks at them.
  std::shared_ptr<Bitmap> surroundings_;
  PixelView seen_;
  std::unique_ptr<Painter> painter_;
};

// Calls `draw` on the raster thread until it returns true. It returns false when `is_over`: others
// have their turn there before it is called again.
void DrawInTurns(const tarnwell::base::RefPtr<tarnwell::base::TaskRunner>& raster,
                 std::function<bool(const std::function<bool()>& is_over)> draw);

// What stands in for a graphics device. It draws on the processor, so every answer is there when a
// call returns, but it keeps a device's manners: callers have to cope with a limit and a loss.
class SurfaceContext {
 public:
  explicit SurfaceContext(int largest_target = kLongestEdge) : largest_target_(largest_target) {}
  virtual ~SurfaceContext() = default;

  // Has to succeed before drawing.
  virtual bool MakeCurrent() { return !is_abandoned_; }
  // The device is lost for good, also for what is being drawn. Any thread.
  void Abandon() { is_abandoned_ = true; }
  bool is_abandoned() const { return is_abandoned_; }

  // The longest edge that Draw takes.
  int largest_target() const { return largest_target_; }
  // A part of a picture. Null when the context is lost, the part empty or too large, memory short,
  // or when it takes more than 5 seconds: others wait for the device.
  std::shared_ptr<Bitmap> Draw(const DisplayList& list, const IRect& part, const IRect& picture);

 private:
  const int largest_target_;
  std::atomic<bool> is_abandoned_ = false;
};

}  // namespace engine
