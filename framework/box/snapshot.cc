#include <cmath>
#include <utility>

#include "framework/handle_scope.h"
#include "framework/render/painter.h"
#include "framework/window.h"

namespace framework {

// A part of a page that becomes a picture: as bytes for a script, or, while it only moves, in place
// of its content.
class RenderSnapshot final : public RenderObject {
 public:
  RenderSnapshot(bool as_picture, RenderObject* child)
      : RenderObject(LayoutRole::kHost), as_picture_(as_picture) {
    AdoptChild(child);
  }

  bool KeepsLayer() const override { return true; }
  // One picture for all ways on which it may come into sight.
  engine::Rect SeenInside(const engine::Rect& seen) const override {
    return as_picture_ ? engine::Rect::Largest() : RenderObject::SeenInside(seen);
  }
  // Called when something in it has changed: the picture never shows old content.
  void AddLayers(ui::Ref<ui::SceneBuilder> scene, const engine::Rect& seen) override {
    if (!as_picture_) return RenderObject::AddLayers(scene, seen);
    const HandleScope scope;
    const Size box = PixelSize();
    const double ratio = window().pixel_ratio();
    const auto width = std::lround(box.width * ratio), height = std::lround(box.height * ratio);
    const ui::Ref<ui::Scene> content =
        Painter::MakeScene(*this, [this, &seen](ui::Ref<ui::SceneBuilder> builder) {
          RenderObject::AddLayers(builder, seen);
        });
    const auto image = ui::Make<ui::Image>();
    ui::Scene_toImageSync(content, width, height, image);

    const auto draw = [&](ui::Ref<ui::Canvas> canvas, Size size) {
      ui::Canvas_drawImageRect(canvas, image, {0, 0, double(width), double(height)},
                               {0, 0, size.width, size.height}, {}, engine::ImageQuality::kLinear);
    };
    Painter::DrawOnce(scene, draw, box);
  }

  void SetMode(bool as_picture) {
    if (std::exchange(as_picture_, as_picture) != as_picture) MarkContentChanged();
  }
  // Takes the completion, which is called once.
  bool TakeSnapshot(ImageByteFormat format, ByteCompletion* completion) {
    const std::shared_ptr<ByteCompletion> owned(completion);
    window().snapshots().Request(
        *this, format,
        [owned](uint32_t, uint32_t, std::vector<uint8_t> bytes) { (*owned)(std::move(bytes)); });
    return true;
  }

 private:
  bool as_picture_;
};

void DeclareSnapshot(Slots& slots) {
  slots.On<Slot::kMountSnapshotRenderObject, [](bool as_picture, RenderObject* child) {
    return std::make_unique<RenderSnapshot>(as_picture, child);
  }>();
  slots.On<Slot::kUpdateSnapshotMode, &RenderSnapshot::SetMode>();
  slots.On<Slot::kSnapshotTakeSnapshot, &RenderSnapshot::TakeSnapshot>();
}

}  // namespace framework
