#include "tarnwell/widgets/node_geometry.h"

#include <utility>

namespace tarnwell {

uint32_t NodeGeometry::Add(Callback callback) {
  callbacks_.emplace(++last_request_, std::move(callback));
  return last_request_;
}

void NodeGeometry::DidAnswer(uint32_t request, Answer answer) {
  if (auto callback = callbacks_.extract(request)) callback.mapped()(answer);
}

void NodeGeometry::AskAgain() {
  // New numbers, for an answer of the old widgets may still be on its way.
  for (auto& [request, callback] : std::exchange(callbacks_, {})) {
    waiting_for_widgets.push_back(Add(std::move(callback)));
  }
}

}  // namespace tarnwell
