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
      .touches = {event.touches.begin(), event.touches.end()},
      .changed_touches = {event.changed_touches.begin(), event.changed_touches.end()},
      .type = std::string(type),
      .time_stamp = event.time_stamp,
      .bubbles = event.bubbles,
      .cancelable = event.cancelable,
      .composed = event.composed};
  const uint32_t target = event.target->view_tag();
  const auto renew = [&](OwnedTouchEvent& last) {
    const bool same = owned.type == "touchmove" && last.type == owned.type &&
                      last.target == target &&
                      last.changed_touches[0].identifier == owned.changed_touches[0].identifier;
    if (same) last = std::move(owned);
    return same;
  };
  owned.target = target;
  if (window->last_touch && window->last_touch->Renew(renew)) return;
  if (type != "touchmove") window->last_mouse = nullptr;  // What comes next is heard later.
  window->last_touch = std::make_shared<base::OnItsWay<OwnedTouchEvent>>(std::move(owned));
  TellScripts(runtime, [touch = window->last_touch](ScriptEvents& events) {
    const OwnedTouchEvent event = touch->Take();
    events.OnTouch(event.target, event);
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
  const auto renew = [&](OwnedMouseEvent& last) {
    const bool same = last.target == owned.target && last.type == owned.type;
    if (same) last = std::move(owned);
    return same;
  };
  if (window->last_mouse && window->last_mouse->Renew(renew)) return;
  window->last_mouse = std::make_shared<base::OnItsWay<OwnedMouseEvent>>(std::move(owned));
  TellScripts(runtime, [mouse = window->last_mouse](ScriptEvents& events) {
    const OwnedMouseEvent event = mouse->Take();
    events.OnMouse(event.target, event);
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
