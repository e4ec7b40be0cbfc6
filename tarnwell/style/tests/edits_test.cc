/*
 * Edits documents at random and checks after each update that no style is out of date. Editor
 * changes the tree and its attributes, MirroredDocument builds a second set of styles from nothing
 * but the reported changes, and ExpectStylesOfNewDocument() compares each node with a fresh copy
 * and with its mirror. A wrong style shows in the first comparison, a change that was made but not
 * reported in the second.
 */
#include <gtest/gtest.h>

#include <random>
#include <string>
#include <unordered_map>
#include <vector>

#include "tarnwell/css/css_property.h"
#include "tarnwell/style/tests/browser_cases.h"
#include "tarnwell/style/tests/test_document.h"

// The document is its own judge: after any edits its styles have to be those of a new document that
// looks the same. What the widgets were told has to add up to the same styles.
namespace tarnwell {
namespace {

constexpr FeatureFlags kFlags{.default_block_layout = true, .default_content_box = true};

// Applies what it hears, as the widgets do.
class MirroredDocument : public TestDocument {
 public:
  explicit MirroredDocument(std::string_view css) : TestDocument(css, kFlags) {}

  void StyleChanged(ShadowNode& node, const ComputedStyle*, const ComputedStyle& new_style,
                    const PropertySet& changed) override {
    base::RefPtr<ComputedStyle>& mirror = mirrors_[&node];
    if (!mirror) mirror = ComputedStyle::Initial(kFlags).Clone();
    // Copies just what is reported. A property missing from `changed` keeps its old value here,
    // and that is how the test notices it.
    changed.ForEach([&](CSSPropertyID id) {
      // Shorthands are passed over; the mirror takes over longhands only.
      if (css::ShorthandForProperty(id).empty()) mirror->SubsumeProperty(new_style, id);
    });
  }

  // A node that was never reported counts as having the initial style. The empty entry this leaves
  // behind is filled by the first StyleChanged().
  const ComputedStyle& MirrorOf(const ShadowNode& node) {
    base::RefPtr<ComputedStyle>& mirror = mirrors_[&node];
    return mirror ? *mirror : ComputedStyle::Initial(kFlags);
  }

 private:
  std::unordered_map<const ShadowNode*, base::RefPtr<ComputedStyle>> mirrors_;
};

class Editor {
 public:
  // Keeps references only: the document and the vocabulary have to outlive the editor.
  Editor(TestDocument& document, const std::vector<std::string>& vocabulary, unsigned seed)
      : document_(document), vocabulary_(vocabulary), random_(seed) {}

  void Edit() {
    ShadowNode& node = AnyNode();
    // Of eight equally likely numbers, 0 and 1 set classes, while 6 and 7 add a node. Only 4
    // removes one, with its subtree, so documents don't soon run empty.
    switch (Below(8)) {
      case 0:
      case 1:
        return document_.SetClass(node, RandomClasses());
      case 2:
        // Half the time the id is emptied, otherwise it is i, j or k.
        return document_.SetId(node, Below(2) ? std::string(1, char('i' + Below(3))) : "");
      case 3:
        return document_.SetStyle(node, kInlineStyles[Below(std::size(kInlineStyles))]);
      case 4:
        return document_.Remove(node);
      case 5:
        return Move(node);
      default: {
        std::string description = vocabulary_[Below(vocabulary_.size())];
        // The leading spaces of the line are cut off, as the place of the new node is chosen here.
        document_.Add(node, description.substr(description.find_first_not_of(' ')), AnyChild(node));
      }
    }
  }

  size_t Below(size_t limit) { return random_() % limit; }

 private:
  static constexpr const char* kInlineStyles[] = {"",
                                                  "color:rgb(1,2,3)",
                                                  "width:3em;margin-left:var(--a)",
                                                  "font-size:20px",
                                                  "--a:5px",
                                                  "width:inherit",
                                                  "width:7px",
                                                  "--b:var(--a);padding-left:inherit",
                                                  "opacity:0.5!important;letter-spacing:1em",
                                                  "line-height:150%"};

  ShadowNode& AnyNode() {
    std::vector<ShadowNode*> nodes;
    for (ShadowNode* node = &document_.root(); node; node = TestDocument::NextInOrder(*node)) {
      if (!node->IsSkippedBySelectors()) nodes.push_back(node);
    }
    // Only the root is left. Below(0) would divide by zero, so there has to be a second node.
    if (nodes.size() == 1) return document_.Add(document_.root(), "view");
    // The root is first in the list and is never picked: of three nodes this takes index 1 or 2.
    return *nodes[1 + Below(nodes.size() - 1)];
  }

  ShadowNode* AnyChild(ShadowNode& parent) {
    ShadowNode* child = parent.first_child();
    // Takes 0 to 3 steps and may run past the last child to null. With two children, 0 and 1 give
    // a child, 2 and 3 give null.
    for (size_t i = Below(4); i > 0 && child; --i) child = child->next_sibling();
    return child;
  }

  void Move(ShadowNode& node) {
    ShadowNode& parent = AnyNode();
    // A node can't go into itself or its own subtree. Such a move is dropped, and the edit does
    // nothing.
    for (ShadowNode* ancestor = &parent; ancestor; ancestor = ancestor->parent()) {
      if (ancestor == &node) return;
    }
    document_.Move(node, parent, AnyChild(parent));
  }

  std::string RandomClasses() {
    std::string classes;
    for (char name = 'a'; name <= 'f'; ++name) {
      // Each of the six letters has a chance of one in four, so about 18% of the results are empty
      // and take all classes away.
      if (Below(4) == 0) classes += std::string(1, name) + ' ';
    }
    return classes;
  }

  TestDocument& document_;
  const std::vector<std::string>& vocabulary_;
  std::mt19937 random_;
};

void ExpectStylesOfNewDocument(MirroredDocument& edited, const BrowserCase& base) {
  TestDocument fresh(base.sheet, kFlags);
  fresh.CopyFrom(edited);
  fresh.Update();

  constexpr PropertySet kCustom{CSSPropertyID::kVariable};  // Seen in the values made with them.
  const ShadowNode* fresh_node = &fresh.root();
  // Both trees are walked in step, which needs CopyFrom() to give the same nodes in the same
  // order. Unlike in the editor, nodes that selectors skip are included.
  for (const ShadowNode* node = &edited.root(); node; node = TestDocument::NextInOrder(*node)) {
    const ComputedStyle& style = *node->style_data.computed;
    const ComputedStyle& fresh_style = *fresh_node->style_data.computed;
    ASSERT_EQ(style.Differences(fresh_style).Without(kCustom), PropertySet());
    // Equal values don't imply equal declared sets, so these are compared on their own.
    ASSERT_EQ(style.declared(), fresh_style.declared());
    const PropertySet untold =
        edited.MirrorOf(*node).Differences(style).Without(kUnmarkedProperties | kCustom);
    ASSERT_EQ(untold, PropertySet());
    fresh_node = TestDocument::NextInOrder(*fresh_node);
  }
}

TEST(StyleTest, EditedDocumentsHaveTheStylesOfNewOnes) {
  for (const BrowserCase& base : ReadBrowserCases()) {
    SCOPED_TRACE("browser_cases.txt:" + std::to_string(base.line));
    MirroredDocument edited(base.sheet);
    edited.Build(edited.root(), base.nodes);
    edited.Update();
    // The seed is the line of the case, so a failure comes back with each run until the case moves
    // within the file.
    Editor editor(edited, base.nodes, base.line);
    for (int pass = 0; pass < 30; ++pass) {
      // One to four edits share an update, so that their effects also meet within a pass. The next
      // pass goes on from the styles this one leaves.
      for (size_t edits = 1 + editor.Below(4); edits > 0; --edits) editor.Edit();
      edited.Update();
      // An ASSERT leaves only the function it stands in. This ends the test as well, before more
      // edits pile up on a wrong style.
      ASSERT_NO_FATAL_FAILURE(ExpectStylesOfNewDocument(edited, base));
    }
  }
}

}  // namespace
}  // namespace tarnwell
