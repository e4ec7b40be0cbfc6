#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <vector>

#include "tarnwell/base/closure.h"
#include "tarnwell/base/time_point.h"

namespace tarnwell::base {

enum class TaskQueueId : uint64_t {};
// What a task runner without a queue answers.
inline constexpr TaskQueueId kNoTaskQueue{~uint64_t{0}};

class Wakeable {
 public:
  // The queue must be looked at no later than at `time`; replaces the time given before. Called
  // from any thread, with the registry's lock held.
  virtual void WakeUp(TimePoint time) = 0;

 protected:
  ~Wakeable() = default;
};

// The tasks that wait for each message loop of the process, the earliest first and those of the
// same time in posting order. Closures are never destroyed under the lock, for they may post again.
// An unknown id ends the process.
class MessageLoopTaskQueues {
 public:
  static MessageLoopTaskQueues& Instance();

  TaskQueueId AddQueue();
  void RemoveQueue(TaskQueueId queue_id);

  // Once per queue.
  void AttachWakeable(TaskQueueId queue_id, Wakeable* wakeable);

  // Ignored once the queue is closed.
  void PushTask(TaskQueueId queue_id, Closure task, TimePoint target_time);

  std::vector<Closure> TakeDueTasks(TaskQueueId queue_id);

  // No task gets in any more.
  void CloseQueue(TaskQueueId queue_id);
  bool IsClosed(TaskQueueId queue_id);
  void DropPendingTasks(TaskQueueId queue_id);

 private:
  struct DelayedTask {
    uint64_t sequence;
    Closure task;
    TimePoint target_time;
  };
  struct RunsLater {
    bool operator()(const DelayedTask& a, const DelayedTask& b) const {
      if (a.target_time != b.target_time) return a.target_time > b.target_time;
      return a.sequence > b.sequence;
    }
  };
  struct TaskQueueEntry {
    Wakeable* wakeable = nullptr;
    bool closed = false;
    std::vector<DelayedTask> pending;  // A heap with the earliest task in front.
  };

  TaskQueueEntry& Entry(TaskQueueId queue_id);

  std::mutex mutex_;
  std::map<TaskQueueId, TaskQueueEntry> queue_entries_;
  uint64_t next_queue_id_ = 0;
  uint64_t next_sequence_ = 0;
};

}  // namespace tarnwell::base
