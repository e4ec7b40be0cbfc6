/*
 * Runs pages' scripts in the isolate it is given or in an engine of its own, and worklets' scripts
 * in a separate WorkletUI. Initialize() must succeed before Run() has any effect.
 */
#include "tarnwell/platform/devtools/devtools_v8_engine.h"

#include "tarnwell/jsbinding/global_bindings.h"
#include "tarnwell/jsbinding/js_call.h"

namespace tarnwell {

bool DevtoolsV8Engine::Initialize(Runtime& runtime, EngineInitializeParams params) {
  if (params.isolate) {
    // Null if the isolate has no data yet, which makes Initialize() fail below.
    data_ = base::RefPtr(qp::IsolateData::Of(static_cast<v8::Isolate*>(params.isolate)));
  } else if ((own_engine_ = qp::JSEngine::Create(task_runners().js))) {
    data_ = base::RefPtr(&own_engine_->data());
  }
  if (!data_) return false;
  const qp::ScriptScope scope(*data_);
  qp::SetupBindings(runtime, *data_);
  return true;
}

void DevtoolsV8Engine::DropContext() {
  // The data goes before the engine it may have come from.
  data_ = nullptr;
  own_engine_ = nullptr;
}

bool DevtoolsV8Engine::Run(const std::string& script, const std::string& name) {
  if (data_) qp::RunJS(*data_, script, name);
  return true;
}

void DevtoolsV8Engine::InitializeWorklet(Runtime& runtime) {
  if (worklets_) return;
  // Made before the lock is taken, so TerminateWorklets() needn't wait for it.
  auto worklets = WorkletUI::Create(runtime);
  std::lock_guard lock(mutex_);
  worklets_ = std::move(worklets);
}

void DevtoolsV8Engine::DropWorkletContext() {
  // Declared before the lock, so it is destroyed after the unlocking.
  std::unique_ptr<WorkletUI> worklets;
  std::lock_guard lock(mutex_);
  std::swap(worklets, worklets_);
}

void DevtoolsV8Engine::TerminateWorklets() {
  std::lock_guard lock(mutex_);
  if (worklets_) worklets_->engine().Terminate();
}

bool DevtoolsV8Engine::RunWorklet(const std::string& script) {
  if (worklets_) qp::RunJS(worklets_->data(), script, "worklet.js");
  return true;
}

bool DevtoolsV8Engine::Shutdown() { return true; }

}  // namespace tarnwell
