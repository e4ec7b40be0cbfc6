#pragma once

#include <deque>
#include <functional>
#include <memory>

#include "tarnwell/base/closure.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/base/task_runner.h"
#include "tarnwell/base/weak_ptr.h"

namespace tarnwell {

// Whoever brings a page up to date.
class SchedulerClient : public base::RefCountedThreadSafe<SchedulerClient> {
 public:
  virtual ~SchedulerClient() = default;

  // An update cycle. Answers whether something was left for the next one.
  virtual bool OnScheduled() = 0;
};

// What a page asks of its scheduler.
class SchedulerDelegate {
 public:
  virtual ~SchedulerDelegate() = default;

  virtual void ScheduleUpdate() = 0;
  // Runs on the UI thread after the next update cycle, in the order of posting.
  virtual void PostUITask(base::Closure task) = 0;
  virtual void SetSchedulerClient(base::WeakPtr<SchedulerClient> client) = 0;
  // Sends the UI tasks off now.
  virtual void FlushTasks() = 0;
};

// Runs the update cycles of one page: one for all requests made up to then, on the thread of the
// scripts, where everything else here happens too. What it brings about for the UI thread goes
// there as one batch.
class Scheduler final : public SchedulerDelegate, public std::enable_shared_from_this<Scheduler> {
 public:
  using UITasks = std::deque<base::Closure>;
  // Called on the UI thread, where the window decides in which surroundings the tasks run.
  using RunUITasks = std::function<void(UITasks)>;

  Scheduler(base::RefPtr<base::TaskRunner> js_runner, base::RefPtr<base::TaskRunner> ui_runner,
            RunUITasks run_ui_tasks);
  ~Scheduler() override;

  void ScheduleUpdate() override;
  void PostUITask(base::Closure task) override;
  void SetSchedulerClient(base::WeakPtr<SchedulerClient> client) override;
  void FlushTasks() override;

 private:
  void Update();

  const base::RefPtr<base::TaskRunner> js_runner_;
  const base::RefPtr<base::TaskRunner> ui_runner_;
  const RunUITasks run_ui_tasks_;
  base::WeakPtr<SchedulerClient> client_;
  bool update_pending_ = false;
  UITasks ui_tasks_;
};

}  // namespace tarnwell
