#pragma once

#include <cstdint>
#include <mutex>
#include <utility>

#include "tarnwell/base/closure.h"

namespace tarnwell::base {

// Runs its completion when the last of several arrivals is there, on that arrival's thread. Nobody
// waits.
class AsyncCountDownLatch {
 public:
  explicit AsyncCountDownLatch(int64_t count, Closure completion = nullptr)
      : count_(count), completion_(std::move(completion)) {}

  // Must come before the last arrival: a later completion never runs.
  void SetCompletion(Closure completion) {
    std::lock_guard lock(mutex_);
    std::swap(completion_, completion);
  }

  void CountDown() {
    Closure completion;
    {
      std::lock_guard lock(mutex_);
      if (--count_ != 0) return;
      std::swap(completion_, completion);
    }
    if (completion) completion();
  }

 private:
  std::mutex mutex_;
  int64_t count_;
  Closure completion_;
};

}  // namespace tarnwell::base
