#pragma once

#include "framework/render/render_object.h"

namespace framework {

// A finger on its way, in the window and in points.
struct Drag {
  Point start, place, velocity;  // per second
  bool horizontal = false;       // the main direction
};

// Who may want to be moved by a finger; a render object may be one. With each move the objects
// under the finger are asked from the innermost outwards, until one wants the drag: it has it to
// the end.
class DragTaker {
 public:
  virtual bool Wants(const Drag& drag) const = 0;
  virtual void Move(const Drag& drag) = 0;
  virtual void End(const Drag& drag) = 0;                 // also when it is cancelled
  virtual void Touched() {}                               // a finger went down: gliding stops
  virtual void Tapped(Point /*place*/, int /*count*/) {}  // it left, and nobody had taken a drag;
                                                          // 2: again within 300 ms
  virtual void Released() {}  // the last finger has left, whoever got the drag

 protected:
  ~DragTaker() = default;
};

}  // namespace framework
