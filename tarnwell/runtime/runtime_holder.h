#pragma once

#include <memory>
#include <mutex>

#include "engine/vm/include/vm_api.h"
#include "tarnwell/base/count_down_latch.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/base/weak_ptr.h"
#include "tarnwell/runtime/embedder_delegate.h"
#include "tarnwell/runtime/engine.h"

namespace tarnwell {

class FfiTable;
class Runtime;

// Brings host and framework together, in whatever order they come: the runtime is made when the
// script engine and the UI thread are there, and the application starts when the runtime and the
// framework are. The host's object; the exports of exports.h reach it from both sides.
class RuntimeHolder : public base::RefCountedThreadSafe<RuntimeHolder> {
 public:
  explicit RuntimeHolder(std::shared_ptr<EmbedderDelegate> delegate);
  ~RuntimeHolder();

  const std::shared_ptr<EmbedderDelegate>& delegate() const { return delegate_; }
  base::RefPtr<Runtime> runtime() const;  // Null before it is made, and after Destroy.

  void InstallJSEngine(EngineInitializeParams params);
  void InstallJSEngineFromDart() { engine_latch_.CountDown(); }
  void SetUITaskRunner(base::RefPtr<base::TaskRunner> runner);
  void SetFrameworkIsolate(Dart_Isolate isolate);
  void SetFfiTable(std::unique_ptr<FfiTable> table);
  void NotifyFlutterReady() { application_latch_.CountDown(); }

  void ShutdownJSEngine();
  void Destroy();

 private:
  void CreateRuntime();
  void RunApplication(std::shared_ptr<const FfiTable> table);

  base::WeakPtrFactory weak_factory_;
  const std::shared_ptr<EmbedderDelegate> delegate_;
  const base::RefPtr<base::TaskRunner> js_runner_;
  base::AsyncCountDownLatch engine_latch_{2}, application_latch_{2};

  mutable std::mutex mutex_;  // Guards fields; nothing is called under it.
  base::RefPtr<base::TaskRunner> ui_runner_;
  Dart_Isolate framework_isolate_ = nullptr;
  EngineInitializeParams engine_params_;
  base::RefPtr<Runtime> runtime_;
  bool destroyed_ = false;
};

}  // namespace tarnwell
