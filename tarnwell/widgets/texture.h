/*
 * Shows something of the host by an id and a type fixed at construction: Mount hands them to the
 * framework, and WillUnmount has the render object released.
 */
#pragma once

#include <string>
#include <utility>

#include "tarnwell/widgets/widget.h"
#include "tarnwell/widgets/widget_manager.h"

namespace tarnwell {

struct TextureProps {
  int32_t view_id = 0;
  std::string type;
  bool use_texture = false;
};

// A native view of the host, or a picture that it draws.
class Texture final : public Widget {
 public:
  Texture(WidgetManager& chain, TextureProps props)
      : Widget(chain, WidgetType::kTexture), props_(std::move(props)) {}
  std::string Description() const override { return "Texture"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override {
    return slots().Call<Slot::kMountTextureRenderObject>(props_.view_id, props_.type,
                                                         props_.use_texture);
  }
  void WillUnmount() override;

 private:
  // Const, and sent by Mount alone, so another view or type takes a new Texture.
  const TextureProps props_;
};

}  // namespace tarnwell
