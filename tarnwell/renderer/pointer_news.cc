#include "tarnwell/renderer/pointer_news.h"

#include <string>
#include <utility>

#include "tarnwell/renderer/exports.h"
#include "tarnwell/renderer/handles.h"
#include "tarnwell/widgets/widget.h"

namespace tarnwell {
namespace {

// Of the same finger on the same element.
bool IsNextStep(const OwnedTouchEvent& last, const OwnedTouchEvent& next) {
  const auto finger_of = [](const OwnedTouchEvent& event) {
    return event.changed_touches.empty() ? 0 : event.changed_touches[0].identifier;
  };
  return last.type == "touchmove" && next.type == "touchmove" && last.target == next.target &&
         finger_of(last) == finger_of(next);
}

}  // namespace

// Empty: they hear nothing.
Utf8 PointerNews::TypeForScripts(const TouchEvent& event, bool is_animating) {
  if (event.changed_touches.empty()) return is_animating ? Utf8() : event.type;
  const int64_t finger = event.changed_touches[0].identifier;
  if (event.type == "touchstart") {
    unheard_.erase(finger);
    if (is_animating) unheard_.insert(finger);
  }
  if (unheard_.contains(finger)) return {};
  if (!is_animating) return event.type;
  return event.type == "touchmove" ? Utf8() : "touchcancel";
}

void PointerNews::Tell(const RuntimeHandle* runtime, const TouchEvent& event, bool is_animating) {
  const Utf8 type = TypeForScripts(event, is_animating);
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
  if (type != "touchmove") mouse_moves_.Pause();
  touches_.Tell(std::move(owned), IsNextStep, [runtime](const auto& take) {
    TellScripts(runtime, [take](ScriptEvents& events) { events.OnTouch(take()); });
  });
}

void PointerNews::Tell(const RuntimeHandle* runtime, const MouseEvent& event) {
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
  mouse_moves_.Tell(std::move(owned), is_same_target, [runtime](const auto& take) {
    TellScripts(runtime, [take](ScriptEvents& events) { events.OnMouse(take()); });
  });
}

}  // namespace tarnwell
