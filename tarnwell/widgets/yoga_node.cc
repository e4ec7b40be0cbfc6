/*
 * Couples a box of the layout engine with a render object of the framework and keeps both in step
 * with the element's style. The setters write to the engine or to stored fields and tell the
 * framework only while there is a render object to hear it; Mount hands over the stored state in
 * one go. Callbacks of the engine find their way back through the external host, which is this
 * node for its own box and for that of its words.
 */
#include "tarnwell/widgets/yoga_node.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "tarnwell/common/calculation_value.h"
#include "tarnwell/common/line_width.h"
#include "tarnwell/css/computed_style.h"
#include "tarnwell/renderer/dart_api_dl.h"
#include "tarnwell/widgets/lazy_container.h"
#include "tarnwell/widgets/widget_manager.h"
#include "tarnwell/widgets/yg_connector.h"

// The node itself and its style; yoga_layout.cc has the layout pass and the answers.
namespace tarnwell {

// The chain has to be open, as its shown style is read here without a test. The host pointer is
// bare, so the engine's box must not outlive this object.
YogaNode::YogaNode(WidgetManager& chain)
    : WrapperWidget(chain, WidgetType::kYogaNode), bo_node_(BONodeNew()) {
  BONodeSetExternalHost(bo_node_, this);
  BONodeSetResolveCalc(bo_node_, &Length::ResolveFromCalculatedHandle);
  BONodeSetFreeCalcHandle(bo_node_, [](int32_t handle) { CalcHandles().DecrementRef(handle); });
  BONodeSetDirtyCallback(bo_node_, &BecameDirty);
  // Where the layout engine starts differently from styles. First styles only bring what differs.
  const ComputedStyle& initial = *chain.shown_style();
  BONodeStyleSetDisplay(bo_node_, initial.non_inherited().display.value());
  BONodeStyleSetBoxSizing(bo_node_, initial.non_inherited().box_sizing.value());
  BONodeStyleSetFlexDirection(bo_node_, initial.flexible().flex_direction.value());
  BONodeStyleSetAlignContent(bo_node_, initial.flexible().align_content.value());
  BONodeStyleSetAlignItems(bo_node_, initial.flexible().align_items.value());
}

YogaNode::~YogaNode() {
  // The measurable points back at the node and would be left with a dangling pointer.
  if (measurable_) measurable_->layout_node_ = nullptr;
  BONodeFree(bo_node_);
  if (words_) BONodeFree(words_);
}

std::string YogaNode::Description() const {
  return "YogaNode(view_tag=" + std::to_string(view_tag()) + ")";
}

YogaNode& YogaNode::HostOf(NodePtr node) {
  return *static_cast<YogaNode*>(BONodeGetExternalHost(node));
}

void YogaNode::BecameDirty(NodePtr node) {
  const YogaNode& host = HostOf(node);
  // The parent widget hears of it too, as it need not be a box of the engine; a scroll view isn't
  // one.
  if (host.parent()) host.parent()->ChildBecameDirty(host);
}

// --- Mount ---

Dart_Handle YogaNode::Mount() {
  layout_.is_absolute_row = IsAbsoluteRow();
  // The addresses of layout_ and of the matrix go to the framework, so later changes are written
  // in place and only announced. Both have to stay where they are in memory while the node is
  // mounted.
  LayoutNodeState state{
      .layout = &layout_,
      .matrix = transform_ ? &transform_->matrix.m[0][0] : nullptr,
      .constraints_type = measurable_ ? measurable_->GetConstraintsType() : ConstraintsType::kBox,
      .will_change = will_change_,
      .listener_option = listener_option_,
      .intersection = intersection_options()};
  ObjectOrNull content = Dart_Null_DL();
  // A replacer shares the chain but isn't its layout node, so it takes neither the looks from the
  // style nor the content of the chain.
  if (!IsReplacer()) {
    state.pointer_events = style().inherited().pointer_events;
    state.visible = style().inherited().visibility == Visibility::kVisible;
    state.origin = Origin();
    const Widget* own = chain()->Get(WidgetIdentifier::kConcreteWidget);
    const Widget* connector = chain()->connector();
    if (own) {
      state.content_type = own->type();
    } else if (connector) {
      state.content_type = connector->type();
    }
    if (connector && this == chain()->layout_node()) content = connector->object();
    state.is_part = chain()->layout_node()->is_part_;
  }
  return slots().Call<Slot::kMountYogaNode>(this, state, content, FirstChildObject());
}

void YogaNode::WillUnmount() {
  if (replacer_) replacer_->Unmount();
}

// --- Style ---

void YogaNode::SetDisplay(const ComputedStyle& style) {
  const KeywordByte display = style.non_inherited().display;
  // Has to be read before display_none is written, or a change of place would go unnoticed.
  const bool took_place = TakesPlace();
  layout_.display_none = display == bo::Display::None;
  if (took_place != TakesPlace()) TellListOfPlace();
  if (!words_) return;
  // They go into the line with their element.
  const bool is_inline = display == bo::Display::Inline;
  const KeywordByte of_words = is_inline ? bo::Display::Inline : bo::Display::Block;
  BONodeStyleSetDisplay(words_, of_words.value());
}

void YogaNode::SetOverflow(const ComputedStyle& style) {
  const bool is_hidden = style.non_inherited().overflow == OverflowType::kHidden;
  const KeywordByte overflow = is_hidden ? bo::Overflow::Hidden : bo::Overflow::Visible;
  BONodeStyleSetOverflowX(bo_node_, overflow.value());
  BONodeStyleSetOverflowY(bo_node_, overflow.value());
}

void YogaNode::SetBorderWidth(const ComputedStyle& style) {
  const double ratio = surroundings().window.data->metrics().device_pixel_ratio;
  const auto set = [&](void (*setter)(NodePtr, float), const Length& width) {
    if (width.kind() == Length::Kind::Fixed || width.IsCalculated()) {
      // Other kinds of length leave the engine's border as it was.
      setter(bo_node_, LineWidth(width.GetValue(), ratio));
    }
  };
  set(BONodeStyleSetBorderLeft, style.GetBorderLeftWidth());
  set(BONodeStyleSetBorderTop, style.GetBorderTopWidth());
  set(BONodeStyleSetBorderRight, style.GetBorderRightWidth());
  set(BONodeStyleSetBorderBottom, style.GetBorderBottomWidth());
}

void YogaNode::SetAspectRatio(const ComputedStyle& style) {
  const Length& ratio = style.box().aspect_ratio;
  if (ratio.kind() == Length::Kind::Percent) {
    BONodeStyleSetAspectRatio(bo_node_, ratio.GetValue());
  } else if (ratio.kind() == Length::Kind::Auto) {
    BONodeStyleSetAspectRatioAuto(bo_node_);
  }
}

void YogaNode::SetPosition(const ComputedStyle& /*style*/) {
  layout_.has_new_position = true;
  const bool took_place = TakesPlace();
  layout_.is_absolute_row = IsAbsoluteRow();
  if (took_place != TakesPlace()) TellListOfPlace();
}

void YogaNode::BecameRow() {
  layout_.is_absolute_row = IsAbsoluteRow();
  NotifyNeedsLayout();
}

// A list looks at rows that are far away only when it is told.
void YogaNode::TellListOfPlace() const {
  if (!IsMounted() || !parent() || !parent()->MountsChildrenLater() || !parent()->IsMounted())
    return;
  static_cast<LazyMountableContainerWidget*>(parent())->ForceUpdateLazyMountContainer();
}

void YogaNode::SetZIndex(const ComputedStyle& style) {
  const auto z_index = static_cast<float>(style.box().z_index);
  // Stored before the connector hears of it, since its count goes by the stored value when the
  // node is removed. The connector needs to know only whether there was a z-index and whether
  // there is one now.
  const float old = std::exchange(layout_.z_index, z_index);
  if (old == z_index) return;
  if (parent() && parent()->type() == WidgetType::kYGConnector) {
    static_cast<YGConnector*>(parent())->NotifyZIndexChange(old != 0, z_index != 0);
  }
}

void YogaNode::SetVisibility(const ComputedStyle& style) {
  const bool visible = style.inherited().visibility == Visibility::kVisible;
  if (IsMounted()) slots().Call<Slot::kSetVisibility>(object(), visible);
}

void YogaNode::SetPointerEvents() {
  if (IsMounted())
    slots().Call<Slot::kSetPointerEvents>(object(), style().inherited().pointer_events);
}

void YogaNode::SetWillChange(const ComputedStyle& style) {
  const WillChangeData& will_change = style.non_inherited().will_change;
  if (will_change.contents || will_change.scroll_position) will_change_ = true;
}

void YogaNode::SetTransform(const ComputedStyle& style) {
  const TransformOperations& operations = style.non_inherited().transform;
  const bool is_new = !transform_;
  if (is_new) {
    transform_ = std::make_unique<Transform>();
    if (IsMounted()) {
      slots().Call<Slot::kSetYogaMatrixData>(object(), &transform_->matrix.m[0][0]);
    }
  } else if (transform_->operations == operations) {
    // Equal operations give the matrix that is there already. A new size of the box comes through
    // ReadBox instead.
    return;
  }
  transform_->operations = operations;
  NoteRoom<kBothWays>();
  UpdateTransform();
}

void YogaNode::UpdateTransform() {
  // Reset first, so that nothing of the earlier result goes into the new one. Shares of the box
  // are taken from layout_, which ReadBox fills before it calls this.
  transform_->matrix = {};
  transform_->operations.Apply(transform_->matrix, {layout_.width, layout_.height});
  if (IsMounted()) slots().Call<Slot::kYogaTransformChanged>(object());
}

void YogaNode::SetTransformOrigin() {
  if (IsMounted()) slots().Call<Slot::kSetTransformOrigin>(object(), Origin());
}

TransformOrigin YogaNode::Origin() const {
  const auto along = [](const Length& length, float size, double& offset, double& alignment) {
    // A share of the box becomes an alignment from -1 to 1: 0 gives -1, 0.5 gives 0 and 1 gives 1.
    // Other kinds align to the start and count from there, so a fixed 20 gives alignment -1 and
    // offset 20.
    alignment = length.kind() == Length::Kind::Percent ? 2 * double{length.GetValue()} - 1 : -1;
    if (length.kind() == Length::Kind::Fixed) offset = length.GetValue();
    // Before the first layout there is no size.
    if (length.IsCalculated()) offset = FloatValueForLength(length, std::max(size, 0.f));
  };
  const OffsetLength& length = style().non_inherited().transform_origin;
  TransformOrigin origin;
  along(length.x, layout_.width, origin.x, origin.alignment_x);
  along(length.y, layout_.height, origin.y, origin.alignment_y);
  return origin;
}

bool YogaNode::OriginDependsOnBox() const {
  const OffsetLength& origin = style().non_inherited().transform_origin;
  // Plain shares need no update on a new size, since the alignment is relative. A calculated
  // origin has been resolved to points for the old one.
  return origin.x.IsCalculated() || origin.y.IsCalculated();
}

void YogaNode::NotifyNeedsLayout() const {
  if (IsMounted()) slots().Call<Slot::kMarkRenderObjectNeedsLayout>(object());
}

// --- What elements ask for ---

void YogaNode::SetListenerOption(bool option) {
  listener_option_ = option;
  if (IsMounted()) slots().Call<Slot::kSetListenerOption>(object(), option);
}

void YogaNode::SetMeasurableNode(LayoutMeasurable& measurable) {
  // One measurable at a time: the former loses its pointer to this node before the new one gets
  // it.
  if (measurable_) measurable_->layout_node_ = nullptr;
  measurable_ = &measurable;
  measurable.layout_node_ = this;
  BONodeSetMeasureFunc(measured_node(), &Measure);
}

void YogaNode::SetWords(LayoutMeasurable& words) {
  // The words get a box of their own inside the element's, which keeps its border and padding
  // around them. The host is this node, so that Measure and Baseline find the measurable from
  // there.
  words_ = BONodeNew();
  BONodeSetExternalHost(words_, this);
  BONodeSetAsText(words_);
  BONodeSetBaselineFunc(words_, &Baseline);
  BONodeAppendChild(bo_node_, words_);
  SetMeasurableNode(words);
}

void YogaNode::MeasureAgain() {
  // Both steps are needed: the mark makes the engine measure again, and the notice asks the
  // framework for the layout in which it does.
  BONodeMarkDirty(measured_node());
  NotifyNeedsLayout();
}

void YogaNode::ForgetMeasurable() {
  measurable_ = nullptr;
  // Measure and Baseline use measurable_ without a test, so the engine must not call them any
  // more.
  BONodeClearMeasureFunc(measured_node());
  BONodeSetBaselineFunc(measured_node(), nullptr);
}

BOLayoutSize YogaNode::Measure(NodePtr node, float width, MeasureMode width_mode, float height,
                               MeasureMode height_mode, float min_width, float min_height,
                               float max_width, float max_height) {
  constexpr float kInfinity = std::numeric_limits<float>::infinity();
  // An undefined side has no bound, whatever numbers came with it: an undefined width with a
  // height of 40 is measured as infinity by 40.
  if (width_mode == MeasureMode::Undefined) min_width = 0, width = max_width = kInfinity;
  if (height_mode == MeasureMode::Undefined) min_height = 0, height = max_height = kInfinity;
  const Size size = HostOf(node).measurable_->MeasureContent(
      {min_width, min_height}, {width, height}, width_mode, height_mode, {max_width, max_height});
  return {size.width, size.height};
}

float YogaNode::Baseline(NodePtr node, float width, float height) {
  return HostOf(node).measurable_->GetDistanceToBaseline(width, height);
}

// --- Fixed boxes ---

PositionFixedReplacer& YogaNode::EnsurePositionFixedReplacer() {
  // Made on first use, then kept in replacer_ and given out again.
  if (!replacer_) replacer_ = base::MakeRefCounted<PositionFixedReplacer>(*this);
  return *replacer_;
}

PositionFixedReplacer::PositionFixedReplacer(YogaNode& node) : YogaNode(*node.chain()) {
  // An absolute position takes it out of the flow, so it claims no room among its siblings.
  BONodeStyleSetPosition(bo_node(), KeywordByte(bo::Position::Absolute).value());
}

void PositionFixedReplacer::OnMounted() {
  slots().Call<Slot::kSetReplacerHook>(
      object(), this, +[](Peer) {});
}

}  // namespace tarnwell
