/*
 * Runs 20000 random edits on a small tree and repeats each on a plain model made of child lists.
 * After each step the links, counts and depths of the nodes must agree with the model, and so must
 * a copy of the tree kept up to date from the calls to the sink. Each edit also returns whether it
 * was allowed, and the model has to give the same answer. A second test builds, styles and frees
 * trees 100000 nodes deep and wide.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "tarnwell/shadow/fragment.h"
#include "tarnwell/style/tests/test_document.h"

namespace tarnwell {
namespace {

using Children = std::vector<ShadowNode*>;

Children ChildrenOf(const Node& parent) {
  Children children;
  for (ShadowNode* child = parent.first_child(); child; child = child->next_sibling()) {
    children.push_back(child);
  }
  return children;
}

// A null `next` isn't found in the list, so the search ends at its end and the nodes are appended.
void InsertInto(Children& children, const Children& inserted, ShadowNode* next) {
  children.insert(std::ranges::find(children, next), inserted.begin(), inserted.end());
}

// Builds the tree again from what the sink hears, as the widgets do.
class MirroredDocument : public TestDocument {
 public:
  // Takes the list afresh, since a node may have been edited while it was out of the document.
  void Connected(ShadowNode& node) override { mirror[&node] = ChildrenOf(node); }
  void Disconnecting(ShadowNode& node) override {
    // The links still stand.
    if (!node.parent()) return;
    EXPECT_EQ(std::ranges::count(ChildrenOf(*node.parent()), &node), 1);
  }
  void Inserted(ShadowNode& parent, std::span<ShadowNode* const> children,
                ShadowNode* next) override {
    InsertInto(mirror[&parent], {children.begin(), children.end()}, next);
  }
  void Replaced(ShadowNode& parent, ShadowNode& new_child, ShadowNode& old_child) override {
    std::ranges::replace(mirror[&parent], &old_child, &new_child);
  }
  void Removed(ShadowNode& parent, ShadowNode& old_child) override {
    std::erase(mirror[&parent], &old_child);
  }

  std::map<const Node*, Children> mirror;
};

// Does the same as the nodes, in the simplest way.
class Twin {
 public:
  std::map<const Node*, Children> children;

  Node* ParentOf(const Node* node) {
    for (auto& [parent, list] : children) {
      if (std::ranges::count(list, node)) return const_cast<Node*>(parent);
    }
    return nullptr;
  }
  // A node contains itself, which is what forbids putting it into itself. A null `other` gives
  // false.
  bool Contains(const Node* node, Node* other) {
    while (other && other != node) other = ParentOf(other);
    return other;
  }
  void Detach(ShadowNode* child) {
    for (auto& [parent, list] : children) std::erase(list, child);
  }
  bool Insert(Node* parent, const Node* source, const Children& moved, ShadowNode* reference) {
    if (Contains(source, parent) || (reference && ParentOf(reference) != parent)) return false;
    // A node put before itself stays. Without this, Detach would take away the reference, and
    // [a,b,c] with a before a would end as [b,c,a].
    if (moved == Children{reference}) return true;
    for (ShadowNode* child : moved) Detach(child);
    // The place is looked up after detaching, so moves within one parent come out right: a before
    // c in [a,b,c] gives [b,c], then [b,a,c].
    InsertInto(children[parent], moved, reference);
    return true;
  }
  bool Replace(Node* parent, ShadowNode* new_child, ShadowNode* old_child) {
    if (!Insert(parent, new_child, {new_child}, old_child)) return false;
    if (new_child != old_child) Detach(old_child);
    return true;
  }
};

// Also what must not work: nodes in themselves, strangers as children, children of another parent.
TEST(ShadowNodeEditsTest, KeepTheTreeAndTheWidgetsInOrder) {
  MirroredDocument document;
  // Two fragments, ten elements, then the root. These references keep an element alive while it
  // stands in no parent; `nodes` holds bare pointers.
  std::vector<base::RefPtr<Node>> parents{base::MakeRefCounted<Fragment>(),
                                          base::MakeRefCounted<Fragment>()};
  std::vector<ShadowNode*> nodes;
  for (int i = 0; i < 10; ++i) {
    nodes.push_back(&document.Add(document.root(), "view"));
    parents.emplace_back(nodes.back());
  }
  parents.emplace_back(&document.root());
  Twin twin;
  for (const auto& parent : parents) twin.children[parent.get()] = ChildrenOf(*parent);

  // The fixed seed gives the same steps in each run, so a step named by a failure can be reached
  // again.
  std::mt19937 random(7);
  for (int step = 0; step < 20000; ++step) {
    Node& parent = *parents[random() % parents.size()];
    ShadowNode& node = *nodes[random() % nodes.size()];
    // A copy from before the edit, since the model's own list changes while its entries are still
    // in use.
    const Children children = twin.children[&parent];
    // Mostly one of its children, or none.
    ShadowNode* reference = random() % 8 == 0   ? nodes[random() % nodes.size()]
                            : !children.empty() ? children[random() % children.size()]
                                                : nullptr;
    const int edit = random() % 7;
    SCOPED_TRACE("step " + std::to_string(step) + ", edit " + std::to_string(edit));
    switch (edit) {
      case 0:
        EXPECT_EQ(parent.AppendChild(node), twin.Insert(&parent, &node, {&node}, nullptr));
        break;
      case 1:
        EXPECT_EQ(parent.InsertBefore(node, reference),
                  twin.Insert(&parent, &node, {&node}, reference));
        break;
      case 2: {
        Node& source = *parents[random() % 3];
        // The model gets a copy of the source's list, because Insert detaches each moved child and
        // would otherwise shrink the list it walks over.
        EXPECT_EQ(parent.InsertFragmentBefore(source, reference),
                  twin.Insert(&parent, &source, Children(twin.children[&source]), reference));
        break;
      }
      case 3:
        if (!reference) break;
        EXPECT_EQ(parent.ReplaceChild(node, *reference), twin.Replace(&parent, &node, reference));
        break;
      case 4: {
        // From -1 to 4. An index without a child appends: with three children, that is -1, 3 and
        // 4.
        const int index = int(random() % 6) - 1;
        const bool has_child = index >= 0 && index < int(children.size());
        EXPECT_EQ(parent.ReplaceChildAt(node, index),
                  has_child ? twin.Replace(&parent, &node, children[index])
                            : twin.Insert(&parent, &node, {&node}, nullptr));
        break;
      }
      case 5:
        EXPECT_EQ(parent.RemoveChild(node), twin.ParentOf(&node) == &parent);
        std::erase(twin.children[&parent], &node);
        break;
      default: {
        if (!reference) break;
        const int count = int(random() % 4) - 1;
        EXPECT_EQ(parent.RemoveMultiChild(*reference, count), twin.ParentOf(reference) == &parent);
        Children& list = twin.children[&parent];
        const auto first = std::ranges::find(list, reference);
        // From -1 to 2 children go, as far as there are any: -1 removes none, and 2 at the last
        // child removes one. If the reference stands elsewhere, `first` is the end and nothing is
        // erased.
        list.erase(first, first + std::clamp<long>(count, 0, list.end() - first));
      }
    }

    for (const auto& holder : parents) {
      const Children expected = twin.children[holder.get()];
      ASSERT_EQ(ChildrenOf(*holder), expected);
      ASSERT_EQ(holder->child_count(), int(expected.size()));
      // Starts as null, so the first child must have no previous sibling and an empty parent no
      // last child.
      ShadowNode* previous = nullptr;
      for (ShadowNode* child : expected) {
        ASSERT_EQ(child->previous_sibling(), previous);
        ASSERT_EQ(child->parent_node(), holder);
        previous = child;
      }
      ASSERT_EQ(holder->last_child(), previous);
    }
    for (ShadowNode* node : nodes) {
      ASSERT_EQ(node->IsConnected(), twin.Contains(&document.root(), node));
      // The mirror isn't cleared when a node leaves the document, so its list counts again after
      // the next Connected.
      if (!node->IsConnected()) continue;
      ASSERT_EQ(node->depth(), node->parent()->depth() + 1);
      ASSERT_EQ(document.mirror[node], ChildrenOf(*node));
    }
    ASSERT_EQ(document.mirror[&document.root()], ChildrenOf(document.root()));
  }
}

// Neither building nor styling nor freeing may take a stack as deep, or a time as long, as that.
TEST(ShadowNodeEditsTest, TreesOfAnyDepthAndWidth) {
  constexpr int kNodes = 100000;
  for (const char* sheet : {".x text{color:red}", "view{--a:1px;--b:var(--a)}"}) {
    TestDocument document(sheet);
    const auto create = [&] {
      return base::MakeRefCounted<ShadowNode>(document.tree(), ShadowNodeType::kView,
                                              base::AtomString::FromUtf8("view"));
    };
    base::RefPtr<ShadowNode> upper = create();  // Built from below, ...
    for (int i = 1; i < kNodes / 2; ++i) {
      base::RefPtr<ShadowNode> parent = create();
      // The exchange makes the new parent the top and returns the old one as a temporary, which
      // holds it until AppendChild is through.
      parent->AppendChild(*std::exchange(upper, parent));
    }
    document.root().AppendChild(*upper);
    ShadowNode* lowest = upper.get();
    while (lowest->first_child()) lowest = lowest->first_child();
    for (int i = 0; i < kNodes / 2; ++i) {  // ... and on from there.
      lowest->AppendChild(*create());
      lowest = lowest->first_child();
    }
    for (int i = 0; i < kNodes; ++i) upper->AppendChild(*create());
    document.Update();
    // The chain has 50000 nodes from `upper` down and 50000 more below them, so its ends are 99999
    // levels apart.
    EXPECT_EQ(lowest->depth(), upper->depth() + kNodes - 1);

    document.SetClass(document.root(), "x");
    document.Update();
    EXPECT_TRUE(lowest->style_data.computed);

    // The last references: to the subtree here, to the rest with the document.
    base::RefPtr<ShadowNode> middle(upper->first_child()->first_child());
    middle->parent()->RemoveChild(*middle);
    // Frees a chain of 99998 nodes at once, all but the two above it.
    middle = nullptr;
  }
}

}  // namespace
}  // namespace tarnwell
