#pragma once

#include "tarnwell/widgets/sized_by_child.h"
#include "tarnwell/widgets/widget_manager.h"

namespace tarnwell {

// A card that opens into the page that it leads to.
class OpenContainer final : public SizedByChild {
 public:
  using Props = OpenContainerProps;
  static const Attribute<Props> kAttributes[11];
  static constexpr bool kHasSemantics = true;  // it knows the aria attributes

  OpenContainer(WidgetManager& chain, const Props& given)
      : SizedByChild(chain, WidgetType::kOpenContainer), props(given) {}

  std::string Description() const override { return "OpenContainer"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override {
    return slots().Call<Slot::kMountOpenContainerRenderObject>(props, FirstChildObject());
  }

  Props props;
};

}  // namespace tarnwell
