#pragma once

#include <optional>

#include "framework/render/render_object.h"

namespace framework {

// Has an object's Animate called after some time, and says there whether that has passed. It goes
// by the clock: a busy thread begins its frames late, with a time that may lie before the alarm's.
//
//   alarm_.Set(*this, kPause);
//   bool Animate(TimePoint) override { if (alarm_.Rings()) ... }
//
// It may be put off with every key or frame: that wakes the object now and then, not once for each
// time. So Animate has to ask it even when nothing else is left to do.
class Alarm {
 public:
  void Set(RenderObject& object, TimeDelta time) {
    object_ = &object;
    due_ = TimePoint::Now() + time;
    Wait();
  }
  void Stop() { due_.reset(); }
  bool IsSet() const { return due_.has_value(); }
  // True once, when the time has passed.
  bool Rings() {
    if (!due_) return false;
    if (TimePoint::Now() < *due_) return Wait(), false;
    due_.reset();
    return true;
  }

 private:
  void Wait() {
    const TimePoint now = TimePoint::Now();
    if (wakes_at_ > now && wakes_at_ <= *due_) return;  // It will ask again then.
    wakes_at_ = *due_;
    object_->AnimateAfter(*due_ - now);
  }

  RenderObject* object_ = nullptr;  // The one that it belongs to.
  std::optional<TimePoint> due_;
  TimePoint wakes_at_;
};

}  // namespace framework
