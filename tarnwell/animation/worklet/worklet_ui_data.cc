/*
 * Turns native events into plain values for the script handlers of a page and reads their answers
 * back. The methods build their argument and pass it to ProcessEvent(), which finds the handler by
 * its key. Where an answer counts, it has to be of the expected type; otherwise the caller gets a
 * neutral result: the gesture is accepted, the velocity or rectangle stays as it was, or the size
 * is NaN.
 */
#include "tarnwell/animation/worklet/worklet_ui_data.h"

#include <cmath>
#include <limits>
#include <span>
#include <utility>

#include "tarnwell/renderer/exports.h"

namespace tarnwell {

using binding::PlainJSValue;

// The six names are those that HandleHeroOnFrame() reads back, so a handler may return a rectangle
// it was given.
PlainJSValue::Object ObjectOfRect(const NativeRect& rect) {
  return {{"left", rect.left},     {"top", rect.top},     {"right", rect.right},
          {"bottom", rect.bottom}, {"width", rect.width}, {"height", rect.height}};
}

PlainJSValue WorkletUIData::ProcessEvent(const std::string& key, PlainJSValue event) const {
  const auto found = handlers_.find(key);
  // A missing handler and a null one look the same to the caller: both give an empty value, which
  // is neither a boolean nor a number.
  if (found == handlers_.end() || !found->second) return {};
  const binding::ScriptFunctionPtr handler = found->second;  // It may take itself away.
  return handler->CallForValue({std::move(event)}, binding::ScriptFunction::This::kGlobal)
      .value_or(PlainJSValue());
}

namespace {

// Which of a gesture's numbers a handler sees.
struct GestureNumber {
  const char* name;
  // A place in GestureEvent::values, whose meaning depends on the gesture: index 2 is velocityX
  // for a press, focalDeltaX for a scale and pressure for a force press.
  int index;
};
constexpr GestureNumber kPlace[] = {{"absoluteX", 0}, {"absoluteY", 1}};
constexpr GestureNumber kPress[] = {{"absoluteX", 0},    {"absoluteY", 1}, {"translationX", 4},
                                    {"translationY", 5}, {"velocityX", 2}, {"velocityY", 3}};
constexpr GestureNumber kDrag[] = {{"absoluteX", 0}, {"absoluteY", 1}, {"velocityX", 2},
                                   {"velocityY", 3}, {"deltaX", 4},    {"deltaY", 5}};
constexpr GestureNumber kScale[] = {{"focalX", 0},        {"focalY", 1},   {"focalDeltaX", 2},
                                    {"focalDeltaY", 3},   {"scale", 6},    {"horizontalScale", 7},
                                    {"verticalScale", 8}, {"rotation", 9}, {"velocityX", 4},
                                    {"velocityY", 5}};
// kGestures below has to list these in the order of GestureType, as the type serves as the index.
// Types that show the same numbers share a list.
constexpr GestureNumber kForce[] = {{"absoluteX", 0}, {"absoluteY", 1}, {"pressure", 2}};
// By GestureType.
constexpr std::span<const GestureNumber> kGestures[] = {kPlace, kPlace, kPress, kDrag,
                                                        kScale, kForce, kDrag,  kDrag};

// Members keep the order in which they are added, so isDrag comes after the deltas if there are
// any. The events for the start and the end of a scroll leave the deltas out.
PlainJSValue::Object DetailOf(const ScrollReport& report, bool with_delta) {
  PlainJSValue::Object detail{{"scrollLeft", report.scroll_left},
                              {"scrollTop", report.scroll_top},
                              {"scrollWidth", report.scroll_width},
                              {"scrollHeight", report.scroll_height}};
  if (with_delta) {
    detail.emplace_back("deltaX", report.delta_x);
    detail.emplace_back("deltaY", report.delta_y);
  }
  detail.emplace_back("isDrag", report.is_drag);
  return PlainJSValue::Object{{"detail", std::move(detail)}};
}

}  // namespace

void WorkletUIData::HandleGestureEvent(const std::string& key, GestureType type,
                                       const GestureEvent& event) {
  PlainJSValue::Object object;
  // A type beyond the eight entries has no numbers to show; its handler is still called, with an
  // empty object.
  if (const auto kind = static_cast<size_t>(type); kind < std::size(kGestures)) {
    object.emplace_back("state", event.state);
    for (const auto& [name, index] : kGestures[kind])
      object.emplace_back(name, event.values[index]);
    if (type == GestureType::kScale) object.emplace_back("pointerCount", event.pointer_count);
  }
  ProcessEvent(key, std::move(object));
}

// Only a boolean decides.
bool WorkletUIData::ShouldAcceptGesture(const std::string& key) {
  const PlainJSValue answer = ProcessEvent(key, PlainJSValue::Native());
  // The pointer leads into answer, which therefore has to be a local that outlives it. It is null
  // for another type or without a handler, and then the gesture is accepted.
  const bool* accepts = answer.As<bool>();
  return !accepts || *accepts;
}

bool WorkletUIData::ShouldGestureResponse(const std::string& key,
                                          const NativeOriginalPointerEvent& event) {
  const PlainJSValue answer =
      ProcessEvent(key, PlainJSValue::Object{{"identifier", event.identifier},
                                             {"type", event.type},
                                             {"deltaX", event.delta_x},
                                             {"deltaY", event.delta_y},
                                             {"localX", event.local_x},
                                             {"localY", event.local_y},
                                             {"clientX", event.client_x},
                                             {"clientY", event.client_y},
                                             {"radiusX", event.radius_x},
                                             {"radiusY", event.radius_y},
                                             {"rotationAngle", event.rotation_angle},
                                             {"tilt", event.tilt},
                                             {"force", event.force},
                                             {"timeStamp", event.time_stamp}});
  // The same rule as in ShouldAcceptGesture(): only an explicit false refuses.
  const bool* responds = answer.As<bool>();
  return !responds || *responds;
}

double WorkletUIData::AdjustDecelerationVelocity(const std::string& key, double velocity) {
  // The handler gets the bare velocity, not an object. If it answers false to 1.5, the result is
  // still 1.5.
  const PlainJSValue answer = ProcessEvent(key, velocity);
  const double* adjusted = answer.As<double>();
  return adjusted ? *adjusted : velocity;
}

void WorkletUIData::NotifyUserGestureInProgressChange(const std::string& key, bool in_progress) {
  ProcessEvent(key, PlainJSValue::Object{{"value", in_progress}});
}

NativeRect WorkletUIData::HandleHeroOnFrame(const std::string& key, const NativeRect& from,
                                            const NativeRect& to, const NativeRect& current,
                                            double progress, uint8_t direction) {
  const PlainJSValue answer =
      ProcessEvent(key, PlainJSValue::Object{{"begin", ObjectOfRect(from)},
                                             {"end", ObjectOfRect(to)},
                                             {"current", ObjectOfRect(current)},
                                             {"progress", progress},
                                             {"direction", direction}});
  // What isn't a number stays as it is, or NaN would reach the layout.
  const auto side = [&](const char* name, double otherwise) {
    // Each side is judged alone: if current has left 1 and height 6, an answer with only a left of
    // 5 moves left to 5 and keeps the height. Infinity is turned down like NaN.
    const double* number = answer[name].As<double>();
    return number && std::isfinite(*number) ? *number : otherwise;
  };
  // No side is worked out from another, so a handler that changes left and right has to give the
  // width as well.
  return {.left = side("left", current.left),
          .top = side("top", current.top),
          .right = side("right", current.right),
          .bottom = side("bottom", current.bottom),
          .width = side("width", current.width),
          .height = side("height", current.height)};
}

void WorkletUIData::HandlePageRoute(const std::string& key, uint8_t status, double progress) {
  ProcessEvent(key, PlainJSValue::Object{{"value", progress}, {"status", status}});
}

void WorkletUIData::DispatchScrollViewOnScrollStartEvent(const ScrollReport& report,
                                                         const std::string& key) {
  ProcessEvent(key, DetailOf(report, false));
}
void WorkletUIData::DispatchScrollViewOnScrollEvent(const ScrollReport& report,
                                                    const std::string& key) {
  ProcessEvent(key, DetailOf(report, true));
}
void WorkletUIData::DispatchScrollViewOnScrollEndEvent(const ScrollReport& report,
                                                       const std::string& key) {
  ProcessEvent(key, DetailOf(report, false));
}

double WorkletUIData::DispatchScrollViewComputeContentSizeCallback(int32_t first, int32_t last,
                                                                   const std::string& key) {
  const PlainJSValue answer =
      ProcessEvent(key, PlainJSValue::Object{{"firstIndex", first}, {"lastIndex", last}});
  const double* size = answer.As<double>();
  // Zero could be a real size, so NaN says that there is no answer. Callers have to test it with
  // isnan, as NaN equals nothing, not even itself.
  return size ? *size : std::numeric_limits<double>::quiet_NaN();
}

void WorkletUIData::DispatchSwiperViewOnScrollEvent(bool vertical, double delta, uint8_t state,
                                                    const std::string& key) {
  // The delta goes to one axis and the other gets 0: a vertical delta of 3 arrives as dx 0 and dy
  // 3.
  ProcessEvent(key,
               PlainJSValue::Object{{"detail", PlainJSValue::Object{{"dx", vertical ? 0 : delta},
                                                                    {"dy", vertical ? delta : 0},
                                                                    {"state", state}}}});
}

void WorkletUIData::DispatchDraggableSheetOnScrollEvent(double pixels, double size,
                                                        const std::string& key) {
  // Both numbers lie at the top of the object, not under detail as in the scroll events.
  ProcessEvent(key, PlainJSValue::Object{{"pixels", pixels}, {"size", size}});
}

void WorkletUIData::DispatchOnKeyboardStatusChanged(double height, double page_bottom_padding,
                                                    const std::string& key) {
  // A handler finds both numbers under detail, the height as event.detail.height.
  ProcessEvent(key, PlainJSValue::Object{{"detail", PlainJSValue::Object{{"height", height},
                                                                         {"pageBottomPadding",
                                                                          page_bottom_padding}}}});
}

}  // namespace tarnwell
