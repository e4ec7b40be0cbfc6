#pragma once

#include <string>
#include <utility>
#include <vector>

#include "tarnwell/widgets/gesture_handlers.h"
#include "tarnwell/widgets/widget.h"

namespace tarnwell {

class WidgetManager;

// The gesture handlers that a widget hands over to the framework. They are dropped with it.
class HandedGestures {
 public:
  explicit HandedGestures(const Widget& widget, GestureHandlers handlers = {})
      : widget_(widget), handlers_(std::move(handlers)) {}
  ~HandedGestures();
  HandedGestures(const HandedGestures&) = delete;

  // They borrow from this object.
  std::vector<GestureRecognizer> recognizers() const;

  template <Slot slot>
  void Replace(GestureHandlers handlers) {
    handlers_ = std::move(handlers);
    if (widget_.IsMounted()) widget_.slots().Call<slot>(widget_.object(), recognizers());
  }

 private:
  const Widget& widget_;
  GestureHandlers handlers_;
};

// Recognizes gestures on an element and everything in it.
class GestureDetector final : public WrapperWidget {
 public:
  explicit GestureDetector(WidgetManager& chain, GestureHandlers handlers = {})
      : WrapperWidget(chain, WidgetType::kGestureDetector), gestures_(*this, std::move(handlers)) {}

  std::string Description() const override { return "GestureDetector"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override;

  void SetHandlers(GestureHandlers handlers) {
    gestures_.Replace<Slot::kUpdateGestureRecognizers>(std::move(handlers));
  }

  // As the framework takes them. They borrow from the map.
  static std::vector<GestureRecognizer> CovertGestureRecognizer(const GestureHandlers& handlers);

 private:
  HandedGestures gestures_;
};

}  // namespace tarnwell
