// Notices a task that takes too long while it still runs.
//
// A monitor is made on the thread that it watches and given to that thread's loop. Whoever derives
// from it calls Stop() first in its own destructor, for OnTimeout and OnAnr run on another thread.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "tarnwell/base/message_loop.h"

namespace fml {

class [[gnu::visibility("default")]] MessageMonitor : public tarnwell::base::TaskMonitor {
 public:
  // Belongs to whoever derives from this class; the monitor itself never calls it.
  using ReportCallback = std::function<void(int64_t, bool, const std::vector<std::string>&)>;

  MessageMonitor(ReportCallback callback, int64_t timeout_ms, bool ignored, bool anr);
  ~MessageMonitor() override;
  MessageMonitor(const MessageMonitor&) = delete;
  MessageMonitor& operator=(const MessageMonitor&) = delete;

  void OnBegin() override;
  void OnEnd() override;
  // Once for a task each, on the timers' thread, with a null context.
  virtual void OnTimeout(void* context);
  virtual void OnAnr(void* context);  // after five seconds

  // From the next task on.
  void SetTimeout(int64_t timeout_ms, bool anr);
  // Whether the current or last task began more than five seconds ago.
  bool IsAnr() const;
  void SetIgnoreThreadLoggingCallback(std::function<void(bool)> callback);  // has no effect

 protected:
  void Stop();

 private:
  friend class TimerQueue;
  using Clock = std::chrono::steady_clock;
  static constexpr std::chrono::seconds kAnr{5};

  // On the timers' thread: calls what is due and returns when to look again.
  Clock::time_point Check(Clock::time_point now);
  Clock::time_point NextDue() const;

  const ReportCallback callback_;
  const std::shared_ptr<class TimerQueue> queue_;
  mutable std::recursive_mutex mutex_;
  std::chrono::milliseconds next_timeout_;
  std::chrono::milliseconds timeout_;  // of the current task
  bool next_anr_;
  bool anr_ = false;
  bool ended_ = true;
  bool timed_out_ = false;
  bool anr_told_ = false;
  Clock::time_point begin_;
  Clock::time_point next_check_ = Clock::time_point::max();
};

}  // namespace fml
