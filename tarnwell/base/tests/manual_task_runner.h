#pragma once

#include <algorithm>
#include <map>
#include <utility>

#include "tarnwell/base/message_loop.h"
#include "tarnwell/base/task_runner.h"

namespace tarnwell::base {

// Stands in for a thread: tasks run when the test says so, on a clock that it moves.
class ManualTaskRunner : public TaskRunner {
 public:
  ManualTaskRunner() : TaskRunner(nullptr) {}

  void PostTask(Closure task) override { PostDelayedTask(std::move(task), TimeDelta::zero()); }
  void PostTaskForTime(Closure task, TimePoint target_time) override {
    PostDelayedTask(std::move(task), target_time - TimePoint::Now());
  }
  void PostDelayedTask(Closure task, TimeDelta delay) override {
    tasks_.emplace(now_ + std::max(delay, TimeDelta::zero()), std::move(task));
  }
  bool RunsTasksOnCurrentThread() override { return true; }
  TaskQueueId GetTaskQueueId() override { return {}; }

  // The tasks of that time in order, and those that they post.
  void Advance(TimeDelta time) {
    const TimeDelta end = now_ + time;
    while (!tasks_.empty() && tasks_.begin()->first <= end) {
      now_ = tasks_.begin()->first;
      const Closure task = std::move(tasks_.begin()->second);
      tasks_.erase(tasks_.begin());
      task();
    }
    now_ = end;
  }
  bool RunOne() {
    if (tasks_.empty() || tasks_.begin()->first > now_) return false;
    const Closure task = std::move(tasks_.begin()->second);
    tasks_.erase(tasks_.begin());
    task();
    return true;
  }
  size_t task_count() const { return tasks_.size(); }

 private:
  TimeDelta now_{};
  std::multimap<TimeDelta, Closure> tasks_;
};

}  // namespace tarnwell::base
