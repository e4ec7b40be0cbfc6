/*
 * Runs a real isolate on a thread of its own and implements engine::TarnwellExt on top of it. The
 * constructor passes the address of its shared state as the isolate's data; TarnwellExt gets the
 * state back from there and keeps it weakly. Callbacks set through the extension land in that
 * state, where Frame and Idle find and call them. The isolate is entered only for the length of a
 * task, so it has to be left again each time.
 */
#include "tarnwell/runtime/tests/engine_double.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>

#include "engine/vm/include/program_image.h"
#include "engine_changes/flutter/lib/ui/tarnwell_ext/tarnwell_ext.h"
#include "tarnwell/base/waitable_event.h"

namespace tarnwell {
namespace {

// The machine is set up once per process, at the first call, however many doubles follow. The
// image is never freed.
const vm::ProgramImage& EmptyProgram() {
  static const vm::ProgramImage& image = [&]() -> const vm::ProgramImage& {
    // Flags count only if they are set before Dart_Initialize. The whole variable is passed as a
    // single flag.
    if (const char* flag = std::getenv("VM_TEST_FLAGS")) {
      EXPECT_EQ(nullptr, Dart_SetVMFlags(1, &flag));
    }
    EXPECT_EQ(nullptr, Dart_Initialize(nullptr));
    return *new vm::ProgramImage;
  }();
  return image;
}

// The state hides behind the type that the extension holds.
EngineDouble::State* StateOf(const std::shared_ptr<engine::UIDartState>& state) {
  return reinterpret_cast<EngineDouble::State*>(state.get());
}

}  // namespace

EngineDouble::EngineDouble() {
  state_->runner = runner();
  base::AutoResetWaitableEvent done;
  runner()->PostTask([&] {
    char* error = nullptr;
    // The data is the address of the member state_, not of the State, so the double must stay
    // where it is while the isolate lives.
    state_->isolate = Dart_CreateIsolateGroup("test", &EmptyProgram(), nullptr, &state_, &error);
    EXPECT_TRUE(state_->isolate) << error;
    // A new isolate is current on the thread that made it. Run can enter it only after it has been
    // left.
    Dart_ExitIsolate();
    done.Signal();
  });
  done.Wait();
}

EngineDouble::~EngineDouble() {
  base::AutoResetWaitableEvent done;
  runner()->PostTask([&] {
    EndIsolate();
    done.Signal();
  });
  done.Wait();
}

void EngineDouble::EndIsolate() {
  if (!state_->isolate) return;
  // The field is null before the shutdown starts, so is_alive already says no to whatever runs
  // during it, and a second EndIsolate returns at once.
  Dart_EnterIsolate(std::exchange(state_->isolate, nullptr));
  Dart_ShutdownIsolate();
}

void EngineDouble::Run(const std::function<void()>& task) {
  base::AutoResetWaitableEvent done;
  runner()->PostTask([&] {
    Dart_EnterIsolate(state_->isolate);
    // Handles that the task makes are valid until this scope ends, so none may be kept beyond it.
    Dart_EnterScope();
    task();
    Dart_ExitScope();
    Dart_ExitIsolate();
    done.Signal();
  });
  done.Wait();
}

void EngineDouble::Frame(int64_t microseconds) {
  if (state_->begin_frame) state_->begin_frame(microseconds);
}

void EngineDouble::Idle(int64_t deadline_microseconds) {
  if (state_->idle) state_->idle(deadline_microseconds);
}

}  // namespace tarnwell

namespace engine {

TarnwellExt::TarnwellExt(void* isolate_data) {
  const auto& state = *static_cast<std::shared_ptr<tarnwell::EngineDouble::State>*>(isolate_data);
  // The pointer has another type but shares the owner count of the real state. The extension
  // therefore notices when the double is gone, as lock() then gives null.
  state_ = std::shared_ptr<UIDartState>(state, reinterpret_cast<UIDartState*>(state.get()));
}

bool TarnwellExt::is_alive() const {
  const auto state = state_.lock();
  return state && tarnwell::StateOf(state)->isolate;
}

void TarnwellExt::ScheduleFrame() const {
  if (const auto state = state_.lock()) ++tarnwell::StateOf(state)->frames_asked;
}

void TarnwellExt::SetBeginFrameCallback(std::function<void(int64_t)> callback) {
  if (const auto state = state_.lock()) tarnwell::StateOf(state)->begin_frame = std::move(callback);
}

void TarnwellExt::SetIdleCallback(std::function<void(int64_t)> callback) {
  if (const auto state = state_.lock()) tarnwell::StateOf(state)->idle = std::move(callback);
}

void TarnwellExt::FreeMemory() const {}

TarnwellExt::TaskRunnerProxy TarnwellExt::GetUITaskRunner() const {
  return TaskRunnerProxy(tarnwell::StateOf(state_.lock())->runner.get());
}

void TarnwellExt::TaskRunnerProxy::PostTask(const std::function<void()>& task) const {
  runner_->PostTask(task);
}

void TarnwellExt::TaskRunnerProxy::PostTaskForTime(const std::function<void()>& task,
                                                   long long target_time_us) const {
  // The target time is counted from the zero of TimePoint, the counterpart of the nanoseconds that
  // the proxy divides by 1000.
  runner_->PostTaskForTime(task, base::TimePoint() + std::chrono::microseconds(target_time_us));
}

void TarnwellExt::TaskRunnerProxy::PostDelayedTask(const std::function<void()>& task,
                                                   long long delay_us) const {
  runner_->PostDelayedTask(task, std::chrono::microseconds(delay_us));
}

}  // namespace engine
