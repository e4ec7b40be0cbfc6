// Swipers: where their pages stand, and what fingers, scripts and time do to them.
#include <optional>
#include <random>

#include "framework/tests/swiper.h"

namespace host {
namespace {

using namespace swiper;

// A swiper that is shown and at rest when the test begins.
struct Fixture {
  explicit Fixture(int pages, SwiperProps props = {}) : Fixture(Colors(pages), std::move(props)) {}
  Fixture(const std::vector<uint32_t>& colors, SwiperProps props)
      : swiper(window, colors, std::move(props)) {
    window.Show(swiper);
    window.Settle();
  }
  // A drag in equal steps with a frame before each move. Dividing last makes the final move land
  // on `to_x`: from 150 to 60 in 10 steps the finger goes to 141, 132 and so on down to 60.
  void Drag(double x, double to_x, int steps = 10, bool rests = true) {
    window.Point(ui::PointerPhase::kDown, x, 50);
    for (int i = 1; i <= steps; ++i) {
      window.Frame();
      window.Pass(std::chrono::milliseconds(5));
      window.Point(ui::PointerPhase::kMove, x + (to_x - x) * i / steps, 50);
    }
    // The pause takes the speed out of the finger, so the distance alone decides. Without it a
    // short, quick drag turns the page as well.
    if (rests) window.Pass(std::chrono::milliseconds(100));
    window.Point(ui::PointerPhase::kUp, to_x, 50);
    window.Settle();
  }
  // Fast, and without a wait for what comes of it.
  void Swipe() {
    // Four moves, to 120, 90, 60 and 30, with a frame before each and no pause before the finger
    // is lifted.
    window.Point(ui::PointerPhase::kDown, 150, 50);
    for (int x = 120; x >= 30; x -= 30) {
      window.Frame();
      window.Point(ui::PointerPhase::kMove, x, 50);
    }
    window.Point(ui::PointerPhase::kUp, 30, 50);
  }
  // The left edge of each page in the window.
  std::vector<int> Places() {
    // Indexed by item and not by position on the screen, so pages out of sight are listed too,
    // with places below 0 or beyond the window.
    std::vector<int> places;
    for (auto& item : swiper.items) {
      places.push_back(static_cast<int>(
          std::lround(window.Call<Slot::kGetBoundingClientRect>(item->object).left)));
    }
    return places;
  }

  // The window comes first because the swiper is built with it. Tests also unpack the fixture as
  // `[window, swiper]`, which relies on these two members in this order.
  Window window{1, 1, 200, 100};
  Swiper swiper;
};

TEST(SwiperTest, PagesStandWhereMarginsAndEdgesPutThem) {
  const auto margins = [](SwiperProps& props) {
    // Margins of 20 and 30 leave 200 - 50 = 150 for a page, so page 0 stands at 20 and page 1 at
    // 20 + 150 = 170.
    props.previous_margin = 20;
    props.next_margin = 30;
  };
  const struct {
    const char* what;
    std::function<void(SwiperProps&)> set;
    std::map<int, int> places;  // of some pages
  } kCases[] = {
      {"page 0", margins, {{0, 20}, {1, 170}}},
      {"page 4",
       [&](SwiperProps& props) {
         margins(props);
         // The current page stands at 20 again, and the one before it at 20 - 150 = -130.
         props.current = 4;
       },
       {{3, -130}, {4, 20}}},
      {"at the start",
       [&](SwiperProps& props) {
         margins(props);
         // The first page moves to the edge and gives up its margin of 20: 0 and 150 instead of 20
         // and 170.
         props.snap_to_edge = true;
       },
       {{0, 0}, {1, 150}}},
      {"at the end",
       [&](SwiperProps& props) {
         margins(props);
         // The last page ends at the right edge: 200 - 150 = 50, and page 3 stands at 50 - 150 =
         // -100.
         props.snap_to_edge = true;
         props.current = 4;
       },
       {{3, -100}, {4, 50}}},
      {"two at once",
       [](SwiperProps& props) {
         // Two pages share the 200 points, 100 for each, and the current one is the left of them.
         props.display_multiple_items = 2;
         props.current = 3;
       },
       {{3, 0}, {4, 100}}},
      {"turned round",
       [](SwiperProps& props) { props.axis_direction = AxisDirection::kRight; },
       {{0, 0}, {1, -200}}},
  };
  for (const auto& row : kCases) {
    SCOPED_TRACE(row.what);
    SwiperProps props;
    row.set(props);
    Fixture fixture(5, props);
    const auto places = fixture.Places();
    for (const auto& [page, place] : row.places) EXPECT_EQ(place, places[page]) << page;
  }
}

TEST(SwiperTest, FingersTurnPages) {
  Fixture fixture(5);
  // Makes one drag and returns the offset at which it came to rest. However it ends, it must
  // report one start and one end, with nothing after the end.
  const auto turn = [&](double from, double to, int steps, bool rests) {
    reports.clear();
    fixture.Drag(from, to, steps, rests);
    EXPECT_EQ(1, std::ranges::count(reports, 0, &Scrolled::state));
    EXPECT_EQ(1, std::ranges::count(reports, 2, &Scrolled::state));
    EXPECT_EQ(2, reports.back().state);
    return reports.back().offset;
  };
  // 90 of 200 points is less than half a page, so it goes back, and no change is told.
  EXPECT_EQ(0, turn(150, 60, 10, true));
  EXPECT_EQ(Changes(), changes);
  // 140 points is more than half, so the page turns although the finger has rested.
  EXPECT_EQ(200, turn(150, 10, 10, true));
  // 40 points are enough for a quick finger. Offsets count from the page where the turn began, so
  // this ends at 200 too, though it goes from page 1 to page 2.
  EXPECT_EQ(200, turn(150, 110, 3, false));
  EXPECT_EQ((Changes{{1, 2}, {2, 2}}), changes);
  EXPECT_EQ(kColors[2], fixture.window.At(100, 50));
  // Back, and no further than the first one.
  for (int i = 0; i < 3; ++i) fixture.Drag(50, 190);
  // Two pages lie before the current one, so the third drag finds the edge and must change
  // nothing.
  EXPECT_EQ(0, fixture.Places()[0]);
}

// However soon the next finger comes, scripts that count pages end at the one that is seen.
TEST(SwiperTest, QuickSwipesTellEachPageInOrder) {
  // From no frame at all between two swipes up to eleven, so that the next finger comes down at
  // different moments of the turn.
  for (int pause = 0; pause < 12; ++pause) {
    Fixture fixture(3, {.circular = true});
    for (int i = 0; i < 5; ++i) {
      fixture.Swipe();
      for (int frame = 0; frame < pause; ++frame) fixture.window.Frame();
    }
    fixture.window.Settle();
    uint32_t counted = 0;
    for (const auto& [page, source] : changes) {
      // With three circular pages the one after 2 is 0. A page left out or told twice breaks the
      // count here.
      EXPECT_EQ((counted + 1) % 3, page) << pause;
      counted = page;
    }
    // Five swipes needn't give five changes, but with two or fewer the loop above would prove
    // little.
    EXPECT_LT(2u, changes.size()) << pause;
    EXPECT_EQ(kColors[counted], fixture.window.At(100, 50)) << pause;
  }
}

// Who counts pages takes the shorter way, and hears of those in between where that isn't the
// finger's.
TEST(SwiperTest, OneDragPastSeveralPagesIsOneChange) {
  // With two pages at once each is 100 wide, so the drag of 198 points goes two pages on. Of 6
  // circular pages, 2 forward is shorter than 4 back, and one change will do. Of 4, both ways are
  // 2 long, and of 3, going back is just 1, so page 1 is told first to make the direction plain.
  const struct {
    int pages;
    bool circular;
    Changes changes;
  } kCases[] = {{6, false, {{2, 2}}},
                {6, true, {{2, 2}}},
                {4, true, {{1, 2}, {2, 2}}},
                {3, true, {{1, 2}, {2, 2}}}};
  for (const auto& [pages, circular, expected] : kCases) {
    Fixture fixture(pages, {.circular = circular, .display_multiple_items = 2});
    fixture.Drag(199, 1);
    EXPECT_EQ(expected, changes) << pages;
  }
}

TEST(SwiperTest, ScriptsTurnPagesAndFingersHoldThem) {
  Fixture fixture(5);
  auto& [window, swiper] = fixture;
  window.Call<Slot::kSwiperJumpToPage>(swiper.swiper(), 3);
  // Told within the call itself, before any frame, with source 0 for a script.
  EXPECT_EQ((Changes{{3, 0}}), changes);
  window.Call<Slot::kSwiperAnimateToPage>(swiper.swiper(), 1);
  window.Settle();
  // The turn from 3 to 1 passes page 2 without telling it.
  EXPECT_EQ((Changes{{3, 0}, {1, 0}}), changes);
  EXPECT_EQ(kColors[1], window.At(100, 50));

  // A finger catches the page on its way and takes it back.
  changes.clear();
  // Three frames on, page 2 hasn't been told yet. The finger then pulls to the right, and page 1
  // is told with its source, 2, though it was the current page before.
  window.Call<Slot::kSwiperAnimateToPage>(swiper.swiper(), 2);
  for (int i = 0; i < 3; ++i) window.Frame();
  fixture.Drag(10, 60);
  EXPECT_EQ((Changes{{1, 2}}), changes);

  // Later than all items: the last one, until there are more.
  changes.clear();
  // Five items have the indices 0 to 4, so 5 shows item 4 for now. The wish is kept: once an item
  // is appended at index 5, that one is shown, and neither step is told as a change.
  window.Call<Slot::kSwiperJumpToPage>(swiper.swiper(), 5);
  window.Settle();
  EXPECT_EQ(kColors[4], window.At(100, 50));
  Element sixth(window);
  sixth.Color(0xFF123456).Width(200).Height(100).Mount();
  window.Call<Slot::kSwiperAppendChild>(swiper.swiper(), sixth.object);
  window.Settle();
  EXPECT_EQ(0xFF123456, window.At(100, 50));
  EXPECT_EQ(Changes(), changes);

  // The page that it is on its way to is taken out.
  window.Call<Slot::kSwiperJumpToPage>(swiper.swiper(), 0);
  window.Call<Slot::kSwiperAnimateToPage>(swiper.swiper(), 5);
  for (int i = 0; i < 3; ++i) window.Frame();
  // With the target gone, the swiper has to come to rest on the last item that is left, index 4.
  window.Call<Slot::kSwiperRemoveChild>(swiper.swiper(), sixth.object);
  window.Settle();
  EXPECT_EQ(kColors[4], window.At(100, 50));

  // Or it comes meanwhile.
  window.Call<Slot::kSwiperJumpToPage>(swiper.swiper(), 0);
  window.Call<Slot::kSwiperAnimateToPage>(swiper.swiper(), 5);
  for (int i = 0; i < 3; ++i) window.Frame();
  // The turn sets out while index 5 is still empty; the item appended on the way becomes its end.
  window.Call<Slot::kSwiperAppendChild>(swiper.swiper(), sixth.object);
  window.Settle();
  EXPECT_EQ(0xFF123456, window.At(100, 50));

  // A finger may keep it from setting out for a page that isn't there.
  window.Call<Slot::kSwiperJumpToPage>(swiper.swiper(), 0);
  changes.clear();
  window.Call<Slot::kSwiperAnimateToPage>(swiper.swiper(), 9);
  // The finger comes down before a frame has been drawn, so nothing has moved. Page 0 is told all
  // the same, with the finger's source, and a script that counted on page 9 learns where the
  // swiper stands.
  window.Point(ui::PointerPhase::kDown, 100, 50);
  window.Point(ui::PointerPhase::kUp, 100, 50);
  window.Settle();
  EXPECT_EQ((Changes{{0, 2}}), changes);
}

TEST(SwiperTest, ScriptsMayAskForAnotherPageInTheLastMoment) {
  Fixture fixture(5);
  auto& [window, swiper] = fixture;
  on_scroll = [&](double offset) {
    // The first turn must report exactly 200, its end, for this to fire. The new wish then comes
    // from inside that very report.
    if (offset != 200) return;
    on_scroll = nullptr;
    window.Call<Slot::kSwiperAnimateToPage>(swiper.swiper(), 2);
  };
  window.Call<Slot::kSwiperAnimateToPage>(swiper.swiper(), 1);
  window.Settle();
  // Page 1 was reached but is never told, since the turn went on at once.
  EXPECT_EQ((Changes{{2, 0}}), changes);
  // The offsets run on from 0 to 400, two pages of 200, without falling back between the two
  // turns.
  EXPECT_TRUE(std::ranges::is_sorted(reports, {}, &Scrolled::offset));
  EXPECT_EQ(400, reports.back().offset);
}

TEST(SwiperTest, ATurnTakesAsLongAsScriptsSay) {
  // Counts the frames up to the change on a new swiper of two pages. It also stops when the window
  // has no further frame to give.
  const auto frames = [](float duration, const char* easing) {
    Fixture fixture(2, {.duration = duration, .easing_function = easing});
    fixture.window.Call<Slot::kSwiperAnimateToPage>(fixture.swiper.swiper(), 1);
    int count = 0;
    while (changes.empty() && fixture.window.Frame()) ++count;
    return count;
  };
  for (const char* easing : {"default", "linear"}) {
    // With frames 16 ms apart, 500 ms are about 31 frames and 2000 ms about 125. The frame or two
    // before the start counts four times in `usual * 4`, hence the wide tolerance of 8 there.
    const int usual = frames(500, easing);
    // A frame or two go by before it sets off.
    EXPECT_NEAR(usual * 4, frames(2000, easing), 8) << easing;
    EXPECT_NEAR(usual / 5, frames(100, easing), 2) << easing;
    // Without a duration the very first frame brings the change.
    EXPECT_EQ(1, frames(0, easing)) << easing;
  }
}

TEST(SwiperTest, ACircularOneGoesRoundAndShowsAPageTwice) {
  // The margins leave 160 points from 20 to 180 for the page in front. Page 1 is both the one
  // before and the one after it, so it must be seen at 10 and at 190 alike.
  Fixture fixture(2, {.circular = true, .previous_margin = 20, .next_margin = 20});
  EXPECT_EQ(kColors[1], fixture.window.At(10, 50));
  EXPECT_EQ(kColors[0], fixture.window.At(100, 50));
  EXPECT_EQ(kColors[1], fixture.window.At(190, 50));
  // 130 of 160 points is more than half a page, so each of the two drags turns one on: to page 1,
  // then round to 0.
  fixture.Drag(150, 20);
  fixture.Drag(150, 20);
  EXPECT_EQ((Changes{{1, 2}, {0, 2}}), changes);
  EXPECT_EQ(kColors[0], fixture.window.At(100, 50));
}

TEST(SwiperTest, PagesThatComeLaterTurnAndHaveDots) {
  Fixture fixture(1, {.indicator_dots = true, .autoplay = true, .interval = 60, .duration = 50});
  auto& [window, swiper] = fixture;
  // A single dot lies in the middle, so the page's own colour isn't seen there. With a second page
  // the middle falls between two dots and shows it again.
  EXPECT_NE(kColors[0], window.At(100, 86));
  const auto second = swiper.NewItem(kColors[1]);
  second->Mount();
  window.Call<Slot::kSwiperAppendChild>(swiper.swiper(), second->object);
  window.Frame();
  EXPECT_EQ(kColors[0], window.At(100, 86));  // between two dots
  // Up to 60 frames are far more than the interval of 60 ms and the turn of 50 ms need, and the
  // limit keeps a failure from hanging.
  for (int i = 0; i < 60 && changes.empty(); ++i) window.Frame();
  EXPECT_EQ((Changes{{1, 1}}), changes);
}

// What hangs out of the other pages is neither touched nor seen.
TEST(SwiperTest, OnlyThePageInFrontIsThere) {
  // Built without the Fixture, because the badge and the listeners must be in place before the
  // swiper is first shown.
  Window window{1, 1, 200, 100};
  Swiper swiper(window, Colors(3), {});
  Element badge(window);
  TransformationMatrix aside;
  aside.Translate3d(-60, 0, 0);
  // Page 1 begins at 200, so its badge, moved by -60, would cover 140 to 200 of the page in front.
  // The point 180, 25 lies in that strip.
  swiper.items[1]->Append(badge.Width(60).Height(50).Color(kColors[3]).Matrix(aside));
  for (const auto& item : swiper.items) item->state.intersection.has_listener = true;
  window.Show(swiper);
  window.Settle();
  EXPECT_EQ(kColors[0], window.At(180, 25));
  EXPECT_EQ(swiper.items[0].get(), window.Call<Slot::kHitTest>(180.0, 25.0));
  float seen = 0;
  for (const IntersectionReport& report : window.intersections) seen += report.ratio;
  // One report for each page, and the ratios add up to 1: the front page is wholly seen and the
  // others not at all.
  EXPECT_EQ(3u, window.intersections.size());
  EXPECT_EQ(1, seen);
}

TEST(SwiperTest, LateFramesAndTapsDoNotEndAutoplay) {
  Fixture fixture(3, {.autoplay = true, .interval = 60, .duration = 50});
  auto& [window, swiper] = fixture;
  // Frames' times lie before the moment at which the page was to turn.
  constexpr std::chrono::milliseconds kLag(100);
  const auto be_late = [&] {
    // The clock moves on by 100 ms, past the interval of 60, while the frame carries a time 100 ms
    // older than that.
    window.Pass(kLag);
    window.Call<Slot::kSwiperSetIndicator>(swiper.swiper(), true, SwiperIndicatorSettings());
    window.Frame(kLag);
  };
  be_late();
  // It has set off, but nothing has moved yet.
  window.Point(ui::PointerPhase::kDown, 100, 50);
  window.Point(ui::PointerPhase::kUp, 100, 50);
  for (int i = 0; i < 3; ++i) window.Frame(kLag);
  // The tap has stopped the turn before it got anywhere, so there is nothing to tell.
  EXPECT_EQ(Changes(), changes);
  // Autoplay must have started to wait again after the tap, or no later frame would bring the
  // change.
  be_late();
  for (int i = 0; i < 60 && changes.empty(); ++i) window.Frame(kLag);
  EXPECT_EQ((Changes{{1, 1}}), changes);
}

// As long as it waits, nothing is drawn.
TEST(SwiperTest, PagesTurnByThemselvesUnlessSomethingHoldsThem) {
  Fixture fixture(3,
                  {.autoplay = true, .interval = 200, .duration = 50, .easing_function = "ease"});
  Window& window = fixture.window;
  // One frame for every 16 ms begun: 100 ms are 7 frames.
  const auto wait = [&](int ms) {
    for (; ms > 0; ms -= 16) window.Frame();
  };
  // Each `wait(10)` is one frame, so it gives up after 100 frames, about 1.6 seconds, and leaves
  // the complaint to the checks that follow.
  const auto wait_for = [&](size_t count) {
    for (int i = 0; i < 100 && changes.size() < count; ++i) wait(10);
  };
  wait_for(1);
  const int frames = window.frames_drawn;
  wait(100);
  // 100 ms is half the interval, so the swiper is waiting here. One frame is allowed for the end
  // of the turn before.
  EXPECT_GE(frames + 1, window.frames_drawn);
  wait_for(3);
  // Source 1 stands for autoplay. It goes from the last page to the first although the swiper
  // isn't circular.
  EXPECT_EQ((Changes{{1, 1}, {2, 1}, {0, 1}}), changes);

  window.Point(ui::PointerPhase::kDown, 100, 50);
  // Long enough for two turns, but the finger holds the page.
  wait(500);
  window.Point(ui::PointerPhase::kUp, 100, 50);
  EXPECT_EQ(3u, changes.size());

  Element above(window);
  above.Width(200).Height(100);
  window.Show(above, RouteType::kNavigateTo, 2);
  wait(600);  // until it has come
  // Counted after the page above has come, since a turn may still happen on the way.
  const size_t before = changes.size();
  wait(500);
  EXPECT_EQ(before, changes.size());
  window.Call<Slot::kPopPages>(1, false, 0u);
  // Once the page above is gone, autoplay goes on without further help.
  wait_for(before + 1);
  EXPECT_EQ(before + 1, changes.size());
}

// Whatever has happened to it: at rest it looks like a new one with the same page, and is touched
// like it.
TEST(SwiperTest, AtRestItIsAsIfBuiltAnew) {
  // A fixed seed, so that the same build goes through the same steps in each run. `colors` and
  // `props` are kept in step with the swiper and describe the new one that it must equal in the
  // end.
  std::mt19937 random(3);
  for (int round = 0; round < Rounds(16); ++round) {
    SwiperProps props{.circular = random() % 2 == 0, .snap_to_edge = random() % 2 == 0};
    std::vector<uint32_t> colors = Colors(4);
    // Optional, so that its window can be taken down before the second one is built.
    std::optional<Fixture> fixture;
    fixture.emplace(colors, props);
    // Keeps the elements of removed items alive as long as the swiper is in use.
    std::vector<std::unique_ptr<Element>> dropped;
    size_t heard = 0;
    const auto hear = [&] {
      // Follows the page that was told last. If nothing new was told, the page asked for by a
      // script stays, even one beyond the last item.
      if (changes.size() > heard) props.current = changes.back().first;
      heard = changes.size();
    };
    for (int step = 0; step < 25; ++step) {
      auto& [window, swiper] = *fixture;
      const size_t at = random() % colors.size();
      switch (random() % 8) {
        case 0:
          // May name a page that isn't there yet and comes with a later insert.
          props.current = random() % 5;
          window.Call<Slot::kSwiperAnimateToPage>(swiper.swiper(), props.current);
          break;
        case 1:
          props.current = random() % 5;
          window.Call<Slot::kSwiperJumpToPage>(swiper.swiper(), props.current);
          break;
        case 2:
          props.previous_margin = random() % 40;
          window.Call<Slot::kSwiperSetPreviousMargin>(swiper.swiper(), props.previous_margin);
          break;
        case 3:
          props.next_margin = random() % 40;
          window.Call<Slot::kSwiperSetNextMargin>(swiper.swiper(), props.next_margin);
          break;
        case 4:
          props.circular = !props.circular;
          window.Call<Slot::kSwiperSetCircular>(swiper.swiper(), props.circular);
          break;
        case 5: {
          // Opaque, so that the pixel doesn't depend on what lies behind the item.
          colors.insert(colors.begin() + at, random() | 0xFF000000);
          auto item = swiper.NewItem(colors[at]);
          item->Mount();
          // The slot needs the item that is at this index now, so the list of the test is changed
          // after the call.
          window.Call<Slot::kSwiperInsertChild>(swiper.swiper(), item->object,
                                                swiper.items[at]->object);
          swiper.items.insert(swiper.items.begin() + at, std::move(item));
          break;
        }
        case 6:
          // The last item stays, since an empty list would make the next `random() %
          // colors.size()` divide by zero.
          if (colors.size() == 1) break;
          window.Call<Slot::kSwiperRemoveChild>(swiper.swiper(), swiper.items[at]->object);
          dropped.push_back(std::move(swiper.items[at]));
          swiper.items.erase(swiper.items.begin() + at);
          colors.erase(colors.begin() + at);
          break;
        default:
          fixture->Drag(10 + random() % 180, 10 + random() % 180, 1 + random() % 10, random() % 2);
      }
      // Often the next step meets the swiper in the middle of a turn, because it doesn't settle
      // every time.
      for (int frames = random() % 5; frames > 0; --frames) window.Frame();
      if (random() % 2) window.Settle();
      hear();
    }
    // Takes the colour and the touched item at 100 points along the middle line. Items are given
    // by index, as the two swipers have different elements; where no item is hit, the index is the
    // number of items.
    const auto look = [](Fixture& shown) {
      std::vector<std::pair<uint32_t, ptrdiff_t>> seen;
      const auto pixels = shown.window.Draw();
      for (int x = 1; x < 200; x += 2) {
        const auto hit = std::ranges::find(shown.swiper.items,
                                           shown.window.Call<Slot::kHitTest>(double(x), 50.0),
                                           [](const auto& item) { return item.get(); });
        seen.emplace_back(pixels->At(x, 50), hit - shown.swiper.items.begin());
      }
      return seen;
    };
    fixture->window.Settle();
    // Settling may tell one more change, and building the new swiper clears the list, so it has to
    // be read now.
    hear();
    const auto seen = look(*fixture);
    // These elements were made with the window of the fixture, so they go before it does.
    dropped.clear();
    fixture.reset();  // there is one window at a time
    Fixture anew(colors, props);
    EXPECT_EQ(look(anew), seen) << round;
  }
}

}  // namespace
}  // namespace host
