#pragma once

#include <cstdint>
#include <span>

#include "tarnwell/shadow/binding_base.h"

namespace tarnwell {

class ShadowNode;

// What has children: an element, or a fragment. It owns them; all other links are plain pointers.
//
// A child that is inserted leaves the place where it stood before. An edit that can't be, because
// it would put a node into itself or takes a stranger for a child, answers false and changes
// nothing. A removed child goes unless somebody else holds it.
class Node : public qp::BindingBase {
 public:
  ~Node() override;

  bool IsFragment() const { return is_fragment_; }
  bool IsShadowNode() const { return !is_fragment_; }

  ShadowNode* first_child() const { return first_child_; }
  ShadowNode* last_child() const { return last_child_; }
  int32_t child_count() const { return child_count_; }
  ShadowNode* ChildAt(int32_t index) const;

  // Set by every edit, until the widgets have been made to agree.
  bool children_changed() const { return children_changed_; }
  void ClearChildrenChanged() { children_changed_ = false; }
  void MarkChildrenChanged() { children_changed_ = true; }

  // Whether the other one is this node or stands below it.
  bool Contains(const Node& other) const;

  // `reference` null: at the end.
  bool AppendChild(ShadowNode& child) { return InsertBefore(child, nullptr); }
  bool InsertBefore(ShadowNode& child, ShadowNode* reference);

  // All children of the fragment move, in their order.
  bool AppendFragment(Node& fragment) { return InsertFragmentBefore(fragment, nullptr); }
  bool InsertFragmentBefore(Node& fragment, ShadowNode* reference);

  bool ReplaceChild(ShadowNode& new_child, ShadowNode& old_child);
  // Appends if there is no such child.
  bool ReplaceChildAt(ShadowNode& new_child, int32_t index);

  bool RemoveChild(ShadowNode& child);
  // The child and those behind it, as many as there are.
  bool RemoveMultiChild(ShadowNode& first, int32_t count);

  void DidWrap() override;

 protected:
  explicit Node(bool is_fragment) : is_fragment_(is_fragment) {}

  // From its parent, or from the page whose topmost node it is.
  static void Detach(ShadowNode& child);

  // What an element has to do about its edits. All but the first come after the change.
  virtual void WillRemoveChild(ShadowNode& /*child*/) {}
  virtual void DidRemoveChild(ShadowNode& /*child*/, ShadowNode* /*previous*/,
                              ShadowNode* /*next*/) {}
  virtual void DidInsertChildren(std::span<ShadowNode* const> /*children*/) {}
  virtual void DidReplaceChild(ShadowNode& /*new_child*/, ShadowNode& /*old_child*/) {}

 private:
  bool CanInsert(const Node& inserted, const ShadowNode* reference) const;
  void Link(ShadowNode& child, ShadowNode* reference);
  void Unlink(ShadowNode& child);
  ShadowNode* TakeChildren(ShadowNode* behind);

  const bool is_fragment_;
  bool children_changed_ = false;
  int32_t child_count_ = 0;
  ShadowNode* first_child_ = nullptr;
  ShadowNode* last_child_ = nullptr;
};

}  // namespace tarnwell
