#include "framework/render/layout_node.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include "framework/box/decorated_box.h"
#include "framework/pages/page_stack.h"
#include "framework/render/mapping.h"
#include "framework/render/painter.h"
#include "framework/render/rects.h"
#include "framework/scroll/late_list.h"
#include "framework/scroll/scroll_view.h"
#include "framework/window.h"

namespace framework {

namespace {

constexpr double kUnbounded = std::numeric_limits<double>::infinity();

}  // namespace

// ---- Connector ------------------------------------------------------------------------------

RenderConnector::RenderConnector(bool has_z_index, const Children& children)
    : RenderObject(LayoutRole::kConnector), has_z_index_(has_z_index) {
  SetChildren(children);
}

void RenderConnector::SetHasZIndex(bool has_z_index) {
  has_z_index_ = has_z_index;
  order_.Clear();
  MarkContentChanged();
}

void RenderConnector::ChildrenChanged() {
  order_.Clear();
  RenderObject::ChildrenChanged();
}

Neighbours& RenderConnector::InOrder() const {
  if (!order_.IsEmpty()) return order_;
  Children nodes = children();
  if (has_z_index_) {
    std::ranges::stable_sort(nodes, {}, [](const RenderObject* node) {
      return static_cast<const RenderLayoutNode*>(node)->z_index();
    });
  }
  order_.Put(nodes);
  return order_;
}

engine::Rect RenderConnector::FindReach() {
  if (HasOrder()) return InOrder().Reach();
  RenderObject* child = first_child();
  return child ? child->Reach().Shift(ToFloats(child->place())) : engine::Rect();
}

// Handlers may take some of them out meanwhile.
void RenderConnector::Paint(Painter& painter) {
  if (!HasOrder()) return RenderObject::Paint(painter);
  for (RenderObject* node : InOrder().SeenBy(painter)) {
    if (node->parent() == this) painter.Paint(*node, node->place());
  }
}

bool RenderConnector::HitTest(HitPath& path, Point point) const {
  if (!HasOrder()) return RenderObject::HitTest(path, point);
  return InOrder().HasHit(
      [&](const RenderObject* node) { return HitTestChild(path, *node, point); });
}

// ---- Layout ---------------------------------------------------------------------------------

RenderLayoutNode::RenderLayoutNode(Peer peer, const LayoutNodeState& state, RenderObject* content,
                                   RenderObject* first_child)
    : RenderObject(LayoutRole::kNode),
      peer_(peer),
      layout_(state.layout),
      matrix_(state.matrix),
      content_(content),
      origin_(state.origin),
      pointer_events_(state.pointer_events),
      will_change_(state.will_change),
      is_part_(state.is_part),
      listener_option_(state.listener_option) {
  if (layout_) ReadWhetherItTakesPlace();
  is_visible_ = state.visible;
  if (state.intersection.has_listener) {
    observation_ = std::make_unique<Observation>(state.intersection);
  }
  if (RenderObject* child = first_child ? first_child : content) Insert(*child, nullptr);
}

void RenderLayoutNode::Visit(vm::Visitor& visitor) const {
  RenderObject::Visit(visitor);
  visitor.Visit(content_);
}

void RenderLayoutNode::Layout(Size size) {
  vm::CallHandler(YogaCalculateLayout, peer_, size.width, size.height);
  ReadBoxes();
}

float RenderLayoutNode::LayoutPart(const VisiblePart& part) {
  if (part.horizontal) {
    vm::CallHandler(YogaCalculateLayout, peer_, kUnbounded, part.across);
  } else {
    vm::CallHandler(YogaCalculateLayout, peer_, part.across, kUnbounded);
  }
  ReadBoxes();
  if (IsGone() || StandsApart()) return 0;
  return (part.horizontal ? layout_->width : layout_->height) + Margins(part.horizontal);
}

void RenderLayoutNode::PutAt(Point start) {
  SetPlace({start.x + layout_->left, start.y + layout_->top});
  layout_->was_moved = false;
}

// Handlers may take nodes out meanwhile; those stay with the window until the next frame.
void RenderLayoutNode::ReadBoxes() {
  if (layout_->reports_layout) LayoutFinishedPending();  // Only then it has its place.
  ReadSize();
  std::vector<RenderLayoutNode*> changed{this};
  while (!changed.empty()) {
    RenderLayoutNode& node = *changed.back();
    changed.pop_back();
    node.layout_changed_ = false;
    if (!node.content_ || node.content_->role_ != LayoutRole::kConnector) continue;
    node.content_->ForEachChild([&](RenderObject& child) {
      auto& inner = static_cast<RenderLayoutNode&>(child);
      inner.PutAt({0, 0});
      inner.ReadSize();
      if (inner.layout_changed_) changed.push_back(&inner);
    });
  }
}

void RenderLayoutNode::ReadSize() {
  // PutAt would be too early: lists may place their rows before a scroll view asks for these.
  layout_->new_place = layout_->new_room = layout_->has_new_position = 0;
  ReadWhetherItTakesPlace();
  const bool is_gone = layout_->display_none != 0 || layout_->width < 0;
  if (std::exchange(is_gone_, is_gone) != is_gone) MarkContentChanged();
  if (is_gone_) return;
  const bool is_new = !std::exchange(was_read_, true);
  const bool has_new_insets = std::exchange(insets_, layout_->insets) != layout_->insets;
  if (!SetSize({layout_->width, layout_->height}) && !is_new && !has_new_insets) return;
  LayOutChildren(size());
  // What measures itself leaves room for border and padding, in a box that may be as large as ever.
  for (RenderObject* object = has_new_insets ? first_child() : nullptr; object;
       object = object->first_child()) {
    object->MarkNeedsPaint();
  }
}

void RenderLayoutNode::DescendantLayoutChanged() { layout_changed_ = true; }

void RenderLayoutNode::ReadWhetherItTakesPlace() {
  stands_apart_ = layout_->is_absolute_row;
  is_hidden_ = layout_->display_none != 0;
}

// A list leaves far rows as they were. But an empty one is room that scripts make for others, which
// lie elsewhere now.
void RenderLayoutNode::StyleChanged() {
  ReadWhetherItTakesPlace();
  if (IsEmpty()) {
    layout_->new_room = kBothWays;
    if (auto* section = dynamic_cast<RenderSection*>(parent())) section->AskFor(*this);
  }
  MarkNeedsLayout();
}

// ---- Painting and touching ------------------------------------------------------------------

TransformationMatrix RenderLayoutNode::MatrixAroundOrigin() const {
  TransformationMatrix matrix;
  if (!matrix_) return matrix;
  std::memcpy(matrix.m, matrix_, sizeof(matrix.m));
  if (matrix.IsIdentity()) return matrix;
  const double x = origin_.x + (origin_.alignment_x + 1) / 2 * size().width;
  const double y = origin_.y + (origin_.alignment_y + 1) / 2 * size().height;
  TransformationMatrix result;
  result.Translate3d(x, y, 0);
  result.Multiply(matrix);
  result.Translate3d(-x, -y, 0);
  // What is in the box lies flat in it, for touches as for the eye.
  for (int i = 0; i < 4; ++i) result.m[2][i] = result.m[i][2] = i == 2;
  return result;
}

// Who moves it asks for few frames as long as nobody sees it, so the next one is asked for here.
void RenderLayoutNode::TellSeen() const {
  layout_->new_room = 0;  // Transforms need no layout.
  if (std::exchange(layout_->awaits_paint, false)) window().NeedsFrame();
}

void RenderLayoutNode::Paint(Painter& painter) {
  TellSeen();
  RenderObject::Paint(painter);
}

// At rest it lies on whole pixels, and all in it is sharp. On its way that would be a row of little
// jumps, so there its content is put together on whole pixels and then moved on by the rest.
int RenderLayoutNode::PushLayer(ui::Ref<ui::SceneBuilder> scene) const {
  TellSeen();
  TransformationMatrix matrix = MatrixAroundOrigin();
  const Point rest = PutOnPixels(matrix, window().pixel_ratio());
  int pushed = 0;
  if (!matrix.IsIdentity()) {
    ui::SceneBuilder_pushTransformHandle(scene, ui::Make<ui::EngineLayer>(), matrix);
    ++pushed;
  }
  if (motion_ && motion_->glides && IsMoreThanRounding(rest)) {
    TransformationMatrix move;
    move.Translate3d(rest.x, rest.y, 0);
    const auto filter = ui::Make<ui::ImageFilter>();
    ui::ImageFilter_Create(filter);
    ui::ImageFilter_initMatrix(filter, move, engine::ImageQuality::kLinear);
    ui::SceneBuilder_pushImageFilter(scene, ui::Make<ui::EngineLayer>(), filter, {0, 0});
    ++pushed;
  }
  return pushed;
}

// The second change in a short time is a movement, if somebody sees it.
void RenderLayoutNode::TransformChanged() {
  if (layout_->awaits_paint) return MarkLayerChanged();
  constexpr TimeDelta kPause = std::chrono::milliseconds(100);
  if (!motion_) {
    motion_ = std::make_unique<Motion>();
  } else if (!std::exchange(motion_->is_listed, true)) {
    window().motions().Add(*this);
  }
  motion_->ends.Set(*this, kPause);
  MarkLayerChanged();
}

bool RenderLayoutNode::Animate(TimePoint) {
  if (!motion_ || !motion_->ends.Rings()) return false;
  if (std::exchange(motion_, nullptr)->is_listed) {
    window().motions().Remove(*this);
    MarkLayerChanged();
  }
  return false;
}

void RenderLayoutNode::ToParent(TransformationMatrix& matrix) const {
  RenderObject::ToParent(matrix);
  if (matrix_) matrix.Multiply(MatrixAroundOrigin());
}

// Whether the element is seen there, or would be if it had a colour.
bool RenderLayoutNode::Covers(Point point) const {
  if (!Contains(point)) return false;
  for (const RenderObject* object = first_child();
       object && object != content_ && !dynamic_cast<const RenderLayoutNode*>(object);
       object = object->first_child()) {
    if (const auto* box = dynamic_cast<const RenderDecoratedBox*>(object))
      return box->Covers(point);
  }
  return true;
}

bool RenderLayoutNode::HitTest(HitPath& path, Point point) const {
  const size_t before = path.size();
  const bool may_be_hit = pointer_events_ != PointerEvents::kNone && is_visible_;
  // Words, fields and the like are the node itself; only the nodes among them are others.
  const auto is_node = [](const HitPath::Entry& entry) {
    return dynamic_cast<const RenderLayoutNode*>(entry.object) != nullptr;
  };
  const bool hits_content =
      RenderObject::HitTest(path, point) &&
      (may_be_hit || std::any_of(path.entries().begin() + static_cast<std::ptrdiff_t>(before),
                                 path.entries().end(), is_node));
  if (!hits_content && !(may_be_hit && Covers(point))) {
    path.Shrink(before);
    return false;
  }
  path.Add(*this, point);
  return true;
}

void RenderLayoutNode::SetMatrix(const double* matrix) {
  const bool kept_layer = KeepsLayer();
  matrix_ = matrix;
  kept_layer == KeepsLayer() ? MarkLayerChanged() : MarkContentChanged();
}

void RenderLayoutNode::SetOrigin(TransformOrigin origin) {
  origin_ = origin;
  MarkLayerChanged();
}

// Scripts often decide it when a touch has begun: then it counts for that one, too.
void RenderLayoutNode::SetListenerOption(bool option) {
  listener_option_ = option;
  if (option) window().pointers().KeepWithin(*this);
}

void RenderLayoutNode::SetVisible(bool visible) {
  if (std::exchange(is_visible_, visible) == visible) return;
  // The wrappers' finished contents were made without the pictures, or with them.
  for (RenderObject* object = this; object; object = object->first_child()) {
    object->MarkContentChanged();
    if (object->role_ == LayoutRole::kConnector) return;
  }
}

bool IsDisplayed(const RenderObject& object, const RenderObject* below) {
  for (const RenderObject* above = &object; above && above != below; above = above->parent()) {
    if (above->IsGone() && !dynamic_cast<const Page*>(above)) return false;
  }
  return true;
}

NativeRect RenderLayoutNode::BoundingClientRect() {
  LayOutRowsAround({this}, window().pages());
  if (!IsIn(window().pages())) return {};  // It was removed, or its list isn't displayed.
  if (!IsDisplayed(*this)) return {};      // It keeps its last size.
  return ToNative(InWindow({0, 0, size().width, size().height}));
}

void RenderLayoutNode::LayoutFinishedPending() {
  if (!std::exchange(has_to_report_, true)) window().ReportBox(*this);
}

void RenderLayoutNode::Attached() {
  if (has_to_report_) window().ReportBox(*this);
  if (observation_) window().intersections().Add(*this);
}

void RenderLayoutNode::SetIntersectionListener(const IntersectionOptions& options) {
  observation_ = options.has_listener ? std::make_unique<Observation>(options) : nullptr;
  if (!observation_ || !attached()) return;
  window().intersections().Add(*this);
  window().NeedsFrame();
}

// In the content of the element around it, through the parts of that one which have no box.
Point RenderLayoutNode::PlaceInParent() const {
  Point place;
  const RenderObject* object = this;
  do {
    const RenderObject* around = object->parent();
    if (!around) break;
    const Point own = around->PlaceAtRest(*object);
    place = {place.x + own.x, place.y + own.y};
    object = around;
  } while (object->role_ == LayoutRole::kWrapper && !dynamic_cast<const RenderScrollView*>(object));
  return place;
}

void RenderLayoutNode::ReportBox() {
  has_to_report_ = false;
  const NativeRect box = BoundingClientRect();
  const Point place = PlaceInParent();
  layout_->row_left = static_cast<float>(place.x - layout_->left);
  layout_->row_top = static_cast<float>(place.y - layout_->top);
  vm::CallHandler(OnLayoutFinished, peer_, box.left, box.top, box.width, box.height);
}

// ---- Slots ----------------------------------------------------------------------------------

void DeclareLayoutNode(Slots& slots) {
  slots.On<Slot::kMountYogaNode, [](Peer peer, const LayoutNodeState& state, RenderObject* content,
                                    RenderObject* first_child) {
    return std::make_unique<RenderLayoutNode>(peer, state, content, first_child);
  }>();
  slots.On<Slot::kSetYogaMatrixData, &RenderLayoutNode::SetMatrix>();
  slots.On<Slot::kYogaTransformChanged, &RenderLayoutNode::TransformChanged>();
  slots.On<Slot::kGetBoundingClientRect, &RenderLayoutNode::BoundingClientRect>();
  slots.On<Slot::kSetPointerEvents, &RenderLayoutNode::SetPointerEvents>();
  slots.On<Slot::kSetListenerOption, &RenderLayoutNode::SetListenerOption>();
  slots.On<Slot::kSetTransformOrigin, &RenderLayoutNode::SetOrigin>();
  slots.On<Slot::kSetVisibility, &RenderLayoutNode::SetVisible>();
  slots.On<Slot::kDescendantLayoutChanged, &RenderLayoutNode::DescendantLayoutChanged>();
  slots.On<Slot::kSetIntersectionListener, &RenderLayoutNode::SetIntersectionListener>();
  slots.On<Slot::kLayoutFinishedPending, &RenderLayoutNode::LayoutFinishedPending>();
  slots.On<Slot::kMarkRenderObjectNeedsLayout, &RenderLayoutNode::StyleChanged>();
  slots.On<Slot::kAdoptChild, &RenderObject::AdoptChild>();

  slots.On<Slot::kMountYGConnector, [](bool has_z_index, ListOf<RenderLayoutNode> nodes) {
    Children children;
    children.assign(nodes.begin(), nodes.end());
    return std::make_unique<RenderConnector>(has_z_index, children);
  }>();
  slots.On<Slot::kConnectorAppendChild,
           [](RenderConnector& connector, bool has_z_index, RenderLayoutNode& child) {
             connector.SetHasZIndex(has_z_index);
             connector.Insert(child, nullptr);
           }>();
  slots.On<Slot::kConnectorInsertChild, [](RenderConnector& connector, bool has_z_index,
                                           RenderLayoutNode& child, RenderLayoutNode& before) {
    connector.SetHasZIndex(has_z_index);
    connector.Insert(child, &before);
  }>();
  slots.On<Slot::kConnectorRemoveChild,
           [](RenderConnector& connector, bool has_z_index, RenderLayoutNode& child) {
             connector.SetHasZIndex(has_z_index);
             connector.Remove(child);
           }>();
  slots.On<Slot::kConnectorUpdateChildren,
           [](RenderConnector& connector, bool has_z_index, ListOf<RenderLayoutNode> nodes) {
             connector.SetHasZIndex(has_z_index);
             Children children;
             children.assign(nodes.begin(), nodes.end());
             connector.SetChildren(children);
           }>();
  slots.On<Slot::kConnectorZIndexChanged, &RenderConnector::SetHasZIndex>();
}

}  // namespace framework
