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
  EXPECT_EQ(kRed, window.At(99, 39));
  EXPECT_EQ(kWhite, window.At(100, 39));
  EXPECT_EQ(kWhite, window.At(99, 40));
  EXPECT_EQ(std::vector<uint32_t>{7}, window.routes_done);

  root.Insert(blue, &red);
  red.Color(kBlue).Width(60);
  window.Settle();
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
  for (int i = 0; i < 8; ++i) window.Frame();
  EXPECT_EQ(kRed, window.At(2, 50));  // it comes in from the right
  EXPECT_EQ(kGreen, window.At(97, 50));
  EXPECT_EQ(std::vector<uint32_t>{10}, window.routes_done);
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
  const auto drag = [&](double to) {
    window.Point(Phase::kDown, 5, 50);
    for (double x = 5; x <= to; x += 5) {
      window.now = window.now + std::chrono::milliseconds(50);
      window.Point(Phase::kMove, x, 50);
      window.Frame();
    }
    window.now = window.now + std::chrono::milliseconds(100);
    window.Point(Phase::kUp, to, 50);
  };
  drag(40);
  EXPECT_EQ(kRed, window.At(20, 50));
  window.Settle();
  EXPECT_EQ(kGreen, window.At(20, 50));
  drag(70);
  window.Settle();
  EXPECT_EQ(kRed, window.At(20, 50));
  EXPECT_EQ((std::vector<std::pair<std::string, int32_t>>{{"back", 2}, {"done", 2}}),
            window.gestures);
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
  EXPECT_EQ((Rect{0, 90, 100, 10}), window.intersections[0].intersection_rect);
  root.ScrollTo(1);
  window.Settle();
  EXPECT_EQ(1u, window.intersections.size());
  root.ScrollTo(5);
  window.Settle();
  EXPECT_EQ(2u, window.intersections.size());
  box.parent->Remove(box);
  window.Settle();
  ASSERT_EQ(3u, window.intersections.size());
  EXPECT_FALSE(window.intersections[2].is_intersecting);
}

TEST(PageTest, ANodeCanBePhotographed) {
  Window window(1, 2);
  Element root(window), box(window), inner(window);
  root.Append(box.Width(10).Height(10).Color(kBlue));
  box.Append(inner.Width(5).Height(10).Color(kRed));
  window.Show(root);
  static std::vector<uint8_t> picture;
  const OnSnapshot keep = [](ByteCompletion*, ByteSpan bytes) {
    picture.assign(bytes.begin(), bytes.end());
  };
  window.Call<Slot::kSnapshotYogaNode>(box.object, ImageByteFormat::kRawRgba, nullptr, keep);
  window.Settle();
  ASSERT_EQ(20u * 20 * 4, picture.size());
  const auto* pixels = reinterpret_cast<const uint32_t*>(picture.data());
  EXPECT_EQ(kRed, pixels[9]);
  EXPECT_EQ(kBlue, pixels[10]);
}

}  // namespace
}  // namespace host
