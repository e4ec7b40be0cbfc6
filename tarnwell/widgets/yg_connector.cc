/*
 * Holds the layout nodes of an element's children twice, as widgets in a list and as boxes under
 * the chain's layout node in the engine, and keeps both in the same order. A child goes into the
 * widget list first and then into the engine, and leaves them in that order too. A count of
 * children with a z-index other than zero runs alongside; the framework gets it as a flag with the
 * mount and with the child calls in the slot table.
 */
#include "tarnwell/widgets/yg_connector.h"

#include "tarnwell/widgets/widget_manager.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

namespace {

NodePtr EngineNode(const Widget& widget) { return static_cast<const YogaNode&>(widget).bo_node(); }

bool HasOwnZIndex(const Widget& widget) {
  return static_cast<const YogaNode&>(widget).layout().z_index != 0;
}

bool HasZIndexChildren(const Widget& connector) {
  return static_cast<const YGConnector&>(connector).HasZIndex();
}

}  // namespace

Dart_Handle YGConnector::Mount() {
  return slots().Call<Slot::kMountYGConnector>(HasZIndex(), ChildrenList());
}

void YGConnector::InsertBefore(Widget& child, Widget* before) {
  if (!Shows(child)) return;
  // A sibling that stands elsewhere can't mark a place here, so the child goes to the end.
  if (before && before->parent() != this) before = nullptr;
  Widget::InsertBefore(child, before);
  const NodePtr owner = chain()->layout_node()->bo_node();
  if (before) {
    BONodeInsertBefore(owner, EngineNode(child), EngineNode(*before));
  } else {
    BONodeAppendChild(owner, EngineNode(child));
  }
  // The count goes by the z-index that the child has at this moment. A later change has to come
  // through NotifyZIndexChange, or RemoveChild would subtract something else than was added.
  children_with_z_index_ += HasOwnZIndex(child);
}

void YGConnector::RemoveChild(Widget& child) {
  if (child.parent() != this) return;
  Widget::RemoveChild(child);
  BONodeRemoveChild(chain()->layout_node()->bo_node(), EngineNode(child));
  BONodeMarkDirty(EngineNode(child));  // Its box was one in here: elsewhere it needs another.
  children_with_z_index_ -= HasOwnZIndex(child);
}

void YGConnector::NotifyZIndexChange(bool had_z_index, bool has_z_index) {
  // The difference is -1, 0 or 1: from 0 to 3 adds one, from 3 to 5 nothing, and from 5 back to 0
  // takes one away.
  children_with_z_index_ += has_z_index - had_z_index;
  if (IsMounted()) slots().Call<Slot::kConnectorZIndexChanged>(object(), HasZIndex());
}

const ChildSlots& YGConnector::child_slots() const {
  static constexpr ChildSlots kSlots{[](const Widget& parent, Object child) {
                                       parent.slots().Call<Slot::kConnectorAppendChild>(
                                           parent.object(), HasZIndexChildren(parent), child);
                                     },
                                     [](const Widget& parent, Object child, Object before) {
                                       parent.slots().Call<Slot::kConnectorInsertChild>(
                                           parent.object(), HasZIndexChildren(parent), child,
                                           before);
                                     },
                                     [](const Widget& parent, Object child) {
                                       parent.slots().Call<Slot::kConnectorRemoveChild>(
                                           parent.object(), HasZIndexChildren(parent), child);
                                     },
                                     [](const Widget& parent, List children) {
                                       parent.slots().Call<Slot::kConnectorUpdateChildren>(
                                           parent.object(), HasZIndexChildren(parent), children);
                                     }};
  return kSlots;
}

}  // namespace tarnwell
