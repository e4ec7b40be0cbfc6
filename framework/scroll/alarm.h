#pragma once

#include <optional>

#include "framework/render/render_object.h"

namespace framework {

// Has an object's Animate called after some time, and says there whether that has passed. It goes
// by the clock: a busy thread begins its frames late, with a time that may lie before the alarm's.
//
//   alarm_.Set(*this, kPause);
//   bool Animate(TimePoint) override { if (alarm_.Rings()) ... }
class Alarm {
 public:
  void Set(RenderObject& object, TimeDelta time) {
    due_ = TimePoint::Now() + time;
    object.AnimateAfter(time);
  }
  void Stop() { due_.reset(); }
  bool IsSet() const { return due_.has_value(); }
  // Once.
  bool Rings() {
    if (!due_ || TimePoint::Now() < *due_) return false;
    due_.reset();
    return true;
  }

 private:
  std::optional<TimePoint> due_;
};

}  // namespace framework
