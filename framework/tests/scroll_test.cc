/*
 * Drags, throws and scripts a scroll view through a Window and checks its offset, its pixels and
 * the order of its events. The handlers that Scroller mounts write each event as a line of text
 * into one global list, told, which the tests compare or count. ScrollTest owns the window and the
 * finger: Show lays out a view and empties the list, Drag and DragOn move with one frame per step,
 * Rest takes the speed away, and LetGo lifts the finger and waits. Whether Rest comes before LetGo
 * decides between a drag and a throw.
 */
#include <cstdio>
#include <deque>

#include "framework/tests/host.h"

// A view of 300 x 400, with frames every 16 ms, and 100 rows of 50 unless told.
namespace host {
namespace {

using namespace std::chrono_literals;
using Phase = ui::PointerPhase;

std::vector<std::string> told;

// One decimal is kept, so offsets can be compared as text, such as "scroll -25.7".
void Tell(const char* what, double value) {
  char text[64];
  std::snprintf(text, sizeof text, "%s %.1f", what, value);
  told.emplace_back(text);
}
void TellStatus(Peer, int32_t status, double pulled) {
  Tell(("status " + std::to_string(status)).c_str(), pulled);
}

// How often something was told that begins with these words.
long Told(std::string_view words) {
  return std::ranges::count_if(told,
                               [&](const std::string& text) { return text.starts_with(words); });
}

class Scroller : public Element {
 public:
  // Scrolls down unless only sideways is asked for. The least drag distance is 0 whatever the
  // caller gives, so that offsets follow the finger from its first point.
  explicit Scroller(Window& window, ScrollViewProps props = {}) : Element(window) {
    props.scroll_y |= !props.scroll_x;
    props.min_drag_distance = 0;
    scroll_ = props;
    Width(300).Height(400);
  }

  Scroller& Rows(int count, float length) {
    for (int i = 0; i < count; ++i) {
      rows_.emplace_back(window);
      Append(rows_.back().Width(300).Height(length));
    }
    return *this;
  }
  Element& row(size_t index) { return rows_[index]; }

  double offset() { return window.Call<Slot::kScrollViewGetScrollPosition>(content()).scroll_top; }

 private:
  // The rows are mounted first because the view is made from their objects. The handlers capture
  // nothing and therefore write to the global list.
  Dart_Handle Make(Part part, Dart_Handle child) override {
    if (part != kContent) return Element::Make(part, child);
    std::vector<Dart_Handle> objects;
    for (Widget* element : children) {
      element->Mount();
      objects.push_back(element->object);
    }
    const ScrollViewHandlers handlers{
        .scroll_start = [](Peer, const ScrollReport&) { told.emplace_back("start"); },
        .scroll = [](Peer, const ScrollReport& report) { Tell("scroll", report.scroll_top); },
        .scroll_end = [](Peer, const ScrollReport&) { told.emplace_back("end"); },
        .refresher_pulling = [](Peer, double pulled) { Tell("pulling", pulled); },
        .refresher_will_refresh = [](Peer, double pulled) { Tell("will refresh", pulled); },
        .refresher_refresh = [](Peer, double pulled) { Tell("refresh", pulled); },
        .refresher_restore = [](Peer, double pulled) { Tell("restore", pulled); },
        .refresher_status_change = TellStatus};
    return window.Call<Slot::kMountScrollView>(this, *scroll_, GestureRecognizers(), Dart_Null(),
                                               handlers, window.List(objects));
  }

  // A deque leaves its elements in place when it grows; Append has been given references to them,
  // which a growing vector would break.
  std::deque<Element> rows_;
};

class ScrollTest : public testing::Test {
 protected:
  ScrollTest() { told.clear(); }

  void Show(Element& element) {
    root_.Width(300).Height(400).Append(element);
    window_.Show(root_);
    window_.Settle();
    // What laying out the view has told is dropped, so that a test reads just what it causes.
    told.clear();
  }

  // A finger goes down here and moves by this much in each frame.
  void Drag(double y, double step, int steps) {
    window_.Point(Phase::kDown, 150, y_ = y);
    DragOn(step, steps);
  }
  void DragOn(double step, int steps) {
    // The frame comes before the move, so the last move is still fresh when LetGo follows at once,
    // and the content is thrown.
    for (int i = 0; i < steps; ++i) {
      window_.Frame();
      window_.Point(Phase::kMove, 150, y_ += step);
    }
  }
  void Rest() {
    // Five frames without a move, 80 ms, are enough for the finger to have no speed.
    for (int i = 0; i < 5; ++i) window_.Frame();
  }
  void LetGo() {
    window_.Point(Phase::kUp, 150, y_);
    window_.Settle(400);
  }

  Window window_{1, 1, 300, 400};
  Element root_{window_};
  double y_ = 0;
};

TEST_F(ScrollTest, ContentGlidesOn) {
  for (const bool fast : {false, true}) {
    Scroller view(window_, {.fast_deceleration = fast});
    Show(view.Rows(100, 50));
    // 16 points in each frame of 16 ms are 1,000 points a second. The drag makes 160 of the
    // offset; the glide adds about 500, or about 100 with the fast deceleration.
    Drag(350, -16, 10);
    LetGo();
    EXPECT_NEAR(fast ? 259.5 : 659.5, view.offset(), 1);
    EXPECT_EQ(1, Told("start"));
    EXPECT_EQ(1, Told("end"));
    EXPECT_EQ("end", told.back());
    // The view ends with this round of the loop, so the root must let go of it.
    root_.Remove(view);
  }
}

TEST_F(ScrollTest, AGlideThatArrivesWhileRowsGoEndsAtTheNewEnd) {
  Scroller view(window_);
  Show(view.Rows(12, 50));
  Drag(350, -30, 5);
  window_.Point(Phase::kUp, 150, y_);
  // Twelve rows are 600 long and end at 200. The glide is stopped just as it arrives; then two
  // rows are left, which fit into the view, so it must end at 0 and not at the old end.
  for (int i = 0; i < 100 && view.offset() != 200; ++i) window_.Frame();
  ASSERT_EQ(200, view.offset());
  for (int i = 2; i < 12; ++i) view.Remove(view.row(i));
  window_.Settle(400);
  EXPECT_EQ(0, view.offset());
}

TEST_F(ScrollTest, WhatIsTakenOutWhileItGlidesTellsNothing) {
  Scroller view(window_);
  Show(view.Rows(100, 50));
  Drag(350, -16, 10);
  window_.Point(Phase::kUp, 150, y_);
  window_.Frame();
  root_.Remove(view);
  window_.Frame();
  // Drops what was told up to the frame after the removal. From here on there must be silence
  // until the view is back, and then the movement is brought to its end.
  told.clear();
  window_.Settle(400);
  EXPECT_TRUE(told.empty()) << told.size();
  root_.Append(view);
  window_.Settle(400);
  ASSERT_FALSE(told.empty());
  EXPECT_EQ("end", told.back());
}

TEST_F(ScrollTest, ABarShowsThePlaceAsLongAsItMoves) {
  Scroller view(window_);
  Show(view.Rows(16, 50));
  const auto bar = [&](int y) { return window_.At(296, y) & 0xFF; };
  EXPECT_EQ(255u, bar(100));
  // The offset is 100 of 800, so the bar begins at 400 / 8 = 50 and, being half as long as the
  // view, ends at 250. The probes lie on both sides of these edges.
  Drag(350, -10, 10);
  Rest();
  window_.Frame();
  // Half of the content is seen, from an eighth on.
  EXPECT_EQ((std::vector<uint32_t>{255, 166, 166, 255}),
            (std::vector<uint32_t>{bar(48), bar(54), bar(245), bar(254)}));
  LetGo();
  EXPECT_EQ(166u, bar(100));
  window_.Pass(620ms);
  for (int i = 0; i < 60; ++i) window_.Frame();
  EXPECT_EQ(255u, bar(100));

  // The time of the frame that the alarm brings may lie long before it: the thread was busy.
  Drag(350, 10, 10);
  Rest();
  LetGo();
  window_.Pass(620ms);
  window_.Call<Slot::kScrollViewSetShowScrollbar>(view.content(), true);
  for (int i = 0; i < 60; ++i) window_.Frame(300ms);
  EXPECT_EQ(255u, bar(100));
}

TEST_F(ScrollTest, PullingDownRefreshes) {
  Scroller view(window_, {.refresher_enabled = true});
  Show(view.Rows(100, 50));
  // The pull gets harder: the first 50 points of the finger give 25.7, the next 50 only 22.7 more.
  Drag(100, 50, 2);
  Rest();
  EXPECT_EQ((std::vector<std::string>{"start", "scroll -25.7", "pulling 25.7", "scroll -48.4",
                                      "pulling 48.4", "status 1 48.4", "will refresh 48.4"}),
            told);
  told.clear();
  LetGo();
  // Let go, the content returns to 45 and not to 0, and stays there until a script says that the
  // refresh is done.
  EXPECT_EQ(-45, view.offset());
  ASSERT_GT(told.size(), 4u);
  EXPECT_EQ("status 2 48.4", told[0]);
  EXPECT_EQ("refresh 48.4", told[1]);
  EXPECT_EQ("pulling 45.0", told[told.size() - 2]);
  EXPECT_EQ("end", told.back());
  told.clear();
  window_.Call<Slot::kScrollViewSetRefresherTriggered>(view.content(), false);
  window_.Settle();
  EXPECT_EQ(0, view.offset());
  ASSERT_GT(told.size(), 5u);
  EXPECT_EQ("status 3 45.0", told[0]);
  EXPECT_EQ("restore 45.0", told[1]);
  EXPECT_EQ((std::vector<std::string>{"pulling 0.0", "status 0 0.0", "end"}),
            std::vector(told.end() - 3, told.end()));
}

TEST_F(ScrollTest, ARefresherRestsWhileItsPageIsGone) {
  // Counts the frames after which more are wanted, in steps of 16 ms: 300 ms make 19 steps. A page
  // that is covered must give 0.
  const auto frames_in = [this](std::chrono::milliseconds time) {
    int frames = 0;
    for (; time > 0ms; time -= 16ms) frames += window_.Frame();
    return frames;
  };
  Scroller view(window_, {.refresher_enabled = true, .refresher_triggered = true});
  Element other(window_);
  window_.Show(view.Rows(100, 50));
  frames_in(300ms);
  window_.Show(other.Width(300).Height(400));
  frames_in(700ms);  // The scroll bar would have begun to fade.
  EXPECT_EQ(0, frames_in(300ms));
  window_.Show(view);
  frames_in(100ms);
  EXPECT_GT(frames_in(300ms), 0);
}

TEST_F(ScrollTest, AFingerPullsAnewWhileTheRefresherCloses) {
  Scroller view(window_, {.refresher_enabled = true});
  Show(view.Rows(100, 50));
  // Three frames are too few to close the refresher, so the next drag meets it on its way. The
  // list is emptied to count just the refreshes after that.
  const auto close = [&] {
    window_.Call<Slot::kScrollViewSetRefresherTriggered>(view.content(), false);
    for (int i = 0; i < 3; ++i) window_.Frame();
    told.clear();
  };
  Drag(100, 50, 2);
  Rest();
  LetGo();
  close();
  Drag(100, 50, 3);
  Rest();
  LetGo();
  EXPECT_EQ(1, Told("refresh "));

  // One that only holds it pulls nothing.
  Drag(100, 5, 1);
  Rest();
  close();
  Rest();
  LetGo();
  EXPECT_EQ(0, Told("refresh "));
  EXPECT_EQ(0, view.offset());
}

TEST_F(ScrollTest, TheRefresherLiesWhereReversedContentBegins) {
  constexpr uint32_t kRed = 0xFFFF0000;
  Scroller view(window_, {.reverse = true,
                          .refresher_enabled = true,
                          .refresher_default_style = RefresherDots::kNone,
                          .refresher_background = Color(kRed)});
  Show(view.Rows(10, 50));
  window_.Call<Slot::kScrollViewSetRefresherTriggered>(view.content(), true);
  window_.Settle();
  // The refresher rests at 45, so it fills 355 to 400 at the bottom, where reversed content
  // starts. It must stay there when the content shrinks from 500 to 460.
  EXPECT_EQ(kRed, window_.At(100, 360));
  view.row(5).Height(10);
  window_.Settle();
  EXPECT_EQ(kRed, window_.At(100, 360));
}

TEST_F(ScrollTest, ASecondLevelOpensFurtherDown) {
  Scroller view(window_, {.refresher_enabled = true,
                          .two_level_enabled = true,
                          .pinned_when_open_two_level = true,
                          .enable_scroll_when_two_level = true,
                          .two_level_threshold = 120});
  Show(view.Rows(100, 50));
  // Pulled far beyond the threshold of 120, the second level opens over the whole height of the
  // view, 400.
  Drag(10, 38, 10);
  Rest();
  LetGo();
  EXPECT_EQ(-400, view.offset());
  const struct {
    double way;
    double offset;
    const char* last_status;
  } drags[] = {{-60, -400, "status 7 400.0"}, {-100, 0, "status 0 0.0"}};
  // A drag of 60 is too short to close it and it opens again fully; one of 100 closes it.
  for (const auto& drag : drags) {
    Drag(300, drag.way / 10, 10);
    Rest();
    LetGo();
    EXPECT_EQ(drag.offset, view.offset());
    const auto status = std::find_if(told.rbegin(), told.rend(), [](const std::string& text) {
      return text.starts_with("status");
    });
    EXPECT_EQ(drag.last_status, *status);
  }
  // The list has not been emptied since Show, so the short drag must not have told its status 7 a
  // second time.
  for (const char* status : {"status 1", "status 5", "status 6", "status 7", "status 8"}) {
    EXPECT_EQ(1, Told(status)) << status;
  }
  EXPECT_EQ(0, Told("refresh"));

  // Nobody holds it open.
  window_.Call<Slot::kScrollViewSetPinnedWhenOpenTwoLevel>(view.content(), false);
  // Opened by a script and not pinned, it closes by itself: status 7 comes once more, and the
  // offset ends at 0.
  window_.Call<Slot::kScrollViewRequestRefresherTwoLevel>(view.content(), true, 160, "linear");
  window_.Settle();
  EXPECT_EQ(2, Told("status 7 400.0"));
  EXPECT_EQ("end", told.back());
  EXPECT_EQ(0, view.offset());
}

TEST_F(ScrollTest, AttributesOfOneCallCountTogether) {
  Scroller view(window_);
  Show(view.Rows(100, 50));
  // The offset is set before the animation is switched on, and still it is animated. After five
  // frames the view must be on its way, not at 1,000.
  window_.Call<Slot::kScrollViewSetScrollTop>(view.content(), 1'000.f);
  window_.Call<Slot::kScrollViewSetScrollWithAnimation>(view.content(), true);
  for (int i = 0; i < 5; ++i) window_.Frame();
  EXPECT_GT(view.offset(), 0);
  EXPECT_LT(view.offset(), 900);
  window_.Settle();
  EXPECT_EQ(1'000, view.offset());
}

TEST_F(ScrollTest, BothWaysAtOnce) {
  Scroller view(window_, {.scroll_x = true, .scroll_y = true});
  view.Rows(20, 50);
  Show(view);
  view.row(3).Width(700);
  window_.Settle();
  // Drag moves up and down only, so the finger is led by hand here. Each direction follows it by
  // its own share: 100 to the left, 50 upwards.
  window_.Point(Phase::kDown, 200, 200);
  for (int i = 1; i <= 10; ++i) {
    window_.Frame();
    window_.Point(Phase::kMove, 200 - 10 * i, 200 - 5 * i);
  }
  const auto position = window_.Call<Slot::kScrollViewGetScrollPosition>(view.content());
  EXPECT_EQ(700, position.scroll_width);
  EXPECT_EQ(100, position.scroll_left);
  EXPECT_EQ(50, position.scroll_top);
  // Past both ends, from where it returns.
  for (int i = 1; i <= 10; ++i) {
    window_.Frame();
    window_.Point(Phase::kMove, 100 + 30 * i, 150 + 25 * i);
  }
  EXPECT_LT(window_.Call<Slot::kScrollViewGetScrollPosition>(view.content()).scroll_left, 0);
  window_.Point(Phase::kUp, 400, 400);
  window_.Settle(400);
  const auto rest = window_.Call<Slot::kScrollViewGetScrollPosition>(view.content());
  EXPECT_EQ(0, rest.scroll_left);
  EXPECT_EQ(0, rest.scroll_top);
}

TEST_F(ScrollTest, OneViewInAnother) {
  Scroller outer(window_), inner(window_);
  inner.Height(200);
  inner.Rows(10, 50);
  outer.Append(inner);
  Show(outer.Rows(20, 50));
  inner.ScrollTo(300);
  // The inner view has 500 in a height of 200, so at 300 it is at its end. The finger goes down on
  // it, but all 100 points move the outer one.
  Drag(150, -10, 10);
  EXPECT_EQ(300, inner.offset());
  EXPECT_EQ(100, outer.offset());
  Rest();
  LetGo();

  // Both at their start.
  inner.ScrollTo(0);
  outer.ScrollTo(0);
  window_.Settle();
  Drag(50, 10, 10);
  EXPECT_EQ(0, inner.offset());
  EXPECT_LT(outer.offset(), -40);
  LetGo();
  EXPECT_EQ(0, outer.offset());
}

TEST_F(ScrollTest, ARowFromFarBelowMayMoveIntoSight) {
  Scroller view(window_);
  Show(view.Rows(100, 50));
  TransformationMatrix upwards;
  // Row 50 lies at 2,500, far outside the 400 that are seen, and the matrix brings it to the top.
  // It must be drawn by where it appears, not by where it is laid out.
  upwards.Translate3d(0, -2500, 0);
  view.row(50).Color(0xFFFF0000).Matrix(upwards);
  window_.Settle();
  EXPECT_EQ(0xFFFF0000, window_.At(10, 10));
}

TEST_F(ScrollTest, ARowComesIntoView) {
  Scroller view(window_);
  Show(view.Rows(100, 50));
  using enum RowAlignment;
  // Row 20 reaches from 1,000 to 1,050 in a view of 400. At the end that is 1,050 - 400 = 650, in
  // the center 1,025 - 200 = 825. The nearest place depends on the side it comes from: 650 from
  // above, 1,000 from below.
  const struct {
    const char* what;
    double from;  // NaN: from where it is
    ScrollIntoViewOptions options;
    double offset;
  } cases[] = {
      {"start", 0, {.alignment = kStart}, 1000},
      {"end", 0, {.alignment = kEnd}, 650},
      {"center", 0, {.alignment = kCenter}, 825},
      {"nearest", 0, {.alignment = kNearest}, 650},
      {"nearest again", NAN, {.alignment = kNearest}, 650},
      {"nearest from below", 2000, {.alignment = kNearest}, 1000},
      {"far away", 0, {.within_extent = true}, 0},
      {"near enough", 1100, {.within_extent = true}, 1000},
      {"with an offset", 0, {.offset = -10}, 990},
      {"with one that is no number", 0, {.offset = NAN}, 1000},
      {"on its way", 0, {.animated = true}, 1000},
  };
  for (const auto& test : cases) {
    // A case with NaN starts from the offset of the case before it, so these two belong together.
    if (!std::isnan(test.from)) view.ScrollTo(test.from);
    window_.Settle();
    window_.Call<Slot::kScrollViewScrollIntoView>(view.content(), view.row(20).object,
                                                  test.options);
    window_.Settle();
    EXPECT_EQ(test.offset, view.offset()) << test.what;
  }
}

}  // namespace
}  // namespace host
