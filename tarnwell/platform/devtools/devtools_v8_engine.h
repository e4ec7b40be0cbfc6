#pragma once

#include <memory>
#include <mutex>

#include "tarnwell/animation/worklet/binding/worklet_functions.h"
#include "tarnwell/jsbinding/isolate_data.h"
#include "tarnwell/runtime/engine.h"

namespace tarnwell {

// Pages run in the host's own isolate and context, which stay the host's. Where the host has none,
// in one of our own.
class DevtoolsV8Engine final : public Engine {
 public:
  using Engine::Engine;

  bool Run(const std::string& script, const std::string& name) override;
  bool RunWorklet(const std::string& script) override;
  bool Shutdown() override;
  // Any thread: no worklet runs any more, also not the one that is running.
  void TerminateWorklets();
  int GetEngineType() const override { return 5; }

 protected:
  bool Initialize(Runtime& runtime, EngineInitializeParams params) override;
  void DropContext() override;
  void InitializeWorklet(Runtime& runtime) override;
  void DropWorkletContext() override;

 private:
  // Scripts' thread.
  std::unique_ptr<qp::JSEngine> own_engine_;  // Null if the isolate is the host's.
  base::RefPtr<qp::IsolateData> data_;

  std::mutex mutex_;  // For the end, which comes from another thread.
  std::unique_ptr<WorkletUI> worklets_;
};

}  // namespace tarnwell
