/*
 * Gives a thread its own loop and runs what others post to it. A posted task goes into the
 * process-wide registry under the loop's queue id, and the registry wakes the loop when needed.
 * Run then calls FlushTasks, which takes out the due tasks and runs each one, followed by the
 * observers. Observers and monitor have no lock, so they belong to the loop's thread.
 */
#include "tarnwell/base/message_loop.h"

#include <utility>

#include "tarnwell/base/logging.h"
#include "tarnwell/base/message_loop_linux.h"
#include "tarnwell/base/thread_local.h"

namespace tarnwell::base {
namespace {

const SharedThreadLocalUniquePtr<MessageLoop>& CurrentLoop() {
  static const SharedThreadLocalUniquePtr<MessageLoop> tls_message_loop;
  return tls_message_loop;
}

}  // namespace

MessageLoopImpl::MessageLoopImpl() : queue_id_(MessageLoopTaskQueues::Instance().AddQueue()) {
  MessageLoopTaskQueues::Instance().AttachWakeable(queue_id_, this);
}

// The queue lives as long as this object: a late PostTask finds a closed queue, not an unknown id.
MessageLoopImpl::~MessageLoopImpl() { MessageLoopTaskQueues::Instance().RemoveQueue(queue_id_); }

void MessageLoopImpl::PostTask(Closure task, TimePoint target_time) {
  MessageLoopTaskQueues::Instance().PushTask(queue_id_, std::move(task), target_time);
}

void MessageLoopImpl::RunUntilTerminated() {
  // Run would wait again, and a closed queue takes no new task that could end it.
  if (MessageLoopTaskQueues::Instance().IsClosed(queue_id_)) return;
  Run();
  FlushTasks();
  Close();
}

void MessageLoopImpl::TerminateLoop() {
  MessageLoopTaskQueues::Instance().CloseQueue(queue_id_);
  Terminate();
}

void MessageLoopImpl::Close() {
  // Closed before dropping, for a dying closure may post again.
  MessageLoopTaskQueues::Instance().CloseQueue(queue_id_);
  MessageLoopTaskQueues::Instance().DropPendingTasks(queue_id_);
  const auto dropped_observers = std::exchange(task_observers_, {});
  monitor_.reset();
}

void MessageLoopImpl::FlushTasks() {
  // A task posted from here on waits for the next round, even if it is due at once.
  for (Closure& due : MessageLoopTaskQueues::Instance().TakeDueTasks(queue_id_)) {
    const Closure task = std::move(due);  // What it holds goes before the next one runs.
    RunMonitored(task);
    RunObservers();
  }
}

void MessageLoopImpl::AddTaskObserver(intptr_t key, Closure observer) {
  task_observers_.insert_or_assign(key, std::move(observer));
}

void MessageLoopImpl::RemoveTaskObserver(intptr_t key) { task_observers_.erase(key); }

void MessageLoopImpl::SetMonitor(std::unique_ptr<TaskMonitor> monitor) {
  monitor_ = std::move(monitor);
}

void MessageLoopImpl::RunMonitored(const Closure& closure) {
  TARNWELL_CHECK(closure);
  if (monitor_) monitor_->OnBegin();
  closure();
  // The closure may have changed the monitor.
  if (monitor_) monitor_->OnEnd();
}

void MessageLoopImpl::RunObservers() {
  for (auto next = task_observers_.begin(); next != task_observers_.end();) {
    const intptr_t key = next->first;
    // A copy, since the observer may remove itself while it runs.
    const Closure observer = next->second;
    RunMonitored(observer);
    // Searched anew by key: if observer 1 of 1, 2, 3 removes 2, the next is 3.
    next = task_observers_.upper_bound(key);
  }
}

MessageLoop::MessageLoop()
    : loop_(MakeRefCounted<MessageLoopLinux>()), runner_(MakeRefCounted<TaskRunner>(loop_)) {}

// Runners may keep the loop's object for longer than its thread.
MessageLoop::~MessageLoop() { loop_->Close(); }

void MessageLoop::EnsureInitializedForCurrentThread() {
  if (!HasCurrent()) CurrentLoop().reset(std::unique_ptr<MessageLoop>(new MessageLoop));
}

bool MessageLoop::HasCurrent() { return CurrentLoop().get() != nullptr; }

MessageLoop& MessageLoop::GetCurrent() {
  MessageLoop* loop = CurrentLoop().get();
  TARNWELL_CHECK(loop != nullptr)
      << "MessageLoop::EnsureInitializedForCurrentThread was not called on this thread prior to "
         "message loop use.";
  return *loop;
}

}  // namespace tarnwell::base
