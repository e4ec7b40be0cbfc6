#pragma once

#include <optional>

#include "framework/input/pointers.h"
#include "framework/render/unfinished.h"
#include "framework/scroll/physics.h"

namespace framework {

// Shows a part of its content, which lies in one layer and is moved by a finger, a wheel or a
// script. A finger can pull it past its ends, from where it springs back.
class RenderScrollView final : public RenderObject, public DragTaker {
 public:
  RenderScrollView(Peer peer, const ScrollViewProps& props, const ScrollViewHandlers& handlers,
                   vm::Value children);

  void Visit(vm::Visitor& visitor) const override;
  void Layout(Size size) override;
  float LayoutPart(const VisiblePart& part) override;

  bool KeepsLayer() const override { return true; }
  int PushLayer(ui::Ref<ui::SceneBuilder> scene) const override;
  void ToParent(TransformationMatrix& matrix) const override;
  bool ClipsTo(Rect& clip) const override;
  bool HitTest(HitPath& path, Point point) const override;
  bool Animate(TimePoint now) override;

  void ListDragTakers(std::vector<DragTaker*>& takers) override { takers.push_back(this); }
  bool Wants(const Drag& drag) const override;
  bool WantsPastEnd(const Drag& drag) const override;
  void Move(const Drag& drag) override;
  void End(const Drag& drag) override;
  void Touched() override { Stop(); }
  void Released() override;
  bool Wheel(Point way) override;

  void SetScrollX(bool scrolls);
  void SetScrollY(bool scrolls);
  void SetEnabled(bool enabled) { props_.scroll_enabled = enabled; }
  void SetMinDragDistance(double distance) { props_.min_drag_distance = distance; }
  void SetPadding(EdgeInsets padding);
  // Take effect in the next layout, so that rows of the same tick count.
  void SetScrollTop(float top);
  void SetScrollLeft(float left);
  void ScrollTo(const ScrollToOptions& options);
  void ScrollIntoView(RenderObject& target, const ScrollIntoViewOptions& options);
  // Whatever moves stops, and what one sees stays, even at the start.
  void HoldPosition();
  void SetAnimated(bool animated) { props_.scroll_with_animation = animated; }
  DOMScrollPosition Position();
  void RefreshLateChildren();
  ScrollViewHandlers& handlers() { return handlers_; }
  // Those that only count from now on.
  ScrollViewProps& props() { return props_; }
  void SetDisableClip(bool disable);

 private:
  // By a finger's speed, back from behind an end, or by a script.
  struct Movement {
    std::optional<Glide> glide{};
    std::optional<Spring> spring{};
    Point from{}, to{};
    double seconds = 0;
    std::shared_ptr<const tarnwell::gfx::TimingFunction> easing{};
    TimePoint start{};
  };
  struct Anchor {
    const RenderObject* row = nullptr;
    double below = 0;  // the view's start
  };

  bool IsHorizontal() const { return props_.scroll_x && !props_.scroll_y; }
  double Along(Point point) const { return IsHorizontal() ? point.x : point.y; }
  bool Bounces() const { return props_.bounces && !(props_.scroll_x && props_.scroll_y); }
  double MinDrag() const;
  bool IsAlong(const Drag& drag) const;
  Point Limit(Point offset) const;
  // Where content is that a finger would have here: past an end it follows ever less.
  Point Pull(Point offset) const;
  Point Unpull(Point offset) const;
  // False if it isn't past an end.
  bool ComeBack();
  void LayOutRows();
  Anchor FindAnchor() const;
  double StartOf(const RenderObject& row) const;  // along the content
  bool IsBelow(const RenderObject& row) const;
  // Content before the anchor has another length: whatever is under way goes on from there.
  void Shift(double way);
  void FindWanted(Point& offset);
  // The only way to another offset.
  void MoveTo(Point offset, bool by_finger);
  void ReportEnds();
  void MoveBySpeed(double speed);
  void MoveByScript(Point target, bool animated, double seconds, Utf8 easing);
  void Stop();
  void Report(OnScroll handler);

  const Peer peer_;
  ScrollViewProps props_;
  ScrollViewHandlers handlers_;
  LateChildren late_;
  bool late_changed_;
  bool has_sections_ = false;  // then it is laid out anew wherever it is scrolled to

  Size content_;
  Point offset_, reported_;
  std::optional<Point> wanted_;  // by a script; NaN: stays
  struct WantedRow {
    const RenderObject* row;
    ScrollIntoViewOptions options;
  };
  std::optional<WantedRow> wanted_row_;  // the same
  bool holds_position_ = false;
  std::optional<Point> drag_start_;
  std::optional<Movement> movement_;
  bool is_moving_ = false, is_drag_ = false;
  double to_start_ = 0, to_end_ = 0;  // as last told
};

}  // namespace framework
