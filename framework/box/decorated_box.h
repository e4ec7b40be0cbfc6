#pragma once

#include <memory>

#include "framework/box/box_shape.h"
#include "framework/box/gradients.h"
#include "framework/render/render_object.h"

namespace framework {

struct BoxShadow final : vm::NativeObject {
  BoxShadow(Color color, bool inset, double dx, double dy, double blur, double spread)
      : color(color), is_inset(inset), offset{dx, dy}, blur(blur), spread(spread) {}
  void Visit(vm::Visitor&) const override {}

  const Color color;
  const bool is_inset;
  const Point offset;
  const double blur, spread;
};

// The box of an element. From the back to the front: shadows outside, colour, image and gradient,
// shadows inside, border, what is in the box, and a mask over all of it.
class RenderDecoratedBox final : public RenderObject {
 public:
  RenderDecoratedBox(Peer peer, const BoxDecoration& decoration, const Gradient* gradient,
                     const ListOf<BoxShadow>& shadows, const DecoratedBoxHandlers& handlers,
                     RenderObject* child);

  void Visit(vm::Visitor& visitor) const override;
  void Attached() override;
  void Detached() override;
  bool KeepsLayer() const override { return has_mask_; }
  int PushLayer(ui::Ref<ui::SceneBuilder> scene) const override;
  void Paint(Painter& painter) override;
  engine::Rect FindReach() override;
  EdgeInsets BorderWidths() const;

  // Corners that are cut off don't count.
  bool Covers(Point point) const;

  void SetColor(Color color);
  void SetBorder(const Border& border);
  void SetRadius(Corner corner, Amount x, Amount y);
  void SetShadows(const ListOf<BoxShadow>& shadows);
  void SetTopLayer(TopLayer layer);
  void SetGradient(const Gradient* gradient);
  void SetHasMask(bool has_mask);
  void SetMaskReady(bool ready);
  // Nobody tells of images otherwise.
  void ImageChanged();

 private:
  // Border and round corners, which most boxes don't have.
  struct Frame {
    Border border;
    CornerRadii radii;
  };
  const Frame& frame() const;
  Frame& own_frame();

  bool DrawsNothing() const;
  void PaintBehind(ui::Ref<ui::Canvas> canvas, Size size) const;
  void PaintGround(ui::Ref<ui::Canvas> canvas, const ui::RRect& shape_of_color,
                   const ui::RRect& padding_box, const ui::RRect& clip) const;
  void PaintImage(ui::Ref<ui::Canvas> canvas, const ui::RRect& padding_box,
                  const ui::RRect& clip) const;

  const Peer peer_;
  const DecoratedBoxHandlers handlers_;
  const Gradient* gradient_;
  ListOf<BoxShadow> shadows_;  // the undermost first
  std::unique_ptr<Frame> frame_;
  Color color_;
  TopLayer top_layer_;
  bool has_mask_;
  bool mask_is_ready_ = false;
  bool may_have_image_;
};

}  // namespace framework
