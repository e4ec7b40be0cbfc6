/*
 * Brings a subtree into a page or out of it, and keeps the names and inline style that rules look
 * at. Connecting and disconnecting walk the subtree with parents before their children, change the
 * flags of the nodes and tell the style engine. Ids and classes are stored first, then the old
 * value goes to the style engine if the node is connected. Changes of style or scope go to
 * MarkNeedsStyleRecalc(), which queues a connected node when its mark grows.
 */
#include "tarnwell/shadow/shadow_node.h"

#include <algorithm>
#include <limits>
#include <string>
#include <string_view>
#include <utility>

#include "tarnwell/css/css_parser.h"
#include "tarnwell/shadow/pseudo_node.h"
#include "tarnwell/shadow/shadow_tree.h"
#include "tarnwell/style/style_engine.h"
#include "tarnwell/style/style_sink.h"

namespace tarnwell {

namespace {

// The root first.
template <typename Visit>
void ForEachInSubtree(ShadowNode& root, Visit&& visit) {
  visit(root);
  ForEachDescendant(root, [&](ShadowNode& node) {
    visit(node);
    return true;
  });
}

// Also without a page, for the node may come into another one.
base::RefPtr<const CSSStyleDeclaration> ParseInlineStyle(ShadowTree* tree,
                                                         const base::String& text) {
  return tree ? tree->style_engine().ParseInlineStyle(text)
              : css::CSSParser::ParseInlineStyleWithoutCache(text);
}

}  // namespace

// --- Place ---

void ShadowNode::ConnectToShadowTree(ShadowTree& tree) {
  if (IsConnected() || type_ == ShadowNodeType::kPseudo) return;
  // What is laid out apart from its parent isn't shown with it, nor is what stands below. Only the
  // page's container is.
  constexpr int32_t kNowhere = std::numeric_limits<int32_t>::max();
  int32_t depth_apart = kNowhere;
  // All of them first, for who is connected names the widgets of its children.
  ForEachInSubtree(*this, [&](ShadowNode& node) { node.AdoptContext(tree.context()); });
  ForEachInSubtree(*this, [&](ShadowNode& node) {
    node.SetFlag(ShadowNodeFlags::kConnected);
    const ShadowNode* parent = node.parent();
    // Parents are visited before their children, so the parent's depth and list flags are already
    // final here.
    node.depth_ = parent ? parent->depth_ + 1 : 0;
    if (parent && parent->HasFlag(ShadowNodeFlags::kListItem | ShadowNodeFlags::kInListItem)) {
      node.SetFlag(ShadowNodeFlags::kInListItem);
    }
    tree.style_engine().DidConnect(node);
    // Still below the node that is set apart. With that one at depth 3, nodes of depth 4 or more
    // are skipped; the next of depth 3 or less has left its subtree and is judged afresh.
    if (node.depth_ > depth_apart) return;
    // The node at which connecting starts is exempt: its widgets are connected even if it is
    // detached.
    const bool is_apart = &node != this && node.HasFlag(ShadowNodeFlags::kDetached) &&
                          node.type_ != ShadowNodeType::kRoot;
    depth_apart = is_apart ? node.depth_ : kNowhere;
    if (!is_apart) node.ConnectWidgets();
  });
}

void ShadowNode::DisconnectFromShadowTree() {
  if (!IsConnected()) return;
  ShadowTree& tree = *context_->tree;
  ForEachInSubtree(*this, [&](ShadowNode& node) {
    // Pseudo nodes are no children, so the walk doesn't reach them.
    if (node.pseudo_nodes_) {
      for (const auto& pseudo_node : *node.pseudo_nodes_) {
        if (!pseudo_node) continue;
        tree.sink().Disconnecting(*pseudo_node);
        pseudo_node->style_data.was_away = true;
      }
    }
    if (node.inflated_) tree.sink().Disconnecting(node);
    // Words that stand in no text can't say what has come into them.
    if (node.type_ == ShadowNodeType::kText && node.inflated_in_text_) node.MarkChildrenChanged();
    node.style_data.was_away = true;
    node.WillDisconnect();
    tree.style_engine().WillDisconnect(node);
    // Comes last, so that the calls above still see a connected node. A style mark left behind
    // would make MarkNeedsStyleRecalc() ignore the node after it has come back.
    node.ClearFlag(ShadowNodeFlags::kStyleChangeMask | ShadowNodeFlags::kChildInheritsExplicitly |
                   ShadowNodeFlags::kConnected | ShadowNodeFlags::kInListItem);
  });
}

bool ShadowNode::IsConnectedTo(const ShadowTree& tree) const {
  return IsConnected() && context_->tree == &tree;
}

ShadowTree* ShadowNode::tree() const { return context_->tree; }

// --- What rules look at ---

void ShadowNode::SetId(base::AtomString id) {
  std::swap(id, id_);
  if (IsConnected()) context_->tree->style_engine().DidChangeId(*this, id);
}

void ShadowNode::SetClass(const base::String& text) {
  const std::string names = text.Utf8();
  std::vector<ScopedClass> classes;
  // With two spaces between a and b, the steps are: take a and drop 2 characters, find an empty
  // name and drop 1, take b and drop the 1 that is left. The views point into `names`, which has
  // to outlive the loop.
  for (std::string_view rest = names; !rest.empty();) {
    const std::string_view name = rest.substr(0, rest.find(' '));
    if (!name.empty()) classes.push_back({0, base::AtomString::FromUtf8(name)});
    rest.remove_prefix(std::min(name.size() + 1, rest.size()));
  }
  SetClasses(std::move(classes));
}

void ShadowNode::SetClasses(std::vector<ScopedClass> classes) {
  // Equal lists aren't sorted out here; AddScopedClass() and RemoveScopedClass() come only with a
  // real change.
  std::swap(classes, classes_);
  if (IsConnected()) context_->tree->style_engine().DidChangeClasses(*this, classes);
}

void ShadowNode::AddScopedClass(const ScopedClass& scoped_class) {
  if (std::ranges::find(classes_, scoped_class) != classes_.end()) return;
  std::vector<ScopedClass> classes = classes_;
  classes.push_back(scoped_class);
  SetClasses(std::move(classes));
}

void ShadowNode::RemoveScopedClass(const ScopedClass& scoped_class) {
  std::vector<ScopedClass> classes = classes_;
  if (std::erase(classes, scoped_class) != 0) SetClasses(std::move(classes));
}

void ShadowNode::SetStyleScope(uint32_t scope) {
  if (std::exchange(style_scope_, scope) == scope) return;
  // Other names of the node count now, for the rules of its relatives as well.
  (parent() ? *parent() : *this).MarkNeedsStyleRecalc(ShadowNodeFlags::kSubtreeStyleChange);
}

// --- Style ---

void ShadowNode::SetInlineStyle(const base::String& text) {
  SetInlineStyle(ParseInlineStyle(context_->tree, text));
}

void ShadowNode::SetInlineStyle(base::RefPtr<const CSSStyleDeclaration> declaration) {
  // One time for all replaces those of single properties. This precedes the test below, so setting
  // the same declaration again still counts as a write.
  if (script_writes_) *script_writes_ = {{CSSPropertyID::kAll, base::TimePoint::Now()}};
  if (declaration == inline_style_) return;
  inline_style_ = std::move(declaration);
  MarkNeedsStyleRecalc(ShadowNodeFlags::kInlineStyleChange);
}

void ShadowNode::UpdateInlineStyle(const base::String& text) {
  const auto declaration = ParseInlineStyle(context_->tree, text);
  // Only properties in this text get a new time; an older kAll entry stays for the others.
  if (script_writes_) {
    for (const CSSPropertyValue& value : declaration->values()) {
      (*script_writes_)[value.name.id] = base::TimePoint::Now();
    }
  }
  UpdateInlineStyle(*declaration, true);
}

void ShadowNode::RememberScriptWrites() {
  SetFlag(ShadowNodeFlags::kHasAnimatedStyle);
  if (!script_writes_) script_writes_ = std::make_unique<decltype(script_writes_)::element_type>();
}

bool ShadowNode::HasScriptSetSince(CSSPropertyID id, base::TimePoint time) const {
  const auto is_newer = [&](CSSPropertyID property) {
    const auto found = script_writes_->find(property);
    return found != script_writes_->end() && found->second >= time;
  };
  // The null test must come first, as is_newer reads the map. With kAll at 10 and width at 20, a
  // question since 15 gives true for width and false for height.
  return script_writes_ && (is_newer(id) || is_newer(CSSPropertyID::kAll));
}

void ShadowNode::UpdateInlineStyle(const CSSStyleDeclaration& declaration, bool recalc) {
  // Nodes with the same text share the declaration that they have now.
  auto merged = base::MakeRefCounted<CSSStyleDeclaration>(
      inline_style_ ? inline_style_->values() : std::vector<CSSPropertyValue>());
  merged->MergeDeclaration(declaration);
  inline_style_ = std::move(merged);
  if (recalc) MarkNeedsStyleRecalc(ShadowNodeFlags::kInlineStyleChange);
}

void ShadowNode::MarkNeedsStyleRecalc(ShadowNodeFlags level) {
  const uint32_t marks = flags_ & static_cast<uint32_t>(ShadowNodeFlags::kStyleChangeMask);
  // Comparing numbers works because a higher level is a higher bit. Marks 1 and 2 make 3, so level
  // 2 is ignored, while level 4 goes on and queues the node again.
  if (!IsConnected() || marks >= static_cast<uint32_t>(level)) return;
  SetFlag(level);
  context_->tree->style_engine().AddDirtyNode(*this);
}

}  // namespace tarnwell
