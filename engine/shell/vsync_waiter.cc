/*
 * Gives each request the current tick of a fixed grid, or the one after the last given if that is
 * later, and posts the callback to the UI task runner.
 */
#include "engine/shell/vsync_waiter.h"

#include <utility>

namespace engine {

TimerVsyncWaiter::TimerVsyncWaiter(base::RefPtr<base::TaskRunner> ui, double refresh_rate)
    : ui_(std::move(ui)),
      interval_(static_cast<int64_t>(1e9 / (refresh_rate > 0 ? refresh_rate : kUsualRate))) {}

void TimerVsyncWaiter::AwaitVsync(Callback callback) {
  const base::TimePoint now = base::TimePoint::Now();
  // Rounds down to the grid: at 60 Hz the interval is 16666666 ns, so 40000000 becomes 33333332. A
  // second request at that moment gets 49999998.
  base::TimePoint tick = now + base::TimeDelta(-(now.nanoseconds() % interval_.count()));
  if (tick <= last_tick_) tick = last_tick_ + interval_;
  last_tick_ = tick;
  ui_->PostTaskForTime([tick, interval = interval_,
                        callback = std::move(callback)] { callback(tick, tick + interval); },
                       tick);
}

}  // namespace engine
