#pragma once

#include <map>
#include <optional>
#include <string_view>
#include <vector>

#include "tarnwell/animation/css/keyframe_effect.h"
#include "tarnwell/base/atom_string.h"
#include "tarnwell/base/time_point.h"
#include "tarnwell/widgets/style_shadow_node.h"

// All that moves on one element. A moment is a function of the frame's time: what is shown is
// composed anew for each frame, out of the element's own style and what runs.
//
//   animations.MaybeApplyPendingUpdate(animations.CalculateUpdate(*node), *node, listener);
//   show(animations.Compose());
//   while (animations.IsMoving()) {
//     animations.Tick(time_of_next_frame, listener);
//     show(animations.Compose());
//   }
namespace tarnwell {

// The local time of something that runs. It starts with the first frame that shows it.
struct AnimationClock {
  std::optional<base::TimePoint> start_time{};
  double hold_time = 0;  // Without a start time.
  bool is_paused = false;

  double At(std::optional<base::TimePoint> now) const;
  void Tick(base::TimePoint now);
  void SetPaused(bool paused, std::optional<base::TimePoint> now);
};

struct Animation {
  KeyframeEffect effect;
  AnimationClock clock{};
  AnimationMoment moment{};  // That of the last frame.
};

struct CSSAnimation : Animation {
  base::AtomString name{};
  size_t occurrence = 0;  // Among the animations of this name.
};

struct NewTransition : AnimationEffect {
  InvalidatableInterpolation interpolation;
  base::RefPtr<const ComputedStyle> came_from;  // Going back there is a reversal.
  double reversing_factor = 1;                  // How much of the way there was to go back.
};

struct RunningTransition : NewTransition {
  AnimationClock clock{};
};

struct NewCSSAnimation {
  base::AtomString name;
  size_t occurrence;
  KeyframeEffect effect;
  bool is_paused;
};
struct UpdatedCSSAnimation {
  size_t index;  // Of what runs.
  KeyframeEffect effect;
  bool is_paused;
};

// What a new style means for what runs.
struct CSSAnimationUpdate {
  std::vector<UpdatedCSSAnimation> updated_animations;
  std::vector<size_t> cancelled_animations;  // In ascending order.
  std::vector<NewCSSAnimation> new_animations;
  PropertySet cancelled_transitions;
  std::map<CSSPropertyID, NewTransition> new_transitions;
};

// Hears of starts, iterations and ends.
class AnimationListener {
 public:
  virtual ~AnimationListener() = default;
  virtual void OnAnimation(std::string_view type, const base::AtomString& name,
                           double elapsed_time) = 0;
  virtual void OnTransitionEnd(CSSPropertyID property, double elapsed_time) = 0;
};

class CSSAnimations {
 public:
  // Changes nothing.
  CSSAnimationUpdate CalculateUpdate(const StyleShadowNode& node) const;
  void MaybeApplyPendingUpdate(CSSAnimationUpdate update, const StyleShadowNode& node,
                               AnimationListener& listener);

  void Tick(base::TimePoint now, AnimationListener& listener);
  // Everything ends at once, without a word about transitions.
  void Cancel(AnimationListener& listener);

  // What the element looks like, its own style if nothing is in effect, and what has to be applied
  // again since it was last asked.
  struct Shown {
    base::RefPtr<const ComputedStyle> style;
    PropertySet changed;
  };
  Shown Compose();

  // Seconds from the last frame until scripts hear of something.
  double TimeToEvent() const;
  // Seconds from when something began to move until the last frame; infinite as long as all waits.
  double TimeSinceStart() const;
  // Whether the next frame may look different.
  bool IsMoving() const;
  bool IsEmpty() const { return animations_.empty() && transitions_.empty(); }

 private:
  struct TransitionUpdateState;

  // Calls it with each effect that isn't paused, and its local time.
  template <typename Visit>
  void VisitRunning(const Visit& visit) const;
  void CalculateAnimationUpdate(const StyleShadowNode& node, CSSAnimationUpdate& update) const;
  void CalculateTransitionUpdate(const StyleShadowNode& node, CSSAnimationUpdate& update) const;
  void CalculateTransitionUpdateForProperty(TransitionUpdateState& state, CSSPropertyID property,
                                            size_t index) const;
  void LearnWritten(const ComputedStyle& old_style);
  PropertySet PropertiesInEffect(const CSSAnimationUpdate& update) const;
  void UpdateMoment(CSSAnimation& animation, AnimationListener& listener);
  static void CancelAnimation(const CSSAnimation& animation, std::optional<base::TimePoint> now,
                              AnimationListener& listener);

  base::RefPtr<const ComputedStyle> style_;  // The document's.
  Shown shown_;  // As it was last composed; `changed` is what the widgets don't know yet.
  std::optional<base::TimePoint> now_;    // The last frame.
  std::vector<CSSAnimation> animations_;  // In the order of their creation: the last one wins.
  std::map<CSSPropertyID, RunningTransition> transitions_;
};

}  // namespace tarnwell
