#pragma once

#include "tarnwell/widgets/widget.h"
#include "tarnwell/widgets/widget_manager.h"

namespace tarnwell {

// Border, background, shadows and mask of a node, all read from its style. Of its background images
// the last url and the last gradient count, each with the settings of its own layer.
class DecoratedBox final : public WrapperWidget {
 public:
  static constexpr WidgetIdentifier kSlot = WidgetIdentifier::kDecoratedBox;

  explicit DecoratedBox(WidgetManager& chain) : WrapperWidget(chain, WidgetType::kDecoratedBox) {}
  std::string Description() const override { return "DecoratedBox"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override;

  void SendBorder() const;
  template <Corner corner>
  void SendRadius() const {
    SendRadius(corner);
  }
  void SendBoxShadow() const;
  void SendBackgroundColor() const;
  void SendBackgroundImage();
  void SendMaskImage() const;

 private:
  void SendRadius(Corner corner) const;
  ListOrNull CreateBoxShadows() const;
  ObjectOrNull CreateGradient() const;

  bool has_gradient_ = false;  // In the framework.
};

}  // namespace tarnwell
