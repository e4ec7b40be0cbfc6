#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <vector>

#include "tarnwell/base/callback_list.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/base/time_point.h"

namespace tarnwell {

class FlutterEngine;

// The clock of a window's own animations: tells frames and idle times of the engine on. UI thread.
class Animator : public std::enable_shared_from_this<Animator> {
 public:
  Animator();
  ~Animator();
  Animator(const Animator&) = delete;
  Animator& operator=(const Animator&) = delete;

  // In each frame, the last one first. Who comes during a frame counts from the next one on; who is
  // taken out during a frame still has its turn in it, so a callback holds its owner weakly.
  base::Subscription AddFrameCallback(std::function<void(base::TimePoint)> callback);
  // In the engine's idle time, again and again as long as it answers true.
  void ScheduleIdleCallback(std::function<bool(base::TimePoint deadline)> callback);
  void ScheduleFrame();

  void AttachToEngine(base::RefPtr<FlutterEngine> engine);

 private:
  struct FrameCallback {
    int32_t id;
    std::function<void(base::TimePoint)> callback;
  };

  void OnBeginFrame(base::TimePoint time);
  void OnIdle(base::TimePoint deadline);

  base::RefPtr<FlutterEngine> engine_;
  bool frame_scheduled_ = false;
  int32_t next_id_ = 0;
  std::vector<std::shared_ptr<FrameCallback>> frame_callbacks_;
  std::list<std::function<bool(base::TimePoint)>> idle_callbacks_;
};

}  // namespace tarnwell
