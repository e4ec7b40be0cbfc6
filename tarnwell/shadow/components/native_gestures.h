#pragma once

#include <utility>

#include "tarnwell/shadow/components/attribute_table.h"
#include "tarnwell/widgets/gesture_detector.h"

namespace tarnwell {

// The node of an element that fingers move. Scripts can attach gesture handlers to this movement,
// which its widget keeps as `gestures`.
template <class W, Slot set_gestures>
class FingerMovedNode : public ElementNode<W> {
 public:
  using ElementNode<W>::ElementNode;

  void AttachNativeGestureHandler(uint32_t id, GestureHandlerInfo info) override {
    native_gestures_[id] = std::move(info);
    this->template MutateConcreteWidgetOnUIThread<W>([handlers = native_gestures_](W& widget) {
      widget.gestures.template Replace<set_gestures>(handlers);
    });
  }

 protected:
  const GestureHandlers& native_gestures() const { return native_gestures_; }

 private:
  GestureHandlers native_gestures_;
};

}  // namespace tarnwell
