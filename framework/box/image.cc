#include <chrono>

#include "framework/render/painter.h"
#include "framework/render/render_object.h"
#include "framework/window.h"

namespace framework {

// What an image element shows: the renderer's handlers draw it. An animated one only asks to be
// painted again and again.
class RenderImage final : public RenderObject {
 public:
  RenderImage(Peer peer, const ImageHandlers& handlers) : peer_(peer), handlers_(handlers) {}

  void Attached() override { Call(handlers_.create_render_object); }
  void Detached() override { Call(handlers_.dispose); }

  void Layout(Size size) override {
    if (SetSize(size) && handlers_.layout) vm::CallHandler(handlers_.layout, peer_, size);
  }

  void Paint(Painter& painter) override {
    if (!handlers_.paint) return;
    painter.Draw(*this, [this](ui::Ref<ui::Canvas> canvas, Size size) {
      vm::CallHandler(handlers_.paint, peer_, vm::HandleOf(canvas.value()),
                      NativeRect{0, 0, size.width, size.height, size.width, size.height});
    });
  }

  // An animated one that nobody sees waits: its next frame is only drawn when this one is painted.
  void ShowNewPicture() {
    if (IsInSight()) return MarkNeedsPaint();
    AnimateAfter(std::chrono::milliseconds(100));
  }
  bool Animate(TimePoint /*now*/) override {
    ShowNewPicture();
    return false;
  }

 private:
  bool IsInSight() const {
    const Rect box = InWindow({0, 0, size().width, size().height});
    const Size seen = window().metrics().size;
    return box.x < seen.width && box.y < seen.height && box.x + box.width > 0 &&
           box.y + box.height > 0;
  }

  void Call(OnPeer handler) const {
    if (handler) vm::CallHandler(handler, peer_);
  }

  const Peer peer_;
  const ImageHandlers handlers_;
};

void DeclareImage(Slots& slots) {
  slots.On<Slot::kMountImageRenderObject, [](Peer peer, const ImageHandlers& handlers) {
    return std::make_unique<RenderImage>(peer, handlers);
  }>();
  slots.On<Slot::kMarkImageRenderObjectNeedsPaint, &RenderImage::ShowNewPicture>();
}

}  // namespace framework
