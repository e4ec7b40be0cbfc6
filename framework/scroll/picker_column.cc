/*
 * Moves a column of equally high rows past a fixed indicator, by finger, wheel or script, and
 * brings one of them to rest in the middle. The offset is kept in axis_. Settle chooses the target
 * row and starts the movement, Animate carries it on with each frame, and Rest ends it on the row.
 * is_open_ spans the time from the start handler to the end handler, and told_ keeps the same row
 * from being told twice in a row. Between movements the layout puts the column back to wanted_.
 */
#include <algorithm>
#include <chrono>
#include <cmath>

#include "framework/box/border_painter.h"
#include "framework/handle_scope.h"
#include "framework/input/pointers.h"
#include "framework/render/alarm.h"
#include "framework/render/painter.h"
#include "framework/render/placed_children.h"
#include "framework/scroll/axis.h"
#include "framework/scroll/physics.h"
#include "framework/window.h"

// Rows, one of which stands in the middle: row k when they have moved by k rows.
namespace framework {

namespace {

constexpr TimeDelta kWheelPause = std::chrono::milliseconds(150);  // then it has come to rest

// Behind the rows, so that an opaque colour hides no text.
class IndicatorBackground final : public RenderObject {
 public:
  Color color;

  void Layout(Size size) override {
    if (SetSize(size)) MarkNeedsPaint();
  }
  bool HitTest(HitPath&, Point) const override { return false; }
  void Paint(Painter& painter) override {
    painter.Draw(*this, [this](ui::Ref<ui::Canvas> canvas, Size box) {
      ui::Canvas_drawRect(canvas, {0, 0, box.width, box.height}, {.color = color.argb()});
    });
  }
};

}  // namespace

class RenderPickerColumn final : public CutChildren, public DragTaker {
 public:
  RenderPickerColumn(Peer peer, const PickerColumnProps& props, const PickerHandlers& handlers,
                     const Children& rows)
      : peer_(peer), props_(props), handlers_(handlers), wanted_(props.current) {
    SetChildren(rows);
    // After SetChildren, for Current() is limited by the rows there are: with 3 rows and a wanted
    // row 7 it is 2.
    told_ = Current();
  }

  // --- Rows ---

  void SetRows(const Children& rows) {
    Children all = rows;
    // The rows of a script don't include the background. It goes first, which keeps it behind
    // them.
    if (background_) all.insert(all.begin(), background_);
    SetChildren(all);
  }
  void Attached() override {
    if (background_) return;
    const HandleScope scope;
    background_ =
        &vm::ObjectOf<IndicatorBackground>(ToHeap(std::make_unique<IndicatorBackground>()));
    background_->color = props_.indicator_background;
    Insert(*background_, first_child());
  }

  void Layout(Size size) override {
    if (SetSize(size)) MarkNeedsPaint();
    LayOutAgain();
  }
  void LayOutAgain() override {
    LayOutChildren({size().width, RowHeight()});
    // Rows may have come or gone, and with them the one that a script has asked for.
    UpdateLengths();
    // At rest the column goes to the wanted row, which may exist only now. On its way to a row
    // that has just gone it chooses again: with target 9 and 5 rows left, row 4 at most.
    if (!is_open_) {
      ShowWanted();
    } else if (axis_.IsMoving() && target_ > LastRow()) {
      Settle(0);
    }
  }

  // --- Painting and touches ---

  // The lines, above the rows.
  void Paint(Painter& painter) override {
    painter.Draw(*this, [this](ui::Ref<ui::Canvas> canvas, Size box) {
      const auto top = static_cast<float>(Middle());
      const ui::RRect indicator{{0, top, box.width, top + RowHeight()}, {}};
      PaintBorder(canvas, props_.indicator_border, indicator,
                  BorderWidths(props_.indicator_border, window().pixel_ratio()));
    });
  }

  // --- Fingers ---

  void ListDragTakers(std::vector<DragTaker*>& takers) override { takers.push_back(this); }
  bool Wants(const Drag& drag) const override { return !drag.horizontal && drag.HasBegun(); }
  bool IsGliding() const override { return axis_.IsMoving(); }
  // Leaves is_open_ as it is, so a movement that the finger has stopped still gets its end told
  // later.
  void Touched() override {
    is_touched_ = true;
    axis_.Stop();
  }
  void Move(const Drag& drag) override {
    if (!axis_.IsHeld()) axis_.Hold(drag.start.y);
    MoveTo(axis_.Under(drag.place.y), /*by_finger=*/true);
  }
  void End(const Drag& drag) override {
    axis_.LetGo();
    // A finger that goes up has a negative velocity, but makes the offset grow, hence the sign.
    Settle(-drag.velocity.y);
  }
  void Released() override {
    is_touched_ = false;
    // For a finger that has stopped a movement between two rows without dragging. If End has
    // already started one, it goes on.
    if (is_open_ && !axis_.IsMoving()) Settle(0);
  }
  bool Wheel(Point way) override {
    const double offset = axis_.Limit(axis_.offset() + way.y);
    // At an end of the column the wheel has no effect and isn't taken.
    if (offset == axis_.offset()) return false;
    axis_.Stop();
    MoveTo(offset);
    // A wheel has no release that would call Settle; Animate does so when this alarm rings.
    wheel_rests_.Set(*this, kWheelPause);
    return true;
  }

  bool Animate(TimePoint now) override {
    // By then a finger may hold the column, or SetCurrent may have closed the movement. Neither
    // must be disturbed by the wheel's alarm.
    if (wheel_rests_.Rings() && !is_touched_ && is_open_ && !axis_.IsMoving()) Settle(0);
    if (!axis_.IsMoving()) return false;
    const double offset = axis_.At(now);
    // At() can end the movement, so this is asked a second time. Rest() then goes to the exact
    // place of the row instead of this offset.
    if (!axis_.IsMoving()) return Rest(), false;
    MoveTo(offset);
    // What only creeps looks at rest: who sees the row there counts on it.
    if (!axis_.IsGliding()) TellChange();
    return true;
  }

  // --- Scripts ---

  // Jumps, and tells nothing.
  void SetCurrent(int32_t row) {
    wanted_ = row;
    // Not limited by the rows there are: if row 7 is set while there are 3, it is shown once it
    // exists, and no change is told. Only a negative row becomes 0.
    told_ = std::max(0, row);
    axis_.Stop();
    // Closed without calling the end handler, even in the middle of a movement.
    is_open_ = false;
    ShowWanted();
  }
  void SetImmediateChange(bool immediate) { props_.immediate_change = immediate; }
  void SetHeight(float height) {
    // Taken with the old height, before the new one is stored, so that the same row stays in the
    // middle: 3.5 rows of 40 points are an offset of 140, and with 50 points 175. UpdateLengths
    // comes before the move, since the range depends on the height too.
    const double rows = axis_.offset() / RowHeight();
    props_.indicator_height = height;
    axis_.Stop();
    UpdateLengths();
    axis_.MoveTo(rows * RowHeight());
    if (is_open_ && !is_touched_) Settle(0);
    MarkNeedsLayout();
    MarkNeedsPaint();
  }
  void SetBorder(const Border& border) {
    props_.indicator_border = border;
    MarkNeedsPaint();
  }
  void SetBackground(Color color) {
    props_.indicator_background = color;
    if (!background_) return;
    background_->color = color;
    background_->MarkNeedsPaint();
  }
  // The member to replace is a template argument, so one method serves the three handler slots.
  template <auto member, typename Handler>
  void Listen(Handler handler) {
    handlers_.*member = handler;
  }

 private:
  // At least 1, for offsets are divided by it.
  float RowHeight() const { return std::max(1.f, props_.indicator_height); }
  double Middle() const { return (size().height - RowHeight()) / 2; }
  double RestOf(int row) const { return static_cast<double>(row) * RowHeight(); }
  int LastRow() const {
    // Begins at -1 to leave out the background: with it and 5 rows there are 6 children, and the
    // last row is 4. A column without rows also gives 0, which keeps the range of the clamps
    // valid.
    int count = background_ && background_->parent() == this ? -1 : 0;
    for (const RenderObject* child = first_child(); child; child = child->next_sibling()) ++count;
    return std::max(0, count - 1);
  }
  // Kept until there are enough rows.
  int Current() const { return std::clamp(wanted_, 0, LastRow()); }
  int NearestTo(double offset) const {
    // An offset of 130 with rows of 40 is 3.25 rows, so row 3. Past an end it is the first or last
    // row.
    return static_cast<int>(
        std::clamp(std::round(offset / RowHeight()), 0.0, static_cast<double>(LastRow())));
  }

  // Only what is in view.
  void FindPlaces(std::vector<ChildPlace>& places) const override {
    double top = Middle() - axis_.offset();
    for (RenderObject* child = first_child(); child; child = child->next_sibling()) {
      const bool is_row = child != background_;
      const double y = is_row ? top : Middle();
      if (is_row) top += RowHeight();
      // The rows stand in order, so the first one below the view ends the loop. In a view of 200
      // with rows of 40 and an offset of 80, row 2 is in the middle at 80, and row 5 at 200 is the
      // first left out.
      if (y >= size().height) break;
      if (y + RowHeight() > 0) places.emplace_back(ChildPlace{child}).matrix.Translate3d(0, y, 0);
    }
  }

  // Of all rows, for whoever asks where one is.
  void PlaceChild(TransformationMatrix& matrix, const RenderObject& child) const override {
    double top = Middle();
    if (&child != background_) top -= axis_.offset();
    for (const RenderObject* row = first_child(); row && row != &child; row = row->next_sibling()) {
      if (row != background_) top += RowHeight();
    }
    matrix.Translate3d(0, top, 0);
  }

  // The last row can move to the middle.
  void UpdateLengths() { axis_.SetLengths(RestOf(LastRow()) + size().height, size().height); }
  void MoveTo(double offset, bool by_finger = false) {
    if (offset == axis_.offset()) return;
    axis_.MoveTo(offset, by_finger);
    MarkMoved();
    // The first real change of the offset opens the movement, and the flag is set before the
    // script runs, so start is told once. SetCurrent, SetHeight and ShowWanted move axis_ directly
    // and open nothing.
    if (!std::exchange(is_open_, true) && handlers_.start) vm::CallHandler(handlers_.start, peer_);
  }

  // To the row that is nearest to where it would come to rest by itself.
  void Settle(double speed) {
    speed = std::abs(speed) < kLeastGlide
                ? 0
                : std::clamp<double>(speed, -kFastestGlide, kFastestGlide);
    const double offset = axis_.offset();
    // From an offset of 100 at 200 points a second, a free glide would end near 200. With rows of
    // 40 that is row 5, if there are as many.
    target_ = NearestTo(Glide{.from = offset, .speed = speed}.End());
    const double rest = RestOf(target_);
    axis_.Stop();
    if (axis_.IsOutside() || std::abs(rest - offset) < RowHeight()) {
      axis_.SpringTo(rest);
    } else {
      // The finger's speed has only chosen the row. The glide gets the speed that ends on it:
      // about 200 points a second for a way of 100.
      axis_.GlideBy(Glide::To(offset, rest).speed, kKeptSpeed);
    }
    StartAnimating();
    if (props_.immediate_change) TellChange();
  }
  void Rest() {
    MoveTo(RestOf(target_));
    // Otherwise the next layout would bring back the row that was wanted before.
    wanted_ = target_;
    TellChange();
    // Asked after the change is told: if that handler calls SetCurrent, the movement is already
    // closed, and no end follows.
    if (std::exchange(is_open_, false) && handlers_.end) vm::CallHandler(handlers_.end, peer_);
  }
  void TellChange() {
    // told_ is updated even without a handler, so one that is set later doesn't hear of this row
    // afterwards.
    if (std::exchange(told_, target_) == target_ || !handlers_.change) return;
    vm::CallHandler(handlers_.change, peer_, static_cast<int32_t>(target_));
  }
  void ShowWanted() {
    const double rest = RestOf(Current());
    if (rest == axis_.offset()) return;
    axis_.MoveTo(rest);
    MarkMoved();
  }

  const Peer peer_;
  PickerColumnProps props_;
  PickerHandlers handlers_;
  IndicatorBackground* background_ = nullptr;  // A child, as soon as it is shown.

  Axis axis_;
  int32_t wanted_;  // May have no row yet.
  int told_ = 0;    // The last one that the script has set or heard.
  int target_ = 0;  // Of the movement.

  bool is_open_ = false;  // A movement whose end isn't told.
  bool is_touched_ = false;
  Alarm wheel_rests_;
};

void DeclarePickerColumn(Slots& slots) {
  slots.On<Slot::kMountPickerViewColumn, [](Peer peer, const PickerColumnProps& props,
                                            const PickerHandlers& handlers, const Children& rows) {
    return std::make_unique<RenderPickerColumn>(peer, props, handlers, rows);
  }>();
  using Column = RenderPickerColumn;
  slots.On<Slot::kUpdatePickerColumnOnChangeHandler,
           &Column::Listen<&PickerHandlers::change, OnPeerInt>>();
  slots.On<Slot::kUpdatePickerColumnOnStartHandler,
           &Column::Listen<&PickerHandlers::start, OnPeer>>();
  slots.On<Slot::kUpdatePickerColumnOnEndHandler, &Column::Listen<&PickerHandlers::end, OnPeer>>();
  slots.On<Slot::kUpdatePickerColumnCurrent, &Column::SetCurrent>();
  slots.On<Slot::kUpdatePickerColumnImmediateChange, &Column::SetImmediateChange>();
  slots.On<Slot::kUpdatePickerColumnIndicatorHeight, &Column::SetHeight>();
  slots.On<Slot::kUpdatePickerColumnIndicatorBorder, &Column::SetBorder>();
  slots.On<Slot::kUpdatePickerColumnIndicatorBackgroundColor, &Column::SetBackground>();
  // Goes to SetRows and not straight to SetChildren, which would leave out the background.
  slots.On<Slot::kPickerViewColumnUpdateChildren, &Column::SetRows>();
}

}  // namespace framework
