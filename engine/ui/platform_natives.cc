// What a program asks of its window and of the machine.
#include "engine/ui/native_call.h"
#include "tarnwell/base/logging.h"

namespace engine::natives {
namespace {

// The configuration that answers questions without an application's number. Null when the isolate
// has none.
PlatformConfigurationClient* FirstClient() {
  // The state comes back as a reference, so only the configuration can be missing. Callers must
  // test the result, and each has its own fallback: the questions answer false or 0, the setters
  // do nothing.
  auto* first = UIDartState::ThrowIfUIOperationsProhibited().platform_configuration(0);
  return first ? &first->client() : nullptr;
}

// A null in the program becomes an absent value, while an empty buffer stays a present vector of
// length 0; a receiver can tell the two apart. The bytes are copied, so the message doesn't depend
// on the program's memory once the native has returned.
MessageBytes ToBytes(Any data) {
  const vm::Value value = vm::ValueOf(data);
  if (value.IsNull()) return std::nullopt;
  const auto bytes = vm::BytesOf(value);
  return std::vector<uint8_t>(bytes.begin(), bytes.end());
}

// The way back from ToBytes. It makes an object in the VM, so the thread must be in the isolate.
// Absent bytes give a null C++ handle, which natives here return as it is; where the handle is an
// argument for the program, the caller puts Dart_Null() in its place.
Any ToHandle(const MessageBytes& bytes) {
  return bytes ? vm::HandleOf(vm::NewTypedData(kDartUint8, *bytes)) : nullptr;
}

}  // namespace

// ---- One application ------------------------------------------------------------------------

Text PlatformConfigurationNativeApi_DefaultRouteName(PlatformConfiguration& application) {
  // The application arrives as a reference, looked up already, so there is no null case here,
  // unlike in the natives below that take its number.
  return application.client().DefaultRouteName();
}
void PlatformConfigurationNativeApi_ScheduleFrame(PlatformConfiguration& application) {
  application.client().ScheduleFrame();
}
void PlatformConfigurationNativeApi_ScheduleFrameAfter(PlatformConfiguration& application,
                                                       int64_t delay_micros) {
  // A negative delay becomes 0 and a huge one is cut to 2^50 microseconds, about 35 years. Even
  // counted in nanoseconds that is some 1.13e18, which still fits in an int64_t, so converting the
  // delay to a finer unit can't overflow.
  constexpr int64_t kLongest = int64_t{1} << 50;
  application.client().ScheduleFrameAfter(
      std::chrono::microseconds(std::clamp<int64_t>(delay_micros, 0, kLongest)));
}
void PlatformConfigurationNativeApi_Render(PlatformConfiguration& application, Scene& scene) {
  // Scene_dispose sets the root to null, so a scene that the program has disposed of is passed
  // over instead of reaching the client without layers.
  if (scene.root) application.client().Render(scene);
}
// The update is dropped here: PlatformConfigurationClient has no call that would take one.
void PlatformConfigurationNativeApi_UpdateSemantics(PlatformConfiguration&, SemanticsUpdate&) {}
void PlatformConfigurationNativeApi_SetNeedsReportTimings(PlatformConfiguration& application,
                                                          bool needs_reporting) {
  application.client().SetNeedsReportTimings(needs_reporting);
}
Any PlatformConfigurationNativeApi_GetPersistentIsolateData(PlatformConfiguration& application) {
  return ToHandle(application.client().GetPersistentIsolateData());
}
Texts PlatformConfigurationNativeApi_ComputePlatformResolvedLocale(
    PlatformConfiguration& application, const Texts& supported) {
  return application.client().ComputePlatformResolvedLocale(supported);
}

void PlatformConfigurationNativeApi_SetNeedReportFrameRasterized(int64_t application_id,
                                                                 bool needs_reporting) {
  // With the bare number this native decides itself what a missing application means: an error in
  // the log and a normal return. Only the check for prohibited UI work can throw, and it runs
  // before anything is logged.
  UIDartState& state = UIDartState::ThrowIfUIOperationsProhibited();
  TARNWELL_LOG(kInfo) << "SetNeedReportFrameRasterized: " << application_id << "   "
                      << needs_reporting;
  auto* application = state.platform_configuration(application_id);
  if (!application) {
    TARNWELL_LOG(kError) << "PlatformConfiguration for " << application_id
                         << " is dead, SetNeedReportFrameRasterized";
    return;
  }
  application->client().SetNeedReportFrameRasterized(needs_reporting);
}

// ---- Messages -------------------------------------------------------------------------------

Any PlatformConfigurationNativeApi_SendPlatformMessage(int64_t application_id, const Text& channel,
                                                       Any callback, Any data) {
  // Failure is told by the result and not by an exception: a text says what went wrong, null says
  // that the message was handed to the client. Hence the plain Current(), which allows for an
  // isolate without a state.
  UIDartState* state = UIDartState::Current();
  auto* application = state ? state->platform_configuration(application_id) : nullptr;
  if (!application) {
    return vm::HandleOf(
        vm::NewString("SendPlatformMessage only works on the root isolate, see "
                      "SendPortPlatformMessage."));
  }
  // respond is left empty here and stays so when the callback is null, which tells the client that
  // nobody waits for an answer.
  auto message = std::make_unique<PlatformMessage>(PlatformMessage{channel, ToBytes(data)});
  if (!vm::ValueOf(callback).IsNull()) {
    // An answer may come on any thread and long after this call, so the function holds its own
    // reference to the UI runner and doesn't capture the state pointer. The closure must be called
    // on the UI thread, hence the task.
    message->respond = [closure = Closure(callback),
                        ui = state->task_runners().ui](MessageBytes answer) {
      base::TaskRunner::RunNowOrPostTask(ui, [closure, answer = std::move(answer)] {
        // The argument is built in a function that is handed to Call, not before it: a handle can
        // be made only while the thread is in the isolate, and this task hasn't entered it by
        // itself.
        closure.Call([&] { return std::array{answer ? ToHandle(answer) : Dart_Null()}; });
      });
    };
  }
  application->client().HandlePlatformMessage(std::move(message));
  return nullptr;
}

void PlatformConfigurationNativeApi_RespondToPlatformMessage(int64_t application_id,
                                                             int64_t response_id, Any data) {
  // Waiting answers are kept in each configuration under its own count, so the response number
  // means something only together with the application's number. If the state or the application
  // is gone, the answer is dropped without an error.
  UIDartState* state = UIDartState::Current();
  if (auto* application = state ? state->platform_configuration(application_id) : nullptr) {
    application->CompletePlatformMessageResponse(response_id, ToBytes(data));
  }
}

// From isolates of any kind. Nobody can hold a port here, so an answer to one goes nowhere.
Any PlatformConfigurationNativeApi_SendPortPlatformMessage(int64_t application_id,
                                                           const Text& channel, int64_t /*id*/,
                                                           int64_t port, Any data) {
  // The port is tested before the application, so a call with port 0 and an unknown application
  // hears about the port. As in SendPlatformMessage, a text means failure and null means that the
  // message was handed over.
  if (port == 0) return vm::HandleOf(vm::NewString("Invalid port specified"));
  UIDartState* state = UIDartState::Current();
  auto* application = state ? state->platform_configuration(application_id) : nullptr;
  if (!application) {
    return vm::HandleOf(
        vm::NewString("No platform channel handler registered for background isolate."));
  }
  // The message has no respond function, so the client sees one that expects no answer.
  application->client().HandlePlatformMessage(
      std::make_unique<PlatformMessage>(PlatformMessage{channel, ToBytes(data)}));
  return nullptr;
}
// All isolates here are root isolates, which need no handler but their own.
void PlatformConfigurationNativeApi_RegisterBackgroundIsolate(int64_t) {}

// ---- Accessibility: accepted and shown to nobody --------------------------------------------

void SemanticsUpdateBuilder_Create(New<SemanticsUpdateBuilder> builder) { builder.Make(); }
void SemanticsUpdateBuilder_updateNode(SemanticsUpdateBuilder&, Any) {}
void SemanticsUpdateBuilder_updateCustomAction(SemanticsUpdateBuilder&, Any) {}
// The update is made empty, without a look at the builder, since updateNode and updateCustomAction
// have stored nothing in it.
void SemanticsUpdateBuilder_build(SemanticsUpdateBuilder&, New<SemanticsUpdate> update) {
  update.Make();
}
void SemanticsUpdate_dispose(SemanticsUpdate&) {}
// The range and the locale are ignored; only the object itself is made, so that the program can go
// on using it.
void NativeStringAttribute_initLocaleStringAttribute(New<NativeStringAttribute> attribute, int64_t,
                                                     int64_t, const Text&) {
  attribute.Make();
}
void NativeStringAttribute_initSpellOutStringAttribute(New<NativeStringAttribute> attribute,
                                                       int64_t, int64_t) {
  attribute.Make();
}

// ---- The engine -----------------------------------------------------------------------------

bool PlatformConfigurationNativeApi_ImplicitViewEnabled() {
  auto* client = FirstClient();
  return client && client->ImplicitViewEnabled();
}
void PlatformConfigurationNativeApi_SetUiRunnerThreshold(int64_t threshold, bool flag) {
  // FirstClient makes the same check, but only after the log line. Checking here first means that
  // a prohibited call throws without leaving a line that looks as if it had been accepted.
  UIDartState::ThrowIfUIOperationsProhibited();
  TARNWELL_LOG(kInfo) << "SetUiRunnerThreshold(" << threshold << ", " << flag << ")";
  if (auto* client = FirstClient()) client->SetUiRunnerThreshold(threshold, flag);
}
void PlatformConfigurationNativeApi_SetRasterRunnerThreshold(int64_t threshold, bool flag) {
  UIDartState::ThrowIfUIOperationsProhibited();
  TARNWELL_LOG(kInfo) << "SetRasterRunnerThreshold(" << threshold << ", " << flag << ")";
  if (auto* client = FirstClient()) client->SetRasterRunnerThreshold(threshold, flag);
}
bool PlatformConfigurationNativeApi_IsUseParallelPipeline() {
  // No separate check is needed before the log here, because FirstClient has already run by then
  // and would have thrown.
  auto* client = FirstClient();
  const bool result = client && client->IsUseParallelPipeline();
  TARNWELL_LOG(kInfo) << "IsUseParallelPipeline: " << result;
  return result;
}
void PlatformConfigurationNativeApi_SetUseParallelPipeline(bool use) {
  UIDartState::ThrowIfUIOperationsProhibited();
  TARNWELL_LOG(kInfo) << "SetUseParallelPipeline: " << use;
  if (auto* client = FirstClient()) client->SetUseParallelPipeline(use);
}
double PlatformConfigurationNativeApi_GetDisplayRefreshRate() {
  auto* client = FirstClient();
  // Without a client the answer is 0 and not an assumed rate, so 0 has to be read as unknown.
  return client ? client->GetDisplayRefreshRate() : 0;
}

// ---- The isolate ----------------------------------------------------------------------------

int64_t PlatformConfigurationNativeApi_GetIsolateUsedMemory() {
  // Asks the VM about the isolate that the thread is in. No UI state is involved, so there is
  // neither a check nor a fallback.
  return Dart_GetCurrentIsolateUsedMemory();
}
int64_t PlatformConfigurationNativeApi_GetIsolateAllocatedMemory() {
  return Dart_GetCurrentIsolateAllocatedMemory();
}
void PlatformConfigurationNativeApi_SetIsolateDebugName(const Text& name) {
  UIDartState::ThrowIfUIOperationsProhibited().SetDebugName(name);
}
int64_t PlatformConfigurationNativeApi_RequestDartPerformanceMode(int64_t mode) {
  const auto wanted = ToEnum(mode, kDartPerformanceLatency);
  // The flag is true for the latency mode alone, so a request for another mode clears it. An
  // isolate without a state has no flag to keep, but the VM is still told.
  if (UIDartState* state = UIDartState::Current()) {
    state->is_in_latency_mode = wanted == kDartPerformanceLatency;
  }
  return Dart_SetPerformanceMode(wanted);
}
int64_t PlatformConfigurationNativeApi_GetRootIsolateToken() {
  // Called only for the exception that it may throw; the state itself isn't used. The token is the
  // main port of the current isolate.
  UIDartState::ThrowIfUIOperationsProhibited();
  return Dart_GetMainPortId();
}

}  // namespace engine::natives
