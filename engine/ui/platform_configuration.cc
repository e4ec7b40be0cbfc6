/*
 * Carries events of the engine to the functions of "dart:ui" that handle them. DidCreateIsolate
 * must run first: it looks up a function for each hook and keeps those it finds. After that, Call
 * turns C++ values into handles, puts the application's id in front and invokes the hook within an
 * isolate scope; without a state or an isolate it drops the event. A message that wants an answer
 * leaves its response function in pending_responses_ until CompletePlatformMessageResponse takes
 * it out. Errors from hooks are reported as unhandled, except those of the error hook itself,
 * which are logged.
 */
#include "engine/ui/platform_configuration.h"

#include <utility>

#include "engine/ui/ui_dart_state.h"
#include "engine/vm/include/program_code.h"

namespace engine {
namespace {

// The records go over as the raw bytes of the array, so the layout of T is part of what the reader
// in the program relies on.
template <typename T>
Dart_Handle ToHandle(std::span<const T> records) {
  const auto bytes = std::as_bytes(records);
  return vm::HandleOf(
      vm::NewTypedData(kDartUint8, {reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()}));
}
// For arguments that are handles already, such as the data of a platform message. Without this
// overload a handle, being a pointer, would convert to bool and arrive as true.
Dart_Handle ToHandle(Dart_Handle handle) { return handle; }
Dart_Handle ToHandle(bool value) { return value ? Dart_True() : Dart_False(); }
Dart_Handle ToHandle(int64_t number) { return vm::HandleOf(vm::NewInteger(number)); }
Dart_Handle ToHandle(double number) { return vm::HandleOf(vm::NewDouble(number)); }
Dart_Handle ToHandle(const std::string& text) { return vm::HandleOf(vm::NewString(text)); }
Dart_Handle ToHandle(const std::vector<std::string>& texts) {
  const Dart_Handle list = vm::HandleOf(vm::NewList({}));
  for (const std::string& text : texts) vm::ListAdd(vm::ValueOf(list), vm::NewString(text));
  return list;
}

}  // namespace

// Indexed by Hook, as hooks_ is, so the order must be that of the enum: a name in the wrong place
// would send one event to the function of another.
const std::array<const char*, PlatformConfiguration::kHooks> PlatformConfiguration::kHookNames = {
    "_onError",
    "_updateDisplays",
    "_updateLocales",
    "_updateUserSettingsData",
    "_updateInitialLifecycleState",
    "_updateSemanticsEnabled",
    "_updateAccessibilityFeatures",
    "_dispatchPlatformMessage",
    "_dispatchPointerDataPacket",
    "_dispatchSemanticsAction",
    "_beginFrame",
    "_drawFrame",
    "_reportSlowRunnerStack",
    "_reportTimings",
    "_reportFrameRasterized",
    "_updateWindowMetrics",
};

void PlatformConfiguration::DidCreateIsolate(UIDartState& state) {
  state_ = &state;
  const Dart_Handle library = Dart_LookupLibrary("dart:ui");
  for (int hook = 0; hook < kHooks; ++hook) {
    const Dart_Handle function = Dart_GetField(library, kHookNames[hook]);
    // A function that can't be found is reported, and the loop goes on, so the other hooks still
    // work.
    if (Dart_IsError(function)) state.ReportUnhandledError(function);
    hooks_[hook] = Dart_IsClosure(function) ? state.Keep(function) : 0;
  }
}

// ---- Calls ----------------------------------------------------------------------------------

Dart_Handle PlatformConfiguration::Invoke(Hook hook, std::span<const Dart_Handle> arguments) {
  const Dart_Handle closure = state_->Kept(hooks_[hook]);
  // A hook without a function answers null. That isn't an error, so callers carry on as though it
  // had run.
  if (Dart_IsNull(closure)) return closure;
  return Dart_InvokeClosure(closure, arguments.size(), arguments.data());
}

template <typename... Arguments>
void PlatformConfiguration::Call(Hook hook, const Arguments&... arguments) {
  if (!state_ || !state_->isolate()) return;
  // Entered before the first handle is made, since handles can only be made within an isolate's
  // scope.
  const IsolateScope scope(*state_);
  // The id comes first: a Call with two arguments after the hook invokes the function with three.
  const Dart_Handle handles[] = {ToHandle(application_id_), ToHandle(arguments)...};
  const Dart_Handle result = Invoke(hook, handles);
  if (Dart_IsError(result)) state_->ReportUnhandledError(result);
}

// Doesn't use Call, because the arguments have places given by Metric. Each place starts as 0.0,
// and those that need something else are then overwritten.
void PlatformConfiguration::UpdateWindowMetrics(const ViewportMetrics& metrics) {
  if (!state_ || !state_->isolate()) return;
  const IsolateScope scope(*state_);
  // No view of this engine has insets, display features or a number other than 0.
  std::vector<Dart_Handle> arguments(::ui::Metric::kCount, ToHandle(0.0));
  arguments[::ui::Metric::kApplication] = ToHandle(application_id_);
  // The type is spelled out to pick the integer overload; a bare 0 would fit several of them.
  arguments[::ui::Metric::kView] = ToHandle(int64_t{0});
  arguments[::ui::Metric::kPixelRatio] = ToHandle(metrics.device_pixel_ratio);
  arguments[::ui::Metric::kWidth] = ToHandle(metrics.physical_width);
  arguments[::ui::Metric::kHeight] = ToHandle(metrics.physical_height);
  // Both ends are included, which requires the enumerators between them to be consecutive. These
  // places need lists, so each gets an empty one instead of 0.0.
  for (int list = ::ui::Metric::kFeatureBounds; list <= ::ui::Metric::kFeatureStates; ++list) {
    arguments[list] = ToHandle(std::vector<std::string>());
  }
  arguments[::ui::Metric::kDisplay] = ToHandle(int64_t{0});
  const Dart_Handle result = Invoke(kUpdateWindowMetrics, arguments);
  if (Dart_IsError(result)) state_->ReportUnhandledError(result);
}
void PlatformConfiguration::UpdateLocales(const std::vector<std::string>& locales) {
  Call(kUpdateLocales, locales);
}
void PlatformConfiguration::UpdateUserSettingsData(const std::string& data) {
  Call(kUpdateUserSettingsData, data);
}
void PlatformConfiguration::UpdateInitialLifecycleState(const std::string& state) {
  Call(kUpdateInitialLifecycleState, state);
}
void PlatformConfiguration::UpdateSemanticsEnabled(bool enabled) {
  Call(kUpdateSemanticsEnabled, enabled);
}
void PlatformConfiguration::UpdateAccessibilityFeatures(int64_t flags) {
  Call(kUpdateAccessibilityFeatures, flags);
}
void PlatformConfiguration::DispatchPointerDataPacket(std::span<const ::ui::PointerData> pointers) {
  Call(kDispatchPointerDataPacket, pointers);
}

void PlatformConfiguration::DispatchPlatformMessage(std::unique_ptr<PlatformMessage> message) {
  if (!state_ || !state_->isolate()) return;
  int64_t response_id = 0;
  // The id stays 0 when nobody waits for an answer. Otherwise the response is stored before the
  // hook runs, so the program can answer from within it.
  if (message->respond) {
    response_id = next_response_id_++;
    pending_responses_[response_id] = std::move(message->respond);
  }
  // Call opens a scope of its own, but the handle for the data is made before that and needs one
  // too.
  const IsolateScope scope(*state_);
  // No data arrives as null, which the program can tell from data that is empty.
  const Dart_Handle data =
      message->data ? ToHandle(std::span<const uint8_t>(*message->data)) : Dart_Null();
  Call(kDispatchPlatformMessage, message->channel, data, response_id);
}

void PlatformConfiguration::CompletePlatformMessageResponse(int64_t response_id,
                                                            MessageBytes answer) {
  // Taken out of the map before it runs, so a response runs once at most and may itself cause
  // changes to the map. An unknown id, or a second answer to the same one, is ignored.
  const auto response = pending_responses_.extract(response_id);
  if (response) response.mapped()(std::move(answer));
}

// ---- Frames ---------------------------------------------------------------------------------

void PlatformConfiguration::BeginFrame(base::TimePoint target, int64_t frame_number) {
  if (!state_ || !state_->isolate()) return;
  // Whatever the program does in it, the state outlives the frame.
  const auto state = state_->shared_from_this();
  const IsolateScope scope(*state);
  // The program gets whole microseconds: 16,666,667 nanoseconds become 16,666. The callback below
  // gets the time point itself.
  Call(kBeginFrame, target.nanoseconds() / 1000, frame_number);
  // A copy, for it may install another one.
  if (const auto callback = state->begin_frame_callback) callback(target);
  // Microtasks queued by the begin-frame step run now, so that what they change is in place when
  // the frame is drawn.
  state->FlushMicrotasksNow();
  Call(kDrawFrame);
}

void PlatformConfiguration::ReportTimings(std::span<const ::ui::FrameTiming> timings) {
  Call(kReportTimings, timings);
}
void PlatformConfiguration::ReportFrameRasterized(int64_t frame_number) {
  Call(kReportFrameRasterized, frame_number);
}

void PlatformConfiguration::NotifyIdle(int64_t deadline_micros) {
  if (!state_) return;
  // Called through a copy, so a callback that installs another one doesn't destroy itself while it
  // runs.
  if (const auto callback = state_->idle_callback) callback(deadline_micros);
}

// Opens no scope, so the caller must be in one already, as its two handles imply. The hook gets
// just these two arguments, without the application's id.
bool PlatformConfiguration::OnError(Dart_Handle exception, Dart_Handle stack_trace) {
  if (!state_) return false;  // main itself has failed: its hooks aren't bound yet
  const Dart_Handle arguments[] = {exception, stack_trace};
  const Dart_Handle result = Invoke(kOnError, arguments);
  // Not offered to itself again.
  if (Dart_IsError(result)) state_->LogError(result);
  bool is_handled = false;
  // Only a returned true counts as handled. Null from a missing hook, an error or a value of
  // another type leaves the answer false.
  if (Dart_IsBoolean(result)) Dart_BooleanValue(result, &is_handled);
  return is_handled;
}

}  // namespace engine
