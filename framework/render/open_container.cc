/*
 * Draws a coloured card with an optional shadow and shows one child on it, cut to the same rounded
 * outline. Card makes this outline for the picture and for the child's clip. New props just ask
 * for painting: the clip is worked out again whenever the places are.
 */
#include "framework/paint/painter.h"
#include "framework/render/box_shape.h"
#include "framework/render/placed_children.h"

namespace framework {

// A card with round corners, which cut its content, and a shadow.
class RenderOpenContainer final : public PlacedChildren {
 public:
  RenderOpenContainer(const OpenContainerProps& props, RenderObject* child) : props_(props) {
    AdoptChild(child);
  }

  void Paint(Painter& painter) override {
    // This box has been rounded to whole pixels, so it can differ by a fraction of a point from
    // size(), from which the clip is made.
    painter.Draw(*this, [this](ui::Ref<ui::Canvas> canvas, Size box) {
      const ui::RRect card = Card(box);
      if (props_.closed_elevation > 0) {
        constexpr uint32_t kShadow = 0x4D000000;  // black at 30 %
        const auto outline = ui::Make<ui::Path>();
        ui::Path_Create(outline);
        ui::Path_addRRect(outline, card);
        ui::Canvas_drawShadow(canvas, outline, kShadow, props_.closed_elevation, false);
      }
      ui::Canvas_drawRRect(canvas, card, {.color = props_.closed_color.argb()});
    });
  }

  void SetProps(const OpenContainerProps& props) {
    props_ = props;
    MarkNeedsPaint();
  }

 private:
  // The card has to lie under its child; painted after it, the fill would cover it.
  bool PaintsBehind() const override { return true; }
  void FindPlaces(std::vector<Place>& places) const override {
    if (first_child()) places.push_back({.child = first_child(), .clip = Card(size())});
  }
  ui::RRect Card(Size box) const {
    return engine::RRect::FromRadius({0, 0, box.width, box.height}, props_.closed_border_radius);
  }

  OpenContainerProps props_;
};

void DeclareOpenContainer(Slots& slots) {
  slots.On<Slot::kMountOpenContainerRenderObject,
           [](const OpenContainerProps& props, RenderObject* child) {
             return std::make_unique<RenderOpenContainer>(props, child);
           }>();
  slots.On<Slot::kUpdateOpenContainerConfig, &RenderOpenContainer::SetProps>();
}

}  // namespace framework
