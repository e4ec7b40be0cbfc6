#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "framework/pages/page_stack.h"
#include "framework/render/placed_children.h"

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
  void Detached() override;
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

// A card with round corners, which cut its content, and a shadow. The page that is opened from it
// comes out of it, and goes back into it.
class RenderOpenContainer final : public PlacedChildren, public DragTaker {
 public:
  RenderOpenContainer(const OpenContainerProps& props, RenderObject* child) : props_(props) {
    AdoptChild(child);
  }

  const OpenContainerProps& props() const { return props_; }
  void SetProps(const OpenContainerProps& props) {
    props_ = props;
    MarkNeedsPaint();
  }

  void Attached() override;
  void Paint(Painter& painter) override;
  bool HitTest(HitPath& path, Point point) const override;
  void ListDragTakers(std::vector<DragTaker*>& takers) override { takers.push_back(this); }
  // It only wants to know that it was touched last.
  bool Wants(const Drag&) const override { return false; }
  void Move(const Drag&) override {}
  void End(const Drag&) override {}
  void Touched() override;

 private:
  bool PaintsBehind() const override { return true; }
  void FindPlaces(std::vector<ChildPlace>& places) const override;

  OpenContainerProps props_;
};

// What flies, above all pages.
class Flights final : public RenderObject, public PageListener {
 public:
  // The window's own; made when the first element comes that may fly.
  static Flights& Of(Window& window);

  Flights() : RenderObject(LayoutRole::kHost) {}
  void Visit(vm::Visitor& visitor) const override;

  void Begin(Page& lower, Page& upper, bool opens, bool by_finger) override;
  void Move(double progress) override;
  void End() override;

  bool Shows(const RenderObject& page) const override { return card_ && card_->page == &page; }
  double Duration(double usual) const override;
  void Touched() override;
  // One that was taken out of its page flies no longer; the other one shows in its own.
  void DropFlightsWithoutHero();
  void TouchedIn(RenderOpenContainer& container) { touched_ = now_touched_ = &container; }

  bool IsGone() const override { return flights_.empty() && !card_; }
  engine::Rect FindReach() override { return engine::Rect::Largest(); }
  bool KeepsLayer() const override { return true; }
  // What flies is no child of it, so it doesn't hear of changes in there: nothing here is kept.
  void AddInFront(ui::Ref<ui::SceneBuilder> scene) const override;
  bool HitTest(HitPath&, Point) const override { return false; }

 private:
  struct Flight {
    RenderHero* lower;
    RenderHero* upper;
    RenderHero* shown;
    Rect lower_box, upper_box;  // with both pages at rest
    Rect box{};
  };

  // A page that comes out of a container.
  struct Card {
    RenderOpenContainer* container;
    Page* page;
    Rect closed_box;
    double progress = 0;
  };

  Rect BoxAt(const Flight& flight, double progress) const;
  void BeginCard(Page& lower, Page& upper);
  void AddCard(ui::Ref<ui::SceneBuilder> scene) const;

  std::vector<Flight> flights_;
  bool opens_ = false;

  std::optional<Card> card_;
  std::vector<std::pair<Page*, RenderOpenContainer*>> opened_;  // from where each page came
  RenderOpenContainer* touched_ = nullptr;  // by the last finger, unless it has opened a page
  TimePoint touched_at_;
  RenderOpenContainer* now_touched_ = nullptr;  // of this touch, until it is told
};

}  // namespace framework
