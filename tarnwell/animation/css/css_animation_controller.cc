/*
 * Carries the animations and transitions of elements from a style change or a frame to the
 * widgets, the document and the scripts. A change updates, cancels or ticks an element's
 * CSSAnimations, with Events listening; Show then applies the composed style and passes it to
 * sync_. AskForFrames keeps the frame subscription while moving_ has entries, and arranges the
 * next OnFrame. Tags in moving_ must also be in elements_, since OnFrame looks them up with at().
 * Elements out of sight are ticked less often, by their due time.
 */
#include "tarnwell/animation/css/css_animation_controller.h"

#include <algorithm>
#include <chrono>
#include <string>
#include <utility>
#include <vector>

#include "tarnwell/base/delete_on.h"
#include "tarnwell/css/css_property.h"
#include "tarnwell/runtime/runtime.h"
#include "tarnwell/runtime/script_events.h"
#include "tarnwell/widgets/style_builder.h"
#include "tarnwell/widgets/widget_manager.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

// Between two frames of what nobody sees.
constexpr base::TimeDelta kRest = std::chrono::milliseconds(100);

// Collects what scripts are to hear, and tells them in one task: element by element the events of
// animations, then those of transitions.
class CSSAnimationController::Events : public AnimationListener {
 public:
  explicit Events(CSSAnimationController& controller) : controller_(controller) {}
  // The end of the object's scope is what sends the batch, so it must not outlive the controller.
  // The task takes the events along and holds the runtime weakly.
  ~Events() override {
    if (events_.empty()) return;
    controller_.runners_.js->PostTask([weak = controller_.runtime_, events = std::move(events_)] {
      for (const auto& [is_transition, event] : events) {
        // Locked anew for every event: if the runtime or its script events are gone by then, the
        // remaining ones are dropped.
        const auto runtime = weak.Lock();
        ScriptEvents* scripts = runtime ? runtime->script_events() : nullptr;
        if (!scripts) return;
        is_transition ? scripts->OnTransition(event) : scripts->OnAnimation(event);
      }
    });
  }

  // Has to be called before an element's events arrive, as the listener calls don't say whose they
  // are.
  void set_target(uint32_t view_tag) { target_ = view_tag; }

  void OnAnimation(std::string_view type, const base::AtomString& name,
                   double elapsed_time) override {
    events_.push_back({false, {target_, type, name.Utf8(), elapsed_time}});
  }
  void OnTransitionEnd(CSSPropertyID property, double elapsed_time) override {
    std::string name(css::GetProperty(property).GetPropertyName());
    events_.push_back({true, {target_, "transitionend", std::move(name), elapsed_time}});
  }

 private:
  struct Entry {
    bool is_transition;
    AnimationEvent event;
  };

  CSSAnimationController& controller_;
  uint32_t target_ = 0;
  std::vector<Entry> events_;
};

// sync_ is built from runners_, not from the parameter, which has been moved from by then. This
// relies on runners_ being declared before sync_.
CSSAnimationController::CSSAnimationController(base::WeakPtr<Runtime> runtime, WindowRef window,
                                               TaskRunners runners)
    : runtime_(std::move(runtime)),
      window_(std::move(window)),
      runners_(std::move(runners)),
      sync_(runners_.ui, runners_.js) {}

CSSAnimationController::~CSSAnimationController() = default;

void CSSAnimationController::Release() const {
  if (DropRef()) base::DeleteOn(runners_.ui, this);
}

void CSSAnimationController::AddAnimation(base::RefPtr<const StyleShadowNode> node) {
  const uint32_t view_tag = node->view_tag;
  // A known tag keeps its animations, so the update is calculated against what already runs; a new
  // one starts with an empty element.
  Element& element = elements_[view_tag];
  element.node = std::move(node);
  {
    Events events(*this);
    events.set_target(view_tag);
    CSSAnimations& animations = element.animations;
    animations.MaybeApplyPendingUpdate(animations.CalculateUpdate(*element.node), *element.node,
                                       events);
  }
  Show(element);
  element.unseen_frames = 0;
  // A default time point is meant to lie in the past: the next frame ticks the element even if it
  // isn't seen.
  element.due = {};
  if (element.animations.IsMoving()) {
    moving_.insert(view_tag);
  } else {
    moving_.erase(view_tag);
  }
  // This ends the life of `element`, so nothing may use it afterwards.
  if (element.animations.IsEmpty()) elements_.erase(view_tag);
  AskForFrames({});
}

void CSSAnimationController::RemoveAnimation(uint32_t view_tag) {
  const auto found = elements_.find(view_tag);
  if (found == elements_.end()) return;
  {
    Events events(*this);
    events.set_target(view_tag);
    found->second.animations.Cancel(events);
  }
  // After Cancel and before the erase: Show composes what is left and still needs the element's
  // node and is_told_moved.
  Show(found->second);
  elements_.erase(found);
  moving_.erase(view_tag);
  AskForFrames({});
}

void CSSAnimationController::OnFrame(base::TimePoint now) {
  // One object for the whole frame, so the events of all its elements go out in one task.
  Events events(*this);
  // Makes delayed requests from before this frame void; see AskForFrames.
  ++frame_count_;
  base::TimeDelta rest = kRest;
  for (auto next = moving_.begin(); next != moving_.end();) {
    const uint32_t view_tag = *next;
    Element& element = elements_.at(view_tag);
    // Read before Show, which calls AwaitPaint on the same node.
    const bool is_seen = IsSeen(element);
    if (!is_seen && now < element.due) {
      // The shortest wait wins: with one element due in 40 ms and another in 100, the next frame
      // is asked for in 40.
      rest = std::min(rest, element.due - now);
      ++next;
      continue;
    }
    events.set_target(view_tag);
    element.animations.Tick(now, events);
    Show(element);
    // Counted before RestTime, which reads it. A seen element gets no rest, so `rest` falls to 0
    // and the next frame follows directly.
    element.unseen_frames = is_seen ? 0 : element.unseen_frames + 1;
    element.due = now + RestTime(element);
    rest = std::min(rest, element.due - now);
    // The iterator moves on before anything is erased. An element that has stopped but isn't empty
    // stays in elements_ without being ticked.
    next = element.animations.IsMoving() ? std::next(next) : moving_.erase(next);
    if (element.animations.IsEmpty()) elements_.erase(view_tag);
  }
  AskForFrames(rest);
}

// It was painted as it is now.
bool CSSAnimationController::IsSeen(const Element& element) {
  // Without a layout node there is no telling, so the element counts as seen and doesn't rest.
  const YogaNode* const node = element.node->chain->layout_node();
  return !node || !node->layout().awaits_paint;
}

void CSSAnimationController::Show(Element& element) {
  const auto [style, changed] = element.animations.Compose();
  if (!changed.IsEmpty()) {
    YogaNode* const node = element.node->chain->layout_node();
    // This and new_room are read before Apply, which may change them.
    const bool was_dirty = node && BONodeIsDirty(node->bo_node());
    const uint8_t new_room = node ? node->layout().new_room : 0;
    StyleBuilder::Apply(*element.node->chain, *style, changed);
    // What is laid out anew by this may move others, and those are in sight.
    const bool may_move_others = node && !was_dirty && BONodeIsDirty(node->bo_node());
    if (node) {
      node->AwaitPaint(!may_move_others);
      node->SetNewRoom(new_room);  // A list that slides in isn't led by a script.
    }
  }
  // The document forgets what is shown with each new style: it has to hear of it even if that is
  // the same.
  const bool is_moved = style != element.node->style;
  // When an element returns to its own style, one more task carries that style to the document;
  // after that, Show adds none until it differs again.
  if (!is_moved && !element.is_told_moved) return;
  element.is_told_moved = is_moved;
  const WidgetManager& chain = *element.node->chain;
  sync_.AddSyncStyleTask(
      {.view_tag = element.node->view_tag,
       .style = chain.written.IsEmpty() ? style : base::RefPtr(chain.shown_style()),
       .base = element.node->style});
}

void CSSAnimationController::AskForFrames(base::TimeDelta rest) {
  if (moving_.empty()) {
    // The exchange lets the subscription be dropped once, however often this is called with
    // nothing moving.
    if (std::exchange(has_frames_, false)) frames_ = {};
    return;
  }
  window_.RunInIsolate([this, rest](Window& window) {
    // Subscribes once; later calls just ask for a frame. The callback holds the controller weakly,
    // so the subscription doesn't keep it alive.
    if (!std::exchange(has_frames_, true)) {
      frames_ = window.animator().AddFrameCallback(
          [weak = weak_factory_.GetWeakPtr(this), window = window_](base::TimePoint now) {
            window.RunInIsolate([&](Window&) {
              if (const auto self = weak.Lock()) self->OnFrame(now);
            });
          });
    }
    if (rest <= base::TimeDelta()) return window.animator().ScheduleFrame();
    runners_.ui->PostDelayedTask(
        [weak = weak_factory_.GetWeakPtr(this), window = window_, last_frame = frame_count_] {
          const auto self = weak.Lock();
          // If a frame has come in the meantime, that one has made its own request, and this older
          // one would add a needless frame.
          if (!self || self->frame_count_ != last_frame) return;
          window.RunInIsolate([](Window& window) { window.animator().ScheduleFrame(); });
        },
        rest);
  });
}

// It may come into sight by itself, and scripts hear of starts and ends in time.
base::TimeDelta CSSAnimationController::RestTime(const Element& element) {
  // Two seconds: what begins out of sight, or is hidden for a part of its way, comes into it
  // without a jerk.
  constexpr int kPatience = 120;
  // Both must hold: 120 frames unseen and two seconds since the start. Otherwise the rest is 0.
  if (element.unseen_frames < kPatience || element.animations.TimeSinceStart() < 2) return {};
  const std::chrono::duration<double> to_event(element.animations.TimeToEvent());
  // Compared as seconds in double before the cast, so an infinite time yields kRest and is never
  // converted. An event in .03 s gives 30 ms, one in 5 s gives 100 ms.
  return to_event < kRest ? std::chrono::duration_cast<base::TimeDelta>(to_event) : kRest;
}

}  // namespace tarnwell
