#include "framework/tests/host.h"

namespace host {
namespace {

using Phase = ui::PointerPhase;

// Fingers stay with the element on which they went down.
TEST(PointerTest, AFingerKeepsItsTarget) {
  Window window(1, 2);
  Element root(window), a(window), b(window);
  root.Append(a.Width(50).Height(20));
  root.Append(b.Width(50).Height(20));
  window.Show(root);
  window.Settle();
  window.Point(Phase::kDown, 10, 5, 1);
  window.Point(Phase::kDown, 10, 25, 2);
  window.Point(Phase::kMove, 12, 30, 1);
  window.Point(Phase::kUp, 12, 30, 1);

  ASSERT_EQ(4u, window.touches.size());
  const struct {
    const char* type;
    Peer target;
    size_t touches;
    double x, y, client_y;
  } expected[] = {{"touchstart", &a, 1, 10, 5, 5},
                  {"touchstart", &b, 2, 10, 5, 25},
                  {"touchmove", &a, 2, 12, 30, 30},
                  {"touchend", &a, 1, 12, 30, 30}};
  for (size_t i = 0; i < 4; ++i) {
    const Touch& touch = window.touches[i];
    EXPECT_EQ(expected[i].type, touch.type);
    EXPECT_EQ(expected[i].target, touch.target) << i;
    EXPECT_EQ(expected[i].touches, touch.touches.size()) << i;
    ASSERT_EQ(1u, touch.changed.size());
    EXPECT_EQ(expected[i].x, touch.changed[0].x) << i;
    EXPECT_EQ(expected[i].y, touch.changed[0].y) << i;
    EXPECT_EQ(expected[i].client_y, touch.changed[0].client_y) << i;
  }
}

}  // namespace
}  // namespace host
