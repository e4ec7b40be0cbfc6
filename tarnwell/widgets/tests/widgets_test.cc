/*
 * Compares the slot calls and boxes that follow from edits with the expected ones. Most tests
 * start from a page with three laid out siblings, edit it, and read either the lines of CallsOf(),
 * which updates by itself, or RenderTree() after Update() and Layout(). Small widgets made for the
 * tests mount through borrowed slots, so that attributes, lifetimes and lazy mounting show up in
 * the same record. At the end, EditedDocument makes random edits and compares its page with a new
 * one that is built straight from the final document.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "tarnwell/shadow/components/attribute_table.h"
#include "tarnwell/shadow/fragment.h"
#include "tarnwell/shadow/node_factory.h"
#include "tarnwell/widgets/lazy_container.h"
#include "tarnwell/widgets/tests/widget_document.h"
#include "tarnwell/widgets/yoga_node.h"

// What an edit of the document says to the framework.
namespace tarnwell {
namespace {

using testing::ElementsAre;

class WidgetsTest : public testing::Test {
 protected:
  WidgetsTest() {
    page.Build(page.root(), {"view#a", "view#m", "view#z"});
    page.Update();
    page.Layout();
  }

  ShadowNode& Node(const char* id) {
    // The id must be in the document: after the last node the walk has no node left to ask.
    ShadowNode* node = &page.root();
    while (node->id().Utf8() != id) node = TestDocument::NextInOrder(*node);
    return *node;
  }

  WidgetDocument page;
};

TEST_F(WidgetsTest, ANewNodeIsMountedOnceAndThenFollowsItsStyle) {
  EXPECT_THAT(page.CallsOf([&] { page.Add(page.root(), "view#b {width:10px;opacity:.5}"); }),
              ElementsAre("b.YGConnector = MountYGConnector(0, [])",
                          "b.Opacity = MountOpacity(b.YGConnector, 0.5)",
                          "b = MountYogaNode(b.YGConnector, b.Opacity)",
                          "ConnectorAppendChild(P.YGConnector, 0, b)"));
  // An opacity of 1 doesn't take the widget away; the mounted one is updated in place. The new
  // width shows only as a mark for the next layout.
  EXPECT_THAT(page.CallsOf([&] { page.SetStyle(Node("b"), "width:20px;opacity:1;z-index:2"); }),
              ElementsAre("ConnectorZIndexChanged(P.YGConnector, 1)", "UpdateOpacity(b.Opacity, 1)",
                          "MarkRenderObjectNeedsLayout(b)"));
}

TEST_F(WidgetsTest, LateStyleWidgetsAreSplicedIn) {
  page.CallsOf([&] { page.SetStyle(Node("a"), "background-color:#f00"); });
  // Three widgets join a chain that has a DecoratedBox already. From the outside in, it ends as a,
  // Filter, Opacity, DecoratedBox, ClipRRect, YGConnector, and AdoptChild is called just where a
  // widget that was there before gets a new child.
  EXPECT_THAT(page.CallsOf([&] {
    page.SetStyle(Node("a"), "background-color:#f00;opacity:.3;filter:blur(2px);overflow:hidden");
  }),
              ElementsAre("a.ClipRRect = MountClipRRect(0, [0, 0, 0, 0], a.YGConnector)",
                          "SetConnectorClip(a.YGConnector, a.ClipRRect)",
                          "AdoptChild(a.DecoratedBox, a.ClipRRect)",
                          "a.Opacity = MountOpacity(a.DecoratedBox, 0.3)",
                          "a.Filter = MountFilter(0, a.Opacity, 2)", "AdoptChild(a, a.Filter)",
                          "MarkRenderObjectNeedsLayout(a)"));
}

TEST_F(WidgetsTest, TheFrameworkHearsOfTheEndState) {
  // The node x comes and goes before the update and leaves no call. The other two need a connector
  // and a layout node each, which makes four, and two calls put them into the parent. The node y
  // goes in first, because n is inserted in front of it.
  const std::vector<std::string> calls = page.CallsOf([&] {
    ShadowNode& x = page.Add(page.root(), "view#x");
    page.Remove(x);
    ShadowNode& y = page.Add(page.root(), "view#y");
    page.Add(page.root(), "view#n", &y);
  });
  ASSERT_EQ(calls.size(), 6);
  EXPECT_EQ(calls[4], "ConnectorAppendChild(P.YGConnector, 0, y)");
  EXPECT_EQ(calls[5], "ConnectorInsertChild(P.YGConnector, 0, n, y)");
}

TEST_F(WidgetsTest, BoxesAreThoseOfTheLayout) {
  page.SetStyle(Node("a"), "width:100px;height:50px;margin:10px 0 0 20px");
  page.SetStyle(Node("m"), "width:50%;height:40px");
  page.Update();
  page.Layout();
  // The top margin of 10 and the height of 50 put m at 60; half of 400 makes it 200 wide. Its 40
  // put z at 100, which is also the height of the parent, as z has none.
  EXPECT_EQ(page.RenderTree(),
            "0 0 400 800\n"
            " 0 0 400 800\n"
            "  0 0 400 100\n"
            "   20 10 100 50\n"
            "   0 60 200 40\n"
            "   0 100 400 0\n");
}

TEST_F(WidgetsTest, FixedBoxesStandInFrontOfThePageInTheOrderOfTheDocument) {
  page.SetStyle(Node("z"), "height:20px");
  page.Update();
  page.Layout();
  const std::string before = page.RenderTree();

  // The node that is added first belongs to z, the later one to a. As a stands before z in the
  // document, the box at 5 has to come before the one at 7.
  page.Add(Node("z"), "view#late {position:fixed;left:7px;width:1px;height:1px}");
  page.Add(Node("a"), "view#early {position:fixed;left:5px;width:1px;height:1px}");
  page.Update();
  page.Layout();
  // The placeholders have no size.
  EXPECT_EQ(page.RenderTree(),
            "0 0 400 800\n"
            " 0 0 400 800\n"
            "  0 0 400 20\n"
            "   0 0 400 0\n"
            "    0 0 -1 -1\n"
            "   0 0 400 0\n"
            "   0 0 400 20\n"
            "    0 0 -1 -1\n"
            " 5 0 1 1\n"
            " 7 0 1 1\n");

  // Takes the fixed child along: its placeholder goes, and so does its box at the outer level.
  page.Remove(Node("a"));
  page.Update();
  page.Layout();
  EXPECT_EQ(page.RenderTree(),
            "0 0 400 800\n"
            " 0 0 400 800\n"
            "  0 0 400 20\n"
            "   0 0 400 0\n"
            "   0 0 400 20\n"
            "    0 0 -1 -1\n"
            " 7 0 1 1\n");
}

TEST_F(WidgetsTest, LayoutCallbacksHearOfChangedBoxes) {
  // A width that rounding changes counts as changed whenever it is read.
  ShadowNode& rounded = page.Add(page.root(), "view#r {width:10.015625px;height:50px}");
  ShadowNode& plain = page.Add(page.root(), "view#p {width:10px;height:50px}");
  int rounded_calls = 0, plain_calls = 0;
  rounded.geometry().SetOnLayoutCallback([&](Rect) { ++rounded_calls; });
  plain.geometry().SetOnLayoutCallback([&](Rect box) {
    EXPECT_EQ(box.width, 10);
    ++plain_calls;
  });
  page.Add(rounded, "view#x");
  page.Add(plain, "view#y");
  page.Update();
  page.Layout();
  // Only the children change, inside parents that stay 50px high. So plain hears of the first
  // layout alone, and rounded of that one and of these three, which makes four.
  for (const char* height : {"height:1px", "height:2px", "height:3px"}) {
    page.SetStyle(Node("x"), height);
    page.SetStyle(Node("y"), height);
    page.Update();
    page.Layout();
  }
  EXPECT_EQ(rounded_calls, 4);
  EXPECT_EQ(plain_calls, 1);
}

TEST_F(WidgetsTest, AnswersComeAfterTheLayout) {
  std::vector<std::pair<Rect, Rect>> answers;
  ShadowNode& x = page.Add(Node("a"), "view#x {width:10px;height:10px;margin:5px}");
  x.geometry().SetOnLayoutFinished(
      [&](Rect in_window, Rect in_parent) { answers.emplace_back(in_window, in_parent); });
  page.Update();
  EXPECT_TRUE(answers.empty());
  page.Layout();
  // A question is answered once, so the second layout must add nothing.
  page.Layout();
  ASSERT_EQ(answers.size(), 1);
  EXPECT_EQ(answers[0].second, (Rect{5, 5, 10, 10}));
}

TEST_F(WidgetsTest, PseudoNodesComeAndGo) {
  WidgetDocument page(".x::before{content:\"\";width:5px} .y::after{content:\"\";width:6px}");
  ShadowNode& host = page.Build(page.root(), {"view#h.y", " view#c"});
  page.Update();
  page.Layout();
  const auto calls = page.CallsOf([&] { page.SetClass(host, "x y"); });
  // Two calls mount the pseudo node and one inserts it before c. It has no id and keeps its number
  // in the text, so only the start and the end of the line are compared.
  ASSERT_EQ(calls.size(), 3);
  EXPECT_TRUE(calls[2].starts_with("ConnectorInsertChild(h.YGConnector, 0, ") &&
              calls[2].ends_with(", c)"))
      << calls[2];
  const auto removed = page.CallsOf([&] { page.SetClass(host, "y"); });
  ASSERT_EQ(removed.size(), 1);
  EXPECT_TRUE(removed[0].starts_with("ConnectorRemoveChild(h.YGConnector, 0, ")) << removed[0];
  // A child added at the end still has to stand before the ::after node, hence an insertion and
  // not an append.
  const auto appended = page.CallsOf([&] { page.Add(host, "view#n"); });
  EXPECT_TRUE(appended.back().starts_with("ConnectorInsertChild(h.YGConnector, 0, n, "))
      << appended.back();
}

TEST_F(WidgetsTest, WidgetsGoWithTheLastReference) {
  ShadowNode* host = &page.Add(page.root(), "view#h {opacity:.5}");
  page.Add(*host, "view#c");
  page.Update();
  // Static because a local class can't use the function's ordinary variables. They outlive the
  // test, so they are set back below in case it is repeated.
  struct Counts {
    int unmounted = 0, finalized = 0, destroyed = 0;
  } static counts;
  counts = {};
  class Probe final : public WrapperWidget {
   public:
    explicit Probe(WidgetManager& chain) : WrapperWidget(chain, WidgetType::kGestureDetector) {}
    ~Probe() override { ++counts.destroyed; }
    Dart_Handle Mount() override {
      // A borrowed slot: all the probe needs is a real object that can be collected.
      return slots().Call<Slot::kMountOpacity>(FirstChildObject(), 1);
    }
    void WillUnmount() override { ++counts.unmounted; }
    void FinalizeHandle() override { ++counts.finalized; }
  };
  page.CallsOf([&] {
    page.tree().sink().CallWidgets(*host, [](WidgetManager& chain) {
      chain.Ensure<Probe>(WidgetIdentifier::kGestureDetector);
    });
  });
  page.Forget(*host);
  page.Update();
  // The update alone unmounts the probe and finalizes its handle; the destructor has to wait for
  // the garbage collection.
  EXPECT_EQ(counts.unmounted, 1);
  EXPECT_EQ(counts.finalized, 1);
  EXPECT_EQ(counts.destroyed, 0);  // The framework still has it.
  page.CollectGarbage();
  EXPECT_EQ(counts.destroyed, 1);
}

// --- Elements ---

TEST(Elements, UnknownTagsStandInALine) {
  WidgetDocument page("", {.default_block_layout = true});
  const auto add = [&](const char* tag) {
    const auto node = NodeFactory::Create(base::AtomString::FromUtf8("empty"),
                                          base::AtomString::FromUtf8(tag), page.tree());
    auto& element = static_cast<ShadowNode&>(*node);
    page.root().AppendChild(element);
    page.Add(element, "view {display:inline-block;width:10px;height:10px}");
  };
  // The two unknown elements share the first line, at 0 and 10. Each view is a block of the full
  // width with a line of its own, at 10 and 20, which makes the parent 30 high.
  for (const char* tag : {"foo", "foo", "view", "view"}) add(tag);
  page.Update();
  page.Layout();
  EXPECT_EQ(page.RenderTree(),
            "0 0 400 800\n"
            " 0 0 400 800\n"
            "  0 0 400 30\n"
            "   0 0 10 10\n"
            "    0 0 10 10\n"
            "   10 0 10 10\n"
            "    0 0 10 10\n"
            "   0 10 400 10\n"
            "    0 0 10 10\n"
            "   0 20 400 10\n"
            "    0 0 10 10\n");
}

// With two of the sheet's attributes.
class TestSheet final : public WrapperWidget {
 public:
  using Props = DraggableSheetProps;
  static const Attribute<Props> kAttributes[];

  TestSheet(WidgetManager& chain, const Props& props)
      : WrapperWidget(chain, WidgetType::kDraggableSheet), props(props) {}
  std::string Description() const override { return "Sheet"; }
  Dart_Handle Mount() override {
    // One number tells of both attributes: it is min_child_size if expand has arrived, and -1 if
    // not.
    return slots().Call<Slot::kMountOpacity>(FirstChildObject(),
                                             props.expand ? props.min_child_size : -1);
  }
  Props props;
};
// Each row has the name, the reader that fills a field of the props and the sender that passes the
// field on. Both must name the same field.
constexpr Attribute<DraggableSheetProps> TestSheet::kAttributes[] = {
    {"minChildSize", ReadFloat<&DraggableSheetProps::min_child_size>,
     Send<Slot::kUpdateDraggableSheetMinChildSize, &DraggableSheetProps::min_child_size>},
    {"expand", ReadBool<&DraggableSheetProps::expand>,
     Send<Slot::kUpdateDraggableSheetExpand, &DraggableSheetProps::expand>},
};

TEST_F(WidgetsTest, AttributesReachTheWidget) {
  const binding::JSArguments attributes{{"minChildSize", "0.7"}, {"expand", "yes"}};
  const auto sheet =
      base::MakeRefCounted<ElementNode<TestSheet>>(page.tree(), ShadowNodeType::kDraggableSheet);
  sheet->SetId(base::AtomString::FromUtf8("s"));
  // Set before the element is in the page, so the values are part of the mount and need no update
  // calls.
  sheet->SetAttributes(attributes);
  const auto mounted = page.CallsOf([&] { page.root().AppendChild(*sheet); });
  EXPECT_EQ(mounted.front(), "s.Sheet = MountOpacity(null, 0.7)");
  // With the same values once more, the number is sent again and the flag is not.
  EXPECT_THAT(page.CallsOf([&] { sheet->SetAttributes(attributes); }),
              ElementsAre("UpdateDraggableSheetMinChildSize(s.Sheet, 0.7)"));
}

TEST_F(WidgetsTest, WhoIsAsLargeAsItsChildForgetsOneThatLeaves) {
  const auto name = base::AtomString::FromUtf8("snapshot");
  const auto created = NodeFactory::CreateNamed(name, name, page.tree());
  auto& wrapper = static_cast<ShadowNode&>(*created);
  wrapper.SetId(base::AtomString::FromUtf8("s"));
  ShadowNode& child = page.Add(wrapper, "view#c {height:10px}");
  page.root().AppendChild(wrapper);
  page.Update();
  page.Layout();
  page.RunOnUIThread([&] { child.widgets().layout_node()->CalculateLayout(400, 800); });

  const auto marks_wrapper = testing::Contains("MarkRenderObjectNeedsLayout(s)");
  EXPECT_THAT(page.CallsOf([&] { page.SetStyle(child, "height:20px"); }), marks_wrapper);
  // Moves the child out of the wrapper. From here on its height must not mark the wrapper any
  // more.
  page.root().AppendChild(child);
  page.Update();
  page.Layout();
  EXPECT_THAT(page.CallsOf([&] { page.SetStyle(child, "height:30px"); }),
              testing::Not(marks_wrapper));
}

// Its list is the framework's to read.
class TestList final : public LazyMountableContainerWidget {
 public:
  struct Props {};
  static const Attribute<Props> kAttributes[];

  TestList(WidgetManager& chain, const Props& props)
      : LazyMountableContainerWidget(chain, WidgetType::kListView), props(props) {}
  std::string Description() const override { return "List"; }
  Dart_Handle Mount() override {
    return slots().Call<Slot::kMountStickySectionRenderObject>(false, EdgeInsets(),
                                                               LazyChildrenList());
  }
  // The list was handed over at the mount; this call tells the framework to read it again.
  void ForceUpdateLazyMountContainer() override {
    slots().Call<Slot::kListViewRefreshLazyChildren>(object());
  }
  Props props;
};
constexpr Attribute<TestList::Props> TestList::kAttributes[] = {kHiddenAttribute<TestList::Props>};

TEST_F(WidgetsTest, ManyChildrenAreMountedInIdleTime) {
  const auto list =
      base::MakeRefCounted<ElementNode<TestList>>(page.tree(), ShadowNodeType::kListView);
  for (int i = 0; i < 65; ++i) page.Add(*list, "view");
  EXPECT_EQ(page.CallsOf([&] { page.root().AppendChild(*list); }).size(), 3);  // It alone.

  bool is_done = false;
  const auto idle = [&](base::TimePoint deadline) {
    page.recorder().Take();
    bool has_more = false;
    page.RunOnUIThread([&] {
      has_more = list->widgets()
                     .GetAs<TestList>(WidgetIdentifier::kConcreteWidget)
                     ->MountInIdleTime(deadline);
    });
    // There must be more to do exactly as long as the callback for the end hasn't run.
    EXPECT_NE(has_more, is_done);
    // A connector and a layout node for each.
    return page.recorder().Take().size() / 2;
  };
  list->CallConcreteWidget<TestList>(
      [&](TestList& widget) { widget.RunWhenAllAreMounted([&] { is_done = true; }); });
  page.Update();
  // Even without a deadline one turn mounts no more than 30. With 65 children the turns take 30,
  // 1, 30 and 4.
  EXPECT_EQ(idle(base::TimePoint::Max()), 30);
  EXPECT_EQ(idle(base::TimePoint()), 1);  // Too late, but it gets on.
  EXPECT_EQ(idle(base::TimePoint::Max()), 30);
  EXPECT_FALSE(is_done);
  EXPECT_EQ(idle(base::TimePoint::Max()), 4);
  EXPECT_TRUE(is_done);

  // The framework asks for one, and hears of the others by its list.
  page.Add(*list, "view#late", list->first_child());
  // One child has come in front and one has left at the end, so there are 65 still. Index 0 is the
  // new one and is mounted by the request, index 64 is there already, and 65 is past the end and
  // gives null. That is why only two calls are recorded.
  page.Remove(*list->last_child());
  page.Update();
  page.recorder().Take();
  page.RunOnUIThread([&] {
    auto& widget = *list->widgets().GetAs<TestList>(WidgetIdentifier::kConcreteWidget);
    EXPECT_NE(SlotRecorder::NumberOf(widget.MountChildAt(0)), 0);
    EXPECT_NE(SlotRecorder::NumberOf(widget.MountChildAt(64)), 0);
    EXPECT_EQ(SlotRecorder::NumberOf(widget.MountChildAt(65)), 0);
  });
  EXPECT_EQ(page.recorder().Take().size(), 2);
}

// --- The document as its own judge ---

// Random edits with an update now and then, against the same document built from nothing.
class EditedDocument {
 public:
  explicit EditedDocument(unsigned seed) : random_(seed), page_(kCss) {}

  void Edit() {
    // Any node of the document, the root included. The root may get children, but is never
    // removed, moved, replaced or restyled.
    ShadowNode& node = Any();
    switch (Below(8)) {
      case 0:
      case 1:
        page_.Add(node, Description(), Below(2) ? node.first_child() : nullptr);
        return;
      case 2:
        if (&node != &page_.root()) page_.Remove(node);
        return;
      case 3: {
        ShadowNode& parent = Any();
        // Nothing is sorted out here: the new parent may be the node itself or one below it, and
        // the first child may be the node. Move has to cope with all of these.
        if (&node != &page_.root()) page_.Move(node, parent, parent.first_child());
        return;
      }
      case 4: {
        Fragment fragment;
        // From none to three children, so an empty fragment is tried as well.
        for (int i = Below(4); i > 0; --i) fragment.AppendChild(page_.Create(Description()));
        node.InsertFragmentBefore(fragment, node.first_child());
        return;
      }
      case 5:
        if (node.parent() && &node != &page_.root()) {
          node.parent()->ReplaceChild(page_.Create(Description()), node);
        }
        return;
      case 6:
        if (&node != &page_.root()) page_.SetStyle(node, Style());
        return;
      default:
        if (&node != &page_.root()) page_.SetClass(node, Classes());
        return;
    }
  }

  void Update() {
    page_.Update();
    // Half of the updates go without a layout, so changes of several updates can meet in one.
    if (Below(2)) page_.Layout();
  }

  void Check() {
    page_.Update();
    page_.Layout();
    // Layout ends by running tasks, and a second one takes in what these may have changed.
    page_.Layout();
    WidgetDocument fresh(kCss);
    // The copy knows nothing of the edits that led here, so a difference in the trees comes from
    // the way and not from the document.
    fresh.CopyFrom(page_);
    fresh.Update();
    fresh.Layout();
    ASSERT_EQ(page_.RenderTree(), fresh.RenderTree());
    // Covers every call since the last check, those of the edits in between included.
    for (const std::string& call : page_.recorder().Take()) {
      ASSERT_FALSE(call.starts_with("ERROR")) << call;
    }
  }

 private:
  // The names are those that Classes() draws from. The class h does nothing alone, but changes the
  // opacity of each w below it, so setting it on one node restyles others.
  static constexpr const char* kCss =
      ".o{opacity:.5} .f{filter:blur(1px)} .c{overflow:hidden} .b::before{content:\"\";width:3px;"
      "height:2px} .p{position:fixed;top:9px} .n{display:none} .w{width:20px} "
      ".a::after{content:\"\";"
      "height:1px} .h .w{opacity:.2} "
      ".t{transform:translate(50%,3px) scale(2)} .q{transform-origin:calc(10% + 1px) 0} "
      ".r{border-radius:5px 10%;border:2px solid} .g{backdrop-filter:blur(3px)}";

  // From 0 to n - 1; n must not be 0.
  int Below(int n) { return static_cast<int>(random_() % static_cast<unsigned>(n)); }

  ShadowNode& Any() {
    // Collected anew each time, as every edit may change the tree. The root is always in it, so
    // the list is never empty.
    std::vector<ShadowNode*> nodes;
    for (ShadowNode* node = &page_.root(); node; node = TestDocument::NextInOrder(*node)) {
      nodes.push_back(node);
    }
    return *nodes[random_() % nodes.size()];
  }

  std::string Classes() {
    std::string classes;
    for (const char* name : {"o", "f", "c", "b", "p", "n", "w", "a", "h", "t", "q", "r", "g"}) {
      // Each of the 13 names has a chance of one in five, and leaves a space behind it.
      if (Below(5) == 0) classes += std::string(name) + " ";
    }
    return classes;
  }
  std::string Style() {
    return "height:" + std::to_string(Below(30)) + "px;z-index:" + std::to_string(Below(2));
  }
  std::string Description() {
    std::string classes = Classes();
    // Turns the list into a selector: "o f " becomes "o.f.", loses its last dot and gives
    // "view.o.f" with a style after it.
    std::ranges::replace(classes, ' ', '.');
    if (!classes.empty()) classes.pop_back();
    return "view" + (classes.empty() ? "" : "." + classes) + " {" + Style() + "}";
  }

  std::mt19937 random_;
  WidgetDocument page_;
};

TEST(WidgetsJudge, EditsLeadWhereAFreshPageIs) {
  // The seed fixes the edits, and the trace names it on failure. The first seed that fails ends
  // the run.
  for (unsigned seed = 0; seed < 100 && !testing::Test::HasFatalFailure(); ++seed) {
    SCOPED_TRACE(seed);
    EditedDocument document(seed);
    for (int edit = 0; edit < 60; ++edit) {
      document.Edit();
      if (edit % 7 == 6) document.Update();
      // Updates come after every seventh edit and checks after the 20th, 40th and 60th, so a check
      // often finds edits that had no update yet.
      if (edit % 20 != 19) continue;
      ASSERT_NO_FATAL_FAILURE(document.Check());
    }
  }
}

}  // namespace
}  // namespace tarnwell
