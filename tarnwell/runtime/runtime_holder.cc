/*
 * Keeps what host and framework hand in under one mutex, and lets two latches decide when to go
 * on. The second count of engine_latch_ runs CreateRuntime, which publishes the runtime and then
 * gives application_latch_ one of its two counts. When that latch is complete, RunApplication
 * calls the framework on the UI thread. Destroy may come between these steps, so they look at
 * destroyed_ or for a null runtime.
 */
#include "tarnwell/runtime/runtime_holder.h"

#include <utility>

#include "tarnwell/base/host_thread_wait.h"
#include "tarnwell/base/logging.h"
#include "tarnwell/renderer/entered_isolate.h"
#include "tarnwell/renderer/ffi_table.h"
#include "tarnwell/runtime/runtime.h"
#include "tarnwell/runtime/task_runner_proxies.h"

namespace tarnwell {

RuntimeHolder::RuntimeHolder(std::shared_ptr<EmbedderDelegate> delegate)
    : delegate_(std::move(delegate)), js_runner_(CreateJSTaskRunnerProxy(delegate_)) {
  base::HostThreadWait::SetThread(js_runner_);
  // Weak, for the holder owns the latch: a strong reference kept in there would hold the holder
  // itself.
  engine_latch_.SetCompletion([weak = weak_factory_.GetWeakPtr(this)] {
    if (const auto holder = weak.Lock()) holder->CreateRuntime();
  });
}

RuntimeHolder::~RuntimeHolder() { base::HostThreadWait::ForgetThread(js_runner_); }

base::RefPtr<Runtime> RuntimeHolder::runtime() const {
  std::lock_guard lock(mutex_);
  return runtime_;
}

void RuntimeHolder::InstallJSEngine(EngineInitializeParams params) {
  {
    std::lock_guard lock(mutex_);
    engine_params_ = params;
  }
  // Parameters and task runner have to be ready before the count, for CreateRuntime may run inside
  // CountDown.
  delegate_->InitializeTaskRunner();
  engine_latch_.CountDown();
}

void RuntimeHolder::SetUITaskRunner(base::RefPtr<base::TaskRunner> runner) {
  {
    std::lock_guard lock(mutex_);
    // The former runner, if there was one, goes with the parameter, when the lock is no longer
    // held.
    std::swap(ui_runner_, runner);
  }
  engine_latch_.CountDown();
}

void RuntimeHolder::SetFrameworkIsolate(Dart_Isolate isolate) {
  std::lock_guard lock(mutex_);
  framework_isolate_ = isolate;
}

void RuntimeHolder::SetFfiTable(std::unique_ptr<FfiTable> table) {
  application_latch_.SetCompletion([weak = weak_factory_.GetWeakPtr(this),
                                    table = std::shared_ptr<const FfiTable>(std::move(table))] {
    if (const auto holder = weak.Lock()) holder->RunApplication(table);
  });
}

// On the thread that came last. Nothing is locked meanwhile, for this waits for the scripts'
// thread, which may be about to destroy the holder.
void RuntimeHolder::CreateRuntime() {
  TaskRunners task_runners{nullptr, js_runner_, js_runner_};
  EngineInitializeParams params;
  {
    std::lock_guard lock(mutex_);
    if (destroyed_) return;
    task_runners.ui = ui_runner_;
    params = engine_params_;
  }
  const auto runtime =
      base::MakeRefCounted<Runtime>(delegate_, task_runners, delegate_->CreateEngine(task_runners));
  runtime->engine()->Launch(*runtime, params);
  bool is_late;
  {
    std::lock_guard lock(mutex_);
    // Destroy may have come during Launch, when runtime_ was still null and there was nothing for
    // it to end. So the flag is read again under the lock that publishes the runtime, and a late
    // runtime is ended here.
    is_late = destroyed_;
    if (!is_late) runtime_ = runtime;
  }
  if (is_late) {
    runtime->ShutdownJSEngine();
    runtime->Destroy();
    return;
  }
  delegate_->OnBootstrapDone(*runtime);
  application_latch_.CountDown();
}

void RuntimeHolder::RunApplication(std::shared_ptr<const FfiTable> table) {
  const base::RefPtr<Runtime> runtime = this->runtime();
  if (!runtime) {
    TARNWELL_LOG(kWarning) << "run application fail, runtime is null";
    return;
  }
  Dart_Isolate isolate;
  {
    std::lock_guard lock(mutex_);
    isolate = framework_isolate_;
  }
  // The closure shares the table, which therefore lives until the call even if that has to be
  // posted.
  base::TaskRunner::RunNowOrPostTask(runtime->task_runners().ui, [isolate, table] {
    const EnteredIsolate scope(isolate);
    table->Call<Slot::kRunApplication>();
  });
}

void RuntimeHolder::ShutdownJSEngine() {
  TARNWELL_LOG(kInfo) << "ffi table size=" << sizeof(FfiTable);
  if (const auto runtime = this->runtime()) runtime->ShutdownJSEngine();
}

void RuntimeHolder::Destroy() {
  base::RefPtr<Runtime> runtime;
  {
    std::lock_guard lock(mutex_);
    destroyed_ = true;
    // Taken out under the lock and ended outside it. A second call finds null and does nothing.
    std::swap(runtime_, runtime);
  }
  if (runtime) runtime->Destroy();
}

}  // namespace tarnwell
