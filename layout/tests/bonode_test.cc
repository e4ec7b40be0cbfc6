/*
 * Drives the layout through its exported functions and checks boxes, dirty marks, tree edits,
 * calls to the host and the debugging text. Most tests build a TestTree from a short text, lay it
 * out, change it through setters or edits and look again; its nodes are numbered parents first. A
 * layout between two steps clears the marks, so that a later mark can only stem from the step
 * after it. The callbacks write to globals, which a test has to reset before it counts on them.
 */
#include "layout/bonode.h"

#include <gtest/gtest.h>

#include <cmath>
#include <ctime>

#include "css/values/keywords.h"
#include "layout/tests/tree.h"

namespace bo::layout {
namespace {

const BOKeywordValue kFlex{8, {}};

// --- Results ---

TEST(BONode, EdgesAreThoseOfTheLastLayout) {
  TestTree tree("ml:3 mt:4 pl:10% pr:2 bt:1 w:100 [mt:9 mr:auto h:10, pt:1]");
  tree.layout();
  const NodePtr root = tree.root(), child = tree.nodes()[1];
  EXPECT_EQ(BONodeLayoutGetLeft(root), 3);
  EXPECT_EQ(BONodeLayoutGetMarginLeft(root), 3);
  EXPECT_EQ(BONodeLayoutGetMarginTop(root), 4);
  // 10% of the 400 that the tree offers its root, not of the root's own width of 100.
  EXPECT_EQ(BONodeLayoutGetPaddingLeft(root), 40);
  EXPECT_EQ(BONodeLayoutGetPaddingRight(root), 2);
  EXPECT_EQ(BONodeLayoutGetBorderTop(root), 1);
  EXPECT_EQ(BONodeLayoutGetPaddingTop(root), 0);
  EXPECT_EQ(BONodeLayoutGetMarginTop(child), 9);
  // An automatic margin reads as the length the layout gave it, here 0, since the child fills its
  // parent.
  EXPECT_EQ(BONodeLayoutGetMarginRight(child), 0);
  EXPECT_EQ(BONodeLayoutGetRight(child), 0);
  EXPECT_EQ(BONodeLayoutGetBottom(child), 0);
}

TEST(BONode, RootsWithContainingSize) {
  TestTree tree("w:50% h:10");
  // The containing size comes last here: 50% of 300 is 150. The available 400 doesn't serve as the
  // base.
  BONodeCalculateLayoutWithContainingSize(tree.root(), 400, INFINITY, 1000, 800, 300, 90);
  EXPECT_EQ(BONodeLayoutGetWidth(tree.root()), 150);
  // The dry call takes the containing size before the 1000 x 800, the other way round than the
  // call above: 50% of 200 is 100.
  const BOLayoutSize size =
      BONodeCalculateDryLayoutWithContainingSize(tree.root(), 400, NAN, 200, 90, 1000, 800);
  EXPECT_EQ(size.width, 100);
  EXPECT_EQ(size.height, 10);
}

TEST(BONode, RowsStandInTheirViewAsInAColumn) {
  // Boxes are x, y, width, height in a column 300 wide. With "ratio:2 min-h:40" the content's
  // height of 30 is raised to 40 first, then the ratio makes the width 80, and FlexEnd moves the
  // box to 300 - 80 = 220. The leaf of 400 is cut to 300 before its margins are looked at, so
  // nothing is left to share.
  const struct {
    const char* row;
    TestBox box;
    AlignItems of_view = AlignItems::Stretch;
  } cases[] = {{"h:200", {0, 0, 300, 200}},  // nothing shrinks
               {"h:50%", {0, 0, 300, 45}},
               {"w:50 h:10 ml:auto mr:auto", {125, 0, 50, 10}},
               {"leaf:40x10 ml:auto mr:5", {255, 0, 40, 10}},
               {"leaf:400x10 ml:auto mr:auto", {0, 0, 300, 10}},
               {"d:flex h:40 ml:auto mr:auto [ratio:2]", {110, 0, 80, 40}},
               {"ratio:2", {0, 0, 300, 150}},
               {"w:50% ratio:3 ml:auto", {150, 0, 150, 50}},
               {"h:20 ratio:2 ml:auto mr:auto", {130, 0, 40, 20}},
               {"ratio:2 as:center [w:40 h:30]", {120, 0, 60, 30}},
               {"ratio:2 min-h:40 [w:40 h:30]", {220, 0, 80, 40}, AlignItems::FlexEnd},
               {"w:40 h:10", {130, 0, 40, 10}, AlignItems::Center},
               {"h:10 as:stretch", {0, 0, 300, 10}, AlignItems::Center},
               {"h:10 mt:3 pos:relative l:5 t:10%", {5, 12, 300, 10}},
               {"w:20 h:10 pos:absolute r:0 b:50%", {280, 35, 20, 10}}};
  for (const auto& test : cases) {
    TestTree tree(test.row);
    // The column has no end in height, while the view is 300 x 90 and serves as the base of
    // percentages: t:10% is 9, which with the margin of 3 gives y = 12, and b:50% is 45, which
    // puts the absolute box at 90 - 45 - 10 = 35.
    BONodeCalculateRowLayout(tree.root(), 300, NAN, 1000, 800, 300, 90,
                             {kBOFirstKeywordTag + static_cast<uint32_t>(test.of_view), {}});
    EXPECT_EQ(tree.boxes()[0], test.box) << test.row;
  }
}

// --- Dirty marks ---

int dirty_calls;
void CountDirty(NodePtr) { ++dirty_calls; }

TEST(BONode, ChangesMarkTheWayToTheRootOnce) {
  TestTree tree("[[leaf:20x10], h:5]");
  const NodePtr root = tree.root(), leaf = tree.nodes()[2], other = tree.nodes()[3];
  for (const NodePtr node : tree.nodes()) BONodeSetDirtyCallback(node, CountDirty);
  EXPECT_TRUE(BONodeIsDirty(leaf));
  tree.layout();
  EXPECT_FALSE(BONodeIsDirty(leaf));

  // None of the next four calls changes a value: 0 is the initial margin, and the last two
  // keywords are ignored.
  dirty_calls = 0;
  BONodeStyleSetHeight(other, 5);  // as it was
  BONodeStyleSetMarginLeft(leaf, 0);
  BONodeStyleSetDisplay(leaf, {1, {}});  // "initial" holds no keyword
  BONodeStyleSetDisplay(leaf, {99, {}});
  EXPECT_EQ(dirty_calls, 0);
  // Two changes but three calls: the first marks the leaf, its parent and the root, and the second
  // finds them marked.
  BONodeStyleSetWidthNone(leaf);
  BONodeStyleSetWidthAuto(leaf);
  EXPECT_EQ(dirty_calls, 3);
  EXPECT_FALSE(BONodeIsDirty(other));
  tree.layout();
  BONodeStyleSetWidth(leaf, NAN);
  tree.layout();
  BONodeStyleSetWidth(leaf, NAN);  // equals nothing, not even itself
  EXPECT_TRUE(BONodeIsDirty(root));

  tree.layout();
  dirty_calls = 0;
  // Marks downwards only: the inner node and its leaf make two calls, and the root stays clean.
  BONodeMarkDirtyAndPropagateToDescendants(tree.nodes()[1]);
  EXPECT_EQ(dirty_calls, 2);
  EXPECT_FALSE(BONodeIsDirty(root));
}

TEST(BONode, DryLayoutsSeeEveryChangeAndLeaveTheMarks) {
  TestTree tree("[text:1x20x10]");
  const NodePtr root = tree.root(), text = tree.nodes()[1];
  EXPECT_EQ(BONodeCalculateDryLayout(root, 400, NAN, 1000, 800).height, 10);
  HostOf(text).height = 30;
  // The text is dirty already, as no real layout has run yet. The mark must still do away with
  // whatever the first dry layout kept, or the second would answer 10 again.
  BONodeMarkDirty(text);
  EXPECT_EQ(BONodeCalculateDryLayout(root, 400, NAN, 1000, 800).height, 30);
  EXPECT_TRUE(BONodeIsDirty(root));

  // A marked subtree under a clean parent hides nothing from the root.
  tree.layout();
  BONodeMarkDirtyAndPropagateToDescendants(text);
  HostOf(text).height = 50;
  // The text is marked while the nodes above it are clean. A walk that stopped at the first marked
  // node would never reach the root, which could then answer with the old 30.
  BONodeMarkDirty(text);
  EXPECT_EQ(BONodeCalculateDryLayout(root, 400, NAN, 1000, 800).height, 50);
}

// --- Tree edits ---

TEST(BONode, ChildrenHaveOneParent) {
  TestTree tree("[[h:1, h:2, h:3, h:4], []]");
  const NodePtr list = tree.nodes()[1], other = tree.nodes()[6];
  const NodePtr a = tree.nodes()[2], b = tree.nodes()[3], c = tree.nodes()[4], d = tree.nodes()[5];
  const auto children = [](NodePtr parent) {
    std::vector<NodePtr> all;
    for (size_t i = 0; i < BONodeGetChildCount(parent); ++i)
      all.push_back(BONodeGetChild(parent, i));
    return all;
  };
  using Nodes = std::vector<NodePtr>;
  tree.layout();
  BONodeInsertBefore(list, b, b);
  EXPECT_FALSE(BONodeIsDirty(list));
  // The index counts the children as they stand before the move, a included: 2 means c, so a lands
  // before c. Counted after taking a out, it would give b, c, a, d.
  BONodeInsertChild(list, a, 2);  // between b and c
  EXPECT_EQ(children(list), (Nodes{b, a, c, d}));
  BONodeInsertBefore(list, d, b);
  EXPECT_EQ(children(list), (Nodes{d, b, a, c}));
  BONodeAppendChild(list, d);
  EXPECT_EQ(children(list), (Nodes{b, a, c, d}));

  tree.layout();
  // An insertion that can't be done must leave the node where it was, not take it out of its old
  // parent first.
  BONodeInsertBefore(other, a, c);  // c isn't in there
  EXPECT_EQ(BONodeGetParent(a), list);
  BONodeAppendChild(other, a);
  EXPECT_TRUE(BONodeIsDirty(list));
  EXPECT_EQ(children(list), (Nodes{b, c, d}));
  EXPECT_EQ(BONodeGetParent(a), other);

  tree.layout();
  BONodeRemoveChild(a, b);  // a has no children
  EXPECT_FALSE(BONodeIsDirty(a));
  // With children in the list, even a removal that finds nothing marks it, unlike the childless
  // node above.
  BONodeRemoveChild(list, a);  // not its child
  EXPECT_TRUE(BONodeIsDirty(list));
  BONodeRemoveAllChildren(list);
  EXPECT_EQ(BONodeGetChildCount(list), 0u);
}

// Ten times as many take about ten times as long, also when somebody looks at the rest meanwhile.
TEST(BONode, ChildrenLeaveAListOneByOneInNoTime) {
  // Takes the rows out from the front, the worst order for an array that closes the gap each time.
  // Only the removals and the looks between them are timed, and `count` must be at least 10 for
  // the division below.
  const auto time_of = [](size_t count) {
    const NodePtr list = BONodeNew();
    std::vector<NodePtr> rows(count);
    for (NodePtr& row : rows) BONodeAppendChild(list, row = BONodeNew());
    const std::clock_t start = std::clock();
    for (size_t i = 0; i < count; ++i) {
      if (i % (count / 10) == 0) {
        EXPECT_EQ(BONodeGetChild(list, 0), rows[i]);
      }
      BONodeRemoveChild(list, rows[i]);
    }
    const std::clock_t time = std::clock() - start;
    for (const NodePtr row : rows) BONodeFree(row);
    BONodeFree(list);
    return time;
  };
  std::clock_t few = 0;
  // Ten runs of 5,000 remove as many rows as one of 50,000, so linear work gives about equal
  // times. Quadratic work would make the large run ten times as long; the factor 5 lies between.
  for (int i = 0; i < 10; ++i) few += time_of(5'000);
  EXPECT_LT(time_of(50'000), 5 * few);
}

TEST(BONode, NodesOutliveTheirParent) {
  const NodePtr parent = BONodeNew(), child = BONodeNew(), grandchild = BONodeNew();
  BONodeAppendChild(parent, child);
  BONodeAppendChild(child, grandchild);
  BONodeCalculateLayout(parent, 100, NAN, 100, 100);
  BONodeFree(parent);
  // The child is a root now. Marks that walk upwards from it must not reach the freed parent.
  BONodeStyleSetWidth(child, 50);
  BONodeMarkDirty(child);
  BONodeCalculateLayout(child, 100, NAN, 100, 100);
  EXPECT_EQ(BONodeLayoutGetWidth(child), 50);
  // A freed node leaves its parent's list by itself and marks the parent, which the layout above
  // had cleaned.
  BONodeFree(grandchild);
  EXPECT_EQ(BONodeGetChildCount(child), 0u);
  EXPECT_TRUE(BONodeIsDirty(child));
  BONodeFree(child);
}

std::vector<int32_t> freed_handles;

TEST(BONode, GivesBackEveryCalcHandleOnce) {
  const NodePtr node = BONodeNew();
  freed_handles.clear();
  BONodeSetFreeCalcHandle(node, [](int32_t handle) { freed_handles.push_back(handle); });
  using Handles = std::vector<int32_t>;
  BONodeStyleSetWidthCalcHandle(node, 1);
  BONodeStyleSetHeightCalcHandle(node, 2);
  BONodeStyleSetLeftCalcHandle(node, 3);
  // The length equals the old one, yet each set hands over a reference of its own, so one of the
  // two has to be given back at once.
  BONodeStyleSetWidthCalcHandle(node, 1);  // a second reference to the same handle
  EXPECT_EQ(freed_handles, (Handles{1}));
  BONodeStyleSetWidthCalcHandle(node, 4);
  BONodeStyleSetHeight(node, 10);
  EXPECT_EQ(freed_handles, (Handles{1, 1, 2}));
  // Returns what the style still holds: 3 from `left` and 4 from the width.
  BONodeFree(node);
  EXPECT_EQ(freed_handles, (Handles{1, 1, 2, 3, 4}));
}

// Each EXPECT_DEATH runs its statement in a process of its own, so the tree here stays as it was
// from one check to the next.
TEST(BONodeDeathTest, StopsWhereACallerCannotGoOn) {
  TestTree tree("[h:1]");
  const NodePtr root = tree.root(), child = tree.nodes()[1];
  const NodePtr lonely = BONodeNew();
  EXPECT_DEATH(BONodeGetChild(root, 1), "NodeGetChild. Child is not found");
  EXPECT_DEATH(BONodeGetParent(root), "NodeGetParent. Parent is not found");
  EXPECT_DEATH(BONodeGetExternalHost(lonely), "external host is empty");
  EXPECT_DEATH(BONodeInsertChild(root, lonely, 2), "above the child count");
  EXPECT_DEATH(BONodeAppendChild(child, root), "into itself");
  BONodeSetMeasureFunc(child,
                       [](NodePtr node, float, MeasureMode, float, MeasureMode, float, float, float,
                          float) -> BOLayoutSize {
                         BONodeFree(node);
                         return {};
                       });
  EXPECT_DEATH(tree.layout(), "changed while it is being laid out");
  BONodeFree(lonely);
}

// --- Measured nodes ---

struct MeasureCall {
  float width, height, min_width, min_height, max_width, max_height;
  MeasureMode width_mode, height_mode;
};
std::vector<MeasureCall> measure_calls;
BOLayoutSize measure_answer;

BOLayoutSize NoteMeasureCall(NodePtr, float width, MeasureMode width_mode, float height,
                             MeasureMode height_mode, float min_width, float min_height,
                             float max_width, float max_height) {
  measure_calls.push_back(
      {width, height, min_width, min_height, max_width, max_height, width_mode, height_mode});
  return measure_answer;
}

TEST(BONode, AsksTheHostInWholeNumbers) {
  TestTree tree("d:flex w:200.4 ai:flex-start [min-w:10.5 pl:5]");
  const NodePtr leaf = tree.nodes()[1];
  BONodeSetMeasureFunc(leaf, NoteMeasureCall);
  measure_calls.clear();
  // The answer is the same for each call, and its width is no number on purpose.
  measure_answer = {NAN, 3};
  tree.layout();
  ASSERT_EQ(measure_calls.size(), 2u);  // for its base size, then in place
  const MeasureCall free = measure_calls[0], placed = measure_calls[1];
  EXPECT_EQ(free.width, INFINITY);
  EXPECT_EQ(free.width_mode, MeasureMode::AtMost);
  EXPECT_EQ(free.min_width, 11);
  EXPECT_EQ(free.max_width, INFINITY);
  // The minimum of 10.5 reaches the host as 11, but the box keeps the fraction: 10.5 and the
  // padding of 5 make the 15.5 below.
  EXPECT_EQ(placed.width, 11);
  EXPECT_EQ(placed.width_mode, MeasureMode::Exactly);
  EXPECT_EQ(placed.height, INFINITY);
  EXPECT_EQ(placed.height_mode, MeasureMode::AtMost);
  EXPECT_EQ(BONodeLayoutGetWidth(leaf), 15.5f);  // NaN counts as 0, which is below the minimum
  EXPECT_EQ(BONodeLayoutGetHeight(leaf), 3);
}

TEST(BONode, AnswersWithoutTheHostWhatItKnows) {
  // In the first tree the leaf is stretched to a height of 50 and its ratio makes the width 100;
  // in the second both lengths are specified. Only the text has a height that the host alone
  // knows.
  struct {
    const char* tree;
    int calls;
  } const cases[] = {
      {"d:flex h:50 [leaf:1x1 ratio:2]", 0},
      {"d:flex [leaf:1x1 w:20 h:10 base:8]", 0},
      {"[text:5x20x10]", 1},
  };
  for (const auto& one : cases) {
    TestTree tree(one.tree);
    tree.layout();
    EXPECT_EQ(tree.measure_calls(), one.calls) << one.tree;
  }
}

// Shrink-to-fit boxes ask their content several times, and so does the content its own.
TEST(BONode, NestingDoesNotMultiplyTheWork) {
  std::string tree = "leaf:5x5";
  // Asking twice at each level would make 2^40 calls for the innermost leaf. The limit of 1000
  // leaves about 24 for each of the 41 leaves.
  for (int level = 0; level < 40; ++level)
    tree = (level % 2 ? "d:flex fd:column ai:center pl:1% [leaf:5x5, "
                      : "d:flex ai:flex-start [leaf:5x5, ") +
           tree + "]";
  TestTree nest(tree);
  nest.layout();
  EXPECT_LE(nest.measure_calls(), 1000);

  // Here every level has a percentage of a width that isn't known yet, which no cache can help.
  tree = "leaf:5x5";
  for (int level = 0; level < 60; ++level)
    tree = "d:flex ai:baseline pl:1% pr:2% [" + tree +
           (level % 2 ? ", d:inline-block [leaf:3x3]]" : "]");
  TestTree hard(tree);
  hard.layout();
  EXPECT_LE(hard.measure_calls(), 100'000);
}

// --- Hostile input ---

TEST(BONode, NoNumberBreaksALayout) {
  // Besides what isn't finite, these are the ends of the float range: twice 3e38 overflows, and so
  // does dividing an ordinary length by 1e-45.
  const float strange[] = {NAN,   INFINITY, -INFINITY, 3.4028235e38f, -3.4028235e38f,
                           3e38f, 1e-45f,   -1};
  for (const float number : strange) {
    TestTree tree("d:flex w:100 [leaf:20x10 base:5, h:10, d:flex fw:wrap [w:10 h:10]]");
    tree.available_width = number;
    for (const NodePtr node : tree.nodes()) {
      BONodeStyleSetFlexGrow(node, number);
      BONodeStyleSetFlexShrink(node, number);
      BONodeStyleSetAspectRatio(node, number);
      BONodeStyleSetMarginLeft(node, number);
      BONodeStyleSetPaddingTop(node, number);
      BONodeStyleSetMaxWidth(node, number);
      BONodeStyleSetHeightPercentage(node, number);
      BONodeStyleSetTop(node, number);
    }
    tree.layout();
    for (const TestBox& box : tree.boxes())
      for (const float length : box) EXPECT_TRUE(std::isfinite(length)) << number;
  }
}

TEST(BONode, TreesMayBeDeeperThanTheStack) {
  struct {
    const char* name;
    BOKeywordValue even, odd;  // display
  } const cases[] = {{"blocks", {7, {}}, {7, {}}},
                     {"flex boxes", kFlex, kFlex},
                     {"blocks and flex boxes", {7, {}}, kFlex},
                     {"hidden", {6, {}}, {6, {}}},
                     {"inline boxes", {9, {}}, {9, {}}}};
  for (const auto& one : cases) {
    SCOPED_TRACE(one.name);
    std::vector<NodePtr> nodes;
    // A function that calls itself once per level would need 10 MB of stack at only 100 bytes a
    // call. The mixed case also covers the change from one kind of layout to the other at each
    // step.
    for (int level = 0; level < 100'000; ++level) {
      nodes.push_back(BONodeNew());
      BONodeStyleSetDisplay(nodes.back(), level % 2 ? one.odd : one.even);
      if (level > 0) BONodeAppendChild(nodes[level - 1], nodes[level]);
    }
    BONodeStyleSetHeight(nodes[10], 7);
    BONodeCalculateLayout(nodes[0], 100, NAN, 100, 100);
    BONodeMarkDirtyAndPropagateToDescendants(nodes[0]);
    BONodeCalculateDryLayout(nodes[0], 50, NAN, 100, 100);
    // Each level is indented by one more space, so the text grows with the square of the depth:
    // half a million spaces for these last 1,000 levels, but five billion from the root.
    BOFreeString(BONodeToString(nodes[99'000], true, true, true));
    // Freeing a node spares its children, so each one is freed here, from the root down.
    for (const NodePtr node : nodes) BONodeFree(node);
  }
}

// --- Debugging text ---

TEST(BONode, DescribesItself) {
  const auto text_of = [](NodePtr node, bool recursive, bool layout, bool style) {
    char* const text = BONodeToString(node, recursive, layout, style);
    std::string result = text;
    BOFreeString(text);
    // Cuts the address out of each tag, from "#0x" up to the next space, as it differs from run to
    // run.
    for (size_t start; (start = result.find("#0x")) != result.npos;)
      result.erase(start, result.find(' ', start) - start);
    return result;
  };
  TestTree tree("w:5 ml:10% [leaf:2.5x3 d:flex ratio:1.5, pl:calc(7%)]");
  EXPECT_EQ(text_of(tree.nodes()[2], false, false, false), "<Block layout=\"\"/>\n");
  tree.layout();
  // Only groups that the node has changed are printed, but those in full: the root sets just a
  // left margin and shows all four. The height is 5 / 1.5, from the width and the ratio of the
  // leaf, and the margin is 10% of 400.
  EXPECT_EQ(text_of(tree.root(), true, true, true),
            "<Block layout=\"left: 40, top: 0, width: 5, height: 3.3333333\", "
            "style=\"SizeStyle { width: Points(5.0), height: Auto }"
            "MarginStyle { margin_left: Percent(0.1), margin_right: Points(0.0), "
            "margin_top: Points(0.0), margin_bottom: Points(0.0) }\">\n"
            " <MeasurableFlex layout=\"left: 0, top: 0, width: 5, height: 3.3333333\", "
            "style=\"BoxStyle { display: Flex, box_sizing: ContentBox }"
            "OtherStyle { direction: LTR, writing_mode: HorizontalTb, overflow_x: Visible, "
            "overflow_y: Visible, text_align: Start, aspect_ratio: Some(1.5) }\"/>\n"
            " <Block layout=\"left: 0, top: 3.3333333, width: 5, height: 0\", "
            "style=\"PaddingStyle { padding_left: Custom(7), padding_right: Undefined, "
            "padding_top: Undefined, padding_bottom: Undefined }\"/>\n\n");
}

}  // namespace
}  // namespace bo::layout
