#pragma once

#include <uv.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>

#include "tarnwell/base/geometry.h"
#include "tarnwell/platform/devtools/uv_task_runner.h"
#include "tarnwell/runtime/embedder_delegate.h"
#include "tarnwell/shadow/plain_js_value.h"

namespace tarnwell {

// The functions that the host's script gives to the shell.
enum class HostCallback : uint8_t {
  kBootstrapDone,
  kWindowReady,
  kRouteDone,
  kNavigateBack,
  kNavigateBackDone,
  kLoadResource,
  kLoadResourceAsync,
  kHttpRequest,
  kSendLog,
};

// What the renderer wants of the host becomes calls of the functions that the host's script has
// given. Any thread, if nothing else is told.
class EmbedderDevtools final : public EmbedderDelegate {
 public:
  // Scripts' thread: calls a function of the host's script. Empty if there is none, or it throws;
  // else the bytes that it returns, null if it is anything else.
  using CallHost = std::function<std::optional<std::shared_ptr<const BufferWrap>>(
      HostCallback callback, const std::optional<binding::PlainJSValue>& argument)>;

  EmbedderDevtools(uv_loop_t* loop, CallHost call_host, std::function<bool(int32_t)> has_window)
      : loop_(loop), call_host_(std::move(call_host)), has_window_(std::move(has_window)) {}

  // Null until the runtime is there.
  RuntimeDelegate* runtime() const { return runtime_; }
  const base::RefPtr<UVTaskRunner>& task_runner() const { return task_runner_; }

  // Calls the host's script soon, or at once if this is its thread. `unheard` follows if it has
  // given no such function, or that one has thrown.
  void Tell(HostCallback callback, std::optional<binding::PlainJSValue> argument,
            base::Closure unheard = {});

  void SetSafeAreaInsets(EdgeInsets insets);
  // Scripts' thread: whether this window is ready and its host hasn't heard so. It won't any more.
  bool TakeReadyWindow(int32_t window_id);
  // The host's answers, on the scripts' thread. What nobody has asked for is ignored.
  void NotifyResourceLoad(int32_t request_id, std::shared_ptr<const BufferWrap> bytes);
  void NotifyHttpRequestComplete(int64_t request_id, std::shared_ptr<const BufferWrap> body);

  // Scripts' thread: no script is called any more.
  void End() { ended_ = true; }

  // --- EmbedderDelegate ---

  void InitializeTaskRunner() override;
  void PostTask(base::Closure task) override { task_runner_->PostTask(std::move(task)); }
  void PostTaskForTime(base::Closure task, int64_t microseconds) override;
  void PostDelayedTask(base::Closure task, int64_t microseconds) override;
  bool RunsTasksOnCurrentThread() override { return task_runner_->RunsTasksOnCurrentThread(); }
  std::shared_ptr<Engine> CreateEngine(const TaskRunners& task_runners) override;
  std::shared_ptr<const BufferWrap> LoadResource(const std::string& path) override;
  void LoadResourceAsync(const std::string& path, Loaded done) override;
  std::string GetCacheDir() override;
  void OnBootstrapDone(RuntimeDelegate& runtime) override;
  bool HasWindow(int32_t id) override { return has_window_(id); }
  void NotifyWindowReady(int32_t window_id) override;
  void NotifyWindowDestroy(int32_t window_id) override;
  void NotifyRouteDone(int32_t window_id) override;
  void NavigateBack(int32_t window_id, int32_t page_id) override;
  void NavigateBackDone(int32_t window_id, int32_t page_id) override;

 private:
  using HttpDone = std::function<void(std::shared_ptr<const BufferWrap> body)>;

  void SendHttpRequest(const std::string& url, HttpDone done);

  uv_loop_t* const loop_;
  const CallHost call_host_;
  const std::function<bool(int32_t)> has_window_;
  base::RefPtr<UVTaskRunner> task_runner_;
  std::atomic<RuntimeDelegate*> runtime_{nullptr};
  std::atomic<bool> ended_{false};

  std::mutex mutex_;  // Of all that follows.
  EdgeInsets insets_;
  std::set<int32_t> ready_windows_;  // On their way to the host's script.
  int32_t next_load_ = 0;
  std::unordered_map<int32_t, Loaded> loads_;
  int64_t next_request_ = 1;
  std::unordered_map<int64_t, HttpDone> requests_;
};

}  // namespace tarnwell
