#pragma once

#include <memory>

#include "tarnwell/css/computed_style.h"
#include "tarnwell/paint/base_image_painter.h"
#include "tarnwell/widgets/widget.h"
#include "tarnwell/widgets/widget_manager.h"

namespace tarnwell {

// Border, background, shadows and mask of a node, all read from its style. Of its background images
// the last url and the last gradient count, each with the settings of its own layer.
class DecoratedBox final : public WrapperWidget {
 public:
  static constexpr WidgetIdentifier kPlace = WidgetIdentifier::kDecoratedBox;

  explicit DecoratedBox(WidgetManager& chain) : WrapperWidget(chain, WidgetType::kDecoratedBox) {}
  std::string Description() const override { return "DecoratedBox"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override;
  void FinalizeHandle() override;

  void SendBorder() const;
  template <Corner corner>
  void SendRadius() const {
    SendRadius(corner);
  }
  void SendBoxShadow() const;
  void SendBackgroundColor() const;
  void SendBackgroundImage();
  void SendMaskImage();

 private:
  void SendRadius(Corner corner) const;
  ListOrNull CreateBoxShadows() const;
  ObjectOrNull CreateGradient() const;

  // --- Images: one painter for the background and one for the mask, as soon as there is a url ---

  using PainterPtr = std::unique_ptr<paint::BaseImagePainter>;
  static DecoratedBoxHandlers Handlers();
  void UpdatePainters();
  void UpdatePainter(PainterPtr& painter, const ComputedStyle::BackgroundData& data,
                     void (*changed)(const DecoratedBox&));
  void SetAttached(bool attached);
  void SendMaskReady() const;
  void MarkImageChanged() const;

  bool has_gradient_ = false;  // In the framework.
  bool has_mask_gradient_ = false;
  bool attached_ = false;
  PainterPtr background_painter_, mask_painter_;
};

}  // namespace tarnwell
