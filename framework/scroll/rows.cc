#include "framework/scroll/rows.h"

#include <algorithm>

namespace framework {

void Rows::Rearrange(const std::vector<size_t>& before) {
  std::vector<Row> rows(before.size());
  for (size_t i = 0; i < before.size(); ++i) {
    if (before[i] != kNew) rows[i] = rows_[before[i]];
  }
  rows_ = std::move(rows);
}

double Rows::Place(const Arrangement& arrangement) {
  double sum = 0;
  size_t measured = 0;
  for (const Row& row : rows_) {
    if (row.length < 0) continue;
    sum += row.length;
    ++measured;
  }
  if (measured) average_ = static_cast<float>(sum / static_cast<double>(measured));

  const size_t columns = std::max<size_t>(arrangement.columns, 1);
  std::vector<double> ends(columns, 0);
  for (size_t i = 0; i < rows_.size(); ++i) {
    size_t column = i % columns;
    if (arrangement.masonry) {
      column = static_cast<size_t>(std::ranges::min_element(ends) - ends.begin());
    } else if (column == 0) {
      std::ranges::fill(ends, *std::ranges::max_element(ends));
    }
    rows_[i].column = static_cast<unsigned>(column);
    rows_[i].start = ends[column];
    ends[column] += LengthOf(i) + arrangement.gap;
  }
  return rows_.empty() ? 0 : *std::ranges::max_element(ends) - arrangement.gap;
}

std::pair<size_t, size_t> Rows::Within(double start, double end) const {
  size_t first = rows_.size(), last = 0;
  for (size_t i = 0; i < rows_.size(); ++i) {
    if (rows_[i].start >= end || rows_[i].start + LengthOf(i) <= start) continue;
    first = std::min(first, i);
    last = i + 1;
  }
  return first < last ? std::pair(first, last) : std::pair<size_t, size_t>(0, 0);
}

}  // namespace framework
