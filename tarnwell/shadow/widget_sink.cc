#include "tarnwell/shadow/widget_sink.h"

#include <utility>

#include "tarnwell/css/stylesheet.h"
#include "tarnwell/shadow/pseudo_node.h"
#include "tarnwell/shadow/scheduler.h"
#include "tarnwell/shadow/shadow_node.h"
#include "tarnwell/widgets/widget_batch.h"

namespace tarnwell {

namespace {

// Whether it is shown with its parent.
bool IsApart(const ShadowNode& node) { return node.HasFlag(ShadowNodeFlags::kDetached); }

ChainRef ChainOf(ShadowNode& node) { return base::RefPtr(&node.widgets()); }

}  // namespace

WidgetSink::WidgetSink(std::shared_ptr<SchedulerDelegate> scheduler,
                       std::shared_ptr<const WidgetContext> context, FeatureFlags feature_flags)
    : scheduler_(std::move(scheduler)),
      context_(std::move(context)),
      feature_flags_(feature_flags) {}

WidgetSink::~WidgetSink() = default;

// --- The batch ---

WidgetBatch& WidgetSink::batch() {
  if (!batch_) {
    batch_ = std::make_unique<WidgetBatch>();
    // An edit alone asks for no update.
    scheduler_->ScheduleUpdate();
  }
  return *batch_;
}

WidgetOperation& WidgetSink::AddOperation(WidgetOperation operation,
                                          std::initializer_list<ShadowNode*> children) {
  WidgetBatch& batch = this->batch();
  operation.first_child = static_cast<uint32_t>(batch.children.size());
  operation.child_count = static_cast<uint32_t>(children.size());
  for (ShadowNode* child : children) batch.children.push_back(ChainOf(*child));
  return batch.operations.emplace_back(std::move(operation));
}

void WidgetSink::EndUpdate() { FlushWidgetOperations(); }

void WidgetSink::FlushWidgetOperations() {
  if (!batch_) return;
  scheduler_->PostUITask([batch = std::shared_ptr<WidgetBatch>(std::move(batch_)),
                          context = context_, feature_flags = feature_flags_] {
    batch->Apply(context, ComputedStyle::Initial(feature_flags));
  });
}

// --- Nodes ---

void WidgetSink::Inflated(ShadowNode& node, WidgetMaker maker) {
  batch().creations.push_back({ChainOf(node), std::move(maker), node.HasLayoutNode()});
}

void WidgetSink::StyleChanged(ShadowNode& node, const ComputedStyle*,
                              const ComputedStyle& new_style, const PropertySet& changed) {
  if (changed.IsEmpty()) return;
  batch().styles.push_back({ChainOf(node), base::RefPtr(&new_style), changed});
}

void WidgetSink::ChangeWidgets(ShadowNode& node, std::function<void(WidgetManager&)> change) {
  batch().changes.push_back({ChainOf(node), std::move(change)});
}

void WidgetSink::CallWidgets(ShadowNode& node, std::function<void(WidgetManager&)> call) {
  batch().calls.push_back({ChainOf(node), std::move(call)});
}

// --- Edits ---

void WidgetSink::Connected(ShadowNode& node) {
  const bool is_top = !node.parent() || IsApart(node);
  if (!node.children_changed() && !is_top) return;

  WidgetOperation& link = AddOperation({.kind = WidgetOperation::Kind::kConnectWidgetLink,
                                        .is_mounted_by_itself = is_top,
                                        .parent = ChainOf(node)});
  const auto add = [&](ShadowNode* child) {
    if (!child || IsApart(*child)) return;
    batch_->children.push_back(ChainOf(*child));
    ++link.child_count;
  };
  add(node.pseudo_node(css::PseudoElementType::kBefore));
  for (ShadowNode* child = node.first_child(); child; child = child->next_sibling()) add(child);
  add(node.pseudo_node(css::PseudoElementType::kAfter));
  node.ClearChildrenChanged();
}

void WidgetSink::Disconnecting(ShadowNode&) {}

void WidgetSink::Inserted(ShadowNode& parent, std::span<ShadowNode* const> children,
                          ShadowNode* next) {
  parent.ClearChildrenChanged();
  if (!parent.IsInflated()) return;
  while (next && IsApart(*next)) next = next->next_sibling();
  if (!next) next = parent.pseudo_node(css::PseudoElementType::kAfter);

  using enum WidgetOperation::Kind;
  const bool is_fragment = children.size() > 1;
  WidgetOperation& operation =
      AddOperation({.kind = next ? (is_fragment ? kInsertFragmentBefore : kInsertBefore)
                                 : (is_fragment ? kAppendFragment : kAppendChild),
                    .parent = ChainOf(parent),
                    .reference = next ? ChainOf(*next) : nullptr});
  for (ShadowNode* child : children) {
    if (IsApart(*child)) continue;
    batch_->children.push_back(ChainOf(*child));
    ++operation.child_count;
  }
}

void WidgetSink::Replaced(ShadowNode& parent, ShadowNode& new_child, ShadowNode& old_child) {
  parent.ClearChildrenChanged();
  if (!parent.IsInflated()) return;
  AddOperation({.kind = WidgetOperation::Kind::kReplaceChild,
                .parent = ChainOf(parent),
                .reference = ChainOf(old_child)},
               {&new_child});
}

void WidgetSink::Removed(ShadowNode& parent, ShadowNode& old_child) {
  if (parent.IsConnected()) parent.ClearChildrenChanged();
  AddOperation({.kind = WidgetOperation::Kind::kRemoveChild, .parent = ChainOf(parent)},
               {&old_child});
}

}  // namespace tarnwell
