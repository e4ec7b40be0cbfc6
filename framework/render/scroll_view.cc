#include "framework/render/scroll_view.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <utility>

#include "framework/render/box_shape.h"
#include "framework/window.h"

namespace framework {

namespace {

constexpr float kMinDrag = 18;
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
  if (props.scroll_top || props.scroll_left) wanted_ = {props.scroll_left, props.scroll_top};
}

void RenderScrollView::Visit(vm::Visitor& visitor) const {
  RenderObject::Visit(visitor);
  late_.Visit(visitor);
}

// ---- Layout ---------------------------------------------------------------------------------

void RenderScrollView::Layout(Size size) {
  SetSize(size);
  if (std::exchange(late_changed_, false)) late_.Update(*this);
  const EdgeInsets& padding = props_.padding;
  const bool horizontal = IsHorizontal();
  const float across = horizontal ? size.height - padding.top - padding.bottom
                                  : size.width - padding.left - padding.right;
  const VisiblePart part{.start = static_cast<float>(Along(offset_)),
                         .length = horizontal ? size.width : size.height,
                         .across = std::max(across, 0.f),
                         .horizontal = horizontal};
  float length = horizontal ? padding.left : padding.top;
  for (RenderObject* child : children()) {
    if (child->parent() != this) continue;
    const float own = child->LayoutPart(part);
    child->PutAt(horizontal ? Point{length, padding.top} : Point{padding.left, length});
    length += own;
  }
  length += horizontal ? padding.right : padding.bottom;
  content_ = horizontal ? Size{std::max(length, size.width), size.height}
                        : Size{size.width, std::max(length, size.height)};

  Point offset = offset_;
  if (const auto wanted = std::exchange(wanted_, std::nullopt)) {
    if (!std::isnan(wanted->x)) offset.x = wanted->x;
    if (!std::isnan(wanted->y)) offset.y = wanted->y;
  }
  MoveTo(offset, false);
}

// A row in another column is as high as what is in it.
float RenderScrollView::LayoutPart(const VisiblePart& part) {
  const Size room =
      part.horizontal ? Size{part.length, part.across} : Size{part.across, part.length};
  Layout(room);
  return part.horizontal ? room.width : room.height;
}

DOMScrollPosition RenderScrollView::Position() {
  window().LayOut();
  return {content_.width, content_.height, static_cast<float>(offset_.x),
          static_cast<float>(offset_.y)};
}

void RenderScrollView::RefreshLateChildren() {
  late_changed_ = true;
  MarkNeedsLayout();
}

// ---- Painting and touching ------------------------------------------------------------------

int RenderScrollView::PushLayer(ui::Ref<ui::SceneBuilder> scene) const {
  const Size size = PixelSize();
  const double ratio = window().pixel_ratio();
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
  matrix.Translate3d(-offset_.x, -offset_.y, 0);
}

bool RenderScrollView::ClipsTo(Rect& clip) const {
  clip = {static_cast<float>(offset_.x), static_cast<float>(offset_.y), size().width,
          size().height};
  return !props_.disable_clip;
}

// A finger on the empty part of the content moves it, too.
bool RenderScrollView::HitTest(HitPath& path, Point point) const {
  const Point in_view{point.x - offset_.x, point.y - offset_.y};
  const bool is_inside = Contains(in_view);
  if (!is_inside && !props_.disable_clip) return false;
  const bool hits = RenderObject::HitTest(path, point);
  if (hits || is_inside) path.Add(*this, in_view);
  return hits;
}

// ---- Movement -------------------------------------------------------------------------------

Point RenderScrollView::Limit(Point offset) const {
  const auto limit = [](double value, float content, float view) {
    return std::clamp(std::isfinite(value) ? value : 0, 0.0,
                      std::max(0.0, static_cast<double>(content) - view));
  };
  return {limit(offset.x, content_.width, size().width),
          limit(offset.y, content_.height, size().height)};
}

void RenderScrollView::MoveTo(Point offset, bool by_finger) {
  offset = Limit(offset);
  if (offset.x == offset_.x && offset.y == offset_.y) return;
  offset_ = offset;
  is_drag_ = by_finger;
  MarkLayerChanged();
  StartAnimating();  // tells it with the next frame
}

// Those that end a movement are told once, however it went on.
bool RenderScrollView::Animate(TimePoint now) {
  if (movement_) {
    if (movement_->start == TimePoint()) movement_->start = now;
    const double passed = std::chrono::duration<double>(now - movement_->start).count();
    Point place = offset_;
    bool has_ended;
    if (movement_->glide) {
      (IsHorizontal() ? place.x : place.y) = movement_->glide->At(passed);
      has_ended = passed >= movement_->glide->Duration();
    } else {
      has_ended = passed >= movement_->seconds;
      const double part = has_ended ? 1 : movement_->easing->GetValue(passed / movement_->seconds);
      place = {std::lerp(movement_->from.x, movement_->to.x, part),
               std::lerp(movement_->from.y, movement_->to.y, part)};
    }
    const Point limited = Limit(place);
    const bool is_at_end = movement_->glide && Along(limited) != Along(place);
    MoveTo(place, is_drag_);
    if (has_ended || is_at_end) movement_.reset();
  }

  if (offset_.x != reported_.x || offset_.y != reported_.y) {
    if (!std::exchange(is_moving_, true)) Report(handlers_.scroll_start);
    Report(handlers_.scroll);
    reported_ = offset_;
  }
  if (is_moving_ && !movement_ && !drag_start_) {
    is_moving_ = false;
    Report(handlers_.scroll_end);
  }
  return movement_.has_value() || is_moving_;
}

void RenderScrollView::Report(OnScroll handler) {
  if (!handler) return;
  vm::CallHandler(handler, peer_,
                  ScrollReport{.scroll_top = offset_.y,
                               .scroll_left = offset_.x,
                               .scroll_width = content_.width,
                               .scroll_height = content_.height,
                               .delta_x = reported_.x - offset_.x,
                               .delta_y = reported_.y - offset_.y,
                               .is_drag = is_drag_});
}

void RenderScrollView::Stop() {
  if (!movement_) return;
  movement_.reset();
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
  if (!animated) {
    wanted_ = target;
    return MarkNeedsLayout();
  }
  if (std::isnan(target.x)) target.x = offset_.x;
  if (std::isnan(target.y)) target.y = offset_.y;
  movement_ = {.from = offset_,
               .to = Limit(target),
               .seconds = std::min(seconds > 0 ? seconds : kAnimation, kLongestAnimation),
               .easing = EasingOf(easing)};
  StartAnimating();
}

// ---- Fingers and wheel ----------------------------------------------------------------------

// One that is at its end leaves the next drag to the scroller around it.
bool RenderScrollView::Wants(const Drag& drag) const {
  if (!props_.scroll_enabled || !(props_.scroll_x || props_.scroll_y)) return false;
  const Point way{drag.place.x - drag.start.x, drag.place.y - drag.start.y};
  const bool horizontal = props_.scroll_x && props_.scroll_y ? drag.horizontal : IsHorizontal();
  if (horizontal != drag.horizontal) return false;
  const double along = horizontal ? way.x : way.y;
  const float least = std::isnan(props_.min_drag_distance) ? kMinDrag : props_.min_drag_distance;
  if (std::abs(along) <= least) return false;
  const Point end =
      Limit(horizontal ? Point{offset_.x - along, offset_.y} : Point{offset_.x, offset_.y - along});
  return end.x != offset_.x || end.y != offset_.y;
}

void RenderScrollView::Move(const Drag& drag) {
  // The first points were needed to find out what the finger wants.
  if (!drag_start_) drag_start_ = {drag.place.x + offset_.x, drag.place.y + offset_.y};
  MoveTo({props_.scroll_x ? drag_start_->x - drag.place.x : offset_.x,
          props_.scroll_y ? drag_start_->y - drag.place.y : offset_.y},
         true);
}

void RenderScrollView::End(const Drag& drag) {
  drag_start_.reset();
  MoveBySpeed(-Along(drag.velocity));
  StartAnimating();
}

bool RenderScrollView::Wheel(Point way) {
  if (!props_.scroll_enabled) return false;
  const Point before = offset_;
  MoveTo({props_.scroll_x ? offset_.x + way.x : offset_.x,
          props_.scroll_y ? offset_.y + way.y : offset_.y},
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

void DeclareScrollView(Slots& slots) {
  slots.On<Slot::kMountScrollView, [](Peer peer, const ScrollViewProps& props, GestureRecognizers,
                                      RenderObject* /*refresher_header*/,
                                      const ScrollViewHandlers& handlers, vm::Value children) {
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
  slots.On<Slot::kScrollViewGetScrollPosition, &RenderScrollView::Position>();
  slots.On<Slot::kScrollViewRefreshLazyChildren, &RenderScrollView::RefreshLateChildren>();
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
