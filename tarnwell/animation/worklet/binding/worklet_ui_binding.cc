/*
 * Gives worklets on the UI thread the native functions with which they ask for frames and timers,
 * change styles, and reach elements and routes. SetupWorkletGlobals puts one module object on the
 * global object, and the script's calls to it land in the free functions listed in kMembers. Those
 * find windows and elements anew at each call, by id, tag or "ref", since a page may go while its
 * worklets still run. Work on layout nodes and widgets goes through Window::RunInIsolate with a
 * reference held by the task, while style changes are handed to the binding's own sync controller.
 */
#include "tarnwell/animation/worklet/binding/worklet_ui_binding.h"

#include <algorithm>
#include <chrono>
#include <string>
#include <tuple>

#include "tarnwell/animation/worklet/animated_nodes.h"
#include "tarnwell/animation/worklet/binding/worklet_functions.h"
#include "tarnwell/animation/worklet/worklet_animation_controller.h"
#include "tarnwell/base/saturated_cast.h"
#include "tarnwell/css/developer_log.h"
#include "tarnwell/jsbinding/binding_class.h"
#include "tarnwell/jsbinding/value_conversion.h"
#include "tarnwell/renderer/router.h"
#include "tarnwell/runtime/runtime.h"
#include "tarnwell/widgets/scroll_view.h"
#include "tarnwell/widgets/snapshot.h"
#include "tarnwell/widgets/widget_manager.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

namespace {

using binding::Method;
using binding::PlainJSValue;
using binding::ScriptCall;
using binding::ScriptClass;
using binding::ScriptError;
using binding::ScriptMember;

// `workletUIModule`. UI thread.
class WorkletUIBinding final : public qp::BindingBase {
 public:
  explicit WorkletUIBinding(WorkletEnvironment& environment)
      : sync_(environment.task_runners.ui, environment.task_runners.js) {}

  static const ScriptClass kClass;
  const ScriptClass* script_class() const override { return &kClass; }

  SyncStyleCommandController& sync() { return sync_; }

 private:
  SyncStyleCommandController sync_;
};

// Null if there is none, or the runtime has ended.
std::shared_ptr<Window> WindowOf(ScriptCall& call, int32_t id) {
  // The lock gives the caller a strong pointer, so the window can't go in the middle of the call.
  // Callers have to test it for null.
  const Runtime* runtime = call.runtime();
  return runtime ? runtime->GetWindow(id).window.lock() : nullptr;
}

// --- Frames ---

// A function that asks for two more of its kind each time would soon have all windows wait.
bool HasRoomForAnother(size_t waiting) {
  // Compared before the new function is added: with 9,999 waiting there is room for one more, with
  // 10,000 there is none. Callers bring their own counts, so the frames of each window and the
  // timers of the thread are limited apart.
  constexpr size_t kMost = 10'000;
  if (waiting < kMost) return true;
  css::TellDeveloper(css::DeveloperLogLevel::kError,
                     "10000 functions of worklets wait for a frame or a timer; more are left out");
  return false;
}

// Gives the id that cancelFrame takes, or a bare Native() value if nothing was added. The function
// is taken as the raw V8 value, because Keep has to hold it past this call.
PlainJSValue RequestFrame(WorkletUIBinding&, ScriptCall& call) {
  const auto window = WindowOf(call, call.Argument<int32_t>(0));
  if (!window || !HasRoomForAnother(window->worklets().requested_frames())) {
    return PlainJSValue::Native();
  }
  return window->worklets().AddRequestFrame(
      WorkletBridge::Current().Keep(qp::V8Arguments(call)[1]));
}

void CancelFrame(WorkletUIBinding&, ScriptCall& call) {
  const auto id = call.Argument<int32_t>(1);
  if (const auto window = WindowOf(call, call.Argument<int32_t>(0))) {
    window->worklets().RemoveRequestFrame(id);
  }
}

// The division comes before the conversion to double, so an integral count of nanoseconds loses
// its fraction: 2,999,999 gives 2.
double GetCurrentTime(WorkletUIBinding&) {
  return static_cast<double>(base::TimePoint::Now().nanoseconds() / 1'000'000);
}

// --- Styles ---

void UpdateStyle(WorkletUIBinding& self, uint32_t view_tag, const std::string& text) {
  WorkletUI* ui = WorkletBridge::Current().ui();
  if (!ui) return;
  const auto node = ui->nodes.find(view_tag);
  if (node == ui->nodes.end()) return;
  // A reference of its own, so the chain outlives UpdateNodeStyle even if its entry in `nodes` is
  // erased meanwhile.
  const base::RefPtr<WidgetManager> chain = node->second;
  if (auto command = UpdateNodeStyle(*chain, text)) self.sync().AddSyncStyleTask(*command);
}

// --- Elements ---

// Null if it has gone, or the script gave something else.
WidgetManager* ChainOf(const std::shared_ptr<Window>& window, uint32_t view_tag) {
  // The pointer given back is owned by the window's map, so it is good only while the caller holds
  // the window and the entry stays.
  if (!window) return nullptr;
  const auto found = window->operation_widgets.find(view_tag);
  return found == window->operation_widgets.end() ? nullptr : found->second.get();
}

// The script gets its answer at once, so the rect counts only if the task has run by the time
// RunInIsolate returns. An element that has gone gives the default NativeRect; a chain without a
// layout node throws.
PlainJSValue GetBoundingClientRect(WorkletUIBinding&, const AnimatedRefBinding* element) {
  // Shared, for a window whose isolate has ended keeps the question.
  const auto rect = std::make_shared<NativeRect>();
  const auto window = element ? element->ref.window.window.lock() : nullptr;
  if (WidgetManager* chain = element ? ChainOf(window, element->ref.view_tag) : nullptr) {
    YogaNode* node = chain->layout_node();
    if (!node) throw ScriptError{"Measure fail: can not find node"};
    // The reference keeps the node but not its script object, so that is asked for, and tested,
    // only inside the isolate.
    window->RunInIsolate([node = base::RefPtr(node), rect](Window& window) {
      const ObjectOrNull object = node->object();
      if (object) *rect = window.data()->slots.Call<Slot::kGetBoundingClientRect>(object);
    });
  }
  return ObjectOfRect(*rect);
}

// The element's own widget, inside its window. Nothing happens if one of them has gone; another
// kind of widget is an error, if there is a complaint.
template <class W>
void WithWidget(const std::shared_ptr<Window>& window, uint32_t view_tag, WidgetType type,
                const char* complaint, const std::function<void(W&)>& task) {
  WidgetManager* chain = ChainOf(window, view_tag);
  if (!chain) return;
  Widget* widget = chain->Get(WidgetIdentifier::kConcreteWidget);
  // This test is what the static_cast below rests on: W must be the class that belongs to `type`.
  // It comes before the task is handed over, so the error reaches the worklet that called.
  if (!widget || widget->type() != type) {
    if (complaint) throw ScriptError{complaint};
    return;
  }
  window->RunInIsolate(
      [task, widget = base::RefPtr(widget)](Window&) { task(static_cast<W&>(*widget)); });
}

void ScrollTo(WorkletUIBinding&, const AnimatedRefBinding* element, const PlainJSValue& options) {
  if (!element) return;
  // Null if the easing is missing or not a string; it then becomes an empty string.
  const std::string* easing = options["easingFunction"].As<std::string>();
  // Holds copies, since the task can't rely on `options` still being there. The saturating cast
  // turns a duration of -20 into 0, where a plain conversion of a negative number to unsigned
  // would be undefined.
  const ScrollToOptions where{
      .offset = static_cast<float>(options["offset"].ToNumber()),
      .animated = options["animated"].ToBoolean(),
      .duration_ms = base::SaturatedCast<uint32_t>(options["duration"].ToNumber()),
      .easing = easing ? *easing : std::string()};
  WithWidget<ScrollView>(element->ref.window.window.lock(), element->ref.view_tag,
                         WidgetType::kScrollView,
                         "ScrollviewContext.scrollTo fail: can not find ScrollView node",
                         [where](ScrollView& view) { view.ApplyScrollTo(where); });
}

// Of a "ref" and a word, or of a window, a view tag and an object with the word.
void SnapshotChangeMode(WorkletUIBinding&, ScriptCall& call) {
  // Only three arguments with an object at the end count as the second form: (1, 7, {mode:
  // "picture"}) means tag 7 in window 1. Everything else is read as a "ref" and a word, and ends
  // at the next test if the first argument gives no element.
  const bool by_tag = call.count() == 3 && call.Kind(2) == binding::ValueKind::kObject;
  const auto* element = by_tag ? nullptr : call.Argument<AnimatedRefBinding*>(0);
  if (!by_tag && !element) return;
  const PlainJSValue mode =
      by_tag ? call.Argument<PlainJSValue>(2)["mode"] : call.Argument<PlainJSValue>(1);
  const auto window =
      by_tag ? WindowOf(call, call.Argument<int32_t>(0)) : element->ref.window.window.lock();
  const uint32_t view_tag = by_tag ? call.Argument<uint32_t>(1) : element->ref.view_tag;
  const std::string* word = mode.As<std::string>();
  // Another word, or a value that is no string, turns snapshotting off rather than being refused.
  const bool is_picture = word && *word == "picture";
  WithWidget<Snapshot>(
      window, view_tag, WidgetType::kSnapshot,
      by_tag ? nullptr : "SnapshotContext.changeMode fail: can not find Snapshot node",
      [is_picture](Snapshot& snapshot) { snapshot.ApplyAllowSnapshotting(is_picture); });
}

// --- Routes ---

template <auto operation>
void ToRouter(WorkletUIBinding&, ScriptCall& call) {
  const Runtime* runtime = call.runtime();
  if (!runtime) return;
  const WindowRef window = runtime->GetWindow(call.Argument<int32_t>(0));
  // The lock only asks whether the window is still there; the operation gets the WindowRef, not
  // the strong pointer.
  if (window.window.lock()) operation(window);
}

void UpdateAnimationController(WorkletUIBinding&, ScriptCall& call) {
  const Runtime* runtime = call.runtime();
  if (!runtime) return;
  const WindowRef window = runtime->GetWindow(call.Argument<int32_t>(0));
  const auto which = call.Argument<int32_t>(1);
  const auto value = call.Argument<double>(2);
  if (window.window.lock()) Router::UpdateAnimationController(window, which, value);
}

void SetGlobalConsole(WorkletUIBinding&, ScriptCall& call) {
  if (call.count() == 1 && WorkletBridge::Current().ui()) {
    WorkletBridge::Current().ui()->SetConsole(qp::V8Arguments(call)[0]);
  }
}

// RequestFrame reads its second argument without a look at the count, so it relies on the 2 given
// here.
constexpr ScriptMember kMembers[] = {
    Method<&RequestFrame>("requestFrame", 2,
                          "Failed to execute requestFrame : 2 argument required"),
    Method<&CancelFrame>("cancelFrame", 2, "Failed to execute cancelFrame : 2 argument required"),
    Method<&GetCurrentTime>("getCurrentTime"),
    Method<&UpdateStyle>("updateNodeStyle", 2,
                         "Failed to execute updateNodeStyle : 2 argument required"),
    Method<&SetGlobalConsole>("setGlobalConsole"),
    Method<&ToRouter<&Router::StartUserGesture>>("startUserGesture"),
    Method<&ToRouter<&Router::StopUserGesture>>("stopUserGesture"),
    Method<&ToRouter<&Router::NavigatorPop>>("navigatorPop"),
    Method<&UpdateAnimationController>("updateAnimationController"),
    Method<&SnapshotChangeMode>("snapshotChangeMode"),
    Method<&GetBoundingClientRect>("getBoundingClientRect"),
    Method<&ScrollTo>("scrollTo"),
};

const ScriptClass WorkletUIBinding::kClass{"WorkletUIBinding", {kMembers}};

// Without an id, so nobody can take it back.
void SetTimeout(const v8::FunctionCallbackInfo<v8::Value>& info) {
  const qp::IsolateData* data = qp::IsolateData::Of(info.GetIsolate());
  if (info.Length() == 0 || !data || !data->worklets) return;
  // The conversion may run script, such as a valueOf that throws. Nothing is scheduled then, and
  // the exception is left to the caller. A missing delay reads as undefined and gives 0.
  const v8::Maybe<int64_t> delay = info[1]->IntegerValue(data->context());
  if (delay.IsNothing()) return;
  static thread_local size_t waiting = 0;  // They run on this thread, or end with it.
  if (!HasRoomForAnother(waiting)) return;
  ++waiting;
  // 31,536,000,000 milliseconds, more than 32 bits hold, hence the int64_t in the first factor.
  // The clamp below turns -5 into 0 and keeps huge delays from overflowing when a point in time is
  // computed.
  constexpr int64_t kYear = int64_t{1000} * 60 * 60 * 24 * 365;
  data->worklets->environment()->task_runners.ui->PostDelayedTask(
      [callback = data->worklets->Keep(info[0])] {
        // Further arguments given to setTimeout are not handed on.
        callback->Call({});
        --waiting;  // Not earlier: who asks for the next one here would always take the last place.
      },
      std::chrono::milliseconds(std::clamp<int64_t>(delay.FromJust(), 0, kYear)));
}

}  // namespace

// The order matters in one place: the module gets its constructors before it is set on the global
// object, so script finds it complete. Those constructors are properties of this one object, not
// members of the class.
void SetupWorkletGlobals(WorkletUI& ui) {
  WorkletBridge& bridge = ui.bridge();
  const v8::Local<v8::Context> context = bridge.context();
  v8::Isolate* isolate = ui.data().isolate();
  // The result of Set is dropped, so a name that can't be set is simply absent for worklets.
  const auto set = [&](v8::Local<v8::Object> object, const char* name, v8::Local<v8::Value> value) {
    std::ignore = object->Set(context, bridge.Text(name), value);
  };
  const v8::Local<v8::Object> global = context->Global();
  set(global, "_WORKLET", v8::True(isolate));
  set(global, "_frameTimestamp", v8::Undefined(isolate));
  set(global, "jsThis", v8::Object::New(isolate));
  set(global, "setTimeout", v8::Function::New(context, SetTimeout).ToLocalChecked());
  set(global, "WorkletUIBinding", ui.data().ConstructorOf(WorkletUIBinding::kClass));

  const auto module = ui.data()
                          .ObjectOf(*base::MakeRefCounted<WorkletUIBinding>(*bridge.environment()))
                          .As<v8::Object>();
  set(module, "MutableValue", ui.data().ConstructorOf(MutableValueBinding::kClass));
  set(module, "FrozenObject", ui.data().ConstructorOf(FrozenObjectBinding::kClass));
  set(module, "HostFunction", ui.data().ConstructorOf(HostFunctionBinding::kClass));
  set(global, "workletUIModule", module);
}

}  // namespace tarnwell
