#pragma once

#include <cmath>
#include <optional>
#include <vector>

#include "framework/scroll/scroll_content.h"

namespace framework {

// Where a scroll view stands after its next layout: where a script wants it, or else where one sees
// the same rows as before, whatever has come and gone above them.
class ScrollTarget {
 public:
  explicit ScrollTarget(ScrollContent& content) : content_(content) {}
  void Visit(vm::Visitor& visitor) const {
    if (row_) visitor.Visit(row_->row);
  }

  // --- What scripts want. It takes effect with the layout, so that rows of the same tick count ---

  void StartAt(Point place) { place_ = place; }  // when the view is made
  // NaN: not on that way.
  void MoveTo(Point place, bool animated = false, double seconds = 0, Utf8 easing = "");
  // The same; attributes of one call count together, in whatever order they come.
  void SetAttribute(Point place);
  void MoveTo(const RenderObject& row, const ScrollIntoViewOptions& options);
  // What a script has set in motion is as far as it can go by now.
  void Arrive(const Axis& axis, double goal);
  // What one sees stays, even at the start.
  void Hold() {
    Leave();
    holds_ = true;
  }

  // --- In the layout ---

  // Sections move what one sees.
  void Begin(bool has_sections);
  // By how much the target lies elsewhere now.
  double Shift() const;
  // Has to be called in each round of a layout, for the end may turn out to be further down.
  void GoThere(bool is_new);
  // Scripts may still be building rows that will be seen.
  void End(bool awaits_rows);
  // Something else moves it from the end where a script has put it.
  void Leave() { beyond_end_ = NAN; }

  // Whether new rows may move it.
  bool IsLoose() const { return !content_.props.scroll_anchoring && !holds_; }

 private:
  struct Edge {
    const RenderObject* row = nullptr;
    double below = 0;  // the view's start
  };
  struct Anchor {
    Edge row;
    // It is followed no further than this has moved, with its margin: a box around it with new
    // room, a row before it with another position, or else itself.
    Edge limit;
    size_t came = 0;  // so many of the new rows lie before it
  };
  struct WantedRow {
    const RenderObject* row;
    ScrollIntoViewOptions options;
    bool is_on_its_way = false;  // by an animation, which follows the row
  };

  // `whole`: how long the box around them is. `limit`: of their anchors, if a script leads them.
  void AddAnchors(const Children& rows, double whole, Edge limit, bool is_led = false);
  Way way() const { return content_.IsHorizontal() ? kAcross : kDown; }
  bool WasMoved(const RenderObject& row) const;
  bool HasNewRoom(const RenderObject& box) const;
  bool MakesRoom(const RenderObject& rows) const;
  bool CanStay(const RenderObject& row) const;
  double MarginBefore(const RenderObject& row) const;
  double LengthOfNew(size_t count) const;
  Anchor AnchorAt(const RenderObject& row, double below) const {
    return {{&row, below}, {&row, below - MarginBefore(row)}};
  }
  void GoToRow();

  ScrollContent& content_;
  Point place_{NAN, NAN};  // NaN: stays
  bool is_by_attribute_ = false;
  // Where a script wants it, if that is further down than the end, until the rows there have been
  // built: nobody knows before how long they are.
  double beyond_end_ = NAN;
  std::optional<WantedRow> row_;
  bool holds_ = false;
  bool was_reversed_ = false;              // in the last layout
  std::vector<Anchor> anchors_;            // the rows that are seen, for the first one may leave
  std::vector<const RenderObject*> came_;  // new rows among those that a script leads
  double length_ = 0;                      // of the content, in the last layout
};

}  // namespace framework
