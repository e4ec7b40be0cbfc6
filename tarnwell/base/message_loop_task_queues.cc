/*
 * Holds the waiting tasks of each loop in a heap per queue, with one lock for them all. PushTask
 * numbers a task and wakes the loop if that task is now the earliest. TakeDueTasks hands over what
 * is due and sets the next wake-up. Closing only refuses new tasks; those already waiting stay
 * until they are taken or dropped.
 */
#include "tarnwell/base/message_loop_task_queues.h"

#include <algorithm>
#include <utility>

#include "tarnwell/base/logging.h"

namespace tarnwell::base {

MessageLoopTaskQueues& MessageLoopTaskQueues::Instance() {
  // Never destroyed: other threads may still post while the process exits.
  static auto& instance = *new MessageLoopTaskQueues;
  return instance;
}

TaskQueueId MessageLoopTaskQueues::AddQueue() {
  std::lock_guard lock(mutex_);
  TaskQueueId id{next_queue_id_++};
  queue_entries_[id];
  return id;
}

void MessageLoopTaskQueues::RemoveQueue(TaskQueueId queue_id) {
  // Declared before the lock, so it is destroyed after the unlocking.
  decltype(queue_entries_)::node_type removed;
  std::lock_guard lock(mutex_);
  removed = queue_entries_.extract(queue_id);
}

void MessageLoopTaskQueues::AttachWakeable(TaskQueueId queue_id, Wakeable* wakeable) {
  std::lock_guard lock(mutex_);
  TaskQueueEntry& entry = Entry(queue_id);
  TARNWELL_CHECK(!entry.wakeable) << "Wakeable can only be set once.";
  entry.wakeable = wakeable;
}

void MessageLoopTaskQueues::PushTask(TaskQueueId queue_id, Closure task, TimePoint target_time) {
  std::lock_guard lock(mutex_);
  TaskQueueEntry& entry = Entry(queue_id);
  if (entry.closed) return;
  const uint64_t sequence = next_sequence_++;
  entry.pending.push_back({sequence, std::move(task), target_time});
  std::ranges::push_heap(entry.pending, RunsLater());
  // With one task waiting for 50, a new one for 30 wakes the loop; another for 50 has a higher
  // sequence and doesn't.
  const bool is_first = entry.pending.front().sequence == sequence;
  if (entry.wakeable && is_first) entry.wakeable->WakeUp(target_time);
}

std::vector<Closure> MessageLoopTaskQueues::TakeDueTasks(TaskQueueId queue_id) {
  std::vector<Closure> due;
  std::lock_guard lock(mutex_);
  TaskQueueEntry& entry = Entry(queue_id);
  if (entry.pending.empty()) return due;

  // Read once: at 100, tasks for 90 and 100 are taken, and one for 120 becomes the next wake-up.
  const TimePoint now = TimePoint::Now();
  while (!entry.pending.empty() && entry.pending.front().target_time <= now) {
    std::ranges::pop_heap(entry.pending, RunsLater());
    due.push_back(std::move(entry.pending.back().task));
    entry.pending.pop_back();
  }
  // Still under the lock, so this time can't overwrite an earlier one from a concurrent PushTask.
  if (entry.wakeable) {
    entry.wakeable->WakeUp(entry.pending.empty() ? TimePoint::Max()
                                                 : entry.pending.front().target_time);
  }
  return due;
}

void MessageLoopTaskQueues::CloseQueue(TaskQueueId queue_id) {
  std::lock_guard lock(mutex_);
  Entry(queue_id).closed = true;
}

bool MessageLoopTaskQueues::IsClosed(TaskQueueId queue_id) {
  std::lock_guard lock(mutex_);
  return Entry(queue_id).closed;
}

void MessageLoopTaskQueues::DropPendingTasks(TaskQueueId queue_id) {
  // Outlives the lock: a closure that posts while it dies would otherwise deadlock.
  std::vector<DelayedTask> dropped;
  std::lock_guard lock(mutex_);
  std::swap(Entry(queue_id).pending, dropped);
}

// The caller holds the lock. The reference stays good while other queues come and go.
MessageLoopTaskQueues::TaskQueueEntry& MessageLoopTaskQueues::Entry(TaskQueueId queue_id) {
  auto found = queue_entries_.find(queue_id);
  TARNWELL_CHECK(found != queue_entries_.end());
  return found->second;
}

}  // namespace tarnwell::base
