#include "tarnwell/renderer/animator.h"

#include <ranges>
#include <utility>

#include "tarnwell/renderer/flutter_engine.h"

namespace tarnwell {

Animator::Animator() = default;

Animator::~Animator() {
  if (!engine_) return;
  engine_->SetBeginFrameCallback(nullptr);
  engine_->SetIdleCallback(nullptr);
}

void Animator::AttachToEngine(base::RefPtr<FlutterEngine> engine) {
  engine_ = std::move(engine);
  engine_->SetBeginFrameCallback([weak = weak_from_this()](base::TimePoint time) {
    if (const auto animator = weak.lock()) animator->OnBeginFrame(time);
  });
  engine_->SetIdleCallback([weak = weak_from_this()](base::TimePoint deadline) {
    if (const auto animator = weak.lock()) animator->OnIdle(deadline);
  });
  if (frame_scheduled_) engine_->ScheduleFrame();
}

base::Subscription Animator::AddFrameCallback(FrameCallback callback) {
  if (!callback) return {};
  const auto entry = std::make_shared<const FrameCallback>(std::move(callback));
  frame_callbacks_.push_back(entry);
  return base::Subscription([weak = weak_from_this(), entry] {
    if (const auto animator = weak.lock()) std::erase(animator->frame_callbacks_, entry);
  });
}

void Animator::ScheduleIdleCallback(IdleCallback callback) {
  if (!callback) return;
  idle_callbacks_.push_back(std::move(callback));
  ScheduleFrame();  // idle time comes with frames alone
}

void Animator::ScheduleFrame() {
  if (std::exchange(frame_scheduled_, true) || !engine_) return;
  engine_->ScheduleFrame();
}

void Animator::OnBeginFrame(base::TimePoint time) {
  frame_scheduled_ = false;
  const auto round = frame_callbacks_;
  for (const auto& callback : round | std::views::reverse) (*callback)(time);
}

void Animator::OnIdle(base::TimePoint deadline) {
  std::list<IdleCallback> round;
  round.swap(idle_callbacks_);
  round.remove_if([deadline](const IdleCallback& callback) { return !callback(deadline); });
  idle_callbacks_.splice(idle_callbacks_.begin(), round);
  if (!idle_callbacks_.empty()) ScheduleFrame();
}

}  // namespace tarnwell
