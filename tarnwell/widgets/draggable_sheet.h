#pragma once

#include <utility>

#include "tarnwell/widgets/widget.h"
#include "tarnwell/widgets/widget_manager.h"

namespace tarnwell {

// A sheet that is drawn up over the page. Its heights are told to worklets alone.
class DraggableSheet final : public WrapperWidget {
 public:
  using Props = DraggableSheetProps;
  static const Attribute<Props> kAttributes[8];

  DraggableSheet(WidgetManager& chain, Props given)
      : WrapperWidget(chain, WidgetType::kDraggableSheet), props(std::move(given)) {}

  std::string Description() const override { return "DraggableSheet"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override {
    return slots().Call<Slot::kMountDraggableSheet>(this, props, OnSizeUpdateEvent,
                                                    FirstChildObject());
  }
  void ScrollTo(const SheetScrollOptions& options);

  Props props;

 private:
  static void OnSizeUpdateEvent(Peer sheet, double pixels, double size);
};

}  // namespace tarnwell
