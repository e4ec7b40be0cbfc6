/*
 * Wraps foreign loops as task runners: calls go straight through, and times are converted from
 * nanoseconds to microseconds on the way. RunOnUIThreadAndWait works on such runners and chooses
 * how to wait by the calling thread: not at all on the UI thread, through HostThreadWait on the
 * scripts' thread, and on an event elsewhere.
 */
#include "tarnwell/runtime/task_runner_proxies.h"

#include <utility>

#include "engine_changes/flutter/lib/ui/tarnwell_ext/tarnwell_ext.h"
#include "tarnwell/base/answer.h"
#include "tarnwell/base/host_thread_wait.h"
#include "tarnwell/base/message_loop.h"
#include "tarnwell/base/waitable_event.h"
#include "tarnwell/renderer/dart_api_dl.h"

namespace tarnwell {
namespace {

// Behind `Runner` stands another loop, which takes whole microseconds.
template <typename Runner>
class TaskRunnerProxy final : public base::TaskRunner {
 public:
  explicit TaskRunnerProxy(Runner runner) : TaskRunner(nullptr), runner_(std::move(runner)) {}

  void PostTask(base::Closure task) override { runner_->PostTask(std::move(task)); }
  void PostTaskForTime(base::Closure task, base::TimePoint target_time) override {
    // The division cuts off the rest: 1999 nanoseconds become 1 microsecond, so a task may be due
    // a fraction early.
    runner_->PostTaskForTime(std::move(task), target_time.nanoseconds() / 1000);
  }
  void PostDelayedTask(base::Closure task, base::TimeDelta delay) override {
    runner_->PostDelayedTask(std::move(task), delay.count() / 1000);
  }
  bool RunsTasksOnCurrentThread() override { return runner_->RunsTasksOnCurrentThread(); }
  base::TaskQueueId GetTaskQueueId() override { return base::kNoTaskQueue; }

 private:
  const Runner runner_;
};

}  // namespace

base::RefPtr<base::TaskRunner> CreateUITaskRunnerProxy() {
  // The isolate's data may be asked for only while an isolate is current, hence the check before
  // it.
  void* isolate_data = Dart_CurrentIsolate_DL() ? Dart_CurrentIsolateData_DL() : nullptr;
  if (!isolate_data) return nullptr;
  using Runner = std::shared_ptr<engine::TarnwellExt::TaskRunnerProxy>;
  return base::MakeRefCounted<TaskRunnerProxy<Runner>>(
      std::make_shared<engine::TarnwellExt::TaskRunnerProxy>(
          engine::TarnwellExt(isolate_data).GetUITaskRunner()));
}

base::RefPtr<base::TaskRunner> CreateJSTaskRunnerProxy(std::shared_ptr<EmbedderDelegate> delegate) {
  return base::MakeRefCounted<TaskRunnerProxy<std::shared_ptr<EmbedderDelegate>>>(
      std::move(delegate));
}

void RunOnUIThreadAndWait(const TaskRunners& task_runners, base::Closure task) {
  // The UI thread would wait for itself forever, so it runs the task at once.
  if (task_runners.ui->RunsTasksOnCurrentThread()) return task();
  // A task that is dropped counts as done, too.
  const auto post = [&](const base::Closure& done) {
    const base::Answer<bool> answer([done](bool) { done(); });
    task_runners.ui->PostTask([task, answer] {
      task();
      answer(true);
    });
  };
  if (task_runners.js->RunsTasksOnCurrentThread()) {
    // Without a wait the task is still posted, with nobody to tell when it is done, and the caller
    // goes on before it has run.
    if (!base::HostThreadWait::Wait(post)) post([] {});
    return;
  }
  base::AutoResetWaitableEvent event;
  // The event may live on the stack, since this function doesn't return before it is signalled.
  post([&event] { event.Signal(); });
  event.Wait();
}

}  // namespace tarnwell
