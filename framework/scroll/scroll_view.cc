/*
 * Lays out the rows of a scroll view, paints and hit-tests them at its offset, and changes that
 * offset for fingers, the wheel, animations, scripts and a container around it. Layout has target_
 * remember what is seen, puts the rows, and goes round again while sections shift the view.
 * Outside of layout, movement goes through Step, which sets an axis and calls Moved. That copies
 * the offsets to shown_, from which painting, hit testing and transforms take the window's place,
 * and asks for a frame, in which Animate moves on and tells scripts. When reversed, offsets count
 * from the far edge, so Turned converts ways and speeds.
 */
#include "framework/scroll/scroll_view.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "framework/box/box_shape.h"
#include "framework/box/decorated_box.h"
#include "framework/render/layout_node.h"
#include "framework/render/painter.h"
#include "framework/scroll/late_list.h"
#include "framework/scroll/sticky.h"
#include "framework/window.h"

namespace framework {

namespace {

// Limits both the cache extent and what Prelayout asks for, so that a huge wish can't have a long
// list laid out at once.
constexpr float kMostBeyond = 5000;
// A bound for sections whose rows keep changing the offset; without it, two lengths that push each
// other would loop forever.
constexpr int kLayoutRounds = 5;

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
      content_(*this, props_),
      target_(content_),
      shared_(content_),
      news_(peer, content_, handlers_),
      refresher_(peer, content_, handlers_) {
  // Set before PlaceHeader, which does nothing without a header. The children come before that
  // call, too, for it puts the header in front of the first one.
  content_.header = refresher_header;
  SetChildren(ReadList<RenderObject>(children));
  PlaceHeader();
  SetPulls();
  // Nothing moves yet: the place waits in target_ until the first layout knows the lengths that
  // limit it.
  if (props.scroll_top || props.scroll_left) target_.StartAt({props.scroll_left, props.scroll_top});
}

// sticky_ keeps plain pointers from one layout to the next, and a header may leave its list in
// between. So they are visited here, and those who use them ask Holds first.
void RenderScrollView::Visit(vm::Visitor& visitor) const {
  RenderObject::Visit(visitor);
  late_.Visit(visitor);
  visitor.Visit(content_.header);
  target_.Visit(visitor);
  for (const RenderObject* header : sticky_) visitor.Visit(header);
}

// ---- Layout ---------------------------------------------------------------------------------

void RenderScrollView::Layout(Size size) {
  // Comes first, for LayOutRows reads the window's length and width from size().
  SetSize(size);
  if (std::exchange(late_changed_, false)) {
    late_.Update(*this);
    PlaceHeader();
  }
  const Size content_before = content_.size;
  has_sections_ = HasSections(*this);
  // Without anchoring, rows that come and go move what one sees, but not those that turn out to be
  // longer than expected.
  if (has_sections_ && target_.IsLoose()) LayOutRows(true);
  // Remembers rows by their old places and the old length, so it has to come before the rows are
  // put anew. After the round above, which gives places only, it takes the new ones, and Shift
  // doesn't count that change.
  target_.Begin(has_sections_);
  // Sections lay out what is near, and that may turn out to be elsewhere.
  bool awaits_rows = false;
  // If the view stood at 1000 and the first row in sight turns out 200 further down, the shift is
  // 200. Once the offset is 1200, sections have to lay out what is near there, and Shift finds 0
  // left. An offset that stays the same ends the rounds.
  for (int round = 0; round < kLayoutRounds; ++round) {
    const double seen = content_.main().offset();
    awaits_rows = LayOutRows();
    const double shift = target_.Shift();
    // Anchors are measured along the main axis alone, so the other one gets no shift.
    content_.x.SetLengths(content_.size.width, size.width, content_.IsHorizontal() ? shift : 0);
    content_.y.SetLengths(content_.size.height, size.height, content_.IsHorizontal() ? 0 : shift);
    news_.Follow(shift);
    refresher_.Resized();
    // After SetLengths, for a wanted place is cut to the new lengths. In the first layout it must
    // still see is_new_, which is cleared further down.
    target_.GoThere(is_new_);
    if (!has_sections_ || content_.main().offset() == seen) break;
  }
  // The last round's answer counts: if rows are still being built, a place beyond the end is kept
  // for the next layout, while other wishes are dropped.
  target_.End(awaits_rows);
  // The extra room counts for one layout; whoever wants it again calls Prelayout again.
  prelayout_ = 0;
  // The refresher is painted at the content's far edge.
  if (props_.reverse && content_.size != content_before) MarkNeedsPaint();
  // Moved does this too, but not if the offset has stayed, and sections may have changed around
  // it.
  StickHeaders();
  // Opening waits until lengths are known and the refresher has heard of them. The flag is cleared
  // first, so it happens once.
  if (std::exchange(is_new_, false)) {
    if (props_.refresher_triggered) Refresh(true, 0, "");
    if (props_.two_level_triggered) ShowTwoLevel(true, 0, "");
  }
  Moved();
}

// The border alone, for rows move over the padding.
EdgeInsets RenderScrollView::Edges() const {
  // Stops at the nearest layout node, so the border of a box further out isn't taken for its own.
  // Without a decorated box in between, the edges are 0.
  for (const RenderObject* object = parent();
       object && !dynamic_cast<const RenderLayoutNode*>(object); object = object->parent()) {
    if (const auto* box = dynamic_cast<const RenderDecoratedBox*>(object))
      return box->BorderWidths();
  }
  return {};
}

// With a padding of 10, element edges of 18 and a border of 2 in these, 10 + 18 - 2 = 26 remain to
// be scrolled over.
EdgeInsets RenderScrollView::Padding() const {
  const EdgeInsets &own = props_.padding, border = Edges(), all = EdgesOfElement();
  return {own.left + all.left - border.left, own.top + all.top - border.top,
          own.right + all.right - border.right, own.bottom + all.bottom - border.bottom};
}

// Goes over the rows twice: first to measure them, then to put them, since a place may depend on
// the whole length. Returns whether rows are still awaited.
bool RenderScrollView::LayOutRows(bool only_places) {
  const bool horizontal = content_.IsHorizontal();
  const RowPadding padding(Padding(), horizontal, props_.reverse);
  const float across =
      (horizontal ? size().height : size().width) - padding.beside - padding.opposite;
  // An extent that is infinite or not a number counts as 0, a negative one too; 8000 becomes 5000.
  // The check comes first because clamp would let NaN through.
  const float beyond =
      std::isfinite(props_.cache_extent) ? std::clamp(props_.cache_extent, 0.f, kMostBeyond) : 0;
  // The script's length includes the padding, which is added again below: 1000 with 20 before and
  // 30 behind leaves 950 for the rows. `part` points to this function and to `held`, so it mustn't
  // outlive this call.
  const std::function ask_for_length = [&](int32_t first, int32_t last) {
    return vm::CallHandler(handlers_.compute_content_size, peer_, first, last) - padding.before -
           padding.behind;
  };
  VisiblePart::Held held;
  const VisiblePart part{
      .start = static_cast<float>(content_.main().offset()),
      .length = horizontal ? size().width : size().height,
      .before = beyond,
      .behind = beyond + prelayout_,
      .across = std::max(across, 0.f),
      .horizontal = horizontal,
      .only_places = only_places,
      .reversed = props_.reverse,
      .first_on_top = props_.paint_order == PaintOrder::kFirstOnTop,
      .held = &held,
      .sticky = &sticky_,
      .whole_length = props_.type == ScrollViewType::kList && handlers_.compute_content_size
                          ? &ask_for_length
                          : nullptr};
  // Rows add their headers through `part` as they are laid out, so last layout's must be gone by
  // then.
  sticky_.clear();
  // Starts with the padding, so that it is also the start of the next row: with 20 before and rows
  // of 100 and 50, they are laid out at 20 and 120, and it ends at 170.
  float length = padding.before;
  std::vector<std::pair<RenderObject*, float>> rows;  // and their lengths
  for (RenderObject* child : children()) {
    // The header lies outside the content and would make it longer; it is laid out by itself
    // below.
    if (child->parent() != this || child == content_.header) continue;
    rows.emplace_back(child, child->LayoutPart(part.For(length, padding.beside)));
    length += rows.back().second;
    if (child->StandsApart()) part.PutInFirstView(*child, 0);
  }
  // At least as long as the window: rows and padding of 200 in a window of 600 give 600. What
  // stands apart may reach further than the rows, and counts by held.along.
  const float all = std::max({length + padding.behind, held.along, part.length});
  content_.size = horizontal ? Size{all, size().height} : Size{size().width, all};
  float start = padding.before;
  for (const auto& [row, own] : rows) {
    part.Put(*row, start, own, all, padding.beside);
    start += own;
  }
  if (props_.scroll_x && props_.scroll_y)
    content_.size.width = std::max(content_.size.width, held.across + padding.opposite);
  // Just outside the content's start: with a height of 80 and content of 1000, at -80, or at 1000
  // when reversed, where the start is at the bottom.
  if (content_.header && content_.header->parent() == this) {
    const float own =
        content_.header->LayoutPart({.length = size().height, .across = size().width});
    content_.header->PutAt({0, props_.reverse ? all : -own});
  }
  return held.awaits_rows;
}

// Headers stay at the edge of the window; scripts hear of it with the next frame.
void RenderScrollView::StickHeaders() {
  for (RenderStickyHeader* header : sticky_) {
    if (!content_.Holds(*header)) continue;
    const RenderObject& section = *header->parent();
    const Size box = &section == this ? content_.size : section.size();
    // The offset as seen from the header's section: with the view at 450 and the section at 300,
    // that is 150. A header that lies directly in the view counts from the content's start.
    header->Stick(content_.main().offset() - (&section == this ? 0 : content_.StartOf(section)),
                  content_.IsHorizontal() ? box.width : box.height);
    if (header->HasNews()) StartAnimating();
  }
}

// A row in another column is as high as what is in it.
float RenderScrollView::LayoutPart(const VisiblePart& part) {
  Layout(part.BoxOf(part.length));
  return part.length;
}

// A place that a script has just set is still waiting in target_, so the layout has to run before
// the offsets are read.
DOMScrollPosition RenderScrollView::Position() {
  window().LayOut();
  return {content_.size.width, content_.size.height, static_cast<float>(content_.x.offset()),
          static_cast<float>(content_.y.offset())};
}

// The header goes in front again, whatever list has come.
void RenderScrollView::UpdateChildren(Children children) {
  SetChildren(children);
  PlaceHeader();
}

// A list with a first row hands the work to that row; otherwise the flag has the next layout fetch
// the children before it measures anything.
void RenderScrollView::RefreshLateChildren() {
  if (props_.type == ScrollViewType::kList && first_row()) return RefreshLateList(*first_row());
  late_changed_ = true;
  MarkNeedsLayout();
}

// ---- Painting and touching ------------------------------------------------------------------

void RenderScrollView::Paint(Painter& painter) {
  // Drawn before the rows, so they cover it. When reversed, the canvas is turned upside down
  // around the content's height: what is drawn at 10 lands at 990 in content of 1000.
  if (refresher_.IsEnabled()) {
    painter.Draw(*this, [this](ui::Ref<ui::Canvas> canvas, Size size) {
      if (props_.reverse) {
        ui::Canvas_translate(canvas, 0, content_.size.height);
        ui::Canvas_scale(canvas, 1, -1);
      }
      refresher_.Draw(canvas, size);
    });
  }
  for (RenderObject* row : FromBackToFront().SeenBy(painter)) {
    if (row->parent() == this) painter.Paint(*row, row->place());
  }
  for (RenderStickyHeader* header : std::vector(sticky_)) {
    if (content_.Holds(*header)) painter.Paint(*header, content_.PlaceOf(*header));
  }
}

// But for those that stick: they lie above all rows, the later ones above the others.
Neighbours& RenderScrollView::FromBackToFront() const {
  // Kept until children or paint order change, since painting and hit testing both use it;
  // whatever else changes the order has to clear it.
  if (!order_.IsEmpty()) return order_;
  Children rows;
  for (RenderObject* row = first_row(); row; row = row->next_sibling()) {
    if (!dynamic_cast<RenderStickyHeader*>(row)) rows.push_back(row);
  }
  if (props_.paint_order == PaintOrder::kFirstOnTop) std::ranges::reverse(rows);
  // Inserted after the turn above, so that it stays behind the rows in either order.
  if (content_.header && content_.header->parent() == this)
    rows.insert(rows.begin(), content_.header);
  order_.Put(rows);
  return order_;
}

void RenderScrollView::ChildrenChanged() {
  order_.Clear();
  RenderObject::ChildrenChanged();
}

// Where the window starts, counted from the content's left and top. With content of 1000, a window
// of 400 and an offset of 100, that is 100, or 500 when reversed. It uses shown_, so it changes
// when Moved has marked the layer.
Point RenderScrollView::WindowStart() const {
  if (!props_.reverse) return shown_;
  return content_.IsHorizontal() ? Point{content_.size.width - size().width - shown_.x, shown_.y}
                                 : Point{shown_.x, content_.size.height - size().height - shown_.y};
}

// A part that shows at least partly keeps its place, even a negative one: at -50 with a length of
// 100 it stays -50. One out of sight goes to the window's start, or, reversed along the main axis,
// to its end: 300 for that length in a window of 400.
Point RenderScrollView::PlaceInWindow(Point place, Size part) const {
  const auto seen = [this](double start, double length, double view, const Axis& axis) {
    if (start < view && start + length > 0) return start;
    return props_.reverse && &axis == &content_.main() ? view - length : 0;
  };
  const Point start = WindowStart();
  return {seen(place.x - start.x, part.width, size().width, content_.x),
          seen(place.y - start.y, part.height, size().height, content_.y)};
}

// Returns how many layers it has pushed: the offset, and the clip if there is one. The clip goes
// first, so it stays with the window while the content moves in it.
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
  // Rounded to whole device pixels, so that rows stay sharp: at a ratio of 3, a start of 10.4 is
  // 31.2 pixels, so 31, which is about 10.33.
  ui::SceneBuilder_pushOffset(
      scene, ui::Make<ui::EngineLayer>(),
      {-std::round(start.x * ratio) / ratio, -std::round(start.y * ratio) / ratio});
  return pushed;
}

void RenderScrollView::AddInFront(ui::Ref<ui::SceneBuilder> scene) const {
  if (!props_.show_scrollbar || !bar_.IsSeen()) return;
  // Drawn in the window's own coordinates, without the content's offset. When reversed, it is
  // mirrored along the main axis, for the offsets it gets count from the far edge.
  const auto draw = [this](ui::Ref<ui::Canvas> canvas, Size size) {
    if (props_.reverse) {
      ui::Canvas_translate(canvas, content_.IsHorizontal() ? size.width : 0,
                           content_.IsHorizontal() ? 0 : size.height);
      ui::Canvas_scale(canvas, content_.IsHorizontal() ? -1 : 1, content_.IsHorizontal() ? 1 : -1);
    }
    bar_.Draw(canvas, content_.x, content_.y);
  };
  Painter::DrawOnce(scene, draw, size());
}

void RenderScrollView::ToParent(TransformationMatrix& matrix) const {
  RenderObject::ToParent(matrix);
  matrix.Translate3d(-WindowStart().x, -WindowStart().y, 0);
}

// In the content's coordinates, so the clip moves along with the offset. It is filled in even if
// the answer is false.
bool RenderScrollView::ClipsTo(Rect& clip) const {
  const Point start = WindowStart();
  clip = {static_cast<float>(start.x), static_cast<float>(start.y), size().width, size().height};
  return !props_.disable_clip;
}

// A finger on the empty part of the content moves it, too.
bool RenderScrollView::HitTest(HitPath& path, Point point) const {
  // The point comes in content coordinates and is brought back to the window's for the view
  // itself. Without a clip, rows outside the window can be hit, too.
  const Point in_view{point.x - WindowStart().x, point.y - WindowStart().y};
  const bool is_inside = Contains(in_view);
  if (!is_inside && !props_.disable_clip) return false;
  const auto is_hit = [&](const RenderObject* row) {
    const Point start = content_.PlaceOf(*row->parent());
    return HitTestChild(path, *row, {point.x - start.x, point.y - start.y});
  };
  // From front to back, the reverse of painting: the last sticky header first, then the others,
  // then the rows. Places are taken from the parent, for a header may lie in a section.
  const bool hits = std::any_of(sticky_.rbegin(), sticky_.rend(),
                                [&](const RenderObject* header) {
                                  return content_.Holds(*header) && is_hit(header);
                                }) ||
                    FromBackToFront().HasHit(is_hit);
  // On an empty part, the view joins the path but the answer stays false.
  if (hits || is_inside) path.Add(*this, in_view);
  return hits;
}

// ---- Movement -------------------------------------------------------------------------------

void RenderScrollView::Step(Axis& axis, double to, bool by_finger) {
  // Without this, the next layout would jump back to a place beyond the end that a script once
  // wanted.
  target_.Leave();
  axis.MoveTo(to, by_finger);
  Moved();
}

void RenderScrollView::Moved() {
  const Point offset{content_.x.offset(), content_.y.offset()};
  // Ends here if nothing has changed, so that a layout, which calls this too, doesn't ask for
  // frames forever.
  if (offset.x == shown_.x && offset.y == shown_.y) return;
  shown_ = offset;
  StickHeaders();
  MarkLayerChanged();
  // Sections lay out what is near the offset, so a new one needs new rows. During a layout, its
  // own rounds see to that.
  if (has_sections_ && !window().is_laying_out()) MarkNeedsLayout();
  StartAnimating();  // tells it with the next frame
}

bool RenderScrollView::Animate(TimePoint now) {
  shared_.ShareGlide(now);
  for (Axis* axis : {&content_.x, &content_.y}) {
    if (!axis->IsMoving()) continue;
    // Read before the step, which may end the movement. Arrive comes after it, for Step would wipe
    // out the place that Arrive keeps for rows still to come.
    const double goal = axis->Goal();
    Step(*axis, axis->At(now), false);
    if (!axis->IsMoving()) target_.Arrive(*axis, goal);
  }
  news_.TellPlace();
  // Goes over a copy, since a script that hears the news may ask for Position, and the layout in
  // there refills sticky_.
  for (RenderStickyHeader* header : std::vector(sticky_)) {
    if (header->HasNews()) header->Tell();
  }
  const bool has_more_to_tell = refresher_.Tell();
  refresher_.LightDots();
  // was_led_ is read and cleared only if neither axis moves, so a view led by another gets one
  // more frame before its end is told.
  const bool goes_on =
      content_.x.IsMoving() || content_.y.IsMoving() || std::exchange(was_led_, false);
  if (news_.is_moving()) bar_.Show();
  // A finger that rests on the content still holds an axis, so the movement isn't over yet.
  if (news_.is_moving() && !goes_on && !content_.x.IsHeld() && !content_.y.IsHeld()) {
    news_.TellEnd();
    bar_.FadeLater(*this);
  }
  const bool fades = bar_.Animate(now);
  if (fades) MarkLayerChanged();
  return goes_on || has_more_to_tell || fades;
}

// ---- Fingers and wheel ----------------------------------------------------------------------

bool RenderScrollView::IsAlong(const Drag& drag) const {
  if (!props_.scroll_enabled || !(props_.scroll_x || props_.scroll_y)) return false;
  if (refresher_.IsLocked()) return false;
  // If it scrolls both ways, the drag's own direction decides; otherwise a drag across the main
  // axis is turned down.
  const bool horizontal =
      props_.scroll_x && props_.scroll_y ? drag.horizontal : content_.IsHorizontal();
  const double way = horizontal ? drag.place.x - drag.start.x : drag.place.y - drag.start.y;
  return horizontal == drag.horizontal && std::abs(way) > MinDrag();
}

double RenderScrollView::MinDrag() const {
  // NaN stands for the usual distance; a negative one counts as 0.
  return std::isnan(props_.min_drag_distance) ? kTapSlop : std::max(props_.min_drag_distance, 0.f);
}

// One that is at its end leaves the next drag to the scroller around it.
bool RenderScrollView::Wants(const Drag& drag) const {
  if (!IsAlong(drag)) return false;
  const Axis& axis = drag.horizontal ? content_.x : content_.y;
  // Start minus place, for content goes against the finger: from 500 up to 480 makes 20 towards
  // the end. The partner gets this way unturned, as it may lie in the other direction.
  const double way = drag.horizontal ? drag.start.x - drag.place.x : drag.start.y - drag.place.y;
  if (axis.Limit(axis.offset() + content_.Turned(way, axis)) != axis.offset()) return true;
  const ScrollPartner* const partner = shared_.PartnerOf(axis);
  return partner && partner->CanMove(way);
}

bool RenderScrollView::WantsPastEnd(const Drag& drag) const {
  if (!IsAlong(drag) || leaves_drags_) return false;
  const Axis& axis = drag.horizontal ? content_.x : content_.y;
  const double way = drag.horizontal ? drag.start.x - drag.place.x : drag.start.y - drag.place.y;
  // Turned below 0 leads to the start, whose pull is asked for with true; the end has its own
  // setting.
  return axis.Pulls(content_.Turned(way, axis) < 0);
}

void RenderScrollView::Move(const Drag& drag) {
  const auto follow = [&](Axis& axis, double start, double end) {
    if (!content_.ScrollsAlong(axis)) return;
    // The first points were needed to find out what the finger wants.
    const double least = MinDrag(), begin = start + std::clamp(end - start, -least, least);
    const double place = content_.Turned(end, axis);
    if (!axis.IsHeld()) axis.Hold(content_.Turned(begin, axis));
    // What the partner has taken must be slipped before Under is asked, or the content would go
    // that way a second time.
    axis.Slip(shared_.Share(axis, axis.WayTo(place), true));
    Step(axis, axis.Under(place), true);
  };
  content_.is_drag = true;
  follow(content_.x, drag.start.x, drag.place.x);
  follow(content_.y, drag.start.y, drag.place.y);
}

// Scripts may have it glide on faster or slower; a positive speed leads to the end.
double RenderScrollView::Adjusted(double speed) const {
  // Each handler gets the speed that the one before has returned. A result that isn't finite stops
  // the glide.
  for (const GestureHandler& handler : gestures_) {
    speed = vm::CallHandler(AdjustDecelerationVelocity, window().runtime(), handler.id, speed);
  }
  return std::isfinite(speed) ? speed : 0;
}

void RenderScrollView::End(const Drag& drag) {
  content_.x.LetGo();
  content_.y.LetGo();
  const bool opens = refresher_.LetGo();
  // Before the throw: content that was pulled past its end starts to spring back, and throw_on
  // leaves axes alone that move already.
  ComeBack();
  const auto throw_on = [&](Axis& axis, double speed) {
    if (!content_.ScrollsAlong(axis) || axis.IsMoving()) return;
    speed = content_.Turned(Adjusted(content_.Turned(speed, axis)), axis);
    // The partner is asked first, so it hears of slow releases too. Written with a negation, the
    // test also turns away NaN.
    if (shared_.Release(axis, speed) || !(std::abs(speed) >= kLeastGlide)) return;
    axis.GlideBy(content_.Turned(std::clamp<double>(speed, -kFastestGlide, kFastestGlide), axis),
                 props_.fast_deceleration ? kKeptSpeedFast : kKeptSpeed);
  };
  if (!opens) {
    throw_on(content_.x, -drag.velocity.x);
    throw_on(content_.y, -drag.velocity.y);
  }
  StartAnimating();
}

void RenderScrollView::Touched() {
  // A finger stops the glide at once. The partner is told to leave the drags that follow, so that
  // it doesn't take one past its end itself.
  content_.Stop();
  if (ScrollPartner* const partner = shared_.PartnerOf(content_.main())) partner->LeaveDrags();
}

// A tap has caught it on its way back, or the content in it has moved it.
void RenderScrollView::Released() {
  leaves_drags_ = false;
  content_.x.LetGo();
  content_.y.LetGo();
  ComeBack();
  // No glide may follow, but Animate has to run once more to tell scripts that the movement has
  // ended.
  if (news_.is_moving()) StartAnimating();
}

void RenderScrollView::ComeBack() {
  for (Axis* axis : {&content_.x, &content_.y}) {
    // One that glides or springs already is left alone, and so is one within its limits.
    if (axis->IsMoving() || !axis->IsOutside()) continue;
    axis->SpringTo(axis->Limit(axis->offset()));
    StartAnimating();
  }
}

bool RenderScrollView::Wheel(Point way) {
  if (!props_.scroll_enabled || refresher_.IsLocked()) return false;
  content_.Stop();
  content_.is_drag = false;
  bool has_moved = false;
  const auto turn = [&](Axis& axis, double way) {
    if (!content_.ScrollsAlong(axis) || way == 0) return;
    // The partner takes its share first: of 30 it may use 10. With the offset at 95 of 100, the
    // remaining 20 end at 100, for a wheel doesn't pull content past its end.
    const double step = content_.Turned(way, axis), shared = shared_.Share(axis, step, false);
    const double before = axis.offset();
    Step(axis, axis.Limit(before + step - shared), false);
    has_moved |= shared != 0 || axis.offset() != before;
  };
  turn(content_.x, way.x);
  turn(content_.y, way.y);
  // False if neither the view nor its partner could use the turn.
  return has_moved;
}

// ---- Together with the container around it --------------------------------------------------

ScrollPartner* RenderScrollView::scroll_partner(AssociativeContainer kind) {
  return kind == AssociativeContainer::kNestedScrollView && props_.type == ScrollViewType::kNested
             ? this
             : nullptr;
}

bool RenderScrollView::CanMove(double way) const {
  const Axis& axis = content_.main();
  const double place = axis.Limit(axis.offset());  // pulled content can't go further
  return props_.scroll_enabled && content_.ScrollsAlong(axis) && !refresher_.IsLocked() &&
         axis.Limit(place + content_.Turned(way, axis)) != place;
}

double RenderScrollView::MoveBy(double way) {
  if (!CanMove(way)) return way;
  Axis& axis = content_.main();
  content_.is_drag = window().pointers().HasFingers();
  // Held at 0, for the leading view passes on ways, not a finger's place. While it is held,
  // Animate doesn't report the end.
  if (content_.is_drag && !axis.IsHeld()) axis.Hold(0);
  was_led_ = true;
  const double step = content_.Turned(way, axis);
  // Its own partner gets a share first, which counts as used.
  const double wanted = axis.offset() + step - shared_.Share(axis, step, false);
  Step(axis, axis.Limit(wanted), false);
  // What is left over, in the caller's direction: from 90 of 100, a step of 30 wants 120, reaches
  // 100 and gives 20 back.
  return content_.Turned(wanted - axis.offset(), axis);
}

// Only at its start. At the end the list in it gives way, and what stands above that stays.
bool RenderScrollView::Pull(double way) {
  Axis& axis = content_.main();
  const double own = content_.Turned(way, axis);
  if (own > 0 || !props_.scroll_enabled || !content_.ScrollsAlong(axis) || !axis.Pulls(true)) {
    return false;
  }
  if (!axis.IsHeld()) axis.Hold(0);
  // A finger's place counts against the content's way, hence the minus: 20 towards the start is
  // -20 here and 20 for the finger.
  Step(axis, axis.Under(-own), true);
  return true;
}

bool RenderScrollView::Release(double speed) {
  Axis& axis = content_.main();
  axis.LetGo();
  const bool opens = refresher_.LetGo();
  ComeBack();
  if (opens || axis.IsMoving()) return true;
  // It has met its start, and bounces there.
  const double own = content_.Turned(speed, axis);
  // Bounces only at a good speed towards the start, with no room left that way and if it may be
  // pulled there. CanMove takes the speed as a way, since its sign is what matters.
  if (own > -kLeastGlide || CanMove(speed) || !axis.Pulls(true)) return false;
  axis.GlideBy(own, kKeptSpeed);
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
// A refresher has to be pulled open, so the vertical start gives way even without bounces. Has to
// be called again after a change of either.
void RenderScrollView::SetPulls() {
  content_.x.SetPulls(props_.bounces, props_.bounces);
  content_.y.SetPulls(props_.bounces || refresher_.IsEnabled(), props_.bounces);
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
void RenderScrollView::SetPaintOrder(PaintOrder order) {
  props_.paint_order = order;
  // The kept order would be the old one. Layout follows because sections get the paint order with
  // their part.
  order_.Clear();
  MarkNeedsLayout();
  MarkContentChanged();
}
// NaN leaves the other axis alone, so top and left can be set one after the other in the same
// tick.
void RenderScrollView::SetScrollTop(float top) { target_.SetAttribute({NAN, top}); }
void RenderScrollView::SetScrollLeft(float left) { target_.SetAttribute({left, NAN}); }
void RenderScrollView::ScrollTo(const ScrollToOptions& options) {
  if (std::isnan(options.offset)) return;
  const Point target =
      content_.IsHorizontal() ? Point{options.offset, NAN} : Point{NAN, options.offset};
  target_.MoveTo(target, options.animated, options.duration_ms / 1000.0, options.easing);
}

void RenderScrollView::ScrollIntoView(RenderObject& target, const ScrollIntoViewOptions& options) {
  LayOutRowsAround({&target}, *this);
  target_.MoveTo(target, options);
}
void RenderScrollView::Reveal(RenderObject& part, RenderObject& whole) {
  if (!content_.ScrollsAlong(content_.main())) return;
  LayOutRowsAround({&part}, *this);
  if (content_.Shows(part)) return;  // A layout of many rows takes its time.
  // The whole is shown if it fits: in a window of 400, a form of 300 comes into view, but of one
  // of 600 just the part. The layout at the end makes it happen before this returns.
  const bool has_room = content_.LengthOf(whole) <= content_.main().view();
  target_.MoveTo(has_room ? whole : part, {.alignment = RowAlignment::kNearest});
  window().LayOut();
}
void RenderScrollView::HoldPosition() {
  // A glide would go on moving what Hold is to keep in place.
  content_.Stop();
  target_.Hold();
}
void RenderScrollView::Prelayout(double extent) {
  // NaN fails the comparison and counts as 0, like a negative extent.
  prelayout_ = extent > 0 ? std::min(static_cast<float>(extent), kMostBeyond) : 0;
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
  // May be called at any time: a header that is already in front isn't inserted again.
  if (!content_.header) return;
  if (!refresher_.IsEnabled()) {
    Remove(*content_.header);
  } else if (first_child() != content_.header) {
    Insert(*content_.header, first_child());
  }
}

void RenderScrollView::SetRefresherEnabled(bool enabled) {
  // Both are closed before the property changes, while the refresher still counts as enabled.
  // PlaceHeader and SetPulls come after it, for they ask whether it is.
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
  // What follows is a script's doing, so it must not pass for a drag.
  content_.is_drag = false;
  refresher_.Refresh(open, duration_ms, easing);
  StartAnimating();
}
void RenderScrollView::ShowTwoLevel(bool open, int32_t duration_ms, Utf8 easing) {
  content_.is_drag = false;
  refresher_.ShowTwoLevel(open, duration_ms, easing);
  StartAnimating();
}
// Its threshold or its look.
void RenderScrollView::RefresherChanged() {
  MarkNeedsLayout();
  MarkNeedsPaint();
}

}  // namespace framework
