#include <node.h>

#include <algorithm>
#include <string>
#include <utility>

#include "tarnwell/base/logging.h"
#include "tarnwell/css/css_color.h"
#include "tarnwell/jsbinding/binding_class.h"
#include "tarnwell/jsbinding/isolate_data.h"
#include "tarnwell/jsbinding/value_conversion.h"
#include "tarnwell/platform/devtools/devtools_shell.h"
#include "tarnwell/runtime/runtime_delegate.h"

// The shell's 30 methods.
namespace tarnwell {

namespace {

using binding::Method;
using binding::ScriptCall;
using binding::ScriptError;
using binding::ScriptMember;
using binding::UnreadArgument;
using binding::ValueKind;

// --- Callbacks ---

// In the order of HostCallback.
constexpr const char* kSetterTexts[] = {
    "SetNotifyBootstrapDoneCallback expects a function argument",
    "SetNotifyWindowReadyCallback expects a function argument",
    "SetNotifyRouteDoneCallback expects a function argument",
    "SetNavigateBackCallback expects a function argument",
    "SetNavigateBackDoneCallback expects a function argument",
    "SetLoadResourceCallback expects a function argument",
    "SetLoadResourceAsyncCallback expects a function argument",
    "SetHttpRequestCallback expects a function argument",
    "SetSendLogCallback expects a function argument",
};

template <HostCallback callback>
void SetCallback(DevtoolsShell& shell, ScriptCall& call) {
  if (call.Kind(0) != ValueKind::kFunction) {
    throw ScriptError{kSetterTexts[static_cast<size_t>(callback)]};
  }
  shell.SetCallback(callback, call.Argument<binding::ScriptFunctionPtr>(0));
}

template <HostCallback callback>
constexpr ScriptMember Setter(const char* name) {
  return Method<&SetCallback<callback>>(name, 1, kSetterTexts[static_cast<size_t>(callback)], 1);
}

// --- Windows ---

std::unique_ptr<SharedFrameBuffer> FrameBufferOf(v8::Local<v8::Value> value) {
  const auto [store, bytes] = qp::BufferRangeOf(value);
  if (store && store->IsResizableByUserJavaScript()) {
    throw ScriptError{"array_buffer must not be resizable"};
  }
  return std::make_unique<SharedFrameBuffer>(bytes, store);
}

void CreateWindow(DevtoolsShell& shell, ScriptCall& call) {
  FlutterWindow::Params params{.id = call.Argument<int32_t>(0),
                               .bundle = call.Argument<std::string>(1),
                               .width = call.Argument<int32_t>(2),
                               .height = call.Argument<int32_t>(3),
                               .device_pixel_ratio = static_cast<float>(call.Argument<double>(4)),
                               .hide = call.Argument<bool>(5),
                               .addon_path = call.Argument<std::string>(7)};
  shell.CreateWindow(std::move(params), FrameBufferOf(qp::V8Arguments(call)[6]));
}

void SetSafeAreaEdgeInsets(DevtoolsShell& shell, double left, double top, double right,
                           double bottom) {
  const EdgeInsets insets{static_cast<float>(left), static_cast<float>(top),
                          static_cast<float>(right), static_cast<float>(bottom)};
  TARNWELL_LOG(kInfo) << "call SetSafeAreaEdgeInsets , left=" << insets.left
                      << ", top=" << insets.top << ", right=" << insets.right
                      << ", bottom=" << insets.bottom << "\n";
  shell.embedder().SetSafeAreaInsets(insets);
}

// --- Answers ---

void NotifyResourceLoad(DevtoolsShell& shell, int32_t request_id, const UnreadArgument& data) {
  shell.embedder().NotifyResourceLoad(request_id, qp::GetBytes(qp::ValueOf(data)));
}

// Hosts pass their own response along as the fourth one, which leads to half of the process.
void NotifyHttpRequestComplete(DevtoolsShell& shell, int32_t request_id, int32_t /*second*/,
                               int32_t /*first*/, const UnreadArgument&,
                               const UnreadArgument& body) {
  shell.embedder().NotifyHttpRequestComplete(request_id, qp::GetBytes(qp::ValueOf(body)));
}

// --- Input ---

template <auto dispatch>
void DispatchAt(DevtoolsShell& shell, int32_t window_id, double x, double y) {
  if (const FlutterWindow* window = shell.GetWindow(window_id)) {
    dispatch(window->window(), x * window->factor(), y * window->factor());
  }
}

void DispatchTouchCancel(DevtoolsShell& shell, int32_t window_id) {
  if (const FlutterWindow* window = shell.GetWindow(window_id)) {
    engine::FlutterDesktopDispatchTouchCancelEvent(window->window());
  }
}

void DispatchWheel(DevtoolsShell& shell, int32_t window_id, double x, double y, double delta_x,
                   double delta_y) {
  if (const FlutterWindow* window = shell.GetWindow(window_id)) {
    engine::FlutterDesktopDispatchWheelEvent(window->window(), x * window->factor(),
                                             y * window->factor(), delta_x, delta_y);
  }
}

void DispatchChar(DevtoolsShell& shell, int32_t window_id, uint32_t code_point) {
  if (const FlutterWindow* window = shell.GetWindow(window_id)) {
    engine::FlutterDesktopDispatchCharEvent(window->window(), code_point);
  }
}

void DispatchKeyboard(DevtoolsShell& shell, int32_t window_id, int32_t key, int32_t scan_code,
                      int32_t action, int32_t modifiers) {
  if (const FlutterWindow* window = shell.GetWindow(window_id)) {
    engine::FlutterDesktopDispatchKeyboardEvent(window->window(), key, scan_code, action,
                                                modifiers);
  }
}

// --- Routes ---

RuntimeDelegate& RuntimeOf(DevtoolsShell& shell, const char* method) {
  RuntimeDelegate* runtime = shell.embedder().runtime();
  if (!runtime) throw ScriptError{std::string(method) + ": no window is ready yet"};
  return *runtime;
}

// Reads that one property: the object may lead to the page, or inherit its colour.
std::shared_ptr<PageConfig> GetPageConfig(const UnreadArgument& options) {
  auto config = std::make_shared<PageConfig>();
  const v8::Local<v8::Value> object = qp::ValueOf(options);
  if (!object->IsObject()) return config;
  v8::Isolate* isolate = v8::Isolate::GetCurrent();
  v8::Local<v8::Value> color;
  if (!object.As<v8::Object>()
           ->Get(isolate->GetCurrentContext(), qp::FromUtf8(isolate, "backgroundColorContent"))
           .ToLocal(&color)) {
    throw ScriptError{};
  }
  if (!color->IsNullOrUndefined()) config->background = css::ParseColor(qp::ToText(isolate, color));
  return config;
}

// Tells the host when the framework has done it.
base::Closure TellDone(DevtoolsShell& shell, int32_t task_id) {
  return [embedder = &shell.embedder(), task_id] {
    embedder->Tell(HostCallback::kRouteDone, task_id);
  };
}

using Notify = void (RuntimeDelegate::*)(int32_t, int32_t, RuntimeDelegate::PageConfigPtr,
                                         base::Closure);

struct Name {
  constexpr Name(const char* text) {
    std::copy_n(text, std::char_traits<char>::length(text), value);
  }
  char value[32] = {};
};

template <Notify notify, Name name>
void NotifyWithTask(DevtoolsShell& shell, int32_t window_id, int32_t page_id, int32_t task_id,
                    const UnreadArgument& options) {
  auto config = GetPageConfig(options);
  RuntimeDelegate& runtime = RuntimeOf(shell, name.value);
  TARNWELL_LOG(kInfo) << "call " << name.value << " window_id=" << window_id
                      << ", page_id=" << page_id << ", task_id=" << task_id << "\n";
  (runtime.*notify)(window_id, page_id, std::move(config), TellDone(shell, task_id));
}

template <Notify notify, Name name>
void NotifyPage(DevtoolsShell& shell, int32_t window_id, int32_t page_id,
                const UnreadArgument& options) {
  auto config = GetPageConfig(options);
  RuntimeDelegate& runtime = RuntimeOf(shell, name.value);
  TARNWELL_LOG(kInfo) << "call " << name.value << " window_id=" << window_id
                      << ", page_id=" << page_id << "\n";
  (runtime.*notify)(window_id, page_id, std::move(config), TellDone(shell, 0));
}

void NotifyNavigateBack(DevtoolsShell& shell, int32_t window_id, int32_t page_id, int32_t delta,
                        bool animated, int32_t task_id) {
  RuntimeDelegate& runtime = RuntimeOf(shell, "NotifyNavigateBack");
  TARNWELL_LOG(kInfo) << "call NotifyNavigateBack window_id=" << window_id
                      << ", page_id=" << page_id << ", calculated_delta=" << delta
                      << ", animated=" << animated << ", task_id=" << task_id << "\n";
  runtime.NotifyNavigateBack(window_id, page_id, delta, animated, TellDone(shell, task_id));
}

void OnPlatformBrightnessChanged(DevtoolsShell& shell, int32_t brightness) {
  RuntimeDelegate& runtime = RuntimeOf(shell, "OnPlatformBrightnessChanged");
  TARNWELL_LOG(kInfo) << "call OnPlatformBrightnessChanged brightness=" << brightness << "\n";
  runtime.UpdateEnableDarkMode(true);
  runtime.OnPlatformBrightnessChanged(brightness);
}

// --- The rows ---

constexpr ScriptMember kMembers[30] = {
    Setter<HostCallback::kBootstrapDone>("setNotifyBootstrapDoneCallback"),
    Method<&CreateWindow>("createWindow", 8,
                          "shell.run expects 8 arguments: window_id bundle_path, width, height, "
                          "device_pixel_ratio, hide_window, array_buffer, tarnwell_addon_path",
                          8),
    Method<[](DevtoolsShell& shell, int32_t id) { shell.DestroyWindow(id); }>(
        "destroyWindow", 1, "shell.destroy expects 1 arguments: windowId, ", 1),
    Setter<HostCallback::kWindowReady>("setNotifyWindowReadyCallback"),
    Setter<HostCallback::kRouteDone>("setNotifyRouteDoneCallback"),
    Setter<HostCallback::kNavigateBack>("setNavigateBackCallback"),
    Setter<HostCallback::kNavigateBackDone>("setNavigateBackDoneCallback"),
    Setter<HostCallback::kLoadResource>("setLoadResourceCallback"),
    Setter<HostCallback::kLoadResourceAsync>("setLoadResourceAsyncCallback"),
    Setter<HostCallback::kHttpRequest>("setHttpRequestCallback"),
    Setter<HostCallback::kSendLog>("setSendLogCallback"),
    Method<&SetSafeAreaEdgeInsets>("setSafeAreaEdgeInsets", 4,
                                   "SetSafeAreaEdgeInsets expects 4 arguments", 4),
    Method<&NotifyResourceLoad>("notifyResourceLoad", 2, "NotifyResourceLoad expects 2 arguments",
                                2),
    Method<&NotifyHttpRequestComplete>("notifyHttpRequestComplete", 5,
                                       "NotifyHttpRequestComplete expects 5 arguments", 5),
    Method<&DispatchAt<engine::FlutterDesktopDispatchTouchStartEvent>>(
        "dispatchTouchStartEvent", 3, "dispatchTouchStartEvent expects 3 arguments", 3),
    Method<&DispatchAt<engine::FlutterDesktopDispatchTouchMoveEvent>>(
        "dispatchTouchMoveEvent", 3, "dispatchTouchMoveEvent expects 3 arguments", 3),
    Method<&DispatchAt<engine::FlutterDesktopDispatchTouchEndEvent>>(
        "dispatchTouchEndEvent", 3, "dispatchTouchEndEvent expects 3 arguments", 3),
    Method<&DispatchAt<engine::FlutterDesktopDispatchTouchOverEvent>>(
        "dispatchTouchOverEvent", 3, "dispatchTouchOverEvent expects 3 arguments", 3),
    Method<&DispatchTouchCancel>("dispatchTouchCancelEvent", 1,
                                 "dispatchTouchCancelEvent expects 1 arguments", 1),
    Method<&DispatchWheel>("dispatchWheelEvent", 5, "DispatchWheelEvent expects 5 arguments", 5),
    Method<&DispatchChar>("dispatchCharEvent", 2, "DispatchCharEvent expects 2 arguments", 2),
    Method<&DispatchKeyboard>("dispatchKeyboardEvent", 5,
                              "DispatchKeyboardEvent expects 5 arguments", 5),
    Method<&NotifyWithTask<&RuntimeDelegate::NotifyNavigateTo, "NotifyNavigateTo">>(
        "notifyNavigateTo", 4, "NotifyNavigateTo expects 4 arguments", 4),
    Method<&NotifyWithTask<&RuntimeDelegate::NotifyRedirectTo, "NotifyRedirectTo">>(
        "notifyRedirectTo", 4, "NotifyRedirectTo expects 4 arguments", 4),
    Method<&NotifyNavigateBack>("notifyNavigateBack", 5, "NotifyNavigateBack expects 5 arguments",
                                5),
    Method<&NotifyPage<&RuntimeDelegate::NotifyAppLaunch, "NotifyAppLaunch">>(
        "notifyAppLaunch", 3, "NotifyAppLaunch expects 3 arguments", 3),
    Method<&NotifyPage<&RuntimeDelegate::NotifyReLaunch, "NotifyReLaunch">>(
        "notifyReLaunch", 3, "NotifyReLaunch expects 3 arguments", 3),
    Method<&NotifyPage<&RuntimeDelegate::NotifyAutoReLaunch, "NotifyAutoReLaunch">>(
        "notifyAutoReLaunch", 3, "NotifyAutoReLaunch expects 3 arguments", 3),
    Method<&NotifyPage<&RuntimeDelegate::NotifySwitchTab, "NotifySwitchTab">>(
        "notifySwitchTab", 3, "NotifySwitchTab expects 3 arguments", 3),
    Method<&OnPlatformBrightnessChanged>("onPlatformBrightnessChanged", 1,
                                         "OnPlatformBrightnessChanged expects 1 argument", 1),
};

base::RefPtr<qp::BindingBase> Create(ScriptCall& call) {
  if (!IsMainThread()) throw ScriptError{"tarnwell.node is in use by another thread"};
  if (DevtoolsShell::instance()) throw ScriptError{"there is a TarnwellShell already"};
  const auto& arguments = qp::V8Arguments(call);
  v8::Isolate* isolate = arguments.GetIsolate();
  // Windows and the runtime talk to it until the end.
  qp::IsolateData::Of(isolate)->KeepUntilEnd(arguments.This());
  return base::MakeRefCounted<DevtoolsShell>(isolate, node::GetCurrentEventLoop(isolate));
}

}  // namespace

const binding::ScriptClass DevtoolsShell::kClass{"DevtoolsShell", {kMembers}, &Create};

}  // namespace tarnwell
