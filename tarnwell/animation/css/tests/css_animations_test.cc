/*
 * Tests CSS animations and transitions on one element, frame by frame and without widgets.
 * AnimatedBox is both the document and the listener: a change of style runs through StyleChanged
 * into CSSAnimations, Frames moves the time on, and both keep the composed style for the getters.
 * Events gather in a string until Events() takes them. Chained calls run from left to right, so
 * their order is the story that a test tells.
 */
#include "tarnwell/animation/css/css_animations.h"

#include <gtest/gtest.h>

#include <charconv>
#include <chrono>
#include <string>
#include <vector>

#include "tarnwell/animation/css/tests/browser_cases.h"
#include "tarnwell/css/css_property.h"
#include "tarnwell/style/tests/test_document.h"
#include "tarnwell/widgets/widget_manager.h"

namespace tarnwell {

namespace {

// A page with one element and its movements, at frames of a chosen time.
class AnimatedBox : public TestDocument, public AnimationListener {
 public:
  explicit AnimatedBox(std::string_view css = "")
      : TestDocument(std::string("@keyframes op{from{opacity:0}to{opacity:1}}") +
                     "@keyframes x{from{opacity:0}to{opacity:.2}}"
                     "@keyframes y{from{opacity:.8}to{opacity:1}}" +
                     std::string(css)),
        box_(Add(root(), "view")) {}

  // Replaces the whole inline style, so a declaration that is to stay has to be repeated in each
  // call. Update leads to StyleChanged, which renews what is shown even without a frame.
  AnimatedBox& Style(std::string_view text) {
    SetStyle(box_, text);
    Update();
    return *this;
  }
  AnimatedBox& Class(std::string_view names) {
    SetClass(box_, names);
    Update();
    return *this;
  }
  // Ticks once for each time, in seconds, and composes after each. All times are moved by the same
  // 1000 s, so only their distances matter to what is shown.
  AnimatedBox& Frames(std::initializer_list<double> seconds) {
    for (const double time : seconds) {
      const auto since_start =
          std::chrono::duration_cast<base::TimeDelta>(std::chrono::duration<double>(1000 + time));
      animations_.Tick(base::TimePoint() + since_start, *this);
      shown_ = animations_.Compose().style;
    }
    return *this;
  }

  // A worklet's width, as the document hears of it.
  AnimatedBox& Write(float width) {
    // Puts a changed clone in place of the computed style, as Excute does for a worklet. No
    // StyleChanged follows, so what is shown stays as it was until the next style or frame.
    const base::RefPtr<ComputedStyle> written = box_.style_data.computed->Clone();
    written->SetWidth(Length::Fixed(width));
    box_.style_data.computed = written;
    return *this;
  }

  const PropertySet& changed() const { return changed_; }
  float opacity() const { return shown_->non_inherited().opacity; }
  float width() const { return shown_->box().width.GetValue(); }
  float height() const { return shown_->box().height.GetValue(); }
  bool IsMoving() const { return animations_.IsMoving(); }
  // "start 0, end 1": what was heard since it was last asked.
  std::string Events() { return std::exchange(events_, {}); }

 private:
  // Hands the change to CSSAnimations by hand: the update is calculated from the old and new
  // style, applied, and then composed. Other nodes of the document are left out.
  void StyleChanged(ShadowNode& node, const ComputedStyle* old_style,
                    const ComputedStyle& new_style, const PropertySet& changed) override {
    TestDocument::StyleChanged(node, old_style, new_style, changed);
    if (&node != &box_) return;
    auto styled = base::MakeRefCounted<StyleShadowNode>();
    styled->old_style = base::RefPtr(old_style);
    styled->style = base::RefPtr(&new_style);
    styled->changed = changed;
    // One entry is pushed for each name, in the order of the names, so that the two lists stay in
    // step.
    for (const base::AtomString& name : new_style.non_inherited().animations->names) {
      styled->keyframes.push_back(engine().FindKeyframes(0, name, new_style));
    }
    styled->context.font_size = 16;
    animations_.MaybeApplyPendingUpdate(animations_.CalculateUpdate(*styled), *styled, *this);
    const CSSAnimations::Shown shown = animations_.Compose();
    shown_ = shown.style;
    // Frames doesn't touch this, so changed() tells of the last style even after later frames.
    changed_ = shown.changed;
  }

  // to_chars writes the shortest form that reads back the same, so 1 s is "1" and a quarter
  // "0.25", as the expected strings have them.
  void Hear(std::string_view what, double elapsed_time) {
    char number[32];
    const auto end = std::to_chars(number, std::end(number), elapsed_time).ptr;
    if (!events_.empty()) events_ += ", ";
    events_ += std::string(what) + ' ' + std::string(number, end);
  }
  void OnAnimation(std::string_view type, const base::AtomString&, double elapsed_time) override {
    // Cuts off the common prefix: "animationstart" is heard as "start".
    Hear(type.substr(std::string_view("animation").size()), elapsed_time);
  }
  void OnTransitionEnd(CSSPropertyID property, double elapsed_time) override {
    Hear(css::GetProperty(property).GetPropertyName(), elapsed_time);
  }

  CSSAnimations animations_;
  base::RefPtr<const ComputedStyle> shown_;
  PropertySet changed_;  // With the last style.
  std::string events_;
  ShadowNode& box_;
};

// The columns after "animation" are the rest of the shorthand, the time and the expected opacity.
// The element's own .5 lies between the keyframes' .1 and .9, so a wrong fill would show.
TEST(CSSAnimations, ShowWhatABrowserShows) {
  size_t count = 0;
  for (const auto& parts : ReadBrowserCases()) {
    if (parts[0] != "animation") continue;
    AnimatedBox box("@keyframes b{from{opacity:.1}to{opacity:.9}}");
    // The frame at 0 comes first because an animation counts its time from the first frame that it
    // gets.
    box.Style("opacity:.5; animation:b " + parts[1]).Frames({0});
    if (std::stod(parts[2]) > 0) box.Frames({std::stod(parts[2])});
    EXPECT_NEAR(box.opacity(), std::stod(parts[3]), 1e-4) << parts[1] << " at " << parts[2];
    ++count;
  }
  // The exact number notices a file that is missing or has lost rows; it has to change along with
  // the table.
  EXPECT_EQ(count, 200u);
}

TEST(CSSAnimations, AnElementAtRestShowsItsOwnValue) {
  AnimatedBox box;
  box.Style("opacity:.5; animation:op 1s linear").Frames({0});
  EXPECT_EQ(box.opacity(), 0);
  box.Frames({.25});
  EXPECT_EQ(box.opacity(), .25f);
  box.Frames({1});
  EXPECT_EQ(box.opacity(), .5f);
  EXPECT_EQ(box.Events(), "start 0, end 1");
  EXPECT_FALSE(box.IsMoving());
  // The animation is the same as before and only the width is new, so the one that has ended must
  // not start again.
  box.Style("opacity:.5; animation:op 1s linear; width:10px");
  EXPECT_FALSE(box.IsMoving());
  EXPECT_EQ(box.opacity(), .5f);
}

TEST(CSSAnimations, FillForwardsUntilTheyAreTakenAway) {
  AnimatedBox box;
  box.Style("opacity:.5; animation:op 1s linear forwards").Frames({0, 1, 7});
  EXPECT_EQ(box.opacity(), 1);
  EXPECT_EQ(box.Events(), "start 0, end 1");
  // Taking away an animation that has already told of its end brings back the element's value, but
  // no cancel event.
  box.Style("opacity:.5; animation:none");
  EXPECT_EQ(box.opacity(), .5f);
  EXPECT_EQ(box.Events(), "");
}

TEST(CSSAnimations, TellWhatHasHappenedBetweenFrames) {
  // The times in the events are those within the animation, not those of the frames. A delay of
  // -1.5s would begin at 1.5, but is held to the length of 1 s. Of several iterations begun
  // between two frames only the latest is told: 2.5 gives iteration 2, and 4.9 gives iteration 4
  // without 3.
  const struct {
    const char* animation;
    std::initializer_list<double> frames;
    const char* events;
  } kCases[] = {
      {"op 1s", {0, 5}, "start 0, end 1"},
      {"op 0s", {0, 5}, "start 0, end 0"},
      {"op 1s -1.5s", {0, 5}, "start 1, end 1"},
      {"op 0s .2s", {0, 5}, "start 0, end 0"},
      {"op 1s 5", {0, 2.5, 4.9}, "start 0, iteration 2, iteration 4"},
      {"op 1s -1", {0, 5}, "start 0, end 0"},
      {"none", {0, 5}, ""},
      {"missing 1s", {0, 5}, ""},
  };
  for (const auto& [animation, frames, events] : kCases) {
    AnimatedBox box;
    box.Style(std::string("width:1px; animation:") + animation).Frames(frames);
    EXPECT_EQ(box.Events(), events) << animation;
  }
  AnimatedBox box;
  box.Style("animation:op 1s 5").Frames({0, 4.9}).Events();
  // An animation cut off before its end is cancelled at the time it had reached in the last frame.
  EXPECT_EQ(box.Style("animation:none").Events(), "cancel 4.9");
}

TEST(CSSAnimations, RepeatTurnAndStep) {
  // At 2.25 an alternating animation is in its third round, which runs forwards, and shows .25;
  // its fourth runs backwards and so leaves 0. With 2.5 rounds it stops half way, at .5. During a
  // delay steps(4,start) still shows 0, not its first step. Of x and y, the second counts: half
  // way from .8 to 1 is .9.
  const struct {
    const char* animation;
    double time;
    float opacity;
  } kCases[] = {
      {"op 1s linear 4 alternate forwards", 2.25, .25f},
      {"op 1s linear 4 alternate forwards", 9, 0},
      {"op 1s linear 2.5 forwards", 9, .5f},
      {"op .2s linear 3 forwards", 9, 1},     // .2 * 3 / .2 is more than 3,
      {"op .35s steps(4) 3 forwards", 9, 1},  // .35 * 3 / .35 is less.
      {"op 1s steps(4,start) 1s backwards", .5, 0},
      {"op 1s linear reverse", .25, .75f},
      {"op 1s linear infinite", 1000000.25, .25f},
      {"x 1s linear, y 1s linear", .5, .9f},  // The one that was created last.
  };
  for (const auto& [animation, time, opacity] : kCases) {
    AnimatedBox box;
    box.Style(std::string("animation:") + animation).Frames({0, time});
    EXPECT_NEAR(box.opacity(), opacity, 1e-6) << animation << " at " << time;
  }
}

// The easing holds between each two keyframes that name the property.
TEST(CSSAnimations, EaseFromKeyframeToKeyframe) {
  AnimatedBox box(
      "@keyframes grow{from{width:0;height:0}50%{width:10px}to{width:100px;height:100px}}");
  // Width has a part from 0 to 50%, so at .25 it is half way through: ease-in of .5 is about .315,
  // times 10px. Height isn't declared at 50%, so it has one part for the whole second: ease-in of
  // .25 is about .093, times 100px.
  box.Style("animation:grow 1s ease-in").Frames({0, .25});
  EXPECT_NEAR(box.width(), 3.1536, 1e-3);
  EXPECT_NEAR(box.height(), 9.3465, 1e-3);
}

TEST(CSSAnimations, PauseAndGoOnWhereTheyWere) {
  AnimatedBox box;
  box.Style("animation:op 1s linear").Frames({0, .25});
  // The pause holds the time of the last frame, so the frame at .5 still shows .25.
  box.Style("animation:op 1s linear paused").Frames({.5});
  EXPECT_EQ(box.opacity(), .25f);
  EXPECT_FALSE(box.IsMoving());
  // The frame at 5 is where time goes on, and the one at 5.25 adds .25 to the .25 from before the
  // pause. No second start is told.
  box.Style("animation:op 1s linear").Frames({5, 5.25});
  EXPECT_EQ(box.opacity(), .5f);
  EXPECT_EQ(box.Events(), "start 0");
}

TEST(CSSAnimations, StartPaused) {
  AnimatedBox box;
  box.Style("animation:op 1s linear paused");
  EXPECT_TRUE(box.IsMoving());  // Until a frame has told of the start.
  box.Frames({0});
  EXPECT_FALSE(box.IsMoving());
  // The start was told by the frame at 0, and as no time has passed since, the cancel says 0, too.
  EXPECT_EQ(box.Style("animation:none").Events(), "start 0, cancel 0");
}

TEST(CSSAnimations, ScriptsMoveAPausedOneByItsDelay) {
  AnimatedBox box;
  // Paused at 0 with a delay of 1 s, it hasn't begun, so this frame tells nothing.
  box.Style("animation:op 1s linear 1s paused").Frames({0});
  // Held at 0, the animation stands at whatever the delay skips: -.25s shows .25 and -.5s shows
  // .5. With -2s it is past its end, and the 1 is the element's own opacity, as nothing fills
  // forwards.
  for (const auto& [delay, opacity, events] :
       {std::tuple("-.25s", .25f, "start 0.25"), {"-.5s", .5f, ""}, {"-2s", 1, "end 1"}}) {
    SCOPED_TRACE(delay);
    box.Style(std::string("animation:op 1s linear paused; animation-delay:") + delay);
    // An empty string begins with a zero character, so this expects movement only where an event
    // is still to be told.
    EXPECT_EQ(box.IsMoving(), *events != 0);  // A frame has to tell of it.
    EXPECT_EQ(box.opacity(), opacity);
    EXPECT_EQ(box.Frames({1}).Events(), events);
    EXPECT_FALSE(box.IsMoving());
  }
}

TEST(CSSAnimations, GoOnThroughTheFirstHiddenStyle) {
  AnimatedBox box;
  box.Style("animation:op 9s").Frames({0, 1});
  // The first style with display:none leaves the animation running, and a frame passes without an
  // event. Only the next hidden style cancels it, at the 2 s of that frame.
  box.Style("animation:op 9s; display:none").Frames({2});
  EXPECT_EQ(box.Events(), "start 0");
  box.Style("animation:op 9s; display:none; width:1px");
  EXPECT_EQ(box.Events(), "cancel 2");
  // Shown again, it is a new animation that starts from 0.
  box.Style("animation:op 9s; display:flex; width:1px").Frames({3});
  EXPECT_EQ(box.Events(), "start 0");
}

// Or the document would take back what a worklet has written since.
TEST(CSSAnimations, WhatWorkletsWroteIsNoChange) {
  AnimatedBox box;
  // After this the computed style already has the 50px, so a rule that says 50px brings no change,
  // while 60px does.
  box.Style("animation:op 9s").Frames({0, 1}).Write(50);
  box.Style("animation:op 9s; width:50px; height:1px");
  EXPECT_TRUE(box.changed().Has(CSSPropertyID::kHeight));
  EXPECT_FALSE(box.changed().Has(CSSPropertyID::kWidth));
  box.Style("animation:op 9s; width:60px; height:1px");
  EXPECT_TRUE(box.changed().Has(CSSPropertyID::kWidth));
}

TEST(CSSTransitions, GoFromWhatIsShown) {
  constexpr std::string_view kCss = ".a{width:100px} .b{width:200px} .c{width:400px}";
  AnimatedBox late(kCss);
  // During the delay the old 100px stay. Half a second into the movement, at 1.5, it is at 150px.
  // The end event has the length of the movement, 1, without the delay.
  late.Style("transition:width 1s linear 1s").Class("a").Class("b").Frames({0, .5});
  EXPECT_EQ(late.width(), 100);
  late.Frames({1.5});
  EXPECT_EQ(late.width(), 150);
  late.Frames({2});
  EXPECT_EQ(late.width(), 200);
  EXPECT_EQ(late.Events(), "width 1");
  EXPECT_FALSE(late.IsMoving());

  AnimatedBox redirected(kCss);
  redirected.Class("a").Style("transition:width 1s linear").Class("b").Frames({0, .5});
  // At .5 the box shows 150px, and the new transition sets out from there, not from 100px or
  // 200px.
  redirected.Class("c");
  EXPECT_EQ(redirected.width(), 150);
  // The second frame at .5 is the first of the new transition and gives it its start. Half a
  // second later it is half way from 150 to 400, at 275px.
  redirected.Frames({.5, 1});
  EXPECT_EQ(redirected.width(), 275);
  redirected.Frames({1.5, 2, 3});
  // Only the transition that reached its end is heard; the one that was replaced tells nothing.
  EXPECT_EQ(redirected.Events(), "width 1");
}

TEST(CSSTransitions, FollowTheList) {
  // A jump shows 1 at once, as with a list that names only the width, or a step taken at the
  // start. A delay of -.25s shows .25 in the very first frame. With the animation there is no
  // event for opacity, even after it has ended.
  const struct {
    const char* transition;
    const char* animation;
    double time;
    float opacity;
    const char* events;
  } kCases[] = {
      {"all 1s linear, opacity 2s linear", "none", .5, .5f, ""},
      {"all 1s, opacity 0s", "none", 0, 1, ""},
      {"width 1s", "none", 0, 1, ""},
      {"opacity 1s steps(1,start)", "none", 0, 1, ""},
      {"all 1s", "op .5s linear", .25, .5f, "start 0"},  // Nothing moves under an animation.
      {"all 1s", "op .5s linear", 2, 1, "start 0, end 0.5"},
      {"all 1s linear -.25s", "none", 0, .25f, ""},
  };
  for (const auto& [transition, animation, time, opacity, events] : kCases) {
    SCOPED_TRACE(transition);
    AnimatedBox box(std::string(".z{opacity:0} .a{opacity:1; animation:") + animation + "}");
    // Class z is set before the transition is, so the first opacity of 0 is there at once and only
    // the change to class a can move.
    box.Class("z").Style(std::string("transition:") + transition).Class("a").Frames({0, time});
    EXPECT_NEAR(box.opacity(), opacity, 1e-6);
    EXPECT_EQ(box.Events(), events);
  }
}

// A negative delay skips as much of the way back as there is of it: here a quarter.
TEST(CSSTransitions, TurnRound) {
  AnimatedBox box(".a{width:0} .b{width:100px}");
  // A quarter of the way is done when it turns, so the way back begins at 25px and not at 100px.
  box.Class("a").Style("transition:width 1s linear").Class("b").Frames({0, .25});
  box.Style("transition:width 1s linear -.8s").Class("a").Frames({.25});
  EXPECT_NEAR(box.width(), 25 * (1 - .8 / 4), 1e-4);
}

}  // namespace
}  // namespace tarnwell
