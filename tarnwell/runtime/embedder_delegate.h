#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "tarnwell/base/buffer_wrap.h"
#include "tarnwell/base/closure.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/base/task_runner.h"

namespace tarnwell {

class Engine;
class RuntimeDelegate;
struct NativePointerEvent;

// The threads of a runtime.
struct TaskRunners {
  base::RefPtr<base::TaskRunner> ui;          // The framework, widgets, worklets.
  base::RefPtr<base::TaskRunner> js;          // Pages and their documents; the host's own thread.
  base::RefPtr<base::TaskRunner> background;  // `js` again.
};

class TempFileWriter {
 public:
  virtual ~TempFileWriter() = default;

  using Written = std::function<void(int32_t status, std::string path)>;
  virtual void WriteTempFileAsync(std::vector<uint8_t> /*bytes*/, const std::string& /*name*/,
                                  Written /*done*/) {}
};

// What a host does for the renderer, and what it is told. Called on the thread that has something
// to say, if nothing else is told; where a body stands here, a host that doesn't care may leave it.
class EmbedderDelegate : public TempFileWriter {
 public:
  // --- The scripts' thread ---

  virtual void InitializeTaskRunner() = 0;  // On that thread, before the first task.
  virtual void PostTask(base::Closure task) = 0;
  virtual void PostTaskForTime(base::Closure task,
                               int64_t microseconds) = 0;  // Clock of TimePoint.
  virtual void PostDelayedTask(base::Closure task, int64_t microseconds) = 0;
  virtual bool RunsTasksOnCurrentThread() = 0;

  // --- Scripts ---

  virtual std::shared_ptr<Engine> CreateEngine(const TaskRunners& task_runners) = 0;
  virtual bool IsJSC2Enabled() { return false; }

  // --- Files ---

  using Loaded = std::function<void(int32_t status, std::shared_ptr<const BufferWrap> bytes)>;
  virtual std::shared_ptr<const BufferWrap> LoadResource(
      const std::string& path) = 0;  // Null: none.
  virtual void LoadResourceAsync(const std::string& path, Loaded done) = 0;
  virtual std::string GetCacheDir() { return {}; }

  // --- The way of a runtime, its windows and pages ---

  // Once, on the thread that made the runtime. It lives until DestroyRuntime.
  virtual void OnBootstrapDone(RuntimeDelegate& runtime) = 0;
  virtual bool HasWindow(int32_t id) = 0;  // Whether the host has opened it, ready or not.
  virtual void NotifyWindowReady(int32_t /*window_id*/) {}
  virtual void NotifyWindowDestroy(int32_t /*window_id*/) {}
  virtual void NotifyRouteDone(int32_t /*window_id*/) {}
  virtual void NotifyFirstFrame(int32_t /*window_id*/, int32_t /*page_id*/, double /*time*/) {}
  virtual void NavigateBack(int32_t /*window_id*/, int32_t /*page_id*/) {}
  virtual void NavigateBackDone(int32_t /*window_id*/, int32_t /*page_id*/) {}

  // --- Reports and native views ---

  virtual bool IsEnableReport() { return false; }
  virtual void KVReport(int32_t /*id*/, const std::string& /*value*/) {}
  virtual void IDKeyReport(int32_t /*id*/, int32_t /*key*/, int32_t /*value*/) {}
  virtual bool NativeViewUseTexture(const std::string&, const std::string&, const std::string&) {
    return false;
  }
  virtual void HandleNativeViewPointerEvent(int64_t /*view_id*/, NativePointerEvent* /*event*/) {}
  virtual void UpdateMapCustomCallout(int32_t, int32_t, double, double, int32_t,
                                      const std::vector<uint8_t>&) {}
};

}  // namespace tarnwell
