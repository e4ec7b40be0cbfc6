#pragma once

#include <uv.h>

#include <memory>
#include <thread>

#include "tarnwell/base/task_runner.h"

namespace tarnwell {

// Runs tasks on the host's loop, between its own events. It doesn't keep the loop alive.
class UVTaskRunner final : public base::TaskRunner {
 public:
  explicit UVTaskRunner(uv_loop_t* loop);  // On the loop's thread.
  ~UVTaskRunner() override;

  // Each task runs after all that were posted before it, in the next turn of the loop that has time
  // for it.
  void PostTask(base::Closure task) override;
  // A time that has passed by a microsecond or more: dropped.
  void PostTaskForTime(base::Closure task, base::TimePoint target_time) override;
  // Cut to milliseconds.
  void PostDelayedTask(base::Closure task, base::TimeDelta delay) override;
  bool RunsTasksOnCurrentThread() override { return std::this_thread::get_id() == thread_; }
  base::TaskQueueId GetTaskQueueId() override;

 private:
  struct Queue;  // Outlives the runner until libuv has let go of it.

  uv_loop_t* const loop_;
  const std::thread::id thread_;
  Queue* const queue_;
};

}  // namespace tarnwell
