// What sticks to the edge of a scroll view, and what lies above what in it.
#include "framework/tests/scroller.h"

namespace host {
namespace {

using Told = std::vector<std::pair<const void*, bool>>;

struct StickyTest : testing::Test {
  int TopOf(const Element* element) {
    return std::lround(window.Call<Slot::kGetBoundingClientRect>(element->object).top);
  }
  void ScrollTo(Scroller& view, float offset) {
    window.Call<Slot::kScrollViewSetScrollTop>(view.view(), offset);
    window.Settle();
  }
  Window window{1, 1, 300, 400};
};

TEST_F(StickyTest, HeadersStayAtTheEdgeAsLongAsTheirSection) {
  Scroller view(window, {.scroll_y = true});
  const Element* first = view.AddSection(true);
  const Element* second = view.AddSection(true);
  view.AddRows(100);
  view.AddSection(true);
  window.Show(view);
  window.Settle();
  // Exact, also for those that nobody has seen.
  EXPECT_EQ(3 * 280 + 5000,
            window.Call<Slot::kScrollViewGetScrollPosition>(view.view()).scroll_height);
  const auto places = [&] { return std::pair(TopOf(first), TopOf(second)); };

  ScrollTo(view, 260);
  EXPECT_EQ(std::pair(-10, 20), places());
  ScrollTo(view, 290);
  EXPECT_EQ(0, TopOf(second));
  // It lies above the rows, for eyes and fingers.
  EXPECT_EQ(kGreen, window.At(10, 20));
  window.Point(ui::PointerPhase::kDown, 10, 20);
  window.Point(ui::PointerPhase::kUp, 10, 20);
  EXPECT_EQ(second, window.touches.back().target);
  ScrollTo(view, 0);
  EXPECT_EQ(std::pair(0, 280), places());
  EXPECT_EQ((Told{{first, true}, {second, true}, {first, false}, {second, false}}), Scroller::told);

  // Without being pushed it waits to be covered by the next one.
  for (const Held& section : view.sections) {
    window.Call<Slot::kStickySectionSetPushPinnedHeader>(section, false);
  }
  ScrollTo(view, 260);
  EXPECT_EQ(std::pair(0, 20), places());
  EXPECT_EQ(kGreen, window.At(10, 10));
  ScrollTo(view, 600);
  EXPECT_LT(TopOf(second), -20);
}

TEST_F(StickyTest, PaddingsAndOffsetsCount) {
  Scroller view(window, {.scroll_y = true, .padding = {.top = 5}});
  const Element* inside = view.AddSection(true, {.left = 7, .top = 20});
  const auto [header, alone] = view.Header(12, {.left = 3, .top = 4, .bottom = 6});
  const Held held(header);
  view.Add(held);
  view.AddRows(100);
  window.Show(view);
  window.Settle();
  EXPECT_EQ(25, TopOf(inside));
  EXPECT_EQ(7, window.Call<Slot::kGetBoundingClientRect>(inside->object).left);
  EXPECT_EQ(5 + 300 + 4, TopOf(alone));
  EXPECT_EQ(3, window.Call<Slot::kGetBoundingClientRect>(alone->object).left);
  // The scroll view is the section of one that has none: it never leaves.
  ScrollTo(view, 3000);
  EXPECT_EQ(12 + 4, TopOf(alone));
  window.Call<Slot::kStickyHeaderSetOffsetTop>(held, 40.f);
  window.Settle();
  EXPECT_EQ(40 + 4, TopOf(alone));
}

TEST_F(StickyTest, TheFirstRowMayLieOnTop) {
  for (const ScrollViewType type : {ScrollViewType::kDefault, ScrollViewType::kList}) {
    SCOPED_TRACE(int(type));
    Scroller view(window, {.type = type, .scroll_y = true, .paint_order = PaintOrder::kFirstOnTop});
    Element& first = view.Row(50, kRed);
    Element& second = view.Row(50, kBlue);
    TransformationMatrix upwards;
    upwards.Translate3d(0, -20, 0);
    second.Matrix(upwards);
    view.Add(first.object);
    view.Add(second.object);
    window.Show(view);
    window.Settle();
    const auto touched = [&] {
      window.Point(ui::PointerPhase::kDown, 10, 40);
      window.Point(ui::PointerPhase::kUp, 10, 40);
      return window.touches.back().target;
    };
    EXPECT_EQ(kRed, window.At(10, 40));
    EXPECT_EQ(&first, touched());
    window.Call<Slot::kScrollViewSetPaintOrder>(view.view(), PaintOrder::kLastOnTop);
    window.Settle();
    EXPECT_EQ(kBlue, window.At(10, 40));
    EXPECT_EQ(&second, touched());
  }
}

// The newest words of a talk lie at the bottom, and older ones above.
TEST_F(StickyTest, TheFirstRowMayLieAtTheFarEnd) {
  for (const ScrollViewType type : {ScrollViewType::kDefault, ScrollViewType::kList}) {
    SCOPED_TRACE(int(type));
    Scroller view(window, {.type = type,
                           .scroll_y = true,
                           .reverse = true,
                           .min_drag_distance = 0,
                           .padding = {.bottom = 10}});
    Element& first = view.Row(50, kRed);
    Element& second = view.Row(30, kGreen);
    std::vector<Dart_Handle> rows{first.object, second.object};
    for (int i = 0; i < 98; ++i) rows.push_back(view.Row(50, kBlue).object);
    for (const Dart_Handle row : rows) view.Add(row);
    window.Show(view);
    window.Settle();
    const auto tops = [&] { return std::pair(TopOf(&first), TopOf(&second)); };
    EXPECT_EQ(std::pair(340, 310), tops());

    // The content follows the finger, and a script counts from the first row.
    window.Point(ui::PointerPhase::kDown, 100, 100);
    window.Point(ui::PointerPhase::kMove, 100, 130);
    window.Frame();
    EXPECT_EQ(std::pair(370, 340), tops());
    EXPECT_EQ(kRed, window.At(10, 375));
    EXPECT_EQ(30, Scroller::reports.back().offset);
    EXPECT_EQ(30, Scroller::reports.back().delta);
    window.Pass(std::chrono::milliseconds(100));
    window.Point(ui::PointerPhase::kUp, 100, 130);
    ScrollTo(view, 60);
    EXPECT_EQ(std::pair(400, 370), tops());
    window.Point(ui::PointerPhase::kDown, 10, 380);
    window.Point(ui::PointerPhase::kUp, 10, 380);
    EXPECT_EQ(&second, window.touches.back().target);
    if (type == ScrollViewType::kList) continue;
    // Rows before those that one reads leave them where they are.
    rows.insert(rows.begin(), view.Row(80, kRed).object);
    window.Call<Slot::kScrollViewUpdateChildren>(view.view(), window.List(rows));
    window.Settle();
    EXPECT_EQ(std::pair(400, 370), tops());
    // A short talk lies at the bottom, too.
    window.Call<Slot::kScrollViewUpdateChildren>(view.view(), window.List({rows[1], rows[2]}));
    window.Settle();
    EXPECT_EQ(std::pair(340, 310), tops());
  }
}

}  // namespace
}  // namespace host
