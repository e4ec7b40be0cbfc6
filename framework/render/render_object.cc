/*
 * Keeps the tree of render objects and gives each the default way to be laid out, measured,
 * painted and hit. Changes to the tree or to a box set marks that climb to the ancestors and ask
 * the window for layout or a frame; painting later clears the marks for content. Reach is cached
 * on the way and tells what can be skipped. Geometry goes through PlaceChild of the parent and
 * ToParent of the child, so a class that moves its content has to keep these in step with what it
 * composes.
 */
#include "framework/render/render_object.h"

#include <algorithm>

#include "framework/render/layout_node.h"
#include "framework/render/mapping.h"
#include "framework/render/painter.h"
#include "framework/window.h"

namespace framework {

RenderObject::RenderObject() : RenderObject(LayoutRole::kWrapper) {}
// The window is taken once and kept as a reference, so the right one must be current when an
// object is made.
RenderObject::RenderObject(LayoutRole role) : window_(Window::Current()), role_(role) {}

void VisiblePart::Put(RenderObject& row, double start, double length, double box_length,
                      double beside) const {
  if (row.StandsApart()) {
    PutInFirstView(row, box_length);
  } else {
    row.PutAt(PlaceOf(start, length, box_length, beside));
  }
  HoldAcross(row);
}

void VisiblePart::PutInFirstView(RenderObject& row, double box_length) const {
  // The row is placed by the start of the visible content and not by its turn among the others, so
  // it stays in view.
  row.PutAt(PlaceOf(content_start, length, box_length, content_side));
  if (!held || row.IsGone()) return;
  const double start = horizontal ? row.place().x : row.place().y;
  const double end = start + (horizontal ? row.size().width : row.size().height);
  // Measured from the end at which the content begins. In a box of 100 with content_start 10, a
  // row of 40 at 10 ends at 50; reversed, the same row lies at 50, and 100 - 50 is 50 again.
  // Either way `along` becomes at least 40.
  const double in_box = reversed ? box_length - start : end;
  held->along = std::max(held->along, static_cast<float>(in_box - content_start));
}

void VisiblePart::HoldAcross(const RenderObject& row) const {
  if (!held || row.IsGone()) return;
  const double end =
      horizontal ? row.place().y + row.size().height : row.place().x + row.size().width;
  // Only ever grows, so after all rows it fits the widest one.
  held->across = std::max(held->across, static_cast<float>(end - content_side));
}

// ---- The tree -------------------------------------------------------------------------------

Children RenderObject::children() const {
  Children children;
  for (RenderObject* child = first_child_; child; child = child->next_sibling_) {
    children.push_back(child);
  }
  return children;
}

bool RenderObject::IsIn(const RenderObject& other) const {
  // A shortcut: in an object without children there is nothing but itself, so the way up can be
  // spared.
  if (!other.first_child_) return this == &other;
  const RenderObject* object = this;
  while (object && object != &other) object = object->parent_;
  return object != nullptr;
}

void RenderObject::Insert(RenderObject& child, RenderObject* before) {
  if (IsIn(child)) vm::ThrowError("An object can't come to lie in itself.");
  // The child is about to be unlinked and can't mark its own new place, so the sibling after it
  // does.
  if (before == &child) before = child.next_sibling_;
  // A mark that isn't a child here counts as none, and the child goes to the end.
  if (before && before->parent_ != this) before = nullptr;
  // Also when the parent is this one: the child is unlinked before it is linked again, for Link
  // expects a child without links.
  if (child.parent_) child.parent_->Remove(child);
  Link(child, before);
  if (attached_) window_.Came(child);
  ChildrenChanged();
}

void RenderObject::Remove(RenderObject& child) {
  if (child.parent_ != this) return;
  Unlink(child);
  // Told after the unlinking, so the window finds the child without a parent.
  window_.Left(child);
  ChildrenChanged();
}

void RenderObject::SetChildren(const Children& children) {
  // The marks spare a search through the list for each old child. The list must hold no null.
  for (RenderObject* child : children) child->is_listed_ = true;
  for (RenderObject* child = first_child_; child;) {
    // Read first, because Remove clears the link.
    RenderObject* next = child->next_sibling_;
    if (!child->is_listed_) Remove(*child);
    child = next;
  }
  // `at` is the first old child that hasn't had its turn. From A B C to C A: B is removed, C is
  // inserted before A, then A is met at `at` and stays untouched. Children already in order are
  // thus never unlinked.
  RenderObject* at = first_child_;
  for (RenderObject* child : children) {
    child->is_listed_ = false;
    if (child == at) {
      at = at->next_sibling_;
    } else {
      Insert(*child, at);
    }
  }
}

void RenderObject::AdoptChild(RenderObject* child) {
  // The same child again changes nothing, so no layout is asked for.
  if (first_child_ && first_child_ == child) return;
  if (first_child_) Remove(*first_child_);
  if (!child) return;
  Insert(*child, first_child_);
  // The layout engine sees no difference, but the new child has to be given its size.
  if (role_ == LayoutRole::kNode) window_.NeedsLayout(*this);
}

void RenderObject::Link(RenderObject& child, RenderObject* before) {
  child.parent_ = this;
  child.next_sibling_ = before;
  // Without `before` the child follows the last one. A neighbour that is missing on either side
  // means that the parent's own end of the list has to be set instead.
  child.previous_sibling_ = before ? before->previous_sibling_ : last_child_;
  (child.previous_sibling_ ? child.previous_sibling_->next_sibling_ : first_child_) = &child;
  (before ? before->previous_sibling_ : last_child_) = &child;
}

void RenderObject::Unlink(RenderObject& child) {
  (child.previous_sibling_ ? child.previous_sibling_->next_sibling_ : first_child_) =
      child.next_sibling_;
  (child.next_sibling_ ? child.next_sibling_->previous_sibling_ : last_child_) =
      child.previous_sibling_;
  // Cleared last, since the lines above still read these links.
  child.parent_ = child.next_sibling_ = child.previous_sibling_ = nullptr;
}

void RenderObject::ChildrenChanged() {
  MarkNeedsLayout();
  MarkContentChanged();
}

// Without the parent, one held child would outlive the rest of its tree, with dangling links.
void RenderObject::Visit(vm::Visitor& visitor) const {
  visitor.Visit(&window_);
  visitor.Visit(parent_);
  visitor.Visit(first_child_);
  // The previous sibling and the last child need no visit: the parent's first child leads to both.
  visitor.Visit(next_sibling_);
  if (!painted_) return;
  visitor.Visit(painted_->content.layer);
  visitor.Visit(painted_->kept.layer);
  for (const Painted::Picture& painted : painted_->pictures) visitor.Visit(painted.picture);
}

// ---- Boxes ----------------------------------------------------------------------------------

void RenderObject::SetPlace(Point place) {
  if (place.x == place_.x && place.y == place_.y) return;
  place_ = place;
  // The content of the object itself is still good; it is the ancestors that show it elsewhere.
  MarkLayerChanged();
}

bool RenderObject::SetSize(Size size) {
  if (size == size_) return false;
  size_ = size;
  MarkContentChanged();
  return true;
}

void RenderObject::Layout(Size size) {
  SetSize(size);
  LayOutAgain();
}

float RenderObject::LayoutPart(const VisiblePart& part) {
  float length = 0;
  ForEachChild([&](RenderObject& child) {
    if (child.StandsApart()) return;
    // Children of 20 and 30 lie at 0 and 20 and make a length of 50. Each gets the visible part as
    // seen from its own start.
    const float own = child.LayoutPart(part.For(length, 0));
    child.PutAt(part.horizontal ? Point{length, 0} : Point{0, length});
    part.HoldAcross(child);
    length += own;
  });
  SetSize(part.BoxOf(length));
  // Absolute ones lie in the box that the others make.
  ForEachChild([&](RenderObject& child) {
    if (!child.StandsApart()) return;
    child.Layout(size_);
    child.PutAt({0, 0});
    part.HoldAcross(child);
  });
  // Absolute children add nothing to it.
  return length;
}

Rect RenderObject::InParent(const Rect& rect) const {
  TransformationMatrix matrix;
  // The same two steps as one level of ToWindow: first what the parent does to this child, then
  // the child's own place.
  if (parent_) parent_->PlaceChild(matrix, *this);
  ToParent(matrix);
  return BoundsOf(matrix, rect);
}
Rect RenderObject::InWindow(const Rect& rect) const { return BoundsOf(ToWindow(), rect); }
Size RenderObject::PixelSize() const {
  const double ratio = window_.pixel_ratio();
  // The far edge is rounded, with the rest in front of it: at ratio 1 a rest of 0.4 and a width of
  // 10.2 give 11.
  return {static_cast<float>(WholePixels((rest().x + size_.width) * ratio) / ratio),
          static_cast<float>(WholePixels((rest().y + size_.height) * ratio) / ratio)};
}

bool RenderObject::IsVisible() const {
  const RenderObject* object = this;
  while (object && object->role_ != LayoutRole::kNode) object = object->parent_;
  // The nearest layout node, which may be the object itself, decides; where there is none, the
  // object counts as visible.
  return !object || object->is_visible_;
}

void RenderObject::LayOutAgain() { LayOutChildren(size_); }

void RenderObject::LayOutChildren(Size size) {
  ForEachChild([&](RenderObject& child) {
    const EdgeInsets edges = child.Edges();
    // A width of 100 with edges of 10 and 20 leaves 70 at x = 10. Edges wider than the box leave
    // 0, not a negative size.
    child.Layout({std::max(0.f, size.width - edges.left - edges.right),
                  std::max(0.f, size.height - edges.top - edges.bottom)});
    child.PutAt({edges.left, edges.top});
  });
}

EdgeInsets RenderObject::Edges() const {
  return role_ == LayoutRole::kHost ? EdgesOfElement() : EdgeInsets();
}

EdgeInsets RenderObject::EdgesOfElement() const {
  const RenderObject* object = parent_;
  while (object && object->role_ == LayoutRole::kWrapper) object = object->parent_;
  if (!object || object->role_ != LayoutRole::kNode) return {};
  // Only wrappers may lie between; another role on the way gives no insets. The cast relies on
  // kNode standing for a RenderLayoutNode.
  return static_cast<const RenderLayoutNode*>(object)->layout().insets;
}

// ---- Marks ----------------------------------------------------------------------------------

void RenderObject::MarkNeedsLayout() {
  // Below a layout root boxes come from the layout engine, which the root's container has to ask.
  // Who lays out a container is the layout node around it, which gives it its size.
  bool in_engine = role_ == LayoutRole::kNode || role_ == LayoutRole::kConnector;
  for (RenderObject* object = this; object; object = object->parent_) {
    // A host, or a node reached from outside the engine's tree, is where layout can start, so the
    // way up ends here.
    if (object->role_ == LayoutRole::kHost || (object->role_ == LayoutRole::kNode && !in_engine)) {
      return window_.NeedsLayout(*object);
    }
    if (object->role_ != LayoutRole::kNode) continue;
    // A node already marked has passed the word on before. During a layout that isn't relied on,
    // and the walk continues.
    if (object->layout_changed_ && object->attached_ && !window_.is_laying_out()) return;
    object->layout_changed_ = true;
    // Nodes joined by a connector belong to one engine tree. For a node in a connector in a node
    // in a host, both nodes are marked and the host is asked for layout.
    in_engine = object->parent_ && object->parent_->role_ == LayoutRole::kConnector;
  }
}

void RenderObject::MarkNeedsPaint() {
  picture_changed_ = true;
  MarkContentChanged();
}

// An object that isn't painted keeps its mark, so the way up begins at its parent in any case.
void RenderObject::MarkContentChanged() {
  content_changed_ = true;
  MarkLayerChanged();
}

// What is out of sight keeps the mark for its content, for it isn't painted, but its reach was
// asked for. So only those who have lost both have ancestors that have lost both as well.
void RenderObject::MarkLayerChanged() {
  knows_reach_ = false;
  for (RenderObject *object = this, *parent = parent_; parent;
       object = parent, parent = parent->parent_) {
    // Told even if the walk stops right after, for the parent may keep this child's reach apart
    // from its own mark.
    parent->ForgetReachOf(*object);
    if (parent->content_changed_ && !parent->knows_reach_) break;
    parent->content_changed_ = true;
    parent->knows_reach_ = false;
  }
  if (attached_) window_.NeedsFrame();
}

void RenderObject::StartAnimating() { window_.Animate(*this); }
void RenderObject::AnimateAfter(TimeDelta time) { window_.AnimateAfter(*this, time); }

// ---- What is seen ---------------------------------------------------------------------------

// Who is gone isn't asked, for what is in it has never been laid out.
const engine::Rect& RenderObject::Reach() {
  static constexpr engine::Rect kNothing, kEverything = engine::Rect::Largest();
  if (IsGone()) return kNothing;
  if (knows_reach_) return reach_;
  const Window::Deeper deeper(window_);
  // Not remembered, so a later call from higher up can still find the true reach.
  if (!deeper) return kEverything;
  // Set before the children are asked, so that a change in the meantime can clear it again.
  knows_reach_ = true;
  Rect clip;
  // A clip bounds all that is inside, so the children needn't be asked.
  reach_ = ClipsTo(clip) ? ToEdges(clip) : FindReach();
  // Still without the place, which the parent adds when it joins the reach of its children.
  if (KeepsLayer()) reach_ = Through(FromPlace(), reach_);
  // Infinite edges are no number any more when parents move them, and then the page isn't drawn.
  reach_ = reach_.Intersect(kEverything);
  return reach_;
}

engine::Rect RenderObject::FindReach() {
  engine::Rect reach{0, 0, size_.width, size_.height};
  for (RenderObject* child = first_child_; child; child = child->next_sibling_) {
    // A child of 30 at 90 in a box of 100 extends the reach to 120.
    reach = reach.Join(child->Reach().Shift(ToFloats(child->place_)));
  }
  return reach;
}

engine::Rect RenderObject::SeenInside(const engine::Rect& seen) const {
  // The opposite direction of Reach: from the coordinates at the object's place back into its
  // content.
  const engine::Rect inside = SeenThrough(FromPlace(), seen);
  Rect clip;
  return ClipsTo(clip) ? inside.Intersect(ToEdges(clip)) : inside;
}

TransformationMatrix RenderObject::FromPlace() const {
  TransformationMatrix matrix;
  // Cancels the place that ToParent adds, so what remains is what the object does to its content
  // beyond lying there. For a plain object that is nothing.
  matrix.Translate3d(-place_.x, -place_.y, 0);
  ToParent(matrix);
  return matrix;
}

// ---- Painting and hit test ------------------------------------------------------------------

void RenderObject::Paint(Painter& painter) {
  ForEachChild([&](RenderObject& child) { painter.Paint(child, child.place_); });
}

void RenderObject::AddLayers(ui::Ref<ui::SceneBuilder> scene, const engine::Rect& seen) {
  // With the rest as origin, edges in the layer are rounded as they would be without one.
  Painter(scene, seen, rest()).PaintAll(*this);
}

void RenderObject::ToParent(TransformationMatrix& matrix) const {
  matrix.Translate3d(place_.x, place_.y, 0);
}

TransformationMatrix RenderObject::ToWindow() const {
  std::vector<const RenderObject*> path;
  for (const RenderObject* object = this; object; object = object->parent_) path.push_back(object);
  TransformationMatrix matrix;
  // The path was gathered upwards but is multiplied from the root down, since each matrix applies
  // inside those of its ancestors.
  for (; !path.empty(); path.pop_back()) {
    const RenderObject& object = *path.back();
    if (object.parent_) object.parent_->PlaceChild(matrix, object);
    object.ToParent(matrix);
  }
  return matrix;
}

Point RenderObject::FromWindow(Point point) const {
  MapBack(ToWindow(), point);
  return point;
}

Point RenderObject::WayFromWindow(Point way) const {
  TransformationMatrix matrix = ToWindow();
  // A way is a difference between two points, so moving must not count, but scaling does: under a
  // scale of 2 a way of 10 becomes 5.
  matrix.m[3][0] = matrix.m[3][1] = 0;
  MapBack(matrix, way);
  return way;
}

bool RenderObject::HitTestChild(HitPath& path, const RenderObject& child, Point point) const {
  TransformationMatrix matrix;
  child.ToParent(matrix);
  return HitTestAt(path, child, matrix, point);
}

bool RenderObject::HitTestAt(HitPath& path, const RenderObject& child,
                             const TransformationMatrix& matrix, Point point) const {
  const Window::Deeper deeper(window_);
  if (!deeper || child.IsGone()) return false;
  // MapBack changes the point to the child's coordinates; where it can't, the child isn't asked.
  return MapBack(matrix, point) && child.HitTest(path, point);
}

bool RenderObject::HitTest(HitPath& path, Point point) const {
  // From the last child, which is painted in front, and the first hit ends the search. This
  // version adds nothing to the path itself, so an object is hit here only through a child.
  for (const RenderObject* child = last_child_; child; child = child->previous_sibling_) {
    if (HitTestChild(path, *child, point)) return true;
  }
  return false;
}

}  // namespace framework
