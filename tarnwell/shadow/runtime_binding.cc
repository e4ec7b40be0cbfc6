/*
 * Carries events from the runtime to the functions that scripts registered, and requests from
 * scripts to the runtime. The event methods find the target element where there is one, pack the
 * details into plain values and send them through Call to the slot of their kind; Register fills
 * these slots from the script side. The runtime is held weakly, so requests that need it lock it
 * first and have no effect on it once it is gone.
 */
#include "tarnwell/shadow/runtime_binding.h"

#include <span>
#include <string>
#include <utility>

#include "tarnwell/base/logging.h"
#include "tarnwell/base/saturated_cast.h"
#include "tarnwell/css/feature_flags.h"
#include "tarnwell/runtime/http_client.h"
#include "tarnwell/runtime/runtime.h"
#include "tarnwell/shadow/shadow_node.h"

namespace tarnwell::binding {

RuntimeBinding::RuntimeBinding(Runtime& runtime) : runtime_(runtime.GetWeakPtr()) {
  runtime.set_script_events(this);
}

RuntimeBinding::~RuntimeBinding() {
  // The runtime must not go on pointing at a destroyed object. The comparison matters when a newer
  // binding has taken the place meanwhile: that one has to stay and keep receiving events.
  const auto runtime = runtime_.Lock();
  if (runtime && runtime->script_events() == this) runtime->set_script_events(nullptr);
}

void RuntimeBinding::Call(RuntimeCallback callback,
                          std::initializer_list<PlainJSValue> arguments) const {
  // Copies the pointer, so that the call does not depend on the slot, which the script may
  // overwrite from within it. Where nothing is registered the slot is empty and the event is
  // dropped.
  const ScriptFunctionPtr function = callbacks_[static_cast<size_t>(callback)];
  if (function) function->Call(arguments);
}

// --- Kept values ---

uint32_t RuntimeBinding::AddValue(ScriptFunctionPtr value) {
  // Ids count up from 0, and removing a value does not free its id for the next one: after adding
  // 0 and 1 and removing 0, the next id is 2.
  values_[next_value_] = std::move(value);
  return next_value_++;
}

ScriptFunctionPtr RuntimeBinding::GetValue(uint32_t id) const {
  const auto found = values_.find(id);
  return found == values_.end() ? nullptr : found->second;
}

// --- Events ---

namespace {

// For scripts a raw text and a pseudo-element are part of the element that they belong to.
ShadowNode* TargetOf(uint32_t view_tag) {
  ShadowNode* node = ShadowNode::FromViewTag(view_tag);
  if (!node) {
    TARNWELL_LOG(kInfo) << "[Event] shadow node has be released, can not trigger event";
    return nullptr;
  }
  // Goes up one level and no further. A part that has no parent at the moment is its own target.
  const bool is_part = node->type() == ShadowNodeType::kPseudo || node->IsSkippedBySelectors();
  return is_part && node->parent() ? node->parent() : node;
}

PlainJSValue::Array PointsOf(std::span<const TouchPoint> points, bool with_local) {
  PlainJSValue::Array result;
  for (const TouchPoint& point : points) {
    PlainJSValue::Object object{{"identifier", point.identifier}};
    // Without the flag the keys are left out rather than set to 0, so a script can tell missing
    // local coordinates from a touch at the corner.
    if (with_local) {
      object.emplace_back("x", point.x);
      object.emplace_back("y", point.y);
    }
    object.emplace_back("clientX", point.client_x);
    object.emplace_back("clientY", point.client_y);
    object.emplace_back("pageX", point.page_x);
    object.emplace_back("pageY", point.page_y);
    result.emplace_back(std::move(object));
  }
  return result;
}

}  // namespace

void RuntimeBinding::OnTouch(const OwnedTouchEvent& event) {
  ShadowNode* node = TargetOf(event.target);
  if (!node) return;
  // Read from the resolved target: for a touch on a raw text or a pseudo-element with a parent,
  // the flag of that parent decides.
  const bool with_local = node->HasFlag(ShadowNodeFlags::kTouchLocalCoords);
  Call(RuntimeCallback::kTouch,
       {PlainJSValue::Object{{"target", node},
                             {"type", event.type},
                             {"bubbles", event.bubbles},
                             {"cancelable", event.cancelable},
                             {"composed", event.composed},
                             {"timeStamp", event.time_stamp},
                             {"touches", PointsOf(event.touches, with_local)},
                             {"changedTouches", PointsOf(event.changed_touches, with_local)}}});
}

void RuntimeBinding::OnMouse(const OwnedMouseEvent& event) {
  ShadowNode* node = TargetOf(event.target);
  if (!node) return;
  Call(RuntimeCallback::kMouse, {PlainJSValue::Object{{"target", node},
                                                      {"type", event.type},
                                                      {"bubbles", event.bubbles},
                                                      {"cancelable", event.cancelable},
                                                      {"composed", event.composed},
                                                      {"timeStamp", event.time_stamp},
                                                      {"clientX", event.client_x},
                                                      {"clientY", event.client_y},
                                                      {"pageX", event.page_x},
                                                      {"pageY", event.page_y},
                                                      {"screenX", event.screen_x},
                                                      {"screenY", event.screen_y}}});
}

void RuntimeBinding::OnTimings(int32_t page_id, const std::array<double, 5>& times) {
  // Sends six separate arguments, not an object: the page id and then the times in the order of
  // the array.
  Call(RuntimeCallback::kPerformance, {page_id, times[0], times[1], times[2], times[3], times[4]});
}

void RuntimeBinding::OnNavigateBackIntercept(int32_t value) {
  Call(RuntimeCallback::kNavigateBackIntercept, {value});
}

void RuntimeBinding::OnFontFace(int32_t first, int32_t second) {
  Call(RuntimeCallback::kFontFace, {first, second});
}

namespace {

// Pseudo-elements move, too, but are no objects of the scripts.
ShadowNode* MovingElement(uint32_t view_tag) {
  // In contrast to TargetOf, this drops a pseudo-element instead of answering with its host, so a
  // transition of `::before` is not reported as one of the host.
  ShadowNode* node = ShadowNode::FromViewTag(view_tag);
  return node && node->type() != ShadowNodeType::kPseudo ? node : nullptr;
}

}  // namespace

void RuntimeBinding::OnTransition(const AnimationEvent& event) {
  ShadowNode* node = MovingElement(event.target);
  if (!node) return;
  Call(RuntimeCallback::kTransition, {PlainJSValue::Object{{"target", node},
                                                           {"type", event.type},
                                                           {"bubbles", true},
                                                           {"cancelable", true},
                                                           {"composed", true},
                                                           {"propertyName", event.name},
                                                           {"elapsedTime", event.elapsed_time}}});
}

void RuntimeBinding::OnAnimation(const AnimationEvent& event) {
  ShadowNode* node = MovingElement(event.target);
  if (!node) return;
  Call(RuntimeCallback::kAnimation, {PlainJSValue::Object{{"target", node},
                                                          {"type", event.type},
                                                          {"bubbles", true},
                                                          {"cancelable", true},
                                                          {"composed", true},
                                                          {"animationName", event.name},
                                                          {"elapsedTime", event.elapsed_time},
                                                          {"pseudoElement", ""}}});
}

// --- For scripts ---

namespace {

// There is one slot for each kind, so registering again replaces the earlier function. The kind is
// a template argument because each script name needs a native function of its own.
template <RuntimeCallback callback>
void Register(RuntimeBinding& self, const ScriptFunctionPtr& function) {
  self.SetCallback(callback, function);
}

void SetFeatureFlags(RuntimeBinding& self, const UnreadArgument& flags) {
  const auto runtime = self.runtime().Lock();
  if (!runtime) return;
  // Replaces the whole set of flags and does not merge it with an earlier one. Tag rules are
  // shared for the number 1 alone; 0 and 2 both leave that off.
  runtime->set_feature_flags({.default_block_layout = flags["defaultBlockLayout"].ToBoolean(),
                              .default_content_box = flags["defaultContentBox"].ToBoolean(),
                              .enable_image_preload = flags["enableImagePreload"].ToBoolean(),
                              .share_tag_rules = flags["tagNameStyleIsolation"].ToNumber() == 1});
}

void UpdateMapCustomCallout(RuntimeBinding& self, ShadowNode* element, int32_t a, int32_t b,
                            int32_t mode, const PlainJSValue& options) {
  constexpr uint8_t kWithoutPicture = 2;
  // Reads the options now and captures plain copies, so that it does not matter whether the
  // snapshot is ready before this function returns. For the same reason the runtime is captured
  // weakly and locked only when there is something to deliver. A display number beyond the range
  // of int32_t is clamped to it.
  const auto update = [runtime = self.runtime(), a, b, x = options["anchorX"].ToNumber(),
                       y = options["anchorY"].ToNumber(),
                       display = base::SaturatedCast<int32_t>(options["display"].ToNumber())](
                          const std::vector<uint8_t>& picture) {
    if (const auto living = runtime.Lock()) {
      living->delegate()->UpdateMapCustomCallout(a, b, x, y, display, picture);
    }
  };
  // Without an element nothing is sent, not even in the mode that takes no picture of it.
  if (!element) return;
  // The mode is cut to its low byte first, so 2 and 258 both mean that the update goes out at once
  // with an empty picture.
  if (static_cast<uint8_t>(mode) == kWithoutPicture) return update({});
  element->geometry().TakeSnapshotPrivate(ImageByteFormat::kPng, update);
}

void PreloadAssets(RuntimeBinding& self, const PlainJSValue& list) {
  const auto* assets = list.As<PlainJSValue::Array>();
  // A list of the wrong kind throws, and does so even if the runtime is gone, as this check comes
  // first. A wrong entry is merely skipped further down, so that it does not keep the others from
  // loading.
  if (!assets) throw ScriptError{"preloadAssets: invalid data type"};
  const auto runtime = self.runtime().Lock();
  const auto client = runtime ? runtime->GetHttpClient() : nullptr;
  if (!client) return;
  for (const PlainJSValue& asset : *assets) {
    const auto* type = asset["type"].As<std::string>();
    const auto* source = asset["src"].As<std::string>();
    // An entry needs both texts: one without "src" is passed over, and so is one whose type is
    // "video".
    if (!type || !source || (*type != "image" && *type != "font")) continue;
    client->Request(*source, {}, [](const auto&) {});  // It only fills the cache.
  }
}

constexpr ScriptMember kMembers[] = {
    Method<&Register<RuntimeCallback::kTouch>>("registerTouchCallback"),
    Method<&Register<RuntimeCallback::kMouse>>("registerMouseCallback"),
    Method<&Register<RuntimeCallback::kTransition>>("registerTransitionCallback"),
    Method<&Register<RuntimeCallback::kAnimation>>("registerAnimationCallback"),
    Method<&Register<RuntimeCallback::kTriggerEvent>>("registerTriggerEventCallback"),
    Method<&Register<RuntimeCallback::kPerformance>>("registerPerformanceCallback"),
    Method<&Register<RuntimeCallback::kNavigateBackIntercept>>(
        "registerNavigateBackInterceptCallback"),
    Method<[](RuntimeBinding& self, const UnreadArgument& value) {
      // The number goes back to the script, which needs it to fetch the value with getJsValueById
      // and to let go of it with unRegisterJsValue.
      return self.AddValue(value.KeepFor(self));
    }>("registerJsValue", 1, "Failed to execute registerJsValue : 1 argument required", 1),
    Method<[](RuntimeBinding& self, uint32_t id) { self.RemoveValue(id); }>(
        "unRegisterJsValue", 1, "Failed to execute unRegisterJsValue : 1 argument required", 1),
    Method<[](RuntimeBinding& self, uint32_t id) { return self.GetValue(id); }>(
        "getJsValueById", 1, "Failed to execute getJsValueById : 1 argument required", 1),
    Method<&Register<RuntimeCallback::kFontFace>>("registerFontFaceCallback"),
    Method<&SetFeatureFlags>("setFeatureFlags", 1,
                             "Failed to execute setFeatureFlags: 1 argument required", 1),
    Method<&UpdateMapCustomCallout>("updateMapCustomCallout"),
    Method<&PreloadAssets>("preloadAssets"),
};

}  // namespace

// The function given here throws, so scripts make no further object through it and use the one
// that is tied to the runtime.
const ScriptClass RuntimeBinding::kClass{
    "Runtime", {kMembers}, [](ScriptCall&) -> base::RefPtr<qp::BindingBase> {
      throw ScriptError{"use TarnwellGlobal.runtime"};
    }};

}  // namespace tarnwell::binding
