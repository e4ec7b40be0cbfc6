#pragma once

#include "tarnwell/base/time_point.h"

namespace tarnwell::base {

// As long as one exists, TimePoint's clock stands still for everybody in the process, and time
// passes when the test says so, however busy the machine is:
//
//   TestClock clock;
//   button.Press();
//   clock.Pass(500ms);
//   EXPECT_TRUE(button.is_held());
//
// Threads that wait for a time go by the real clock, so it isn't for tests with any.
class TestClock {
 public:
  TestClock();
  ~TestClock();
  TestClock(const TestClock&) = delete;
  TestClock& operator=(const TestClock&) = delete;

  void Pass(TimeDelta time);
};

}  // namespace tarnwell::base
