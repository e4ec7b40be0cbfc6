/*
 * Carries the renderer's wishes to the host's script and the answers back. Nearly everything goes
 * through Tell(), which changes to the scripts' thread and calls call_host_ there. Asynchronous
 * loads and requests leave their completion in a map under a number; the script answers with that
 * number, and taking the entry out makes sure that it runs at most once. LoadResource() is
 * different: its caller waits for the bytes. After End() neither way calls the script.
 */
#include "tarnwell/platform/devtools/embedder_devtools.h"

#include <filesystem>
#include <utility>

#include "tarnwell/base/host_thread_wait.h"
#include "tarnwell/base/logging.h"
#include "tarnwell/platform/devtools/devtools_v8_engine.h"
#include "tarnwell/runtime/http_client.h"
#include "tarnwell/runtime/runtime_delegate.h"

namespace tarnwell {

using binding::PlainJSValue;

void EmbedderDevtools::Tell(HostCallback callback, std::optional<PlainJSValue> argument,
                            base::Closure unheard) {
  base::TaskRunner::RunNowOrPostTask(
      task_runner_, [this, callback, argument = std::move(argument), unheard = std::move(unheard)] {
        if (ended_) return;
        // Posted, not called, so a completion doesn't run inside the function that asked for it.
        // Once ended_ is set, it isn't called at all.
        if (!call_host_(callback, argument) && unheard) task_runner_->PostTask(unheard);
      });
}

// --- The scripts' thread ---

void EmbedderDevtools::InitializeTaskRunner() {
  // Tell() and all the posting functions use this runner, so this has to come before them.
  task_runner_ = base::MakeRefCounted<UVTaskRunner>(loop_);
}

void EmbedderDevtools::PostTaskForTime(base::Closure task, int64_t microseconds) {
  // A moment, counted from the clock's zero, where PostDelayedTask() takes a span from now.
  task_runner_->PostTaskForTime(std::move(task),
                                base::TimePoint() + std::chrono::microseconds(microseconds));
}

void EmbedderDevtools::PostDelayedTask(base::Closure task, int64_t microseconds) {
  task_runner_->PostDelayedTask(std::move(task), std::chrono::microseconds(microseconds));
}

std::shared_ptr<Engine> EmbedderDevtools::CreateEngine(const TaskRunners& task_runners) {
  return std::make_shared<DevtoolsV8Engine>(task_runners);
}

// --- Files and requests ---

std::shared_ptr<const BufferWrap> EmbedderDevtools::LoadResource(const std::string& path) {
  // The closure shares this slot, so it can still write there if the wait has ended without it.
  auto bytes = std::make_shared<std::shared_ptr<const BufferWrap>>();
  const bool has_run = base::HostThreadWait::Run([this, path, bytes] {
    if (ended_) return;
    *bytes = call_host_(HostCallback::kLoadResource, PlainJSValue::Object{{"path", path}})
                 .value_or(nullptr);
  });
  // Null stands for every failure: no run, no function, an exception or an answer that isn't
  // bytes.
  return has_run ? *bytes : nullptr;
}

void EmbedderDevtools::LoadResourceAsync(const std::string& path, Loaded done) {
  int32_t id;
  {
    // Stored before Tell(), which on the scripts' thread calls the script at once, and that may
    // answer within the call. The lock must be gone by then, because the answer takes the same
    // mutex.
    std::lock_guard lock(mutex_);
    id = next_load_++;
    loads_[id] = std::move(done);
  }
  Tell(HostCallback::kLoadResourceAsync, PlainJSValue::Object{{"path", path}, {"request_id", id}},
       [this, id] { NotifyResourceLoad(id, nullptr); });
}

void EmbedderDevtools::NotifyResourceLoad(int32_t request_id,
                                          std::shared_ptr<const BufferWrap> bytes) {
  const size_t length = bytes ? bytes->bytes().size() : 0;
  TARNWELL_LOG(kInfo) << "NotifyResourceLoad request_id:" << request_id
                      << ", data_length:" << length;
  std::unique_lock lock(mutex_);
  // A second answer, or `unheard` after a script that answered and then threw, finds nothing here.
  const auto load = loads_.extract(request_id);
  // The completion may start another load, which would lock mutex_ again.
  lock.unlock();
  // Empty bytes count as a failure: a length of 0 gives -1, just as null does.
  if (!load.empty()) load.mapped()(length > 0 ? 0 : -1, std::move(bytes));
}

void EmbedderDevtools::SendHttpRequest(const std::string& url, HttpDone done) {
  int64_t id;
  {
    std::lock_guard lock(mutex_);
    id = next_request_++;
    requests_[id] = std::move(done);
  }
  Tell(HostCallback::kHttpRequest, PlainJSValue::Object{{"request_id", id}, {"url", url}},
       [this, id] { NotifyHttpRequestComplete(id, nullptr); });
}

void EmbedderDevtools::NotifyHttpRequestComplete(int64_t request_id,
                                                 std::shared_ptr<const BufferWrap> body) {
  std::unique_lock lock(mutex_);
  const auto request = requests_.extract(request_id);
  lock.unlock();
  // Unlike a load, a request passes an empty body on as it is; only null tells that there was
  // none.
  if (!request.empty()) request.mapped()(std::move(body));
}

std::string EmbedderDevtools::GetCacheDir() {
  return (std::filesystem::temp_directory_path() / "tarnwell_disk_cache").string();
}

// --- What the host is told ---

void EmbedderDevtools::OnBootstrapDone(RuntimeDelegate& runtime) {
  TARNWELL_LOG(kInfo) << "TarnwellShell BootstrapDone\n";
  auto config = std::make_shared<HttpClientConfig>();
  config->enable = true;
  config->send = [this](const std::string& url, const auto& /*headers*/, HttpDone done) {
    SendHttpRequest(url, std::move(done));
  };
  runtime.SetCronetConfig(std::move(config));
  // Set before the script hears of it, so that DestroyWindow() finds a runtime from then on.
  runtime_ = &runtime;
  Tell(HostCallback::kBootstrapDone, std::nullopt);
}

// Reaches only windows that become ready later; those that are ready keep what they got.
void EmbedderDevtools::SetSafeAreaInsets(EdgeInsets insets) {
  std::lock_guard lock(mutex_);
  insets_ = insets;
}

void EmbedderDevtools::NotifyWindowReady(int32_t window_id) {
  std::unique_lock lock(mutex_);
  // Inserted before HasClosed() is asked. If the window is destroyed later, DestroyWindow() takes
  // the id out; if it was destroyed earlier, the check below does.
  ready_windows_.insert(window_id);
  // Copied, so that the runtime is called without the lock.
  const EdgeInsets insets = insets_;
  lock.unlock();
  if (RuntimeDelegate* runtime = runtime_) {
    runtime->SetSafeareaInsetsForWindow(window_id, insets.left, insets.top, insets.right,
                                        insets.bottom);
    // The host may have closed it meanwhile, and opened another one with its id.
    if (runtime->HasClosed(window_id)) {
      TakeReadyWindow(window_id);
      return;
    }
  }
  // Windows are destroyed on the scripts' thread too, so none can go between taking the id and
  // telling the host. An id that is gone by then is passed over silently.
  task_runner_->PostTask([this, window_id] {
    if (TakeReadyWindow(window_id)) Tell(HostCallback::kWindowReady, window_id);
  });
}

bool EmbedderDevtools::TakeReadyWindow(int32_t window_id) {
  std::lock_guard lock(mutex_);
  return ready_windows_.erase(window_id) > 0;
}

void EmbedderDevtools::NotifyWindowDestroy(int32_t window_id) {
  TARNWELL_LOG(kInfo) << "NotifyWindowDestroy: " << window_id;
}

void EmbedderDevtools::NotifyRouteDone(int32_t window_id) {
  Tell(HostCallback::kRouteDone, window_id);
}

void EmbedderDevtools::NavigateBack(int32_t window_id, int32_t page_id) {
  Tell(HostCallback::kNavigateBack,
       PlainJSValue::Object{{"window_id", window_id}, {"page_id", page_id}});
}

void EmbedderDevtools::NavigateBackDone(int32_t window_id, int32_t page_id) {
  Tell(HostCallback::kNavigateBackDone,
       PlainJSValue::Object{{"window_id", window_id}, {"page_id", page_id}});
}

}  // namespace tarnwell
