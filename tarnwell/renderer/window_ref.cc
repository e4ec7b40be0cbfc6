#include "tarnwell/renderer/window.h"

// Alone in its file, so that tests of widgets can do without windows.
namespace tarnwell {

void WindowRef::RunInIsolate(std::function<void(Window&)> task) const {
  if (!data) return;
  base::TaskRunner::RunNowOrPostTask(data->ui_runner(), [weak = window, task = std::move(task)] {
    if (const auto window = weak.lock()) window->RunInIsolate(task);
  });
}

}  // namespace tarnwell
