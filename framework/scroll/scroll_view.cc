#include "framework/scroll/scroll_view.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <utility>

#include "framework/box/box_shape.h"
#include "framework/render/painter.h"
#include "framework/scroll/section.h"
#include "framework/scroll/sticky.h"
#include "framework/window.h"

namespace framework {

namespace {

constexpr uint8_t kNested = 4;      // the type that has two parts
constexpr uint8_t kFirstOnTop = 1;  // a paint order
constexpr float kMinDrag = 18;
constexpr float kMostReach = 5000;
constexpr int kLayoutRounds = 5;
constexpr std::chrono::milliseconds kDotTime(200);

}  // namespace

RenderScrollView::RenderScrollView(Peer peer, const ScrollViewProps& props,
                                   GestureRecognizers gestures, const ScrollViewHandlers& handlers,
                                   RenderObject* refresher_header, vm::Value children)
    : peer_(peer),
      props_(props),
      gestures_(ReadHandlers(gestures)),
      handlers_(handlers),
      late_(peer, ScrollViewMountChild, children),
      late_changed_(late_.HasMissing()),
      refresher_(peer, props_, handlers_, y_),
      header_(refresher_header) {
  SetChildren(ReadList<RenderObject>(children));
  PlaceHeader();
  SetPulls();
  if (props.scroll_top || props.scroll_left) wanted_ = {props.scroll_left, props.scroll_top};
}

void RenderScrollView::Visit(vm::Visitor& visitor) const {
  RenderObject::Visit(visitor);
  late_.Visit(visitor);
  visitor.Visit(header_);
  if (wanted_row_) visitor.Visit(wanted_row_->row);
  for (const RenderObject* header : sticky_) visitor.Visit(header);
}

// ---- Layout ---------------------------------------------------------------------------------

void RenderScrollView::Layout(Size size) {
  SetSize(size);
  if (std::exchange(late_changed_, false)) {
    late_.Update(*this);
    PlaceHeader();
  }
  const Size content_before = content_;
  has_sections_ = HasSections(*this);
  // Without anchoring, rows that come and go move what one sees, but not those that turn out to be
  // longer than expected.
  if (has_sections_ && !props_.scroll_anchoring && !holds_position_) LayOutRows(true);
  std::vector<Anchor> anchors = FindAnchors();
  // Sections lay out what is near, and that may turn out to be elsewhere.
  for (int round = 0; round < kLayoutRounds; ++round) {
    const double seen = main().offset();
    LayOutRows();
    const auto anchor = std::ranges::find_if(
        anchors, [this](const Anchor& anchor) { return IsBelow(*anchor.row); });
    const double shift = anchor == anchors.end() ? 0 : StartOf(*anchor->row) - seen - anchor->below;
    x_.SetLengths(content_.width, size.width, IsHorizontal() ? shift : 0);
    y_.SetLengths(content_.height, size.height, IsHorizontal() ? 0 : shift);
    double& reported = IsHorizontal() ? reported_.x : reported_.y;
    reported += shift;  // nobody has scrolled
    if (!is_moving_ && main().offset() == reported) to_ends_ = ToEnds();
    refresher_.Resized();
    GoWhereScriptsWant(anchors);
    if (!has_sections_ || main().offset() == seen) break;
  }
  wanted_ = {NAN, NAN};
  if (wanted_row_ && !wanted_row_->is_on_its_way) wanted_row_.reset();
  holds_position_ = false;
  prelayout_ = 0;
  // The refresher is painted at the content's far edge.
  if (props_.reverse && content_ != content_before) MarkNeedsPaint();
  StickHeaders();
  if (std::exchange(is_new_, false)) {
    if (props_.refresher_triggered) Refresh(true, 0, "");
    if (props_.two_level_triggered) ShowTwoLevel(true, 0, "");
  }
  Moved();
}

void RenderScrollView::LayOutRows(bool only_places) {
  const EdgeInsets& padding = props_.padding;
  const bool horizontal = IsHorizontal();
  float before = horizontal ? padding.left : padding.top;
  float behind = horizontal ? padding.right : padding.bottom;
  if (props_.reverse) std::swap(before, behind);
  const float across = horizontal ? size().height - padding.top - padding.bottom
                                  : size().width - padding.left - padding.right;
  const float reach =
      std::isfinite(props_.cache_extent) ? std::clamp(props_.cache_extent, 0.f, kMostReach) : 0;
  const std::function ask_for_length = [&](int32_t first, int32_t last) {
    return vm::CallHandler(handlers_.compute_content_size, peer_, first, last) - before - behind;
  };
  const VisiblePart part{.length = horizontal ? size().width : size().height,
                         .before = reach,
                         .behind = reach + prelayout_,
                         .across = std::max(across, 0.f),
                         .horizontal = horizontal,
                         .only_places = only_places,
                         .reversed = props_.reverse,
                         .first_on_top = props_.paint_order == kFirstOnTop,
                         .sticky = &sticky_,
                         .whole_length = props_.type == kList && handlers_.compute_content_size
                                             ? &ask_for_length
                                             : nullptr};
  sticky_.clear();
  float length = before, least = 0;
  std::vector<std::pair<RenderObject*, float>> rows;  // and their lengths
  for (RenderObject* child : children()) {
    if (child->parent() != this || child == header_) continue;
    VisiblePart own = part;
    own.start = static_cast<float>(main().offset() - length);
    rows.emplace_back(child, child->LayoutPart(own));
    length += rows.back().second;
    if (child->StandsApart()) least = std::max(least, part.PutInFirstView(*child));
  }
  length = std::max(length + behind, least);
  content_ = horizontal ? Size{std::max(length, size().width), size().height}
                        : Size{size().width, std::max(length, size().height)};
  const float all = horizontal ? content_.width : content_.height;
  float start = before;
  for (const auto& [row, own] : rows) {
    row->PutAt(row->StandsApart()
                   ? part.FirstView(all)
                   : part.PlaceOf(start, own, all, horizontal ? padding.top : padding.left));
    start += own;
    if (!props_.scroll_x || !props_.scroll_y) continue;
    const auto right = static_cast<float>(row->place().x) + row->size().width + padding.right;
    content_.width = std::max(content_.width, right);  // the widest row counts
  }
  if (header_ && header_->parent() == this) {
    const float own = header_->LayoutPart({.length = size().height, .across = size().width});
    header_->PutAt({0, props_.reverse ? all : -own});
  }
}

// Headers stay at the edge of the window; scripts hear of it with the next frame.
void RenderScrollView::StickHeaders() {
  for (RenderStickyHeader* header : sticky_) {
    if (!IsBelow(*header)) continue;
    const RenderObject& section = *header->parent();
    const Size box = &section == this ? content_ : section.size();
    header->Stick(main().offset() - (&section == this ? 0 : StartOf(section)),
                  IsHorizontal() ? box.width : box.height);
    if (header->HasNews()) StartAnimating();
  }
}

// ---- What one sees stays --------------------------------------------------------------------

// Those of sections are rows, too.
std::vector<RenderScrollView::Anchor> RenderScrollView::FindAnchors() const {
  const double seen = main().offset();
  const bool may_stay = seen > 0 && (props_.scroll_anchoring || has_sections_);
  if (!may_stay && !holds_position_) return {};
  std::vector<Anchor> anchors;
  Children rows;
  for (RenderObject* row = last_child(); row; row = row->previous_sibling()) {
    if (row != header_) rows.push_back(row);
  }
  while (!rows.empty()) {
    const RenderObject* row = rows.back();
    rows.pop_back();
    const double length = IsHorizontal() ? row->size().width : row->size().height;
    const double start = StartOf(*row);
    if (!(length > 0) || start + length <= seen || row->StandsApart() ||
        dynamic_cast<const RenderStickyHeader*>(row)) {
      continue;
    }
    if (start >= seen + main().view()) break;
    const auto* section = dynamic_cast<const RenderSection*>(row);
    const Children inner = section ? section->RowsBehind(seen - start) : Children();
    if (inner.empty()) anchors.push_back({row, start - seen});
    rows.insert(rows.end(), inner.rbegin(), inner.rend());
  }
  return anchors;
}

double RenderScrollView::StartOf(const RenderObject& row) const {
  const Point place = PlaceInContent(row);
  const double along = IsHorizontal() ? place.x : place.y;
  if (!props_.reverse) return along;
  return IsHorizontal() ? content_.width - along - row.size().width
                        : content_.height - along - row.size().height;
}

Point RenderScrollView::PlaceInContent(const RenderObject& row) const {
  Point place;
  for (const RenderObject* object = &row; object && object != this; object = object->parent()) {
    place = {place.x + object->place().x, place.y + object->place().y};
  }
  return place;
}

bool RenderScrollView::IsBelow(const RenderObject& row) const {
  const RenderObject* object = &row;
  while (object && object != this) object = object->parent();
  return object;
}

// Once more in each round: the end may turn out to be further down.
void RenderScrollView::GoWhereScriptsWant(std::vector<Anchor>& anchors) {
  // Attributes of one call count together, in whatever order they come.
  if (std::exchange(wants_by_attribute_, false) && props_.scroll_with_animation && !is_new_ &&
      !wanted_row_) {
    return MoveByScript(wanted_, true, 0, "ease");
  }
  const auto go = [&](Axis& axis, double to) {
    if (std::isnan(to)) return;
    is_drag_ = false;
    if (&axis == &main()) anchors.clear();
    axis.MoveTo(axis.Limit(to));
  };
  go(x_, wanted_.x);
  go(y_, wanted_.y);
  GoToWantedRow(anchors);
}

// The row may have come with the same tick.
void RenderScrollView::GoToWantedRow(std::vector<Anchor>& anchors) {
  if (!wanted_row_) return;
  const WantedRow wanted = *wanted_row_;
  if (!IsBelow(*wanted.row) || (wanted.is_on_its_way && !main().IsMoving())) {
    return wanted_row_.reset();
  }
  const double start = StartOf(*wanted.row);
  const double length = IsHorizontal() ? wanted.row->size().width : wanted.row->size().height;
  const double view = main().view(), now = main().offset();
  const ScrollIntoViewOptions& options = wanted.options;
  enum : uint8_t { kEnd = 1, kCenter, kStart, kNearest };
  const double at_end = start + length - view;
  double target = start;
  if (options.alignment == kEnd) target = at_end;
  if (options.alignment == kCenter) target = (start + at_end) / 2;
  if (options.alignment == kNearest && start >= now) target = at_end;
  if (!std::isnan(options.offset)) target += options.offset;
  if (wanted.is_on_its_way) return main().Redirect(target);

  const bool is_seen = start >= now && at_end <= now;
  const bool is_far =
      start + length < now - props_.cache_extent || start > now + view + props_.cache_extent;
  if ((options.alignment == kNearest && is_seen) || (options.within_extent && is_far)) {
    return wanted_row_.reset();
  }
  is_drag_ = false;
  if (options.animated) {
    main().EaseTo(target, 0, "ease");
    wanted_row_->is_on_its_way = true;
    StartAnimating();
  } else {
    Stop();
    main().MoveTo(main().Limit(target));
    anchors = {{wanted.row, start - main().offset()}};
    // The next round only looks where the row has come to lie.
    wanted_row_->options.within_extent = false;
    if (options.alignment == kNearest) {
      wanted_row_->options.alignment = start < now ? kStart : kEnd;
    }
  }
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
  return {content_.width, content_.height, static_cast<float>(x_.offset()),
          static_cast<float>(y_.offset())};
}

void RenderScrollView::UpdateChildren(Children children) {
  SetChildren(children);
  PlaceHeader();
}

void RenderScrollView::RefreshLateChildren() {
  if (props_.type == kList && first_row()) return RefreshLateList(*first_row());
  late_changed_ = true;
  MarkNeedsLayout();
}

// ---- Painting and touching ------------------------------------------------------------------

void RenderScrollView::Paint(Painter& painter) {
  if (refresher_.IsEnabled()) {
    painter.Draw(*this, [this](ui::Ref<ui::Canvas> canvas, Size size) {
      if (props_.reverse) {
        ui::Canvas_translate(canvas, 0, content_.height);
        ui::Canvas_scale(canvas, 1, -1);
      }
      refresher_.Draw(canvas, size, header_, lit_dot_);
    });
  }
  const Children rows = FromBackToFront();
  for (RenderObject* row : rows) {
    if (row->parent() == this) painter.Paint(*row, row->place());
  }
  for (RenderStickyHeader* header : std::vector(sticky_)) {
    if (IsBelow(*header)) painter.Paint(*header, PlaceInContent(*header));
  }
}

// But for those that stick: they lie above all rows, the later ones above the others.
Children RenderScrollView::FromBackToFront() const {
  Children rows;
  for (RenderObject* row = first_row(); row; row = row->next_sibling()) {
    if (!dynamic_cast<RenderStickyHeader*>(row)) rows.push_back(row);
  }
  if (props_.paint_order == kFirstOnTop) std::ranges::reverse(rows);
  if (header_ && header_->parent() == this) rows.insert(rows.begin(), header_);
  return rows;
}

// Where the window begins in the content.
Point RenderScrollView::WindowStart() const {
  if (!props_.reverse) return shown_;
  return IsHorizontal() ? Point{content_.width - size().width - shown_.x, shown_.y}
                        : Point{shown_.x, content_.height - size().height - shown_.y};
}

int RenderScrollView::PushLayer(ui::Ref<ui::SceneBuilder> scene) const {
  const Size size = PixelSize();
  const double ratio = window().pixel_ratio();
  int pushed = 1;
  if (!props_.disable_clip) {
    ui::SceneBuilder_pushClipRect(scene, ui::Make<ui::EngineLayer>(),
                                  {0, 0, size.width, size.height}, false);
    ++pushed;
  }
  const Point start = WindowStart();
  ui::SceneBuilder_pushOffset(
      scene, ui::Make<ui::EngineLayer>(),
      {-std::round(start.x * ratio) / ratio, -std::round(start.y * ratio) / ratio});
  return pushed;
}

void RenderScrollView::AddInFront(ui::Ref<ui::SceneBuilder> scene) const {
  if (!props_.show_scrollbar || !bar_.IsSeen()) return;
  const auto draw = [this](ui::Ref<ui::Canvas> canvas, Size size) {
    if (props_.reverse) {
      ui::Canvas_translate(canvas, IsHorizontal() ? size.width : 0,
                           IsHorizontal() ? 0 : size.height);
      ui::Canvas_scale(canvas, IsHorizontal() ? -1 : 1, IsHorizontal() ? 1 : -1);
    }
    bar_.Draw(canvas, x_, y_);
  };
  Painter::DrawOnce(scene, draw, size());
}

void RenderScrollView::ToParent(TransformationMatrix& matrix) const {
  RenderObject::ToParent(matrix);
  matrix.Translate3d(-WindowStart().x, -WindowStart().y, 0);
}

bool RenderScrollView::ClipsTo(Rect& clip) const {
  const Point start = WindowStart();
  clip = {static_cast<float>(start.x), static_cast<float>(start.y), size().width, size().height};
  return !props_.disable_clip;
}

// A finger on the empty part of the content moves it, too.
bool RenderScrollView::HitTest(HitPath& path, Point point) const {
  const Point in_view{point.x - WindowStart().x, point.y - WindowStart().y};
  const bool is_inside = Contains(in_view);
  if (!is_inside && !props_.disable_clip) return false;
  const auto is_hit = [&](const RenderObject* row) {
    const Point start = PlaceInContent(*row->parent());
    return HitTestChild(path, *row, {point.x - start.x, point.y - start.y});
  };
  const Children rows = FromBackToFront();
  const bool hits =
      std::any_of(sticky_.rbegin(), sticky_.rend(),
                  [&](const RenderObject* header) { return IsBelow(*header) && is_hit(header); }) ||
      std::any_of(rows.rbegin(), rows.rend(), is_hit);
  if (hits || is_inside) path.Add(*this, in_view);
  return hits;
}

// ---- Movement -------------------------------------------------------------------------------

void RenderScrollView::Step(Axis& axis, double to, bool by_finger) {
  axis.MoveTo(to, by_finger);
  Moved();
}

void RenderScrollView::Moved() {
  const Point offset{x_.offset(), y_.offset()};
  if (offset.x == shown_.x && offset.y == shown_.y) return;
  shown_ = offset;
  StickHeaders();
  MarkLayerChanged();
  if (has_sections_ && !window().is_laying_out()) MarkNeedsLayout();
  StartAnimating();  // tells it with the next frame
}

// Start and end are told once for a movement, however it went on.
bool RenderScrollView::Animate(TimePoint now) {
  ShareGlide(now);
  for (Axis* axis : {&x_, &y_}) {
    if (axis->IsMoving()) Step(*axis, axis->At(now), false);
  }
  const bool moves = shown_.x != reported_.x || shown_.y != reported_.y;
  if (moves) {
    if (!std::exchange(is_moving_, true)) Report(handlers_.scroll_start);
    Report(handlers_.scroll);
    reported_ = shown_;
    ReportEnds();
  }
  for (RenderStickyHeader* header : std::vector(sticky_)) {
    if (header->HasNews()) header->Tell();
  }
  const bool has_more_to_tell = refresher_.Tell();
  LightDots();
  const bool goes_on = x_.IsMoving() || y_.IsMoving() || std::exchange(was_led_, false);
  if (moves || is_moving_) bar_.Show();
  if (is_moving_ && !goes_on && !x_.IsHeld() && !y_.IsHeld()) {
    is_moving_ = false;
    Report(handlers_.scroll_end);
    bar_.FadeLater(*this);
  }
  const bool fades = bar_.Animate(now);
  if (fades) MarkLayerChanged();
  return goes_on || has_more_to_tell || fades;
}

void RenderScrollView::Report(OnScroll handler) {
  if (!handler) return;
  vm::CallHandler(handler, peer_,
                  ScrollReport{.scroll_top = shown_.y,
                               .scroll_left = shown_.x,
                               .scroll_width = content_.width,
                               .scroll_height = content_.height,
                               .delta_x = Turned(reported_.x - shown_.x, x_),
                               .delta_y = Turned(reported_.y - shown_.y, y_),
                               .is_drag = is_drag_});
}

// Content that is pulled past one end is no further from the other.
RenderScrollView::Distances RenderScrollView::ToEnds() const {
  const double offset = std::clamp(main().offset(), 0.0, main().Last());
  return {offset, main().Last() - offset};
}

// Each once, when it comes near.
void RenderScrollView::ReportEnds() {
  const Distances now = ToEnds(), before = std::exchange(to_ends_, now);
  const auto tell = [&](OnPeer handler, double from, double to, double threshold) {
    if (handler && from > threshold && to <= threshold) vm::CallHandler(handler, peer_);
  };
  tell(handlers_.to_upper, before.start, now.start, props_.upper_threshold);
  tell(handlers_.to_lower, before.end, now.end, props_.lower_threshold);
}

void RenderScrollView::Stop() {
  if (!x_.IsMoving() && !y_.IsMoving()) return;
  x_.Stop();
  y_.Stop();
  StartAnimating();
}

// Each way for itself: scripts may set both in one tick, one after the other.
void RenderScrollView::MoveByScript(Point target, bool animated, double seconds, Utf8 easing) {
  const auto go = [&](Axis& axis, double to, double& jump) {
    if (std::isnan(to)) return;
    if (&axis == &main()) wanted_row_.reset();
    axis.Stop();
    jump = animated ? NAN : to;
    if (!animated) return MarkNeedsLayout();
    is_drag_ = false;
    axis.EaseTo(to, seconds, easing);
  };
  wants_by_attribute_ = false;
  go(x_, target.x, wanted_.x);
  go(y_, target.y, wanted_.y);
  StartAnimating();
}

// ---- Fingers and wheel ----------------------------------------------------------------------

bool RenderScrollView::IsAlong(const Drag& drag) const {
  if (!props_.scroll_enabled || !(props_.scroll_x || props_.scroll_y)) return false;
  if (refresher_.IsLocked()) return false;
  const bool horizontal = props_.scroll_x && props_.scroll_y ? drag.horizontal : IsHorizontal();
  const double way = horizontal ? drag.place.x - drag.start.x : drag.place.y - drag.start.y;
  return horizontal == drag.horizontal && std::abs(way) > MinDrag();
}

double RenderScrollView::MinDrag() const {
  return std::isnan(props_.min_drag_distance) ? kMinDrag : std::max(props_.min_drag_distance, 0.f);
}

// One that is at its end leaves the next drag to the scroller around it.
bool RenderScrollView::Wants(const Drag& drag) const {
  if (!IsAlong(drag)) return false;
  const Axis& axis = drag.horizontal ? x_ : y_;
  const double way = drag.horizontal ? drag.start.x - drag.place.x : drag.start.y - drag.place.y;
  if (axis.Limit(axis.offset() + Turned(way, axis)) != axis.offset()) return true;
  const ScrollPartner* const partner = PartnerOf(axis);
  return partner && partner->CanMove(way);
}

bool RenderScrollView::WantsPastEnd(const Drag& drag) const {
  if (!IsAlong(drag) || leaves_drags_) return false;
  const Axis& axis = drag.horizontal ? x_ : y_;
  const double way = drag.horizontal ? drag.start.x - drag.place.x : drag.start.y - drag.place.y;
  return axis.Pulls(Turned(way, axis) < 0);
}

void RenderScrollView::Move(const Drag& drag) {
  const auto follow = [&](Axis& axis, double start, double end) {
    if (!ScrollsAlong(axis)) return;
    // The first points were needed to find out what the finger wants.
    const double least = MinDrag(), begin = start + std::clamp(end - start, -least, least);
    const double place = Turned(end, axis);
    if (!axis.IsHeld()) axis.Hold(Turned(begin, axis));
    axis.Slip(Share(axis, axis.WayTo(place), true));
    Step(axis, axis.Under(place), true);
  };
  is_drag_ = true;
  follow(x_, drag.start.x, drag.place.x);
  follow(y_, drag.start.y, drag.place.y);
}

// Scripts may have it glide on faster or slower; a positive speed leads to the end.
double RenderScrollView::Adjusted(double speed) const {
  for (const GestureHandler& handler : gestures_) {
    speed = vm::CallHandler(AdjustDecelerationVelocity, window().runtime(), handler.id, speed);
  }
  return std::isfinite(speed) ? speed : 0;
}

void RenderScrollView::End(const Drag& drag) {
  x_.LetGo();
  y_.LetGo();
  const bool opens = refresher_.LetGo();
  ComeBack();
  const auto throw_on = [&](Axis& axis, double speed) {
    if (!ScrollsAlong(axis) || axis.IsMoving()) return;
    speed = Turned(Adjusted(Turned(speed, axis)), axis);
    if (ReleasePartner(axis, speed) || !(std::abs(speed) >= kLeastGlide)) return;
    axis.GlideBy(Turned(std::clamp<double>(speed, -kFastestGlide, kFastestGlide), axis),
                 props_.fast_deceleration ? kKeptSpeedFast : kKeptSpeed);
  };
  if (!opens) {
    throw_on(x_, -drag.velocity.x);
    throw_on(y_, -drag.velocity.y);
  }
  StartAnimating();
}

void RenderScrollView::Touched() {
  Stop();
  if (ScrollPartner* const partner = PartnerOf(main())) partner->LeaveDrags();
}

// A tap has caught it on its way back, or the content in it has moved it.
void RenderScrollView::Released() {
  leaves_drags_ = false;
  x_.LetGo();
  y_.LetGo();
  ComeBack();
  if (is_moving_) StartAnimating();
}

void RenderScrollView::ComeBack() {
  for (Axis* axis : {&x_, &y_}) {
    if (axis->IsMoving() || !axis->IsOutside()) continue;
    axis->SpringTo(axis->Limit(axis->offset()));
    StartAnimating();
  }
}

bool RenderScrollView::Wheel(Point way) {
  if (!props_.scroll_enabled || refresher_.IsLocked()) return false;
  Stop();
  is_drag_ = false;
  bool has_moved = false;
  const auto turn = [&](Axis& axis, double way) {
    if (!ScrollsAlong(axis) || way == 0) return;
    const double step = Turned(way, axis), shared = Share(axis, step, false);
    const double before = axis.offset();
    Step(axis, axis.Limit(before + step - shared), false);
    has_moved |= shared != 0 || axis.offset() != before;
  };
  turn(x_, way.x);
  turn(y_, way.y);
  return has_moved;
}

// ---- Together with the container around it --------------------------------------------------

ScrollPartner* RenderScrollView::scroll_partner(AssociativeContainer kind) {
  return kind == AssociativeContainer::kNestedScrollView && props_.type == kNested ? this : nullptr;
}

ScrollPartner* RenderScrollView::PartnerOf(const Axis& axis) const {
  if (props_.associative_container == AssociativeContainer::kNone || &axis != &main()) {
    return nullptr;
  }
  for (RenderObject* object = parent(); object; object = object->parent()) {
    if (auto* partner = object->scroll_partner(props_.associative_container)) return partner;
  }
  return nullptr;
}

// Towards the container's end it goes first, then the content; back it is the other way round. What
// both can't use pulls the container past its end, or else the content.
double RenderScrollView::Share(Axis& axis, double step, bool by_finger) {
  ScrollPartner* const partner = step != 0 ? PartnerOf(axis) : nullptr;
  if (!partner) return 0;
  double rest = step, shared = 0;
  const auto pull = [&](double way) {
    if (!partner->Pull(Turned(pulled_ + way, axis))) return;
    pulled_ += way;
    shared += way;
    rest -= way;
  };
  const auto keep = [&](double most) {
    if (most * rest > 0) rest -= std::abs(most) < std::abs(rest) ? most : rest;
  };
  const auto give = [&] {
    const double left = Turned(partner->MoveBy(Turned(rest, axis)), axis);
    shared += rest - left;
    rest = left;
  };
  if (pulled_ * step < 0) pull(std::abs(pulled_) < std::abs(step) ? -pulled_ : step);
  keep(axis.WayBack());
  const double own = (step < 0 ? axis.First() : axis.Last()) - axis.Limit(axis.offset());
  if (Turned(step, axis) > 0) {
    give();
    keep(own);
  } else {
    keep(own);
    give();
  }
  if (by_finger && rest != 0) pull(rest);
  return shared;
}

void RenderScrollView::ShareGlide(TimePoint now) {
  Axis& axis = main();
  const auto [way, speed] = axis.GlideAt(now);
  if (way == 0) return;
  const double shared = Share(axis, way, false), to = axis.offset() + way - shared;
  axis.Slip(shared);
  // Where neither can go on, the container bounces, if it does.
  if (axis.Limit(to) != to && ReleasePartner(axis, Turned(speed, axis))) axis.Stop();
}

// True: it goes on by itself, and the content stays.
bool RenderScrollView::ReleasePartner(Axis& axis, double speed) {
  ScrollPartner* const partner = PartnerOf(axis);
  if (!partner) return false;
  if (std::exchange(pulled_, 0) != 0) speed = 0;
  const double own = Turned(speed, axis);
  // Whoever would move next in that direction is asked.
  const bool content_goes = axis.Limit(axis.offset() + own) != axis.offset();
  return !(content_goes && (speed < 0 || !partner->CanMove(speed))) && partner->Release(speed);
}

bool RenderScrollView::CanMove(double way) const {
  const Axis& axis = main();
  const double place = axis.Limit(axis.offset());  // pulled content can't go further
  return props_.scroll_enabled && ScrollsAlong(axis) && !refresher_.IsLocked() &&
         axis.Limit(place + Turned(way, axis)) != place;
}

double RenderScrollView::MoveBy(double way) {
  if (!CanMove(way)) return way;
  Axis& axis = main();
  is_drag_ = window().pointers().HasFingers();
  if (is_drag_ && !axis.IsHeld()) axis.Hold(0);
  was_led_ = true;
  const double step = Turned(way, axis);
  const double wanted = axis.offset() + step - Share(axis, step, false);
  Step(axis, axis.Limit(wanted), false);
  return Turned(wanted - axis.offset(), axis);
}

bool RenderScrollView::Pull(double way) {
  Axis& axis = main();
  const double own = Turned(way, axis);
  if (!props_.scroll_enabled || !ScrollsAlong(axis) || !axis.Pulls(own < 0)) return false;
  if (!axis.IsHeld()) axis.Hold(0);
  Step(axis, axis.Under(-own), true);
  return true;
}

bool RenderScrollView::Release(double speed) {
  Axis& axis = main();
  axis.LetGo();
  const bool opens = refresher_.LetGo();
  ComeBack();
  if (opens || axis.IsMoving()) return true;
  // It has met its end, and bounces there.
  if (CanMove(speed) || !axis.Pulls(Turned(speed, axis) < 0) || std::abs(speed) < kLeastGlide) {
    return false;
  }
  axis.GlideBy(Turned(speed, axis), kKeptSpeed);
  StartAnimating();
  return true;
}

// ---- Changes --------------------------------------------------------------------------------

void RenderScrollView::SetScrollX(bool scrolls) {
  props_.scroll_x = scrolls;
  SetPulls();
  MarkNeedsLayout();
}
void RenderScrollView::SetScrollY(bool scrolls) {
  props_.scroll_y = scrolls;
  SetPulls();
  MarkNeedsLayout();
}
void RenderScrollView::SetBounces(bool bounces) {
  props_.bounces = bounces;
  SetPulls();
}
void RenderScrollView::SetShowScrollbar(bool shows) {
  props_.show_scrollbar = shows;
  MarkLayerChanged();
}
void RenderScrollView::SetPulls() {
  x_.SetPulls(props_.bounces, props_.bounces);
  y_.SetPulls(props_.bounces || refresher_.IsEnabled(), props_.bounces);
}
void RenderScrollView::SetPadding(EdgeInsets padding) {
  props_.padding = padding;
  MarkNeedsLayout();
}
void RenderScrollView::SetReverse(bool reverse) {
  props_.reverse = reverse;
  MarkNeedsLayout();
  MarkNeedsPaint();
}
void RenderScrollView::SetPaintOrder(uint8_t order) {
  props_.paint_order = order;
  MarkNeedsLayout();
  MarkContentChanged();
}
void RenderScrollView::SetScrollTop(float top) {
  MoveByScript({NAN, top}, false, 0, "");
  wants_by_attribute_ = true;
}
void RenderScrollView::SetScrollLeft(float left) {
  MoveByScript({left, NAN}, false, 0, "");
  wants_by_attribute_ = true;
}
void RenderScrollView::ScrollTo(const ScrollToOptions& options) {
  if (std::isnan(options.offset)) return;
  const Point target = IsHorizontal() ? Point{options.offset, NAN} : Point{NAN, options.offset};
  MoveByScript(target, options.animated, options.duration_ms / 1000.0, options.easing);
}

void RenderScrollView::ScrollIntoView(RenderObject& target, const ScrollIntoViewOptions& options) {
  if (!IsBelow(target)) AskForLateRow(*this, target);
  wanted_row_ = {&target, options};
  MarkNeedsLayout();
}
void RenderScrollView::HoldPosition() {
  Stop();
  holds_position_ = true;
}
void RenderScrollView::Prelayout(double extent) {
  prelayout_ = extent > 0 ? std::min(static_cast<float>(extent), kMostReach) : 0;
  MarkNeedsLayout();
}
void RenderScrollView::SetCacheExtent(double extent) {
  props_.cache_extent = static_cast<float>(extent);
  MarkNeedsLayout();
}
void RenderScrollView::SetDisableClip(bool disable) {
  props_.disable_clip = disable;
  MarkLayerChanged();
}

// ---- What opens above the content -----------------------------------------------------------

// Ahead of the rows, so behind them.
void RenderScrollView::PlaceHeader() {
  if (!header_) return;
  if (!refresher_.IsEnabled()) {
    Remove(*header_);
  } else if (first_child() != header_) {
    Insert(*header_, first_child());
  }
}

// One after the other, as long as one sees them.
void RenderScrollView::LightDots() {
  const bool are_lit = refresher_.IsRefreshing() && !header_ && shown_.y < 0;
  if (are_lit && lit_dot_ >= 0 && !next_dot_.Rings()) return;
  const int lit = are_lit ? (lit_dot_ + 1) % 3 : -1;
  if (std::exchange(lit_dot_, lit) != lit) MarkNeedsPaint();
  if (are_lit) next_dot_.Set(*this, kDotTime);
}

void RenderScrollView::SetRefresherEnabled(bool enabled) {
  if (!enabled) Refresh(false, 0, "");
  if (!enabled) ShowTwoLevel(false, 0, "");
  props_.refresher_enabled = enabled;
  PlaceHeader();
  SetPulls();
  MarkNeedsPaint();
}
void RenderScrollView::SetTwoLevelEnabled(bool enabled) {
  if (!enabled) ShowTwoLevel(false, 0, "");
  props_.two_level_enabled = enabled;
}
void RenderScrollView::Refresh(bool open, int32_t duration_ms, Utf8 easing) {
  is_drag_ = false;
  refresher_.Refresh(open, duration_ms, easing);
  StartAnimating();
}
void RenderScrollView::ShowTwoLevel(bool open, int32_t duration_ms, Utf8 easing) {
  is_drag_ = false;
  refresher_.ShowTwoLevel(open, duration_ms, easing);
  StartAnimating();
}
// Its threshold or its look.
void RenderScrollView::RefresherChanged() {
  MarkNeedsLayout();
  MarkNeedsPaint();
}

}  // namespace framework
