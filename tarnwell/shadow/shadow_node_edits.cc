#include <span>

#include "tarnwell/shadow/shadow_node.h"
#include "tarnwell/shadow/shadow_tree.h"
#include "tarnwell/style/style_engine.h"
#include "tarnwell/style/style_sink.h"

// What elements add to the edits of their children: the new ones join the page and get a style, the
// old ones leave it, and the widgets hear of both.
namespace tarnwell {

void ShadowNode::DidInsertChildren(std::span<ShadowNode* const> children) {
  if (!IsConnected()) return;
  ConnectChildren(children);
  context_->tree->sink().Inserted(*this, children, children.back()->next_sibling());
  NotifySubtreeChange();
}

void ShadowNode::ConnectChildren(std::span<ShadowNode* const> children) {
  for (ShadowNode* child : children) {
    child->ConnectToShadowTree(*context_->tree);
    child->MarkNeedsStyleRecalc(ShadowNodeFlags::kSubtreeStyleChange);
  }
  context_->tree->style_engine().DidChangeChildren(*this, children.front()->previous_sibling(),
                                                   children.back()->next_sibling());
}

void ShadowNode::WillRemoveChild(ShadowNode& child) { child.DisconnectFromShadowTree(); }

void ShadowNode::DidRemoveChild(ShadowNode& child, ShadowNode* previous, ShadowNode* next) {
  // The widgets of a subtree live on while it isn't connected.
  if (!inflated_ || !child.inflated_ || !context_->tree) return;
  context_->tree->style_engine().DidChangeChildren(*this, previous, next);
  context_->tree->sink().Removed(*this, child);
  NotifySubtreeChange();
}

void ShadowNode::DidReplaceChild(ShadowNode& new_child, ShadowNode& old_child) {
  if (!IsConnected()) {
    return DidRemoveChild(old_child, new_child.previous_sibling(), new_child.next_sibling());
  }
  ShadowNode* const children[] = {&new_child};
  ConnectChildren(children);
  context_->tree->sink().Replaced(*this, new_child, old_child);
  NotifySubtreeChange();
}

void ShadowNode::NotifySubtreeChange() {
  if (HasFlag(ShadowNodeFlags::kNotifySubtreeChange)) DidSubtreeChange();
}

}  // namespace tarnwell
