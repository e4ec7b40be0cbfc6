/*
 * Turns a keyboard movement into one event for worklets per frame. Move only stores it as waiting
 * and asks for a frame; OnFrame makes it the running one, derives its progress from the time
 * passed, asks for another frame until that is 1, and reports the height. AttachBeginFrame has to
 * come first, as Move uses the animator untested.
 */
#include "tarnwell/animation/worklet/keyboard_animation_controller.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "tarnwell/runtime/worklet_events.h"

namespace tarnwell {

void KeyboardAnimationController::AttachBeginFrame(std::shared_ptr<Animator> animator) {
  animator_ = std::move(animator);
  subscription_ =
      animator_->AddFrameCallback([weak = weak_factory_.GetWeakPtr(this)](base::TimePoint time) {
        if (const auto self = weak.Lock()) self->OnFrame(time);
      });
}

void KeyboardAnimationController::Move(int32_t status, double begin, double end, int32_t duration) {
  // A movement from 0 to 300 at progress 0.5 stands at 150, so one that now closes to 0 gets begin
  // 150 and delta -150.
  if (running_) begin = running_->height();
  waiting_ = Movement{.event = worklet_keys::kOnKeyboardStatusChange.Of(status),
                      .begin = begin,
                      .delta = end - begin,
                      .duration = duration};
  animator_->ScheduleFrame();
}

void KeyboardAnimationController::SetPageBottomPadding(uint32_t view_tag, double padding) {
  for (std::optional<Movement>* movement : {&running_, &waiting_}) {
    // A tag of 0 means that no input has claimed the movement yet.
    if (!*movement || ((*movement)->view_tag != 0 && (*movement)->view_tag != view_tag)) continue;
    (*movement)->view_tag = view_tag;
    (*movement)->page_bottom_padding = padding;
  }
}

void KeyboardAnimationController::OnFrame(base::TimePoint time) {
  if (waiting_) running_ = std::exchange(waiting_, std::nullopt);
  if (!running_ || running_->progress == 1) return;
  // Time counts from the movement's first frame, which therefore reports `begin`, unless a
  // duration of 0 or less leads straight to the end.
  if (!running_->start) running_->start = time;
  const std::chrono::duration<double, std::milli> passed = time - *running_->start;
  running_->progress =
      running_->duration > 0 ? std::clamp(passed.count() / running_->duration, 0.0, 1.0) : 1;
  if (running_->progress < 1) animator_->ScheduleFrame();
  if (!environment_->events) return;
  const Movement now = *running_;  // The handler may cause the next one.
  environment_->events->DispatchOnKeyboardStatusChanged(now.height(), now.page_bottom_padding,
                                                        now.event);
}

}  // namespace tarnwell
