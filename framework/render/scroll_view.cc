/*
 * Shows a run of children through a view of given size, moves it by finger, wheel and script, and
 * tells the handlers about it. Jumps wait in wanted_ and rows to be shown in wanted_row_ until
 * Layout has measured the children; fingers and wheel act at once. These ways meet in MoveTo,
 * which sets offset_ and asks for a frame. Animate then advances movement_, compares offset_ with
 * reported_ and calls the handlers, so reports come with frames and not with each change. When
 * rows further up change their length, Shift moves offset_, reported_, the drag and the movement
 * together, so that the seen rows stay and no scroll is told.
 */
#include "framework/render/scroll_view.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <utility>

#include "framework/render/box_shape.h"
#include "framework/scroll/section.h"
#include "framework/window.h"

namespace framework {

namespace {

constexpr uint8_t kList = 2;  // the type whose rows are mounted late
// In force as long as min_drag_distance is NaN.
constexpr float kMinDrag = 18;
constexpr float kMostReach = 5000;
// Bounds the search in Layout, where a new offset can bring other rows near, and their lengths
// another offset.
constexpr int kLayoutRounds = 5;
constexpr double kAnimation = 0.3, kLongestAnimation = 5;  // seconds

}  // namespace

RenderScrollView::RenderScrollView(Peer peer, const ScrollViewProps& props,
                                   const ScrollViewHandlers& handlers, vm::Value children)
    : peer_(peer),
      props_(props),
      handlers_(handlers),
      late_(peer, ScrollViewMountChild, children),
      late_changed_(late_.HasMissing()) {
  SetChildren(ReadList<RenderObject>(children));
  // Can't be applied here: Limit needs the length of the content, which the first layout finds.
  if (props.scroll_top || props.scroll_left) wanted_ = {props.scroll_left, props.scroll_top};
}

void RenderScrollView::Visit(vm::Visitor& visitor) const {
  RenderObject::Visit(visitor);
  late_.Visit(visitor);
  // A row that is waited for needn't be in this tree yet, so the request itself has to keep it
  // alive.
  if (wanted_row_) visitor.Visit(wanted_row_->row);
}

// ---- Layout ---------------------------------------------------------------------------------

void RenderScrollView::Layout(Size size) {
  SetSize(size);
  // The flag is cleared first, so that a change asked for during Update counts for the next
  // layout.
  if (std::exchange(late_changed_, false)) late_.Update(*this);
  has_sections_ = HasSections(*this);
  // Has to come before LayOutRows, which overwrites the places that the anchor is measured by.
  Anchor anchor = FindAnchor();
  // Sections lay out what is near, and that may turn out to be elsewhere.
  for (int round = 0; round < kLayoutRounds; ++round) {
    const double seen = Along(offset_);
    LayOutRows();
    // Say the offset is 500 and the anchor began at 480, so below is -20. If it begins at 530 now,
    // the shift is 530 - 500 + 20 = 50: the offset becomes 550, and the row is at -20 again.
    if (anchor.row && IsBelow(*anchor.row)) Shift(StartOf(*anchor.row) - seen - anchor.below);
    Point offset = offset_;
    // Taken out in the first round, so that later rounds only correct the result and don't jump
    // again. NaN leaves its axis where it is.
    if (const auto wanted = std::exchange(wanted_, std::nullopt)) {
      if (!std::isnan(wanted->x)) offset.x = wanted->x;
      if (!std::isnan(wanted->y)) offset.y = wanted->y;
    }
    FindWanted(offset);
    // A finger or a spring may hold the content past its end. Limit would snap it back in the
    // middle of that.
    const bool is_pulled = drag_start_ || (movement_ && movement_->spring);
    MoveTo(is_pulled ? offset : Limit(offset), false);
    // Without sections the lengths don't depend on the offset, and one round is enough. With them
    // it goes on until a round leaves the offset as it was.
    if (!has_sections_ || Along(offset_) == seen) break;
    anchor = FindAnchor();
  }
  // Good for one layout only; HoldPosition has to be called again for the next.
  holds_position_ = false;
  if (!is_moving_) {
    const Point end = Limit({INFINITY, INFINITY});
    to_start_ = Along(offset_);
    to_end_ = Along(end) - to_start_;
  }
}

void RenderScrollView::LayOutRows() {
  const EdgeInsets& padding = props_.padding;
  const bool horizontal = IsHorizontal();
  const float across = horizontal ? size().height - padding.top - padding.bottom
                                  : size().width - padding.left - padding.right;
  // An extent that isn't finite counts as 0, others are held between 0 and kMostReach, lest a huge
  // one have a whole long list laid out.
  const float reach =
      std::isfinite(props_.cache_extent) ? std::clamp(props_.cache_extent, 0.f, kMostReach) : 0;
  float length = horizontal ? padding.left : padding.top;
  for (RenderObject* child : children()) {
    if (child->parent() != this) continue;
    // The start is counted from the child: with an offset of 600 a child at 400 gets 200, and one
    // at 900 gets -300. Padding wider than the view would make the room across negative, hence the
    // 0.
    const float own = child->LayoutPart({.start = static_cast<float>(Along(offset_) - length),
                                         .length = horizontal ? size().width : size().height,
                                         .before = reach,
                                         .behind = reach,
                                         .across = std::max(across, 0.f),
                                         .horizontal = horizontal});
    child->PutAt(horizontal ? Point{length, padding.top} : Point{padding.left, length});
    length += own;
  }
  length += horizontal ? padding.right : padding.bottom;
  // Never shorter than the view, so short content has its only resting place at 0. Across it is
  // just as large as the view, so Limit holds that offset at 0.
  content_ = horizontal ? Size{std::max(length, size().width), size().height}
                        : Size{size().width, std::max(length, size().height)};
}

// ---- What one sees stays --------------------------------------------------------------------

// The first row that is seen; those of sections are rows, too.
RenderScrollView::Anchor RenderScrollView::FindAnchor() const {
  const double seen = Along(offset_);
  // At the very start nothing is anchored unless HoldPosition has asked for it: rows that are
  // inserted at the top then come into sight instead of pushing the offset on.
  if (!holds_position_ && (!props_.scroll_anchoring || !(seen > 0))) return {};
  double start = 0;
  for (const RenderObject* row = first_child(); row;) {
    const double length = IsHorizontal() ? row->size().width : row->size().height;
    const double place = start + Along(row->place());
    const auto* section = dynamic_cast<const RenderSection*>(row->parent());
    // A row that ends just where the view begins isn't seen. The negated comparison passes by rows
    // without length, and NaN, too.
    if (!(length > 0) || place + length <= seen || (section && !section->IsNear(*row))) {
      row = row->next_sibling();
    } else if (dynamic_cast<const RenderSection*>(row) && row->first_child()) {
      // Places in a section count from the section, so its own start is added to those of its rows
      // from here on.
      start = place;
      row = row->first_child();
    } else {
      return {row, place - seen};
    }
  }
  return {};
}

double RenderScrollView::StartOf(const RenderObject& row) const {
  double start = 0;
  // Sums plain places and no transformations. For a row outside this view it would run up to the
  // root and give a meaningless sum, so callers ask IsBelow first.
  for (const RenderObject* object = &row; object && object != this; object = object->parent()) {
    start += Along(object->place());
  }
  return start;
}

bool RenderScrollView::IsBelow(const RenderObject& row) const {
  const RenderObject* object = &row;
  while (object && object != this) object = object->parent();
  return object;
}

void RenderScrollView::Shift(double way) {
  // Written this way round, it also stops a NaN, which would spoil all the positions below.
  if (!(std::abs(way) > 0)) return;
  const auto shift = [&](Point& point) { (IsHorizontal() ? point.x : point.y) += way; };
  shift(offset_);
  shift(reported_);  // nobody has scrolled
  // Move computes the offset as drag_start_ minus the finger. With 700 and a finger at 200 that is
  // 500; after a shift by 50 it has to be 750, or the next move of the finger would jump back by
  // 50.
  if (drag_start_) shift(*drag_start_);
  if (movement_) {
    shift(movement_->from);
    shift(movement_->to);
    if (movement_->glide) movement_->glide->from += way;
    if (movement_->spring) movement_->spring->from += way, movement_->spring->to += way;
  }
  // Goes past MoveTo on purpose of the reports: is_drag_ stays, and no frame is asked for to tell
  // a scroll.
  MarkLayerChanged();
}

// The row may have come with the same tick.
void RenderScrollView::FindWanted(Point& offset) {
  // Taken out before any check, so a request that can't be met is dropped and not tried again with
  // a later layout.
  const auto wanted = std::exchange(wanted_row_, std::nullopt);
  if (!wanted) return;
  if (!IsBelow(*wanted->row)) return;
  const double start = StartOf(*wanted->row);
  const auto along = [this](Size size) { return IsHorizontal() ? size.width : size.height; };
  const double length = along(wanted->row->size()), view = along(size()), now = Along(offset);
  const ScrollIntoViewOptions& options = wanted->options;
  // With a view of 800 at 1000 and an extent of 200, rows that end before 800 or begin after 2000
  // are left alone.
  if (options.within_extent &&
      (start + length < now - props_.cache_extent || start > now + view + props_.cache_extent)) {
    return;
  }
  enum : uint8_t { kEnd = 1, kCenter, kStart, kNearest };
  // The offset at which the ends of row and view meet. For a row from 1000 to 1100 in a view of
  // 800 it is 300; the start would be 1000, and the centre (1000 + 300) / 2 = 650, with the middle
  // of the row at 650 + 400.
  const double at_end = start + length - view;
  double target = start;
  if (options.alignment == kEnd) target = at_end;
  if (options.alignment == kCenter) target = (start + at_end) / 2;
  if (options.alignment == kNearest) {
    // The row is wholly in view already. Nothing moves then, not even by options.offset.
    if (start >= now && at_end <= now) return;
    target = start < now ? start : at_end;
  }
  if (!std::isnan(options.offset)) target += options.offset;
  // The rows are measured by now, so the movement gets a true target. The offset of the caller
  // stays as it is, and Animate does the rest.
  if (options.animated) {
    const Point place = IsHorizontal() ? Point{target, NAN} : Point{NAN, target};
    return MoveByScript(place, true, 0, "ease");
  }
  (IsHorizontal() ? offset.x : offset.y) = target;
}

// A row in another column is as high as what is in it.
float RenderScrollView::LayoutPart(const VisiblePart& part) {
  const Size room =
      part.horizontal ? Size{part.length, part.across} : Size{part.across, part.length};
  Layout(room);
  return part.horizontal ? room.width : room.height;
}

DOMScrollPosition RenderScrollView::Position() {
  // Pending jumps and changed rows are settled first, so a script that sets a place without
  // animation and asks at once gets the new one.
  window().LayOut();
  return {content_.width, content_.height, static_cast<float>(offset_.x),
          static_cast<float>(offset_.y)};
}

void RenderScrollView::RefreshLateChildren() {
  // A list has one child, the late list that the mount slot wraps around its rows. That one holds
  // the missing rows, so the request goes there.
  if (props_.type == kList && first_child()) return RefreshLateList(*first_child());
  late_changed_ = true;
  MarkNeedsLayout();
}

// ---- Painting and touching ------------------------------------------------------------------

int RenderScrollView::PushLayer(ui::Ref<ui::SceneBuilder> scene) const {
  const Size size = PixelSize();
  const double ratio = window().pixel_ratio();
  // Has to match the number of pushes below, as the caller relies on it. The clip comes before the
  // offset, so it stays with the view while the content moves in it.
  int pushed = 1;
  if (!props_.disable_clip) {
    ui::SceneBuilder_pushClipRect(scene, ui::Make<ui::EngineLayer>(),
                                  {0, 0, size.width, size.height}, false);
    ++pushed;
  }
  ui::SceneBuilder_pushOffset(
      scene, ui::Make<ui::EngineLayer>(),
      {-std::round(offset_.x * ratio) / ratio, -std::round(offset_.y * ratio) / ratio});
  return pushed;
}

void RenderScrollView::ToParent(TransformationMatrix& matrix) const {
  RenderObject::ToParent(matrix);
  // Children lie in coordinates of the content: with an offset of 500, what is at 700 appears at
  // 200 in the box.
  matrix.Translate3d(-offset_.x, -offset_.y, 0);
}

bool RenderScrollView::ClipsTo(Rect& clip) const {
  // In coordinates of the content, so the seen part begins at the offset and not at 0.
  clip = {static_cast<float>(offset_.x), static_cast<float>(offset_.y), size().width,
          size().height};
  return !props_.disable_clip;
}

// A finger on the empty part of the content moves it, too.
bool RenderScrollView::HitTest(HitPath& path, Point point) const {
  // The point comes in coordinates of the content, as ToParent defines them; taking off the offset
  // gives the place in the box.
  const Point in_view{point.x - offset_.x, point.y - offset_.y};
  const bool is_inside = Contains(in_view);
  // Without a clip, children may be seen and touched outside the box, so they have to be asked
  // even then.
  if (!is_inside && !props_.disable_clip) return false;
  const bool hits = RenderObject::HitTest(path, point);
  if (hits || is_inside) path.Add(*this, in_view);
  return hits;
}

// ---- Movement -------------------------------------------------------------------------------

Point RenderScrollView::Limit(Point offset) const {
  const auto limit = [](double value, float content, float view) {
    // With content of 2000 in a view of 800 the range is 0 to 1200. The inner max keeps the upper
    // bound from falling below the lower one, which std::clamp doesn't allow.
    return std::clamp(std::isfinite(value) ? value : 0, 0.0,
                      std::max(0.0, static_cast<double>(content) - view));
  };
  return {limit(offset.x, content_.width, size().width),
          limit(offset.y, content_.height, size().height)};
}

Point RenderScrollView::Pull(Point offset) const {
  const Point end = Limit(offset);
  if (!Bounces()) return end;
  const float view = IsHorizontal() ? size().width : size().height;
  const double way = Along(offset) - Along(end);
  // Pulled gets the bare distance, so the sign is put back: negative before the start, positive
  // past the end.
  const double pulled = std::copysign(Pulled(static_cast<float>(std::abs(way)), view), way);
  return IsHorizontal() ? Point{end.x + pulled, end.y} : Point{end.x, end.y + pulled};
}

Point RenderScrollView::Unpull(Point offset) const {
  const Point end = Limit(offset);
  const float view = IsHorizontal() ? size().width : size().height;
  const double pulled = Along(offset) - Along(end);
  // The way back from Pull: from the stretch that is shown to the way of the finger that belongs
  // to it. Move needs it to catch a stretched view without a jump.
  const double way = std::copysign(WayOf(static_cast<float>(std::abs(pulled)), view), pulled);
  return IsHorizontal() ? Point{end.x + way, end.y} : Point{end.x, end.y + way};
}

void RenderScrollView::MoveTo(Point offset, bool by_finger) {
  if (offset.x == offset_.x && offset.y == offset_.y) return;
  offset_ = offset;
  is_drag_ = by_finger;
  MarkLayerChanged();
  // Sections lay out only what is near, so another offset may need other rows. During a layout the
  // rounds in Layout see to that.
  if (has_sections_ && !window().is_laying_out()) MarkNeedsLayout();
  StartAnimating();  // tells it with the next frame
}

// Those that end a movement are told once, however it went on.
bool RenderScrollView::Animate(TimePoint now) {
  if (movement_) {
    // The clock starts with the first frame, so the time spent waiting for it doesn't cut off the
    // beginning.
    if (movement_->start == TimePoint()) movement_->start = now;
    const double passed = std::chrono::duration<double>(now - movement_->start).count();
    Point place = offset_;
    double& along = IsHorizontal() ? place.x : place.y;
    bool has_ended;
    if (movement_->glide) {
      along = movement_->glide->At(passed);
      has_ended = passed >= movement_->glide->Duration();
      const double end = Along(Limit(place));
      if (along != end) {  // goes on past it with its speed, and comes back
        // Read before movement_ is replaced, which destroys the glide. If a glide at speed 900
        // reaches 1230 with the end at 1200, a spring from 1200 to 1200 takes over with 900,
        // swings out and returns. Without bouncing it ends right there.
        const double speed = movement_->glide->SpeedAt(passed);
        along = end;
        has_ended = !Bounces();
        movement_ = {.spring = Spring{end, end, speed}, .start = now};
      }
    } else if (movement_->spring) {
      along = movement_->spring->At(passed);
      has_ended = movement_->spring->Done(passed);
    } else {
      has_ended = passed >= movement_->seconds;
      // The last step uses exactly 1, so it lands on the target however late the frame is.
      // MoveByScript sees to it that seconds isn't 0.
      const double part = has_ended ? 1 : movement_->easing->GetValue(passed / movement_->seconds);
      place = Limit({std::lerp(movement_->from.x, movement_->to.x, part),
                     std::lerp(movement_->from.y, movement_->to.y, part)});
    }
    MoveTo(place, is_drag_);
    // Cleared before the handlers run: one that starts a new movement keeps it, and the end isn't
    // told yet.
    if (has_ended) movement_.reset();
  }

  if (offset_.x != reported_.x || offset_.y != reported_.y) {
    if (!std::exchange(is_moving_, true)) Report(handlers_.scroll_start);
    Report(handlers_.scroll);
    // Only after the report, whose deltas are taken from the old value.
    reported_ = offset_;
    ReportEnds();
  }
  // A finger that rests keeps this open, and Animate running. A single turn of the wheel, on the
  // other hand, gets start, scroll and end in one frame.
  if (is_moving_ && !movement_ && !drag_start_) {
    is_moving_ = false;
    Report(handlers_.scroll_end);
  }
  return movement_.has_value() || is_moving_;
}

void RenderScrollView::Report(OnScroll handler) {
  if (!handler) return;
  // The deltas are old minus new: from 500 to 520 gives -20.
  vm::CallHandler(handler, peer_,
                  ScrollReport{.scroll_top = offset_.y,
                               .scroll_left = offset_.x,
                               .scroll_width = content_.width,
                               .scroll_height = content_.height,
                               .delta_x = reported_.x - offset_.x,
                               .delta_y = reported_.y - offset_.y,
                               .is_drag = is_drag_});
}

// Each once, when it comes near.
void RenderScrollView::ReportEnds() {
  const double to_start = Along(offset_), to_end = Along(Limit({INFINITY, INFINITY})) - to_start;
  // Tells only the crossing: with a threshold of 50, going from 80 to 40 tells it, and from 40 to
  // 20 doesn't. The stored distances are renewed even without a handler.
  const auto tell = [&](OnPeer handler, double before, double distance, double threshold) {
    if (handler && before > threshold && distance <= threshold) vm::CallHandler(handler, peer_);
  };
  tell(handlers_.to_upper, std::exchange(to_start_, to_start), to_start, props_.upper_threshold);
  tell(handlers_.to_lower, std::exchange(to_end_, to_end), to_end, props_.lower_threshold);
}

void RenderScrollView::Stop() {
  if (!movement_) return;
  movement_.reset();
  // The next frame finds no movement and tells the end of scrolling.
  StartAnimating();
}

void RenderScrollView::MoveBySpeed(double speed) {
  if (std::abs(speed) < kLeastGlide) return;
  const double limited = std::clamp<double>(speed, -kFastestGlide, kFastestGlide);
  movement_ = {.glide = Glide{Along(offset_), limited,
                              props_.fast_deceleration ? kKeptSpeedFast : kKeptSpeed}};
  StartAnimating();
}

void RenderScrollView::MoveByScript(Point target, bool animated, double seconds, Utf8 easing) {
  movement_.reset();
  // A jump waits for the layout, so it can reach rows that were added just before it. It also ends
  // a running movement.
  if (!animated) {
    wanted_ = target;
    return MarkNeedsLayout();
  }
  if (std::isnan(target.x)) target.x = offset_.x;
  if (std::isnan(target.y)) target.y = offset_.y;
  // The target is limited by the content as last laid out. A duration of 0 or less becomes 0.3
  // seconds, and one of 8 becomes 5.
  movement_ = {.from = offset_,
               .to = Limit(target),
               .seconds = std::min(seconds > 0 ? seconds : kAnimation, kLongestAnimation),
               .easing = EasingOf(easing)};
  StartAnimating();
}

// ---- Fingers and wheel ----------------------------------------------------------------------

bool RenderScrollView::IsAlong(const Drag& drag) const {
  if (!props_.scroll_enabled || !(props_.scroll_x || props_.scroll_y)) return false;
  // With both axes free the drag chooses; otherwise its main direction has to be that of the view.
  const bool horizontal = props_.scroll_x && props_.scroll_y ? drag.horizontal : IsHorizontal();
  const double way = horizontal ? drag.place.x - drag.start.x : drag.place.y - drag.start.y;
  return horizontal == drag.horizontal && std::abs(way) > MinDrag();
}

double RenderScrollView::MinDrag() const {
  return std::isnan(props_.min_drag_distance) ? kMinDrag : props_.min_drag_distance;
}

// One that is at its end leaves the next drag to the scroller around it.
bool RenderScrollView::Wants(const Drag& drag) const {
  if (!IsAlong(drag)) return false;
  const Point way{drag.place.x - drag.start.x, drag.place.y - drag.start.y};
  // The content follows the finger, so a way down lowers the offset. At 0, a drag 30 down is
  // limited to 0 again, and the answer is no.
  const Point end = Limit(drag.horizontal ? Point{offset_.x - way.x, offset_.y}
                                          : Point{offset_.x, offset_.y - way.y});
  return end.x != offset_.x || end.y != offset_.y;
}

bool RenderScrollView::WantsPastEnd(const Drag& drag) const { return Bounces() && IsAlong(drag); }

void RenderScrollView::Move(const Drag& drag) {
  if (!drag_start_) {
    // The first points were needed to find out what the finger wants.
    const auto begin = [least = MinDrag()](double start, double place) {
      // Takes off the least distance, so the content doesn't leap by it. With 18, a start at 300
      // and a finger at 270, the drag counts from 282; an offset of 500 becomes 782 - 270 = 512.
      return start + std::clamp(place - start, -least, least);
    };
    const Point from = Unpull(offset_);
    drag_start_ = {begin(drag.start.x, drag.place.x) + from.x,
                   begin(drag.start.y, drag.place.y) + from.y};
  }
  MoveTo(Pull({props_.scroll_x ? drag_start_->x - drag.place.x : offset_.x,
               props_.scroll_y ? drag_start_->y - drag.place.y : offset_.y}),
         true);
}

void RenderScrollView::End(const Drag& drag) {
  // Let go before anything else, as Animate doesn't tell the end while this is set.
  drag_start_.reset();
  // Coming back from past the end goes before gliding. The speed is negated because a finger
  // moving up raises the offset.
  if (!ComeBack()) MoveBySpeed(-Along(drag.velocity));
  StartAnimating();
}

// A tap has caught it on its way back.
void RenderScrollView::Released() {
  if (!movement_) ComeBack();
}

bool RenderScrollView::ComeBack() {
  const double end = Along(Limit(offset_));
  if (end == Along(offset_)) return false;
  movement_ = {.spring = Spring{Along(offset_), end, 0}};
  StartAnimating();
  return true;
}

bool RenderScrollView::Wheel(Point way) {
  if (!props_.scroll_enabled) return false;
  const Point before = offset_;
  // Limited and not pulled: the wheel can't stretch the content past its end.
  MoveTo(Limit({props_.scroll_x ? offset_.x + way.x : offset_.x,
                props_.scroll_y ? offset_.y + way.y : offset_.y}),
         false);
  return offset_.x != before.x || offset_.y != before.y;
}

// ---- Changes --------------------------------------------------------------------------------

void RenderScrollView::SetScrollX(bool scrolls) {
  props_.scroll_x = scrolls;
  MarkNeedsLayout();
}
void RenderScrollView::SetScrollY(bool scrolls) {
  props_.scroll_y = scrolls;
  MarkNeedsLayout();
}
void RenderScrollView::SetPadding(EdgeInsets padding) {
  props_.padding = padding;
  MarkNeedsLayout();
}
void RenderScrollView::SetScrollTop(float top) {
  // NaN keeps the other axis, and 0 seconds stands for the default duration.
  MoveByScript({NAN, top}, props_.scroll_with_animation, 0, "ease");
}
void RenderScrollView::SetScrollLeft(float left) {
  MoveByScript({left, NAN}, props_.scroll_with_animation, 0, "ease");
}
void RenderScrollView::ScrollTo(const ScrollToOptions& options) {
  if (std::isnan(options.offset)) return;
  const Point target = IsHorizontal() ? Point{options.offset, NAN} : Point{NAN, options.offset};
  MoveByScript(target, options.animated, options.duration_ms / 1000.0, options.easing);
}

void RenderScrollView::ScrollIntoView(RenderObject& target, const ScrollIntoViewOptions& options) {
  // Only noted here, since place and length are known after layout. A second call before that
  // replaces the first.
  wanted_row_ = {&target, options};
  MarkNeedsLayout();
}
void RenderScrollView::HoldPosition() {
  Stop();
  // Makes the next layout anchor the first seen row even with scroll_anchoring off or at offset 0.
  // It doesn't ask for that layout itself.
  holds_position_ = true;
}
void RenderScrollView::SetDisableClip(bool disable) {
  props_.disable_clip = disable;
  MarkLayerChanged();
}

namespace {
// Values that only matter the next time.
template <Slot slot, auto member>
void DeclareProperty(Slots& slots) {
  using Value = std::remove_reference_t<decltype(std::declval<ScrollViewProps>().*member)>;
  // Sets the field without any mark, as these are read anew whenever a movement or a layout needs
  // them.
  slots.On<slot, [](RenderScrollView& view, Value value) { view.props().*member = value; }>();
}
}  // namespace

void DeclareScrollView(Slots& slots) {
  slots.On<Slot::kMountScrollView, [](Peer peer, const ScrollViewProps& props, GestureRecognizers,
                                      RenderObject* /*refresher_header*/,
                                      const ScrollViewHandlers& handlers, vm::Value children) {
    if (props.type == kList) {
      // The rows go into one late list, which becomes the only child; RefreshLateChildren relies
      // on finding it first.
      const vm::Value list = NewLateList(peer, ScrollViewMountChild, children, {});
      return std::make_unique<RenderScrollView>(peer, props, handlers, vm::NewList({list}));
    }
    return std::make_unique<RenderScrollView>(peer, props, handlers, children);
  }>();
  slots.On<Slot::kScrollViewSetScrollX, &RenderScrollView::SetScrollX>();
  slots.On<Slot::kScrollViewSetScrollY, &RenderScrollView::SetScrollY>();
  slots.On<Slot::kScrollViewSetScrollEnabled, &RenderScrollView::SetEnabled>();
  slots.On<Slot::kScrollViewSetMinDragDistance, &RenderScrollView::SetMinDragDistance>();
  slots.On<Slot::kScrollViewSetPadding, &RenderScrollView::SetPadding>();
  slots.On<Slot::kScrollViewSetScrollTop, &RenderScrollView::SetScrollTop>();
  slots.On<Slot::kScrollViewSetScrollLeft, &RenderScrollView::SetScrollLeft>();
  slots.On<Slot::kScrollViewSetScrollWithAnimation, &RenderScrollView::SetAnimated>();
  slots.On<Slot::kScrollViewScrollTo, &RenderScrollView::ScrollTo>();
  slots.On<Slot::kScrollViewScrollIntoView, &RenderScrollView::ScrollIntoView>();
  slots.On<Slot::kScrollViewHoldPosition, &RenderScrollView::HoldPosition>();
  slots.On<Slot::kScrollViewSetDisableClip, &RenderScrollView::SetDisableClip>();
  slots.On<Slot::kScrollViewSetScrollThreshold,
           [](RenderScrollView& view, double lower, double upper) {
             view.props().lower_threshold = static_cast<float>(lower);
             view.props().upper_threshold = static_cast<float>(upper);
           }>();
  DeclareProperty<Slot::kScrollViewSetBounces, &ScrollViewProps::bounces>(slots);
  DeclareProperty<Slot::kScrollViewSetFastDeceleration, &ScrollViewProps::fast_deceleration>(slots);
  DeclareProperty<Slot::kScrollViewSetScrollAnchoring, &ScrollViewProps::scroll_anchoring>(slots);
  slots.On<Slot::kScrollViewGetScrollPosition, &RenderScrollView::Position>();
  slots.On<Slot::kScrollViewRefreshLazyChildren, &RenderScrollView::RefreshLateChildren>();
  // An empty handler ends these calls, as Report passes it by.
  slots.On<Slot::kScrollViewSetScrollStartCallback, [](RenderScrollView& view, OnScroll handler) {
    view.handlers().scroll_start = handler;
  }>();
  slots.On<Slot::kScrollViewSetScrollCallback,
           [](RenderScrollView& view, OnScroll handler) { view.handlers().scroll = handler; }>();
  slots.On<Slot::kScrollViewSetScrollEndCallback, [](RenderScrollView& view, OnScroll handler) {
    view.handlers().scroll_end = handler;
  }>();
}

}  // namespace framework
