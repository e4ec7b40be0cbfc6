/*
 * Turns the engine's pointer events into touch and mouse events for scripts, entrants for the
 * contest of gestures, and taps. A press is hit-tested once, and its finger keeps that path,
 * target and page until it leaves; later events find it by id. A hovering mouse and a wheel have
 * no finger and are tested anew each time. Handle divides places by the pixel ratio, so all that
 * follows is in points.
 */
#include "framework/input/pointers.h"

#include <algorithm>
#include <chrono>

#include "framework/pages/page_stack.h"
#include "framework/render/layout_node.h"
#include "framework/window.h"

namespace framework {

namespace {

// Lays out first, for the test would otherwise go by places that have changed since the last
// layout.
HitPath HitTestWindow(Point place) {
  Window& window = Window::Current();
  window.LayOut();
  HitPath path;
  window.pages().HitTest(path, place);
  return path;
}

// The innermost object that scripts know. Words in a box that is only a part of an element are the
// element itself.
const RenderObject* TargetOf(const HitPath& path) {
  const RenderObject* target = nullptr;
  for (const HitPath::Entry& entry : path.entries()) {
    if (!target && entry.object->target()) target = entry.object;
    // A box decides about the candidate found inside it. If scripts know the box, the candidate
    // stands, be it the box or words in it. If they don't, it is dropped and the search goes on
    // further out: known words in an unknown box end up as the known element around that box.
    if (!dynamic_cast<const RenderLayoutNode*>(entry.object)) continue;
    if (entry.object->target()) return target;
    target = nullptr;
  }
  return target;
}

// The page that can be tapped. As long as one comes or goes, none can.
const Page* PageAtRest() {
  const PageStack& pages = Window::Current().pages();
  return pages.IsMoving() ? nullptr : pages.top();
}

// A listener that prevents what touches do by default keeps the drags from everything around it.
std::vector<Contest::Entrant> EntrantsOf(const HitPath& path) {
  std::vector<Contest::Entrant> entrants;
  std::vector<DragTaker*> takers;
  const auto add_takers = [&](RenderObject& object) {
    object.ListDragTakers(takers);
    // ListDragTakers adds to the list, so it is emptied for each object, or a taker would enter
    // again with every object around it.
    for (DragTaker* taker : std::exchange(takers, {})) {
      const auto handlers = taker->handlers();
      entrants.push_back({&object, taker, {handlers.begin(), handlers.end()}});
    }
  };
  for (const HitPath::Entry& entry : path.entries()) {
    add_takers(const_cast<RenderObject&>(*entry.object));
    const auto* node = dynamic_cast<const RenderLayoutNode*>(entry.object);
    if (!node) continue;
    // Each gesture handler enters by itself and without a taker, while the handlers of a taker
    // enter together with it.
    if (auto* detector = dynamic_cast<RenderGestureDetector*>(node->first_child())) {
      for (const GestureHandler& handler : detector->handlers()) {
        entrants.push_back({detector, nullptr, {handler}});
      }
    }
    // The node's own takers and gestures are in by now; what lies further out, the page stack
    // included, stays away.
    if (node->listener_option()) return entrants;
  }
  add_takers(Window::Current().pages());
  return entrants;
}

}  // namespace

void Pointers::Visit(vm::Visitor& visitor) const {
  for (const Finger& finger : fingers_) {
    visitor.Visit(finger.target);
    for (const RenderObject* object : finger.path) visitor.Visit(object);
    visitor.Visit(finger.page);
  }
  contest_.Visit(visitor);
}

// At a ratio of 3, pixel 300 is point 100. The wheel is told by its signal and not by its phase,
// so it is sorted out before the phases are looked at.
void Pointers::Handle(const ui::PointerData& event) {
  const double ratio = Window::Current().pixel_ratio();
  const Point place{event.x / ratio, event.y / ratio};
  const TimePoint time = TimePoint() + std::chrono::microseconds(event.time_micros);
  if (event.signal == ui::PointerSignal::kScroll) return Wheel(event, place);
  if (event.phase == ui::PointerPhase::kHover) return Hover(event, place);
  if (event.phase == ui::PointerPhase::kDown) return Down(event, place, time);

  const auto finger = std::ranges::find(fingers_, event.pointer, &Finger::id);
  // Moves and ends of a pointer that never went down here, or whose finger is already erased, are
  // ignored.
  if (finger == fingers_.end()) return;
  switch (event.phase) {
    case ui::PointerPhase::kMove:
      return Move(*finger, place, time);
    case ui::PointerPhase::kUp:
      // The place of the release counts for the distance of a tap; a cancelled finger keeps its
      // last one.
      finger->place = place;
      return Up(*finger, time, false);
    case ui::PointerPhase::kCancel:
    case ui::PointerPhase::kRemove:
      return Up(*finger, time, true);
    default:
      return;
  }
}

void Pointers::Down(const ui::PointerData& event, Point place, TimePoint time) {
  // One that has come back without having left, as a mouse does that was let go outside.
  const auto known = std::ranges::find(fingers_, event.pointer, &Finger::id);
  if (known != fingers_.end()) Up(*known, time, /*cancelled=*/true);
  const HitPath path = HitTestWindow(place);
  // A press counts as a mouse's if one was last seen within 18 points of it. One that is 20 points
  // away is a touch, and the mouse is forgotten until it is seen again.
  const bool is_mouse = mouse_ && Distance(*mouse_, place) <= kTapSlop;
  if (!is_mouse) mouse_.reset();
  Finger finger{.id = event.pointer,
                .target = TargetOf(path),
                .page = PageAtRest(),
                .start = place,
                .place = place,
                .is_mouse = is_mouse};
  for (const HitPath::Entry& entry : path.entries()) {
    finger.path.push_back(const_cast<RenderObject*>(entry.object));
  }
  // It has to be in the list before scripts hear of the touch: TellTouch reads the touches from
  // there, and KeepWithin looks there for the fingers it concerns.
  fingers_.push_back(std::move(finger));
  fingers_.back().may_tap = contest_.Down(event.pointer, is_mouse, place, time, EntrantsOf(path));
  TellTouch(fingers_.back(), "touchstart", time);
}

void Pointers::Move(Finger& finger, Point place, TimePoint time) {
  finger.place = place;
  // The place follows a drag, so that the mouse is known again when it next presses where it let
  // go.
  if (finger.is_mouse) mouse_ = place;
  contest_.Move(finger.id, place, time);
  TellTouch(finger, "touchmove", time);
}

// Concerns the fingers that went down on the object or on something in it, wherever they are now,
// for their path is that of the press.
void Pointers::KeepWithin(const RenderObject& object) {
  for (const Finger& finger : fingers_) {
    if (std::ranges::find(finger.path, &object) != finger.path.end()) {
      contest_.KeepWithin(object, finger.id);
    }
  }
}

void Pointers::Up(Finger& finger, TimePoint time, bool cancelled) {
  // Keeps the finger out of the touches of its own touchend, where it is only the changed one. The
  // rest works on a copy, and the entry is erased by id at the end.
  finger.has_left = true;
  const Finger left = finger;
  // Scripts hear of it before they hear what it does: a tap may take the focus from a field.
  TellTouch(left, cancelled ? "touchcancel" : "touchend", time);
  // A tap needs the same page at rest at both ends of the touch, no taker of a drag, and at most
  // 18 points between press and release.
  if (!cancelled && left.may_tap && left.page && left.page == PageAtRest() &&
      !contest_.IsTaken(left.id) && Distance(left.start, left.place) <= kTapSlop) {
    // Every tap is compared with the one just before it: taps at 0, 250 and 500 ms on one spot
    // count 1, 2 and 2.
    const bool again = time - last_tap_ <= kDoubleTapTime &&
                       Distance(last_tap_place_, left.place) <= kDoubleTapSlop;
    last_tap_ = time;
    last_tap_place_ = left.place;
    // The focus hears of the tap before the takers do, so that what they then do with it stands.
    Window::Current().focus().Tapped({left.path.begin(), left.path.end()});
    std::vector<DragTaker*> takers;
    for (RenderObject* object : left.path) object->ListDragTakers(takers);
    for (DragTaker* taker : takers) taker->Tapped(left.place, again ? 2 : 1);
  }
  // Comes after the tap, which still had to ask the contest whether the finger was taken.
  contest_.Up(left.id, left.place, time, cancelled);
  std::erase_if(fingers_, [&](const Finger& other) { return other.id == left.id; });
}

void Pointers::TellTouch(const Finger& finger, Utf8 type, TimePoint time) {
  if (!finger.target) return;
  // Words lie in the box of a text, which may be larger.
  const RenderObject* box = finger.target;
  while (box->parent() && !dynamic_cast<const RenderLayoutNode*>(box)) box = box->parent();
  const auto point = [&](const Finger& other) {
    const Point own = box->FromWindow(other.place);
    return TouchPoint{other.id,      own.x,         own.y,        other.place.x,
                      other.place.y, other.place.x, other.place.y};
  };
  // All fingers that are down are listed, also those on other targets, with their places measured
  // from this target's box as well.
  std::vector<TouchPoint> touches;
  for (const Finger& other : fingers_) {
    if (!other.has_left) touches.push_back(point(other));
  }
  const TouchPoint changed = point(finger);
  vm::CallHandler(HandleTouchEvent, Window::Current().runtime(),
                  TouchEvent{.touches = touches,
                             .changed_touches = {&changed, 1},
                             .type = type,
                             .target = finger.target->target(),
                             .time_stamp = time.nanoseconds() / 1'000'000,
                             .bubbles = true,
                             .cancelable = true,
                             .composed = true});
}

void Pointers::Hover(const ui::PointerData& event, Point place) {
  // Kept even if nothing is under it, since the next press is compared with it.
  mouse_ = place;
  const HitPath path = HitTestWindow(place);
  const RenderObject* target = TargetOf(path);
  if (!target) return;
  vm::CallHandler(HandleMouseEvent, Window::Current().runtime(),
                  MouseEvent{.type = "mousemove",
                             .target = target->target(),
                             .client_x = place.x,
                             .client_y = place.y,
                             .screen_x = place.x,
                             .screen_y = place.y,
                             .page_x = place.x,
                             .page_y = place.y,
                             .time_stamp = event.time_micros / 1000,
                             .bubbles = true,
                             .cancelable = true,
                             .composed = true});
}

void Pointers::Wheel(const ui::PointerData& event, Point place) {
  mouse_ = place;
  const double ratio = Window::Current().pixel_ratio();
  const Point way{event.scroll_delta_x / ratio, event.scroll_delta_y / ratio};
  // Asks in the order of the drags, from the innermost outwards, until one takes the wheel.
  // Gesture handlers have no taker and are passed over, and a listener that keeps drags from what
  // is around it keeps the wheel from it too.
  for (const Contest::Entrant& entrant : EntrantsOf(HitTestWindow(place))) {
    if (entrant.taker && entrant.taker->Wheel(way)) return;
  }
}

namespace {

// The element; of a text, none of its parts.
Peer HitTest(double x, double y) {
  const HitPath path = HitTestWindow({x, y});
  for (const HitPath::Entry& entry : path.entries()) {
    // Only boxes can be the answer, so known words are skipped here, whereas TargetOf may return
    // them.
    const auto* node = dynamic_cast<const RenderLayoutNode*>(entry.object);
    if (node && node->target()) return node->target();
  }
  return nullptr;
}

}  // namespace

void DeclarePointers(Slots& slots) { slots.On<Slot::kHitTest, HitTest>(); }

}  // namespace framework
