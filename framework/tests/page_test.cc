/*
 * Drives pages, bars, observers, snapshots and masks through the framework's slots and checks what
 * a window then shows or reports. A test builds elements in a Window, shows one of them as a page
 * and lets frames run: Settle until nothing moves any more, Frame where a state halfway matters.
 * Then it reads pixels, or the lists in which the window collects finished routes, gestures, first
 * frames and intersections. TwoPages gives its tests a common start, two pages at rest, and a
 * finger to drag the upper one. The last test runs on a thread of its own, to limit the stack.
 */
#include <pthread.h>

#include <cstdlib>
#include <deque>

#include "framework/tests/host.h"

namespace host {
namespace {

using Phase = ui::PointerPhase;

constexpr uint32_t kWhite = 0xFFFFFFFF, kRed = 0xFFFF0000, kBlue = 0xFF0000FF, kGreen = 0xFF00FF00;

TEST(PageTest, AFrameShowsWhatTheSlotsHaveMade) {
  Window window(1, 2);
  Element root(window), red(window), blue(window);
  red.Width(50).Height(20).Color(kRed);
  blue.Width(20).Height(20).Color(kBlue);
  root.Append(red);
  window.Show(root, RouteType::kAppLaunch, 1, 7);
  window.Settle();
  // There are two pixels to a point, so 50 x 20 points end at pixel 99, 39.
  EXPECT_EQ(kRed, window.At(99, 39));
  EXPECT_EQ(kWhite, window.At(100, 39));
  EXPECT_EQ(kWhite, window.At(99, 40));
  EXPECT_EQ(std::vector<uint32_t>{7}, window.routes_done);

  root.Insert(blue, &red);
  red.Color(kBlue).Width(60);
  window.Settle();
  // The new box comes first and takes 40 x 40 pixels; the other, now blue and 60 points wide, lies
  // below it in rows 40 to 79.
  EXPECT_EQ(kBlue, window.At(39, 39));
  EXPECT_EQ(kWhite, window.At(40, 39));
  EXPECT_EQ(kBlue, window.At(119, 79));
  root.Remove(blue);
  window.Settle();
  EXPECT_EQ(kBlue, window.At(119, 39));
  EXPECT_EQ(kWhite, window.At(119, 40));
  EXPECT_EQ(std::vector<std::string>(), errors);
}

// Routes are reported in their order, whatever they interrupt and whether there is such a page.
TEST(PageTest, NavigationsEndInTheirOrder) {
  Window window;
  Element first(window), second(window), third(window);
  first.Color(kRed).Width(100).Height(100);
  second.Color(kGreen).Width(100).Height(100);
  third.Color(kBlue).Width(100).Height(100);
  window.Show(first, RouteType::kAppLaunch, 1, 10);
  window.Settle();
  const auto before = window.Draw();

  window.Show(second, RouteType::kNavigateTo, 2, 11);
  // Eight frames leave the second page partway in, so route 11 isn't reported yet.
  for (int i = 0; i < 8; ++i) window.Frame();
  EXPECT_EQ(kRed, window.At(2, 50));  // it comes in from the right
  EXPECT_EQ(kGreen, window.At(97, 50));
  EXPECT_EQ(std::vector<uint32_t>{10}, window.routes_done);
  // All of this comes while the second page is still moving. Five pages are more than there are to
  // pop, and no tab 77 was shown, yet both routes must be reported in their turn.
  window.Show(third, RouteType::kNavigateTo, 3, 12);
  window.Call<Slot::kPopPages>(5, true, 13u);
  window.Call<Slot::kSwitchToTabPage>(77, 14u);
  window.Settle();
  EXPECT_EQ((std::vector<uint32_t>{10, 11, 12, 13, 14}), window.routes_done);
  const auto after = window.Draw();
  for (int y = 0; y < 100; ++y) {
    for (int x = 0; x < 100; ++x) ASSERT_EQ(before->At(x, y), after->At(x, y));
  }
}

TEST(PageTest, AFingerFromTheEdgeClosesAPage) {
  Window window;
  Element first(window), second(window);
  first.Color(kRed).Width(100).Height(100);
  second.Color(kGreen).Width(100).Height(100);
  window.Show(first);
  window.Show(second, RouteType::kNavigateTo, 2, 1);
  window.Settle();
  // The finger moves 5 points every 50 milliseconds and rests for 100 before it lifts, so that the
  // distance decides and not the speed.
  const auto drag = [&](double to) {
    window.Point(Phase::kDown, 5, 50);
    for (double x = 5; x <= to; x += 5) {
      window.Pass(std::chrono::milliseconds(50));
      window.Point(Phase::kMove, x, 50);
      window.Frame();
    }
    window.Pass(std::chrono::milliseconds(100));
    window.Point(Phase::kUp, to, 50);
  };
  drag(40);
  // Still held at 40, the page begins at 35, so 20 shows the page below. Let go there it comes
  // back; let go at 70 it closes.
  EXPECT_EQ(kRed, window.At(20, 50));
  window.Settle();
  EXPECT_EQ(kGreen, window.At(20, 50));
  drag(70);
  window.Settle();
  EXPECT_EQ(kRed, window.At(20, 50));
  // The first drag has left no entry, as it closed no page.
  EXPECT_EQ((std::vector<std::pair<std::string, int32_t>>{{"back", 2}, {"done", 2}}),
            window.gestures);
}

// Two pages of one colour each, the second above the first.
class TwoPages : public testing::Test {
 protected:
  TwoPages() {
    first.Color(kRed).Width(100).Height(100);
    second.Color(kGreen).Width(100).Height(100);
    third.Color(kBlue).Width(100).Height(100);
    window.Show(first);
    window.Show(second, RouteType::kNavigateTo, 2, 1);
    window.Settle();
  }
  // Moves a finger that is already down: the test sends kDown first.
  void Drag(double from, double to) {
    for (double x = from; x <= to; x += 5) {
      window.Pass(std::chrono::milliseconds(50));
      window.Point(Phase::kMove, x, 50);
      window.Frame();
    }
  }
  void Release(double x) {
    window.Pass(std::chrono::milliseconds(100));
    window.Point(Phase::kUp, x, 50);
  }
  // Where the upper page begins.
  int Edge() const {
    // Counts red points from the left: at 0 the upper page covers the first one, at 100 it has
    // gone. This needs a first page that is plain red, neither darkened nor marked.
    int x = 0;
    while (x < 100 && window.At(x, 50) == kRed) ++x;
    return x;
  }

  using Gestures = std::vector<std::pair<std::string, int32_t>>;
  Window window;
  Element first{window}, second{window}, third{window};
};

TEST_F(TwoPages, AnInterceptedPageStaysAndIsAsked) {
  window.Call<Slot::kSetNavigateBackInterception>(2, true);
  window.Point(Phase::kDown, 5, 50);
  Drag(5, 70);
  // The page hasn't followed the finger, not even past the middle, and in place of "back" and
  // "done" there is one "asked".
  EXPECT_EQ(0, Edge());
  Release(70);
  window.Settle();
  EXPECT_EQ(0, Edge());
  EXPECT_EQ((Gestures{{"asked", 2}}), window.gestures);
}

// The finger lets go of the page that it has held, and doesn't take the new one.
TEST_F(TwoPages, AScriptNavigatesWhileAFingerDrags) {
  window.Point(Phase::kDown, 5, 50);
  Drag(5, 40);
  EXPECT_EQ(35, Edge());
  window.Show(third, RouteType::kNavigateTo, 3, 2);
  window.Settle();
  // The same finger goes on without a new kDown, so the third page mustn't follow it.
  Drag(45, 80);
  EXPECT_EQ(kBlue, window.At(0, 50));
  Release(80);
  window.Settle();
  EXPECT_EQ(kBlue, window.At(0, 50));
  EXPECT_EQ(Gestures(), window.gestures);
  EXPECT_EQ((std::vector<uint32_t>{0, 1, 2}), window.routes_done);
}

TEST_F(TwoPages, OneThatIsSentBackWhileItComesTurnsRound) {
  window.Call<Slot::kPopPages>(1, false, 2u);
  window.Settle();
  window.Show(second, RouteType::kNavigateTo, 2, 3);
  for (int i = 0; i < 4; ++i) window.Frame();
  int edge = Edge();
  EXPECT_LT(10, edge);
  EXPECT_GT(90, edge);
  // Each round compares the edge of the frame before with the new one. It may stay or go right, so
  // a page that first jumped to its end position or went on coming in would fail.
  window.Call<Slot::kPopPages>(1, true, 4u);
  while (window.Frame()) EXPECT_LE(std::exchange(edge, Edge()), Edge());
  EXPECT_EQ(100, edge);
}

TEST_F(TwoPages, AScriptLeadsTheWayBack) {
  window.Call<Slot::kStartUserGesture>();
  window.Call<Slot::kUpdateRouteAnimation>(2, 0.25);
  window.Settle();
  // At 0.25 a quarter of the page is in, so it begins at 75.
  EXPECT_EQ(75, Edge());
  // Stopped without a pop, the page comes back in; it takes kNavigatorPop to send it out.
  window.Call<Slot::kStopUserGesture>();
  for (int i = 0; i < 4; ++i) window.Frame();
  EXPECT_GT(Edge(), 0);  // it moves
  EXPECT_LT(Edge(), 75);
  window.Settle();
  EXPECT_EQ(0, Edge());

  window.Call<Slot::kNavigatorPop>();
  for (int i = 0; i < 4; ++i) window.Frame();
  EXPECT_GT(Edge(), 0);
  EXPECT_LT(Edge(), 100);
  window.Settle();
  EXPECT_EQ(100, Edge());
  EXPECT_EQ((Gestures{{"back", 2}, {"done", 2}}), window.gestures);
}

TEST_F(TwoPages, ThePageBelowMovesAsideAndDarkens) {
  Element mark(window);
  first.Append(mark.Width(1).Height(100).Color(kBlue));
  PageRouteConfig config;
  config.option5Set = true;
  config.option5Color = Color(0x80000000);
  // The third page opens and closes above the second, and then the second closes too. The blue
  // mark at the left edge of the first shows that this one is back in its place and not darkened.
  window.Show(third, RouteType::kNavigateTo, 3, 2, config);
  window.Settle();
  window.Call<Slot::kPopPages>(1, false, 3u);
  window.Settle();
  window.Call<Slot::kPopPages>(1, false, 4u);
  window.Settle();
  EXPECT_EQ(kBlue, window.At(0, 50));

  config.forceSecondaryAnimation = true;
  window.Show(second, RouteType::kNavigateTo, 4, 5, config);
  window.Settle();
  window.Call<Slot::kStartUserGesture>();
  window.Call<Slot::kUpdateRouteAnimation>(4, 0.5);
  window.Settle();
  // Halfway, half of the colour's alpha of 0x80 applies. A quarter of black leaves three quarters
  // of 0xFF, which is 0xBF.
  EXPECT_EQ(0xFFBF0000, window.At(0, 50));  // the mark has left, and a quarter of the light
  EXPECT_EQ(kGreen, window.At(50, 50));
}

TEST(PageTest, BarsLieAboveThePagesAndLetTouchesThrough) {
  Window window;
  Element tab(window), other_tab(window), above(window), tab_bar(window), app_bar(window);
  Element tabs(window), title(window);
  for (Element* page : {&tab, &other_tab, &above}) page->Width(100).Height(100);
  tab.Color(kRed), other_tab.Color(kGreen), above.Color(kBlue);
  constexpr uint32_t kTabs = 0xFF111111, kTitle = 0xFF222222;
  // Both bars are as large as the window, and the title lies over the tabs: at 5 one sees the
  // title, at 15 the tabs, at 50 the page.
  tab_bar.Width(100).Height(100).Append(tabs.Width(100).Height(20).Color(kTabs));
  app_bar.Width(100).Height(100).Append(title.Width(50).Height(10).Color(kTitle));
  // Empty space isn't the bar's.
  for (Element* bar : {&tab_bar, &app_bar}) bar->state.pointer_events = PointerEvents::kNone;
  window.Show(tab, RouteType::kSwitchTab, 1);
  tab_bar.Mount();
  app_bar.Mount();
  window.Call<Slot::kAttachTabBar>(tab_bar.object);
  window.Call<Slot::kAttachAppBar>(app_bar.object);

  const auto expect = [&](uint32_t title_colour, uint32_t tabs_colour, uint32_t page_colour,
                          Peer touched) {
    window.Settle();
    EXPECT_EQ(title_colour, window.At(5, 5));
    EXPECT_EQ(tabs_colour, window.At(5, 15));
    EXPECT_EQ(page_colour, window.At(5, 50));
    EXPECT_EQ(touched, window.Call<Slot::kHitTest>(5.0, 50.0));
  };
  expect(kTitle, kTabs, kRed, &tab);
  EXPECT_EQ(&tabs, window.Call<Slot::kHitTest>(5.0, 15.0));
  window.Show(other_tab, RouteType::kSwitchTab, 2);
  expect(kTitle, kTabs, kGreen, &other_tab);
  window.Show(above, RouteType::kNavigateTo, 3, 1);
  // A page that is navigated to covers the tab bar but not the app bar. The switch to a tab below
  // brings the tab bar back.
  expect(kTitle, kBlue, kBlue, &above);
  window.Call<Slot::kSwitchToTabPage>(1, 2u);
  expect(kTitle, kTabs, kRed, &tab);
}

TEST(PageTest, APageTellsItsFirstFrame) {
  Window window;
  Element first(window), second(window);
  window.Show(first, RouteType::kAppLaunch, 7);
  EXPECT_TRUE(window.wants_timings);
  window.Settle();
  // The first number isn't among the times; the other five come back divided by 1000.
  window.ReportTimings({1, 1000, 2000, 3500, 4000, 5000});
  const std::vector<double> times{1, 2, 3.5, 4, 5};
  EXPECT_EQ((std::vector<std::pair<int32_t, std::vector<double>>>{{7, times}}),
            window.first_frames);
  EXPECT_FALSE(window.wants_timings);
}

TEST(PageTest, ObserversHearWhenAShareIsPassed) {
  Window window;
  Element root(window), box(window);
  root.Width(100).Height(100).Scrolls();
  Element above(window), below(window);
  root.Append(above.Width(100).Height(90));
  root.Append(box.Width(100).Height(20));
  root.Append(below.Width(100).Height(90));
  static const float kHalf[] = {0.6f};
  box.state.intersection = {.has_listener = true, .thresholds = kHalf};
  window.Show(root);
  window.Settle();
  ASSERT_EQ(1u, window.intersections.size());
  EXPECT_FLOAT_EQ(0.5f, window.intersections[0].ratio);
  EXPECT_FALSE(window.intersections[0].is_intersecting);  // not as much of it as asked for
  EXPECT_EQ((Rect{0, 90, 100, 10}), window.intersections[0].intersection_rect);
  // At 1 there are 11 of the box's 20 points in sight, or 0.55, still below 0.6. At 5 there are
  // 15, or 0.75, which passes it.
  root.ScrollTo(1);
  window.Settle();
  EXPECT_EQ(1u, window.intersections.size());
  root.ScrollTo(5);
  window.Settle();
  ASSERT_EQ(2u, window.intersections.size());
  EXPECT_TRUE(window.intersections[1].is_intersecting);
  // Taken out of the tree, the box is reported once more, as no longer in sight.
  box.parent->Remove(box);
  window.Settle();
  ASSERT_EQ(3u, window.intersections.size());
  EXPECT_FALSE(window.intersections[2].is_intersecting);
}

// To load a little ahead: the box begins 10 points below the window.
TEST(PageTest, ObserversReachOutByTheirMargins) {
  // The box goes from 110 to 130, and the window ends at 100. A bottom margin of 20 moves that end
  // to 120 and takes in 10 of the 20 points, so 0.5; margins on the other sides reach none of it.
  const struct {
    EdgeInsets margin;
    float ratio;
  } cases[] = {{{}, 0}, {{.bottom = 20}, 0.5}, {{.top = 20}, 0}, {{.left = 20, .right = 20}, 0}};
  // Also in a view that scrolls, and is itself cut off by what is around it.
  for (const bool scrolls : {false, true}) {
    for (const auto& test : cases) {
      Window window;
      Element root(window), view(window), above(window), box(window);
      if (scrolls) {
        view.Scrolls();
        root.Clip(0);
      }
      root.Width(100).Height(100).Append(view.Width(100).Height(100));
      view.Append(above.Width(100).Height(110));
      view.Append(box.Width(100).Height(20));
      // Otherwise the 130 points of content could be shrunk to fit into 100, and the box would
      // begin inside the window.
      BONodeStyleSetFlexShrink(above.node, 0);
      BONodeStyleSetFlexShrink(box.node, 0);
      box.state.intersection = {.has_listener = true, .root_margin = test.margin};
      window.Show(root);
      window.Settle();
      // The first report comes even when the ratio is 0.
      ASSERT_EQ(1u, window.intersections.size());
      EXPECT_EQ(test.ratio, window.intersections[0].ratio) << scrolls << test.margin.bottom;
    }
  }
}

// Far down places are known only to a thirtieth of a point.
TEST(PageTest, ObserversHearNothingWhileAllOfItStaysInSight) {
  // Near 300'000 neighbouring floats are 1/32 apart, so edges are rounded. A ratio just below 1
  // would cross the threshold of 1 and add a report.
  for (const auto& [start, height] : {std::pair(100.f, 20.f), std::pair(300'000.3f, 20.7f)}) {
    Window window;
    Element root(window), above(window), box(window), below(window);
    root.Width(100).Height(100).Scrolls();
    root.Append(above.Width(100).Height(start));
    root.Append(box.Width(100).Height(height));
    root.Append(below.Width(100).Height(200));
    static const float kAll[] = {1};
    box.state.intersection = {.has_listener = true, .thresholds = kAll};
    window.Show(root);
    root.ScrollTo(start - 50);
    window.Settle();
    for (int i = 1; i < 40; ++i) {
      // The top of the box goes from 50 up to about 35.6, so the box stays wholly inside the 100
      // points.
      root.ScrollTo(start - 50 + static_cast<float>(i) * 0.37f);
      window.Settle();
    }
    ASSERT_EQ(1u, window.intersections.size()) << start;
    EXPECT_EQ(1, window.intersections[0].ratio) << start;
  }
}

TEST(PageTest, ANodeCanBePhotographed) {
  Window window(1, 2);
  Element root(window), box(window), inner(window);
  root.Append(box.Width(10).Height(10).Color(kBlue));
  box.Append(inner.Width(5).Height(10).Color(kRed));
  window.Show(root);
  static std::vector<uint8_t> picture;
  // It has no captures and so writes into a static.
  const OnSnapshot keep = [](ByteCompletion*, ByteSpan bytes) {
    picture.assign(bytes.begin(), bytes.end());
  };
  window.Call<Slot::kSnapshotYogaNode>(box.object, ImageByteFormat::kRawRgba, nullptr, keep);
  window.Settle();
  ASSERT_EQ(20u * 20 * 4, picture.size());
  const auto* pixels = reinterpret_cast<const uint32_t*>(picture.data());
  // The inner box is 5 points wide: pixels 0 to 9 of a row of 20.
  EXPECT_EQ(kRed, pixels[9]);
  EXPECT_EQ(kBlue, pixels[10]);
}

TEST(PageTest, TheWindowIsPhotographedForItsNextStart) {
  Window window(1, 2);
  Element root(window);
  window.Show(root.Width(100).Height(50).Color(kBlue));
  static int32_t width = 0, height = 0;
  static std::vector<uint8_t> picture;
  window.Call<Slot::kTakeSplashSnapshot>(
      nullptr, +[](SplashRequest*, int32_t w, int32_t h, ByteSpan bytes) {
        width = w, height = h;
        picture.assign(bytes.begin(), bytes.end());
      });
  window.Settle();
  EXPECT_EQ(200, width);
  EXPECT_EQ(200, height);
  ASSERT_EQ(200u * 200 * 4, picture.size());
  const auto* pixels = reinterpret_cast<const uint32_t*>(picture.data());
  // The picture has the whole window and not just the page's 50 points: rows 0 to 99 are blue, and
  // row 100 is the first empty one.
  EXPECT_EQ(kBlue, pixels[99 * 200]);
  EXPECT_EQ(kWhite, pixels[100 * 200]);
}

// A box that is hidden itself still has its mask, for what is visible in it.
TEST(PageTest, AMaskHidesItsBoxUntilItIsReady) {
  for (const bool visible : {true, false}) {
    Window window;
    struct Masked : Element {
      using Element::Element;
      Dart_Handle Make(Part part, Dart_Handle child) override {
        // Just the box part gets a mask; the other parts are made as in any Element.
        if (part != kBox) return Element::Make(part, child);
        decoration.has_mask_image = true;
        const auto paint = [](Peer peer, Object, const NativeRect& box, bool prepare_only) {
          EXPECT_EQ(50, box.width);
          static_cast<Masked&>(*peer).prepared.push_back(prepare_only);
        };
        return window.Call<Slot::kMountDecoratedBox>(this, decoration, Dart_Null(), Dart_Null(),
                                                     DecoratedBoxHandlers{.paint_mask = paint},
                                                     child);
      }
      void BecomesReady() { window.Call<Slot::kSetMaskImageReady>(parts_[kBox], true); }
      std::vector<bool> prepared;
    } masked(window);
    Element root(window), inner(window);
    root.Width(100).Height(100).Append(masked.Width(50).Height(50).Color(kBlue).Visible(visible));
    masked.Append(inner.Width(10).Height(10).Color(kRed));
    window.Show(root);
    window.Settle();
    // Until the image is ready the handler has run once, to prepare, and neither the box nor the
    // red one inside it is shown.
    EXPECT_EQ(std::vector<bool>{true}, masked.prepared);
    EXPECT_EQ(kWhite, window.At(5, 5));
    masked.BecomesReady();
    window.Settle();
    EXPECT_EQ((std::vector<bool>{true, false}), masked.prepared);
    EXPECT_EQ(kRed, window.At(5, 5));
    // A hidden box leaves out its own blue, while its child above is still drawn through the mask.
    EXPECT_EQ(visible ? kBlue : kWhite, window.At(5, 15));
  }
}

// As much stack as threads may have.
void RunOnSmallStack(const std::function<void()>& test) {
  constexpr size_t kSmall = 1024 * 1024;
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, kSmall);
  pthread_t thread;
  // The thread gets the address of test, which stays valid because pthread_join waits for the
  // thread before this function returns.
  const auto run = [](void* test) -> void* {
    (*static_cast<const std::function<void()>*>(test))();
    return nullptr;
  };
  ASSERT_EQ(0,
            pthread_create(&thread, &attributes, run, const_cast<std::function<void()>*>(&test)));
  pthread_join(thread, nullptr);
  pthread_attr_destroy(&attributes);
}

// The lowest ones are left out, but nothing ends.
TEST(PageTest, ElementsMayLieDeepInEachOther) {
  if (std::getenv("VM_TEST_FLAGS")) GTEST_SKIP() << "takes long with a collection at each step";
  for (const bool has_layers : {false, true}) {
    RunOnSmallStack([&] {
      Window window;
      // A deque doesn't move its elements when it grows at the end, so those already linked to
      // each other stay where they are.
      std::deque<Element> elements;
      for (int i = 0; i < 1500; ++i) {
        Element& element = elements.emplace_back(window);
        element.Width(100).Height(100).Color(kRed).Gestures({});
        if (has_layers) element.Opacity(0.99).Clip(0);
        if (i > 0) elements[i - 1].Append(element);
      }
      // From the innermost outwards, so that a child is mounted before its parent.
      for (auto element = elements.rbegin(); element != elements.rend(); ++element) {
        element->Mount();
      }
      // Cleared so that the count below holds just what showing, drawing and touching report: one
      // error at most, however many elements are left out.
      errors.clear();
      window.Show(elements[0]);
      window.Settle();
      // Not compared with red, as many layers with an opacity of 0.99 may change the colour.
      EXPECT_NE(kWhite, window.At(50, 50));
      EXPECT_TRUE(window.Call<Slot::kHitTest>(50.0, 50.0));
      EXPECT_LE(errors.size(), 1u);
      errors.clear();
    });
  }
}

}  // namespace
}  // namespace host
