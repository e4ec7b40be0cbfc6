#include "framework/scroll/scroll_target.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "framework/render/layout_node.h"
#include "framework/scroll/section.h"
#include "framework/scroll/sticky.h"

namespace framework {

namespace {

// Scripts have put it there since the last layout, from elsewhere or as a new one.
bool WasMoved(const RenderObject& row) {
  const auto* node = dynamic_cast<const RenderLayoutNode*>(&row);
  return node && node->layout().was_moved;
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

// The view follows the first row in sight that no script has put elsewhere, unless its box shows
// another row by now.
void ScrollTarget::Begin(bool has_sections) {
  anchors_.clear();
  length_ = content_.main().content();
  // The rows of a list that was turned round still lie the other way.
  const bool is_reversed = content_.props.reverse;
  if (std::exchange(was_reversed_, is_reversed) != is_reversed) return;
  const bool may_stay =
      content_.main().offset() > 0 && (content_.props.scroll_anchoring || has_sections);
  if (may_stay || holds_) AddAnchors(content_.view.children());
  // Who holds the position may have put all rows there anew. Those that weren't moved come first.
  std::ranges::stable_partition(anchors_,
                                [](const Anchor& anchor) { return !WasMoved(*anchor.row); });
}

// Rows of sections are rows, too. So are the boxes in one that takes most of the window, for many
// pages have some around their rows. In smaller ones, words may lie in the middle of their row, and
// move when that gets higher.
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
      AddAnchors(section->SeenRows());
    } else if (const auto* box = dynamic_cast<const RenderLayoutNode*>(row);
               box && length > smallest) {
      AddAnchors(box->Boxes(), length);
    }
    // What fills the box around it, as a background does, says no more than that one.
    if (anchors_.size() == before && length < whole) anchors_.push_back({row, start - seen});
  }
}

// What stands apart from the rows, or sticks, doesn't move with what one reads. Who has a row put
// elsewhere goes on reading those around it.
bool ScrollTarget::CanStay(const RenderObject& row) const {
  return content_.LengthOf(row) > 0 && !row.IsGone() && !row.StandsApart() &&
         &row != content_.header && !dynamic_cast<const RenderStickyHeader*>(&row) &&
         (holds_ || !WasMoved(row));
}

// One that was folded away, or ends above the window now, isn't what one reads.
double ScrollTarget::Shift() const {
  const auto anchor = std::ranges::find_if(anchors_, [this](const Anchor& anchor) {
    return content_.Holds(*anchor.row) && IsDisplayed(*anchor.row, &content_.view) &&
           anchor.below + content_.LengthOf(*anchor.row) > 0;
  });
  if (anchor == anchors_.end()) return 0;
  const double shift = content_.StartOf(*anchor->row) - content_.main().offset() - anchor->below;
  return holds_ || !ShowsAnother(*anchor->row, shift) ? shift : 0;
}

// A page may build only those rows of a long list that are seen, and leave room for the others: by
// padding or margins, by empty boxes, by where a box lies. As one scrolls, it moves room from
// behind its rows to before them, and mostly shows the next ones in the same boxes. Who followed
// such a box would run away from the finger. What else comes and goes above makes all longer or
// shorter by as much, or happens where nobody has left that much room.
bool ScrollTarget::ShowsAnother(const RenderObject& row, double shift) const {
  constexpr double kRounding = 1;
  const double growth = shift < 0 ? length_ - content_.length() : content_.length() - length_;
  if (growth > std::abs(shift) - kRounding) return false;
  for (const RenderObject* box = &row; box != &content_.view;) {
    box = box->parent();
    if (HasRoom(*box, std::abs(shift))) return true;
  }
  return false;
}

// For more than a window of rows. Gaps shorter than what the page has moved are those that rows
// leave between each other.
bool ScrollTarget::HasRoom(const RenderObject& box, double moved) const {
  const bool horizontal = content_.IsHorizontal();
  const double view = content_.main().view();
  const double whole = &box == &content_.view ? content_.length() : content_.LengthOf(box);
  std::vector<std::pair<double, double>> parts;  // where they begin and end
  double taken = 0;                              // also by those that are shown elsewhere
  for (const RenderObject* part = box.first_child(); part; part = part->next_sibling()) {
    if (part->IsGone()) continue;
    const double start = horizontal ? part->place().x : part->place().y;
    const double length = content_.LengthOf(*part);
    const auto* node = length > view ? dynamic_cast<const RenderLayoutNode*>(part) : nullptr;
    if (node && node->IsEmpty() && length < whole) return true;
    parts.emplace_back(start, start + length);
    if (!part->StandsApart()) taken += length;
  }
  // Of their own rows, these only have those that were near. But each row knows its margins.
  if (dynamic_cast<const RenderSection*>(&box)) return false;
  const auto* row = dynamic_cast<const RenderLayoutNode*>(&box);
  const double margins = row ? row->Margins(horizontal) : 0;
  double room = 0, filled = 0;
  std::ranges::sort(parts);
  parts.emplace_back(whole, whole);
  for (const auto& [start, end] : parts) {
    const double gap = std::min(start, whole) - filled;  // Some parts lie beyond the box.
    if (gap >= moved) room += gap;
    filled = std::max(filled, end);
  }
  return margins + std::min(room, whole - taken) > view;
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
