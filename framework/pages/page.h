#pragma once

#include "framework/render/render_object.h"

namespace framework {

// What fills the window: a page with its colour, or a bar, which has none and lets touches through
// where it is empty. It has one or two roots, laid out at the window's size.
class Page final : public RenderObject {
 public:
  static constexpr int32_t kBar = -1;  // in place of an id

  Page(int32_t id, bool is_tab, const PageRouteConfig& config, Color background,
       const Children& roots);

  int32_t id() const { return id_; }
  bool is_tab() const { return is_tab_; }
  const PageRouteConfig& config() const { return config_; }
  void SetForcesSecondaryAnimation(bool forces) { config_.forceSecondaryAnimation = forces; }
  // A page that wants to be asked before a finger closes it.
  bool is_intercepted = false;

  // Moves the page up, for the keyboard, within 250 ms.
  void Lift(float points);
  float lift() const { return lift_; }
  // How far a transition has moved it.
  void Shift(double x);
  // Covered pages stay as they are, but nobody sees or touches them.
  void Show(bool shown);

  void PutAt(Point) override {}  // it lies where transition and keyboard have moved it
  bool IsGone() const override { return !is_shown_; }
  bool KeepsLayer() const override { return true; }
  void Paint(Painter& painter) override;
  bool HitTest(HitPath& path, Point point) const override;
  bool Animate(TimePoint now) override;

 private:
  const int32_t id_;
  const bool is_tab_;
  PageRouteConfig config_;
  const Color background_;
  bool is_shown_ = true;

  double shift_ = 0;
  float lift_ = 0, lift_from_ = 0, lift_to_ = 0;
  TimePoint lift_start_;
  bool is_lifting_ = false;
};

}  // namespace framework
