/*
 * Clips a child to the box within the border, for painting and for hit tests alike. Both work out
 * the shape anew from the radii and the border, in PixelSize for the layer and in size for hits,
 * so a setter only stores its value and marks what changed.
 */
#include "framework/box/box_shape.h"
#include "framework/render/render_object.h"

namespace framework {

// Cuts off what lies beyond the padding box, round corners included.
class RenderClip final : public RenderObject {
 public:
  RenderClip(bool disabled, const CornerRadii& radii, EdgeInsets border, RenderObject* child)
      : is_disabled_(disabled), radii_(radii), border_(border) {
    AdoptChild(child);
  }

  bool KeepsLayer() const override { return !is_disabled_; }
  int PushLayer(ui::Ref<ui::SceneBuilder> scene) const override {
    const ui::RRect shape = Shape(PixelSize());
    if (HasRadii(shape)) {
      ui::SceneBuilder_pushClipPath(scene, ui::Make<ui::EngineLayer>(), Outline(shape), true);
    } else {
      ui::SceneBuilder_pushClipRect(scene, ui::Make<ui::EngineLayer>(), RectOf(shape), true);
    }
    return 1;
  }

  bool ClipsTo(Rect& clip) const override {
    // While disabled the caller's rectangle stays untouched. Otherwise it gets the bounds alone,
    // without the round corners.
    if (is_disabled_) return false;
    const engine::Rect inner = Shape(size()).rect;
    clip = {inner.left, inner.top, inner.Width(), inner.Height()};
    return true;
  }
  bool HitTest(HitPath& path, Point point) const override {
    return (is_disabled_ || Holds(Shape(size()), point)) && RenderObject::HitTest(path, point);
  }

  void SetRadii(const CornerRadii& radii) {
    radii_ = radii;
    Enable(true);
  }
  void SetBorder(EdgeInsets border) {
    border_ = border;
    MarkLayerChanged();
  }
  void Disable() { Enable(false); }

 private:
  // Without a layer of its own the content belongs to another one.
  void Enable(bool enabled) {
    // The old is_disabled_ equals enabled just when the state flips: disabled and now enabled is
    // true == true. Otherwise the layer stays and only its shape may differ.
    std::exchange(is_disabled_, !enabled) == enabled ? MarkContentChanged() : MarkLayerChanged();
  }
  // Radii are fitted to the border box before the inset: in a box of 100 by 100, radii of 80
  // shrink to 50, and a border of 10 leaves 40.
  ui::RRect Shape(Size size) const { return Inset(BorderBox(size, radii_), border_); }

  bool is_disabled_;
  CornerRadii radii_;
  EdgeInsets border_;
};

void DeclareClip(Slots& slots) {
  slots.On<Slot::kMountClipRRect,
           [](bool disabled, const CornerRadii& radii, EdgeInsets border, RenderObject* child) {
             return std::make_unique<RenderClip>(disabled, radii, border, child);
           }>();
  slots.On<Slot::kUpdateClipRRectRadius, &RenderClip::SetRadii>();
  slots.On<Slot::kUpdateClipRRectBorderWidth, &RenderClip::SetBorder>();
  slots.On<Slot::kDisableClipRRect, &RenderClip::Disable>();
}

}  // namespace framework
