#include "framework/render/decorated_box.h"

#include "framework/paint/painter.h"

namespace framework {

RenderDecoratedBox::RenderDecoratedBox(Peer peer, const BoxDecoration& decoration,
                                       RenderObject* child)
    : peer_(peer), decoration_(decoration) {
  AdoptChild(child);
}

void RenderDecoratedBox::SetColor(Color color) {
  decoration_.background = color;
  MarkNeedsPaint();
}

void RenderDecoratedBox::Paint(Painter& painter) {
  if (decoration_.background.alpha()) {
    painter.Draw(*this, [this](ui::Ref<ui::Canvas> canvas, Size size) {
      ui::Canvas_drawRect(canvas, {0, 0, size.width, size.height},
                          {.color = decoration_.background.argb()});
    });
  }
  RenderObject::Paint(painter);
}

void DeclareDecoratedBox(Slots& slots) {
  slots
      .On<Slot::kMountDecoratedBox,
          [](Peer peer, const BoxDecoration& decoration, vm::Value /*gradient*/,
             vm::Value /*shadows*/, const DecoratedBoxHandlers& /*handlers*/, RenderObject* child) {
            return std::make_unique<RenderDecoratedBox>(peer, decoration, child);
          }>();
  slots.On<Slot::kUpdateBackgroundColor, &RenderDecoratedBox::SetColor>();
}

}  // namespace framework
