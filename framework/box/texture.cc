#include "framework/render/render_object.h"
#include "framework/window.h"

namespace framework {

// Shows what the host draws under this number, a video or a map; nothing as long as there is none.
class RenderTexture final : public RenderObject {
 public:
  RenderTexture(int32_t id, bool is_shown) : id_(id), is_shown_(is_shown) {}

  bool KeepsLayer() const override { return true; }
  void AddLayers(ui::Ref<ui::SceneBuilder> scene, const engine::Rect& /*seen*/) override {
    const Size box = PixelSize();
    if (!is_shown_ || !IsVisible()) return;
    ui::SceneBuilder_addTexture(scene, {0, 0, box.width, box.height}, id_,
                                static_cast<int>(engine::ImageQuality::kLinear));
  }

  // The host's picture may end before this object does.
  void Release() {
    is_shown_ = false;
    MarkContentChanged();
  }

 private:
  const int32_t id_;
  bool is_shown_;
};

void DeclareTexture(Slots& slots) {
  slots.On<Slot::kMountTextureRenderObject, [](int32_t view_id, Utf8 /*type*/, bool use_texture) {
    return std::make_unique<RenderTexture>(view_id, use_texture);
  }>();
  slots.On<Slot::kReleaseTextureRenderObject, &RenderTexture::Release>();
}

}  // namespace framework
