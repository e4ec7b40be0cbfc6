#pragma once

#include <functional>
#include <list>
#include <memory>
#include <vector>

#include "tarnwell/base/callback_list.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/base/time_point.h"

namespace tarnwell {

class FlutterEngine;

// The clock of a window's own animations: tells frames and idle times of the UI engine on. UI
// thread.
class Animator : public std::enable_shared_from_this<Animator> {
 public:
  Animator();
  ~Animator();
  Animator(const Animator&) = delete;
  Animator& operator=(const Animator&) = delete;

  // In each frame, the last one first. Who comes during a frame counts from the next one on; who is
  // taken out during a frame still has its turn in it, so a callback holds its owner weakly.
  using FrameCallback = std::function<void(base::TimePoint)>;
  base::Subscription AddFrameCallback(FrameCallback callback);
  // In the UI engine's idle time, again and again as long as it answers true.
  using IdleCallback = std::function<bool(base::TimePoint deadline)>;
  void ScheduleIdleCallback(IdleCallback callback);
  void ScheduleFrame();
  bool IsFrameScheduled() const { return frame_scheduled_; }

  void AttachToEngine(base::RefPtr<FlutterEngine> engine);

  // --- By the UI engine ---

  void OnBeginFrame(base::TimePoint time);
  void OnIdle(base::TimePoint deadline);

 private:
  base::RefPtr<FlutterEngine> engine_;
  bool frame_scheduled_ = false;
  std::vector<std::shared_ptr<const FrameCallback>> frame_callbacks_;
  std::list<IdleCallback> idle_callbacks_;
};

}  // namespace tarnwell
