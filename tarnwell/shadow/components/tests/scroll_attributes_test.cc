/*
 * Checks scroll views, lists, their builders and the swiper from the attribute to the slot call,
 * and when a scroll view counts its rows as mounted. The first test covers both ways into a
 * widget: through a slot when it exists already, and through its props when it is made later. The
 * tests about rows depend on idle time, which passes only when the test asks for it, so they can
 * look at the state before and after. Elements are put below the scroll view of the fixture, which
 * stands for the whole test.
 */
#include "tarnwell/shadow/components/attribute_table.h"
#include "tarnwell/shadow/tests/element_test.h"
#include "tarnwell/widgets/lists.h"
#include "tarnwell/widgets/scroll_view.h"
#include "tarnwell/widgets/swiper.h"

namespace tarnwell {
namespace {

using binding::PlainJSValue;
using Lines = std::vector<std::string>;

// What the widget would send of this attribute as it is now.
template <class W>
void Resend(Widget& widget, std::string_view name) {
  // The cast isn't checked, so the widget must really be of this class; the table below pairs tags
  // with classes for that.
  auto& self = static_cast<W&>(widget);
  for (const auto& attribute : W::kAttributes) {
    // A row without a sender adds no call, which fits the cases that expect none.
    if (attribute.name == name && attribute.send) attribute.send(self, self.props);
  }
}

// Needs an entry for each tag in the cases below, as the result of the search is used without a
// check.
constexpr std::pair<std::string_view, void (*)(Widget&, std::string_view)> kResend[] = {
    {"scrollview", Resend<ScrollView>},
    {"listview", Resend<ListView>},
    {"gridview", Resend<GridView>},
    {"listbuilder", Resend<ListBuilder>},
    {"gridbuilder", Resend<GridBuilder>},
    {"listbuilderitem", Resend<ListBuilderItem>},
    {"gridbuilderitem", Resend<GridBuilderItem>},
    {"stickysection", Resend<StickySection>},
    {"stickyheader", Resend<StickyHeader>},
    {"nestedscrollbody", Resend<NestedScrollBody>},
    {"swiper", Resend<Swiper>}};

class ScrollAttributesTest : public ElementTest {
 protected:
  ScrollAttributesTest() : ElementTest("scrollview", "s") {}
};

// Those that are read when the widget is made have no slot.
TEST_F(ScrollAttributesTest, ReachTheFrameworkBeforeAndAfterTheMount) {
  // The four numbers differ so that their order shows: the slots get the last one first, as 4, 1,
  // 2, 3.
  const PlainJSValue edges = PlainJSValue::Array{1, 2, 3, 4};
  // An empty call means that the attribute has no slot. The two thresholds share one, so setting
  // the lower to 80 also sends 50 for the upper, which nobody has set. Units and words are
  // resolved on the way: "12px" arrives as 12, "none" as 2.
  const struct {
    const char *tag, *attribute;
    PlainJSValue value;
    const char* call;
  } cases[] = {
      {"scrollview", "type", "custom", ""},
      {"scrollview", "scrollX", true, "ScrollViewSetScrollX(e.ScrollView, 1)"},
      {"scrollview", "scrollY", true, "ScrollViewSetScrollY(e.ScrollView, 1)"},
      {"scrollview", "scrollTop", "12px", "ScrollViewSetScrollTop(e.ScrollView, 12)"},
      {"scrollview", "scrollLeft", 7, "ScrollViewSetScrollLeft(e.ScrollView, 7)"},
      {"scrollview", "scrollIntoViewOffset", 5, ""},
      {"scrollview", "cacheExtent", 300, "ScrollViewSetCacheExtent(e.ScrollView, 300)"},
      {"scrollview", "scrollWithAnimation", true,
       "ScrollViewSetScrollWithAnimation(e.ScrollView, 1)"},
      {"scrollview", "lowerThreshold", 80, "ScrollViewSetScrollThreshold(e.ScrollView, 80, 50)"},
      {"scrollview", "upperThreshold", 70, "ScrollViewSetScrollThreshold(e.ScrollView, 50, 70)"},
      {"scrollview", "refresherEnabled", true, "ScrollViewSetRefresherEnabled(e.ScrollView, 1)"},
      {"scrollview", "refresherThreshold", 60, "ScrollViewSetRefresherThreshold(e.ScrollView, 60)"},
      {"scrollview", "refresherBackground", "#f00",
       "ScrollViewSetRefresherBackground(e.ScrollView, #ffff0000)"},
      {"scrollview", "refresherDefaultStyle", "none",
       "ScrollViewSetRefresherDefaultStyle(e.ScrollView, 2)"},
      {"scrollview", "refresherTriggered", true,
       "ScrollViewSetRefresherTriggered(e.ScrollView, 1)"},
      {"scrollview", "pinnedWhenOpenTwoLevel", true,
       "ScrollViewSetPinnedWhenOpenTwoLevel(e.ScrollView, 1)"},
      {"scrollview", "enableScrollWhenTwoLevel", true,
       "ScrollViewSetEnableScrollWhenTwoLevel(e.ScrollView, 1)"},
      {"scrollview", "enableBallisticRefresh", true,
       "ScrollViewSetEnableBallisticRefresh(e.ScrollView, 1)"},
      {"scrollview", "refresherTwoLevelEnabled", true,
       "ScrollViewSetTwoLevelEnabled(e.ScrollView, 1)"},
      {"scrollview", "refresherTwoLevelTriggered", true,
       "ScrollViewSetTwoLevelTriggered(e.ScrollView, 1)"},
      {"scrollview", "refresherTwoLevelThreshold", 200,
       "ScrollViewSetTwoLevelThreshold(e.ScrollView, 200)"},
      {"scrollview", "refresherTwoLevelCloseThreshold", 90,
       "ScrollViewSetTwoLevelCloseThreshold(e.ScrollView, 90)"},
      {"scrollview", "scrollEnabled", false, "ScrollViewSetScrollEnabled(e.ScrollView, 0)"},
      {"scrollview", "bounces", false, "ScrollViewSetBounces(e.ScrollView, 0)"},
      {"scrollview", "showScrollbar", false, "ScrollViewSetShowScrollbar(e.ScrollView, 0)"},
      {"scrollview", "fastDeceleration", true, "ScrollViewSetFastDeceleration(e.ScrollView, 1)"},
      {"scrollview", "reverse", true, "ScrollViewSetReverse(e.ScrollView, 1)"},
      {"scrollview", "disableClip", true, "ScrollViewSetDisableClip(e.ScrollView, 1)"},
      {"scrollview", "minDragDistance", 3, "ScrollViewSetMinDragDistance(e.ScrollView, 3)"},
      {"scrollview", "scrollAnchoring", false, "ScrollViewSetScrollAnchoring(e.ScrollView, 0)"},
      {"scrollview", "padding", edges, "ScrollViewSetPadding(e.ScrollView, [4, 1, 2, 3])"},
      {"scrollview", "associativeContainer", "nested-scroll-view",
       "ScrollViewSetAssociativeContainer(e.ScrollView, 2)"},
      {"scrollview", "paintOrder", "reverse", "ScrollViewSetPaintOrder(e.ScrollView, 1)"},
      {"listview", "padding", edges, "UpdateListViewPadding(e.ListView, [4, 1, 2, 3])"},
      {"gridview", "type", "masonry", "UpdateGridViewType(e.GridView, 1)"},
      {"gridview", "crossAxisCount", 3, "UpdateGridViewCrossAxisCount(e.GridView, 3)"},
      {"gridview", "mainAxisGap", 4, "UpdateGridViewMainAxisSpacing(e.GridView, 4)"},
      {"gridview", "crossAxisGap", 5, "UpdateGridViewCrossAxisSpacing(e.GridView, 5)"},
      {"gridview", "maxCrossAxisExtent", 90, "UpdateGridViewMaxCrossAxisExtent(e.GridView, 90)"},
      {"gridview", "padding", edges, "UpdateGridViewPadding(e.GridView, [4, 1, 2, 3])"},
      {"gridbuilder", "childCount", 9, "UpdateGridBuilderChildCount(e.GridBuilder, 9)"},
      {"gridbuilder", "crossAxisCount", 3, "UpdateGridBuilderCrossAxisCount(e.GridBuilder, 3)"},
      {"gridbuilder", "mainAxisGap", 4, "UpdateGridBuilderMainAxisSpacing(e.GridBuilder, 4)"},
      {"gridbuilder", "crossAxisGap", 5, "UpdateGridBuilderCrossAxisSpacing(e.GridBuilder, 5)"},
      {"gridbuilder", "maxCrossAxisExtent", 90,
       "UpdateGridBuilderMaxCrossAxisExtent(e.GridBuilder, 90)"},
      {"gridbuilder", "padding", edges, "UpdateGridBuilderPadding(e.GridBuilder, [4, 1, 2, 3])"},
      {"listbuilder", "childCount", 9, "UpdateListBuilderChildCount(e.ListBuilder, 9)"},
      {"listbuilder", "childHeight", 44, "UpdateListBuilderChildHeight(e.ListBuilder, 44)"},
      {"listbuilder", "padding", edges, "UpdateListBuilderPadding(e.ListBuilder, [4, 1, 2, 3])"},
      {"listbuilderitem", "index", 8, "UpdateListBuilderItemIndex(e.BuilderItem, 8)"},
      {"gridbuilderitem", "index", 8, "UpdateGridBuilderItemIndex(e.BuilderItem, 8)"},
      {"stickysection", "pushPinnedHeader", false,
       "StickySectionSetPushPinnedHeader(e.StickySection, 0)"},
      {"stickysection", "padding", edges, "StickySectionSetPadding(e.StickySection, [4, 1, 2, 3])"},
      {"stickyheader", "padding", edges, "StickyHeaderSetPadding(e.StickyHeader, [4, 1, 2, 3])"},
      {"stickyheader", "offsetTop", 6, "StickyHeaderSetOffsetTop(e.StickyHeader, 6)"},
      {"nestedscrollbody", "offsetTop", 6, "StickyHeaderSetOffsetTop(e.NestedScrollBody, 6)"},
      {"swiper", "layoutType", 2, "SwiperSetLayoutType(e.Swiper, 2)"},
      {"swiper", "transformerType", 3, "SwiperSetTransformerType(e.Swiper, 3)"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(std::string(test.tag) + "." + test.attribute);
    const Lines expected = *test.call ? Lines{test.call} : Lines();
    // First way: the element is mounted with its defaults, and the attribute is set afterwards.
    // The slot call must come from the setting itself.
    const base::RefPtr<Node> after = Make(test.tag, "e");
    auto& late = static_cast<ShadowNode&>(*after);
    node().AppendChild(late);
    page.Update();
    EXPECT_EQ(expected, page.CallsOf([&] {
      CallOf(late, "setAttribute", {test.attribute, test.value});
    }));
    // Taken away before the second round, since both elements have the same name in the recorded
    // calls.
    node().RemoveChild(late);
    page.Update();

    // Second way: the attribute is set while there is no widget yet. The value has to reach the
    // widget through the props it is made with.
    const base::RefPtr<Node> before = Make(test.tag, "e");
    auto& early = static_cast<ShadowNode&>(*before);
    CallOf(early, "setAttribute", {test.attribute, test.value});
    node().AppendChild(early);
    page.Update();
    EXPECT_EQ(expected, page.CallsOf([&] {
      // Mounting has no slot call to compare, so the widget is made to send the attribute from its
      // own props. If the value was lost on the way, the default would show up here. Widgets are
      // touched on the UI thread.
      page.RunOnUIThread([&] {
        const auto* resend =
            std::ranges::find(kResend, test.tag, [](auto& row) { return row.first; });
        resend->second(*early.widgets().Get(WidgetIdentifier::kConcreteWidget), test.attribute);
      });
    }));
    node().RemoveChild(early);
    page.Update();
  }
}

TEST_F(ScrollAttributesTest, GoInTheOrderInWhichTheyAreRead) {
  const PlainJSValue edges = PlainJSValue::Array{1, 2, 3, 4};
  // The padding is given first and the threshold second, but the slots are called the other way
  // round. The threshold again brings the untouched 50 with it.
  EXPECT_EQ(
      (Lines{"ScrollViewSetScrollThreshold(s.ScrollView, 80, 50)",
             "ScrollViewSetPadding(s.ScrollView, [4, 1, 2, 3])"}),
      page.CallsOf([&] {
        Call("setAttributes", {PlainJSValue::Object{{"padding", edges}, {"lowerThreshold", 80}}});
      }));
}

TEST_F(ScrollAttributesTest, NewRowsAreLaidOutAheadOnceTheyAreMounted) {
  const base::RefPtr<Node> made = Make("scrollview", "list");
  auto& list = static_cast<ShadowNode&>(*made);
  // These are set before the mount, so the widget is made as a list that lays out ahead.
  CallOf(list, "setAttributes",
         {PlainJSValue::Object{
             {"type", "list"}, {"prelayoutEnabled", true}, {"prelayoutThreshold", 10}}});
  node().AppendChild(list);
  page.Update();
  // The rows come after the list itself is mounted, and the update below leaves work for them to
  // idle time.
  for (int i = 0; i < 12; ++i) list.AppendChild(static_cast<ShadowNode&>(*Make("view", "row")));
  page.Update();
  // Idle work may be spread over several rounds, so the calls of three rounds are put together
  // before they are judged.
  Lines calls;
  for (int i = 0; i < 3; ++i) {
    for (const std::string& call : page.CallsInIdleTime()) calls.push_back(call);
  }
  // Laying out ahead happens once for the whole batch of rows, not once per row or round.
  EXPECT_EQ(1, std::ranges::count_if(
                   calls, [](auto& call) { return call.starts_with("ScrollViewPrelayout"); }));
  // It also has to be the last call, after the work for the rows. With it there are more calls
  // than the 12 rows.
  EXPECT_EQ("ScrollViewPrelayout(list.ScrollView, 2000)", calls.back());
  EXPECT_GT(calls.size(), 12u);
}

TEST_F(ScrollAttributesTest, NobodyWaitsForTheRowsOfAListThatHasLeft) {
  const base::RefPtr<Node> made = Make("scrollview", "view");
  auto& view = static_cast<ShadowNode&>(*made);
  CallOf(view, "setAttribute", {"type", "custom"});
  node().AppendChild(view);
  base::RefPtr<Node> list = Make("listview", "list");
  // The test keeps no reference to the row; from here on it lives by its parent.
  static_cast<ShadowNode&>(*list).AppendChild(static_cast<ShadowNode&>(*Make("view", "row")));
  view.AppendChild(static_cast<ShadowNode&>(*list));
  page.Update();
  int runs = 0;
  view.CallConcreteWidget<ScrollView>([&](ScrollView& widget) {
    // The list below still has a row to mount, so the function has to wait instead of running at
    // once.
    widget.RunNowOrOnIdleMountCompleted([&](ScrollView&) { ++runs; });
  });
  // An ordinary update is not enough to bring the rows in, as no idle time has passed.
  page.Update();
  EXPECT_EQ(0, runs);
  // Both the tree and the test let go of the list. The one thing that was waited for is gone, so
  // the function must run, and it does so without any idle time.
  view.RemoveChild(static_cast<ShadowNode&>(*list));
  list = nullptr;
  page.Update();
  EXPECT_EQ(1, runs);
}

TEST_F(ScrollAttributesTest, ListsInRowsAreWaitedForUnlessTheRowLeaves) {
  // Both rounds build the same tree: a custom scroll view, a list view, a row, an inner list and a
  // row in that. In the second round the outer row is removed while the function waits.
  for (const bool leaves : {false, true}) {
    SCOPED_TRACE(leaves);
    const base::RefPtr<Node> made = Make("scrollview", "view");
    auto& view = static_cast<ShadowNode&>(*made);
    CallOf(view, "setAttribute", {"type", "custom"});
    std::vector<base::RefPtr<Node>> nodes;
    // Moves down with each new element, so after the loop it is the innermost row.
    ShadowNode* parent = &view;
    for (const char* tag : {"listview", "view", "scrollview", "view"}) {
      nodes.push_back(Make(tag, tag));
      parent->AppendChild(static_cast<ShadowNode&>(*nodes.back()));
      parent = &static_cast<ShadowNode&>(*nodes.back());
    }
    // Turns the inner scroll view into a list before it is mounted, so that its row is waited for
    // as well.
    CallOf(static_cast<ShadowNode&>(*nodes[2]), "setAttribute", {"type", "list"});
    node().AppendChild(view);
    page.Update();
    int runs = 0;
    // Written at the moment of the call: it tells whether the innermost row was there when the
    // wait ended, which a look afterwards couldn't show.
    bool is_there = false;
    view.CallConcreteWidget<ScrollView>([&](ScrollView& widget) {
      widget.RunNowOrOnIdleMountCompleted([&](ScrollView&) {
        ++runs;
        is_there = parent->widgets().head()->IsMounted();
      });
    });
    page.Update();
    EXPECT_EQ(0, runs);
    if (leaves) {
      // Removing the outer row takes the inner list with it. The vector still holds the nodes, so
      // the function may ask the innermost one.
      static_cast<ShadowNode&>(*nodes[0]).RemoveChild(static_cast<ShadowNode&>(*nodes[1]));
      page.Update();
    }
    // The inner list can start on its row only after the outer row is there, so one round of idle
    // time may not do.
    for (int i = 0; i < 3; ++i) page.CallsInIdleTime();
    // Exactly one run in both rounds: neither forgotten when the row leaves, nor repeated when
    // both lists are done.
    EXPECT_EQ(1, runs);
    // If the row stays, the wait must reach down to the innermost row. If it leaves, the function
    // runs without it.
    EXPECT_EQ(!leaves, is_there);
    node().RemoveChild(view);
  }
}

// Who listens is settled when the widget is made, but for the three events of scrolling itself.
TEST_F(ScrollAttributesTest, LateListenersHearOnlyOfScrolling) {
  // Does nothing when called. The test is about the slot calls that registering makes, not about
  // events.
  struct Function final : binding::ScriptFunction {
    void Call(std::initializer_list<PlainJSValue>, This) const override {}
    std::optional<PlainJSValue> CallForValue(std::initializer_list<PlainJSValue>,
                                             This) const override {
      return std::nullopt;
    }
  };
  const auto calls_of = [&](const char* event) {
    return page.CallsOf([&] {
      // An empty result means that the listener was accepted, so a missing slot call below isn't
      // due to an error.
      EXPECT_EQ("", CallOf(node(), event, {PlainJSValue()}, base::MakeRefCounted<Function>()));
    });
  };
  // These two are accepted too, but the mounted widget isn't told of them.
  EXPECT_EQ(Lines(), calls_of("onScrollToLowerEvent"));
  EXPECT_EQ(Lines(), calls_of("onRefresherStatusChangeEvent"));
  // Compares the number of calls and leaves their text open.
  EXPECT_EQ(1u, calls_of("onScrollEvent").size());
  // Without an argument the method answers with an error text.
  EXPECT_EQ("onScrollEvent requires 1 argument", Call("onScrollEvent", {}));
}

}  // namespace
}  // namespace tarnwell
