#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "tarnwell/widgets/gesture_handlers.h"
#include "tarnwell/widgets/widget_maker.h"

namespace tarnwell {

class ShadowNode;

// What scripts have attached to one element, to hear of gestures.
class NodeGestures {
 public:
  explicit NodeGestures(ShadowNode& node) : node_(node) {}

  // In place of the one with this id, if there is one.
  void Attach(uint32_t id, GestureHandlerInfo info);
  void SetSimultaneousHandlers(uint32_t id, std::vector<std::string> tags);

  void AddStep(WidgetSteps& steps) const;  // For its node.

 private:
  void ApplyGestures();

  ShadowNode& node_;
  GestureHandlers handlers_;
};

}  // namespace tarnwell
