#pragma once

#include <condition_variable>
#include <mutex>

#include "tarnwell/base/message_loop.h"
#include "tarnwell/base/time_point.h"

namespace tarnwell::base {

// Sleeps on a condition variable.
class MessageLoopLinux final : public MessageLoopImpl {
 public:
  void WakeUp(TimePoint time) override;

 protected:
  void Run() override;
  void Terminate() override;

 private:
  // False when the loop was terminated.
  bool WaitForWakeUp();

  std::mutex mutex_;
  std::condition_variable condition_;
  TimePoint wake_up_time_ = TimePoint::Max();
  bool running_ = false;
};

}  // namespace tarnwell::base
