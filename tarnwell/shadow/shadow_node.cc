#include "tarnwell/shadow/shadow_node.h"

#include "tarnwell/style/style_engine.h"

namespace tarnwell {

// In the order of the document, by a loop: trees may be of any depth.
template <typename Visit>
void ShadowNode::ForEachInSubtree(Visit&& visit) {
  ShadowNode* node = this;
  while (node) {
    visit(*node);
    if (node->first_child_) {
      node = node->first_child_;
      continue;
    }
    while (node != this && !node->next_sibling_) node = node->parent_;
    node = node == this ? nullptr : node->next_sibling_;
  }
}

void ShadowNode::SetId(base::AtomString id) {
  std::swap(id, id_);
  engine_.DidChangeId(*this, id);
}

void ShadowNode::SetClasses(std::vector<ScopedClass> classes) {
  std::swap(classes, classes_);
  engine_.DidChangeClasses(*this, classes);
}

void ShadowNode::SetInlineStyle(base::RefPtr<const CSSStyleDeclaration> style) {
  inline_style_ = std::move(style);
  MarkNeedsStyleRecalc(ShadowNodeFlags::kInlineStyleChange);
}

void ShadowNode::InsertBefore(ShadowNode& child, ShadowNode* reference) {
  ShadowNode* previous = reference ? reference->previous_sibling_ : last_child_;
  child.parent_ = this;
  child.previous_sibling_ = previous;
  child.next_sibling_ = reference;
  (previous ? previous->next_sibling_ : first_child_) = &child;
  (reference ? reference->previous_sibling_ : last_child_) = &child;
  child.ForEachInSubtree([](ShadowNode& node) { node.depth_ = node.parent_->depth_ + 1; });

  if (!IsConnected()) return;
  child.ConnectToShadowTree();
  child.MarkNeedsStyleRecalc(ShadowNodeFlags::kSubtreeStyleChange);
  engine_.DidChangeChildren(*this, previous, reference);
}

void ShadowNode::RemoveChild(ShadowNode& child) {
  if (child.IsConnected()) child.DisconnectFromShadowTree();
  ShadowNode* previous = child.previous_sibling_;
  ShadowNode* next = child.next_sibling_;
  (previous ? previous->next_sibling_ : first_child_) = next;
  (next ? next->previous_sibling_ : last_child_) = previous;
  child.parent_ = child.next_sibling_ = child.previous_sibling_ = nullptr;
  engine_.DidChangeChildren(*this, previous, next);
}

void ShadowNode::ConnectToShadowTree() {
  ForEachInSubtree([this](ShadowNode& node) {
    node.SetFlag(ShadowNodeFlags::kConnected);
    engine_.DidConnect(node);
  });
}

void ShadowNode::DisconnectFromShadowTree() {
  ForEachInSubtree([this](ShadowNode& node) {
    engine_.WillDisconnect(node);
    node.flags_ = 0;
  });
}

void ShadowNode::MarkNeedsStyleRecalc(ShadowNodeFlags level) {
  const uint32_t marks = flags_ & static_cast<uint32_t>(ShadowNodeFlags::kStyleChangeMask);
  if (!IsConnected() || marks >= static_cast<uint32_t>(level)) return;
  SetFlag(level);
  engine_.AddDirtyNode(*this);
}

}  // namespace tarnwell
