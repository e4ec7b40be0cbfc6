#pragma once

#include <memory>
#include <string>
#include <utility>

#include "tarnwell/base/closure.h"
#include "tarnwell/runtime/embedder_delegate.h"

namespace tarnwell {

class Runtime;

// The host's script engine and context. Nobody looks inside but the Engine that is made for it.
struct EngineInitializeParams {
  void* isolate = nullptr;
  void* context = nullptr;
};

// Runs the scripts of one runtime: pages on the scripts' thread, worklets on the UI thread, each in
// a context of its own. Made by the host.
class Engine : public std::enable_shared_from_this<Engine> {
 public:
  explicit Engine(TaskRunners task_runners) : task_runners_(std::move(task_runners)) {}
  virtual ~Engine() = default;
  Engine(const Engine&) = delete;
  Engine& operator=(const Engine&) = delete;

  const TaskRunners& task_runners() const { return task_runners_; }

  // Any thread. Waits for Initialize, not for InitializeWorklet.
  void Launch(Runtime& runtime, EngineInitializeParams params);
  // Any thread. They wait for the thread concerned, unless that one waits for the caller.
  void ReleaseContext();
  void ReleaseWorkletContext();

  virtual bool Run(const std::string& script, const std::string& name) = 0;  // Scripts' thread.
  virtual bool RunWorklet(const std::string& script) = 0;                    // UI thread.
  virtual void EnqueueMicrotask(const base::Closure&) {}  // Neither kept nor run.
  virtual bool Shutdown() = 0;
  virtual int GetEngineType() const = 0;

 protected:
  virtual bool Initialize(Runtime& runtime, EngineInitializeParams params) = 0;  // Scripts' thread.
  virtual void DropContext() = 0;                                                // Scripts' thread.
  virtual void InitializeWorklet(Runtime& runtime) = 0;                          // UI thread.
  virtual void DropWorkletContext() = 0;                                         // UI thread.

 private:
  const TaskRunners task_runners_;
};

}  // namespace tarnwell
