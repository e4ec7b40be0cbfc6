/*
 * Builds the documents that tests work on and records what the engine tells about them. Text
 * descriptions go through Create(), which makes a node and keeps a reference to it; Add() and
 * Build() also put it into the tree. Edits change the nodes at once, but their styles are computed
 * only when Update() is called, because the default scheduler does nothing. The changes heard
 * during that call are collected anew each time.
 */
#include "tarnwell/style/tests/test_document.h"

#include <algorithm>
#include <unordered_map>

#include "tarnwell/base/thread.h"

namespace tarnwell {

using base::AtomString;
using base::String;

namespace {

std::shared_ptr<css::CSSParser> Parser() {
  // Made at the first use and then shared by all documents of the process.
  static const auto parser =
      std::make_shared<css::CSSParser>(base::Thread("loader").GetRunner(), nullptr);
  return parser;
}

// Tests say themselves when to update.
class IdleScheduler : public SchedulerDelegate {
  void ScheduleUpdate() override {}
  // Posted tasks are dropped, not kept for later.
  void PostUITask(base::Closure) override {}
  void SetSchedulerClient(base::WeakPtr<SchedulerClient>) override {}
  void FlushTasks() override {}
};

}  // namespace

// The document is its own sink, so StyleChanged() fills `changes`. With a sink of one's own, these
// calls go there instead.
TestDocument::TestDocument(std::string_view css, FeatureFlags flags)
    : TestDocument(css, flags, *this, std::make_shared<IdleScheduler>()) {}

// The callback for images holds `this`, so the document has to stay at its address. The list that
// it fills is declared before tree_, and so is there before the tree and outlives it.
TestDocument::TestDocument(std::string_view css, FeatureFlags flags, StyleSink& sink,
                           std::shared_ptr<SchedulerDelegate> scheduler)
    : tree_(base::MakeRefCounted<ShadowTree>(
          ShadowTree::Host{
              .parser = Parser(),
              .scheduler = std::move(scheduler),
              .feature_flags = flags,
              .preload_image = [this](const std::string& url) { preloaded_images.push_back(url); }},
          sink)) {
  ShadowNode& page = Create("page");
  // Two levels: the page is the tree's root, and root() gives this element below it.
  root_ = &Add(page, "document");
  tree_->SetRoot(base::RefPtr(&page), nullptr, false);
  tree_->SetViewport({400, 800}, {});
  if (!css.empty()) engine().AddStylesheetFromString(0, String::FromUtf8(css));
  tree_->StartRender(nullptr);
}

ShadowNode& TestDocument::Create(std::string_view description) {
  const auto create = [this](ShadowNodeType type, std::string_view tag_name) -> ShadowNode& {
    // The reference kept here lets a node outlive its removal from the tree.
    return *nodes_.emplace_back(
        base::MakeRefCounted<ShadowNode>(*tree_, type, AtomString::FromUtf8(tag_name)));
  };
  if (description.starts_with('"')) {
    ShadowNode& text = create(ShadowNodeType::kText, "");
    // Selectors pass over such a node. The words between the quotes aren't stored.
    text.SetFlag(ShadowNodeFlags::kRawText);
    return text;
  }
  // For "view#id.a.b {width: 1px}" this is 11, and the names are "view#id.a.b". They are cut at
  // the first '.' and then at '#', so an id has to stand before the classes.
  const size_t style = description.find(" {");
  const std::string_view names = description.substr(0, style);
  const std::string_view tag_and_id = names.substr(0, names.find('.'));
  const std::string_view tag_name = tag_and_id.substr(0, tag_and_id.find('#'));

  ShadowNode& node = create(ShadowNodeType::kView, tag_name);
  if (tag_name != tag_and_id) SetId(node, tag_and_id.substr(tag_name.size() + 1));
  std::string classes(names.substr(tag_and_id.size()));
  // ".a.b" turns into " a b", a list as in a class attribute.
  std::ranges::replace(classes, '.', ' ');
  SetClass(node, classes);
  if (style != std::string_view::npos) {
    // Leaves out " {" in front and "}" at the end: of 24 characters, the 10 from position 13 on,
    // "width: 1px".
    SetStyle(node, description.substr(style + 2, description.size() - style - 3));
  }
  return node;
}

ShadowNode& TestDocument::Add(ShadowNode& parent, std::string_view description,
                              ShadowNode* before) {
  ShadowNode& node = Create(description);
  parent.InsertBefore(node, before);
  return node;
}

ShadowNode& TestDocument::Build(ShadowNode& parent, const std::vector<std::string>& lines) {
  ShadowNode* first = nullptr;
  // path[0] is the parent, and path[d + 1] the latest node at depth d.
  std::vector<ShadowNode*> path{&parent};
  for (std::string_view line : lines) {
    const size_t depth = line.find_first_not_of(' ');
    // Drops what is deeper than the new node's parent. A line may be at most one level deeper than
    // the one before it, or null pointers would fill the gap. The first line has depth 0.
    path.resize(depth + 1);
    path.push_back(&Add(*path.back(), line.substr(depth)));
    if (!first) first = path.back();
  }
  // There must be at least one line.
  return *first;
}

ShadowNode* TestDocument::NextInOrder(const ShadowNode& node) {
  if (node.first_child()) return node.first_child();
  // Without children, the next one is the sibling of the nearest ancestor or self that has one.
  const ShadowNode* last = &node;
  while (last && !last->next_sibling()) last = last->parent();
  return last ? last->next_sibling() : nullptr;
}

void TestDocument::Remove(ShadowNode& node) { node.parent()->RemoveChild(node); }

void TestDocument::Forget(ShadowNode& node) {
  // Erasing drops the list's reference to the node while Contains() is still being called on it.
  const base::RefPtr<ShadowNode> keep(&node);
  Remove(node);
  std::erase_if(nodes_, [&](const auto& other) { return node.Contains(*other); });
}

void TestDocument::Move(ShadowNode& node, ShadowNode& parent, ShadowNode* before) {
  parent.InsertBefore(node, before);
}

void TestDocument::CopyFrom(const TestDocument& other) {
  // Parents come before their children in document order, so a parent's copy is already in the map
  // when a child looks it up. The two roots are paired from the start; the root's own classes and
  // style aren't copied.
  std::unordered_map<const ShadowNode*, ShadowNode*> copies{{other.root_, root_}};
  for (const ShadowNode* node = NextInOrder(*other.root_); node; node = NextInOrder(*node)) {
    ShadowNode& copy = *nodes_.emplace_back(
        base::MakeRefCounted<ShadowNode>(*tree_, node->type(), node->tag_name()));
    copies[node] = &copy;
    if (node->IsSkippedBySelectors()) copy.SetFlag(ShadowNodeFlags::kRawText);
    copy.SetId(node->id());
    copy.SetClasses(node->classes());
    copy.SetInlineStyle(base::RefPtr(node->inline_style()));
    copies[node->parent()]->AppendChild(copy);
  }
}

void TestDocument::SetClass(ShadowNode& node, std::string_view classes) {
  node.SetClass(String::FromUtf8(classes));
}
void TestDocument::SetId(ShadowNode& node, std::string_view id) {
  node.SetId(AtomString::FromUtf8(id));
}
void TestDocument::SetStyle(ShadowNode& node, std::string_view text) {
  node.SetInlineStyle(String::FromUtf8(text));
}

void TestDocument::Update() {
  changes.clear();
  tree_->RecalcStyle();
}

void TestDocument::StyleChanged(ShadowNode& node, const ComputedStyle*, const ComputedStyle&,
                                const PropertySet& changed) {
  changes.push_back({&node, changed});
}

}  // namespace tarnwell
