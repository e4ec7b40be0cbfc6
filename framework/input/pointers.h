#pragma once

#include <algorithm>
#include <cmath>
#include <optional>
#include <span>
#include <vector>

#include "framework/input/contest.h"
#include "framework/render/render_object.h"

namespace framework {

class Page;

// A finger on its way, in points. Whoever it moves may be turned round or scaled in the window: all
// but the last two are in its own directions.
struct Drag {
  Point start, place, velocity;  // per second
  bool horizontal = false;       // the main direction
  Point start_in_window, place_in_window;
  bool is_mouse = false;
  bool has_rested = false;  // a long press, before it moved

  // Points that it takes to move the lines of a field, the rows of a column or a selection. What
  // scrolls, turns or opens waits for kTapSlop.
  static constexpr double kSlop = 4;
  bool HasBegun() const {
    return std::max(std::abs(place.x - start.x), std::abs(place.y - start.y)) >= kSlop;
  }
};

// Who may want to be moved by fingers; a render object may be one. With each move the objects under
// the finger are asked from the innermost outwards, until one wants the drag: it has it to the end.
// Several fingers on it move it by the centre of them all.
class DragTaker {
 public:
  // What scripts have attached to it. They hear of its drags, and may refuse them.
  virtual std::span<const GestureHandler> handlers() const { return {}; }
  virtual bool Wants(const Drag& drag) const = 0;
  // Whether it is asked again when a finger has rested on it for the time of a long press. It has
  // the contest check the time when it is animated.
  virtual bool WaitsForRest() const { return false; }
  // When nobody does: asked from the outermost inwards. Content can be pulled past its end.
  virtual bool WantsPastEnd(const Drag& /*drag*/) const { return false; }
  virtual void Move(const Drag& drag) = 0;
  virtual void End(const Drag& drag) = 0;  // also when it is cancelled
  // A finger that stops it wants to tap nothing.
  virtual bool IsGliding() const { return false; }
  virtual void Touched() {}  // the first finger went down on it: gliding stops
  // It left, and nobody had taken a drag; 2: again within 300 ms, as often as that may be.
  virtual void Tapped(Point /*place*/, int /*count*/) {}
  virtual void Released() {}  // the last finger on it has left, whoever got the drag
  // By a wheel, in points; false: it can't go on that way, the next one is asked.
  virtual bool Wheel(Point /*way*/) { return false; }

 protected:
  ~DragTaker() = default;
};

// The fingers of a window: where each has gone down, and who hears of what it does from then on.
class Pointers {
 public:
  void Visit(vm::Visitor& visitor) const;
  void Handle(const ui::PointerData& event);
  Contest& contest() { return contest_; }
  // A listener there prevents what touches do by default, from now on.
  void KeepWithin(const RenderObject& object);
  bool HasFingers() const { return !fingers_.empty(); }  // down

 private:
  struct Finger {
    int32_t id;
    const RenderObject* target;         // null: nothing was there
    const Page* page;                   // null: one was on its way
    std::vector<RenderObject*> path{};  // innermost first
    Point start{}, place{};
    bool is_mouse = false;
    bool may_tap = true;
    bool has_left = false;  // its end is being handled
  };

  void Down(const ui::PointerData& event, Point place, TimePoint time);
  void Move(Finger& finger, Point place, TimePoint time);
  void Up(Finger& finger, TimePoint time, bool cancelled);
  void Hover(const ui::PointerData& event, Point place);
  void Wheel(const ui::PointerData& event, Point place);
  void TellTouch(const Finger& finger, Utf8 type, TimePoint time);

  // Where a mouse was last, for only that is seen before it presses.
  std::optional<Point> mouse_;
  std::vector<Finger> fingers_;
  Contest contest_;
  TimePoint last_tap_;
  Point last_tap_place_;
};

}  // namespace framework
