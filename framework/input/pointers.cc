#include "framework/input/pointers.h"

#include <algorithm>
#include <chrono>
#include <cmath>

#include "framework/pages/page_stack.h"
#include "framework/render/layout_node.h"
#include "framework/window.h"

namespace framework {

namespace {

using namespace std::chrono_literals;

constexpr auto kSpeedTime = 100ms;  // the speed is that of the last moments
constexpr auto kRestTime = 50ms;    // a finger that has rested throws nothing
constexpr auto kDoubleTap = 300ms;
constexpr double kTapSlop = 18;
constexpr double kDoubleTapSlop = 100;

double Distance(Point a, Point b) { return std::hypot(a.x - b.x, a.y - b.y); }

HitPath HitTestWindow(Point place) {
  Window& window = Window::Current();
  window.LayOut();
  HitPath path;
  window.pages().HitTest(path, place);
  return path;
}

// The innermost object that scripts know.
const RenderObject* TargetOf(const HitPath& path) {
  for (const HitPath::Entry& entry : path.entries()) {
    if (entry.object->target()) return entry.object;
  }
  return nullptr;
}

// A listener that prevents what touches do by default keeps the drags from everything around it.
std::vector<DragTaker*> TakersOf(const HitPath& path) {
  std::vector<DragTaker*> takers;
  for (const HitPath::Entry& entry : path.entries()) {
    const_cast<RenderObject*>(entry.object)->ListDragTakers(takers);
    const auto* node = dynamic_cast<const RenderLayoutNode*>(entry.object);
    if (node && node->listener_option()) return takers;
  }
  Window::Current().pages().ListDragTakers(takers);
  return takers;
}

}  // namespace

void Pointers::Visit(vm::Visitor& visitor) const {
  for (const Finger& finger : fingers_) {
    visitor.Visit(finger.target);
    for (const RenderObject* object : finger.path) visitor.Visit(object);
  }
  for (const RenderObject* object : touched_path_) visitor.Visit(object);
}

void Pointers::Handle(const ui::PointerData& event) {
  const double ratio = Window::Current().pixel_ratio();
  const Point place{event.x / ratio, event.y / ratio};
  const TimePoint time = TimePoint() + std::chrono::microseconds(event.time_micros);
  if (event.signal == ui::PointerSignal::kScroll) return Wheel(event, place);
  if (event.phase == ui::PointerPhase::kHover) return Hover(event, place);
  if (event.phase == ui::PointerPhase::kDown) return Down(event, place, time);

  const auto finger = std::ranges::find(fingers_, event.pointer, &Finger::id);
  if (finger == fingers_.end()) return;
  switch (event.phase) {
    case ui::PointerPhase::kMove:
      return Move(*finger, place, time);
    case ui::PointerPhase::kUp:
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
  std::erase_if(fingers_, [&](const Finger& finger) { return finger.id == event.pointer; });
  const HitPath path = HitTestWindow(place);
  Finger finger{.id = event.pointer, .target = TargetOf(path), .takers = TakersOf(path)};
  for (const HitPath::Entry& entry : path.entries()) finger.path.push_back(entry.object);
  finger.start = finger.place = place;
  finger.last.push_back({time, place});
  touched_path_.insert(touched_path_.end(), finger.path.begin(), finger.path.end());
  for (DragTaker* taker : finger.takers) {
    if (std::ranges::find(touched_, taker) != touched_.end()) continue;
    touched_.push_back(taker);
    taker->Touched();
  }
  fingers_.push_back(std::move(finger));
  TellTouch(fingers_.back(), "touchstart", time);
}

void Pointers::Move(Finger& finger, Point place, TimePoint time) {
  finger.place = place;
  finger.last.push_back({time, place});
  while (time - finger.last.front().time > kSpeedTime && finger.last.size() > 2) {
    finger.last.pop_front();
  }
  const Drag drag = finger.ToDrag(time);
  if (!finger.taker) {
    const auto has_drag = [&](const Finger& other) { return other.taker; };
    const auto wants = [&](const DragTaker* taker) { return taker->Wants(drag); };
    if (std::ranges::none_of(fingers_, has_drag)) {
      const auto taker = std::ranges::find_if(finger.takers, wants);
      if (taker != finger.takers.end()) {
        finger.taker = *taker;
      } else {
        const auto pulled =
            std::find_if(finger.takers.rbegin(), finger.takers.rend(),
                         [&](const DragTaker* taker) { return taker->WantsPastEnd(drag); });
        if (pulled != finger.takers.rend()) finger.taker = *pulled;
      }
    }
  }
  if (finger.taker) finger.taker->Move(drag);
  TellTouch(finger, "touchmove", time);
}

void Pointers::Up(Finger& finger, TimePoint time, bool cancelled) {
  // It counts as down in what the others tell, but not in its own last event.
  const Finger left = std::move(finger);
  std::erase_if(fingers_, [&](const Finger& other) { return &other == &finger; });
  if (left.taker) {
    Drag drag = left.ToDrag(time);
    if (cancelled) drag.velocity = {};
    left.taker->End(drag);
  } else if (!cancelled && Distance(left.start, left.place) <= kTapSlop) {
    const bool again = time - last_tap_.time <= kDoubleTap &&
                       Distance(last_tap_.place, left.place) <= kDoubleTapSlop;
    last_tap_ = again ? Moment() : Moment{time, left.place};
    Window::Current().focus().Tapped(left.path);
    for (DragTaker* taker : left.takers) taker->Tapped(left.place, again ? 2 : 1);
  }
  if (fingers_.empty()) {
    for (DragTaker* taker : std::exchange(touched_, {})) taker->Released();
    touched_path_.clear();
  }
  TellTouch(left, cancelled ? "touchcancel" : "touchend", time);
}

Drag Pointers::Finger::ToDrag(TimePoint time) const {
  Drag drag{start, place, {}, std::abs(place.x - start.x) > std::abs(place.y - start.y)};
  const double passed = std::chrono::duration<double>(last.back().time - last.front().time).count();
  if (passed > 0 && time - last.back().time <= kRestTime) {
    const Point from = last.front().place, to = last.back().place;
    drag.velocity = {(to.x - from.x) / passed, (to.y - from.y) / passed};
  }
  return drag;
}

void Pointers::TellTouch(const Finger& finger, Utf8 type, TimePoint time) {
  if (!finger.target) return;
  const auto point = [&](const Finger& other) {
    const Point own = finger.target->FromWindow(other.place);
    return TouchPoint{other.id,      own.x,         own.y,        other.place.x,
                      other.place.y, other.place.x, other.place.y};
  };
  std::vector<TouchPoint> touches;
  for (const Finger& other : fingers_) touches.push_back(point(other));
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
  const double ratio = Window::Current().pixel_ratio();
  const Point way{event.scroll_delta_x / ratio, event.scroll_delta_y / ratio};
  for (DragTaker* taker : TakersOf(HitTestWindow(place))) {
    if (taker->Wheel(way)) return;
  }
}

namespace {

// The element; of a text, none of its parts.
Peer HitTest(double x, double y) {
  const HitPath path = HitTestWindow({x, y});
  for (const HitPath::Entry& entry : path.entries()) {
    const auto* node = dynamic_cast<const RenderLayoutNode*>(entry.object);
    if (node && node->target()) return node->target();
  }
  return nullptr;
}

}  // namespace

void DeclarePointers(Slots& slots) { slots.On<Slot::kHitTest, HitTest>(); }

}  // namespace framework
