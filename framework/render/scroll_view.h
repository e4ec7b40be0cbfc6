#pragma once

#include <optional>

#include "framework/input/pointers.h"
#include "framework/render/unfinished.h"
#include "framework/scroll/physics.h"

namespace framework {

// Shows a part of its content, which lies in one layer and is moved by a finger, a wheel or a
// script. It stops at its ends.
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
  void Move(const Drag& drag) override;
  void End(const Drag& drag) override;
  void Touched() override { Stop(); }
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
  void SetAnimated(bool animated) { props_.scroll_with_animation = animated; }
  DOMScrollPosition Position();
  void RefreshLateChildren();
  ScrollViewHandlers& handlers() { return handlers_; }

 private:
  // From one offset to another, by a finger's speed or by a script.
  struct Movement {
    std::optional<Glide> glide{};
    Point from{}, to{};
    double seconds = 0;
    std::shared_ptr<const tarnwell::gfx::TimingFunction> easing{};
    TimePoint start{};
  };

  bool IsHorizontal() const { return props_.scroll_x && !props_.scroll_y; }
  double Along(Point point) const { return IsHorizontal() ? point.x : point.y; }
  Point Limit(Point offset) const;
  // The only way to another offset.
  void MoveTo(Point offset, bool by_finger);
  void MoveBySpeed(double speed);
  void MoveByScript(Point target, bool animated, double seconds, Utf8 easing);
  void Stop();
  void Report(OnScroll handler);

  const Peer peer_;
  ScrollViewProps props_;
  ScrollViewHandlers handlers_;
  LateChildren late_;
  bool late_changed_;

  Size content_;
  Point offset_, reported_;
  std::optional<Point> wanted_;  // by a script; NaN: stays
  std::optional<Point> drag_start_;
  std::optional<Movement> movement_;
  bool is_moving_ = false, is_drag_ = false;
};

}  // namespace framework
