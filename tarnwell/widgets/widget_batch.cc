/*
 * Applies one update of the document to the widgets in five steps: chains are created, values and
 * styles set, tree edits made, the framework told, and last the widgets called. The edits go
 * through Insert and Remove, which note moved children in moved_ and their mounted parents in
 * touched_, each once. TellFramework then compares the final tree with told_in, so a widget that
 * was moved several times is told of once. Nodes with fixed position stand in the page's container
 * and leave a replacer among their old siblings.
 */
#include "tarnwell/widgets/widget_batch.h"

#include <algorithm>

#include "tarnwell/animation/css/css_animation_controller.h"
#include "tarnwell/widgets/style_builder.h"
#include "tarnwell/widgets/yg_connector.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

namespace {

// A replacer without a parent isn't in use, as after RecoverPositionFixed has taken it out of the
// tree.
bool HasLeftPlaceholder(const YogaNode& node) {
  return node.replacer() && node.replacer()->parent();
}

// What stands among the siblings.
Widget* PlaceOf(const WidgetManager& chain) {
  const YogaNode* node = chain.layout_node();
  if (node && HasLeftPlaceholder(*node)) return node->replacer();
  return chain.head();
}

}  // namespace

void WidgetBatch::Apply(const std::shared_ptr<WidgetSurroundings>& surroundings,
                        const ComputedStyle& initial_style, CSSAnimationController* animations) {
  CreateChains(surroundings, initial_style);
  ChangeWidgets(animations);
  ApplyOperations();
  TellFramework();
  CallWidgets();
}

void WidgetBatch::CreateChains(const std::shared_ptr<WidgetSurroundings>& surroundings,
                               const ComputedStyle& initial_style) {
  for (const Creation& creation : creations) {
    WidgetManager& chain = *creation.chain;
    chain.Open(surroundings, initial_style, creation.has_layout_node);
    if (creation.maker) creation.maker(chain);
    // A layout node whose maker brought no concrete widget gets a connector instead. This has to
    // wait for the maker and come before InsertConnection, which links what it finds in the chain.
    if (creation.has_layout_node && !chain.Get(WidgetIdentifier::kConcreteWidget)) {
      chain.Set(WidgetIdentifier::kConnector, base::MakeRefCounted<YGConnector>(chain));
    }
    chain.InsertConnection();
  }
}

void WidgetBatch::ChangeWidgets(CSSAnimationController* animations) {
  for (const Change& change : changes) change.change(*change.chain);
  if (animations) {
    for (const uint32_t view_tag : at_rest) animations->RemoveAnimation(view_tag);
  }
  for (const Style& style : styles) {
    // A moving style goes to the animations alone; without a controller it is applied at once like
    // the others.
    if (style.moving && animations) {
      animations->AddAnimation(style.moving);
    } else if (!style.changed.IsEmpty()) {
      StyleBuilder::Apply(*style.chain, *style.style, style.changed);
    }
  }
}

void WidgetBatch::CallWidgets() {
  for (const Change& call : calls) call.change(*call.chain);
}

// --- The tree of widgets ---

void WidgetBatch::ApplyOperations() {
  for (const WidgetOperation& operation : operations) Apply(operation);
}

std::span<const ChainRef> WidgetBatch::ChildrenOf(const WidgetOperation& operation) const {
  return std::span(children).subspan(operation.first_child, operation.child_count);
}

void WidgetBatch::Apply(const WidgetOperation& operation) {
  using enum WidgetOperation::Kind;
  // Children hang on the parent's innermost widget, while a child is put in by its outermost one.
  Widget* parent = operation.parent->tail();
  if (!parent) return;
  switch (operation.kind) {
    case kConnectWidgetLink:
      Link(operation);
      break;
    case kAppendChild:
    case kAppendFragment:
    case kInsertBefore:
    case kInsertFragmentBefore: {
      Widget* before = operation.reference ? PlaceOf(*operation.reference) : nullptr;
      // Each goes before the same sibling, so a fragment keeps its order: A and B put before X
      // give A, B, X.
      for (const ChainRef& child : ChildrenOf(operation)) {
        if (child->head()) Insert(*parent, *child->head(), before);
      }
      break;
    }
    case kReplaceChild: {
      Widget* old_child = PlaceOf(*operation.reference);
      for (const ChainRef& child : ChildrenOf(operation)) {
        if (child->head()) Insert(*parent, *child->head(), old_child);
      }
      // The old child goes last, since it marks the place for the new ones. It may have no parent
      // or another one by now, and Remove needs a parent.
      if (old_child && old_child->parent() == parent) Remove(*old_child);
      break;
    }
    case kRemoveChild:
      for (const ChainRef& child : ChildrenOf(operation)) {
        Widget* widget = PlaceOf(*child);
        if (widget && widget->parent() == parent) Remove(*widget);
      }
      break;
    case kUpdatePositionFixed:
      UpdatePositionFixed(operation);
      break;
    case kRecoverPositionFixed:
      for (const ChainRef& child : ChildrenOf(operation)) {
        if (YogaNode* node = child->layout_node()) RecoverPositionFixed(*parent, *node);
      }
      break;
  }
}

// A node's children, as a whole: it is new, or was edited while it was away.
void WidgetBatch::Link(const WidgetOperation& operation) {
  Widget& parent = *operation.parent->tail();
  while (Widget* child = parent.last_child()) Remove(*child);
  for (const ChainRef& child : ChildrenOf(operation)) {
    if (child->head()) Insert(parent, *child->head(), nullptr);
  }
  if (parent.IsMounted()) {
    // Makes TellChildren send the whole state, even if no child is left.
    parent.was_relinked = true;
    Touch(parent);
  }
  if (operation.is_mounted_by_itself) roots_.push_back(operation.parent->head());
}

// The children are the page's fixed nodes in the order of the document: they stand at the end of
// its container, in front of everything else, and have left something in their places.
void WidgetBatch::UpdatePositionFixed(const WidgetOperation& operation) {
  Widget& front = *operation.parent->tail();
  std::vector<YogaNode*> nodes;
  for (const ChainRef& child : ChildrenOf(operation)) {
    YogaNode* node = child->layout_node();
    // Where nobody shows its children, and within text, it stays.
    if (!node || node != child->head() || !node->parent()) continue;
    if (HasLeftPlaceholder(*node) || node->parent()->IsContainerWidget()) nodes.push_back(node);
  }

  // Collected first, because RecoverPositionFixed changes the sibling links that the loop follows.
  std::vector<YogaNode*> in_front;
  for (Widget* widget = front.first_child(); widget; widget = widget->next_sibling()) {
    auto* node = static_cast<YogaNode*>(widget);
    if (HasLeftPlaceholder(*node)) in_front.push_back(node);
  }
  std::erase_if(in_front, [&](YogaNode* node) {
    const bool returns = std::ranges::find(nodes, node) == nodes.end();
    if (returns) RecoverPositionFixed(front, *node);
    return returns;
  });

  // Nodes before the first difference stay put. With A, B, C wanted and A, C in front, B and then
  // C are inserted at the end, which gives A, C, B and then A, B, C.
  const auto [first_other, unused] = std::ranges::mismatch(nodes, in_front);
  for (auto node = first_other; node != nodes.end(); ++node) {
    if (!HasLeftPlaceholder(**node)) {
      // The replacer must go in while the node still stands in its old place.
      Insert(*(*node)->parent(), (*node)->EnsurePositionFixedReplacer(), *node);
    }
    Insert(front, **node, nullptr);
  }
}

void WidgetBatch::RecoverPositionFixed(const Widget& front, YogaNode& node) {
  if (HasLeftPlaceholder(node)) {
    Widget& place = *node.replacer();
    // Insert takes the node out of the container and sets it before its replacer, which has to
    // stay until then to mark the place.
    Insert(*place.parent(), node, &place);
    Remove(place);
  } else if (node.parent() == &front) {
    // An element around it that scripts had dropped has ended first, and its place with that one.
    Remove(node);
  }
}

void WidgetBatch::Insert(Widget& parent, Widget& child, Widget* before) {
  // Taking the child out first would lose the very place it is to stand before.
  if (&child == before) return;
  if (child.parent()) Remove(child);
  parent.InsertBefore(child, before);
  if (child.type() == WidgetType::kYogaNode) static_cast<YogaNode&>(child).MarkAsMoved();
  if (child.chain() && child.chain()->is_words()) StyleBuilder::FollowElement(*child.chain());
  Touch(parent);
  Note(child);
}

void WidgetBatch::Remove(Widget& child) {
  // Comes before the removal, which clears the child's parent.
  Touch(*child.parent());
  child.parent()->RemoveChild(child);
  Note(child);
}

void WidgetBatch::Touch(Widget& parent) {
  // Others tell their children when they are mounted.
  if (parent.was_touched || !parent.IsMounted()) return;
  parent.was_touched = true;
  touched_.push_back(&parent);
}

void WidgetBatch::Note(Widget& child) {
  if (child.has_moved) return;
  child.has_moved = true;
  moved_.push_back(&child);
}

// --- The framework hears of the end state ---

void WidgetBatch::TellFramework() {
  // Who has left goes first, so that nobody stands in two places.
  for (Widget* child : moved_) {
    child->has_moved = false;
    if (!child->told_in) continue;
    if (child->told_in->was_relinked) {
      child->told_in = nullptr;  // That one tells its whole list.
    } else {
      // If C moves to the front of A, B, C, it is removed here. Its told_in is null then, so it
      // counts as new below and is inserted before A.
      child->told_in->TellRemoved(*child);
    }
  }
  // Goes before the count below: a mount that hands over its children sets their told_in, so they
  // don't count as new.
  for (Widget* root : roots_) root->MountSubtree();
  for (Widget* child : moved_) {
    Widget* parent = child->parent();
    if (!parent || !parent->IsMounted()) continue;
    if (!child->IsMounted() && !parent->MountsChildrenLater()) child->MountSubtree();
    if (parent->was_touched && child->told_in != parent && parent->Shows(*child)) {
      ++parent->new_children;
    }
  }
  for (Widget* parent : touched_) {
    parent->TellChildren();
    // The marks last for one batch, and TellChildren still needs them.
    parent->new_children = 0;
    parent->was_touched = parent->was_relinked = false;
  }
}

}  // namespace tarnwell
