#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "engine/ui/ui_dart_state.h"

namespace engine {

// What the renderer asks of the UI engine that its isolate runs in. It may outlive the isolate:
// then nothing happens any more. Times are microseconds on the system's one clock.
//
//   TarnwellExt extension(Dart_CurrentIsolateData());
//   extension.SetBeginFrameCallback([](int64_t target_micros) { ... });
//   extension.ScheduleFrame();
class TarnwellExt {
 public:
  class TaskRunnerProxy {
   public:
    explicit TaskRunnerProxy(base::TaskRunner* runner) : runner_(runner) {}

    void PostTask(const std::function<void()>& task) const;
    void PostTaskForTime(const std::function<void()>& task, long long target_time_us) const;
    void PostDelayedTask(const std::function<void()>& task, long long delay_us) const;
    bool RunsTasksOnCurrentThread() const { return runner_->RunsTasksOnCurrentThread(); }

    const base::RefPtr<base::TaskRunner>& runner() const { return runner_; }

   private:
    base::RefPtr<base::TaskRunner> runner_;
  };

  // Dart_CurrentIsolateData() of a root isolate.
  explicit TarnwellExt(void* isolate_data);

  // Asks for a frame of application 0. Any thread.
  void ScheduleFrame() const;

  // The rest belongs to the UI thread.

  // False as soon as the isolate is being shut down.
  bool is_alive() const;
  // An empty callback clears.
  // Called in every frame between the program's _beginFrame and _drawFrame, with the time at which
  // the frame is to be seen.
  void SetBeginFrameCallback(std::function<void(int64_t target_micros)> callback);
  // Called when nothing is to be done until the deadline.
  void SetIdleCallback(std::function<void(int64_t deadline_micros)> callback);

  // Inside the isolate. Collects what nobody needs, and gives all free memory back to the system,
  // on a thread that has time for it.
  void FreeMemory() const;

  TaskRunnerProxy GetUITaskRunner() const;
  static TaskRunnerProxy CurrentUITaskRunner(std::weak_ptr<UIDartState> dart_state);
  static TaskRunnerProxy GetUITaskRunnerFromPtr(void* task_runner);

 private:
  std::weak_ptr<UIDartState> state_;
};

}  // namespace engine
