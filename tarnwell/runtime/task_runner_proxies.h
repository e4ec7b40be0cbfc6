#pragma once

#include <memory>

#include "tarnwell/base/task_runner.h"
#include "tarnwell/runtime/embedder_delegate.h"

// The threads of the UI engine and of the host as task runners of ours. Both count in microseconds.
namespace tarnwell {

// The thread of the current isolate. Null without one.
base::RefPtr<base::TaskRunner> CreateUITaskRunnerProxy();
base::RefPtr<base::TaskRunner> CreateJSTaskRunnerProxy(std::shared_ptr<EmbedderDelegate> delegate);

// Returns when the UI thread has run the task, or has ended. If that one stands still for the
// caller, it runs the task later.
void RunOnUIThreadAndWait(const TaskRunners& task_runners, base::Closure task);

}  // namespace tarnwell
