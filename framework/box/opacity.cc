/*
 * Keeps an opacity as a whole alpha from 0 to 255 and pushes it as a layer around the child, or no
 * layer at 255.
 */
#include <algorithm>
#include <cmath>

#include "framework/render/render_object.h"

namespace framework {

// Fades what is in it, as a whole.
class RenderOpacity final : public RenderObject {
 public:
  RenderOpacity(RenderObject* child, double opacity) : alpha_(AlphaOf(opacity)) {
    AdoptChild(child);
  }

  bool KeepsLayer() const override { return true; }
  int PushLayer(ui::Ref<ui::SceneBuilder> scene) const override {
    if (alpha_ == 255) return 0;
    ui::SceneBuilder_pushOpacity(scene, ui::Make<ui::EngineLayer>(), alpha_, {0, 0});
    return 1;
  }

  // Comes from the rounded alpha: 0.5 is told as 128 / 255, about 0.502.
  double Opacity() const override { return alpha_ / 255.0; }

  void SetOpacity(double opacity) {
    alpha_ = AlphaOf(opacity);
    MarkLayerChanged();
  }

 private:
  static int AlphaOf(double opacity) {
    // NaN doesn't equal itself and counts as opaque; 0.5 becomes 127.5, rounded to 128.
    return opacity == opacity ? static_cast<int>(std::lround(std::clamp(opacity, 0.0, 1.0) * 255))
                              : 255;
  }

  int alpha_;
};

void DeclareOpacity(Slots& slots) {
  slots.On<Slot::kMountOpacity, [](RenderObject* child, double opacity) {
    return std::make_unique<RenderOpacity>(child, opacity);
  }>();
  slots.On<Slot::kUpdateOpacity, &RenderOpacity::SetOpacity>();
}

}  // namespace framework
