// Whatever happened to a tree before, its boxes are those of a new tree with the same styles, also
// when that one is laid out without any cache.

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <unordered_map>

#include "layout/compute.h"
#include "layout/tests/tree.h"

namespace bo::layout {
namespace {

// A failed ASSERT leaves only this helper, not the caller, so the test loop has to ask
// HasFatalFailure() itself. The sizes are compared first because the loops index both lists alike.
void ExpectSame(const std::vector<TestBox>& boxes, const std::vector<TestBox>& expected,
                const char* judge, const std::string& notation) {
  ASSERT_EQ(boxes.size(), expected.size());
  for (size_t i = 0; i < boxes.size(); ++i)
    for (size_t j = 0; j < 4; ++j)
      ASSERT_NEAR(boxes[i][j], expected[i][j], 0.01f)
          << "box " << i << " differs from " << judge << " of " << notation << "\n  expected "
          << Describe(expected) << "\n  found    " << Describe(boxes);
}

// Packs margin left, margin top, padding left and border top into the four slots of a TestBox,
// only so that ExpectSame can compare them. In a failure text these numbers are edges, not a
// position and size.
std::vector<TestBox> EdgesOf(const std::vector<NodePtr>& nodes) {
  std::vector<TestBox> edges;
  for (const NodePtr node : nodes) {
    edges.push_back({BONodeLayoutGetMarginLeft(node), BONodeLayoutGetMarginTop(node),
                     BONodeLayoutGetPaddingLeft(node), BONodeLayoutGetBorderTop(node)});
  }
  return edges;
}

// A random tree that gets random edits and is compared after them with trees built from scratch.
// Everything random comes from one generator, so a seed repeats the whole run. Adding a draw
// anywhere changes what all later draws give.
class EditedTree {
 public:
  explicit EditedTree(unsigned seed) : random_(seed), tree_(random_notation(4)) {}

  // Makes one random change. Numbers 0 to 5 pick the special cases and 6 to 11 all restyle a node,
  // so about half of the edits are style words. Some edits change nothing, such as a move that
  // isn't allowed.
  void edit() {
    const NodePtr node = any_node();
    switch (below(12)) {
      case 0:
        return move(node);
      case 1:
        return BONodeMarkDirtyAndPropagateToDescendants(node);
      case 2:
        tree_.available_width = static_cast<float>(100 + 50 * below(10));
        return;
      case 3:
        tree_.viewport_width = static_cast<float>(500 + 100 * below(5));
        return;
      case 4:
        // The size is dropped. What counts is that a dry run between two real layouts, with a
        // width from 0 to 400, must not show in the boxes that check() compares.
        BONodeCalculateDryLayout(below(2) ? node : tree_.root(), static_cast<float>(50 * below(9)),
                                 NAN, 1000, 800);
        return;
      case 5:
        // Only text nodes have words. Their number lives in the TestHost, where the engine can't
        // see it change, so the node is marked dirty by hand.
        if (HostOf(node).words == 0) return;
        tree_.style(node, "text:" + std::to_string(1 + below(12)) + "x20x10");
        return BONodeMarkDirty(node);
      default:
        // With some styles the host isn't asked, so a frame keeps to those that it starts with.
        if (!is_frame(node)) tree_.style(node, random_word());
    }
  }

  // Lays out the edited tree, then builds two more from its notation: one laid out the usual way,
  // one without caches. The notation must be taken after the edits, and the two widths are copied
  // because they are members that the edits set without writing them into the notation.
  void check() {
    tree_.layout();
    const std::string notation = tree_.notation();
    TestTree fresh(notation), uncached(notation);
    fresh.available_width = tree_.available_width;
    fresh.viewport_width = tree_.viewport_width;
    fresh.layout();
    // Must ask for the same as TestTree::layout(): the viewport height of 800 stands there too,
    // and the absent height matches its NAN.
    Pass pass({tree_.viewport_width, 800});
    pass.use_caches = false;
    const Size available{tree_.available_width, kAbsent};
    uncached.root()->layout(pass, available, available, /*dry=*/false);

    read_new_boxes();
    std::vector<TestBox> read;
    // A node that read_new_boxes() has never reached gets an all-zero box here, which shows up as
    // a difference unless its real box is zero too.
    for (const NodePtr node : in_document_order()) read.push_back(read_[node]);
    ExpectSame(read, tree_.boxes(), "all boxes read again", notation);
    ExpectSame(tree_.boxes(), fresh.boxes(), "a new tree", notation);
    ExpectSame(tree_.boxes(), uncached.boxes(), "a layout without caches", notation);
    ExpectSame(EdgesOf(in_document_order()), EdgesOf(fresh.nodes()), "the edges in a new tree",
               notation);
  }

 private:
  // As a host does that looks only where it has to.
  void read_new_boxes() {
    // Reads the box of each node it reaches but goes below a node only if that one reports a new
    // layout. Below the others the boxes in read_ stay from earlier checks, so a change that isn't
    // reported up to the root makes check() fail.
    std::vector<NodePtr> open{tree_.root()};
    while (!open.empty()) {
      const NodePtr node = open.back();
      open.pop_back();
      read_[node] = {BONodeLayoutGetLeft(node), BONodeLayoutGetTop(node),
                     BONodeLayoutGetWidth(node), BONodeLayoutGetHeight(node)};
      if (BONodeTakeNewLayout(node))
        open.insert(open.end(), node->children().begin(), node->children().end());
    }
  }

  // After a move the order of nodes() is no longer that of the tree, so this walks the children.
  // They are pushed last to first, so that the first is popped next: "[a [b], c]" gives root, a,
  // b, c. A fresh tree has had no moves, so its nodes() match this order.
  std::vector<NodePtr> in_document_order() const {
    std::vector<NodePtr> nodes, open{tree_.root()};
    while (!open.empty()) {
      const NodePtr node = open.back();
      open.pop_back();
      nodes.push_back(node);
      open.insert(open.end(), node->children().rbegin(), node->children().rend());
    }
    return nodes;
  }

  int below(int n) { return static_cast<int>(random_() % static_cast<unsigned>(n)); }
  NodePtr any_node() { return tree_.nodes()[random_() % tree_.nodes().size()]; }

  // Relies on leaves never getting children: move() puts nothing below a measured node and takes
  // nothing out of a frame.
  static bool is_frame(NodePtr node) {
    return BONodeHasMeasureFunc(node) && BONodeGetChildCount(node) > 0;
  }

  std::string random_word() {
    static constexpr const char* kLengths[] = {
        "w",  "h",  "min-w", "min-h", "max-w", "max-h", "l",  "r",  "t",  "b",  "ml",   "mr",
        "mt", "mb", "pl",    "pr",    "pt",    "pb",    "bl", "br", "bt", "bb", "basis"};
    static constexpr const char* kOthers[] = {
        "d:block",        "d:flex",          "d:flex",
        "d:inline",       "d:inline-block",  "d:inline-flex",
        "d:flow-root",    "d:grid",          "d:none",
        "pos:static",     "pos:relative",    "pos:absolute",
        "pos:fixed",      "pos:sticky",      "bs:content-box",
        "bs:padding-box", "bs:border-box",   "wm:horizontal-tb",
        "wm:vertical-lr", "wm:vertical-rl",  "ta:center",
        "ta:right",       "fd:row",          "fd:column",
        "fd:column",      "fd:row-reverse",  "fd:column-reverse",
        "fw:no-wrap",     "fw:wrap",         "fw:wrap-reverse",
        "jc:center",      "jc:space-around", "jc:flex-end",
        "ac:center",      "ac:stretch",      "ac:space-between",
        "ai:stretch",     "ai:center",       "ai:flex-start",
        "ai:baseline",    "as:auto",         "as:stretch",
        "as:flex-end",    "as:baseline",     "grow:1",
        "grow:0.5",       "grow:0",          "shrink:0",
        "shrink:2",       "order:1",         "order:-1",
        "ratio:2"};
    if (below(2)) return kOthers[below(std::size(kOthers))];
    const std::string name = kLengths[below(std::size(kLengths))];
    // Paddings, borders and the basis stay below 20; sizes, insets and margins go up to 119. The
    // same number serves as points or as a percentage.
    const std::string number = std::to_string(below(name.size() > 1 && name[0] != 'm' ? 20 : 120));
    switch (below(5)) {
      case 0:
        return name + ":" + number + "%";
      case 1:
        return name + ":calc(" + number + "%)";
      case 2:
        return name + ":auto";
      default:
        return name + ":" + number;
    }
  }

  // Writes up to four style words, then a leaf or one to four children. Depth falls by one per
  // level, and at 0 only leaves are left, which ends the recursion.
  std::string random_notation(int depth) {
    std::string text;
    for (int i = below(5); i > 0; --i) text += random_word() + " ";
    if (depth == 0 || below(4) == 0) {
      static constexpr const char* kLeaves[] = {"leaf:30x20",          "leaf:15x40 base:12",
                                                "text:6x20x10",        "d:inline text:3x20x10",
                                                "d:inline leaf:20x10", ""};
      return text + kLeaves[below(std::size(kLeaves))];
    }
    // The words drawn so far are dropped, so a frame starts without styles of its own. edit() adds
    // none later.
    if (below(10) == 0) return "frame [" + random_notation(depth - 1) + "]";
    text += "[";
    for (int i = 1 + below(4); i > 0; --i) text += random_notation(depth - 1) + (i > 1 ? ", " : "");
    return text + "]";
  }

  // Refuses what would break the tree: a parent that is the node itself or lies below it, a place
  // under a measured node, the root as the moved node, and the content of a frame.
  void move(NodePtr node) {
    const NodePtr parent = any_node();
    for (NodePtr above = parent; above; above = above->parent())
      if (above == node || BONodeHasMeasureFunc(above)) return;
    if (!node->parent() || is_frame(node->parent())) return;
    // The +1 makes the end a possible place: with three children the index is 0 to 3.
    BONodeInsertChild(parent, node, random_() % (BONodeGetChildCount(parent) + 1));
  }

  std::mt19937 random_;
  TestTree tree_;
  std::unordered_map<NodePtr, TestBox> read_;
};

// Each of 500 seeds gets a first check, which fills read_, and then 20 rounds of one, two or three
// edits with a check after each round. The trace names the seed to run again.
TEST(LayoutCache, NeverShows) {
  for (unsigned seed = 0; seed < 500 && !HasFatalFailure(); ++seed) {
    SCOPED_TRACE(seed);
    EditedTree tree(seed);
    tree.check();
    for (int i = 0; i < 20 && !HasFatalFailure(); ++i) {
      for (int edits = 0; edits <= i % 3; ++edits) tree.edit();
      tree.check();
    }
  }
}

}  // namespace
}  // namespace bo::layout
