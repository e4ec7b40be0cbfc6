/*
 * Records what happens to nodes as creations, styles, changes, calls and child operations of one
 * WidgetBatch, which is opened by the first record and moved into a UI task by EndUpdate. Entries
 * refer to a node by its chain and hold their own references, so they stay valid if the node goes
 * first. The tree becomes known with the first inflated node; pseudo nodes and fixed nodes depend
 * on it. Fixed nodes are only marked as changed while edits come in, and are worked out once, just
 * before the batch leaves.
 */
#include "tarnwell/shadow/widget_sink.h"

#include <limits>
#include <optional>
#include <utility>
#include <vector>

#include "tarnwell/animation/css/css_animation_controller.h"
#include "tarnwell/base/large_pages.h"
#include "tarnwell/css/stylesheet.h"
#include "tarnwell/shadow/pseudo_node.h"
#include "tarnwell/shadow/scheduler.h"
#include "tarnwell/shadow/shadow_node.h"
#include "tarnwell/shadow/shadow_tree.h"
#include "tarnwell/style/style_engine.h"
#include "tarnwell/widgets/widget_batch.h"

namespace tarnwell {

namespace {

// Whether it is shown with its parent.
bool IsApart(const ShadowNode& node) { return node.HasFlag(ShadowNodeFlags::kDetached); }

// Whether others can come before it among the widgets of the parent: views show boxes alone, and no
// list that stands outside of a scroll view.
bool HasPlaceIn(const ShadowNode& parent, const ShadowNode& child) {
  const bool shows_boxes_alone =
      parent.type() == ShadowNodeType::kView || parent.type() == ShadowNodeType::kSwiperItem;
  return !IsApart(child) && (child.HasLayoutNode() || !shows_boxes_alone);
}

// No style counts as not fixed, so a node that is fixed from its first style on is noticed as a
// change. IsHidden treats null in the same way.
bool IsFixed(const ComputedStyle* style) {
  return style && style->non_inherited().position == bo::Position::Fixed;
}
bool IsHidden(const ComputedStyle* style) {
  return style && style->non_inherited().display == bo::Display::None;
}

// The entry shares ownership of the chain, which therefore lasts until the UI thread is done with
// it.
ChainRef ChainOf(ShadowNode& node) { return base::RefPtr(&node.widgets()); }

// All that its movements need on the UI thread.
base::RefPtr<const StyleShadowNode> StyleShadowNodeOf(ShadowNode& node,
                                                      const ComputedStyle* old_style,
                                                      const ComputedStyle& style,
                                                      const PropertySet& changed) {
  // The node has to be in a tree, and a pseudo node has to have its parent, which is used as the
  // host.
  const StyleEngine& engine = node.tree()->style_engine();
  const ShadowNode* parent = node.parent();
  const auto moving = base::MakeRefCounted<StyleShadowNode>();
  moving->view_tag = node.view_tag();
  moving->chain = ChainOf(node);
  moving->old_style = base::RefPtr(old_style);
  moving->style = base::RefPtr(&style);
  moving->changed = changed;
  // Those of a pseudo-element are its host's.
  const ShadowNode& host = node.type() == ShadowNodeType::kPseudo ? *parent : node;
  for (const base::AtomString& name : style.non_inherited().animations->names) {
    // The host's own scope comes first, then those of its classes in turn until one has the name.
    auto keyframes = engine.FindKeyframes(host.style_scope(), name, style);
    // A class that a component was given from outside brings the keyframes of its own sheet.
    for (const ScopedClass& given : host.classes()) {
      if (!keyframes) keyframes = engine.FindKeyframes(given.scope, name, style);
    }
    // Added even when nothing was found, so that the entry at an index belongs to the animation
    // name at that index.
    moving->keyframes.push_back(std::move(keyframes));
  }
  moving->context = engine.ContextOf(style, parent ? parent->style_data.computed.get() : nullptr);
  return moving;
}

}  // namespace

WidgetSink::WidgetSink(std::shared_ptr<SchedulerDelegate> scheduler,
                       std::shared_ptr<WidgetSurroundings> surroundings, FeatureFlags feature_flags,
                       CSSAnimationController* animations)
    : scheduler_(std::move(scheduler)),
      surroundings_(std::move(surroundings)),
      feature_flags_(feature_flags),
      animations_(animations) {}

const WindowRef* WidgetSink::window() const { return &surroundings_->window; }

// Defined here because the header only declares WidgetBatch, and the unique_ptr needs the whole
// type to delete it.
WidgetSink::~WidgetSink() = default;

// --- The batch ---

WidgetBatch& WidgetSink::batch() {
  // The update is asked for only when a batch is opened, so a hundred edits in a row ask once.
  // Flushing leaves batch_ null, and the next edit starts over.
  if (!batch_) {
    batch_ = std::make_unique<WidgetBatch>();
    // An edit alone asks for no update.
    scheduler_->ScheduleUpdate();
  }
  return *batch_;
}

void WidgetSink::AddOperation(WidgetOperation operation,
                              std::initializer_list<ShadowNode*> children) {
  WidgetBatch& batch = this->batch();
  // The children of all operations lie in one array, and each operation marks its own stretch.
  // With five chains there already, first_child is 5, and two children take places 5 and 6.
  operation.first_child = static_cast<uint32_t>(batch.children.size());
  batch.operations.push_back(std::move(operation));
  for (ShadowNode* child : children) AddChild(*child);
}

void WidgetSink::AddChild(ShadowNode& child) {
  // Needs an open batch with an operation in it. As the child is counted for the last operation,
  // all children must be added before the next operation begins.
  batch_->children.push_back(ChainOf(child));
  ++batch_->operations.back().child_count;
}

void WidgetSink::EndUpdate() {
  new_nodes_ = 0;
  // Has to come before the flush, since it adds an operation to the same batch. If it can't run
  // yet the mark stays, and the next update tries again.
  if (fixed_nodes_changed_) RecalcPositionFixed();
  FlushWidgetOperations();
}

void WidgetSink::FlushWidgetOperations() {
  if (!batch_) return;
  // The font size is read here and not in the task, where the tree may have moved on or gone.
  // Without a tree yet, the initial size is used.
  scheduler_->PostUITask(
      [batch = std::shared_ptr<WidgetBatch>(std::move(batch_)), surroundings = surroundings_,
       feature_flags = feature_flags_,
       root_font_size = tree_ ? tree_->style_engine().root_font_size() : kInitialFontSize,
       animations = animations_] {
        // Set before Apply, which is given these surroundings.
        surroundings->root_font_size = root_font_size;
        surroundings->feature_flags = feature_flags;
        batch->Apply(surroundings, ComputedStyle::Initial(feature_flags), animations.get());
      });
}

// Ahead of the batch: what it shows may need them.
void WidgetSink::FontFaces(std::span<const base::RefPtr<const CSSFontFaceRule>> font_faces) {
  // The rules are copied into a vector because a span doesn't keep them for a task that may run
  // later.
  surroundings_->window.RunInIsolate(
      [font_faces = std::vector(font_faces.begin(), font_faces.end())](Window& window) {
        for (const auto& font_face : font_faces) {
          window.LoadFontFace(font_face->family, font_face->sources, font_face->display, -1);
        }
      });
}

// --- Nodes ---

// While scripts build a large page the UI thread has nothing to do. Each time it looks at all the
// memory from the beginning, so there is an end to it.
void WidgetSink::Made() {
  constexpr size_t kMany = 1024;
  constexpr size_t kMost = 16 * kMany;
  constexpr size_t kWidgetBytes = 2000;  // Of a usual node, with its render objects.
  // The first post comes at 1024 nodes with 2,048,000 bytes, the sixteenth and last at 16,384
  // nodes with 32,768,000. Smaller updates post nothing, and EndUpdate sets the count back to
  // zero.
  if (++new_nodes_ % kMany != 0 || new_nodes_ > kMost) return;
  surroundings_->task_runners.ui->PostTask(
      [bytes = new_nodes_ * kWidgetBytes] { base::TouchMemory(bytes); });
}

void WidgetSink::Inflated(ShadowNode& node, WidgetMaker maker) {
  // The sink has no other way to learn its tree, so a node must be inflated before anything here
  // uses tree_.
  tree_ = node.context_->tree;
  batch().creations.push_back({ChainOf(node), std::move(maker), node.HasLayoutNode()});
}

void WidgetSink::StyleChanged(ShadowNode& node, const ComputedStyle* old_style,
                              const ComputedStyle& new_style, const PropertySet& changed) {
  // A node that is hidden or shown matters even if it isn't fixed itself, because fixed nodes
  // below it go with it. Without any fixed nodes this is skipped.
  if (IsFixed(old_style) != IsFixed(&new_style) ||
      (has_fixed_nodes_ && IsHidden(old_style) != IsHidden(&new_style))) {
    fixed_nodes_changed_ = true;
  }
  base::RefPtr<const StyleShadowNode> moving;
  // Once set it stays, so that the UI thread also hears of the style that ends the motion.
  // Disconnecting clears it.
  node.style_data.may_move |= new_style.IsInMotion();
  if (node.style_data.may_move) {
    moving =
        StyleShadowNodeOf(node, node.style_data.was_away ? nullptr : old_style, new_style, changed);
  }
  // A node that may move is recorded even when no property has changed.
  if (changed.IsEmpty() && !moving) return;
  batch().styles.push_back({ChainOf(node), base::RefPtr(&new_style), changed, std::move(moving)});
}

// Changes and calls go to separate lists. Each list keeps its order, but the batch doesn't tell
// which of a change and a call came first.
void WidgetSink::ChangeWidgets(ShadowNode& node, std::function<void(WidgetManager&)> change) {
  batch().changes.push_back({ChainOf(node), std::move(change)});
}

void WidgetSink::CallWidgets(ShadowNode& node, std::function<void(WidgetManager&)> call) {
  batch().calls.push_back({ChainOf(node), std::move(call)});
}

// --- Edits ---

void WidgetSink::Connected(ShadowNode& node) {
  // One that comes back with the same style isn't told as changed.
  if (IsFixed(node.style_data.computed.get())) fixed_nodes_changed_ = true;
  // A detached node is left out of its parent's list below, so it has to be mounted by itself,
  // like one without a parent.
  const bool is_top = !node.parent() || IsApart(node);
  if (!node.children_changed() && !is_top) return;

  AddOperation({.kind = WidgetOperation::Kind::kConnectWidgetLink,
                .is_mounted_by_itself = is_top,
                .parent = ChainOf(node)});
  // Skips null as well, so a host without pseudo nodes needs no check of its own. The calls below
  // put the children between the two pseudo nodes.
  const auto add = [&](ShadowNode* child) {
    if (child && !IsApart(*child)) AddChild(*child);
  };
  add(node.pseudo_node(css::PseudoElementType::kBefore));
  for (ShadowNode* child = node.first_child(); child; child = child->next_sibling()) add(child);
  add(node.pseudo_node(css::PseudoElementType::kAfter));
  // The whole list has just been recorded, and a later connection needn't repeat it.
  node.ClearChildrenChanged();
}

void WidgetSink::Disconnecting(ShadowNode& node) {
  // Exchanged, so that a node which leaves twice is reported at rest once.
  if (std::exchange(node.style_data.may_move, false)) batch().at_rest.push_back(node.view_tag());
  if (!node.HasFlag(ShadowNodeFlags::kPositionFixed)) return;
  // It leaves with its parent.
  node.ClearFlag(ShadowNodeFlags::kPositionFixed);
  fixed_nodes_changed_ = true;
  // Must be recorded ahead of the removal itself; RemovePseudoNode therefore calls this method
  // first.
  AddOperation({.kind = WidgetOperation::Kind::kRecoverPositionFixed,
                .parent = ChainOf(*tree_->root_container())},
               {&node});
}

void WidgetSink::Inserted(ShadowNode& parent, std::span<ShadowNode* const> children,
                          ShadowNode* next) {
  // The mark for changed children stays set, and Connected then records the whole list.
  if (!parent.IsInflated()) return;
  parent.ClearChildrenChanged();
  while (next && !HasPlaceIn(parent, *next)) next = next->next_sibling();
  // With no sibling to go before, the children still have to stay in front of the pseudo node at
  // the end.
  if (!next) next = parent.pseudo_node(css::PseudoElementType::kAfter);

  using enum WidgetOperation::Kind;
  // Counted before detached children are left out: of two children with one detached, a fragment
  // with a single child is recorded.
  const bool is_fragment = children.size() > 1;
  AddOperation({.kind = next ? (is_fragment ? kInsertFragmentBefore : kInsertBefore)
                             : (is_fragment ? kAppendFragment : kAppendChild),
                .parent = ChainOf(parent),
                .reference = next ? ChainOf(*next) : nullptr});
  for (ShadowNode* child : children) {
    if (!IsApart(*child)) AddChild(*child);
  }
}

void WidgetSink::Replaced(ShadowNode& parent, ShadowNode& new_child, ShadowNode& old_child) {
  if (!parent.IsInflated()) return;
  // The old child isn't among the parent's widgets in a way that others can refer to, so the new
  // one is inserted before its next sibling instead. It must already be linked into the document
  // for that.
  if (!HasPlaceIn(parent, old_child)) {
    ShadowNode* const children[] = {&new_child};
    return Inserted(parent, children, new_child.next_sibling());
  }
  parent.ClearChildrenChanged();
  AddOperation({.kind = WidgetOperation::Kind::kReplaceChild,
                .parent = ChainOf(parent),
                .reference = ChainOf(old_child)},
               {&new_child});
}

void WidgetSink::Removed(ShadowNode& parent, ShadowNode& old_child) {
  // A parent that isn't connected keeps its mark, so that Connected lists its children anew when
  // it comes back.
  if (parent.IsConnected()) parent.ClearChildrenChanged();
  AddOperation({.kind = WidgetOperation::Kind::kRemoveChild, .parent = ChainOf(parent)},
               {&old_child});
}

// --- Fixed nodes ---

// They are shown in front of the page, in the order of the document, but for those that are hidden.
void WidgetSink::RecalcPositionFixed() {
  ShadowNode* page = tree_ ? tree_->page_root() : nullptr;
  // Later. Where another page shows it, the boxes are that one's.
  if (!page || !page->IsConnectedTo(*tree_)) return;
  // Cleared only past the return above, which leaves the work for a later update.
  fixed_nodes_changed_ = false;
  has_fixed_nodes_ = false;

  // Recorded even if no node follows, as an empty list is how the last fixed node goes away.
  AddOperation({.kind = WidgetOperation::Kind::kUpdatePositionFixed,
                .parent = ChainOf(*tree_->root_container())});
  constexpr int32_t kNowhere = std::numeric_limits<int32_t>::max();
  const auto depth_if_hidden = [](const ShadowNode& node) {
    return IsHidden(node.style_data.computed.get()) ? node.depth() : kNowhere;
  };
  int32_t hidden_depth = depth_if_hidden(*page);  // Of the last hidden node.
  ForEachDescendant(*page, [&](ShadowNode& node) {
    // Relies on parents coming before their children. If a node at depth 3 is hidden, those at 4
    // and 5 after it are hidden too, until one at depth 3 or less is judged by its own style.
    // kNowhere is greater than any depth, so nothing counts as hidden then.
    if (node.depth() <= hidden_depth) hidden_depth = depth_if_hidden(node);
    const bool is_hidden = node.depth() >= hidden_depth;
    node.ClearFlag(ShadowNodeFlags::kPositionFixed);
    if (!IsFixed(node.style_data.computed.get())) return true;
    // Set for hidden ones too, or StyleChanged wouldn't notice when they are shown again.
    has_fixed_nodes_ = true;
    if (is_hidden) return true;
    node.SetFlag(ShadowNodeFlags::kPositionFixed);
    AddChild(node);
    return true;
  });
}

// --- Pseudo nodes ---

void WidgetSink::PseudoElementsMayHaveChanged(ShadowNode& node) {
  UpdatePseudoNode(node, css::PseudoElementType::kBefore);
  UpdatePseudoNode(node, css::PseudoElementType::kAfter);
}

void WidgetSink::UpdatePseudoNode(ShadowNode& host, css::PseudoElementType type) {
  // Holds the node while RemovePseudoNode makes the host let go of it.
  base::RefPtr<PseudoNode> node(host.pseudo_node(type));
  const base::RefPtr<const ComputedStyle> old_style = node ? node->style_data.computed : nullptr;
  base::RefPtr<const ComputedStyle> style;
  // The shift is done before the mask: a type of value 1 tests the bit of value 2. If the bit
  // isn't set, style stays null and an existing node is removed below.
  if (host.style_data.computed->notes().pseudo_elements & 1 << static_cast<int>(type)) {
    style = tree_->style_engine().ResolvePseudoElement(host, type, old_style.get());
    if (!style) return;  // The host is about to be styled again.
  }
  // No content means no node, while empty content means a node without words; the two must be kept
  // apart.
  const std::optional<std::string> content = style ? style->non_inherited().content : std::nullopt;
  // With words it has other widgets than without.
  if (node && (!content || node->content().empty() != content->empty())) {
    RemovePseudoNode(host, *node);
    // The host has no such node any more, so this call goes straight to making a new one and
    // doesn't come back here.
    if (content) UpdatePseudoNode(host, type);
    return;
  }
  if (!content) return;
  if (node) {
    node->SetContent(*content);
  } else {
    node = InsertPseudoNode(host, type, *content);
    if (!node) return;
  }
  node->style_data.computed = style;
  // Comes after the creation that InsertPseudoNode records, and before was_away is cleared,
  // because StyleChanged still reads it.
  StyleChanged(*node, old_style.get(), *style, style->changed());
  node->style_data.was_away = false;
}

void WidgetSink::RemovePseudoNode(ShadowNode& host, PseudoNode& node) {
  Disconnecting(node);
  AddOperation({.kind = WidgetOperation::Kind::kRemoveChild, .parent = ChainOf(host)}, {&node});
  host.SetPseudoNode(node.pseudo_element(), nullptr);
  host.NotifySubtreeChange();
}

// Null if the host has none.
base::RefPtr<PseudoNode> WidgetSink::InsertPseudoNode(ShadowNode& host, css::PseudoElementType type,
                                                      const std::string& content) {
  using enum WidgetOperation::Kind;
  const base::RefPtr<PseudoNode> node = host.CreatePseudoNode(type);
  if (!node) return nullptr;
  node->SetContent(content);
  // The chain gets its creation recorded before the operation below refers to it.
  Inflated(*node, node->Inflate());
  host.SetPseudoNode(type, node);

  ShadowNode* next = nullptr;
  // Goes before the first child that isn't detached, or else before the pseudo node at the end. If
  // there is neither, and for the one at the end itself, it is appended.
  if (type == css::PseudoElementType::kBefore) {
    next = host.first_child();
    while (next && IsApart(*next)) next = next->next_sibling();
    if (!next) next = host.pseudo_node(css::PseudoElementType::kAfter);
  }
  AddOperation({.kind = next ? kInsertBefore : kAppendChild,
                .parent = ChainOf(host),
                .reference = next ? ChainOf(*next) : nullptr},
               {node.get()});
  return node;
}

}  // namespace tarnwell
