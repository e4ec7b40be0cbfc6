#pragma once

#include <memory>

#include "tarnwell/base/closure.h"
#include "tarnwell/base/message_loop_task_queues.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/base/time_point.h"

namespace tarnwell::base {

class MessageLoopImpl;
class TaskMonitor;

// Brings closures to a thread. Posting is possible from any thread and never waits; tasks of the
// same time run in posting order. What is posted to a thread that has ended is dropped.
class TaskRunner : public RefCountedThreadSafe<TaskRunner> {
 public:
  // Derived runners that bring tasks to a loop of somebody else have no MessageLoopImpl and
  // override every virtual function.
  explicit TaskRunner(RefPtr<MessageLoopImpl> loop);
  virtual ~TaskRunner();

  virtual void PostTask(Closure task);
  virtual void PostTaskForTime(Closure task, TimePoint target_time);
  virtual void PostDelayedTask(Closure task, TimeDelta delay);
  virtual bool RunsTasksOnCurrentThread();
  virtual TaskQueueId GetTaskQueueId();

  const RefPtr<MessageLoopImpl>& loop() const { return loop_; }

  // On the runner's thread. Nothing happens without a loop.
  void SetMessageMonitor(std::unique_ptr<TaskMonitor> monitor);
  TaskMonitor* GetMessageMonitor() const;

  // At once when the caller already is on the runner's thread.
  static void RunNowOrPostTask(const RefPtr<TaskRunner>& runner, Closure task);

 private:
  const RefPtr<MessageLoopImpl> loop_;
};

}  // namespace tarnwell::base
