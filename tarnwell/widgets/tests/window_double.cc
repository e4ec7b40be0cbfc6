#include "tarnwell/renderer/window.h"

// Stands in for the window until the real one is there: the caller is in its isolate already.
namespace tarnwell {

void WindowRef::RunInIsolate(std::function<void(Window&)> task) const {
  if (const std::shared_ptr<Window> alive = window.lock()) task(*alive);
}

Metrics WindowData::metrics() const {
  std::lock_guard lock(mutex_);
  return metrics_;
}

void WindowData::DispatchViewportEventImpl(Size viewport, EdgeInsets insets) {
  std::lock_guard lock(mutex_);
  metrics_.viewport = viewport;
  metrics_.safe_area = insets;
}

}  // namespace tarnwell
