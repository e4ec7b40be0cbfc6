#include "tarnwell/style/tests/test_document.h"

#include <regex>

#include "tarnwell/base/thread.h"

namespace tarnwell {

using base::AtomString;
using base::String;

namespace {

std::vector<ScopedClass> Classes(std::string_view text, char separator) {
  std::vector<ScopedClass> classes;
  while (!text.empty()) {
    const size_t end = std::min(text.find(separator), text.size());
    if (end != 0) classes.push_back({0, AtomString::FromUtf8(text.substr(0, end))});
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return classes;
}

std::shared_ptr<css::CSSParser> Parser() {
  static const auto parser =
      std::make_shared<css::CSSParser>(base::Thread("loader").GetRunner(), nullptr);
  return parser;
}

}  // namespace

TestDocument::TestDocument(std::string_view css, FeatureFlags flags)
    : engine_({.parser = Parser(),
               .feature_flags = flags,
               .color_scheme = ColorScheme::kLight,
               .supports_dark_mode = true,
               .mark_tree =
                   [this] {
                     if (root_) root_->MarkNeedsStyleRecalc(ShadowNodeFlags::kSubtreeStyleChange);
                   },
               .schedule_update = [] {}},
              *this) {
  root_ = base::MakeRefCounted<ShadowNode>(engine_, AtomString::FromUtf8("page"));
  root_->ConnectToShadowTree();
  if (!css.empty()) engine_.AddStylesheetFromString(0, String::FromUtf8(css));
}

ShadowNode& TestDocument::Create(std::string_view description) {
  if (description.starts_with('"')) {
    return *nodes_.emplace_back(base::MakeRefCounted<ShadowNode>(engine_, AtomString(), true));
  }
  static const std::regex kForm(R"((\w+)(?:#(\w+))?((?:\.\w+)*)(?: \{(.*)\})?)");
  std::cmatch match;
  if (!std::regex_match(description.begin(), description.end(), match, kForm)) abort();
  ShadowNode& node = *nodes_.emplace_back(
      base::MakeRefCounted<ShadowNode>(engine_, AtomString::FromUtf8(match[1].str())));
  node.SetId(AtomString::FromUtf8(match[2].str()));
  node.SetClasses(Classes(match[3].str(), '.'));
  if (match[4].matched) SetStyle(node, match[4].str());
  return node;
}

ShadowNode& TestDocument::Add(ShadowNode& parent, std::string_view description,
                              ShadowNode* before) {
  ShadowNode& node = Create(description);
  parent.InsertBefore(node, before);
  return node;
}

ShadowNode& TestDocument::Build(ShadowNode& parent, const std::vector<std::string>& lines) {
  std::vector<ShadowNode*> path{&parent};
  for (std::string_view line : lines) {
    const size_t depth = line.find_first_not_of(' ');
    path.resize(depth + 1);
    path.push_back(&Add(*path.back(), line.substr(depth)));
  }
  return *path[1];
}

ShadowNode* TestDocument::NextInOrder(const ShadowNode& node) {
  if (node.first_child()) return node.first_child();
  const ShadowNode* last = &node;
  while (last && !last->next_sibling()) last = last->parent();
  return last ? last->next_sibling() : nullptr;
}

void TestDocument::Remove(ShadowNode& node) { node.parent()->RemoveChild(node); }

void TestDocument::Move(ShadowNode& node, ShadowNode& parent, ShadowNode* before) {
  if (before == &node) return;
  node.parent()->RemoveChild(node);
  parent.InsertBefore(node, before);
}

void TestDocument::CopyFrom(const TestDocument& other) {
  std::unordered_map<const ShadowNode*, ShadowNode*> copies{{other.root_.get(), root_.get()}};
  for (const ShadowNode* node = NextInOrder(*other.root_); node; node = NextInOrder(*node)) {
    ShadowNode& copy = *nodes_.emplace_back(
        base::MakeRefCounted<ShadowNode>(engine_, node->tag_name(), node->IsSkippedBySelectors()));
    copies[node] = &copy;
    copy.SetId(node->id());
    copy.SetClasses(node->classes());
    copy.SetInlineStyle(base::RefPtr(node->inline_style()));
    copies[node->parent()]->InsertBefore(copy, nullptr);
  }
}
void TestDocument::SetClass(ShadowNode& node, std::string_view classes) {
  node.SetClasses(Classes(classes, ' '));
}
void TestDocument::SetId(ShadowNode& node, std::string_view id) {
  node.SetId(AtomString::FromUtf8(id));
}
void TestDocument::SetStyle(ShadowNode& node, std::string_view text) {
  node.SetInlineStyle(engine_.ParseInlineStyle(String::FromUtf8(text)));
}

void TestDocument::Update() {
  changes.clear();
  engine_.ApplyStylesheets();
  engine_.InvalidateStyle();
  css::CSSApplyContext context;
  context.viewport_width = viewport_width;
  context.viewport_height = 800;
  engine_.RecalcStyle(context, nullptr);
}

void TestDocument::StyleChanged(ShadowNode& node, const ComputedStyle*, const ComputedStyle&,
                                const PropertySet& changed) {
  if (keep_changes) changes.push_back({&node, changed});
}

}  // namespace tarnwell
