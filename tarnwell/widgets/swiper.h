#pragma once

#include <string>
#include <utility>

#include "tarnwell/widgets/gesture_detector.h"
#include "tarnwell/widgets/widget_manager.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

// Pages that are turned: its children that are swiper items.
class Swiper final : public ContainerWidget {
 public:
  using Props = SwiperProps;
  static const Attribute<Props> kAttributes[29];

  Swiper(WidgetManager& chain, Props given, SwiperHandlers handlers = {},
         GestureHandlers gesture_handlers = {})
      : ContainerWidget(chain, WidgetType::kSwiper),
        props(std::move(given)),
        gestures(*this, std::move(gesture_handlers)),
        handlers_(handlers) {}

  std::string Description() const override { return "Swiper"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override;
  bool Shows(const Widget& child) const override {
    return child.type() == WidgetType::kYogaNode &&
           static_cast<const YogaNode&>(child).IsSwiperItem();
  }

  // Scripts have begun to listen.
  void ListenToScroll(OnSwiperScroll handler);

  Props props;  // `current` follows what was told, so that a new mount shows the same page
  HandedGestures gestures;  // Of its own turning.

 private:
  const ChildSlots& child_slots() const override { return kChildSlots<Slot::kSwiperAppendChild>; }

  SwiperHandlers handlers_;
};

}  // namespace tarnwell
