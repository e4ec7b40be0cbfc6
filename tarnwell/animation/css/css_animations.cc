/*
 * Decides what a new style does to the animations and transitions of one element, and plays them
 * frame by frame. CalculateUpdate compares the new style with the old one and with what runs;
 * MaybeApplyPendingUpdate then turns the result into entries of animations_ and transitions_. An
 * update holds indices into animations_, so that vector mustn't change between the two calls. Tick
 * moves the clocks to a frame's time, tells the listener and drops finished transitions, and
 * Compose lays what is in effect over a copy of style_. Both halves share now_, so a style that
 * comes between frames is judged by the time of the last one.
 */
#include "tarnwell/animation/css/css_animations.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <utility>

#include "tarnwell/css/css_property.h"

namespace tarnwell {
namespace {

using base::RefPtr;
using Phase = Timing::Phase;

bool IsHidden(const ComputedStyle& style) {
  return style.non_inherited().display == bo::Display::None;
}

// The properties that an entry of transition-property stands for.
PropertySet ListedProperties(CSSPropertyID entry) {
  if (entry == CSSPropertyID::kAll) return kAnimatableProperties;
  // The entry goes in as well, for a property that stands for itself alone. The intersection below
  // drops whatever can't be animated, be it the entry or one of its longhands.
  PropertySet properties = {entry};
  for (const CSSPropertyID longhand : css::ShorthandForProperty(entry)) properties.Add(longhand);
  return properties & kAnimatableProperties;
}

}  // namespace

// While there is no start time, that is before the first Tick and during a pause, the clock stands
// at hold_time.
double AnimationClock::At(std::optional<base::TimePoint> now) const {
  if (!start_time || !now) return hold_time;
  return std::chrono::duration<double>(*now - *start_time).count();
}

// Sets the start back by the time already held, so the clock goes on from where it stood: held at
// 1.5 s, a frame at 10 s gives a start of 8.5 s, and the frame at 10.5 s reads 2 s. A clock that
// is running or paused is left alone.
void AnimationClock::Tick(base::TimePoint now) {
  if (start_time || is_paused) return;
  const std::chrono::duration<double> held(hold_time);
  start_time = now + -std::chrono::duration_cast<base::TimeDelta>(held);
}

// Resuming just clears the flag: hold_time stays, and the next Tick derives a new start from it,
// so the pause itself doesn't count.
void AnimationClock::SetPaused(bool paused, std::optional<base::TimePoint> now) {
  if (std::exchange(is_paused, paused) == paused || !paused) return;
  // Read before the start time goes, or At would return the old hold_time.
  hold_time = At(now);
  start_time.reset();
}

// --- A new style ---

CSSAnimationUpdate CSSAnimations::CalculateUpdate(const StyleShadowNode& node) const {
  CSSAnimationUpdate update;
  // Animations come first, because the transitions ask which properties the new and updated
  // animations cover.
  CalculateAnimationUpdate(node, update);
  CalculateTransitionUpdate(node, update);
  return update;
}

// Matches the listed names with animations_ by name and occurrence, not by position, so reordering
// the list restarts nothing. In "a, b, a" the first a has occurrence 0, the second 1. An entry
// without keyframes is passed over; if it was running, it ends up cancelled.
void CSSAnimations::CalculateAnimationUpdate(const StyleShadowNode& node,
                                             CSSAnimationUpdate& update) const {
  // Without an old style the new one stands for both, so an element that begins hidden starts
  // nothing.
  const ComputedStyle& old_style = node.old_style ? *node.old_style : *node.style;
  const auto& data = node.style->non_inherited().animations;
  std::vector<bool> goes_on(animations_.size());
  // What runs goes on through the first hidden style.
  const size_t count = IsHidden(*node.style) && IsHidden(old_style) ? 0 : data->names.size();
  for (size_t i = 0; i < count; ++i) {
    const base::AtomString& name = data->names[i];
    if (name == CSSAnimationData::InitialName()) continue;
    if (i >= node.keyframes.size() || !node.keyframes[i]) continue;
    const size_t occurrence = std::count(data->names.begin(), data->names.begin() + i, name);
    // A shorter list of play states repeats: with two states, the third name takes the first one
    // again.
    const bool is_paused =
        data->play_states[i % data->play_states.size()] == EAnimPlayState::kPaused;
    KeyframeEffect effect;
    effect.timing = ConvertToTiming(*data.operator->(), i);
    effect.model = CreateKeyframeEffectModel(*node.keyframes[i], node.style, node.context,
                                             effect.timing.easing);

    const auto running = std::ranges::find_if(animations_, [&](const CSSAnimation& animation) {
      return animation.name == name && animation.occurrence == occurrence;
    });
    if (running == animations_.end()) {
      update.new_animations.push_back({name, occurrence, std::move(effect), is_paused});
      continue;
    }
    const size_t index = running - animations_.begin();
    goes_on[index] = true;
    // The clock isn't part of this, so a changed timing takes hold at the local time already
    // reached.
    update.updated_animations.push_back({index, std::move(effect), is_paused});
  }
  // Counting up gives the ascending order that the erasing in MaybeApplyPendingUpdate relies on.
  for (size_t i = 0; i < goes_on.size(); ++i) {
    if (!goes_on[i]) update.cancelled_animations.push_back(i);
  }
}

// Judges as if the update had been applied: new animations at local time 0, those that go on with
// their new effect at the time they have reached, cancelled ones not at all.
PropertySet CSSAnimations::PropertiesInEffect(const CSSAnimationUpdate& update) const {
  PropertySet properties;
  const auto add = [&](const KeyframeEffect& effect, double local_time) {
    if (effect.At(local_time).is_in_effect) properties |= effect.model->properties();
  };
  for (const NewCSSAnimation& animation : update.new_animations) add(animation.effect, 0);
  for (const UpdatedCSSAnimation& animation : update.updated_animations) {
    add(animation.effect, animations_[animation.index].clock.At(now_));
  }
  return properties;
}

// What the properties of one pass share. Its references point into the node, the update and
// possibly shown_, so it mustn't outlive the call. `scratch` takes the output of trial
// interpolations, which nobody reads.
struct CSSAnimations::TransitionUpdateState {
  const StyleShadowNode& node;
  CSSAnimationUpdate& update;
  // Of the two styles of the document: the end of an animation is no reason to move anything.
  const PropertySet differences;
  const PropertySet animated;
  const RefPtr<const ComputedStyle>& shown;  // Where movements start.
  const RefPtr<ComputedStyle> scratch;
};

// Without an old style there is nothing to come from, and a hidden element has nothing to show, so
// in both cases all that runs is cancelled.
void CSSAnimations::CalculateTransitionUpdate(const StyleShadowNode& node,
                                              CSSAnimationUpdate& update) const {
  PropertySet running;
  for (const auto& [property, transition] : transitions_) running.Add(property);
  if (!node.old_style || IsHidden(*node.old_style) || IsHidden(*node.style)) {
    update.cancelled_transitions = running;
    return;
  }

  // Movements start from what was last composed, if there is such a style, so a transition that is
  // redirected half way goes on from where it is seen.
  TransitionUpdateState state{.node = node,
                              .update = update,
                              .differences = node.style->Differences(*node.old_style),
                              .animated = PropertiesInEffect(update),
                              .shown = shown_.style ? shown_.style : node.old_style,
                              .scratch = node.style->Clone()};
  const auto& data = node.style->non_inherited().transitions;
  PropertySet listed;
  for (size_t i = 0; i < data->properties.size(); ++i) {
    // Running properties are visited even if the document's value is the same as before, so that
    // their targets get checked, too.
    const PropertySet properties = ListedProperties(data->properties[i]);
    listed |= properties;
    (properties & (state.differences | running)).ForEach([&](CSSPropertyID property) {
      CalculateTransitionUpdateForProperty(state, property, i);
    });
  }
  // What runs but is no longer listed ends here.
  update.cancelled_transitions |= running.Without(listed);
}

// Leaves a transition alone that already heads for the new value, cancels one that heads
// elsewhere, and then sees whether a new one can start.
void CSSAnimations::CalculateTransitionUpdateForProperty(TransitionUpdateState& state,
                                                         CSSPropertyID property,
                                                         size_t index) const {
  const RefPtr<const ComputedStyle>& style = state.node.style;
  const auto found = transitions_.find(property);
  const RunningTransition* running = found == transitions_.end() ? nullptr : &found->second;
  if (running) {
    // Compares with the target, not with what is shown: a style that changes other things mustn't
    // restart this movement.
    if (!running->interpolation.to->Differences(*style).Has(property)) return;
    state.update.cancelled_transitions.Add(property);
  }
  // An animation in effect covers the property, so no transition starts beneath it. One that was
  // cancelled above then has no successor.
  if (!state.differences.Has(property) || state.animated.Has(property)) return;
  // The trial at half way shows whether the two values have a way between them. If they don't, or
  // the property has no interpolation type, the value changes at once.
  CSSInterpolationType* type = CSSInterpolationTypesMap::Get(property);
  if (!type || !type(*state.shown, *style, 0.5, *state.scratch)) return;

  NewTransition transition;
  transition.timing = ConvertToTiming(*style->non_inherited().transitions.operator->(), index);
  // A negative delay uses up the duration: -2 s and 1.5 s leave -0.5 s, so there is nothing to
  // play.
  if (transition.timing.delay + transition.timing.duration <= 0) {
    state.update.new_transitions.erase(property);
    return;
  }
  transition.interpolation = {property, state.shown, style, 0, 1, transition.timing.easing};
  transition.came_from = state.node.old_style;
  // The new style goes back to where the running transition came from. Turned around at half way
  // with a factor of 1, the new factor is 0.5 * 1 + 0 = 0.5. Turned around again after half of
  // that, it is 0.5 * 0.5 + 0.5 = 0.75. In its delay the old one hasn't moved yet, so the factor
  // stays 1.
  if (running && !running->came_from->Differences(*style).Has(property)) {
    const AnimationMoment moment = running->At(running->clock.At(now_));
    if (moment.phase != Phase::kBefore) {
      const double done = running->timing.easing->Evaluate(moment.progress, moment.limit);
      const double factor = running->reversing_factor;
      transition.came_from = running->interpolation.to;
      transition.reversing_factor = std::clamp(done * factor + (1 - factor), 0.0, 1.0);
      if (transition.timing.delay < 0) transition.timing.delay *= transition.reversing_factor;
    }
  }
  state.update.new_transitions.try_emplace(property, std::move(transition));
}

// The order matters: updates and cancellations use indices into animations_ as CalculateUpdate saw
// it, so new animations are appended after the erasing.
void CSSAnimations::MaybeApplyPendingUpdate(CSSAnimationUpdate update, const StyleShadowNode& node,
                                            AnimationListener& listener) {
  // Has to come before style_ is replaced, as it compares with the previous one.
  if (shown_.style && node.old_style) LearnWritten(*node.old_style);
  style_ = node.style;
  // Nothing has moved until now: the widgets wait for the document's changes.
  if (!shown_.style) shown_ = {node.style, node.changed};
  for (UpdatedCSSAnimation& updated : update.updated_animations) {
    CSSAnimation& animation = animations_[updated.index];
    animation.effect = std::move(updated.effect);
    animation.clock.SetPaused(updated.is_paused, now_);
  }
  for (const size_t index : update.cancelled_animations) {
    CancelAnimation(animations_[index], now_, listener);
  }
  // From the back, so that no erasure shifts an index still to come: of 1 and 3, 3 goes first.
  for (size_t i = update.cancelled_animations.size(); i-- > 0;) {
    animations_.erase(animations_.begin() + update.cancelled_animations[i]);
  }
  for (NewCSSAnimation& created : update.new_animations) {
    CSSAnimation& animation = animations_.emplace_back();
    animation.effect = std::move(created.effect);
    // Set directly, as a new clock has no time that SetPaused would have to hold.
    animation.clock.is_paused = created.is_paused;
    animation.name = std::move(created.name);
    animation.occurrence = created.occurrence;
  }

  // A redirected transition is in both sets. It has to be erased first, because try_emplace leaves
  // an existing entry as it is.
  update.cancelled_transitions.ForEach([&](CSSPropertyID id) { transitions_.erase(id); });
  for (auto& [property, transition] : update.new_transitions) {
    transitions_.try_emplace(property, RunningTransition{std::move(transition)});
  }
}

// What worklets wrote has come into the document's style meanwhile. It is shown, or something newer
// is, so it is no change.
void CSSAnimations::LearnWritten(const ComputedStyle& old_style) {
  const PropertySet written = old_style.Differences(*style_).Without({CSSPropertyID::kVariable});
  if (written.IsEmpty()) return;
  // Changes a copy, since Compose has handed out the style itself.
  const RefPtr<ComputedStyle> shown = shown_.style->Clone();
  written.ForEach([&](CSSPropertyID id) { shown->SubsumeProperty(old_style, id); });
  shown_.style = shown;
}

// The styles stay, so a Compose afterwards falls back to style_ and reports what differs from the
// last one.
void CSSAnimations::Cancel(AnimationListener& listener) {
  for (const CSSAnimation& animation : animations_) CancelAnimation(animation, now_, listener);
  animations_.clear();
  transitions_.clear();
}

// Breaks off with an empty moment as the new one, and passes on the local time that was reached.
void CSSAnimations::CancelAnimation(const CSSAnimation& animation,
                                    std::optional<base::TimePoint> now,
                                    AnimationListener& listener) {
  animation.effect.TellEvents(animation.moment, {}, animation.clock.At(now),
                              [&](std::string_view type, double elapsed_time) {
                                listener.OnAnimation(type, animation.name, elapsed_time);
                              });
}

// --- A frame ---

void CSSAnimations::Tick(base::TimePoint now, AnimationListener& listener) {
  // Stored before the loop, as UpdateMoment reads it.
  now_ = now;
  for (CSSAnimation& animation : animations_) {
    animation.clock.Tick(now);
    UpdateMoment(animation, listener);
  }
  for (auto entry = transitions_.begin(); entry != transitions_.end();) {
    auto& [property, transition] = *entry;
    transition.clock.Tick(now);
    // An ended transition can go, since the value it leads to is the one in style_. The listener
    // is told before the erasure, because `property` refers into the entry.
    if (transition.At(transition.clock.At(now)).phase != Phase::kAfter) {
      ++entry;
      continue;
    }
    listener.OnTransitionEnd(property, transition.timing.duration);
    entry = transitions_.erase(entry);
  }
}

void CSSAnimations::UpdateMoment(CSSAnimation& animation, AnimationListener& listener) {
  const AnimationMoment moment = animation.effect.At(animation.clock.At(now_));
  animation.effect.TellEvents(animation.moment, moment, 0,
                              [&](std::string_view type, double elapsed_time) {
                                listener.OnAnimation(type, animation.name, elapsed_time);
                              });
  // Stored last: the events come from the step between the old moment and the new one.
  animation.moment = moment;
}

// Starts from a fresh copy, so nothing of the last frame has to be undone. Where two effects set
// the same property, the later one stands, and transitions come after animations.
CSSAnimations::Shown CSSAnimations::Compose() {
  const RefPtr<ComputedStyle> style = style_->Clone();
  bool is_own = true;
  const auto apply = [&](const AnimationEffect& effect, const AnimationClock& clock, auto show) {
    const AnimationMoment moment = effect.At(clock.At(now_));
    if (!moment.is_in_effect) return;
    is_own = false;
    show(moment);
  };
  for (const CSSAnimation& animation : animations_) {
    apply(animation.effect, animation.clock,
          [&](const AnimationMoment& moment) { animation.effect.model->Apply(moment, *style); });
  }
  for (const auto& [property, transition] : transitions_) {
    apply(transition, transition.clock, [&](const AnimationMoment& moment) {
      transition.interpolation.Apply(moment.progress, moment.limit, *style);
    });
  }

  style->CompareWith(*shown_.style);
  style->AdjustStyle();
  // Adds what the first style brought along and nobody has been told yet. The next line empties
  // it, so it is reported once.
  const PropertySet changed = style->changed() | shown_.changed;
  shown_ = {is_own ? style_ : style, {}};
  return {shown_.style, changed};
}

template <typename Visit>
void CSSAnimations::VisitRunning(const Visit& visit) const {
  const auto visit_one = [&](const AnimationEffect& effect, const AnimationClock& clock) {
    if (!clock.is_paused) visit(effect, clock.At(now_));
  };
  for (const CSSAnimation& animation : animations_) visit_one(animation.effect, animation.clock);
  for (const auto& [property, transition] : transitions_) visit_one(transition, transition.clock);
}

double CSSAnimations::TimeToEvent() const {
  double time = INFINITY;
  VisitRunning([&](const AnimationEffect& effect, double local_time) {
    time = std::min(time, effect.TimeToEvent(local_time));
  });
  return time;
}

double CSSAnimations::TimeSinceStart() const {
  double time = INFINITY;
  VisitRunning([&](const AnimationEffect& effect, double local_time) {
    // Negative during the delay: at 0.5 s with a delay of 2 s it is -1.5 and doesn't count, while
    // a delay of -1 s gives 1.5. The smallest one wins, so the answer is about what began last.
    const double since = local_time - effect.timing.delay;
    if (since >= 0) time = std::min(time, since);
  });
  return time;
}

bool CSSAnimations::IsMoving() const {
  const auto is_moving = [&](const CSSAnimation& animation) {
    const AnimationMoment moment = animation.effect.At(animation.clock.At(now_));
    // Scripts move one by its delay, too, also while it is paused.
    const bool is_news =
        moment.phase != animation.moment.phase || moment.iteration != animation.moment.iteration;
    // Without a start time another frame is needed, in which Tick sets it. An animation past its
    // end stays in animations_ but needs no more frames.
    const bool goes_on = !animation.clock.start_time || moment.phase != Phase::kAfter;
    return is_news || (goes_on && !animation.clock.is_paused);
  };
  // Tick erases transitions as they end, so those still here need frames.
  return !transitions_.empty() || std::ranges::any_of(animations_, is_moving);
}

}  // namespace tarnwell
