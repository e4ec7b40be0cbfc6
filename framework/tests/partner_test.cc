// Scroll views that move together with the container around them.
#include "framework/tests/scroller.h"

namespace host {
namespace {

// Plays one finger: Down, then MoveTo as often as wanted, then Up, with y_ carrying its place from
// call to call. Up also runs the frames that follow, so offsets have settled when it returns.
struct PartnerTest : testing::Test {
  // Rests before it leaves, unless it throws.
  void Drag(double from, double way, bool rests = true) {
    Down(from);
    MoveTo(from + way, rests);
    Up();
  }
  void Down(double y) {
    window.Point(ui::PointerPhase::kDown, 100, y);
    y_ = y;
  }
  // Goes to y, not by y, in ten moves with a frame before each. The start is copied because y_
  // changes inside the loop.
  void MoveTo(double y, bool rests = true) {
    const double from = y_;
    for (int i = 1; i <= 10; ++i) {
      window.Frame();
      y_ = from + (y - from) * i / 10;
      window.Point(ui::PointerPhase::kMove, 100, y_);
    }
    // A pause with the finger still takes its speed away, so that Up starts no glide and the
    // offsets stay where the drag left them.
    if (rests) window.Pass(std::chrono::milliseconds(100));
    window.Frame();
  }
  void Up() {
    window.Point(ui::PointerPhase::kUp, 100, y_);
    int frames = 0;
    while (frames < 500 && window.Frame()) ++frames;  // glides take their time
    EXPECT_LT(frames, 500);
  }
  float Offset(const Held& view) {
    return window.Call<Slot::kScrollViewGetScrollPosition>(view).scroll_top;
  }

  Window window{1, 1, 300, 600};

 private:
  double y_ = 0;
};

// A scroll view in two parts: a header of 100 that scrolls away, and a list that fills the rest.
struct Nested {
  // Neither view has a least drag distance, so the whole way of the finger shows up in the
  // offsets. The list must be mounted first, as the body below is made from its object.
  explicit Nested(Window& window)
      : list(window, {.scroll_y = true,
                      .associative_container = AssociativeContainer::kNestedScrollView,
                      .min_drag_distance = 0}),
        view(window, {.type = ScrollViewType::kNested, .scroll_y = true, .min_drag_distance = 0}) {
    list.AddRows(100);
    list.Mount();
    view.Add(Held(
        window.Call<Slot::kMountNestedScrollHeader>(window.List({view.Row(100, kGreen).object}))));
    view.Add(Held(window.Call<Slot::kMountNestedScrollBody>(0.f, window.List({list.object}))));
    window.Show(view);
    window.Settle();
  }
  Scroller list, view;
};

TEST_F(PartnerTest, AHeaderGoesFirstAndComesBackLast) {
  Nested nested(window);
  const auto offsets = [&] {
    return std::pair(std::lround(Offset(nested.view.view())),
                     std::lround(Offset(nested.list.view())));
  };
  Down(350);
  // Of 150 points upwards the header takes its 100 and the list the other 50. On the way back by
  // 80 the list first returns its 50, then the header gives 30: 100 - 30 = 70.
  MoveTo(200);
  EXPECT_EQ(std::pair(100l, 50l), offsets());
  MoveTo(280);
  EXPECT_EQ(std::pair(70l, 0l), offsets());
  Up();
  EXPECT_EQ(std::pair(70l, 0l), offsets());
  // Each of them has made one movement.
  for (const Scroller* scroller : {&nested.view, &nested.list}) {
    const auto count = [&](char what) {
      return std::ranges::count_if(Scroller::reports, [&](const Scroller::Reported& report) {
        return report.view == scroller && report.what == what;
      });
    };
    EXPECT_EQ(std::pair(1l, 1l), std::pair(count('s'), count('e')));
  }

  // A throw goes on into the other one; the outer one is pulled past the start, and springs back.
  Drag(380, -100, false);
  EXPECT_EQ(100, offsets().first);
  // The header lacked 30, so the drag alone brings the list to 70; more than 100 shows that the
  // glide went on there.
  EXPECT_LT(100, offsets().second);
  window.Call<Slot::kScrollViewSetScrollTop>(nested.list.view(), 0.f);
  window.Settle();
  Down(150);
  // Of 200 points downwards 100 bring the header back, and the rest pulls the outer view past its
  // start.
  MoveTo(350);
  EXPECT_EQ(0, offsets().second);
  EXPECT_GT(-30, offsets().first);
  Up();
  EXPECT_EQ(std::pair(0l, 0l), offsets());

  // At the end only the list gives way, also when it was thrown there.
  window.Call<Slot::kScrollViewSetScrollTop>(nested.view.view(), 100.f);
  // The list ends at 4,600, so ten points of the first drag reach the end and the others pull past
  // it.
  window.Call<Slot::kScrollViewSetScrollTop>(nested.list.view(), 4'590.f);
  window.Settle();
  for (const bool rests : {true, false}) {
    Down(350);
    MoveTo(250, rests);
    EXPECT_EQ(100, offsets().first);
    EXPECT_LT(4'620, offsets().second);
    Up();
    EXPECT_EQ(std::pair(100l, 4'600l), offsets());
  }
}

struct Sheet : Element {
  Sheet(Window& window, DraggableSheetProps props)
      : Element(window),
        list(window, {.scroll_y = true,
                      .associative_container = AssociativeContainer::kDraggableSheet,
                      .min_drag_distance = 0}),
        props(std::move(props)) {
    // The callback in Make captures nothing and writes to this static list, so each new sheet has
    // to empty it first.
    sizes.clear();
    Width(300).Height(600);
    list.AddRows(100);
    BONodeStyleSetHeightPercentage(list.node, 1);
    list.Mount();
    window.Show(*this);
    window.Settle();
  }
  // The sheet is mounted around list.object, and child goes unused; that is why the constructor
  // mounts the list before it shows the sheet.
  Dart_Handle Make(Part part, Dart_Handle child) override {
    if (part != kContent) return Element::Make(part, child);
    return window.Call<Slot::kMountDraggableSheet>(
        this, props,
        [](Peer, double points, double share) {
          sizes.push_back({points, share});
        },
        list.object);
  }
  const Held& sheet() const { return parts_[kContent]; }
  long Height() const { return std::lround(list.layout.height); }

  static inline std::vector<std::pair<double, double>> sizes;  // as told
  Scroller list;
  const DraggableSheetProps props;
};

TEST_F(PartnerTest, AListGoesOnWhereTheSheetEnds) {
  Sheet sheet(window, {.min_child_size = 0.25});
  EXPECT_EQ(300, sheet.Height());
  // The sheet grows by 300 to its full 600, and the list scrolls by the other 100. Downwards the
  // list first gives back 100 of the 150, and the sheet shrinks by 50 to 550.
  Drag(590, -400);
  EXPECT_EQ(600, sheet.Height());
  EXPECT_NEAR(100, Offset(sheet.list.view()), 1e-3);
  Drag(300, 150);
  EXPECT_EQ(550, sheet.Height());
  EXPECT_EQ(0, Offset(sheet.list.view()));
  ASSERT_FALSE(Sheet::sizes.empty());
  for (const auto& [points, share] : Sheet::sizes) EXPECT_NEAR(points, share * 600, 1e-3);
  EXPECT_NEAR(550, Sheet::sizes.back().first, 1e-3);

  // A throw goes on from the sheet into the list.
  Drag(300, -60, false);
  EXPECT_EQ(600, sheet.Height());
  EXPECT_LT(20, Offset(sheet.list.view()));
}

TEST_F(PartnerTest, ASheetSnapsAndObeysScripts) {
  Sheet sheet(window, {.min_child_size = 0.25, .snap = true, .snap_sizes = {0.5f}});
  // The finger leaves the sheet at 400, which is nearer to 300 than to 600, so it snaps back.
  Drag(590, -100);
  EXPECT_EQ(300, sheet.Height());
  const auto scroll_to = [&](SheetScrollOptions options) {
    window.Call<Slot::kScrollDraggableSheetTo>(sheet.sheet(), options);
    window.Settle();
    return sheet.Height();
  };
  EXPECT_EQ(300, scroll_to({.size = 0.5, .pixels = 120}));
  EXPECT_EQ(150, scroll_to({.by_pixels = true, .pixels = 120}));  // its least size
}

// The finger goes on where the content has come to its start.
TEST_F(PartnerTest, APageIsMovedBack) {
  Element first(window);
  first.Color(kRed).Width(300).Height(600);
  window.Show(first);
  window.Settle();
  Scroller list(window, {.scroll_y = true,
                         .associative_container = AssociativeContainer::kPopGesture,
                         .min_drag_distance = 0});
  list.AddRows(100);
  window.Show(list, RouteType::kNavigateTo, 2);
  window.Settle();
  const auto left = [&] { return window.Call<Slot::kGetBoundingClientRect>(list.object).left; };

  Drag(350, -100);
  Down(100);
  // Of 160 points downwards 100 bring the list to its start; the other 60 move the page sideways,
  // although the finger goes down. That is too little to leave the page, so it returns and no
  // gesture is told.
  MoveTo(260);
  EXPECT_EQ(0, Offset(list.view()));
  EXPECT_NEAR(60, left(), 1);
  Up();
  EXPECT_EQ(0, left());
  EXPECT_TRUE(window.gestures.empty());
  Drag(100, 200);
  EXPECT_EQ((std::vector<std::pair<std::string, int32_t>>{{"back", 2}, {"done", 2}}),
            window.gestures);
}

}  // namespace
}  // namespace host
