/*
 * Mounts an element sized by its child with the props of its flight, and gives the framework a
 * callback that marks it dirty.
 */
#pragma once

#include <utility>

#include "tarnwell/widgets/sized_by_child.h"
#include "tarnwell/widgets/widget_manager.h"

namespace tarnwell {

// An element that flies from one page into the next.
class Hero final : public SizedByChild {
 public:
  using Props = HeroProps;
  static const Attribute<Props> kAttributes[6];

  Hero(WidgetManager& chain, Props given)
      : SizedByChild(chain, WidgetType::kHero), props(std::move(given)) {}

  std::string Description() const override { return "Hero(" + props.tag + ")"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override {
    // The lambda captures nothing, so the hero to mark comes back as the peer.
    return slots().Call<Slot::kMountHeroRenderObject>(
        this, props, [](Peer hero) { static_cast<const Hero*>(hero)->MarkDirty(); },
        FirstChildObject());
  }

  Props props;
};

}  // namespace tarnwell
