/*
 * Turns the entries of an element's timing lists and a local time into a phase, an iteration and a
 * progress, and two such moments into the events between them. ConvertToTiming picks the entries,
 * At places a time among the iterations, TimeToEvent builds on its result, and TellEvents compares
 * two of them. Nothing is stored between calls, so the caller has to keep the earlier moment.
 */
#include "tarnwell/animation/css/animation_effect.h"

#include <algorithm>
#include <cmath>

namespace tarnwell {

using enum Timing::Phase;

double Timing::ActiveDuration() const {
  // 0 times infinity is NaN, which would spoil the clamps and comparisons that use this.
  return duration == 0 || iteration_count == 0 ? 0 : duration * iteration_count;
}

// A delay of -3 with 2 s of iterations would end at -1; it ends at 0 instead, and At gives kAfter
// from time 0 on.
double Timing::EndTime() const { return std::max(0.0, delay + ActiveDuration()); }

namespace {

// The list must not be empty, as index % 0 is undefined. Index 3 in a list of two takes entry 1.
const auto& Entry(const auto& list, size_t index) { return list[index % list.size()]; }

Timing ConvertLists(const CSSTimingData& data, size_t index) {
  return {.delay = Entry(data.delays, index),
          .duration = Entry(data.durations, index).value_or(0),
          .easing = Entry(data.timing_functions, index)};
}

bool FillsBackwards(AnimationFillMode mode) {
  return mode == AnimationFillMode::kBackwards || mode == AnimationFillMode::kBoth;
}
bool FillsForwards(AnimationFillMode mode) {
  return mode == AnimationFillMode::kForwards || mode == AnimationFillMode::kBoth;
}

bool GoesBackwards(AnimationDirection direction, double iteration) {
  // Iterations count from 0, so the first is even. fmod of infinity is NaN, hence the separate
  // test.
  const bool is_even = std::isinf(iteration) || std::fmod(iteration, 2) == 0;
  switch (direction) {
    case AnimationDirection::kNormal:
      return false;
    case AnimationDirection::kReverse:
      return true;
    case AnimationDirection::kAlternate:
      return !is_even;
    case AnimationDirection::kAlternateReverse:
      return is_even;
  }
  return false;
}

}  // namespace

Timing ConvertToTiming(const CSSTransitionData& transitions, size_t index) {
  Timing timing = ConvertLists(transitions, index);
  // The start is held during the delay, but nothing is held after the end.
  timing.fill_mode = AnimationFillMode::kBackwards;
  return timing;
}

Timing ConvertToTiming(const CSSAnimationData& animations, size_t index) {
  Timing timing = ConvertLists(animations, index);
  timing.iteration_count = Entry(animations.iteration_counts, index);
  timing.direction = Entry(animations.directions, index);
  timing.fill_mode = Entry(animations.fill_modes, index);
  return timing;
}

AnimationMoment AnimationEffect::At(double local_time) const {
  const double active = timing.ActiveDuration();
  const double end = timing.EndTime();
  AnimationMoment moment;
  // std::clamp needs 0 <= end, which EndTime ensures. With a duration of 0 the two bounds coincide
  // and nothing is ever kActive.
  moment.phase = local_time < std::clamp(timing.delay, 0.0, end) ? kBefore
                 : local_time >= end                             ? kAfter
                                                                 : kActive;
  moment.is_in_effect = moment.phase == kActive ||
                        (moment.phase == kBefore && FillsBackwards(timing.fill_mode)) ||
                        (moment.phase == kAfter && FillsForwards(timing.fill_mode));

  // The iterations that have passed. Rounded, the quotient may lie beyond the last one.
  double overall = 0;
  // Taking the count itself avoids 0 / 0 when there is no duration.
  if (moment.phase == kAfter) {
    overall = timing.iteration_count;
  } else if (timing.duration > 0) {
    const double time = std::clamp(local_time - timing.delay, 0.0, active);
    overall = std::min(time / timing.duration, timing.iteration_count);
  }
  double progress = std::isinf(overall) ? 0 : std::fmod(overall, 1);
  // The end belongs to the last iteration, not to one after it.
  const bool is_at_end = moment.phase != kBefore && overall == timing.iteration_count;
  if (progress == 0 && is_at_end && overall != 0) progress = 1;
  // At the end of 2 iterations, overall is 2 and progress 1, which gives iteration 1. At the end
  // of 1.5, progress is .5 and the iteration is 1 as well.
  moment.iteration = std::isinf(overall) ? overall : std::floor(overall) - (progress == 1 ? 1 : 0);

  const bool backwards = GoesBackwards(timing.direction, moment.iteration);
  moment.progress = backwards ? 1 - progress : progress;
  // Steps that jump at the very start or end haven't done so before the one and after the other.
  if (moment.phase == (backwards ? kAfter : kBefore)) {
    moment.limit = gfx::TimingFunction::LimitDirection::Left;
  }
  return moment;
}

double AnimationEffect::TimeToEvent(double local_time) const {
  const AnimationMoment moment = At(local_time);
  if (moment.phase == kAfter) return INFINITY;
  if (moment.phase == kBefore) return timing.delay - local_time;
  // With a delay of 1, a duration of 2 and a count of 1.5, time 3.5 is in iteration 1: the end at
  // 4 comes before the boundary at 5, so .5 is left.
  return std::min(timing.EndTime(), timing.delay + (moment.iteration + 1) * timing.duration) -
         local_time;
}

void AnimationEffect::TellEvents(const AnimationMoment& before, const AnimationMoment& now,
                                 double cancel_time, const OnEvent& on_event) const {
  if (before.phase == now.phase) {
    if (now.phase == kActive && now.iteration != before.iteration) {
      // From iteration 2 to 3 and back from 3 to 2, the boundary is 3. Several boundaries passed
      // at once give one event.
      const double boundary = now.iteration + (now.iteration < before.iteration ? 1 : 0);
      on_event("animationiteration", boundary * timing.duration);
    }
    return;
  }
  // Elapsed times leave out a positive delay. A delay of -1 with 2 s of iterations starts the
  // interval at 1.
  const double active = timing.ActiveDuration();
  // Adding 0 turns -0 into 0.
  const double start_of_interval = std::clamp(-timing.delay, 0.0, active) + 0.0;
  const double end_of_interval = active;

  const bool was_waiting = before.phase == kNone || before.phase == kBefore;
  const bool was_after = before.phase == kAfter;
  // A jump across the whole active phase, either way, gives a start here and an end below, in this
  // order.
  if ((was_waiting && (now.phase == kActive || now.phase == kAfter)) ||
      (was_after && (now.phase == kActive || now.phase == kBefore))) {
    on_event("animationstart", was_after ? end_of_interval : start_of_interval);
  }
  if (now.phase == kAfter) {
    on_event("animationend", end_of_interval);
  } else if (now.phase == kBefore && before.phase != kNone) {
    // Coming from kNone, the effect just begins its delay, and nothing is told.
    on_event("animationend", start_of_interval);
  } else if (now.phase == kNone && !was_after) {
    on_event("animationcancel", cancel_time);
  }
}

}  // namespace tarnwell
