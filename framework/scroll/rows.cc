#include "framework/scroll/rows.h"

#include <algorithm>
#include <cmath>

namespace framework {

void Rows::Rearrange(const std::vector<size_t>& before) {
  std::vector<Row> rows(before.size(), {.length = average_});
  for (size_t i = 0; i < before.size(); ++i) {
    if (before[i] != kNew) rows[i] = rows_[before[i]];
  }
  rows_ = std::move(rows);
}

void Rows::Measure(size_t row, float length) {
  rows_[row].length = length;
  rows_[row].is_measured = rows_[row].keeps_column = true;
}

void Rows::Estimate(size_t first) {
  double sum = 0;
  size_t measured = 0;
  for (const Row& row : rows_) {
    if (row.is_measured) sum += row.length, ++measured;
  }
  if (measured == 0) return;
  average_ = static_cast<float>(sum / static_cast<double>(measured));
  for (size_t i = first; i < rows_.size(); ++i) {
    if (!rows_[i].is_measured) rows_[i].length = average_;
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
    if (!rows_[i].is_measured) rows_[i].length = share;
  }
}

double Rows::Place(const Arrangement& arrangement) {
  const size_t columns = std::max<size_t>(arrangement.columns, 1);
  const bool is_new = !(arrangement == arrangement_);
  arrangement_ = arrangement;
  std::vector<double> ends(columns, 0);
  for (size_t i = 0; i < rows_.size(); ++i) {
    Row& row = rows_[i];
    row.keeps_column &= !is_new;
    size_t column = i % columns;
    if (arrangement.masonry) {
      column = row.keeps_column
                   ? row.column
                   : static_cast<size_t>(std::ranges::min_element(ends) - ends.begin());
    } else if (column == 0) {
      std::ranges::fill(ends, *std::ranges::max_element(ends));
    }
    row.column = static_cast<unsigned>(column);
    row.start = ends[column];
    ends[column] += row.length + arrangement.gap;
  }
  return rows_.empty() ? 0 : *std::ranges::max_element(ends) - arrangement.gap;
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
