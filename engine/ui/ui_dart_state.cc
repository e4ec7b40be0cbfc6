/*
 * Keeps what the engine ties to one isolate and gives it up while that isolate still exists.
 * DidCreateIsolate records the isolate and hooks the microtask queue to the UI loop, so that
 * scheduling only queues and the queue is run after the current task. Close takes the same steps
 * back and clears the isolate last. Errors go to application 0 first and to the log if it doesn't
 * take them. IsolateScope lets a thread that is in another isolate, or in none, work with the
 * handles kept here.
 */
#include "engine/ui/ui_dart_state.h"

#include <utility>

#include "engine/ui/platform_configuration.h"
#include "engine/vm/include/program_code.h"
#include "tarnwell/base/logging.h"
#include "tarnwell/base/message_loop.h"

namespace engine {

// The preparer reads the member task_runners_, as the parameter has been moved from by then; this
// needs task_runners_ to be declared before it.
UIDartState::UIDartState(TaskRunners task_runners, std::shared_ptr<FontCollection> fonts,
                         bool is_root_isolate)
    : task_runners_(std::move(task_runners)),
      fonts_(std::move(fonts)),
      paragraph_preparer_(task_runners_.workers),
      is_root_isolate_(is_root_isolate) {}

// Defined here because the header only forward-declares PlatformConfiguration, and destroying the
// map of unique_ptr needs the whole type.
UIDartState::~UIDartState() = default;

UIDartState* UIDartState::Current() {
  return Dart_CurrentIsolate() ? FromIsolateData(Dart_CurrentIsolateData()) : nullptr;
}

UIDartState* UIDartState::FromIsolateData(void* isolate_data) {
  return isolate_data ? static_cast<std::shared_ptr<UIDartState>*>(isolate_data)->get() : nullptr;
}

UIDartState& UIDartState::ThrowIfUIOperationsProhibited() {
  UIDartState* state = Current();
  if (!state || !state->is_root_isolate_) {
    // Must not return, since state may be null below.
    vm::ThrowError("UI actions are only available on root isolate.");
  }
  return *state;
}

// ---- Applications ---------------------------------------------------------------------------

PlatformConfiguration* UIDartState::platform_configuration(int64_t application_id) {
  const auto found = configurations_.find(application_id);
  return found == configurations_.end() ? nullptr : found->second.get();
}

void UIDartState::SetPlatformConfiguration(std::unique_ptr<PlatformConfiguration> configuration) {
  if (!configuration) return;
  // Read before the move, which may leave the pointer empty.
  const int64_t application_id = configuration->application_id();
  configurations_.try_emplace(application_id, std::move(configuration));
  // A name that was set before application 0 existed reached no client, so it is sent again.
  if (application_id == 0) SetDebugName(debug_name_);
}

void UIDartState::RemovePlatformConfiguration(int64_t application_id) {
  configurations_.erase(application_id);
}

std::weak_ptr<SnapshotDelegate> UIDartState::snapshot_delegate(int64_t application_id) {
  const auto found = snapshot_delegates_.find(application_id);
  return found == snapshot_delegates_.end() ? std::weak_ptr<SnapshotDelegate>() : found->second;
}

void UIDartState::AddSnapshotDelegate(int64_t application_id,
                                      std::weak_ptr<SnapshotDelegate> delegate) {
  // An entry stays even when its delegate has expired, and keeps a new one out until
  // RemoveSnapshotDelegate is called.
  snapshot_delegates_.try_emplace(application_id, std::move(delegate));
}

void UIDartState::RemoveSnapshotDelegate(int64_t application_id) {
  snapshot_delegates_.erase(application_id);
}

// ---- The isolate ----------------------------------------------------------------------------

void UIDartState::DidCreateIsolate(std::string debug_name) {
  isolate_ = Dart_CurrentIsolate();
  debug_name_ = std::move(debug_name);
  // Tasks schedule microtasks, which run when the task is done.
  const auto& ui = task_runners_.ui;
  if (!ui) return;
  if (!ui->RunsTasksOnCurrentThread()) {
    TARNWELL_LOG(kError) << "NotUIRunner " << this;
    return;
  }
  // The observer holds a bare this, under the key that Close uses to remove it, so Close has to
  // come before the state is destroyed.
  ui->loop()->AddTaskObserver(reinterpret_cast<intptr_t>(this), [this] { FlushMicrotasksNow(); });
}

void UIDartState::SetDebugName(std::string name) {
  debug_name_ = std::move(name);
  if (const auto* first = platform_configuration(0)) {
    first->client().UpdateIsolateDescription(debug_name_, isolate_ ? Dart_GetMainPortId() : 0);
  }
}

void UIDartState::Close() {
  is_shutting_down_ = true;
  if (task_runners_.ui && task_runners_.ui->RunsTasksOnCurrentThread()) {
    task_runners_.ui->loop()->RemoveTaskObserver(reinterpret_cast<intptr_t>(this));
  }
  // Callbacks may hold whatever they like, so they go while the isolate is there and after they
  // have been taken out.
  std::exchange(begin_frame_callback, nullptr);
  std::exchange(idle_callback, nullptr);
  qp_ext = nullptr;
  std::exchange(configurations_, {});
  snapshot_delegates_.clear();
  microtasks_.clear();
  // Deletes directly, without the IsolateScope that Release uses, because the isolate is current
  // here.
  for (const auto& [number, handle] : std::exchange(kept_, {})) Dart_DeletePersistentHandle(handle);
  isolate_ = nullptr;
}

int64_t UIDartState::Keep(Dart_Handle object) {
  // Numbers start at 1 and aren't used again, so a released one finds nothing rather than another
  // object.
  kept_[++last_kept_] = Dart_NewPersistentHandle(object);
  return last_kept_;
}

Dart_Handle UIDartState::Kept(int64_t number) const {
  const auto found = kept_.find(number);
  return found == kept_.end() ? Dart_Null() : Dart_HandleFromPersistent(found->second);
}

void UIDartState::Release(int64_t number) {
  const auto kept = kept_.extract(number);
  // Also the way out after Close: the map is empty then, so no scope tries to enter the null
  // isolate.
  if (!kept) return;
  const IsolateScope scope(*this);
  Dart_DeletePersistentHandle(kept.mapped());
}

void UIDartState::ScheduleMicrotask(base::Closure microtask) {
  microtasks_.push_back(std::move(microtask));
}

void UIDartState::FlushMicrotasksNow() {
  if (microtasks_.empty()) return;
  if (!isolate_) {
    TARNWELL_LOG(kError) << "IsShuttingDown " << this;
    return;
  }
  while (!microtasks_.empty()) {
    // Taken out before it runs, as it may add to the queue. If A schedules C while B waits, the
    // order is A, B, C.
    const base::Closure microtask = std::move(microtasks_.front());
    microtasks_.pop_front();
    microtask();
  }
}

void UIDartState::ReportUnhandledError(Dart_Handle error) {
  PlatformConfiguration* first = platform_configuration(0);
  // Only an unhandled exception has an exception and a stack trace to offer; other errors go
  // straight to the log.
  if (first && Dart_IsUnhandledExceptionError(error) &&
      first->OnError(Dart_ErrorGetException(error), Dart_ErrorGetStackTrace(error))) {
    return;
  }
  LogError(error);
}

void UIDartState::LogError(Dart_Handle error) {
  if (Dart_IsUnhandledExceptionError(error)) {
    TARNWELL_LOG(kError) << Dart_GetError(error);
  } else {
    TARNWELL_LOG(kError) << "Dart Error: " << Dart_GetError(error);
  }
}

// ---- Scopes ---------------------------------------------------------------------------------

IsolateScope::IsolateScope(UIDartState& state)
    : previous_(Dart_CurrentIsolate()), isolate_(state.isolate()) {
  if (previous_ != isolate_) {
    // A thread can be in one isolate at a time, so the old one is left before the new one is
    // entered.
    if (previous_) Dart_ExitIsolate();
    Dart_EnterIsolate(isolate_);
  }
  Dart_EnterScope();
}

IsolateScope::~IsolateScope() {
  // The scope belongs to the entered isolate, so it has to close before that is left.
  Dart_ExitScope();
  if (previous_ == isolate_) return;
  Dart_ExitIsolate();
  if (previous_) Dart_EnterIsolate(previous_);
}

}  // namespace engine
