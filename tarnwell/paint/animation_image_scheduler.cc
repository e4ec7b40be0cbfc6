/*
 * Steps an animated image from frame to frame, driven by paints: OnFrame posts a task for the end
 * of the current frame, LoadNextFrame asks the image for the next one, and FrameIsReady counts it
 * and calls back. The next step needs another OnFrame, so without paints the image stands still. A
 * task posted before a Pause finds another round_ and does nothing.
 */
#include "tarnwell/paint/animation_image_scheduler.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "engine_changes/flutter/lib/ui/tarnwell_ext/tarnwell_image.h"

namespace tarnwell {

using base::TimeDelta;
using base::TimePoint;

namespace {

TimeDelta DurationOf(const engine::TarnwellImage& image) {
  return std::chrono::milliseconds(image.GetFrameDuration());
}

}  // namespace

void AnimationImageScheduler::Attach(std::weak_ptr<engine::TarnwellImage> image,
                                     std::function<void(uint32_t frames)> callback) {
  Pause();
  image_ = std::move(image);
  callback_ = std::move(callback);
  frames_ = 1;
  due_ = TimePoint::Now();
}

void AnimationImageScheduler::OnFrame() {
  const auto image = image_.lock();
  if (!image || is_waiting_ || HasEnded(*image)) return;
  is_waiting_ = true;
  // A frame of 100 ms that was due at 1000 and is painted at 1030 waits for 70 more. If its time
  // is over, there is no delay.
  const TimeDelta delay = due_ + DurationOf(*image) - TimePoint::Now();
  ui_runner_->PostDelayedTask(
      [weak = weak_from_this(), round = round_] {
        const auto self = weak.lock();
        if (self && self->round_ == round) self->LoadNextFrame();
      },
      std::max(delay, TimeDelta::zero()));
}

void AnimationImageScheduler::Pause() {
  ++round_;
  is_waiting_ = false;
}

// After the last frame comes the first one.
void AnimationImageScheduler::StartAgainIfEnded() {
  const auto image = image_.lock();
  if (!image || image->HasFailed() || !HasEnded(*image)) return;
  // Attach begins at 1, for the first frame is there already. Here it is still to come, and
  // FrameIsReady counts it.
  frames_ = 0;
  is_waiting_ = true;
  LoadNextFrame();
}

bool AnimationImageScheduler::HasEnded(const engine::TarnwellImage& image) const {
  if (image.HasFailed()) return true;
  // 10 frames played 3 times end at 30. In 64 bits, as the product may not fit into 32.
  return !image.IsInfinitePlayCount() &&
         int64_t{frames_} >= int64_t{image.GetFrameCount()} * image.GetPlayCount();
}

void AnimationImageScheduler::LoadNextFrame() {
  const auto image = image_.lock();
  if (!image) return;
  image->SetOnFrameCallback([weak = weak_from_this(), duration = DurationOf(*image)] {
    if (const auto self = weak.lock()) self->FrameIsReady(duration);
  });
  image->LoadNextFrame();
}

void AnimationImageScheduler::FrameIsReady(TimeDelta last_duration) {
  is_waiting_ = false;
  const auto image = image_.lock();
  if (!image || image->HasFailed()) return;
  ++frames_;
  // Counted from when the last one was due, so that slow frames don't add up. After a pause it
  // goes on from here.
  due_ = due_ + last_duration;
  const TimePoint now = TimePoint::Now();
  if (now - due_ > DurationOf(*image)) due_ = now;
  callback_(frames_);
}

}  // namespace tarnwell
