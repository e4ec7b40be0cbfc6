#include <set>
#include <string>
#include <utility>

#include "tarnwell/renderer/exports.h"
#include "tarnwell/renderer/handles.h"
#include "tarnwell/renderer/router.h"
#include "tarnwell/runtime/runtime.h"
#include "tarnwell/runtime/script_events.h"
#include "tarnwell/runtime/worklet_events.h"
#include "tarnwell/widgets/widget.h"

namespace tarnwell {
namespace {

// Calls with the worklets and the handler's key; without worklets the answer is `otherwise`.
template <typename Result, typename Function>
Result AskWorklets(RuntimeHandle* handle, Result otherwise, const Function& function) {
  const base::RefPtr<Runtime> runtime = handle ? handle->runtime.Lock() : nullptr;
  WorkletEvents* events = runtime ? runtime->worklet_events() : nullptr;
  return events ? function(*events) : otherwise;
}

template <typename Function>
void TellWorklets(RuntimeHandle* handle, const Function& function) {
  AskWorklets(handle, 0, [&](WorkletEvents& events) {
    function(events);
    return 0;
  });
}

// As what scripts hear of the event; empty: not at all. They hear nothing of touches while pages
// come and go, and of each touch all or nothing: one that ends meanwhile is cancelled.
Utf8 TypeForScripts(const TouchEvent& event, bool is_animating, std::set<int64_t>& unheard) {
  if (event.changed_touches.empty()) return is_animating ? Utf8() : event.type;
  const int64_t finger = event.changed_touches[0].identifier;
  if (event.type == "touchstart") {
    unheard.erase(finger);
    if (is_animating) unheard.insert(finger);
  }
  if (unheard.contains(finger)) return {};
  if (!is_animating) return event.type;
  return event.type == "touchmove" ? Utf8() : "touchcancel";
}

// Of the same finger on the same element.
bool IsNextStep(const OwnedTouchEvent& last, const OwnedTouchEvent& next) {
  const auto finger_of = [](const OwnedTouchEvent& event) {
    return event.changed_touches.empty() ? 0 : event.changed_touches[0].identifier;
  };
  return last.type == "touchmove" && next.type == "touchmove" && last.target == next.target &&
         finger_of(last) == finger_of(next);
}

}  // namespace

// --- To the scripts ---

void HandleTouchEvent(RuntimeHandle* runtime, const TouchEvent& event) {
  const auto window = event.target ? event.target->surroundings().window.window.lock() : nullptr;
  if (!window) return;
  const bool is_animating = WithRuntime(
      runtime, [&](Runtime& runtime) { return runtime.router().IsAnimating(window->id()); });
  const Utf8 type = TypeForScripts(event, is_animating, window->unheard_fingers);
  if (type.empty()) return;
  OwnedTouchEvent owned{
      .target = event.target->view_tag(),
      .touches = {event.touches.begin(), event.touches.end()},
      .changed_touches = {event.changed_touches.begin(), event.changed_touches.end()},
      .type = std::string(type),
      .time_stamp = event.time_stamp,
      .bubbles = event.bubbles,
      .cancelable = event.cancelable,
      .composed = event.composed};
  if (type != "touchmove") window->mouse_moves.Pause();
  window->touches.Tell(std::move(owned), IsNextStep, [runtime](const auto& take) {
    TellScripts(runtime, [take](ScriptEvents& events) { events.OnTouch(take()); });
  });
}

void HandleMouseEvent(RuntimeHandle* runtime, const MouseEvent& event) {
  const auto window = event.target ? event.target->surroundings().window.window.lock() : nullptr;
  if (!window) return;
  OwnedMouseEvent owned{.target = event.target->view_tag(),
                        .type = std::string(event.type),
                        .client_x = event.client_x,
                        .client_y = event.client_y,
                        .screen_x = event.screen_x,
                        .screen_y = event.screen_y,
                        .page_x = event.page_x,
                        .page_y = event.page_y,
                        .time_stamp = event.time_stamp,
                        .bubbles = event.bubbles,
                        .cancelable = event.cancelable,
                        .composed = event.composed};
  const auto is_same_target = [](const OwnedMouseEvent& last, const OwnedMouseEvent& next) {
    return last.target == next.target;
  };
  window->mouse_moves.Tell(std::move(owned), is_same_target, [runtime](const auto& take) {
    TellScripts(runtime, [take](ScriptEvents& events) { events.OnMouse(take()); });
  });
}

// --- To the worklets. Nobody to ask is something else than a question without a handler. ---

void HandleGestureEvent(RuntimeHandle* runtime, int32_t handler, GestureType type,
                        const GestureEvent& event) {
  TellWorklets(runtime, [&](WorkletEvents& events) {
    events.HandleGestureEvent(worklet_keys::kOnGestureHandlerEvent.Of(handler), type, event);
  });
}

bool ShouldAcceptGesture(RuntimeHandle* runtime, int32_t handler) {
  return AskWorklets(runtime, false, [handler](WorkletEvents& events) {
    const std::string key = worklet_keys::kShouldAcceptGesture.Of(handler);
    return !events.HasHandler(key) || events.ShouldAcceptGesture(key);
  });
}

bool ShouldGestureResponse(RuntimeHandle* runtime, int32_t handler,
                           const NativeOriginalPointerEvent& event) {
  return AskWorklets(runtime, false, [&](WorkletEvents& events) {
    const std::string key = worklet_keys::kShouldResponseOnMove.Of(handler);
    return !events.HasHandler(key) || events.ShouldGestureResponse(key, event);
  });
}

double AdjustDecelerationVelocity(RuntimeHandle* runtime, int32_t handler, double velocity) {
  return AskWorklets(runtime, 0.0, [&](WorkletEvents& events) {
    const std::string key = worklet_keys::kAdjustDecelerationVelocity.Of(handler);
    return events.HasHandler(key) ? events.AdjustDecelerationVelocity(key, velocity) : velocity;
  });
}

void NotifyUserGestureInProgressChange(RuntimeHandle* runtime, Utf8 key, bool in_progress) {
  TellWorklets(runtime, [&](WorkletEvents& events) {
    events.NotifyUserGestureInProgressChange(std::string(key), in_progress);
  });
}

NativeRect HandleHeroOnFrame(RuntimeHandle* runtime, Utf8 key, const NativeRect& from,
                             const NativeRect& to, const NativeRect& current, double progress,
                             uint8_t direction) {
  return AskWorklets(runtime, current, [&](WorkletEvents& events) {
    return events.HandleHeroOnFrame(std::string(key), from, to, current, progress, direction);
  });
}

void HandlePageRoute(RuntimeHandle* runtime, Utf8 key, uint8_t status, double progress) {
  TellWorklets(runtime, [&](WorkletEvents& events) {
    events.HandlePageRoute(std::string(key), status, progress);
  });
}

}  // namespace tarnwell
