#include "tarnwell/shadow/scheduler.h"

#include <utility>

namespace tarnwell {

Scheduler::Scheduler(base::RefPtr<base::TaskRunner> js_runner,
                     base::RefPtr<base::TaskRunner> ui_runner, RunUITasks run_ui_tasks)
    : js_runner_(std::move(js_runner)),
      ui_runner_(std::move(ui_runner)),
      run_ui_tasks_(std::move(run_ui_tasks)) {}

Scheduler::~Scheduler() { FlushTasks(); }

void Scheduler::ScheduleUpdate() {
  if (update_pending_) return;
  update_pending_ = true;
  js_runner_->PostTask([weak_self = weak_from_this()] {
    if (auto self = weak_self.lock()) self->Update();
  });
}

void Scheduler::Update() {
  bool has_more = false;
  if (base::RefPtr<SchedulerClient> client = client_.Lock()) has_more = client->OnScheduled();

  // Requests made up to here were part of this cycle. Where both threads are one, the UI tasks run
  // right now and may ask for the next.
  update_pending_ = false;
  FlushTasks();
  if (has_more) ScheduleUpdate();
}

void Scheduler::PostUITask(base::Closure task) {
  ui_tasks_.push_back(std::move(task));
  ScheduleUpdate();
}

void Scheduler::SetSchedulerClient(base::WeakPtr<SchedulerClient> client) {
  client_ = std::move(client);
}

void Scheduler::FlushTasks() {
  if (ui_tasks_.empty()) return;
  base::TaskRunner::RunNowOrPostTask(
      ui_runner_, [run = run_ui_tasks_, tasks = std::exchange(ui_tasks_, {})]() mutable {
        run(std::move(tasks));
      });
}

}  // namespace tarnwell
