#pragma once

#include "tarnwell/widgets/widget.h"

namespace tarnwell {

// Rows, of which one is picked by moving it to the middle.
class PickerViewColumn final : public ContainerWidget {
 public:
  PickerViewColumn(WidgetManager& chain, const PickerColumnProps& given, PickerHandlers handlers)
      : ContainerWidget(chain, WidgetType::kPickerViewColumn), props(given), handlers_(handlers) {}

  std::string Description() const override { return "PickerViewColumn"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override;

  // Scripts have begun to listen, to one of them at a time.
  void ListenToChanges(OnPeerInt handler);
  void ListenToStarts(OnPeer handler);
  void ListenToEnds(OnPeer handler);

  PickerColumnProps props;

 private:
  const ChildSlots& child_slots() const override {
    return kChildSlots<Slot::kPickerViewColumnAppendChild>;
  }

  PickerHandlers handlers_;
};

}  // namespace tarnwell
