#pragma once

#include <cstddef>
#include <utility>
#include <vector>

namespace framework {

// Where the rows of a list lie, as plain numbers: it knows no render objects. A row that nobody has
// measured counts as long as the others are on average.
class Rows {
 public:
  struct Arrangement {
    size_t columns = 1;
    bool masonry =
        false;       // each goes to the shortest column, else those of a line are equally high
    double gap = 0;  // between lines
  };

  size_t size() const { return rows_.size(); }
  void Resize(size_t count) { rows_.resize(count); }
  // The row at `index` is the one that was at `before[index]`; kNew: an unknown one.
  static constexpr size_t kNew = -1;
  void Rearrange(const std::vector<size_t>& before);

  bool IsMeasured(size_t row) const { return rows_[row].length >= 0; }
  void Measure(size_t row, float length) { rows_[row].length = length; }
  float LengthOf(size_t row) const { return IsMeasured(row) ? rows_[row].length : average_; }

  // One walk over all of them. Answers the length of all.
  double Place(const Arrangement& arrangement);
  double StartOf(size_t row) const { return rows_[row].start; }
  size_t ColumnOf(size_t row) const { return rows_[row].column; }
  // The first that reaches into this part, and the one behind the last.
  std::pair<size_t, size_t> Within(double start, double end) const;

 private:
  struct Row {
    float length = -1;
    unsigned column = 0;
    double start = 0;  // A float knows steps of 1/32 only at 500,000 points.
  };

  std::vector<Row> rows_;
  float average_ = 50;
};

}  // namespace framework
