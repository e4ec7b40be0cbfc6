#pragma once

#include <deque>
#include <mutex>
#include <thread>

#include "engine/shell/desktop/desktop_window.h"
#include "tarnwell/base/message_loop.h"

namespace engine {

namespace base = tarnwell::base;

// The platform runner of one window, on a loop of the host's: it has the host woken and runs what
// waits when the host says so. What is still waiting when the window is closed dies with it.
class EventLoopProxy final : public base::TaskRunner {
 public:
  explicit EventLoopProxy(const FlutterDesktopEventLoopProxy& host)
      : TaskRunner(nullptr), host_(host) {}

  // The host's next turn is soon enough for every task, whatever its time.
  void PostTask(base::Closure task) override;
  void PostTaskForTime(base::Closure task, base::TimePoint) override { PostTask(std::move(task)); }
  void PostDelayedTask(base::Closure task, base::TimeDelta) override { PostTask(std::move(task)); }
  bool RunsTasksOnCurrentThread() override { return std::this_thread::get_id() == main_thread_; }
  base::TaskQueueId GetTaskQueueId() override { return {}; }

  void RunWaitingTasks();
  // Afterwards neither the host nor a task is called.
  void Close();

 private:
  const FlutterDesktopEventLoopProxy host_;
  const std::thread::id main_thread_ = std::this_thread::get_id();
  std::mutex mutex_;  // held while the host is notified, so that Close ends that, too
  std::deque<base::Closure> tasks_;
  bool is_closed_ = false;
};

}  // namespace engine
