#include "framework/scroll/rows.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace framework {

RowPadding::RowPadding(const tarnwell::EdgeInsets& padding, bool horizontal, bool reversed)
    : before(horizontal ? padding.left : padding.top),
      behind(horizontal ? padding.right : padding.bottom),
      beside(horizontal ? padding.top : padding.left),
      opposite(horizontal ? padding.bottom : padding.right) {
  if (reversed) std::swap(before, behind);
}

void Rows::Rearrange(const std::vector<size_t>& before) {
  std::vector<Row> rows(before.size(), {.length = average_});
  for (size_t i = 0; i < before.size(); ++i) {
    if (before[i] != i) first_changed_ = std::min(first_changed_, i);
    if (before[i] != kNew) rows[i] = rows_[before[i]];
  }
  rows_ = std::move(rows);
  Count();
}

void Rows::Resize(size_t count) {
  if (count == rows_.size()) return;
  rows_.resize(count, {.length = average_});
  Count();
}

void Rows::Count() {
  placed_ = 0;
  typical_ = 0;
  sum_ = 0;
  for (const Row& row : rows_) {
    if (row.is_typical) sum_ += row.length, ++typical_;
  }
}

void Rows::SetLength(size_t row, float length) {
  if (std::exchange(rows_[row].length, length) != length) placed_ = std::min(placed_, row);
}

void Rows::SetApart(size_t row, bool is_apart) {
  Row& changed = rows_[row];
  if (changed.is_apart == is_apart) return;
  if (std::exchange(changed.is_typical, false)) sum_ -= changed.length, --typical_;
  if (changed.is_measured) first_changed_ = std::min(first_changed_, row);
  changed.is_apart = is_apart;
  changed.is_measured = false;
  changed.length = average_;
  placed_ = std::min(placed_, row);
}

void Rows::Measure(size_t row, float length, bool is_typical, bool will_grow) {
  Row& measured = rows_[row];
  measured.will_grow = will_grow;
  if (measured.keeps_column) ++(measured.length == length ? unchanged_ : changed_);
  measured.is_fresh = true;
  if (measured.is_typical) sum_ -= measured.length, --typical_;
  // Others are no shorter for those that take no room.
  measured.is_typical = is_typical && !will_grow && !measured.is_apart;
  if (measured.is_typical) sum_ += length, ++typical_;
  SetLength(row, length);
  if (!std::exchange(measured.is_measured, true)) placed_ = std::min(placed_, row);
}

void Rows::KeepColumns() {
  for (Row& row : rows_) {
    row.keeps_column |= std::exchange(row.is_fresh, false) && (row.length > 0 || row.will_grow);
  }
  unchanged_ = changed_ = 0;
}

void Rows::Estimate(size_t first) {
  if (typical_ == 0) return;
  const auto average = static_cast<float>(sum_ / static_cast<double>(typical_));
  if (std::exchange(average_, average) == average) return;
  for (size_t i = first; i < rows_.size(); ++i) {
    if (!rows_[i].is_measured) SetLength(i, average_);
  }
}

void Rows::ShareRest(size_t first, double whole) {
  if (first == 0 || first >= rows_.size()) return;
  double rest = whole - rows_[first - 1].start - rows_[first - 1].length;
  size_t sharing = 0;
  for (size_t i = first; i < rows_.size(); ++i) {
    rest -= arrangement_.gap;
    rows_[i].is_measured ? rest -= rows_[i].length : ++sharing;
  }
  if (sharing == 0 || !std::isfinite(rest)) return;
  const auto share = static_cast<float>(std::max(rest, 0.0) / static_cast<double>(sharing));
  for (size_t i = first; i < rows_.size(); ++i) {
    if (!rows_[i].is_measured) SetLength(i, share);
  }
}

double Rows::Place(const Arrangement& arrangement) {
  const size_t columns = std::max<size_t>(arrangement.columns, 1);
  const bool is_new = !(arrangement == arrangement_);
  arrangement_ = arrangement;
  if (is_new || columns > 1) placed_ = 0;
  std::vector<double> ends(columns, placed_ > 0 ? rows_[placed_].start : 0);
  std::vector<double> expected_ends = ends;
  size_t cell = 0;
  for (size_t i = placed_; i < rows_.size(); ++i) {
    Row& row = rows_[i];
    row.keeps_column &= !is_new && i < first_changed_;
    if (row.is_apart) {
      row.start = *std::ranges::max_element(ends);
      continue;
    }
    // Below rows of unknown length it begins on a whole point, whatever is expected of those. Else
    // words that lie between two pixels would go now to one, now to the other.
    if (row.is_measured && i > 0 && !rows_[i - 1].is_measured) {
      for (double& end : ends) end = std::round(end);
    }
    size_t column = cell++ % columns;
    if (arrangement.masonry) {
      column = row.keeps_column ? row.column
                                : static_cast<size_t>(std::ranges::min_element(expected_ends) -
                                                      expected_ends.begin());
    } else if (column == 0) {
      std::ranges::fill(ends, *std::ranges::max_element(ends));
    }
    row.column = static_cast<unsigned>(column);
    row.start = ends[column];
    ends[column] += row.length + arrangement.gap;
    // Cards that wait for their pictures count as long as others, or all of them would come into
    // the column that is the shortest now.
    const bool will_grow = row.will_grow && !row.keeps_column;
    expected_ends[column] +=
        (will_grow ? std::max(row.length, average_) : row.length) + arrangement.gap;
  }
  first_changed_ = kNone;
  if (arrangement.masonry && HavePiledUp(ends)) {
    unchanged_ = changed_ = 0;
    first_changed_ = 0;
    return Place(arrangement);
  }
  placed_ = rows_.empty() ? 0 : rows_.size() - 1;
  // Without a row in the flow there is no last gap.
  return std::max(0.0, *std::ranges::max_element(ends) - arrangement.gap);
}

// One column is longer than another by more than a card, as it never is where each has chosen the
// shortest one, and most cards have become longer or shorter at once: their content is new.
// Pictures that arrive one after the other move no card.
bool Rows::HavePiledUp(const std::vector<double>& ends) const {
  if (changed_ <= unchanged_) return false;
  const auto [shortest, longest] = std::ranges::minmax(ends);
  const float card = std::ranges::max(rows_, {}, &Row::length).length;
  return longest - shortest > card + arrangement_.gap;
}

std::pair<size_t, size_t> Rows::Within(double start, double end) const {
  size_t first = rows_.size(), last = 0;
  for (size_t i = 0; i < rows_.size(); ++i) {
    if (rows_[i].start >= end || rows_[i].start + rows_[i].length <= start) continue;
    first = std::min(first, i);
    last = i + 1;
  }
  return first < last ? std::pair(first, last) : std::pair<size_t, size_t>(0, 0);
}

}  // namespace framework
