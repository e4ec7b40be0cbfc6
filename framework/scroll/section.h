#pragma once

#include <algorithm>

#include "framework/render/render_object.h"
#include "framework/scroll/rows.h"

namespace framework {

// A part of a scroll view that lays out, shows and asks for only those of its rows that lie near
// the window.
class RenderSection : public RenderObject {
 public:
  struct Style {
    EdgeInsets padding{};
    Color background{};
    bool masonry = false;
    int32_t columns = 1;
    float gap = 0, cross_gap = 0;
    float widest = 0;  // > 0: as few columns as keep each at most that wide
  };

  explicit RenderSection(const Style& style) : style_(style) {}

  void Layout(Size size) override;
  float LayoutPart(const VisiblePart& part) override;
  // The scroll view shows headers above all rows.
  void Paint(Painter& painter) override;
  // Only the rows near the window are painted: those that aren't needn't be asked.
  engine::Rect FindReach() override { return engine::Rect::Largest(); }
  bool HitTest(HitPath& path, Point point) const override;
  bool Animate(TimePoint now) override;

  template <auto member, typename Value>
  void Set(Value value) {
    style_.*member = value;
    MarkNeedsLayout();
    MarkNeedsPaint();
  }

  // This row gets its box with the next layout, wherever it lies.
  void AskFor(const RenderObject& row);
  // The last layout has given it one.
  bool HasLaidOut(const RenderObject& row) const {
    return std::ranges::find(laid_out_, &row) != laid_out_.end();
  }
  // Those near the window and those that stand apart, in their order; no headers.
  Children SeenRows() const;

 protected:
  // The rows as they are now; lengths of those that are still there stay.
  virtual void Sync(Rows& rows) = 0;
  // Does that for rows that are known by their objects; null: it isn't mounted.
  void Follow(Rows& rows, std::vector<const RenderObject*> objects);
  // Null: it isn't there. The first one may make it, and run anything.
  virtual RenderObject* MakeRow(size_t index) = 0;
  virtual RenderObject* RowAt(size_t index) const = 0;
  // Somebody makes it, and will say when it has come.
  virtual bool IsAwaited(size_t /*index*/) const { return false; }
  // Whether its length has to be exact, with all rows laid out, though few are seen.
  virtual bool IsExact() const { return false; }
  // Most of a long list are not.
  virtual std::vector<size_t> MadeRows() const;
  // None: rows have the length that they need.
  virtual float fixed_length() const { return -1; }
  // Those out of this part aren't needed any more.
  virtual void DropRows(size_t /*first*/, size_t /*last*/) {}

 private:
  // One layout.
  struct Pass {
    const VisiblePart& part;
    RowPadding padding;
    float width;  // of a column
    Rows::Arrangement arrangement;
    double near_start, near_end;  // from the first row on
  };

  size_t ColumnCount(float across) const;
  Pass PassFor(const VisiblePart& part) const;
  double SideOf(size_t row, const Pass& pass) const;
  void LayOutRows(const Pass& pass);
  bool MayLayOut(size_t index);
  bool LayOutRow(RenderObject& row, size_t index, const Pass& pass);
  void ShareRest(const Pass& pass);
  float PutRows(const Pass& pass);
  void FindNearRows(const Pass& pass);
  std::vector<size_t> TakeAskedFor();
  void Rearrange(Rows& rows, std::vector<const RenderObject*> objects);

  Style style_;
  Rows rows_;
  // All rows, as of the last layout; who fills it by Follow() has to visit them.
  std::vector<const RenderObject*> objects_;
  // Only compared: those that get their box with the next layout, and those that the last one has
  // given it.
  std::vector<const RenderObject*> asked_for_, laid_out_;
  std::vector<size_t> apart_;  // rows that may be seen from anywhere in the section
  bool first_on_top_ = false;
  std::pair<size_t, size_t> near_;  // the rows near the window
  TimePoint measured_at_;
  size_t measured_ = 0;  // rows, in that frame
};

// Whether something below has to be laid out anew when it is scrolled.
bool HasSections(const RenderObject& object);

RenderSection::Style StyleOf(const GridProps& grid);
// This slot sets a value of the style.
template <Slot slot, auto member>
void DeclareStyle(Slots& slots) {
  using Value = std::remove_reference_t<decltype(std::declval<RenderSection::Style>().*member)>;
  slots.On<slot, [](RenderSection& section, Value value) { section.Set<member>(value); }>();
}

}  // namespace framework
