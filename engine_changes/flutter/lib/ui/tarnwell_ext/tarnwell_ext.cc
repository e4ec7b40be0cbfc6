/*
 * Lets the renderer post tasks, ask for frames, follow frames and idle time, and release memory,
 * all through a weak pointer to the UI state. Most calls lock it first and do nothing once the
 * state has gone. The callbacks are stored in the state and not in this object: they stay set when
 * it is destroyed, and another object for the same state replaces them.
 */
#include "engine_changes/flutter/lib/ui/tarnwell_ext/tarnwell_ext.h"

#include <chrono>
#include <utility>

#include "engine/ui/platform_configuration.h"
#include "tarnwell/base/large_pages.h"
#include "tarnwell/base/logging.h"

namespace engine {

using std::chrono::microseconds;

// ---- Tasks ----------------------------------------------------------------------------------

void TarnwellExt::TaskRunnerProxy::PostTask(const std::function<void()>& task) const {
  runner_->PostTask(task);
}

void TarnwellExt::TaskRunnerProxy::PostTaskForTime(const std::function<void()>& task,
                                                   long long target_time_us) const {
  // The time counts from the clock's zero, not from now.
  runner_->PostTaskForTime(task, base::TimePoint() + microseconds(target_time_us));
}

void TarnwellExt::TaskRunnerProxy::PostDelayedTask(const std::function<void()>& task,
                                                   long long delay_us) const {
  runner_->PostDelayedTask(task, microseconds(delay_us));
}

TarnwellExt::TaskRunnerProxy TarnwellExt::CurrentUITaskRunner(std::weak_ptr<UIDartState> state) {
  const auto dart_state = state.lock();
  // There is no quiet way out here: without a state there is no runner to return, so the caller
  // must make sure that it lives.
  TARNWELL_CHECK(dart_state);
  return TaskRunnerProxy(dart_state->task_runners().ui.get());
}

TarnwellExt::TaskRunnerProxy TarnwellExt::GetUITaskRunner() const {
  return CurrentUITaskRunner(state_);
}

TarnwellExt::TaskRunnerProxy TarnwellExt::GetUITaskRunnerFromPtr(void* task_runner) {
  // The cast checks nothing; the pointer must really be that of a base::TaskRunner.
  return TaskRunnerProxy(static_cast<base::TaskRunner*>(task_runner));
}

// ---- Frames ---------------------------------------------------------------------------------

TarnwellExt::TarnwellExt(void* isolate_data)
    : state_(*static_cast<std::shared_ptr<UIDartState>*>(isolate_data)) {}

bool TarnwellExt::is_alive() const {
  const auto state = state_.lock();
  // The state can outlast its isolate, so both are asked.
  return state && state->isolate();
}

void TarnwellExt::ScheduleFrame() const {
  const auto state = state_.lock();
  if (!state) return;
  // The applications belong to the UI thread.
  base::TaskRunner::RunNowOrPostTask(state->task_runners().ui, [weak_state = state_] {
    // Locked anew, for the queued task doesn't keep the state alive. Without application 0 the
    // request is dropped.
    const auto state = weak_state.lock();
    auto* first = state ? state->platform_configuration(0) : nullptr;
    if (first) first->client().ScheduleFrame();
  });
}

void TarnwellExt::SetBeginFrameCallback(std::function<void(int64_t)> callback) {
  const auto state = state_.lock();
  if (!state) return;
  // Stays empty for an empty callback. A wrapper around one would look set and throw when called.
  std::function<void(base::TimePoint)> wrapper;
  if (callback) {
    wrapper = [callback = std::move(callback)](base::TimePoint target) {
      // Whole microseconds, the rest is cut off: 16666667 ns become 16666.
      callback(target.nanoseconds() / 1000);
    };
  }
  // The previous one goes last: it may hold whatever it likes.
  state->begin_frame_callback.swap(wrapper);
}

void TarnwellExt::SetIdleCallback(std::function<void(int64_t)> callback) {
  // After the swap the parameter holds the previous callback, which is destroyed only when the new
  // one is in place.
  if (const auto state = state_.lock()) state->idle_callback.swap(callback);
}

void TarnwellExt::FreeMemory() const {
  const auto state = state_.lock();
  if (!state) return;
  Dart_CollectGarbage();
  // Tasks of the UI thread free what belonged to the collected objects. They come first.
  state->task_runners().ui->PostTask(
      [io = state->task_runners().io] { io->PostTask([] { base::GiveMemoryBack(); }); });
}

}  // namespace engine
