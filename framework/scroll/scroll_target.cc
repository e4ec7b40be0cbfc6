#include "framework/scroll/scroll_target.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "framework/render/layout_node.h"
#include "framework/scroll/section.h"
#include "framework/scroll/sticky.h"

namespace framework {

namespace {

// With what scripts have done to it since the last layout; nothing to those without a style.
const LayoutRecord& LayoutOf(const RenderObject& row) {
  static const LayoutRecord untouched;
  const auto* node = dynamic_cast<const RenderLayoutNode*>(&row);
  return node ? node->layout() : untouched;
}

// Its neighbours may close up or make way. What has come from elsewhere had none here.
bool LeavesPlace(const RenderObject& row) {
  return LayoutOf(row).has_new_position && !LayoutOf(row).was_moved;
}

}  // namespace

// ---- What scripts want ----------------------------------------------------------------------

// Each way for itself: scripts may set both in one tick, one after the other.
void ScrollTarget::MoveTo(Point place, bool animated, double seconds, Utf8 easing) {
  const auto move = [&](Axis& axis, double to, double& jump) {
    if (std::isnan(to)) return;
    if (&axis == &content_.main()) {
      row_.reset();
      Leave();
    }
    axis.Stop();
    jump = animated ? NAN : to;
    if (!animated) return content_.view.MarkNeedsLayout();
    content_.is_drag = false;
    axis.EaseTo(to, seconds, easing);
  };
  is_by_attribute_ = false;
  move(content_.x, place.x, place_.x);
  move(content_.y, place.y, place_.y);
  content_.view.StartAnimating();
}

void ScrollTarget::SetAttribute(Point place) {
  MoveTo(place);
  is_by_attribute_ = true;
}

void ScrollTarget::MoveTo(const RenderObject& row, const ScrollIntoViewOptions& options) {
  Leave();
  row_ = {&row, options};
  content_.view.MarkNeedsLayout();
}

// As after a jump, rows at the end may still be on their way.
void ScrollTarget::Arrive(const Axis& axis, double goal) {
  if (&axis != &content_.main() || row_ || !(goal > axis.offset())) return;
  beyond_end_ = goal;
  content_.view.MarkNeedsLayout();
}

// ---- What one sees stays --------------------------------------------------------------------

// The view goes along with the first row in sight that no script has put elsewhere. Where scripts
// have also moved the box around that row, or taken out one before it to drag it, the view goes no
// further than that one has gone. For pages that build only those rows of a long list that are seen
// show the next ones in the same boxes: who followed one of these would run away from the finger.
// And where a row is taken out, the next ones close up. But new rows that make all longer count: a
// list may give up the room of its spinner as older messages come.
void ScrollTarget::Begin(bool has_sections) {
  anchors_.clear();
  came_.clear();
  length_ = content_.length();
  // The rows of a list that was turned round still lie the other way.
  const bool is_reversed = content_.props.reverse;
  if (std::exchange(was_reversed_, is_reversed) != is_reversed) return;
  const double seen = content_.main().offset();
  const bool may_stay = seen > 0 && (content_.props.scroll_anchoring || has_sections);
  if (may_stay || holds_) {
    AddAnchors(content_.view.children(), INFINITY, {&content_.view, -seen});
  }
  // Who holds the position may have put all rows there anew. Those that weren't moved come first.
  std::ranges::stable_partition(
      anchors_, [this](const Anchor& anchor) { return !WasMoved(*anchor.row.row); });
}

// Rows of sections are rows, too. So are the boxes in one that takes most of the window, for many
// pages have some around their rows. In smaller ones, words may lie in the middle of their row, and
// move when that gets higher.
void ScrollTarget::AddAnchors(const Children& rows, double whole, Edge limit, bool is_led) {
  if (rows.empty()) return;
  is_led |= MakesRoom(*rows.front()->parent());
  const Point around = content_.PlaceOf(*rows.front()->parent());  // found once for thousands
  const double seen = content_.main().offset(), view = content_.main().view();
  const double smallest = holds_ ? 0 : view / 2;
  for (const RenderObject* row : rows) {
    if (is_led && LayoutOf(*row).was_moved) came_.push_back(row);
    const Point place{around.x + row->place().x, around.y + row->place().y};
    const double start = content_.StartAt(place, *row), length = content_.LengthOf(*row);
    if (start + length <= seen || start >= seen + view) continue;
    if (!is_led && length > 0 && LeavesPlace(*row)) {
      limit = AnchorAt(*row, start - seen).limit;
      is_led = true;
    }
    if (!CanStay(*row)) continue;
    Anchor anchor = AnchorAt(*row, start - seen);
    if (is_led) {
      anchor.limit = limit;
      anchor.came = came_.size();
    }
    const size_t before = anchors_.size();
    if (const auto* section = dynamic_cast<const RenderSection*>(row)) {
      AddAnchors(section->SeenRows(), INFINITY, anchor.limit, is_led);
    } else if (const auto* node = dynamic_cast<const RenderLayoutNode*>(row);
               node && length > smallest) {
      AddAnchors(node->Boxes(), length, anchor.limit, is_led || HasNewRoom(*row));
    }
    // What fills the box around it, as a background does, says no more than that one.
    if (anchors_.size() == before && length < whole) anchors_.push_back(anchor);
  }
}

// From elsewhere, as a new one, or by its style, as one that is dragged.
bool ScrollTarget::WasMoved(const RenderObject& row) const {
  const LayoutRecord& layout = LayoutOf(row);
  return layout.was_moved || layout.has_new_position || (layout.new_place & way());
}

// Its margins, padding or transform have moved what is in it. An empty one, which only takes room,
// has this mark after any change of its box.
bool ScrollTarget::HasNewRoom(const RenderObject& box) const {
  return LayoutOf(box).new_room & way();
}

// Empty boxes take the place of rows: one above what is seen and one below get longer or shorter.
// Pictures that are on their way are shorter than the window.
bool ScrollTarget::MakesRoom(const RenderObject& rows) const {
  bool is_long = false, is_above = false, is_below = false;
  for (const RenderObject* row = rows.first_child(); row; row = row->next_sibling()) {
    if (!HasNewRoom(*row) || !static_cast<const RenderLayoutNode*>(row)->IsEmpty()) continue;
    is_long |= content_.LengthOf(*row) > content_.main().view();
    (content_.StartOf(*row) < content_.main().offset() ? is_above : is_below) = true;
  }
  return is_long && is_above && is_below;
}

// What stands apart from the rows, or sticks, doesn't move with what one reads. Who has a row put
// elsewhere goes on reading those around it.
bool ScrollTarget::CanStay(const RenderObject& row) const {
  return content_.LengthOf(row) > 0 && !row.IsGone() && !row.StandsApart() &&
         &row != content_.header && !dynamic_cast<const RenderStickyHeader*>(&row) &&
         (holds_ || !WasMoved(row));
}

double ScrollTarget::MarginBefore(const RenderObject& row) const {
  const auto* node = dynamic_cast<const RenderLayoutNode*>(&row);
  if (!node) return 0;
  const EdgeInsets& margins = node->layout().margins;
  const bool reversed = content_.props.reverse;
  if (content_.IsHorizontal()) return reversed ? margins.right : margins.left;
  return reversed ? margins.bottom : margins.top;
}

double ScrollTarget::LengthOfNew(size_t count) const {
  double length = 0;
  for (size_t i = 0; i < count; ++i) {
    const RenderObject& row = *came_[i];
    if (!content_.Holds(row) || !row.TakesPlace()) continue;
    length += content_.LengthOf(row) +
              static_cast<const RenderLayoutNode&>(row).Margins(content_.IsHorizontal());
  }
  return length;
}

// One that was folded away, or ends above the window now, isn't what one reads.
double ScrollTarget::Shift() const {
  const auto anchor = std::ranges::find_if(anchors_, [this](const Anchor& anchor) {
    const auto& [row, below] = anchor.row;
    return content_.Holds(*row) && IsDisplayed(*row, &content_.view) &&
           below + content_.LengthOf(*row) > 0;
  });
  if (anchor == anchors_.end()) return 0;
  const double seen = content_.main().offset();
  const auto& [row, limit, came] = *anchor;
  const double shift = content_.StartOf(*row.row) - seen - row.below;
  if (holds_ || !content_.Holds(*limit.row)) return shift;
  const double edge = limit.row == &content_.view
                          ? 0  // also of one that is turned round, however long its rows get
                          : content_.StartOf(*limit.row) - MarginBefore(*limit.row);
  double most = edge - seen - limit.below;
  // Rows that take the place of others make nothing longer, but for some rounding or guessing.
  const double length_of_new = LengthOfNew(came);
  if (content_.length() - length_ > length_of_new / 2) most += length_of_new;
  if (shift * most <= 0) return 0;
  return std::abs(shift) < std::abs(most) ? shift : most;
}

// ---- In the layout --------------------------------------------------------------------------

void ScrollTarget::GoThere(bool is_new) {
  if (std::exchange(is_by_attribute_, false) && content_.props.scroll_with_animation && !is_new &&
      !row_) {
    return MoveTo(place_, true, 0, "ease");
  }
  const auto jump = [&](Axis& axis, double to) {
    if (std::isnan(to)) return;
    content_.is_drag = false;
    axis.MoveTo(axis.Limit(to));
    if (&axis != &content_.main()) return;
    anchors_.clear();
    beyond_end_ = to > axis.offset() ? to : NAN;
  };
  jump(content_.main(), beyond_end_);
  jump(content_.x, place_.x);
  jump(content_.y, place_.y);
  GoToRow();
}

// The row may have come with the same tick.
void ScrollTarget::GoToRow() {
  if (!row_) return;
  Axis& axis = content_.main();
  const WantedRow wanted = *row_;
  if (!content_.Holds(*wanted.row) || (wanted.is_on_its_way && !axis.IsMoving())) {
    return row_.reset();
  }
  const double start = content_.StartOf(*wanted.row);
  const double length = content_.LengthOf(*wanted.row);
  const double view = axis.view(), now = axis.offset(), extent = content_.props.cache_extent;
  const ScrollIntoViewOptions& options = wanted.options;
  using enum RowAlignment;
  const double at_end = start + length - view;
  double target = start;
  if (options.alignment == kEnd) target = at_end;
  if (options.alignment == kCenter) target = (start + at_end) / 2;
  if (options.alignment == kNearest && start >= now) target = at_end;
  if (!std::isnan(options.offset)) target += options.offset;
  if (wanted.is_on_its_way) return axis.Redirect(target);

  const bool is_seen = content_.Shows(*wanted.row);
  const bool is_far = start + length < now - extent || start > now + view + extent;
  if ((options.alignment == kNearest && is_seen) || (options.within_extent && is_far)) {
    return row_.reset();
  }
  content_.is_drag = false;
  if (options.animated) {
    axis.EaseTo(target, 0, "ease");
    row_->is_on_its_way = true;
    content_.view.StartAnimating();
  } else {
    content_.Stop();
    axis.MoveTo(axis.Limit(target));
    anchors_ = {AnchorAt(*wanted.row, start - axis.offset())};
    // The next round only looks where the row has come to lie.
    row_->options.within_extent = false;
    if (options.alignment == kNearest) row_->options.alignment = start < now ? kStart : kEnd;
  }
}

void ScrollTarget::End(bool awaits_rows) {
  if (!awaits_rows) beyond_end_ = NAN;
  place_ = {NAN, NAN};
  if (row_ && !row_->is_on_its_way) row_.reset();
  holds_ = false;
  anchors_.clear();
  came_.clear();
}

}  // namespace framework
