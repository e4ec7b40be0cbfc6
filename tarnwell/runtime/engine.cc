#include "tarnwell/runtime/engine.h"

#include "tarnwell/base/host_thread_wait.h"
#include "tarnwell/base/logging.h"
#include "tarnwell/runtime/runtime.h"
#include "tarnwell/runtime/task_runner_proxies.h"

namespace tarnwell {

void Engine::Launch(Runtime& runtime, EngineInitializeParams params) {
  const auto self = shared_from_this();
  const base::RefPtr<Runtime> kept(&runtime);
  base::TaskRunner::RunNowOrPostTask(task_runners_.ui, [self, kept] {
    self->InitializeWorklet(*kept);
    TARNWELL_LOG(kInfo) << "VzLoad Runtime::Runtime ui count down: " << self.get();
  });
  base::HostThreadWait::Run([self, kept, params] {
    if (!self->Initialize(*kept, params)) TARNWELL_LOG(kError) << "The scripts' engine has failed";
    TARNWELL_LOG(kInfo) << "VzLoad Runtime::Runtime js count down: " << self.get();
  });
}

void Engine::ReleaseContext() {
  base::HostThreadWait::Run([self = shared_from_this()] { self->DropContext(); });
}

void Engine::ReleaseWorkletContext() {
  TARNWELL_LOG(kInfo) << "Engine::ReleaseWorkletContext";
  RunOnUIThreadAndWait(task_runners_, [self = shared_from_this()] { self->DropWorkletContext(); });
}

}  // namespace tarnwell
