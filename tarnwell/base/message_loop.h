#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "tarnwell/base/closure.h"
#include "tarnwell/base/message_loop_task_queues.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/base/task_runner.h"
#include "tarnwell/base/time_point.h"

namespace tarnwell::base {

// Watches how long the tasks of a loop take.
class TaskMonitor {
 public:
  virtual ~TaskMonitor() = default;
  virtual void OnBegin() = 0;
  virtual void OnEnd() = 0;
};

// What every kind of message loop has in common. A platform's loop adds how to sleep and wake up.
class MessageLoopImpl : public RefCountedThreadSafe<MessageLoopImpl>, public Wakeable {
 public:
  virtual ~MessageLoopImpl();

  // From any thread. Ignored once the loop is terminated.
  void PostTask(Closure task, TimePoint target_time);

  TaskQueueId GetTaskQueueId() const { return queue_id_; }

  // The rest belongs to the loop's own thread.

  void RunUntilTerminated();
  // Called by a task. Tasks that are due by then still run.
  void TerminateLoop();
  // Drops the tasks that never came to run, the observers and the monitor. Nothing runs any more.
  void Close();

  // Runs the tasks that are due.
  void FlushTasks();

  // Observers run after every task, ordered by key. They may remove themselves and each other.
  void AddTaskObserver(intptr_t key, Closure observer);
  void RemoveTaskObserver(intptr_t key);

  // Encloses every task and every observer; replaces the monitor there was.
  void SetMonitor(std::unique_ptr<TaskMonitor> monitor);
  TaskMonitor* GetMonitor() const { return monitor_.get(); }

 protected:
  MessageLoopImpl();

  // Calls FlushTasks whenever the time last given to WakeUp has come, until Terminate was called.
  virtual void Run() = 0;
  virtual void Terminate() = 0;

 private:
  void RunMonitored(const Closure& closure);
  void RunObservers();

  const TaskQueueId queue_id_;
  std::map<intptr_t, Closure> task_observers_;
  std::unique_ptr<TaskMonitor> monitor_;
};

// The loop of the calling thread. It goes when the thread ends.
class MessageLoop {
 public:
  ~MessageLoop();
  MessageLoop(const MessageLoop&) = delete;
  MessageLoop& operator=(const MessageLoop&) = delete;

  static void EnsureInitializedForCurrentThread();
  static bool HasCurrent();
  // EnsureInitializedForCurrentThread must have been called.
  static MessageLoop& GetCurrent();

  const RefPtr<MessageLoopImpl>& loop() const { return loop_; }
  const RefPtr<TaskRunner>& GetRunner() const { return runner_; }

  void SetMonitor(std::unique_ptr<TaskMonitor> monitor) { loop_->SetMonitor(std::move(monitor)); }
  TaskMonitor* GetMonitor() const { return loop_->GetMonitor(); }

  // Returns after a task has called TerminateLoop.
  void Run() { loop_->RunUntilTerminated(); }

 private:
  MessageLoop();

  const RefPtr<MessageLoopImpl> loop_;
  const RefPtr<TaskRunner> runner_;
};

}  // namespace tarnwell::base
