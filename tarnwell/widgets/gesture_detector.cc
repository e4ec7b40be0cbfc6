/*
 * Hands a widget's gesture handlers to the framework as a list and has them dropped there by id
 * when the widget goes.
 */
#include "tarnwell/widgets/gesture_detector.h"

namespace tarnwell {

// The list comes in ascending order of id, as the map keeps it.
std::vector<GestureRecognizer> GestureDetector::CovertGestureRecognizer(
    const GestureHandlers& handlers) {
  std::vector<GestureRecognizer> recognizers;
  recognizers.reserve(handlers.size());
  for (const auto& [id, info] : handlers) {
    recognizers.push_back({id, info.handler_type, info.tag, info.simultaneous_handlers});
  }
  return recognizers;
}

Dart_Handle GestureDetector::Mount() {
  return slots().Call<Slot::kMountGestureDetector>(this, gestures_.recognizers(),
                                                   FirstChildObject());
}

std::vector<GestureRecognizer> HandedGestures::recognizers() const {
  return GestureDetector::CovertGestureRecognizer(handlers_);
}

HandedGestures::~HandedGestures() {
  if (handlers_.empty()) return;
  // The map is moved into the task, which may run after this object has gone.
  widget_.surroundings().window.RunInIsolate([handlers = std::move(handlers_)](Window& window) {
    for (const auto& [id, info] : handlers) {
      window.data()->slots.Call<Slot::kDropGestureHandler>(id);
    }
  });
}

}  // namespace tarnwell
