#include "framework/render/painter.h"
#include "framework/render/rects.h"
#include "framework/render/render_object.h"

namespace framework {

// What an image element shows: the renderer's handlers draw it. An animated one only asks to be
// painted again and again, and makes its next frame when it is.
class RenderImage final : public RenderObject {
 public:
  RenderImage(Peer peer, const ImageHandlers& handlers) : peer_(peer), handlers_(handlers) {}

  void Attached() override { Call(handlers_.create_render_object); }
  void Detached() override { Call(handlers_.dispose); }

  void Layout(Size size) override {
    if (SetSize(size) && handlers_.layout) vm::CallHandler(handlers_.layout, peer_, size);
  }

  bool AwaitsSize() const override { return size().width == 0 || size().height == 0; }

  void Paint(Painter& painter) override {
    if (!handlers_.paint) return;
    painter.Draw(*this, [this](ui::Ref<ui::Canvas> canvas, Size size) {
      vm::CallHandler(handlers_.paint, peer_, vm::HandleOf(canvas.value()),
                      ToNative(Rect{0, 0, size.width, size.height}));
    });
  }

 private:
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
  slots.On<Slot::kMarkImageRenderObjectNeedsPaint, &RenderObject::MarkNeedsPaint>();
}

}  // namespace framework
