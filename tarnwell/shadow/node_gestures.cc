#include "tarnwell/shadow/node_gestures.h"

#include <utility>

#include "tarnwell/shadow/shadow_node.h"
#include "tarnwell/widgets/gesture_detector.h"
#include "tarnwell/widgets/widget_manager.h"

namespace tarnwell {

void NodeGestures::Attach(uint32_t id, GestureHandlerInfo info) {
  handlers_[id] = std::move(info);
  ApplyGestures();
}

void NodeGestures::SetSimultaneousHandlers(uint32_t id, std::vector<std::string> tags) {
  const auto handler = handlers_.find(id);
  if (handler == handlers_.end()) return;
  handler->second.simultaneous_handlers = std::move(tags);
  ApplyGestures();
}

void NodeGestures::ApplyGestures() {
  if (!node_.HasLayoutNode()) return;
  node_.ChangeWidgets([handlers = handlers_](WidgetManager& chain) {
    chain.Ensure<GestureDetector>(WidgetIdentifier::kGestureDetector).SetHandlers(handlers);
  });
}

void NodeGestures::AddStep(WidgetSteps& steps) const {
  if (handlers_.empty() || !node_.HasLayoutNode()) return;
  steps.push_back([handlers = handlers_](WidgetManager& chain) {
    chain.Set(WidgetIdentifier::kGestureDetector,
              base::MakeRefCounted<GestureDetector>(chain, handlers));
  });
}

}  // namespace tarnwell
