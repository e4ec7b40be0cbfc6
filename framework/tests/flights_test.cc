// Shared elements between two pages.
#include "framework/tests/host.h"

namespace host {
namespace {

constexpr uint32_t kRed = 0xFFFF0000, kBlue = 0xFF0000FF, kWhite = 0xFFFFFFFF;

// A page with one shared element of this size and place.
class HeroPage {
 public:
  HeroPage(Window& window, HeroProps props, Rect box, uint32_t color)
      : root(window), hero(window, std::move(props)) {
    hero.content.Color(color).Width(box.width).Height(box.height);
    hero.Width(box.width).Height(box.height);
    constexpr BOKeywordValue kAbsolute{6 + 2, {}};
    BONodeStyleSetPosition(hero.node, kAbsolute);
    BONodeStyleSetLeft(hero.node, box.x);
    BONodeStyleSetTop(hero.node, box.y);
    root.Append(hero);
  }

  struct Hero : Element {
    Hero(Window& window, HeroProps given)
        : Element(window), content(window), props(std::move(given)) {}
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

TEST(FlightsTest, ASharedElementFollowsTheFingerBack) {
  for (const char* type : {"", "arc"}) {
    SCOPED_TRACE(type);
    Window window(1, 1, 375, 667);
    const HeroProps props{.transition_on_gesture = true, .tag = "photo", .rect_tween_type = type};
    HeroPage first(window, props, {10, 20, 40, 40}, kRed);
    HeroPage second(window, props, {0, 300, 200, 100}, kBlue);
    window.Show(first.root);
    window.Settle();
    window.Show(second.root, RouteType::kNavigateTo, 2);
    window.Settle();
    EXPECT_EQ(kBlue, window.At(100, 350));

    // Back half-way.
    window.Point(ui::PointerPhase::kDown, 5, 600);
    window.Point(ui::PointerPhase::kMove, 20, 600);
    window.Point(ui::PointerPhase::kMove, 5 + 187.5, 600);
    window.Frame();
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
  Element root(window), second(window), third(window);
  OpenContainer card(window);
  BONodeStyleSetMarginLeft(card.node, 20);
  BONodeStyleSetMarginTop(card.node, 20);
  root.Append(card);
  for (Element* page : {&second, &third}) page->Color(kBlue).Width(375).Height(667);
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
    return frame->At(2, 2) == kWhite && frame->At(370, 660) == kWhite &&
           frame->At(60, 60) != kWhite;
  };
  tap(50, 50);
  window.Show(second, RouteType::kNavigateTo, 2);
  EXPECT_TRUE(grows_out_of_card());
  window.Settle();
  EXPECT_EQ(kBlue, window.At(370, 660));

  window.Call<Slot::kPopPages>(1, true, 9u);
  EXPECT_TRUE(grows_out_of_card());
  window.Settle();
  EXPECT_EQ(kRed, window.At(60, 60));
  EXPECT_EQ(kWhite, window.At(130, 60));

  tap(200, 400);
  window.Show(third, RouteType::kNavigateTo, 3);
  EXPECT_FALSE(grows_out_of_card());
  window.Settle();
  EXPECT_EQ(kBlue, window.At(370, 660));
}

}  // namespace
}  // namespace host
