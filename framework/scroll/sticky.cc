/*
 * Lays out headers that stay at the window's edge while their section scrolls by, and the header
 * and body of nested scrolling. LayoutPart() enters a sticky header in the visible part's list and
 * keeps its direction, size and own place. Stick() relies on these, so it has to come after the
 * layout; it shifts the header and notes whether it is stuck, which Tell() then passes on to
 * scripts.
 */
#include "framework/scroll/sticky.h"

#include <algorithm>

namespace framework {

// ---- Sections -------------------------------------------------------------------------------

void RenderStickySection::Visit(vm::Visitor& visitor) const {
  RenderSection::Visit(visitor);
  // Rows that have left the children since the last layout may still be in shown_, and RowAt()
  // hands them out until the next Sync().
  for (const RenderObject* row : shown_) visitor.Visit(row);
}

void RenderStickySection::Sync(Rows& rows) {
  shown_ = children();
  Follow(rows, {shown_.begin(), shown_.end()});
}

// ---- Headers --------------------------------------------------------------------------------

float RenderStickyHeader::LayoutPart(const VisiblePart& part) {
  is_horizontal_ = part.horizontal;
  is_reversed_ = part.reversed;
  // Without a list the header is laid out all the same, but isn't entered anywhere.
  if (part.sticky) part.sticky->push_back(this);
  const RowPadding padding(padding_, is_horizontal_);
  VisiblePart room = part;
  room.across = std::max(0.f, part.across - padding.beside - padding.opposite);
  float length = 0;
  if (RenderObject* child = first_child()) {
    length = child->LayoutPart(room);
    child->PutAt({padding_.left, padding_.top});
  }
  // A header without a child still takes up its padding.
  length += padding.before + padding.behind;
  SetSize(part.BoxOf(length));
  return length;
}

void RenderStickyHeader::Stick(double seen, double section_length) {
  const auto* section = dynamic_cast<const RenderStickySection*>(parent());
  const double length = is_horizontal_ ? size().width : size().height;
  const double own = is_horizontal_ ? own_place_.x : own_place_.y;
  // In a reversed section the distance counts from the far end: with a length of 1000, a header of
  // 40 at 900 starts at 60.
  const double start = is_reversed_ ? section_length - own - length : own;
  const double edge = seen + offset_top();
  double place = edge;
  // With a section of 300, a header of 40 and the edge at 280, a pushed header stops at 260, so 20
  // of it are out of sight. Otherwise it stays at 280 until the edge reaches 300.
  if (!section || section->pushes_header() || edge >= section_length) {
    place = std::min(edge, section_length - length);
  }
  const double way = std::max(0.0, place - start) * (is_reversed_ ? -1 : 1);
  // Counted from its own place, not the present one, so that repeated calls don't add up.
  SetPlace(is_horizontal_ ? Point{own_place_.x + way, own_place_.y}
                          : Point{own_place_.x, own_place_.y + way});
  is_stuck_ = edge > start;
}

void RenderStickyHeader::Tell() {
  // Noted before the call, and without a handler too, so that HasNews() is already false while the
  // script runs.
  told_stuck_ = is_stuck_;
  if (on_stuck_) vm::CallHandler(on_stuck_, peer_, is_stuck_);
}

// ---- Slots ----------------------------------------------------------------------------------

namespace {

// Scrolls away before the body moves.
class RenderNestedHeader final : public RenderObject {
 public:
  explicit RenderNestedHeader(const Children& children) { SetChildren(children); }
};

// Each of its children fills the window, so that a list in it can scroll for itself.
class RenderNestedBody final : public RenderBelowEdge {
 public:
  RenderNestedBody(float offset_top, const Children& children) : RenderBelowEdge(offset_top) {
    SetChildren(children);
  }

  float LayoutPart(const VisiblePart& part) override {
    // With a window of 800 and an offset of 50 each child gets 750, and they start at 0, 750 and
    // so on; the body itself is only as long as one.
    const float length = std::max(0.f, part.length - offset_top());
    const Size room = part.BoxOf(length);
    float start = 0;
    for (RenderObject* child : children()) {
      if (child->parent() != this) continue;
      child->Layout(room);
      child->PutAt(part.horizontal ? Point{start, 0} : Point{0, start});
      start += length;
    }
    SetSize(room);
    return length;
  }
};

}  // namespace

void DeclareSticky(Slots& slots) {
  slots.On<Slot::kMountStickySectionRenderObject,
           [](bool pushes_header, EdgeInsets padding, const Children& rows) {
             return std::make_unique<RenderStickySection>(pushes_header, padding, rows);
           }>();
  slots.On<Slot::kStickySectionSetPushPinnedHeader, &RenderStickySection::SetPushesHeader>();
  DeclareStyle<Slot::kStickySectionSetPadding, &RenderSection::Style::padding>(slots);

  slots.On<Slot::kMountStickyHeaderRenderObject, [](Peer peer, EdgeInsets padding, float offset_top,
                                                    OnPeerBool stuck, RenderObject* child) {
    return std::make_unique<RenderStickyHeader>(peer, padding, offset_top, stuck, child);
  }>();
  slots.On<Slot::kStickyHeaderSetPadding, &RenderStickyHeader::SetPadding>();
  // Calls nothing by itself: a state that was already told isn't news for the new handler.
  slots.On<Slot::kStickyHeaderSetStickOnTopCallback, &RenderStickyHeader::SetStuckCallback>();
  slots.On<Slot::kStickyHeaderSetOffsetTop, &RenderBelowEdge::SetOffsetTop>();

  slots.On<Slot::kMountNestedScrollHeader, [](const Children& children) {
    return std::make_unique<RenderNestedHeader>(children);
  }>();
  slots.On<Slot::kMountNestedScrollBody, [](float offset_top, const Children& children) {
    return std::make_unique<RenderNestedBody>(offset_top, children);
  }>();
}

}  // namespace framework
