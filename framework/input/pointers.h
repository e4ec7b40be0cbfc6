#pragma once

#include <deque>
#include <vector>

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
  // When nobody does: asked from the outermost inwards. Content can be pulled past its end.
  virtual bool WantsPastEnd(const Drag& /*drag*/) const { return false; }
  virtual void Move(const Drag& drag) = 0;
  virtual void End(const Drag& drag) = 0;  // also when it is cancelled
  virtual void Touched() {}                // a finger went down: gliding stops
  // It left, and nobody had taken a drag; 2: again within 300 ms.
  virtual void Tapped(Point /*place*/, int /*count*/) {}
  virtual void Released() {}  // the last finger has left, whoever got the drag
  // By a wheel, in points; false: it can't go on that way, the next one is asked.
  virtual bool Wheel(Point /*way*/) { return false; }

 protected:
  ~DragTaker() = default;
};

// The fingers of a window: where each has gone down, and who gets what it does from then on.
class Pointers {
 public:
  void Visit(vm::Visitor& visitor) const;
  void Handle(const ui::PointerData& event);

 private:
  struct Moment {
    TimePoint time;
    Point place;
  };
  struct Finger {
    int32_t id;
    const RenderObject* target;               // null: nothing was there
    std::vector<const RenderObject*> path{};  // keeps the takers alive
    std::vector<DragTaker*> takers{};         // innermost first
    DragTaker* taker = nullptr;
    Point start{}, place{};
    std::deque<Moment> last{};  // of the way, for its speed

    Drag ToDrag(TimePoint time) const;
  };

  void Down(const ui::PointerData& event, Point place, TimePoint time);
  void Move(Finger& finger, Point place, TimePoint time);
  void Up(Finger& finger, TimePoint time, bool cancelled);
  void Hover(const ui::PointerData& event, Point place);
  void Wheel(const ui::PointerData& event, Point place);
  void TellTouch(const Finger& finger, Utf8 type, TimePoint time);

  std::vector<Finger> fingers_;
  std::vector<const RenderObject*> touched_path_;  // of this round, until the last finger has left
  std::vector<DragTaker*> touched_;
  Moment last_tap_;
};

}  // namespace framework
