#include <chrono>
#include <cmath>

#include "framework/tests/host.h"

namespace host {
namespace {

using namespace std::chrono_literals;
using Phase = ui::PointerPhase;

using enum GestureType;

// A box of 200 x 200 in a view that scrolls 1,000 points, on a page of 300 x 400.
class GestureTest : public testing::Test {
 protected:
  GestureTest() {
    root.Width(300).Height(400);
    view.Width(300).Height(400);
    box.Width(200).Height(200);
    rest.Width(300).Height(1200);
  }
  void Show(std::vector<GestureRecognizer> of_view = {}) {
    view.Scrolls(std::move(of_view)).scroll_props().min_drag_distance = 0;
    root.Append(view);
    view.Append(box);
    view.Append(rest);
    window.Show(root);
    window.Settle();
  }

  void Press(double x, double y, int finger = 1) { window.Point(Phase::kDown, x, y, finger); }
  void Leave(double x, double y, int finger = 1) { window.Point(Phase::kUp, x, y, finger); }
  void Move(double x, double y, int finger = 1) {
    Pass(10ms);
    window.Point(Phase::kMove, x, y, finger);
  }
  void Pass(std::chrono::milliseconds time) { window.Pass(time); }
  void Wait(std::chrono::milliseconds time) {
    Pass(time);
    window.Settle();
  }
  void Tap(double x, double y) {
    Press(x, y);
    Leave(x, y);
  }
  // In ten moves; it rests before it leaves.
  void Drag(double x, double y, double way_x, double way_y) {
    Press(x, y);
    for (int i = 1; i <= 10; ++i) Move(x + way_x * i / 10, y + way_y * i / 10);
    Pass(60ms);
    Leave(x + way_x, y + way_y);
    window.Settle();
  }

  // What a handler has heard, each state once in a row.
  std::string StatesOf(int32_t handler) const {
    std::string states;
    for (const GestureReport& report : window.gesture_reports) {
      const char state = static_cast<char>('0' + report.event.state);
      if (report.handler == handler && !states.ends_with(state)) states += state;
    }
    return states;
  }
  float Scrolled() {
    return window.Call<Slot::kScrollViewGetScrollPosition>(view.content()).scroll_top;
  }

  Window window{1, 1, 300, 400};
  Element root{window}, view{window}, box{window}, rest{window};
};

TEST_F(GestureTest, OneWinsAndTheOthersAreCancelled) {
  Show();
  box.Gestures({{1, kTap, "1"}});
  Tap(50, 50);
  EXPECT_EQ("03", StatesOf(1));

  window.gesture_reports.clear();
  Drag(50, 150, 0, -100);
  EXPECT_EQ("04", StatesOf(1));
  EXPECT_EQ(100, Scrolled());

  // A finger that stops the content has tapped nothing.
  window.gesture_reports.clear();
  Press(50, 50);
  for (int i = 1; i <= 4; ++i) Move(50, 50 + 10 * i);
  Leave(50, 90);
  window.Frame();
  Tap(50, 50);
  EXPECT_EQ("0404", [&] {
    std::string states;
    for (const auto& report : window.gesture_reports) states += '0' + report.event.state;
    return states;
  }());

  // Content that only creeps looks as if it rested.
  rest.Gestures({{2, kTap, "2"}});
  Press(50, 300);
  for (int i = 1; i <= 4; ++i) Move(50, 300 - 10 * i);
  Leave(50, 260);
  for (int i = 0; i < 150; ++i) window.Frame();
  const float before = Scrolled();
  window.Frame();
  EXPECT_LT(before, Scrolled());
  window.gesture_reports.clear();
  Tap(50, 300);
  EXPECT_EQ("03", StatesOf(2));
}

TEST_F(GestureTest, AFastDragGoesInItsMainDirection) {
  Show();
  box.Gestures({{1, kHorizontalDrag, "1"}});
  for (const int way : {60, -60}) {  // Downwards the view can only be pulled, and comes back.
    window.gesture_reports.clear();
    Press(50, 150);
    Move(75, 150 + way);  // Far enough for both.
    EXPECT_EQ("04", StatesOf(1));
    EXPECT_EQ(way > 0, Scrolled() < 0);
    EXPECT_NE(0, Scrolled());
    Leave(75, 150 + way);
    window.Settle();
  }
}

TEST_F(GestureTest, ATapWaitsForADoubleTap) {
  Show();
  root.Gestures({{1, kDoubleTap, "1"}});
  box.Gestures({{2, kTap, "2"}});
  Tap(50, 50);
  EXPECT_EQ("0", StatesOf(2));
  Wait(310ms);
  EXPECT_EQ("04", StatesOf(1));
  EXPECT_EQ("03", StatesOf(2));

  window.gesture_reports.clear();
  Tap(50, 50);
  Pass(100ms);
  Tap(60, 50);
  EXPECT_EQ("03", StatesOf(1));
  EXPECT_EQ("04", StatesOf(2));

  // Two taps apart are two taps; the second may still become a double one.
  window.gesture_reports.clear();
  Tap(20, 20);
  Tap(180, 180);
  EXPECT_EQ("040", StatesOf(1));
  EXPECT_EQ("030", StatesOf(2));
  // It becomes a drag, so it was one tap.
  Press(180, 180);
  Move(180, 230);
  EXPECT_EQ("0404", StatesOf(1));
  EXPECT_EQ("0303", StatesOf(2));
  Leave(180, 230);
  window.Settle();

  // The second one isn't on who waits for it.
  window.gesture_reports.clear();
  root.Gestures({{1, kTap, "1"}});
  box.Gestures({{2, kDoubleTap, "2"}});
  Tap(190, 100);
  Tap(210, 100);
  EXPECT_EQ("0303", StatesOf(1));

  window.gesture_reports.clear();
  root.Gestures({{1, kDoubleTap, "1"}});
  static const std::vector<std::string> kBoth{"1"};
  box.Gestures({{2, kTap, "2", kBoth}});
  Tap(50, 50);
  EXPECT_EQ("03", StatesOf(2));
}

TEST_F(GestureTest, ViewsAndHandlersMoveTogetherIfScriptsSaySo) {
  static const std::vector<std::string> kPanTag{"pan"};
  Show({{1, kVerticalDrag, "scroll", kPanTag}});
  root.Gestures({{2, kVerticalDrag, "other"}});
  Drag(50, 300, 0, -100);
  EXPECT_EQ(100, Scrolled());
  EXPECT_EQ("0123", StatesOf(1));
  EXPECT_EQ("04", StatesOf(2));

  window.gesture_reports.clear();
  root.Gestures({{2, kVerticalDrag, "pan"}});
  Drag(50, 300, 0, -100);
  EXPECT_EQ(200, Scrolled());
  EXPECT_EQ("0123", StatesOf(1));
  EXPECT_EQ("0123", StatesOf(2));
  double way = 0;
  for (const GestureReport& report : window.gesture_reports) {
    if (report.handler == 2) way += report.event.values[5];
  }
  EXPECT_NEAR(-100, way, 1e-9);
}

TEST_F(GestureTest, ScriptsRefuse) {
  Show({{1, kVerticalDrag, "scroll"}});
  root.Gestures({{2, kPan, "2"}});
  box.Gestures({{3, kPan, "3"}});
  window.accepts_gesture = [](int32_t handler) { return handler == 2; };
  Drag(50, 150, 0, -100);
  EXPECT_EQ("04", StatesOf(1));
  EXPECT_EQ("04", StatesOf(3));
  EXPECT_EQ("0123", StatesOf(2));
  EXPECT_EQ(0, Scrolled());

  // Moves that don't count have never been made, also when later ones do.
  window.accepts_gesture = [](int32_t handler) { return handler == 1; };
  bool responds = true;
  window.responds_to_move = [&](int32_t handler) { return handler != 1 || responds; };
  Press(50, 350);
  Move(50, 340);
  responds = false;
  Move(50, 240);
  responds = true;
  Move(50, 235);
  EXPECT_EQ(15, Scrolled());
  responds = false;
  Move(50, 150);
  Leave(50, 150);  // throws nothing
  window.Settle();
  EXPECT_EQ(15, Scrolled());

  // Let go with speed, it goes as far as the script says.
  responds = true;
  double speed = 0;
  window.deceleration = [&](double velocity) {
    speed = velocity;
    return 0;
  };
  Press(50, 350);
  for (int i = 1; i <= 5; ++i) Move(50, 350 - 10 * i);
  Leave(50, 300);
  window.Settle();
  EXPECT_NEAR(1000, speed, 1);
  EXPECT_EQ(65, Scrolled());
}

TEST_F(GestureTest, WhatTheyTell) {
  Show();
  const auto last = [&](int32_t handler) {
    for (size_t i = window.gesture_reports.size(); i-- > 0;) {
      if (window.gesture_reports[i].handler == handler) return window.gesture_reports[i].event;
    }
    ADD_FAILURE() << handler;
    return GestureEvent{};
  };
  box.Gestures({{1, kLongPress, "1"}, {2, kHorizontalDrag, "2"}});
  Press(50, 50);
  Wait(520ms);
  EXPECT_EQ("01", StatesOf(1));
  EXPECT_EQ("04", StatesOf(2));
  Move(60, 80);
  const GestureEvent pressed = last(1);
  EXPECT_EQ(2, pressed.state);
  EXPECT_EQ(
      (std::vector<double>{60, 80, 10, 30}),
      (std::vector{pressed.values[0], pressed.values[1], pressed.values[4], pressed.values[5]}));
  Leave(60, 80);
  EXPECT_EQ("0123", StatesOf(1));

  window.gesture_reports.clear();
  Press(50, 50);
  for (int i = 1; i <= 5; ++i) Move(50 + 10 * i, 50 + i);
  const GestureEvent dragged = last(2);
  EXPECT_NEAR(1000, dragged.values[2], 1);
  EXPECT_EQ(10, dragged.values[4]);
  EXPECT_EQ(0, dragged.values[5]);
  window.Point(Phase::kCancel, 100, 55);
  EXPECT_EQ("0124", StatesOf(2));

  // Two fingers 50 apart go to 100 apart, turned by 90 degrees.
  window.gesture_reports.clear();
  box.Gestures({{1, kScale, "1"}});
  Press(50, 50, 1);
  Press(100, 50, 2);
  Move(100, 150, 2);
  Move(50, 50, 1);
  Move(100, 50, 1);
  const GestureEvent scaled = last(1);
  EXPECT_EQ(2, scaled.pointer_count);
  EXPECT_EQ(100, scaled.values[0]);
  EXPECT_EQ(100, scaled.values[1]);
  EXPECT_NEAR(2, scaled.values[6], 1e-9);
  EXPECT_NEAR(std::acos(0.0), scaled.values[9], 1e-9);
  // One leaves: the centre is another one, but nothing has moved.
  Leave(100, 50, 1);
  Move(101, 150, 2);
  EXPECT_EQ(1, last(1).values[2]);
  EXPECT_NEAR(2, last(1).values[6], 1e-9);
  Leave(101, 150, 2);
  EXPECT_EQ("0123", StatesOf(1));
}

// The thread was busy for 150 ms, and hears of all that the finger has done meanwhile at once.
TEST_F(GestureTest, AStallMakesNoFingerFaster) {
  Show({{1, kVerticalDrag, "scroll"}});
  double speed = 0;
  window.deceleration = [&](double velocity) { return speed = velocity; };
  Press(50, 350);
  for (int i = 1; i <= 5; ++i) Move(50, 350 - 10 * i);
  Pass(150ms);
  for (int i = 6; i <= 20; ++i) {
    window.Pass(100us);
    window.Point(Phase::kMove, 50, 350 - 10 * i);
  }
  Leave(50, 150);
  EXPECT_NEAR(1000, speed, 20);
}

// Each frame's time lies ahead of the clock: that is when people see it.
TEST_F(GestureTest, FramesMeanwhileDoNotLoseALongPress) {
  Show();
  box.Gestures({{1, kLongPress, "1"}});
  Press(50, 50);
  for (uint32_t i = 0; i < 33; ++i) {
    rest.Color(0xFF000000 + i);
    window.Frame(-16ms);
  }
  EXPECT_EQ("01", StatesOf(1));
}

// The thread was busy, and hears of all of it at once.
TEST_F(GestureTest, ALongPressCountsWhenItsTimeIsNoticedLate) {
  Show();
  box.Gestures({{1, kLongPress, "1"}});
  Press(50, 50);
  Pass(510ms);
  Move(90, 90);
  Leave(90, 90);
  EXPECT_EQ("0123", StatesOf(1));

  window.gesture_reports.clear();
  Press(50, 50);
  Pass(510ms);
  Leave(50, 50);
  EXPECT_EQ("013", StatesOf(1));
}

TEST_F(GestureTest, FingersOnOtherElementsAreOnTheirOwn) {
  Element key(window);
  view.Append(key.Width(100).Height(100));
  Show();
  key.Gestures({{1, kTap, "1"}});
  box.Gestures({{2, kTap, "2"}});
  Press(50, 50, 1);
  Press(50, 150, 2);
  Leave(50, 50, 1);
  Leave(50, 150, 2);
  EXPECT_EQ("03", StatesOf(1));
  EXPECT_EQ("03", StatesOf(2));

  // Whoever has left the page hears of the end once, and nobody else does.
  window.gesture_reports.clear();
  Press(50, 50, 1);
  Press(50, 150, 2);
  view.Remove(key);
  window.Settle();
  window.Call<Slot::kDropGestureHandler>(uint32_t{1});
  window.Call<Slot::kDropGestureHandler>(uint32_t{2});
  EXPECT_EQ("04", StatesOf(1));
  Leave(50, 50, 1);
  Leave(50, 150, 2);
  EXPECT_EQ("04", StatesOf(1));
  EXPECT_EQ("03", StatesOf(2));
}

}  // namespace
}  // namespace host
