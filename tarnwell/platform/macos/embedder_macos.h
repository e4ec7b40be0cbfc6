#pragma once

#include <memory>

#include "tarnwell/base/thread.h"
#include "tarnwell/runtime/embedder_delegate.h"

namespace tarnwell {

// The host of a program that has no other one: scripts run on a thread of its own, in an isolate of
// their own, and the framework opens the windows. CreateRuntimeHolder makes it.
class EmbedderMacOS final : public EmbedderDelegate {
 public:
  EmbedderMacOS();
  ~EmbedderMacOS() override;

  void InitializeTaskRunner() override {}  // It is there from the start.
  void PostTask(base::Closure task) override;
  void PostTaskForTime(base::Closure task, int64_t microseconds) override;
  void PostDelayedTask(base::Closure task, int64_t microseconds) override;
  bool RunsTasksOnCurrentThread() override;
  std::shared_ptr<Engine> CreateEngine(const TaskRunners& task_runners) override;
  std::shared_ptr<const BufferWrap> LoadResource(const std::string& path) override;  // Empty.
  void LoadResourceAsync(const std::string&, Loaded) override {}
  std::string GetCacheDir() override { return "~/.tarnwell_cache"; }
  void OnBootstrapDone(RuntimeDelegate&) override {}
  bool HasWindow(int32_t) override { return true; }  // Or it comes.
  void NotifyWindowReady(int32_t window_id) override;
  void NotifyWindowDestroy(int32_t window_id) override;
  void NotifyRouteDone(int32_t window_id) override;
  void NavigateBack(int32_t window_id, int32_t page_id) override;
  void NavigateBackDone(int32_t window_id, int32_t page_id) override;

 private:
  std::unique_ptr<base::Thread> thread_;
};

}  // namespace tarnwell
