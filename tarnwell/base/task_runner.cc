/*
 * Turns each way of posting into a task with a target time for the one loop given at construction:
 * now, a fixed time, or now plus a delay. The posting functions use the loop unchecked, so a
 * runner without one must override them; only the monitor functions accept its absence.
 */
#include "tarnwell/base/task_runner.h"

#include <utility>

#include "tarnwell/base/logging.h"
#include "tarnwell/base/message_loop.h"

namespace tarnwell::base {

TaskRunner::TaskRunner(RefPtr<MessageLoopImpl> loop) : loop_(std::move(loop)) {}

TaskRunner::~TaskRunner() = default;

void TaskRunner::PostTask(Closure task) { loop_->PostTask(std::move(task), TimePoint::Now()); }

void TaskRunner::PostTaskForTime(Closure task, TimePoint target_time) {
  loop_->PostTask(std::move(task), target_time);
}

void TaskRunner::PostDelayedTask(Closure task, TimeDelta delay) {
  loop_->PostTask(std::move(task), TimePoint::Now() + delay);
}

bool TaskRunner::RunsTasksOnCurrentThread() {
  // HasCurrent must be asked first, because GetCurrent ends the process on a thread without a
  // loop.
  return MessageLoop::HasCurrent() && MessageLoop::GetCurrent().loop() == loop_;
}

TaskQueueId TaskRunner::GetTaskQueueId() { return loop_->GetTaskQueueId(); }

void TaskRunner::RunNowOrPostTask(const RefPtr<TaskRunner>& runner, Closure task) {
  if (!runner->RunsTasksOnCurrentThread()) {
    runner->PostTask(std::move(task));
    return;
  }
  TARNWELL_CHECK(task);
  task();
}

void TaskRunner::SetMessageMonitor(std::unique_ptr<TaskMonitor> monitor) {
  if (loop_) loop_->SetMonitor(std::move(monitor));
}

TaskMonitor* TaskRunner::GetMessageMonitor() const { return loop_ ? loop_->GetMonitor() : nullptr; }

}  // namespace tarnwell::base
