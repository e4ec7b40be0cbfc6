#include <algorithm>
#include <cmath>
#include <optional>

#include "framework/input/pointers.h"
#include "framework/render/alarm.h"
#include "framework/scroll/physics.h"
#include "framework/scroll/scroll_partner.h"
#include "framework/window.h"

namespace framework {

namespace {
// A list or wheel that has moved the sheet may go on until then; only afterwards it comes to rest.
constexpr TimeDelta kPause = std::chrono::milliseconds(200);
}  // namespace

// A sheet at the lower edge of its room, which a finger or a script draws up. Its height is a share
// of the room.
class RenderDraggableSheet final : public RenderObject, public DragTaker, public ScrollPartner {
 public:
  RenderDraggableSheet(Peer peer, const DraggableSheetProps& props, OnSizeUpdate on_size_update,
                       RenderObject* child)
      : RenderObject(LayoutRole::kHost),
        peer_(peer),
        props_(props),
        on_size_update_(on_size_update) {
    AdoptChild(child);
    share_ = told_share_ = Limited(props.initial_child_size);
  }

  // --- Layout ---

  void LayOutAgain() override {
    if (size().height > 0 && asked_early_) ScrollTo(*std::exchange(asked_early_, {}));
    RenderObject* sheet = first_child();
    if (!sheet) return;
    float height = static_cast<float>(share_ * size().height);
    if (!props_.expand) {
      height = std::min(height, sheet->LayoutPart({.length = height, .across = size().width}));
    }
    sheet->Layout({size().width, height});
    sheet->PutAt({0, size().height - height});
  }

  // --- Fingers ---

  // Beside the sheet its room is as if it weren't there.
  bool HitTest(HitPath& path, Point point) const override {
    if (!RenderObject::HitTest(path, point)) return false;
    path.Add(*this, point);
    return true;
  }
  void ListDragTakers(std::vector<DragTaker*>& takers) override { takers.push_back(this); }
  bool Wants(const Drag& drag) const override {
    const double way = drag.start.y - drag.place.y;
    if (drag.horizontal || std::abs(way) <= kTapSlop) return false;
    return way > 0 ? share_ < Largest() : share_ > Least();
  }
  void Move(const Drag& drag) override {
    if (!drag_start_) drag_start_ = {drag.start.y, share_};
    MoveTo(drag_start_->second + (drag_start_->first - drag.place.y) / size().height);
  }
  void End(const Drag& drag) override {
    drag_start_.reset();
    const double height = size().height, speed = -drag.velocity.y;
    const Glide glide{.from = share_ * height, .speed = speed};
    if (props_.snap) {
      SpringTo(NearestRest(glide.End() / height), speed);
    } else if (glide.Duration() > 0) {
      Begin(Movement(glide));
    }
  }
  void Touched() override {
    is_touched_ = true;
    movement_ = Movement();
  }
  void Released() override {
    is_touched_ = false;
    ComeToRest();
  }

  // --- Together with a list in it ---

  ScrollPartner* scroll_partner(AssociativeContainer kind) override {
    return kind == AssociativeContainer::kDraggableSheet ? this : nullptr;
  }
  bool CanMove(double way) const override {
    return way > 0 ? share_ < Largest() : share_ > Least();
  }
  double MoveBy(double way) override {
    if (!(size().height > 0) || !CanMove(way)) return way;
    movement_ = Movement();
    const double wanted = share_ + way / size().height;
    MoveTo(wanted);
    rests_.Set(*this, kPause);
    return (wanted - share_) * size().height;
  }
  bool Release(double speed) override {
    if (!props_.snap || (speed >= 0 && share_ == Largest())) return false;
    const double height = size().height;
    const double rest = NearestRest(Glide{share_ * height, speed}.End() / height);
    if (rest != share_) SpringTo(rest, speed);
    return true;
  }

  // --- Scripts ---

  void SetInitialSize(float size) {
    props_.initial_child_size = size;
    if (!has_moved_) Show(Limited(size));
  }
  template <auto member, typename Value>
  void Set(Value value) {
    props_.*member = value;
    Show(Limited(has_moved_ ? share_ : props_.initial_child_size));
    MarkNeedsLayout();
  }
  void SetSnapSizes(Floats sizes) { props_.snap_sizes.assign(sizes.begin(), sizes.end()); }

  void ScrollTo(const SheetScrollOptions& options) {
    if (!(size().height > 0)) {
      asked_early_ = options;
      return;
    }
    const double wanted =
        Limited(options.by_pixels ? options.pixels / size().height : options.size);
    movement_ = Movement();
    if (!options.animated || options.duration_ms <= 0) return MoveTo(wanted);
    const double height = size().height;
    Begin(Movement(Ease{share_ * height, wanted * height, options.duration_ms / 1000.0,
                        EasingOf(options.easing)}),
          wanted);
  }

  bool Animate(TimePoint now) override {
    if (!movement_.IsOver()) Step(now);
    if (rests_.Rings()) ComeToRest();
    if (std::exchange(told_share_, share_) != share_ && on_size_update_) {
      vm::CallHandler(on_size_update_, peer_, share_ * size().height, share_);
    }
    return !movement_.IsOver();
  }

 private:
  // --- Sizes: a least one above the largest counts as the largest ---

  static double Share(double value) { return value > 0 ? std::min(value, 1.0) : 0; }
  double Least() const { return Share(props_.min_child_size); }
  double Largest() const { return std::max(Least(), Share(props_.max_child_size)); }
  double Limited(double share) const { return std::clamp(Share(share), Least(), Largest()); }

  // No further than the next one on either side of where it is.
  double NearestRest(double aim) const {
    double below = Least(), above = Largest();
    for (const float size : props_.snap_sizes) {
      const double rest = Limited(size);
      if (rest <= share_) below = std::max(below, rest);
      if (rest >= share_) above = std::min(above, rest);
    }
    return std::abs(aim - below) <= std::abs(aim - above) ? below : above;
  }

  // --- Movement ---

  void ComeToRest() {
    rests_.Stop();
    if (is_touched_ || !movement_.IsOver() || !props_.snap) return;
    const double rest = NearestRest(share_);
    if (rest != share_) SpringTo(rest, 0);
  }
  void Step(TimePoint now) {
    const double place = movement_.At(now);
    const double share = movement_.IsOver() && target_ ? *target_ : place / size().height;
    MoveTo(share);
    if (!target_ && share != share_) movement_ = Movement();  // a glide has met the end
  }
  // `target`: the share that it ends at, however high the room is by then.
  void Begin(Movement movement, std::optional<double> target = {}) {
    movement_ = std::move(movement);
    target_ = target;
    StartAnimating();
  }
  void SpringTo(double share, double speed) {
    const double height = size().height;
    Begin(Movement(Spring::Within(share_ * height, share * height, speed)), share);
  }
  void MoveTo(double share) {
    has_moved_ = true;
    Show(Limited(share));
  }
  void Show(double share) {
    if (share == share_) return;
    share_ = share;
    MarkNeedsLayout();
    StartAnimating();  // tells it with the next frame
  }

  const Peer peer_;
  DraggableSheetProps props_;
  const OnSizeUpdate on_size_update_;

  double share_ = 0, told_share_ = 0;
  bool has_moved_ = false, is_touched_ = false;
  Alarm rests_;                                          // unless it moves again before
  std::optional<std::pair<double, double>> drag_start_;  // place of the finger, share

  // Of a script that shows the sheet and opens it in one go: it has no size yet.
  std::optional<SheetScrollOptions> asked_early_;

  Movement movement_;             // in points
  std::optional<double> target_;  // none: a glide's
};

void DeclareDraggableSheet(Slots& slots) {
  using Props = DraggableSheetProps;
  using Sheet = RenderDraggableSheet;
  slots.On<Slot::kMountDraggableSheet, [](Peer peer, const DraggableSheetProps& props,
                                          OnSizeUpdate on_size_update, RenderObject* child) {
    return std::make_unique<Sheet>(peer, props, on_size_update, child);
  }>();
  slots.On<Slot::kUpdateDraggableSheetInitialChildSize, &Sheet::SetInitialSize>();
  slots.On<Slot::kUpdateDraggableSheetMinChildSize, &Sheet::Set<&Props::min_child_size, float>>();
  slots.On<Slot::kUpdateDraggableSheetMaxChildSize, &Sheet::Set<&Props::max_child_size, float>>();
  slots.On<Slot::kUpdateDraggableSheetExpand, &Sheet::Set<&Props::expand, bool>>();
  slots.On<Slot::kUpdateDraggableSheetSnap, &Sheet::Set<&Props::snap, bool>>();
  slots.On<Slot::kUpdateDraggableSheetSnapSizes, &Sheet::SetSnapSizes>();
  slots.On<Slot::kScrollDraggableSheetTo, &Sheet::ScrollTo>();
}

}  // namespace framework
