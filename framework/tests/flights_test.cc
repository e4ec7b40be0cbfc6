// Shared elements between two pages.
#include <array>
#include <cmath>

#include "framework/tests/host.h"

namespace host {
namespace {

// Checks by single pixels where a shared element is drawn while one page gives way to another.
// Three tests give two pages an element with the same props, red on the first and blue on the
// second, go half-way back by finger or by route slots, and look at the midpoint of both boxes.
// The last test opens a page out of a touched card. Show mounts a page, and only frames run
// afterwards by Frame or Settle bring it to the pixels.
constexpr uint32_t kRed = 0xFFFF0000, kBlue = 0xFF0000FF, kWhite = 0xFFFFFFFF;

// A page with one shared element of this size and place.
class HeroPage {
 public:
  HeroPage(Window& window, HeroProps props, Rect box, uint32_t color)
      : root(window), hero(window, std::move(props)) {
    // The content is not inserted as a child of the hero, so the hero's layout can't take its size
    // from it and both are given the same one.
    hero.content.Color(color).Width(box.width).Height(box.height);
    hero.Width(box.width).Height(box.height);
    constexpr BOKeywordValue kAbsolute{kBOFirstKeywordTag + 2, {}};
    BONodeStyleSetPosition(hero.node, kAbsolute);
    BONodeStyleSetLeft(hero.node, box.x);
    BONodeStyleSetTop(hero.node, box.y);
    root.Append(hero);
  }

  struct Hero : Element {
    Hero(Window& window, HeroProps given)
        : Element(window), content(window), props(std::move(given)) {}
    // Only the content part differs from a plain element. The content is in no list of children,
    // so it has to be mounted here before its object can be passed on; the child given for this
    // part is not used.
    Dart_Handle Make(Part part, Dart_Handle child) override {
      if (part != kContent) return Element::Make(part, child);
      content.Mount();
      return window.Call<Slot::kMountHeroRenderObject>(this, props, nullptr, content.object);
    }
    Element content;
    const HeroProps props;
  };

  Element root;
  Hero hero;
};

// The second one was opened from the first.
struct TwoPages {
  // Both pages copy the same props, so their elements share one tag. The second is page 2, the
  // number the route slots are called with later.
  explicit TwoPages(const HeroProps& props)
      : first(window, props, {10, 20, 40, 40}, kRed),
        second(window, props, {0, 300, 200, 100}, kBlue) {
    window.Show(first.root);
    window.Settle();
    window.Show(second.root, RouteType::kNavigateTo, 2);
    window.Settle();
  }
  // Stands before the pages because members are built in this order and both pages take a
  // reference to it; it is also destroyed last.
  Window window{1, 1, 375, 667};
  HeroPage first, second;
};

TEST(FlightsTest, ASharedElementFollowsTheFingerBack) {
  for (const char* type : {"", "arc"}) {
    SCOPED_TRACE(type);
    const HeroProps props{.transition_on_gesture = true, .tag = "photo", .rect_tween_type = type};
    TwoPages pages(props);
    Window& window = pages.window;
    EXPECT_EQ(kBlue, window.At(100, 350));

    // Back half-way.
    window.Point(ui::PointerPhase::kDown, 5, 600);
    window.Point(ui::PointerPhase::kMove, 20, 600);
    window.Point(ui::PointerPhase::kMove, 5 + 187.5, 600);
    window.Frame();
    // In a straight line, half-way between the two elements is a box of 120 x 70 at (0 + 10) / 2 =
    // 5 and (300 + 20) / 2 = 160. The arc moves it to 20, 96 but keeps the size, so the same
    // offsets serve both: 35 is the middle, 72 just below the box and -3 just above it.
    const int left = *type ? 20 : 5, top = *type ? 96 : 160;
    EXPECT_EQ(kRed, window.At(left + 60, top + 35));  // the one of the page that comes
    EXPECT_NE(kRed, window.At(left + 60, top + 72));
    EXPECT_NE(kRed, window.At(left + 60, top - 3));
    EXPECT_EQ(kWhite, window.At(30, 25));  // missing in its own page

    window.Point(ui::PointerPhase::kMove, 370, 600);
    window.Point(ui::PointerPhase::kUp, 370, 600);
    window.Settle();
    EXPECT_EQ(kRed, window.At(30, 40));
    EXPECT_EQ(kWhite, window.At(100, 350));
  }
}

TEST(FlightsTest, AWorkletLeadsAndRemovedElementsFlyNoLonger) {
  const HeroProps props{
      .transition_on_gesture = true, .tag = "photo", .frame_event_key = "onFrame-1"};
  TwoPages pages(props);
  Window& window = pages.window;
  const auto numbers = [](const NativeRect& box) {
    return std::array{box.left, box.top, box.right, box.bottom};
  };
  // The step to 0.4 makes 0.5 a change on the later calls too, when the route already stands at
  // 0.5.
  const auto half_way = [&] {
    window.Call<Slot::kUpdateRouteAnimation>(2, 0.4);
    window.Call<Slot::kUpdateRouteAnimation>(2, 0.5);
    window.Frame();
  };
  window.Call<Slot::kStartUserGesture>();
  half_way();
  const Window::HeroFrame& asked = window.hero_frames.back();
  // Left, top, right, bottom. The flight back starts at the second page's element and ends at the
  // first one's; current is the mean, such as (200 + 50) / 2 = 125 for the right edge.
  EXPECT_EQ((std::array<double, 4>{0, 300, 200, 400}), numbers(asked.from));
  EXPECT_EQ((std::array<double, 4>{10, 20, 50, 60}), numbers(asked.to));
  EXPECT_EQ((std::array<double, 4>{5, 160, 125, 230}), numbers(asked.current));
  EXPECT_EQ(1, asked.direction);
  EXPECT_EQ(kRed, window.At(60, 200));

  window.hero_answer = [](const NativeRect& box) {
    NativeRect moved = box;
    // Left goes from 5 to 205 while right stays 125, and still the element is expected 200 points
    // further on, at 260 instead of 60.
    moved.left += 200;
    return moved;
  };
  half_way();
  EXPECT_EQ(kRed, window.At(260, 200));
  window.hero_answer = [](const NativeRect& box) {
    NativeRect nowhere = box;
    // For an answer that is no number the element is expected at its computed place again.
    nowhere.left = NAN;
    return nowhere;
  };
  half_way();
  EXPECT_EQ(kRed, window.At(60, 200));

  EXPECT_EQ(kWhite, window.At(30, 25));
  pages.second.root.Remove(pages.second.hero);
  window.Frame();
  EXPECT_NE(kRed, window.At(60, 200));
  EXPECT_EQ(kRed, window.At(30, 25));  // in its page, which lies below the other one
}

TEST(FlightsTest, AChangeIsSeenInFlightAndInThePage) {
  constexpr uint32_t kGreen = 0xFF00FF00, kBlack = 0xFF000000;
  const HeroProps props{.transition_on_gesture = true, .tag = "photo"};
  Window window{1, 1, 375, 667};
  HeroPage first(window, props, {10, 20, 40, 40}, kRed);
  // Enough for the page to keep it beside what changes.
  std::vector<std::unique_ptr<Element>> parts;
  for (int i = 0; i < 40; ++i) {
    parts.push_back(std::make_unique<Element>(window));
    first.hero.content.Append(*parts.back());
  }
  window.Show(first.root);
  window.Settle();

  std::vector<std::unique_ptr<HeroPage>> opened;
  const auto open_and_go_half_way_back = [&] {
    opened.push_back(std::make_unique<HeroPage>(window, props, Rect{0, 300, 200, 100}, kBlue));
    window.Show(opened.back()->root, RouteType::kNavigateTo, 1 + static_cast<int>(opened.size()));
    window.Settle();
    window.Point(ui::PointerPhase::kDown, 5, 600);
    window.Point(ui::PointerPhase::kMove, 20, 600);
    window.Point(ui::PointerPhase::kMove, 5 + 187.5, 600);
    window.Frame();
  };
  const auto go_back = [&] {
    window.Point(ui::PointerPhase::kMove, 370, 600);
    window.Point(ui::PointerPhase::kUp, 370, 600);
    window.Settle();
  };
  open_and_go_half_way_back();
  EXPECT_EQ(kRed, window.At(65, 195));
  go_back();
  EXPECT_EQ(kRed, window.At(30, 40));

  open_and_go_half_way_back();
  // Changes the page's own element while it flies: the flight must show the new colour after one
  // frame, and the page once it has landed.
  first.hero.content.Color(kGreen);
  window.Frame();
  EXPECT_EQ(kGreen, window.At(65, 195));
  go_back();
  EXPECT_EQ(kGreen, window.At(30, 40));

  first.hero.content.Color(kBlack);
  window.Settle();
  EXPECT_EQ(kBlack, window.At(30, 40));
  open_and_go_half_way_back();
  EXPECT_EQ(kBlack, window.At(65, 195));
}

// An element whose content part is an open container around a red card. The card is not inserted
// as a child, so Make mounts it and the element outside needs a size of its own.
struct OpenContainer : Element {
  explicit OpenContainer(Window& window) : Element(window), content(window) {
    content.Color(kRed).Width(100).Height(100);
    Width(100).Height(100);
  }
  Dart_Handle Make(Part part, Dart_Handle child) override {
    if (part != kContent) return Element::Make(part, child);
    content.Mount();
    return window.Call<Slot::kMountOpenContainerRenderObject>(OpenContainerProps(), content.object);
  }
  Element content;
};

TEST(FlightsTest, APageComesOutOfTheCardThatWasTouched) {
  Window window(1, 1, 375, 667);
  Element root(window), second(window);
  Element others[] = {Element(window), Element(window), Element(window)};
  OpenContainer card(window);
  BONodeStyleSetMarginLeft(card.node, 20);
  BONodeStyleSetMarginTop(card.node, 20);
  root.Append(card);
  for (Element* page : {&second, &others[0], &others[1], &others[2]}) {
    page->Color(kBlue).Width(375).Height(667);
  }
  window.Show(root);
  window.Settle();
  const auto tap = [&](double x, double y) {
    window.Point(ui::PointerPhase::kDown, x, y);
    window.Point(ui::PointerPhase::kUp, x, y);
  };
  // The row and column of the page's edge while it is on its way.
  const auto grows_out_of_card = [&] {
    for (int i = 0; i < 8; ++i) window.Frame();
    const auto frame = window.Draw();
    // After 8 frames of 16 ms the page must still be on its way: two opposite corners of the
    // window are background, while (60, 60), inside the card's 20 to 120, is covered. A page that
    // already reaches either corner fails this.
    return frame->At(2, 2) == kWhite && frame->At(370, 660) == kWhite &&
           frame->At(60, 60) != kWhite;
  };
  tap(50, 50);
  window.Show(second, RouteType::kNavigateTo, 2, 8);
  EXPECT_TRUE(grows_out_of_card());
  window.Settle();
  EXPECT_EQ(kBlue, window.At(370, 660));

  // Half-way back it lies between both, and all around it the old page.
  window.Call<Slot::kStartUserGesture>();
  window.Call<Slot::kUpdateRouteAnimation>(2, 0.5);
  window.Frame();
  const auto frame = window.Draw();
  // The mean of the card, 20 to 120 both ways, and the page of 375 x 667 runs from 10 to 247.5
  // across and from 10 to 393.5 down. The points lie 1 to 2 inside or outside these edges.
  const std::pair<int, int> inside[] = {{11, 200}, {246, 200}, {100, 11}, {100, 392}},
                            outside[] = {{8, 200}, {249, 200}, {100, 8}, {100, 395}};
  for (const auto& [x, y] : inside) EXPECT_EQ(kBlue, frame->At(x, y)) << x << " " << y;
  for (const auto& [x, y] : outside) EXPECT_NE(kBlue, frame->At(x, y)) << x << " " << y;
  window.Call<Slot::kStopUserGesture>();
  window.Settle();

  window.Call<Slot::kPopPages>(1, true, 9u);
  EXPECT_TRUE(grows_out_of_card());
  window.Settle();
  EXPECT_EQ(kRed, window.At(60, 60));
  EXPECT_EQ(kWhite, window.At(130, 60));

  const std::pair<const char*, std::function<void()>> kOtherReasons[] = {
      {"a script", [] {}},
      {"a script, long after a touch",
       [&] {
         tap(50, 50);
         window.Pass(std::chrono::minutes(1));
       }},
      {"a touch beside the card", [&] { tap(200, 400); }},
  };
  for (int i = 0; i < 3; ++i) {
    SCOPED_TRACE(kOtherReasons[i].first);
    kOtherReasons[i].second();
    window.Show(others[i], RouteType::kNavigateTo, 3 + i, 10);
    EXPECT_FALSE(grows_out_of_card());
    window.Settle();
    EXPECT_EQ(kBlue, window.At(370, 660));
    window.Call<Slot::kPopPages>(1, false, 11u);
    window.Settle();
    EXPECT_EQ(kRed, window.At(60, 60));
  }
  // The callback ids in the order their routes finished: 0 from the first Show, 8 and 9 for the
  // page out of the card, then 10 and 11 for each of the three other reasons. The half-way gesture
  // adds none.
  EXPECT_EQ((std::vector<uint32_t>{0, 8, 9, 10, 11, 10, 11, 10, 11}), window.routes_done);
}

}  // namespace
}  // namespace host
