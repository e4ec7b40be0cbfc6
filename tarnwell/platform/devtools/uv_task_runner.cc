#include "tarnwell/platform/devtools/uv_task_runner.h"

#include <chrono>
#include <deque>
#include <mutex>
#include <utility>

#include "tarnwell/base/logging.h"
#include "tarnwell/base/message_loop.h"

namespace tarnwell {

struct UVTaskRunner::Queue {
  uv_async_t wake_up;
  std::mutex mutex;
  std::deque<base::Closure> tasks;
  bool closed = false;

  // Unlocked while a task runs: it may wait for a thread that posts. Others may post faster than
  // scripts can listen, so the host's timers and messages get their turn now and then.
  void RunTasks() {
    constexpr std::chrono::milliseconds kLongestTurn{10};
    const base::TimePoint end = base::TimePoint::Now() + kLongestTurn;
    auto* handle = reinterpret_cast<uv_handle_t*>(&wake_up);
    uv_unref(handle);
    do {
      base::Closure task;
      {
        std::lock_guard lock(mutex);
        if (closed || tasks.empty()) return;
        task = std::move(tasks.front());
        tasks.pop_front();
      }
      task();
    } while (base::TimePoint::Now() < end);
    std::lock_guard lock(mutex);
    if (closed) return;
    uv_ref(handle);  // A host that has nothing else to do waits for the rest.
    uv_async_send(&wake_up);
  }
};

namespace {

struct UVTimer {
  uv_timer_t timer;
  base::Closure task;
};

void CloseTimer(uv_timer_t* timer) {
  uv_close(reinterpret_cast<uv_handle_t*>(timer),
           [](uv_handle_t* handle) { delete static_cast<UVTimer*>(handle->data); });
}

void StartTimer(uv_loop_t* loop, base::Closure task, int64_t milliseconds) {
  auto* timer = new UVTimer{{}, std::move(task)};
  uv_timer_init(loop, &timer->timer);
  timer->timer.data = timer;
  uv_unref(reinterpret_cast<uv_handle_t*>(&timer->timer));
  uv_update_time(loop);  // The script that is running may have taken long.
  const int status = uv_timer_start(
      &timer->timer,
      [](uv_timer_t* handle) {
        static_cast<UVTimer*>(handle->data)->task();
        CloseTimer(handle);
      },
      milliseconds, 0);
  if (status == 0) return;
  TARNWELL_LOG(kError) << "start timer failed!" << status;
  CloseTimer(&timer->timer);
}

}  // namespace

UVTaskRunner::UVTaskRunner(uv_loop_t* loop)
    : TaskRunner(nullptr), loop_(loop), thread_(std::this_thread::get_id()), queue_(new Queue()) {
  uv_async_init(loop, &queue_->wake_up, [](uv_async_t* handle) {
    auto* queue = static_cast<Queue*>(handle->data);
    queue->RunTasks();
    std::unique_lock lock(queue->mutex);
    if (!queue->closed || uv_is_closing(reinterpret_cast<uv_handle_t*>(handle))) return;
    lock.unlock();
    uv_close(reinterpret_cast<uv_handle_t*>(handle),
             [](uv_handle_t* handle) { delete static_cast<Queue*>(handle->data); });
  });
  queue_->wake_up.data = queue_;
  uv_unref(reinterpret_cast<uv_handle_t*>(&queue_->wake_up));
}

UVTaskRunner::~UVTaskRunner() {
  std::deque<base::Closure> tasks;  // Destroyed without the lock.
  std::lock_guard lock(queue_->mutex);
  tasks.swap(queue_->tasks);
  queue_->closed = true;
  uv_async_send(&queue_->wake_up);
}

void UVTaskRunner::PostTask(base::Closure task) {
  std::lock_guard lock(queue_->mutex);
  queue_->tasks.push_back(std::move(task));
  uv_async_send(&queue_->wake_up);
}

void UVTaskRunner::PostTaskForTime(base::Closure task, base::TimePoint target_time) {
  const base::TimeDelta delay = target_time - base::TimePoint::Now();
  if (delay >= std::chrono::nanoseconds(-999)) PostDelayedTask(std::move(task), delay);
}

void UVTaskRunner::PostDelayedTask(base::Closure task, base::TimeDelta delay) {
  const int64_t milliseconds =
      std::chrono::duration_cast<std::chrono::milliseconds>(std::max(delay, base::TimeDelta(0)))
          .count();
  if (RunsTasksOnCurrentThread()) {
    StartTimer(loop_, std::move(task), milliseconds);
  } else {
    PostTask([loop = loop_, task = std::move(task), milliseconds] {
      StartTimer(loop, task, milliseconds);
    });
  }
}

base::TaskQueueId UVTaskRunner::GetTaskQueueId() {
  TARNWELL_LOG(kError) << "Not implemented in: virtual base::TaskQueueId "
                          "tarnwell::UVTaskRunner::GetTaskQueueId()";
  return base::kNoTaskQueue;
}

}  // namespace tarnwell
