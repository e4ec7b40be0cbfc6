#pragma once

#include <string>
#include <vector>

#include "framework/pages/page_stack.h"

namespace framework {

// A shared element: while a page opens or closes, the one in the lower page and the one with the
// same tag in the upper page are one, which flies from place to place.
class RenderHero final : public RenderObject {
 public:
  RenderHero(const HeroProps& props, RenderObject* child)
      : RenderObject(LayoutRole::kHost), props_(props) {
    AdoptChild(child);
  }

  const HeroProps& props() const { return props_; }
  template <auto member>
  void SetText(Utf8 text) {
    props_.*member = text;
  }
  void SetTransitionOnGesture(bool flies) { props_.transition_on_gesture = flies; }

  void Attached() override;
  void Paint(Painter& painter) override {
    if (!is_flying_) RenderObject::Paint(painter);
  }
  // Missing in its own page meanwhile.
  void SetFlying(bool is_flying) {
    is_flying_ = is_flying;
    MarkContentChanged();
  }

 private:
  HeroProps props_;
  bool is_flying_ = false;
};

// What flies, above all pages.
class Flights final : public RenderObject, public PageListener {
 public:
  Flights() : RenderObject(LayoutRole::kHost) {}
  void Visit(vm::Visitor& visitor) const override;

  void Begin(Page& lower, Page& upper, bool opens, bool by_finger) override;
  void Move(double progress) override;
  void End() override;

  bool IsGone() const override { return flights_.empty(); }
  bool KeepsLayer() const override { return true; }
  void AddLayers(ui::Ref<ui::SceneBuilder> scene) override;
  bool HitTest(HitPath&, Point) const override { return false; }

 private:
  struct Flight {
    RenderHero* lower;
    RenderHero* upper;
    RenderHero* shown;
    Rect lower_box, upper_box;  // with both pages at rest
    Rect box{};
  };

  Rect BoxAt(const Flight& flight, double progress) const;

  std::vector<Flight> flights_;
  bool opens_ = false;
};

}  // namespace framework
