#pragma once

#include <cstddef>
#include <utility>
#include <vector>

#include "tarnwell/base/geometry.h"

namespace framework {

// Padding around rows that lie one behind the other.
struct RowPadding {
  RowPadding(const tarnwell::EdgeInsets& padding, bool horizontal, bool reversed = false);

  float before, behind;    // all of them
  float beside, opposite;  // each of them
};

// Where the rows of a list lie, as plain numbers: it knows no render objects. A row that nobody has
// measured has an estimated length, which only changes behind the window.
class Rows {
 public:
  struct Arrangement {
    size_t columns = 1;
    // Each goes to the shortest column, and stays there once that is kept; else those of a line are
    // equally high.
    bool masonry = false;
    double gap = 0;  // between lines
    bool operator==(const Arrangement&) const = default;
  };

  size_t size() const { return rows_.size(); }
  void Resize(size_t count);
  // The row at `index` is the one that was at `before[index]`; kNew: an unknown one.
  static constexpr size_t kNew = -1;
  void Rearrange(const std::vector<size_t>& before);

  bool IsMeasured(size_t row) const { return rows_[row].is_measured; }
  // `is_typical`: others may be as long. `will_grow`: not yet, for its picture is on its way.
  void Measure(size_t row, float length, bool is_typical = true, bool will_grow = false);
  // One that is absolute or hidden takes no place among the others. Who changes that has to be
  // measured again.
  void SetApart(size_t row, bool is_apart);
  float LengthOf(size_t row) const { return rows_[row].length; }

  // Those from `first` on are as long as typical ones on average,
  void Estimate(size_t first);
  // or share what is left of the whole length.
  void ShareRest(size_t first, double whole);

  // One walk over all of them, or in a single column from the first that isn't as long as it was.
  // Answers the length of all.
  double Place(const Arrangement& arrangement);
  // Rows that have just been measured are seen from now on where they have been placed, if they
  // have a length or will get one by their picture. Others that had to choose anew do so until they
  // come near: they may be longer or shorter by then.
  void KeepColumns();
  double StartOf(size_t row) const { return rows_[row].start; }
  size_t ColumnOf(size_t row) const { return rows_[row].column; }
  // The first that reaches into this part, and the one behind the last.
  std::pair<size_t, size_t> Within(double start, double end) const;

 private:
  struct Row {
    float length = 0;
    unsigned column = 0;
    double start = 0;  // A float knows steps of 1/32 only at 500,000 points.
    bool is_measured = false;
    bool keeps_column = false;
    bool is_fresh = false;  // measured since columns were last kept
    bool is_apart = false;
    bool is_typical = false;  // measured, and counts for the average
    bool will_grow = false;   // as of the last time it was measured
  };

  static constexpr size_t kNone = -1;

  void Count();
  void SetLength(size_t row, float length);
  // Whether some columns, which end here, have got far too many of the cards.
  bool HavePiledUp(const std::vector<double>& ends) const;

  std::vector<Row> rows_;
  size_t placed_ = 0;  // Those before this one, and itself, begin where they belong.
  // Behind it cards choose their columns anew, or columns that have lost most of theirs would stay
  // empty.
  size_t first_changed_ = kNone;
  // Rows that keep their columns, as measured since they do.
  size_t unchanged_ = 0, changed_ = 0;
  size_t typical_ = 0;  // rows
  double sum_ = 0;      // of their lengths
  float average_ = 50;  // as of the last estimate
  Arrangement arrangement_;
};

}  // namespace framework
