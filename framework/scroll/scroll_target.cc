#include "framework/scroll/scroll_target.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <utility>

#include "framework/render/layout_node.h"
#include "framework/scroll/section.h"
#include "framework/scroll/sticky.h"

namespace framework {

namespace {

constexpr std::chrono::milliseconds kAnswerTime(300);

// Scripts have put it here since the last layout, from elsewhere or as a new one.
bool WasMoved(const RenderObject* row) {
  const auto* node = dynamic_cast<const RenderLayoutNode*>(row);
  return node && node->layout().was_moved;
}

// Whether none has come to either end, as in a log that drops its oldest lines. Lists build their
// rows by themselves.
bool HasOldRows(const RenderObject& box) {
  return !dynamic_cast<const RenderSection*>(&box) && !WasMoved(box.first_child()) &&
         !WasMoved(box.last_child());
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

void ScrollTarget::Begin(bool has_sections) {
  anchors_.clear();
  length_ = content_.main().content();
  // The rows of a list that was turned round still lie the other way.
  const bool is_reversed = content_.props.reverse;
  if (std::exchange(was_reversed_, is_reversed) != is_reversed) return;
  const bool may_stay =
      content_.main().offset() > 0 && (content_.props.scroll_anchoring || has_sections);
  if (may_stay || holds_) AddAnchors(content_.view.children());
  // Long lists that a page builds by itself often show other rows in the same boxes. As soon as it
  // hears of scrolling it makes more room before these, and less behind them.
  may_be_reused_ = !holds_ && !anchors_.empty() && TimePoint::Now() - told_at_ < kAnswerTime &&
                   HasOldRows(*anchors_.front().row->parent());
}

// Rows of sections are rows, too. So are the boxes in one that takes most of the window, for many
// pages have some around their rows. In smaller ones, words may lie in the middle of their row, and
// move when that gets higher. In one that a transform moves, rows may have gone to make up for it.
void ScrollTarget::AddAnchors(const Children& rows, double whole) {
  if (rows.empty()) return;
  const Point around = content_.PlaceOf(*rows.front()->parent());  // found once for thousands
  const double seen = content_.main().offset(), view = content_.main().view();
  const double smallest = holds_ ? 0 : view / 2;
  for (const RenderObject* row : rows) {
    const Point place{around.x + row->place().x, around.y + row->place().y};
    const double start = content_.StartAt(place, *row), length = content_.LengthOf(*row);
    if (start + length <= seen || start >= seen + view || !CanStay(*row)) continue;
    const size_t before = anchors_.size();
    if (const auto* section = dynamic_cast<const RenderSection*>(row)) {
      Children seen_rows = section->SeenRows();
      std::erase_if(seen_rows, [&](const RenderObject* row) { return !section->StillHas(*row); });
      AddAnchors(seen_rows);
    } else if (const auto* box = dynamic_cast<const RenderLayoutNode*>(row);
               box && length > smallest && !box->motion()) {
      AddAnchors(box->Boxes(), length);
    }
    // What fills the box around it, as a background does, says no more than that one.
    if (anchors_.size() == before && length < whole) anchors_.push_back({row, start - seen});
  }
}

// What stands apart from the rows, or sticks, doesn't move with what one reads. Who puts a row
// elsewhere goes on reading those around it.
bool ScrollTarget::CanStay(const RenderObject& row) const {
  return content_.LengthOf(row) > 0 && !row.StandsApart() && &row != content_.header &&
         !dynamic_cast<const RenderStickyHeader*>(&row) && (holds_ || !WasMoved(&row));
}

// One that was folded away, or ends above the window now, isn't what one reads.
double ScrollTarget::Shift() const {
  const auto anchor = std::ranges::find_if(anchors_, [this](const Anchor& anchor) {
    return content_.Holds(*anchor.row) && IsDisplayed(*anchor.row, &content_.view) &&
           anchor.below + content_.LengthOf(*anchor.row) > 0;
  });
  if (anchor == anchors_.end()) return 0;
  const double shift = content_.StartOf(*anchor->row) - content_.main().offset() - anchor->below;
  const double length = content_.IsHorizontal() ? content_.size.width : content_.size.height;
  // What comes above makes all longer by as much, but for rounding.
  return may_be_reused_ && (length - length_) / shift < 0.99 ? 0 : shift;
}

// ---- In the layout --------------------------------------------------------------------------

void ScrollTarget::Reach(bool is_new) {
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
  ReachRow();
}

// The row may have come with the same tick.
void ScrollTarget::ReachRow() {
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
    anchors_ = {{wanted.row, start - axis.offset()}};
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
}

}  // namespace framework
