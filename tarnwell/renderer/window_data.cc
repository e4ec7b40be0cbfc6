#include "tarnwell/renderer/window_data.h"

#include "tarnwell/base/logging.h"

namespace tarnwell {

Metrics WindowData::metrics() const {
  std::lock_guard lock(mutex_);
  return metrics_;
}

base::Subscription WindowData::SubscribeViewportEvent(ViewportSubscriber subscriber) {
  return subscribers_.Add(std::move(subscriber));
}

void WindowData::DispatchViewportEventImpl(Size viewport, EdgeInsets insets) {
  TARNWELL_LOG(kInfo) << "DispatchViewportEventImpl:"
                      << " viewport="
                      << "[" << viewport.width << ", " << viewport.height << "]"
                      << ", safearea_insets="
                      << "[" << insets.left << ", " << insets.top << ", " << insets.right << ", "
                      << insets.bottom << "]";
  {
    std::lock_guard lock(mutex_);
    if (viewport == metrics_.viewport && insets == metrics_.safe_area) {
      TARNWELL_LOG(kInfo)
          << "DispatchViewportEventImpl: skip due to same viewport and safearea_insets";
      return;
    }
    metrics_.viewport = viewport;
    if (has_fixed_insets_) {
      insets = metrics_.safe_area;
    } else {
      metrics_.safe_area = insets;
    }
    has_size_ = viewport.width > 0 && viewport.height > 0;
  }
  subscribers_.Notify(viewport, insets);
  RunIfShown();
}

void WindowData::SetFixedInsets(EdgeInsets insets) {
  {
    std::lock_guard lock(mutex_);
    metrics_.safe_area = insets;
    has_fixed_insets_ = true;
    if (!has_size_) return;
  }
  base::TaskRunner::RunNowOrPostTask(ui_runner_, [self = shared_from_this()] {
    const Metrics metrics = self->metrics();
    self->subscribers_.Notify(metrics.viewport, metrics.safe_area);
  });
}

void WindowData::SetDevicePixelRatio(double ratio) {
  std::lock_guard lock(mutex_);
  metrics_.device_pixel_ratio = ratio;
}

void WindowData::SetReady() {
  {
    std::lock_guard lock(mutex_);
    is_ready_ = true;
  }
  RunIfShown();
}

void WindowData::WhenShown(base::Closure task) {
  {
    std::lock_guard lock(mutex_);
    when_shown_.push_back(std::move(task));
  }
  RunIfShown();
}

void WindowData::Close() {
  std::vector<base::Closure> tasks;  // Go when the lock has gone.
  std::lock_guard lock(mutex_);
  std::swap(tasks, when_shown_);
}

void WindowData::RunIfShown() {
  std::vector<base::Closure> tasks;
  {
    std::lock_guard lock(mutex_);
    if (!is_ready_ || !has_size_) return;
    std::swap(tasks, when_shown_);
  }
  for (const base::Closure& task : tasks) task();
}

}  // namespace tarnwell
