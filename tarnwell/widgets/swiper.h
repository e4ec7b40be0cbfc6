#pragma once

#include <string>
#include <utility>

#include "tarnwell/shadow/components/attribute_table.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

// Pages that are turned: its children that are swiper items.
class Swiper final : public ContainerWidget {
 public:
  using Props = SwiperProps;
  static const Attribute<Props> kAttributes[28];

  Swiper(WidgetManager& chain, Props given, SwiperHandlers handlers = {})
      : ContainerWidget(chain, WidgetType::kSwiper), props(std::move(given)), handlers_(handlers) {}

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

 private:
  const ChildSlots& child_slots() const override { return kChildSlots<Slot::kSwiperAppendChild>; }

  SwiperHandlers handlers_;
};

}  // namespace tarnwell
