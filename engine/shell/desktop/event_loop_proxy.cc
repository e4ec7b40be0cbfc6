#include "engine/shell/desktop/event_loop_proxy.h"

#include <utility>

namespace engine {

void EventLoopProxy::PostTask(base::Closure task) {
  const std::lock_guard lock(mutex_);
  if (is_closed_) return;
  tasks_.push_back(std::move(task));
  host_.callback(host_.user_data);
}

void EventLoopProxy::RunWaitingTasks() {
  // A task may close the window and with it this.
  const base::RefPtr<EventLoopProxy> self(this);
  size_t count;
  {
    const std::lock_guard lock(mutex_);
    count = tasks_.size();  // those that come meanwhile have woken the host again
  }
  while (count-- > 0) {
    base::Closure task;
    {
      const std::lock_guard lock(mutex_);
      if (tasks_.empty()) return;
      task = std::move(tasks_.front());
      tasks_.pop_front();
    }
    task();
  }
}

void EventLoopProxy::Close() {
  std::deque<base::Closure> dropped;
  const std::lock_guard lock(mutex_);
  is_closed_ = true;
  dropped.swap(tasks_);
}

}  // namespace engine
