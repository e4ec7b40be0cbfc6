/*
 * Copies the recognizers that a script hands over into handlers that own their strings, keeps them
 * in a render object around the element, and binds mounting, updating and dropping to slots.
 * Dropping goes by id to the contest of the current window.
 */
#include "framework/input/gestures.h"

#include "framework/window.h"

namespace framework {

std::vector<GestureHandler> ReadHandlers(GestureRecognizers recognizers) {
  std::vector<GestureHandler> handlers;
  for (const GestureRecognizer& given : recognizers) {
    handlers.push_back({static_cast<int32_t>(given.id),
                        given.type,
                        std::string(given.tag),
                        {given.simultaneous.begin(), given.simultaneous.end()}});
  }
  return handlers;
}

RenderGestureDetector::RenderGestureDetector(GestureRecognizers recognizers, RenderObject* child)
    : handlers_(ReadHandlers(recognizers)) {
  AdoptChild(child);
}

// A resting finger sends no events, so a long press can come due without one: the contest looks at
// the clock here instead.
bool RenderGestureDetector::Animate(TimePoint) {
  window().pointers().contest().CheckTime();
  return false;
}

void DeclareGestures(Slots& slots) {
  slots.On<Slot::kMountGestureDetector,
           [](Peer, GestureRecognizers recognizers, RenderObject* child) {
             return std::make_unique<RenderGestureDetector>(recognizers, child);
           }>();
  slots.On<Slot::kUpdateGestureRecognizers, &RenderGestureDetector::SetHandlers>();
  slots.On<Slot::kDropGestureHandler, [](uint32_t handler) {
    Window::Current().pointers().contest().Drop(static_cast<int32_t>(handler));
  }>();
}

}  // namespace framework
