#include <memory>
#include <string>

#include "tarnwell/renderer/exports.h"
#include "tarnwell/renderer/handles.h"
#include "tarnwell/renderer/router.h"
#include "tarnwell/runtime/runtime.h"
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

std::shared_ptr<Window> WindowOf(Peer target) {
  return target ? target->surroundings().window.window.lock() : nullptr;
}

}  // namespace

// --- To the scripts ---

void HandleTouchEvent(RuntimeHandle* runtime, const TouchEvent& event) {
  const auto window = WindowOf(event.target);
  if (!window) return;
  const bool is_animating = WithRuntime(
      runtime, [&](Runtime& runtime) { return runtime.router().IsAnimating(window->id()); });
  window->pointer_news().Tell(runtime, event, is_animating);
}

void HandleMouseEvent(RuntimeHandle* runtime, const MouseEvent& event) {
  if (const auto window = WindowOf(event.target)) window->pointer_news().Tell(runtime, event);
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
