#include "tarnwell/renderer/widget_animation.h"

#include <chrono>
#include <utility>

#include "tarnwell/renderer/animator.h"

namespace tarnwell {

struct WidgetAnimation::State {
  void OnFrame(base::TimePoint time);

  const std::weak_ptr<Animator> animator;
  const base::TimeDelta duration;
  const std::unique_ptr<const Curve> curve;
  std::vector<std::function<void(float)>> listeners{};
  std::optional<base::TimePoint> start{};
  base::Subscription frames{};
};

WidgetAnimation::WidgetAnimation(std::weak_ptr<Animator> animator, base::TimeDelta duration,
                                 std::unique_ptr<const Curve> curve)
    : state_(new State{std::move(animator), duration, std::move(curve)}) {}

WidgetAnimation::~WidgetAnimation() { state_->frames = base::Subscription(); }

void WidgetAnimation::AddListener(std::function<void(float)> listener) {
  state_->listeners.push_back(std::move(listener));
}

void WidgetAnimation::Start() {
  const auto animator = state_->animator.lock();
  if (!animator) return;
  state_->start.reset();
  state_->frames = animator->AddFrameCallback([weak = std::weak_ptr(state_)](base::TimePoint time) {
    if (const auto state = weak.lock()) state->OnFrame(time);
  });
  animator->ScheduleFrame();
}

// Whole microseconds count. At exactly start + duration it isn't over yet, and ends in the next
// frame.
void WidgetAnimation::State::OnFrame(base::TimePoint time) {
  if (!start) start = time;
  const int64_t passed = (time - *start) / std::chrono::microseconds(1);
  const int64_t whole = duration / std::chrono::microseconds(1);
  const bool is_over = whole <= 0 || *start + duration < time;
  if (is_over) {
    frames = base::Subscription();
  } else if (const auto shared = animator.lock()) {
    shared->ScheduleFrame();
  }
  const float value =
      is_over ? 1 : curve->Transform(static_cast<float>(passed) / static_cast<float>(whole));
  for (size_t i = 0; i < listeners.size(); ++i) listeners[i](value);
}

}  // namespace tarnwell
