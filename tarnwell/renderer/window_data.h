#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "tarnwell/base/callback_list.h"
#include "tarnwell/base/closure.h"
#include "tarnwell/base/geometry.h"
#include "tarnwell/base/task_runner.h"
#include "tarnwell/renderer/ffi_table.h"

namespace tarnwell {

struct Metrics {
  Size viewport{};
  EdgeInsets safe_area{};
  double device_pixel_ratio = 1;
};

// What all threads may know of a window. Any thread.
class WindowData : public std::enable_shared_from_this<WindowData> {
 public:
  explicit WindowData(base::RefPtr<base::TaskRunner> ui_runner)
      : ui_runner_(std::move(ui_runner)) {}

  FfiTable slots;  // UI thread: the framework's functions, called inside Window::RunInIsolate.

  const base::RefPtr<base::TaskRunner>& ui_runner() const { return ui_runner_; }
  Metrics metrics() const;

  // Called on the UI thread.
  using ViewportSubscriber = std::function<void(Size viewport, EdgeInsets insets)>;
  base::Subscription SubscribeViewportEvent(ViewportSubscriber subscriber);

  // Once the window is ready and has a size: at once and here, or on the UI thread.
  void WhenShown(base::Closure task);
  void Close();  // What still waits for it never runs.

  // --- For the runtime and the exports ---

  // UI thread. Nothing happens if both are as before; fixed insets stay.
  void DispatchViewportEventImpl(Size viewport, EdgeInsets insets);
  void SetFixedInsets(EdgeInsets insets);
  void SetDevicePixelRatio(double ratio);
  void SetReady();

 private:
  void RunIfShown();

  const base::RefPtr<base::TaskRunner> ui_runner_;
  base::CallbackList<Size, EdgeInsets> subscribers_;

  mutable std::mutex mutex_;
  Metrics metrics_;
  bool has_size_ = false, has_fixed_insets_ = false, is_ready_ = false;
  std::vector<base::Closure> when_shown_;
};

}  // namespace tarnwell
