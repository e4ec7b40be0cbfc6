#pragma once

#include "framework/input/pointers.h"
#include "framework/render/neighbours.h"
#include "framework/scroll/late_children.h"
#include "framework/scroll/refresher.h"
#include "framework/scroll/scroll_bar.h"
#include "framework/scroll/scroll_content.h"
#include "framework/scroll/scroll_news.h"
#include "framework/scroll/scroll_partner.h"
#include "framework/scroll/scroll_target.h"
#include "framework/scroll/shared_scroll.h"

namespace framework {

// Shows a part of its content, which lies in one layer and is moved by a finger, a wheel or a
// script. A finger can pull it past its ends, from where it springs back, and open there what lies
// above its start.
class RenderScrollView final : public RenderObject, public DragTaker, public ScrollPartner {
 public:
  RenderScrollView(Peer peer, const ScrollViewProps& props, GestureRecognizers gestures,
                   const ScrollViewHandlers& handlers, RenderObject* refresher_header,
                   vm::Value children);

  void Visit(vm::Visitor& visitor) const override;
  void Layout(Size size) override;
  EdgeInsets Edges() const override;
  float LayoutPart(const VisiblePart& part) override;

  void Paint(Painter& painter) override;
  bool KeepsLayer() const override { return true; }
  // Its content may lie anywhere, unless it is clipped.
  engine::Rect FindReach() override { return engine::Rect::Largest(); }
  int PushLayer(ui::Ref<ui::SceneBuilder> scene) const override;
  void AddInFront(ui::Ref<ui::SceneBuilder> scene) const override;
  void ToParent(TransformationMatrix& matrix) const override;
  bool ClipsTo(Rect& clip) const override;
  bool HitTest(HitPath& path, Point point) const override;
  void Attached() override {
    if (refresher_.IsRefreshing()) StartAnimating();  // Its dots have rested meanwhile.
  }
  bool Animate(TimePoint now) override;

  void ListDragTakers(std::vector<DragTaker*>& takers) override { takers.push_back(this); }
  std::span<const GestureHandler> handlers() const override { return gestures_; }
  bool Wants(const Drag& drag) const override;
  bool WantsPastEnd(const Drag& drag) const override;
  void Move(const Drag& drag) override;
  void End(const Drag& drag) override;
  bool IsGliding() const override {
    return content_.is_drag && (content_.x.IsGliding() || content_.y.IsGliding());
  }
  void Touched() override;
  void Released() override;
  bool Wheel(Point way) override;

  // --- What a scroll view in it does with it ---

  ScrollPartner* scroll_partner(AssociativeContainer kind) override;
  void LeaveDrags() override { leaves_drags_ = true; }
  bool CanMove(double way) const override;
  double MoveBy(double way) override;
  bool Pull(double way) override;
  bool Release(double speed) override;

  // --- Attributes and methods ---

  // Where one sees this part of the content, or will see it when the view has gone there.
  Point PlaceInWindow(Point place, Size part) const;
  void SetScrollX(bool scrolls);
  void SetScrollY(bool scrolls);
  void SetEnabled(bool enabled) { props_.scroll_enabled = enabled; }
  void SetMinDragDistance(double distance) { props_.min_drag_distance = distance; }
  void SetPadding(EdgeInsets padding);
  void SetReverse(bool reverse);
  void SetPaintOrder(PaintOrder order);
  // Both leave the moving to the next layout: rows that come in the same tick count.
  void SetScrollTop(float top);
  void SetScrollLeft(float left);
  void ScrollTo(const ScrollToOptions& options);
  void ScrollIntoView(RenderObject& target, const ScrollIntoViewOptions& options);
  // At once. If one sees the part already, nothing moves; else all comes into sight, if there is
  // room.
  void Reveal(RenderObject& part, RenderObject& whole);
  // Whatever moves stops, and rows that come above with the next layout don't move what one sees,
  // even at the start.
  void HoldPosition();
  // The next layout reaches this much further behind the window.
  void Prelayout(double extent);
  void SetCacheExtent(double extent);
  void SetAnimated(bool animated) { props_.scroll_with_animation = animated; }
  DOMScrollPosition Position();
  void RefreshLateChildren();
  void UpdateChildren(Children children);
  void SetGestures(GestureRecognizers gestures) { gestures_ = ReadHandlers(gestures); }
  ScrollViewHandlers& listeners() { return handlers_; }
  // Changing an attribute here is all there is to do: it counts from now on.
  ScrollViewProps& props() { return props_; }
  void SetDisableClip(bool disable);
  void SetBounces(bool bounces);
  void SetShowScrollbar(bool shows);

  // --- What opens above the content ---

  void SetRefresherEnabled(bool enabled);
  void SetTwoLevelEnabled(bool enabled);
  void Refresh(bool open, int32_t duration_ms, Utf8 easing);
  void ShowTwoLevel(bool open, int32_t duration_ms, Utf8 easing);
  void RefresherChanged();

 protected:
  void ForgetReachOf(const RenderObject& child) override { order_.ForgetReachOf(child); }
  void ChildrenChanged() override;

 private:
  // Where the window begins in the content.
  Point WindowStart() const;
  double MinDrag() const;
  bool IsAlong(const Drag& drag) const;
  double Adjusted(double speed) const;
  // What scrolls without a finger, and stands outside, comes back.
  void ComeBack();
  void PlaceHeader();
  void SetPulls();
  // Behind the refresher's header, which is no row.
  RenderObject* first_row() const {
    return content_.header && first_child() == content_.header ? content_.header->next_sibling()
                                                               : first_child();
  }
  // The room around the rows, which move over it.
  EdgeInsets Padding() const;
  bool LayOutRows(bool only_places = false);  // whether scripts are still building some
  void StickHeaders();
  Neighbours& FromBackToFront() const;
  // Every step of a finger, a wheel and a glide comes through here.
  void Step(Axis& axis, double to, bool by_finger);
  // Has to be called when an axis has another offset: nothing else notices it.
  void Moved();

  const Peer peer_;
  ScrollViewProps props_;
  std::vector<GestureHandler> gestures_;
  ScrollViewHandlers handlers_;
  LateChildren late_;
  bool late_changed_;
  bool has_sections_ = false;                // then it is laid out anew wherever it is scrolled to
  std::vector<RenderStickyHeader*> sticky_;  // as of the last layout
  mutable Neighbours order_;                 // see FromBackToFront()

  ScrollContent content_;
  ScrollTarget target_;
  SharedScroll shared_;
  ScrollNews news_;
  Point shown_;  // offsets
  ScrollBar bar_;
  Refresher refresher_;

  float prelayout_ = 0;
  bool was_led_ = false;       // by a scroll view in it, since the last frame
  bool leaves_drags_ = false;  // the scroll view in it takes the drags of both
  bool is_new_ = true;         // was never laid out
};

}  // namespace framework
