#include <algorithm>
#include <cmath>
#include <optional>

#include "framework/box/box_shape.h"
#include "framework/input/pointers.h"
#include "framework/render/alarm.h"
#include "framework/render/painter.h"
#include "framework/render/placed_children.h"
#include "framework/scroll/physics.h"
#include "framework/window.h"

// Pages side by side, one or several of which are seen. What moves is the offset: how far the row
// of pages has been pushed on, in points. Page k rests in front at RestOf(k).
namespace framework {

namespace {

constexpr double kDefaultAlignment = -100;
constexpr TimeDelta kLeastInterval = std::chrono::milliseconds(16);
constexpr double kUsualDuration = 500;  // milliseconds, in which the spring has its own pace

TimeDelta Milliseconds(double count) {
  return std::chrono::duration_cast<TimeDelta>(
      std::chrono::duration<double, std::milli>(std::clamp(count, 0.0, 1e12)));
}

float FiniteOr(float value, float usual) { return std::isfinite(value) ? value : usual; }

}  // namespace

class RenderSwiper final : public CutChildren, public DragTaker {
 public:
  RenderSwiper(Peer peer, const SwiperProps& props, GestureRecognizers gestures,
               const SwiperHandlers& handlers, const Children& children)
      : peer_(peer),
        props_(props),
        gestures_(ReadHandlers(gestures)),
        handlers_(handlers),
        wanted_page_(std::max(0, props.current)) {
    SetChildren(children);
    page_ = PageToShow();
  }

  // --- Layout ---

  void LayOutAgain() override {
    const float room = static_cast<float>(Room());
    const Size item = props_.vertical ? Size{size().width, room} : Size{room, size().height};
    LayOutChildren(item);
    // Pages may have come or gone, and with them the one that a script has asked for.
    if (!IsMoving() && !is_touched_) ShowWantedPage();
    // Or the one that it is on its way to.
    if (IsMoving() && !IsCircular() && target_page_ > LastPage()) SpringTo(LastPage(), 0, source_);
    // With another page there may be something to turn.
    if (!IsMoving() && !is_touched_ && !turns_.IsSet()) WaitForAutoplay();
  }

  // --- Painting and touches ---

  void ListDragTakers(std::vector<DragTaker*>& takers) override { takers.push_back(this); }

  void Paint(Painter& painter) override {
    if (!props_.indicator_dots || Count() == 0) return;
    painter.Draw(*this, [this](ui::Ref<ui::Canvas> canvas, Size box) { DrawDots(canvas, box); });
  }

  // --- Fingers ---

  std::span<const GestureHandler> handlers() const override { return gestures_; }
  void SetGestures(GestureRecognizers gestures) { gestures_ = ReadHandlers(gestures); }
  bool Wants(const Drag& drag) const override {
    const double way = Along({drag.place.x - drag.start.x, drag.place.y - drag.start.y});
    if (drag.horizontal == props_.vertical || std::abs(way) <= kTapSlop || Count() == 0) {
      return false;
    }
    return IsCircular() || (way > 0 ? offset_ < RestOf(LastPage()) : offset_ > RestOf(0));
  }
  void Move(const Drag& drag) override {
    const double place = Along(drag.place);
    if (!std::exchange(has_drag_, true)) {
      drag_place_ = place;
      drag_offset_ = offset_;
    }
    MoveTo(Limited(drag_offset_ + place - drag_place_));
  }
  void End(const Drag& drag) override {
    has_drag_ = false;
    const double speed = Along(drag.velocity);
    const double aim = Glide{.from = offset_, .speed = speed}.End();
    SpringTo(NearestPage(aim), speed, kTurnedByFinger);
  }
  void Touched() override {
    is_touched_ = true;
    // The next swipe begins before the page of the last one rests.
    if (IsMoving() && source_ == kTurnedByFinger) ComeToFront(NearestPage(offset_), source_);
    movement_ = Movement();  // it stops where it is
  }
  void Released() override {
    is_touched_ = false;
    if (std::exchange(is_delayed_, false)) {
      TurnTo(wanted_page_);
    } else if (!IsMoving() && (offset_ != RestOf(page_) || IsHeldBack())) {
      SpringTo(NearestPage(offset_), 0, kTurnedByFinger);
    } else if (!IsMoving() && !turns_.IsSet()) {
      WaitForAutoplay();  // the finger has stopped a turn before it moved anything
    }
  }

  // --- Scripts ---

  void AnimateToPage(int32_t page) { AskFor(page, true); }
  void JumpToPage(int32_t page) { AskFor(page, false); }

  template <auto member, typename Value>
  void Set(Value value) {
    props_.*member = value;
    MarkNeedsLayout();
    MarkNeedsPaint();
  }
  void SetIndicator(bool dots, const SwiperIndicatorSettings& settings) {
    props_.indicator_dots = dots;
    props_.indicator = settings;
    MarkNeedsPaint();
  }
  void SetAutoplay(bool autoplay, int64_t interval_ms, int64_t duration_ms) {
    props_.autoplay = autoplay;
    props_.interval = static_cast<float>(interval_ms);
    props_.duration = static_cast<float>(duration_ms);
    WaitForAutoplay();
  }
  void SetScrollCallback(OnSwiperScroll callback) { handlers_.scroll = callback; }
  void SetPageChangedCallback(OnPageChanged callback) { handlers_.page_changed = callback; }

  void Attached() override { WaitForAutoplay(); }
  Point PlaceAtRest(const RenderObject& child) const override {
    const Point start = InView(StartOf(IndexOf(child), RestOf(0))), place = child.place();
    return {place.x + start.x, place.y + start.y};
  }

  bool Animate(TimePoint now) override {
    if (IsMoving()) {
      Step(now);
    } else if (turns_.Rings()) {
      Autoplay();
    }
    return IsMoving();
  }

 private:
  void ChildrenChanged() override {
    CutChildren::ChildrenChanged();
    count_.reset();
    MarkNeedsPaint();  // a dot for each
  }

  // --- The row of pages ---

  int Count() const {
    if (!count_) count_ = static_cast<int>(children().size());
    return *count_;
  }
  int IndexOf(const RenderObject& child) const {
    int index = 0;
    for (const RenderObject* at = first_child(); at != &child; at = at->next_sibling()) ++index;
    return index;
  }
  double Length() const { return props_.vertical ? size().height : size().width; }
  double ShownPages() const {
    const float count = FiniteOr(props_.display_multiple_items, 1);
    return count > 0 ? count : 1;
  }
  // Of one page.
  double Room() const {
    const double margins = FiniteOr(props_.previous_margin, 0) + FiniteOr(props_.next_margin, 0);
    return std::max(1.0, (Length() - margins) / ShownPages());
  }
  bool IsCircular() const { return props_.circular && Count() > ShownPages(); }
  int LastPage() const {
    if (IsCircular()) return Count() - 1;
    return std::max(0, static_cast<int>(std::ceil(Count() - ShownPages())));
  }
  double RestOf(int page) const {
    double rest = page * Room() - FiniteOr(props_.previous_margin, 0);
    if (props_.snap_to_edge && !IsCircular()) {
      rest = std::max(0.0, std::min(rest, Count() * Room() - Length()));
    }
    return rest;
  }
  // Where it begins in the view when the row has been pushed on that far.
  double StartOf(int page, double offset) const {
    const double start = page * Room() - offset;
    return IsReversed() ? Length() - start - Room() : start;
  }
  Point InView(double along) const { return props_.vertical ? Point{0, along} : Point{along, 0}; }
  int FirstSeen() const { return static_cast<int>(std::floor(offset_ / Room())); }
  double Limited(double offset) const {
    return IsCircular() ? offset : std::clamp(offset, RestOf(0), RestOf(LastPage()));
  }
  // No further than the next one on either side of where it is.
  int NearestPage(double aim) const {
    int before = static_cast<int>(std::floor((offset_ - RestOf(0)) / Room()));
    if (!IsCircular()) {
      const int last = LastPage();
      before = 0;
      while (before < last && RestOf(before + 1) <= offset_) ++before;
    }
    const int behind = IsCircular() ? before + 1 : std::min(before + 1, LastPage());
    return std::abs(aim - RestOf(before)) <= std::abs(aim - RestOf(behind)) ? before : behind;
  }
  int ItemOf(int page) const {
    const int count = std::max(1, Count());
    return (page % count + count) % count;
  }

  bool IsReversed() const {
    return props_.axis_direction == AxisDirection::kRight ||
           props_.axis_direction == AxisDirection::kDown;
  }
  // How far the row is pushed on by a way on the screen.
  double Along(Point way) const {
    const double along = props_.vertical ? way.y : way.x;
    return IsReversed() ? along : -along;
  }

  void FindPlaces(std::vector<ChildPlace>& places) const override {
    const Children items = children();
    const int count = static_cast<int>(items.size());
    if (count == 0) return;
    const double room = Room(), cached = std::max(0.f, FiniteOr(props_.cache_extent, 0));
    const auto add = [&](int page) {
      const double start = StartOf(page, offset_);
      const Point way = InView(start);
      ChildPlace& place = places.emplace_back(ChildPlace{items[ItemOf(page)]});
      place.is_near = start + room > -cached && start < Length() + cached;
      place.matrix.Translate3d(way.x, way.y, 0);
      place.in_row = InView(StartOf(page, 0));
    };
    if (!IsCircular()) {
      for (int page = 0; page < count; ++page) add(page);
      return;
    }
    // One round around what is seen, and as many more as are seen twice.
    const int first = FirstSeen();
    const int seen = static_cast<int>(std::ceil((offset_ + Length()) / room)) - first;
    for (int page = first + std::max(count, seen) - 1; page >= first; --page) add(page);
  }

  // Without the places of all others, for many elements in the pages may be observed.
  void PlaceChild(TransformationMatrix& matrix, const RenderObject& child) const override {
    int page = IndexOf(child);
    if (IsCircular()) page = FirstSeen() + ItemOf(page - FirstSeen());
    const Point way = InView(StartOf(page, offset_));
    matrix.Translate3d(way.x, way.y, 0);
  }

  // --- Movement ---

  bool IsMoving() const { return !movement_.IsOver(); }
  // A finger has stopped what a script had asked for.
  bool IsHeldBack() const { return page_ != PageToShow(); }

  void MoveTo(double offset) {
    if (offset == offset_) return;
    const int front = props_.indicator_dots ? NearestDot() : 0;
    offset_ = offset;
    if (props_.indicator_dots && NearestDot() != front) MarkNeedsPaint();
    MarkMoved();
    const auto state = std::exchange(has_told_move_, true) ? kSwiperMoves : kSwiperBegins;
    if (state == kSwiperBegins) turns_.Stop();
    TellScroll(state);
  }
  void TellScroll(SwiperState state) const {
    if (handlers_.scroll) vm::CallHandler(handlers_.scroll, peer_, offset_ - RestOf(page_), state);
  }

  void Begin(int page, PageSource source, Movement movement) {
    target_page_ = page;
    source_ = source;
    movement_ = std::move(movement);
    StartAnimating();
  }
  void SpringTo(int page, double speed, PageSource source) {
    Begin(page, source, Movement(Spring::Within(offset_, RestOf(page), speed)));
  }
  void Turn(int page, PageSource source) {
    const double end = RestOf(page), duration = FiniteOr(props_.duration, 0);
    if (props_.easing_function == "default" && duration > 0) {
      const double rate = kSpring * kUsualDuration / duration;
      Begin(page, source, Movement(Spring{.from = offset_, .to = end, .rate = rate}));
    } else {
      Begin(page, source,
            Movement(Ease{offset_, end, duration / 1000, EasingOf(props_.easing_function)}));
    }
  }

  void Step(TimePoint now) {
    if (Ease* const ease = movement_.As<Ease>()) ease->to = RestOf(target_page_);
    const double offset = movement_.At(now);
    movement_.IsOver() ? ArriveAt(target_page_, source_) : MoveTo(offset);
  }
  // Unless the script that hears of the movement has asked for another page.
  void ArriveAt(int page, PageSource source) {
    const double end = RestOf(page);
    MoveTo(end);
    if (!IsMoving() && offset_ == end) Rest(page, source);
  }

  void Rest(int page, PageSource source) {
    const double way = offset_ - RestOf(page_);
    ComeToFront(page, source);
    if (std::exchange(has_told_move_, false) && handlers_.scroll) {
      vm::CallHandler(handlers_.scroll, peer_, way, static_cast<uint8_t>(kSwiperRests));
    }
    WaitForAutoplay();
  }

  // Scripts that count pages take the shorter way from one to the next, as for the three circular
  // ones of a calendar. Where a finger has gone the other way round they hear of each page on it.
  void ComeToFront(int page, PageSource source) {
    const int way = page - page_, step = way < 0 ? -1 : 1;
    if (source == kTurnedByFinger && IsCircular() && 2 * std::abs(way) >= Count()) {
      for (int next = page_ + step; next != page; next += step) TellPage(ItemOf(next), source);
    }
    // The same place, without the rounds that have been made.
    offset_ = RestOf(ItemOf(page)) + (offset_ - RestOf(page));
    // A script may have asked for a page that has come meanwhile, or is yet to come.
    if (source == kTurnedByScript && ItemOf(page) != wanted_page_) return ShowWantedPage();
    TellPage(ItemOf(page), source);
  }
  void TellPage(int item, PageSource source) {
    const bool is_news = item != page_ || item != wanted_page_;
    page_ = wanted_page_ = item;
    if (is_news && handlers_.page_changed) {
      vm::CallHandler(handlers_.page_changed, peer_, static_cast<uint32_t>(item),
                      static_cast<uint8_t>(source));
    }
  }

  // --- Pages that are asked for ---

  // The wanted one, or the last one until that has an item.
  int PageToShow() const { return std::min(wanted_page_, LastPage()); }
  void AskFor(int32_t page, bool animated) {
    wanted_page_ = std::max(0, page);
    if (is_touched_) {
      is_delayed_ = true;
    } else if (animated) {
      TurnTo(wanted_page_);
    } else {
      movement_ = Movement();
      if (PageToShow() != wanted_page_) return ShowWantedPage();  // its item has yet to come
      ArriveAt(wanted_page_, kTurnedByScript);
    }
  }
  void TurnTo(int page) {
    int shown = std::min(page, LastPage());
    if (IsCircular()) {
      // The shorter way.
      const int count = Count(),
                now = static_cast<int>(std::lround((offset_ - RestOf(0)) / Room()));
      int steps = ItemOf(shown - now);
      if (steps > count / 2) steps -= count;
      shown = now + steps;
    }
    Turn(shown, kTurnedByScript);
  }
  // Without a word: the script knows what it has asked for.
  void ShowWantedPage() {
    page_ = PageToShow();
    if (offset_ == RestOf(page_)) return;
    offset_ = RestOf(page_);
    MarkMoved();
    if (props_.indicator_dots) MarkNeedsPaint();
  }

  // --- Autoplay ---

  void WaitForAutoplay() {
    turns_.Stop();
    if (!props_.autoplay || LastPage() == 0 || !attached()) return;
    turns_.Set(*this, std::max(kLeastInterval, Milliseconds(FiniteOr(props_.interval, 5000))));
  }
  void Autoplay() {
    if (!props_.autoplay || LastPage() == 0 || !attached()) return;
    bool is_covered = false;
    for (const RenderObject* object = this; object; object = object->parent()) {
      is_covered |= object->IsGone();
    }
    if (is_touched_ || is_covered) return WaitForAutoplay();
    Turn(IsCircular() || page_ < LastPage() ? page_ + 1 : 0, kTurnedByAutoplay);
  }

  // --- The marks of the pages ---

  int NearestDot() const {
    int nearest = 0;
    if (IsCircular()) return ItemOf(std::lround((offset_ - RestOf(0)) / Room()));
    const int last = LastPage();
    for (int page = 1; page <= last; ++page) {
      if (std::abs(offset_ - RestOf(page)) < std::abs(offset_ - RestOf(nearest))) nearest = page;
    }
    return nearest;
  }

  void DrawDots(ui::Ref<ui::Canvas> canvas, Size box) const {
    const SwiperIndicatorSettings& dots = props_.indicator;
    const int count = LastPage() + 1, active = NearestDot();
    const float step_x = props_.vertical ? 0 : dots.width + dots.spacing;
    const float step_y = props_.vertical ? dots.height + dots.spacing : 0;
    const float width = (count - 1) * step_x + dots.width;
    const float height = (count - 1) * step_y + dots.height;
    // In the middle of the lower edge, or of the right one.
    const auto alignment = [](double given, double usual) {
      return given == kDefaultAlignment ? usual : given;
    };
    const double across = alignment(dots.alignment_x, props_.vertical ? 1 : 0);
    const double down = alignment(dots.alignment_y, props_.vertical ? 0 : 1);
    const auto start = [&](double aligned, float whole, float part) {
      const double free = whole - 2 * dots.margin - part;
      return static_cast<float>(dots.margin + free * (aligned + 1) / 2);
    };
    const float left = start(across, box.width, width) + dots.offset_x;
    const float top = start(down, box.height, height) + dots.offset_y;
    for (int i = 0; i < count; ++i) {
      const int place = IsReversed() ? count - 1 - i : i;
      const float x = left + place * step_x, y = top + place * step_y;
      const engine::Rect dot{x, y, x + dots.width, y + dots.height};
      const Color color = i == active ? dots.active_color : dots.color;
      ui::Canvas_drawRRect(canvas, engine::RRect::FromRadius(dot, dots.radius),
                           {.color = color.argb()});
    }
  }

  const Peer peer_;
  SwiperProps props_;
  std::vector<GestureHandler> gestures_;
  SwiperHandlers handlers_;

  mutable std::optional<int> count_;  // of the pages, for the place of each one depends on it
  double offset_ = 0;
  int page_ = 0;             // at rest, the last time
  int wanted_page_;          // the last one that was told or asked for; may have no item yet
  bool is_delayed_ = false;  // it was asked for under a finger

  bool is_touched_ = false, has_drag_ = false;
  double drag_place_ = 0, drag_offset_ = 0;

  Movement movement_;
  int target_page_ = 0;  // of it
  PageSource source_ = kTurnedByScript;
  bool has_told_move_ = false;
  Alarm turns_;
};

void DeclareSwiper(Slots& slots) {
  slots.On<Slot::kMountSwiperRenderObject,
           [](Peer peer, const SwiperProps& props, GestureRecognizers gestures,
              const SwiperHandlers& handlers, const Children& children) {
             return std::make_unique<RenderSwiper>(peer, props, gestures, handlers, children);
           }>();
  using Props = SwiperProps;
  slots.On<Slot::kSwiperSetGestures, &RenderSwiper::SetGestures>();
  slots.On<Slot::kSwiperSetAxisDirection,
           &RenderSwiper::Set<&Props::axis_direction, AxisDirection>>();
  slots.On<Slot::kSwiperSetDisplayMultipleItems,
           &RenderSwiper::Set<&Props::display_multiple_items, float>>();
  slots.On<Slot::kSwiperSetPreviousMargin, &RenderSwiper::Set<&Props::previous_margin, float>>();
  slots.On<Slot::kSwiperSetNextMargin, &RenderSwiper::Set<&Props::next_margin, float>>();
  slots.On<Slot::kSwiperSetSnapToEdge, &RenderSwiper::Set<&Props::snap_to_edge, bool>>();
  slots.On<Slot::kSwiperSetVertical, &RenderSwiper::Set<&Props::vertical, bool>>();
  slots.On<Slot::kSwiperSetCircular, &RenderSwiper::Set<&Props::circular, bool>>();
  slots.On<Slot::kSwiperSetCacheExtent, &RenderSwiper::Set<&Props::cache_extent, float>>();
  slots.On<Slot::kSwiperAnimateToPage, &RenderSwiper::AnimateToPage>();
  slots.On<Slot::kSwiperJumpToPage, &RenderSwiper::JumpToPage>();
  slots.On<Slot::kSwiperSetIndicator, &RenderSwiper::SetIndicator>();
  slots.On<Slot::kSwiperSetAutoplay, &RenderSwiper::SetAutoplay>();
  slots.On<Slot::kSwiperSetScrollCallback, &RenderSwiper::SetScrollCallback>();
  slots.On<Slot::kSwiperSetPageChangedCallback, &RenderSwiper::SetPageChangedCallback>();
}

}  // namespace framework
