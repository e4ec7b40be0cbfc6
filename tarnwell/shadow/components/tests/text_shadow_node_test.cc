/*
 * Builds small pages in code, updates them, and checks the words that reach the widgets and the
 * calls recorded on the way. TextPage creates and inserts the nodes, and Shown reads the words
 * back from the widgets, so an expected list covers the whole way from raw text through the
 * collapsing of a paragraph. Widgets follow the nodes with an update, so the tests run one before
 * they read them. The last test compares a page edited at random with one rebuilt from the same
 * tree, to catch words that an edit left stale.
 */
#include "tarnwell/shadow/components/text_shadow_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>
#include <set>

#include "tarnwell/shadow/node_factory.h"
#include "tarnwell/shadow/pseudo_node.h"
#include "tarnwell/widgets/tests/widget_document.h"

namespace tarnwell {
namespace {

using testing::ElementsAre;

base::AtomString Atom(std::string_view text) { return base::AtomString::FromUtf8(text); }

// A page with nodes as scripts make them.
class TextPage : public WidgetDocument {
 public:
  using WidgetDocument::WidgetDocument;

  ShadowNode& Element(const char* tag, ShadowNode& parent, ShadowNode* before = nullptr) {
    return Insert(NodeFactory::Create(Atom("empty"), Atom(tag), tree()), parent, before);
  }
  TextShadowNode& Raw(const std::string& text, ShadowNode& parent, ShadowNode* before = nullptr) {
    auto node = NodeFactory::Create(Atom("text"), {}, tree());
    // The node is not in the tree yet, so SetText merely stores the words; they are asked for when
    // the widget is made.
    static_cast<TextShadowNode&>(*node).SetText(text);
    return static_cast<TextShadowNode&>(Insert(std::move(node), parent, before));
  }

 private:
  ShadowNode& Insert(base::RefPtr<Node> node, ShadowNode& parent, ShadowNode* before) {
    nodes_.push_back(node);
    auto& inserted = static_cast<ShadowNode&>(*node);
    parent.InsertBefore(inserted, before);
    return inserted;
  }
  // Holds a reference to each node made here, so that those handed out stay valid after Remove;
  // the random test reads a paragraph it has removed.
  std::vector<base::RefPtr<Node>> nodes_;
};

// What the widgets of all raw texts say, in the order of the document.
std::vector<std::string> Shown(ShadowNode& root) {
  std::vector<std::string> texts;
  ForEachDescendant(root, [&](ShadowNode& node) {
    if (!node.HasFlag(ShadowNodeFlags::kRawText)) return true;
    // A raw text inside a text element has a span widget; one that stands alone is a paragraph
    // itself, with its text in the concrete widget. One of the two is expected to exist, so
    // callers update the page first.
    const Widget* span = node.widgets().Get(WidgetIdentifier::kTextSpan);
    if (!span) span = node.widgets().Get(WidgetIdentifier::kConcreteWidget);
    const std::string text = span->Description();
    constexpr std::string_view kStart = "TextSpan (value=";
    // Cuts "TextSpan (value=c, size=16)" down to "c": the start is 16 characters long and the last
    // ", size=" begins at 17. Searching from the back keeps words whole that contain ", size="
    // themselves.
    texts.push_back(text.substr(kStart.size(), text.rfind(", size=") - kStart.size()));
    return true;
  });
  return texts;
}

TEST(TextShadowNode, ShowsAParagraphWithSpansAndBoxes) {
  TextPage page;
  ShadowNode& text = page.Element("text", page.root());
  page.Raw("a\n  b ", text);
  ShadowNode& span = page.Element("span", text);
  page.Raw(" c\n  d ", span);
  ShadowNode& box = page.Element("view", text);
  page.Raw(" in the box ", box);
  page.Raw(" e ", text);
  page.Raw(" alone ", page.root());
  page.Update();
  // The first text stands directly in the text element and keeps its line feed; in the span it
  // becomes a blank, and the span's first blank goes because "b " ends with one. The view counts
  // as a word, so " e " keeps its first blank and loses the last, which would end the paragraph.
  // The text in the view is a paragraph of its own.
  EXPECT_THAT(Shown(page.root()), ElementsAre("a\n b ", "c d ", "in the box", " e", "alone"));
  EXPECT_TRUE(box.widgets().Get(WidgetIdentifier::kWidgetSpan));
  EXPECT_FALSE(span.widgets().layout_node());

  // Moved out of the text it is a box like others, and the words close up.
  page.Move(box, page.root(), nullptr);
  page.Update();
  EXPECT_FALSE(box.widgets().Get(WidgetIdentifier::kWidgetSpan));
  // With the view gone, " e " comes right after "c d " and loses its first blank, though its own
  // raw text is unchanged. One move can thus change the words of its neighbours.
  EXPECT_THAT(Shown(page.root()), ElementsAre("a\n b ", "c d ", "e", "alone", "in the box"));
}

TEST(TextShadowNode, SendsOnlyWhatChanges) {
  TextPage page;
  ShadowNode& text = page.Element("text", page.root());
  page.SetId(text, "t");
  TextShadowNode& words = page.Raw("a", text);
  page.SetId(words, "w");
  page.Update();
  page.Layout();
  // " a " collapses to "a", which the widget shows already, so ShowWords skips it.
  EXPECT_THAT(page.CallsOf([&] { words.SetText(" a "); }), ElementsAre());
  // Both edits fall before the same update, so the first call recorded carries "c" already.
  EXPECT_EQ(page.CallsOf([&] {
                  words.SetText("b");
                  words.SetText("c");
                })
                .front(),
            "UpdateTextSpanText(w.TextSpan (value=c, size=16), \"c\")");
  // A colour changes how the words are painted and not their size, so no layout may follow; the
  // font size below does need one.
  EXPECT_THAT(page.CallsOf([&] { page.SetStyle(text, "color:#f00"); }),
              testing::Not(testing::Contains(testing::HasSubstr("MarkRenderObjectNeedsLayout"))));
  EXPECT_THAT(page.CallsOf([&] { page.SetStyle(text, "color:#f00;font-size:20px"); }),
              testing::Contains(testing::HasSubstr("MarkRenderObjectNeedsLayout")));
  // "2" is read as the number 2. "Fade" with a capital matches no overflow word and falls back to
  // kVisible. The second call names only userSelect, so max_lines has to survive it, and a 0 does
  // not switch selection on.
  text.SetAttributes({{"maxLines", "2"}, {"overflow", "Fade"}});
  text.SetAttributes({{"userSelect", 0}});
  EXPECT_EQ(static_cast<TextShadowNode&>(text).props().max_lines, 2);
  EXPECT_EQ(static_cast<TextShadowNode&>(text).props().overflow, TextOverflow::kVisible);
  EXPECT_FALSE(static_cast<TextShadowNode&>(text).props().user_select);
}

TEST(TextShadowNode, IsMeasuredWhenItsWordsChange) {
  constexpr size_t kLabels = 1000;
  TextPage page;
  std::vector<TextShadowNode*> words;
  for (size_t i = 0; i < kLabels; ++i) {
    words.push_back(&page.Raw("a", page.Element("text", page.root())));
  }
  // How many of them, in the next frame.
  const auto measured = [&] {
    page.Update();
    page.Layout();
    // A set, so that equal calls within a frame count once; the figure stands for labels as long
    // as their calls differ.
    std::set<std::string> calls;
    for (const std::string& call : page.recorder().Take()) {
      if (call.starts_with("MeasureTextRenderObject(")) calls.insert(call);
    }
    return calls.size();
  };
  EXPECT_EQ(measured(), kLabels);
  EXPECT_EQ(measured(), 0);
  page.SetStyle(*words[5]->parent(), "color:#f00");
  EXPECT_EQ(measured(), 0);
  // Each label is a paragraph of its own, so new words in one must leave the other 999 unmeasured.
  words[7]->SetText("b");
  EXPECT_EQ(measured(), 1);
}

TEST(TextShadowNode, ShowsWordsOfPseudoElements) {
  TextPage page(".x::before{content:\"» \"} .y::before{content:\"\"}");
  ShadowNode& text = page.Element("text", page.root());
  page.Raw(" a", text);
  ShadowNode& box = page.Element("view", page.root());
  const auto words = [](ShadowNode& host) -> std::string {
    const PseudoNode* before = host.pseudo_node(css::PseudoElementType::kBefore);
    if (!before) return "none";
    WidgetManager& chain = const_cast<PseudoNode*>(before)->widgets();
    const Widget* span = chain.Get(WidgetIdentifier::kTextSpan);
    if (!span) span = chain.Get(WidgetIdentifier::kConcreteWidget);
    return span ? span->Description() : "box";
  };
  const auto set_classes = [&](const char* name) {
    page.SetClass(text, name);
    page.SetClass(box, name);
    page.Update();
  };
  // The second round comes to "x" from "y", so it checks that the words return after a change of
  // rules and not only on a fresh page.
  for (int round = 0; round < 2; ++round) {
    set_classes("x");
    // In the text element the blank after "»" separates it from the "a" that follows. In the box
    // the same content is a whole paragraph, so there the blank stands at the end and is dropped.
    EXPECT_EQ(words(text), "TextSpan (value=» , size=16)");
    EXPECT_EQ(words(box), "TextSpan (value=», size=16)");
    // Shown lists raw texts and not pseudo-elements. " a" loses its blank to the one that ends "»
    // ".
    EXPECT_THAT(Shown(page.root()), ElementsAre("a"));
    set_classes("y");
    EXPECT_EQ(words(text), "TextSpan (value=, size=16)");
    EXPECT_EQ(words(box), "box");
  }
  set_classes("");
  EXPECT_EQ(words(text), "none");
  EXPECT_EQ(words(box), "none");
}

// Edited or built at once: the words are the same.
TEST(TextShadowNode, EditsEndWhereAFreshParagraphBegins) {
  // A fixed seed, so that a failing round fails again in the next run of the same build.
  std::mt19937 random(1);
  const auto pick = [&](size_t count) { return random() % count; };
  const char* const kTags[] = {"text", "span", "view"};
  const char* const kWords[] = {"", " ", "a", " b", "c ", "\n d", "  e  f  ", "\t"};

  for (int round = 0; round < 20; ++round) {
    TextPage page;
    ShadowNode& root = page.Element("text", page.root());
    const auto random_node = [&] {
      std::vector<ShadowNode*> nodes{&root};
      ForEachDescendant(root, [&](ShadowNode& node) {
        nodes.push_back(&node);
        return true;
      });
      // The root is in the list from the start, so the count given to pick is at least 1.
      return nodes[pick(nodes.size())];
    };
    for (int edit = 0; edit < 30; ++edit) {
      ShadowNode& node = *random_node();
      // A raw text is changed half of the time, removed in one of eight, and otherwise left alone.
      // An element is removed or gets a new element or raw text inside it. The root is never
      // removed here, as the copy below starts from it.
      const bool is_raw = node.HasFlag(ShadowNodeFlags::kRawText);
      if (is_raw && pick(2)) {
        static_cast<TextShadowNode&>(node).SetText(kWords[pick(std::size(kWords))]);
      } else if (&node != &root && pick(4) == 0) {
        page.Remove(node);
      } else if (!is_raw && pick(3) == 0) {
        page.Element(kTags[pick(std::size(kTags))], node, node.first_child());
      } else if (!is_raw) {
        page.Raw(kWords[pick(std::size(kWords))], node, pick(2) ? node.first_child() : nullptr);
      }
      // Updates after about one edit in four, so that some edits pile up before an update and
      // others meet widgets that exist already.
      if (pick(4) == 0) page.Update();
    }
    page.Update();
    const std::vector<std::string> edited = Shown(page.root());
    // Taken off the page so that the second Shown sees the copy alone. The page still holds the
    // nodes, so the tree below root can be read.
    page.Remove(root);
    std::vector<std::pair<ShadowNode*, ShadowNode*>> copies{{&root, &page.root()}};
    while (!copies.empty()) {
      // Taken by value, as pop_back destroys the pair in the vector.
      const auto [from, parent] = copies.back();
      copies.pop_back();
      ShadowNode* copy;
      if (from->HasFlag(ShadowNodeFlags::kRawText)) {
        // Copies the raw words, not the collapsed ones, so the fresh page has to work out the
        // white space anew.
        copy = &page.Raw(static_cast<TextShadowNode*>(from)->text(), *parent);
      } else {
        copy = &page.Element(from->tag_name().Utf8().c_str(), *parent);
      }
      // The stack gives back the last one pushed first. Pushing from the last child to the first
      // makes the first child come off first, and since each copy is appended to its parent, the
      // order is kept.
      for (ShadowNode* child = from->last_child(); child; child = child->previous_sibling()) {
        copies.emplace_back(child, copy);
      }
    }
    page.Update();
    EXPECT_EQ(edited, Shown(page.root())) << "round " << round;
  }
}

}  // namespace
}  // namespace tarnwell
