#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "tarnwell/base/task_runner.h"
#include "tarnwell/base/time_point.h"

namespace engine {
class TarnwellImage;
}

namespace tarnwell {

// Plays an animated image: each frame for its time, as often as the image says, and only as long as
// somebody paints it. UI thread.
class AnimationImageScheduler : public std::enable_shared_from_this<AnimationImageScheduler> {
 public:
  explicit AnimationImageScheduler(base::RefPtr<base::TaskRunner> ui_runner)
      : ui_runner_(std::move(ui_runner)) {}

  // The image has its first frame. `callback` gets the count of frames that were shown.
  void Attach(std::weak_ptr<engine::TarnwellImage> image,
              std::function<void(uint32_t frames)> callback);
  // Is called with each paint.
  void OnFrame();
  // Nobody shows it any more. The next paint goes on.
  void Pause();
  // For somebody else, who is to see all of its rounds.
  void StartAgainIfEnded();

 private:
  bool HasEnded(const engine::TarnwellImage& image) const;
  void LoadNextFrame();
  void FrameIsReady(base::TimeDelta last_duration);

  const base::RefPtr<base::TaskRunner> ui_runner_;
  std::weak_ptr<engine::TarnwellImage> image_;
  std::function<void(uint32_t)> callback_;
  base::TimePoint due_;  // when the current frame should have come
  uint32_t frames_ = 0;
  uint32_t round_ = 0;
  bool is_waiting_ = false;  // for the next frame
};

}  // namespace tarnwell
