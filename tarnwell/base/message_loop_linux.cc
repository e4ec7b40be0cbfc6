#include "tarnwell/base/message_loop_linux.h"

#include <algorithm>
#include <chrono>

namespace tarnwell::base {

void MessageLoopLinux::WakeUp(TimePoint time) {
  std::lock_guard lock(mutex_);
  wake_up_time_ = time;
  condition_.notify_one();
}

void MessageLoopLinux::Run() {
  {
    std::lock_guard lock(mutex_);
    running_ = true;
  }
  while (WaitForWakeUp()) FlushTasks();
}

void MessageLoopLinux::Terminate() {
  std::lock_guard lock(mutex_);
  running_ = false;
  condition_.notify_one();
}

bool MessageLoopLinux::WaitForWakeUp() {
  // The library adds the wait to a clock of its own, which a huge wait would overflow.
  constexpr TimeDelta kLongestWait = std::chrono::hours(1);

  std::unique_lock lock(mutex_);
  while (running_) {
    if (wake_up_time_ == TimePoint::Max()) {
      condition_.wait(lock);
      continue;
    }
    TimeDelta remaining = wake_up_time_ - TimePoint::Now();
    if (remaining <= TimeDelta::zero()) {
      // Before the tasks are collected, never after: a task posted meanwhile sets its own time.
      wake_up_time_ = TimePoint::Max();
      return true;
    }
    condition_.wait_for(lock, std::min(remaining, kLongestWait));
  }
  return false;
}

}  // namespace tarnwell::base
