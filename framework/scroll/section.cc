/*
 * Lays out rows in one or more columns, as far as possible only those near the visible part.
 * LayoutPart() leads the way: a Pass holds the measures of one layout, LayOutRows() measures rows
 * in rounds, PutRows() gives them their places and FindNearRows() notes which are near. rows_
 * keeps lengths and places by index, and objects_ has the row object at the same index, or null
 * where there is none. Paint() and HitTest() go by near_ and apart_, which the layout fills, so
 * they need one before them.
 */
#include "framework/scroll/section.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "framework/render/layout_node.h"
#include "framework/render/painter.h"
#include "framework/render/walk.h"
#include "framework/scroll/sticky.h"
#include "framework/window.h"

namespace framework {

namespace {

constexpr int kRounds = 10;            // until no length changes any more
constexpr size_t kRowsInAFrame = 300;  // rows without height would bring all of them
constexpr double kMostColumns = 10'000;

bool IsHeader(const RenderObject& row) {
  return dynamic_cast<const RenderStickyHeader*>(&row) != nullptr;
}
// It may be seen where its neighbours aren't.
bool IsApart(const RenderObject& row) { return IsHeader(row) || row.StandsApart(); }

bool AwaitsPicture(const RenderObject& row) {
  const RenderObject* object = &row;
  while (object && !object->AwaitsSize()) object = NextBelow(row, object, object->TakesPlace());
  return object;
}

}  // namespace

// ---- Layout ---------------------------------------------------------------------------------

size_t RenderSection::ColumnCount(float across) const {
  // n columns have n - 1 gaps, so one gap is added before dividing. With across 330, a gap of 10
  // and widest 100 this gives 340 / 110 = 3.09, rounded up to 4 columns of 75. Three would be
  // about 103 wide, more than allowed.
  const float room = std::max(across, 1.f) + style_.cross_gap;
  const double count = style_.widest > 0 ? std::ceil(room / (style_.widest + style_.cross_gap))
                                         : static_cast<double>(style_.columns);
  // None narrower than a point.
  const double fitting = std::floor(room / (1.0 + std::max(style_.cross_gap, 0.f)));
  // At least 1, as std::clamp() needs its bounds in order. Thus 0 columns, or a division that
  // gives infinity, end up as 1, and PassFor() can divide by the count.
  const double most = std::min(std::max(1.0, fitting), kMostColumns);
  return static_cast<size_t>(std::clamp(std::isfinite(count) ? count : 1, 1.0, most));
}

// The whole size counts as the visible part. LayoutPart() sets the size its rows need, so the
// given one has to be set after it.
void RenderSection::Layout(Size size) {
  LayoutPart({.length = size.height, .across = size.width});
  SetSize(size);
}

float RenderSection::LayoutPart(const VisiblePart& part) {
  first_on_top_ = part.first_on_top;
  Sync(rows_);
  const Pass pass = PassFor(part);
  if (!part.only_places) LayOutRows(pass);
  // Comes before PutRows(), which adds up the lengths this may change. FindNearRows() in turn
  // needs the final places.
  ShareRest(pass);
  const float length = PutRows(pass);
  FindNearRows(pass);
  SetSize(part.BoxOf(length));
  MarkContentChanged();  // other rows are near
  return length;
}

RenderSection::Pass RenderSection::PassFor(const VisiblePart& part) const {
  const RowPadding padding(style_.padding, part.horizontal, part.reversed);
  const float across = part.across - padding.beside - padding.opposite;
  const size_t columns = ColumnCount(across);
  const float gaps = style_.cross_gap * static_cast<float>(columns - 1);
  // From here on places count from the first row, without the padding. With a start of 500,
  // padding of 20, 200 before, a length of 800 and 300 behind, near is what lies from 280 to 1580.
  const float start = part.start - padding.before;
  return {.part = part,
          .padding = padding,
          .width = std::max(0.f, (across - gaps) / static_cast<float>(columns)),
          .arrangement = {columns, style_.masonry, style_.gap},
          .near_start = start - part.before,
          .near_end = start + part.length + part.behind};
}

double RenderSection::SideOf(size_t row, const Pass& pass) const {
  return pass.padding.beside +
         static_cast<double>(rows_.ColumnOf(row)) * (pass.width + style_.cross_gap);
}

// Their lengths decide which rows are near, so it takes several rounds.
void RenderSection::LayOutRows(const Pass& pass) {
  const std::vector<size_t> asked_for = TakeAskedFor();
  std::vector<bool> is_laid_out(rows_.size());
  bool has_changed = true;
  const auto lay_out = [&](size_t i, bool is_asked_for = false) {
    if (i >= rows_.size() || is_laid_out[i] || !(is_asked_for || MayLayOut(i))) return;
    is_laid_out[i] = true;
    RenderObject* row = is_asked_for ? RowAt(i) : nullptr;
    if (!row || row->parent() != this) row = MakeRow(i);
    if (row) has_changed |= LayOutRow(*row, i, pass);
  };
  // Ends when a round brings no new length. If rows reckoned at 100 turn out to be 50 long, twice
  // as many fit, and the next round lays out those that is_laid_out doesn't have yet.
  for (int round = 0; round < kRounds && std::exchange(has_changed, false); ++round) {
    rows_.Place(pass.arrangement);
    const auto [first, last] = IsExact() ? std::pair<size_t, size_t>(0, rows_.size())
                                         : rows_.Within(pass.near_start, pass.near_end);
    rows_.Estimate(last);
    // By index, because LayOutRow() may add to apart_ meanwhile, which would invalidate iterators.
    for (size_t i = 0; i < apart_.size(); ++i) lay_out(apart_[i]);
    for (const size_t i : asked_for) lay_out(i, true);
    for (size_t i = first; i < last; ++i) lay_out(i);
  }
}

// Rows without height would bring all of them at once: the others come with the next frames. A
// hidden one costs next to nothing, and a filter may leave only the last of many.
bool RenderSection::MayLayOut(size_t index) {
  const bool is_hidden =
      index < objects_.size() && objects_[index] && !objects_[index]->TakesPlace();
  if (is_hidden || rows_.IsMeasured(index) || IsExact() || IsAwaited(index)) return true;
  // Another frame time starts the count anew. The first 300 unmeasured rows get 1 to 300, which
  // counts as true; the next is refused, and Animate() asks for the layout that goes on with it.
  if (std::exchange(measured_at_, window().now()) != window().now()) measured_ = 0;
  if (measured_ < kRowsInAFrame) return ++measured_;
  StartAnimating();
  return false;
}

// True: its length is news.
bool RenderSection::LayOutRow(RenderObject& row, size_t index, const Pass& pass) {
  laid_out_.push_back(&row);
  if (index < objects_.size()) objects_[index] = &row;
  VisiblePart part = pass.part.For(pass.padding.before + rows_.StartOf(index), SideOf(index, pass));
  part.across = pass.width;
  // The known length is that of this section, and a section inside the row would take it for its
  // own.
  part.whole_length = nullptr;
  const float needed = row.LayoutPart(part);
  const float length = fixed_length() >= 0 ? fixed_length() : needed;
  if (IsApart(row) && std::ranges::find(apart_, index) == apart_.end()) apart_.push_back(index);
  rows_.SetApart(index, !row.TakesPlace());
  const bool is_news = !rows_.IsMeasured(index) || rows_.LengthOf(index) != length;
  // Room that a page leaves for rows that aren't there, or none by now, says nothing about one.
  const auto* node = dynamic_cast<const RenderLayoutNode*>(&row);
  const bool is_room = node && node->IsEmpty() && (length == 0 || length > part.length);
  // Nor does a card that has just come without its picture.
  const bool will_grow = style_.masonry && !rows_.IsMeasured(index) && AwaitsPicture(row);
  rows_.Measure(index, length, !is_room, will_grow);
  return is_news;
}

// Scripts may know how long everything is.
void RenderSection::ShareRest(const Pass& pass) {
  if (!pass.part.whole_length) return;
  const auto [first, last] = rows_.Within(pass.near_start, pass.near_end);
  if (first == last) return;
  // Both ends are included: rows 3 up to, but without, 10 are asked for as 3 and 9. The answer
  // contains the padding, which is taken off; one that isn't finite changes nothing.
  const double whole =
      (*pass.part.whole_length)(static_cast<int32_t>(first), static_cast<int32_t>(last - 1));
  if (std::isfinite(whole))
    rows_.ShareRest(last, whole - pass.padding.before - pass.padding.behind);
}

// Answers the length of all.
float RenderSection::PutRows(const Pass& pass) {
  // Placed once more, since lengths may have changed after the last round's Place(). Put() takes
  // the total, so it has to be known before the loop.
  const auto length =
      static_cast<float>(pass.padding.before + rows_.Place(pass.arrangement) + pass.padding.behind);
  rows_.KeepColumns();
  for (const size_t i : MadeRows()) {
    RenderObject* row = RowAt(i);
    if (!row || row->parent() != this) continue;
    const double start = pass.padding.before + rows_.StartOf(i);
    pass.part.Put(*row, start, rows_.LengthOf(i), length, SideOf(i, pass));
  }
  return length;
}

void RenderSection::FindNearRows(const Pass& pass) {
  const VisiblePart& part = pass.part;
  near_ = rows_.Within(pass.near_start, pass.near_end);
  for (size_t i = near_.first; part.held && i < near_.second; ++i) {
    part.held->awaits_rows |= IsAwaited(i);
  }
  // Rows are dropped only further out than they are made, so that a small move back and forth
  // doesn't drop and make the same ones. With 200 before and 300 behind, the margin is 250 on
  // either side.
  const float beyond = (part.before + part.behind) / 2;
  const auto [first, last] = rows_.Within(pass.near_start - beyond, pass.near_end + beyond);
  DropRows(first, last);
}

bool RenderSection::Animate(TimePoint /*now*/) {
  MarkNeedsLayout();
  return false;
}

// Those that have been asked for, as far as they are still there.
std::vector<size_t> RenderSection::TakeAskedFor() {
  // Emptied here, so that a request counts for one layout. It is sorted for the binary search
  // below.
  laid_out_ = std::exchange(asked_for_, {});
  std::vector<size_t> rows;
  if (laid_out_.empty()) return rows;
  std::ranges::sort(laid_out_);
  for (const size_t i : MadeRows()) {
    if (std::ranges::binary_search(laid_out_, RowAt(i))) rows.push_back(i);
  }
  return rows;
}

void RenderSection::Follow(Rows& rows, std::vector<const RenderObject*> objects) {
  if (objects != objects_ || rows.size() != objects.size()) Rearrange(rows, std::move(objects));
  // Who lies far away may have become absolute or hidden meanwhile, or cease to be it.
  apart_.clear();
  for (size_t i = 0; i < objects_.size(); ++i) {
    if (!objects_[i]) continue;
    if (IsApart(*objects_[i])) apart_.push_back(i);
    rows.SetApart(i, !objects_[i]->TakesPlace());
  }
}

// Finds the old index of each row, so that what is known of it can move along. From [A, null,
// null, B] to [A, null, B] it gives 0, 1, 3. With three nulls between them, the third would meet B
// as the next old row and be new.
void RenderSection::Rearrange(Rows& rows, std::vector<const RenderObject*> objects) {
  std::unordered_map<const RenderObject*, size_t> known;
  for (size_t i = 0; i < objects_.size(); ++i) {
    if (objects_[i]) known.emplace(objects_[i], i);
  }
  std::vector<size_t> before(objects.size(), Rows::kNew);
  // Of those that aren't mounted, only the number between two others counts.
  size_t next = 0;
  for (size_t i = 0; i < objects.size(); ++i) {
    const auto found = known.find(objects[i]);
    if (found != known.end()) next = found->second;
    const bool is_old =
        found != known.end() || (!objects[i] && next < objects_.size() && !objects_[next]);
    if (is_old) before[i] = next++;
  }
  objects_ = std::move(objects);
  rows.Rearrange(before);
}

// The next layout takes this row wherever it lies, past the limit in MayLayOut().
void RenderSection::AskFor(const RenderObject& row) {
  asked_for_.push_back(&row);
  MarkNeedsLayout();
}

std::vector<size_t> RenderSection::MadeRows() const {
  std::vector<size_t> rows;
  for (size_t i = 0; i < objects_.size(); ++i) {
    if (objects_[i]) rows.push_back(i);
  }
  return rows;
}

// Rows that stand apart are added only if they lie outside near_, so that none comes twice, and
// sorting puts them back in order. Headers are left out, so neither Paint() nor HitTest() reaches
// them from here.
Children RenderSection::SeenRows() const {
  std::vector<size_t> seen;
  for (size_t i = near_.first; i < near_.second && i < rows_.size(); ++i) seen.push_back(i);
  for (const size_t i : apart_) {
    if (i < near_.first || i >= near_.second) seen.push_back(i);
  }
  if (!apart_.empty()) std::ranges::sort(seen);
  Children rows;
  for (const size_t i : seen) {
    RenderObject* row = RowAt(i);
    if (row && row->parent() == this && !IsHeader(*row)) rows.push_back(row);
  }
  return rows;
}

void RenderSection::Paint(Painter& painter) {
  if (style_.background.alpha()) {
    painter.Draw(*this, [this](ui::Ref<ui::Canvas> canvas, Size size) {
      ui::Canvas_drawRect(canvas, {0, 0, size.width, size.height},
                          {.color = style_.background.argb()});
    });
  }
  Children rows = SeenRows();
  // What is painted last lies on top. HitTest() goes the opposite way and stops at the first hit,
  // so the two conditions have to stay opposite.
  if (first_on_top_) std::ranges::reverse(rows);
  for (RenderObject* row : rows) {
    if (row->parent() == this) painter.Paint(*row, row->place());
  }
}

bool RenderSection::HitTest(HitPath& path, Point point) const {
  Children rows = SeenRows();
  if (!first_on_top_) std::ranges::reverse(rows);
  return std::ranges::any_of(
      rows, [&](const RenderObject* row) { return HitTestChild(path, *row, point); });
}

// Goes down the tree, but not into children that are a RenderLayoutNode: a section below one of
// those doesn't count.
bool HasSections(const RenderObject& object) {
  if (dynamic_cast<const RenderSection*>(&object)) return true;
  for (const RenderObject* child = object.first_child(); child; child = child->next_sibling()) {
    if (!dynamic_cast<const RenderLayoutNode*>(child) && HasSections(*child)) return true;
  }
  return false;
}

// With a max_cross_axis_extent above 0, ColumnCount() disregards cross_axis_count.
RenderSection::Style StyleOf(const GridProps& grid) {
  return {.padding = grid.padding,
          .background = grid.background,
          .masonry = grid.masonry,
          .columns = grid.cross_axis_count,
          .gap = grid.main_axis_spacing,
          .cross_gap = grid.cross_axis_spacing,
          .widest = grid.max_cross_axis_extent};
}

}  // namespace framework
