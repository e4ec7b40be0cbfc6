#include "tarnwell/shadow/node.h"

#include <utility>
#include <vector>

#include "tarnwell/shadow/shadow_node.h"

namespace tarnwell {

namespace {

// It has a parent, but is no child, and has none.
bool IsPseudoNode(const Node& node) {
  return node.IsShadowNode() &&
         static_cast<const ShadowNode&>(node).type() == ShadowNodeType::kPseudo;
}

}  // namespace

Node::~Node() {
  // A child that nobody else holds hands its own children to the front of the list and then dies
  // without any, so that a tree of any depth is freed by this one loop.
  ShadowNode* next = TakeChildren(nullptr);
  while (next) {
    ShadowNode* node = std::exchange(next, next->next_sibling_);
    node->next_sibling_ = nullptr;
    if (node->HasOneRef()) next = node->TakeChildren(next);
    node->Release();
  }
}

// The children as a list through their next siblings, with `behind` after the last one. The list
// owns them.
ShadowNode* Node::TakeChildren(ShadowNode* behind) {
  if (!first_child_) return behind;
  for (ShadowNode* child = first_child_; child; child = child->next_sibling_) {
    child->parent_node_ = nullptr;
    child->previous_sibling_ = nullptr;
  }
  last_child_->next_sibling_ = behind;
  last_child_ = nullptr;
  child_count_ = 0;
  return std::exchange(first_child_, nullptr);
}

ShadowNode* Node::ChildAt(int32_t index) const {
  if (index < 0 || index >= child_count_) return nullptr;
  ShadowNode* child = first_child_;
  while (index-- > 0) child = child->next_sibling_;
  return child;
}

void Node::DidWrap() {
  for (ShadowNode* child = first_child_; child; child = child->next_sibling_) Hold(*child);
  if (IsFragment()) return;
  if (const Node* parent = static_cast<ShadowNode*>(this)->parent_node_) parent->Hold(*this);
}

bool Node::Contains(const Node& other) const {
  if (this == &other) return true;
  if (!first_child_ || other.IsFragment()) return false;
  const Node* ancestor = static_cast<const ShadowNode&>(other).parent_node_;
  while (ancestor && ancestor != this) {
    ancestor =
        ancestor->IsFragment() ? nullptr : static_cast<const ShadowNode*>(ancestor)->parent_node_;
  }
  return ancestor;
}

bool Node::CanInsert(const Node& inserted, const ShadowNode* reference) const {
  if (IsPseudoNode(*this) || IsPseudoNode(inserted)) return false;
  if (reference && (reference->parent_node_ != this || IsPseudoNode(*reference))) return false;
  return !inserted.Contains(*this);
}

bool Node::InsertBefore(ShadowNode& child, ShadowNode* reference) {
  if (!CanInsert(child, reference)) return false;
  if (&child == reference) return true;

  const base::RefPtr<ShadowNode> keep(&child);
  Detach(child);
  Link(child, reference);
  ShadowNode* const children[] = {&child};
  DidInsertChildren(children);
  return true;
}

bool Node::InsertFragmentBefore(Node& fragment, ShadowNode* reference) {
  if (!CanInsert(fragment, reference)) return false;

  std::vector<ShadowNode*> children;
  while (ShadowNode* child = fragment.first_child_) {
    const base::RefPtr<ShadowNode> keep(child);
    fragment.RemoveChild(*child);
    Link(*child, reference);
    children.push_back(child);
  }
  if (!children.empty()) DidInsertChildren(children);
  return true;
}

bool Node::ReplaceChild(ShadowNode& new_child, ShadowNode& old_child) {
  if (!CanInsert(new_child, &old_child)) return false;
  if (&new_child == &old_child) return true;

  const base::RefPtr<ShadowNode> keep_new(&new_child);
  const base::RefPtr<ShadowNode> keep_old(&old_child);
  Detach(new_child);
  WillRemoveChild(old_child);
  Link(new_child, &old_child);
  Unlink(old_child);
  DidReplaceChild(new_child, old_child);
  return true;
}

bool Node::ReplaceChildAt(ShadowNode& new_child, int32_t index) {
  ShadowNode* old_child = ChildAt(index);
  return old_child ? ReplaceChild(new_child, *old_child) : AppendChild(new_child);
}

bool Node::RemoveChild(ShadowNode& child) {
  if (child.parent_node_ != this || IsPseudoNode(child)) return false;

  const base::RefPtr<ShadowNode> keep(&child);
  WillRemoveChild(child);
  ShadowNode* previous = child.previous_sibling_;
  ShadowNode* next = child.next_sibling_;
  Unlink(child);
  DidRemoveChild(child, previous, next);
  return true;
}

bool Node::RemoveMultiChild(ShadowNode& first, int32_t count) {
  if (first.parent_node_ != this) return false;
  for (ShadowNode* child = &first; child && count > 0; --count) {
    RemoveChild(*std::exchange(child, child->next_sibling_));
  }
  return true;
}

void Node::Detach(ShadowNode& child) {
  if (child.parent_node_) {
    child.parent_node_->RemoveChild(child);
  } else {
    child.DisconnectFromShadowTree();
  }
}

void Node::Link(ShadowNode& child, ShadowNode* reference) {
  ShadowNode* previous = reference ? reference->previous_sibling_ : last_child_;
  child.Ref();
  child.parent_node_ = this;
  child.previous_sibling_ = previous;
  child.next_sibling_ = reference;
  (previous ? previous->next_sibling_ : first_child_) = &child;
  (reference ? reference->previous_sibling_ : last_child_) = &child;
  ++child_count_;
  children_changed_ = true;
  Hold(child);
}

void Node::Unlink(ShadowNode& child) {
  Drop(child);
  ShadowNode* previous = std::exchange(child.previous_sibling_, nullptr);
  ShadowNode* next = std::exchange(child.next_sibling_, nullptr);
  (previous ? previous->next_sibling_ : first_child_) = next;
  (next ? next->previous_sibling_ : last_child_) = previous;
  child.parent_node_ = nullptr;
  --child_count_;
  children_changed_ = true;
  child.Release();
}

}  // namespace tarnwell
