#pragma once

#include <time.h>

#include <chrono>
#include <compare>
#include <cstdint>
#include <cstdlib>
#include <limits>

namespace tarnwell::base {

using TimeDelta = std::chrono::nanoseconds;

// A moment on the system's one clock: raw monotonic nanoseconds. Whatever schedules, measures or
// waits in this system asks Now() and no other clock, so that the values can be compared.
class TimePoint {
 public:
  constexpr TimePoint() = default;

  static TimePoint Now() {
    timespec time;
    if (clock_gettime(CLOCK_MONOTONIC_RAW, &time) != 0) std::abort();
    return TimePoint(int64_t{time.tv_sec} * 1'000'000'000 + time.tv_nsec);
  }

  // Never: a wait until then has no deadline.
  static constexpr TimePoint Max() { return TimePoint(std::numeric_limits<int64_t>::max()); }

  constexpr int64_t nanoseconds() const { return nanoseconds_; }

  // Both saturate: a huge delay means never, not long ago.
  friend constexpr TimePoint operator+(TimePoint time, TimeDelta delta) {
    int64_t sum;
    if (!__builtin_add_overflow(time.nanoseconds_, delta.count(), &sum)) return TimePoint(sum);
    return TimePoint(delta.count() > 0 ? std::numeric_limits<int64_t>::max()
                                       : std::numeric_limits<int64_t>::min());
  }
  friend constexpr TimeDelta operator-(TimePoint end, TimePoint start) {
    int64_t difference;
    if (!__builtin_sub_overflow(end.nanoseconds_, start.nanoseconds_, &difference)) {
      return TimeDelta(difference);
    }
    return end > start ? TimeDelta::max() : TimeDelta::min();
  }

  friend constexpr auto operator<=>(TimePoint, TimePoint) = default;

 private:
  explicit constexpr TimePoint(int64_t nanoseconds) : nanoseconds_(nanoseconds) {}

  int64_t nanoseconds_ = 0;
};

}  // namespace tarnwell::base
