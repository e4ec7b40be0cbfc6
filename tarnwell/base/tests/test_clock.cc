#include "tarnwell/base/tests/test_clock.h"

#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>

// In nanoseconds; 0: the clock goes by itself.
static std::atomic<int64_t> stopped_at = 0;

// Stands before that of the C library, for modules that the process loads as well.
extern "C" [[gnu::visibility("default")]] int clock_gettime(clockid_t clock,
                                                            timespec* time) noexcept {
  const int64_t now = clock == CLOCK_MONOTONIC_RAW ? stopped_at.load() : 0;
  if (now == 0) return static_cast<int>(syscall(SYS_clock_gettime, clock, time));
  *time = {now / 1'000'000'000, now % 1'000'000'000};
  return 0;
}

namespace tarnwell::base {

// At a full second, for who rounds times shall do it in the same way each time.
TestClock::TestClock() {
  const TimeDelta now(TimePoint::Now().nanoseconds());
  stopped_at = TimeDelta(std::chrono::ceil<std::chrono::seconds>(now)).count();
}

TestClock::~TestClock() { stopped_at = 0; }

void TestClock::Pass(TimeDelta time) { stopped_at += time.count(); }

}  // namespace tarnwell::base
