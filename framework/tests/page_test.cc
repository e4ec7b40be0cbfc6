#include "framework/tests/host.h"

namespace host {
namespace {

constexpr uint32_t kWhite = 0xFFFFFFFF, kRed = 0xFFFF0000, kBlue = 0xFF0000FF;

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
  const int drawn = window.frames_drawn;
  red.Color(kBlue);
  EXPECT_EQ(std::vector<std::string>(), errors);
  EXPECT_EQ(drawn, window.frames_drawn);
}

}  // namespace
}  // namespace host
