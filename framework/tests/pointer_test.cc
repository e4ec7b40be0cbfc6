/*
 * Plays fingers, a mouse and its wheel into a Window and checks which element is hit, in which
 * coordinates, and which scroll view moves. The window collects what it reports in touches and
 * mouse, in the order in which it came, and the tests read these lists by index or clear them
 * between steps. Elements are shown and settled before the first pointer comes, since a hit
 * depends on their layout. Several tests run on one tree step by step, so each step starts from
 * the offsets and styles that the last one left.
 */
#include "framework/tests/host.h"

namespace host {
namespace {

using Phase = ui::PointerPhase;

// The outer one has 100 x 100 points, and more below the inner one.
struct ScrollersInEachOther {
  // The inner one can scroll by content_height - inner_height and the outer one by inner_height +
  // 200. With 50 and 80 that is 30 and 250; with 100 and 100 the inner one cannot scroll at all.
  ScrollersInEachOther(float inner_height, float content_height) {
    root.Width(100).Height(100);
    root.Append(outer.Width(100).Height(100).Scrolls());
    outer.Append(inner.Width(100).Height(inner_height).Scrolls());
    outer.Append(below.Width(100).Height(300));
    inner.Append(tall.Width(100).Height(content_height));
    window.Show(root);
    window.Settle();
  }
  float Scrolled(Element& element) {
    return window.Call<Slot::kScrollViewGetScrollPosition>(element.content()).scroll_top;
  }

  Window window;
  // The elements are built with the window, so it has to be declared before them.
  Element root{window}, outer{window}, inner{window}, tall{window}, below{window};
};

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
  // At 30 the first finger is over b, which lies from 20 to 40, but it still belongs to a. The
  // touches count the fingers that are down: both during the move, one after the first has left.
  // Own coordinates start at the target, so 25 in the window is 5 in b.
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

TEST(PointerTest, AFingerThatComesBackWithoutHavingLeftIsCancelled) {
  Window window;
  Element root(window);
  window.Show(root.Width(100).Height(100));
  window.Settle();
  // Both use the same pointer. The second press first cancels the old touch where it was, at 10,
  // and then starts a new one that counts alone.
  for (const double y : {10, 50}) window.Point(Phase::kDown, 10, y);
  ASSERT_EQ(3u, window.touches.size());
  EXPECT_EQ("touchcancel", window.touches[1].type);
  EXPECT_EQ(10, window.touches[1].changed[0].y);
  EXPECT_EQ(1u, window.touches[2].touches.size());
}

TEST(PointerTest, WordsAreTouchedAsTheirSpan) {
  Window window;
  Element root(window), first_span(window), second_span(window);  // stand for the spans' widgets
  Leaf text(window, [&](Leaf& leaf) {
    const TextStyle style{.font_size = 20, .font_families = {"Noto Sans Mono CJK SC"}};
    const auto span = [&](Element* peer, const char* words, Dart_Handle children) {
      return window.Call<Slot::kMountTextSpanRenderObject>(peer, Utf8(words), style, Dart_Null(),
                                                           children);
    };
    const Dart_Handle inner = span(&second_span, "cd", window.List({}));
    return window.Call<Slot::kMountTextRenderObject>(
        &leaf, TextProps{.direction = TextDirection::kLtr}, nullptr,
        window.List({span(&first_span, "ab", window.List({inner}))}));
  });
  root.Width(100).Height(100);
  root.Append(text.Width(60).Height(30));  // four letters of 10 points
  window.Show(root);
  window.Settle();
  // The second span lies inside the first, yet its letters are its own: "ab" reaches to 20 and
  // "cd" to 40. From there to 60 the text itself is hit, and then the root.
  const struct {
    double x;
    Peer target;
  } cases[] = {{19, &first_span}, {21, &second_span}, {50, &text}, {70, &root}};
  for (const auto& test : cases) {
    window.touches.clear();
    window.Point(Phase::kDown, test.x, 10);
    window.Point(Phase::kUp, test.x, 10);
    ASSERT_EQ(2u, window.touches.size());
    EXPECT_EQ(test.target, window.touches[0].target) << test.x;
    EXPECT_EQ(test.x, window.touches[0].changed[0].x);
  }
  EXPECT_EQ(&text, window.Call<Slot::kHitTest>(25.0, 10.0));  // scripts ask for elements
}

TEST(PointerTest, AMouseMovesOverElementsAndTurnsItsWheel) {
  ScrollersInEachOther scrollers(50, 80);
  // The names are bound in the order of the members, so both must be changed together.
  auto& [window, root, outer, inner, tall, below] = scrollers;
  window.Point(Phase::kHover, 30, 70);
  ASSERT_EQ(1u, window.mouse.size());
  EXPECT_EQ(&below, window.mouse[0].target);
  EXPECT_EQ(30, window.mouse[0].client_x);
  EXPECT_EQ(70, window.mouse[0].page_y);

  // The innermost one that still can.
  const auto turn = [&](double way) {
    window.Wheel(50, 10, way);
    window.Settle();
    return std::pair(scrollers.Scrolled(inner), scrollers.Scrolled(outer));
  };
  EXPECT_EQ(turn(20), std::pair(20.f, 0.f));
  // The inner one has 10 left and the other 10 are lost, not handed on. Once it is at its end the
  // outer one turns; backwards the inner one can move again and goes first.
  EXPECT_EQ(turn(20), std::pair(30.f, 0.f));
  EXPECT_EQ(turn(20), std::pair(30.f, 20.f));
  EXPECT_EQ(turn(-20), std::pair(10.f, 20.f));
}

// Every element is 20 x 20 unless told, and the touch hits the last one that is told.
TEST(PointerTest, TheTopmostVisiblePartIsHit) {
  Window window;
  Element root(window), low(window), high(window), child(window), list(window), row(window);
  root.Width(100).Height(100);
  for (Element* element : {&low, &high}) root.Append(element->Width(20).Height(20));
  high.Append(child.Width(30).Height(10));
  root.Append(list.Width(20).Height(20).Scrolls());
  list.Append(row.Width(20).Height(60));
  window.Show(root);
  TransformationMatrix up, turned, flat;
  up.Translate3d(0, -20, 0);
  // The turn is about the middle, (10, 30) in the window. The point (1, 30) lies 9 to the left of
  // it; turned back that is 6.364 left and 6.364 down, which gives (3.636, 16.364).
  turned.Rotate3d({0, 0, 1, 0.785398});
  flat.Scale3d(0, 1, 1);

  // The cases run in this order and each change stays for the next ones, so a case cannot be moved
  // or left out alone. The list starts at 40: scrolled by 30, a touch at 45 is at 45 - 40 + 30 =
  // 35 in its row.
  const struct Case {
    const char* what;
    std::function<void()> change;
    double x, y;
    Peer target;
    double own_x, own_y;
  } cases[] = {
      {"as it is", [] {}, 5, 5, &low, 5, 5},
      {"a child outside its parent", [] {}, 25, 25, &child, 25, 5},
      {"moved over another", [&] { high.Matrix(up); }, 5, 15, &high, 5, 15},
      {"behind it", [&] { low.ZIndex(1); }, 5, 15, &low, 5, 15},
      {"not to be touched, but its child",
       [&] {
         low.ZIndex(0);
         window.Call<Slot::kSetPointerEvents>(high.object, PointerEvents::kNone);
       },
       5, 5, &child, 5, 5},
      {"what lies below it", [] {}, 5, 15, &low, 5, 15},
      {"hidden with a visible child",
       [&] {
         // Touches are allowed again, so that being hidden is the one reason why the child is hit.
         window.Call<Slot::kSetPointerEvents>(high.object, PointerEvents::kAuto);
         high.Visible(false);
       },
       5, 5, &child, 5, 5},
      {"flattened", [&] { high.Matrix(flat); }, 5, 25, &root, 5, 25},
      {"turned by 45 degrees", [&] { high.Visible(true).Matrix(turned); }, 1, 30, &high, 3.636,
       16.364},
      {"outside a round corner", [&] { high.Matrix({}).Clip(10); }, 0.5, 20.5, &high, 0.5, 0.5},
      {"scrolled", [&] { list.ScrollTo(30); }, 5, 45, &row, 5, 35},
  };
  for (const Case& test : cases) {
    test.change();
    window.Settle();
    window.touches.clear();
    window.Point(Phase::kDown, test.x, test.y);
    window.Point(Phase::kUp, test.x, test.y);
    ASSERT_EQ(2u, window.touches.size()) << test.what;
    EXPECT_EQ(test.target, window.touches[0].target) << test.what;
    EXPECT_NEAR(test.own_x, window.touches[0].changed[0].x, 0.01) << test.what;
    EXPECT_NEAR(test.own_y, window.touches[0].changed[0].y, 0.01) << test.what;
  }
}

TEST(PointerTest, AnInnerScrollerGoesFirst) {
  ScrollersInEachOther scrollers(100, 250);
  auto& [window, root, outer, inner, tall, below] = scrollers;
  const auto scrolled = [&](Element& element) { return scrollers.Scrolled(element); };
  const auto drag = [&](double way) {
    window.Point(Phase::kDown, 50, 95);
    for (int i = 1; i <= 10; ++i) {
      window.Pass(std::chrono::milliseconds(10));
      window.Point(Phase::kMove, 50, 95 - way * i / 10);
    }
    // The pause takes the speed away, so that no glide adds to the way.
    window.Pass(std::chrono::milliseconds(60));
    window.Point(Phase::kUp, 50, 95 - way);
    window.Settle();
  };
  // This way is too short to be taken for scrolling.
  drag(17);
  EXPECT_EQ(0, scrolled(inner));
  drag(90);
  EXPECT_GT(scrolled(inner), 60);
  EXPECT_LT(scrolled(inner), 150);
  drag(90);
  // Three drags of 90 are more than the 150 that the inner one has, but what is left over does not
  // move the outer one. That takes a new drag.
  drag(90);
  EXPECT_EQ(150, scrolled(inner));
  EXPECT_EQ(0, scrolled(outer));
  drag(90);
  EXPECT_GT(scrolled(outer), 60);
  const float before = scrolled(outer);
  window.Call<Slot::kSetListenerOption>(below.object, true);
  window.touches.clear();
  // The finger now goes down on the element with the option, and nothing scrolls. It gets the
  // whole touch: a start, ten moves and an end.
  drag(90);
  EXPECT_EQ(before, scrolled(outer));
  EXPECT_EQ(12u, window.touches.size());
}

TEST(PointerTest, AListenerMayPreventATouchThatHasBegun) {
  for (const bool scrolls_already : {false, true}) {
    ScrollersInEachOther scrollers(100, 100);
    Window& window = scrollers.window;
    window.Point(Phase::kDown, 50, 95);
    if (scrolls_already) window.Point(Phase::kMove, 50, 70);
    // The option comes after the finger went down. It still holds the outer one back if scrolling
    // has not begun, but does not stop it from having moved.
    window.Call<Slot::kSetListenerOption>(scrollers.tall.object, true);
    window.Point(Phase::kMove, 50, 40);
    EXPECT_EQ(scrolls_already, scrollers.Scrolled(scrollers.outer) > 0);
  }
}

TEST(PointerTest, ContentCaughtPastItsEndComesBack) {
  Window window;
  Element root(window), tall(window);
  root.Width(100).Height(100).Scrolls();
  root.Append(tall.Width(100).Height(300));
  window.Show(root);
  window.Settle();
  const auto scrolled = [&] {
    return window.Call<Slot::kScrollViewGetScrollPosition>(root.content()).scroll_top;
  };
  window.Point(Phase::kDown, 50, 10);
  window.Point(Phase::kMove, 50, 40);
  window.Point(Phase::kMove, 50, 90);
  window.Point(Phase::kUp, 50, 90);
  // A few frames bring the content on its way back, but not home. The new finger holds it there
  // through Settle, and leaving without a move lets it return.
  for (int i = 0; i < 3; ++i) window.Frame();
  window.Point(Phase::kDown, 50, 50);
  window.Settle();
  EXPECT_LT(scrolled(), 0);
  window.Point(Phase::kUp, 50, 50);
  window.Settle();
  EXPECT_EQ(0, scrolled());
}

}  // namespace
}  // namespace host
