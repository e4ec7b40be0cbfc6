#include "tarnwell/animation/css/css_animation_controller.h"

#include <gtest/gtest.h>

#include <chrono>
#include <string>
#include <vector>

#include "tarnwell/base/tests/test_clock.h"
#include "tarnwell/widgets/tests/widget_document.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {
namespace {

using Calls = std::vector<std::string>;

constexpr std::string_view kCss =
    "@keyframes op{from{opacity:0}to{opacity:1}}"
    "@keyframes grow{from{height:0}to{height:100px}}"
    "@keyframes slide{to{transform:translateX(100px)}}";

// A new element is shown as it begins to move, each frame costs one call, and at the end nobody
// asks for frames any more.
TEST(CSSAnimationController, ShowsEachFrameByOneCall) {
  WidgetDocument page(kCss);
  page.Build(page.root(), {"view#b {opacity:.5; animation:op 1s linear}"});
  page.Update();
  EXPECT_EQ(page.RenderTree().find("0.5"), std::string::npos) << page.RenderTree();
  EXPECT_TRUE(page.AwaitsFrame());
  EXPECT_EQ(page.CallsOfFrame(5), Calls{});
  EXPECT_EQ(page.CallsOfFrame(5.25), Calls{"UpdateOpacity(b.Opacity, 0.25)"});
  EXPECT_EQ(page.CallsOfFrame(6), Calls{"UpdateOpacity(b.Opacity, 0.5)"});
  EXPECT_FALSE(page.AwaitsFrame());
}

TEST(CSSAnimationController, MovesWithoutLayout) {
  WidgetDocument page(kCss);
  page.Build(page.root(), {"view#b {animation:slide 1s linear}"});
  page.Update();
  page.CallsOfFrame(0);
  const Calls calls = page.CallsOfFrame(.5);
  ASSERT_EQ(calls.size(), 1u);
  EXPECT_NE(calls[0].find("Transform"), std::string::npos) << calls[0];
}

// Nobody paints here: after a while there is a frame now and then, and one for each event.
TEST(CSSAnimationController, AsksForFewFramesOutOfSight) {
  base::TestClock clock;
  WidgetDocument page(kCss);
  page.Build(page.root(), {"view {animation:op 2s linear infinite}"});
  page.Update();
  double time = 0;
  while (page.AwaitsFrame() && time < 3) page.CallsOfFrame(time += .016);
  EXPECT_FALSE(page.AwaitsFrame());
  const auto rest = [&] {
    int milliseconds = 0;
    for (; !page.AwaitsFrame() && milliseconds < 1000; milliseconds += 10) {
      clock.Pass(std::chrono::milliseconds(10));
      page.RunTasks();
    }
    return milliseconds;
  };
  EXPECT_EQ(rest(), 100);
  page.CallsOfFrame(3.966);  // It began at 0.016.
  EXPECT_EQ(rest(), 50);

  page.Build(page.root(), {"view {animation:slide 1s}"});
  page.Update();
  EXPECT_TRUE(page.AwaitsFrame());
}

// A long list has a spinner in each row, and a page lies under the one that is shown.
TEST(CSSAnimationController, WhatIsInSightDoesntMoveTheRest) {
  WidgetDocument page(kCss);
  ShadowNode& seen = page.Build(page.root(), {"view#a {animation:op 9s linear}",  //
                                              "view#b {animation:op 9s linear}"});
  ShadowNode& other = *seen.next_sibling();
  page.Update();
  double time = 0;
  const auto calls_of = [&](int frames) {
    size_t count = 0;
    for (int frame = 0; frame < frames; ++frame) {
      seen.widgets().layout_node()->AwaitPaint(false);
      count += page.CallsOfFrame(time += .016).size();
    }
    return count;
  };
  calls_of(140);
  EXPECT_EQ(calls_of(70), 70 + 10);  // Each 0.1 s, and that is after 7 frames.
  other.widgets().layout_node()->AwaitPaint(false);
  EXPECT_EQ(calls_of(70), 70 + 70);
}

// A message waits beside the page, and then slides in.
TEST(CSSAnimationController, AsksForAllFramesOfWhatBeginsOutOfSight) {
  for (const char* style : {"animation:op 1s 3s linear both", "transition:opacity 1s 3s"}) {
    WidgetDocument page(kCss);
    ShadowNode& box = page.Add(page.root(), "view {opacity:0}");
    page.Update();
    page.SetStyle(box, std::string("opacity:1;") + style);
    page.Update();
    double time = 0;
    while (page.AwaitsFrame() && time < 3) page.CallsOfFrame(time += .016);
    EXPECT_LT(time, 3) << style;
    page.CallsOfFrame(3.02);
    EXPECT_TRUE(page.AwaitsFrame()) << style;
  }
}

// Others make room for it, and those may be in sight.
TEST(CSSAnimationController, AsksForAllFramesOfWhatMovesOthers) {
  WidgetDocument page(kCss);
  page.Build(page.root(), {"view {animation:grow 2s linear infinite}"});
  page.Update();
  for (int frame = 0; frame < 180; ++frame) {
    page.Layout();
    page.CallsOfFrame(frame * .016);
  }
  EXPECT_TRUE(page.AwaitsFrame());
}

// An element that leaves and comes back starts again from its own style.
TEST(CSSAnimationController, ForgetsWhatLeaves) {
  WidgetDocument page;
  ShadowNode& box = page.Add(page.root(), "view#b {opacity:0; transition:opacity 1s linear}");
  page.Update();
  page.SetStyle(box, "opacity:1; transition:opacity 1s linear");
  page.Update();
  page.CallsOfFrame(0);
  EXPECT_EQ(page.CallsOfFrame(.5), Calls{"UpdateOpacity(b.Opacity, 0.5)"});
  page.Remove(box);
  page.Update();
  EXPECT_FALSE(page.CallsOfFrame(.75).size());
  EXPECT_FALSE(page.AwaitsFrame());
  page.Move(box, page.root(), nullptr);
  page.Update();
  EXPECT_EQ(box.widgets().shown_style()->non_inherited().opacity, 1);

  page.Remove(box);
  page.Update();
  page.SetStyle(box, "opacity:.5; transition:opacity 1s linear");
  page.Move(box, page.root(), nullptr);
  page.Update();
  EXPECT_EQ(box.widgets().shown_style()->non_inherited().opacity, .5f);
  EXPECT_FALSE(page.AwaitsFrame());
}

// Scripts hear now and then what is shown; what rules say stays as it is.
TEST(SyncStyleCommands, TellTheDocumentWhatIsShown) {
  base::TestClock clock;
  WidgetDocument page(kCss);
  const std::string style = "view {opacity:.5; animation:op 1s linear}";
  ShadowNode& box = page.Build(page.root(), {style, style});
  page.Update();
  for (int frame = 0; frame < 17; ++frame) page.CallsOfFrame(frame * .017);
  EXPECT_FALSE(box.style_data.shown);
  const auto hand_over = [&] {
    clock.Pass(std::chrono::milliseconds(300));
    page.RunTasks();  // Of the UI thread, then of the scripts'.
    page.RunTasks();
  };
  hand_over();
  EXPECT_NEAR(box.style_data.Shown()->non_inherited().opacity, 16 * .017, 1e-6);
  EXPECT_EQ(box.style_data.computed->non_inherited().opacity, .5f);

  // A newer style isn't covered by an older word.
  page.CallsOfFrame(.5);
  page.SetStyle(box, "opacity:.75");
  page.Update();
  hand_over();
  EXPECT_EQ(box.style_data.Shown()->non_inherited().opacity, .75f);

  // Nor does one that has gone hear of it.
  ShadowNode& sibling = *box.next_sibling();
  page.CallsOfFrame(.6);
  page.Remove(sibling);
  page.Update();
  hand_over();
  EXPECT_FALSE(sibling.style_data.shown);
}

}  // namespace
}  // namespace tarnwell
