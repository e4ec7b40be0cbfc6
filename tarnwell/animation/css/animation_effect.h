#pragma once

#include <cstddef>
#include <functional>
#include <string_view>

#include "tarnwell/css/timing_data.h"

// When things move: pure functions of a local time in seconds, which begins with the delay.
namespace tarnwell {

struct Timing {
  enum class Phase { kBefore, kActive, kAfter, kNone };

  double delay = 0;     // May be negative.
  double duration = 0;  // Of one iteration.
  double iteration_count = 1;
  AnimationDirection direction = AnimationDirection::kNormal;
  AnimationFillMode fill_mode = AnimationFillMode::kNone;
  // Of a transition over all of it, of an animation between each two keyframes.
  TimingFunction::Ptr easing = TimingFunction::Linear();

  // The time of all iterations; may be infinite.
  double ActiveDuration() const;
  double EndTime() const;
};

// The entries of an element's lists at `index`; shorter lists start over.
Timing ConvertToTiming(const CSSTransitionData& transitions, size_t index);
Timing ConvertToTiming(const CSSAnimationData& animations, size_t index);

// What an effect does at a moment.
struct AnimationMoment {
  Timing::Phase phase = Timing::Phase::kNone;  // None: it doesn't run, or not yet.
  bool is_in_effect = false;
  double iteration = 0;  // May be infinite.
  double progress = 0;   // Of the iteration, in its direction.
  gfx::TimingFunction::LimitDirection limit = gfx::TimingFunction::LimitDirection::Right;
};

struct AnimationEffect {
  Timing timing;

  AnimationMoment At(double local_time) const;
  // How long it takes until it begins, ends, or starts again; infinite after its end.
  double TimeToEvent(double local_time) const;
  // What scripts hear when the first moment is followed by the second. `cancel_time` counts when
  // that one doesn't run any more.
  using OnEvent = std::function<void(std::string_view type, double elapsed_time)>;
  void TellEvents(const AnimationMoment& before, const AnimationMoment& now, double cancel_time,
                  const OnEvent& on_event) const;
};

}  // namespace tarnwell
