#pragma once

#include <functional>

#include "engine/ui/task_runners.h"

namespace engine {

// Says when the next frame may begin. UI thread.
class VsyncWaiter {
 public:
  // When the tick came and when its frame is to be seen.
  using Callback = std::function<void(base::TimePoint start, base::TimePoint target)>;

  virtual ~VsyncWaiter() = default;
  // One call for each request, never from within it.
  virtual void AwaitVsync(Callback callback) = 0;
};

// Ticks on a fixed grid. Who asks after a rest doesn't wait: the last tick is still free.
class TimerVsyncWaiter final : public VsyncWaiter {
 public:
  static constexpr double kUsualRate = 60;

  // `refresh_rate` 0: the usual one.
  TimerVsyncWaiter(base::RefPtr<base::TaskRunner> ui, double refresh_rate);
  void AwaitVsync(Callback callback) override;

 private:
  const base::RefPtr<base::TaskRunner> ui_;
  const base::TimeDelta interval_;
  base::TimePoint last_tick_;  // that was given away
};

}  // namespace engine
