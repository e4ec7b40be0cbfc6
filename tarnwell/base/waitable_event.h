#pragma once

#include <condition_variable>
#include <mutex>

namespace tarnwell::base {

// Lets one thread wait for another. One Signal() releases one Wait(), also when it comes first.
class AutoResetWaitableEvent {
 public:
  void Signal() {
    // Notified under the lock: the waiter may destroy the event as soon as it can go on.
    std::lock_guard lock(mutex_);
    signaled_ = true;
    condition_.notify_one();
  }

  void Wait() {
    std::unique_lock lock(mutex_);
    condition_.wait(lock, [this] { return signaled_; });
    signaled_ = false;
  }

 private:
  std::mutex mutex_;
  std::condition_variable condition_;
  bool signaled_ = false;
};

}  // namespace tarnwell::base
