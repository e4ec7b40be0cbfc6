#include "tarnwell/runtime/http_client.h"

#include <atomic>
#include <chrono>

#include "tarnwell/base/answer.h"
#include "tarnwell/base/logging.h"
#include "tarnwell/renderer/handles.h"
#include "tarnwell/renderer/window.h"
#include "tarnwell/runtime/runtime.h"

namespace tarnwell {
namespace {

constexpr size_t kPlaces = 9;
constexpr std::chrono::seconds kPatience{4};

std::shared_ptr<const BufferWrap> Copy(ByteSpan bytes) {
  const auto copy = std::make_shared<const std::vector<uint8_t>>(bytes.begin(), bytes.end());
  return BufferWrap::CreateWithoutCopy(*copy, copy);
}

}  // namespace

std::optional<uint32_t> HttpClient::Request(std::string url, std::weak_ptr<Window> window,
                                            Done done, base::Closure late) {
  static std::atomic<uint32_t> last_id{0};  // Of all clients.
  uint32_t id;
  {
    std::lock_guard lock(mutex_);
    if (exiting_) {
      TARNWELL_LOG(kWarning) << "http client is exiting. request will be ignored.";
      return std::nullopt;
    }
    id = ++last_id;
    waiting_.emplace(id,
                     std::make_shared<const RequestContext>(id, std::move(url), std::move(window),
                                                            std::move(done), std::move(late)));
  }
  StartWaiting();
  return id;
}

// One loop at a time: a request that is answered at once comes back here, and thousands may wait.
void HttpClient::StartWaiting() {
  std::unique_lock lock(mutex_);
  if (is_starting_) return;
  is_starting_ = true;
  while (!exiting_ && running_.size() - late_.size() < kPlaces && !waiting_.empty()) {
    const ContextPtr request = waiting_.begin()->second;
    running_.insert(waiting_.extract(waiting_.begin()));
    lock.unlock();
    Start(request);
    ui_runner_->PostDelayedTask(
        [weak = weak_from_this(), id = request->id] {
          if (const auto client = weak.lock()) client->LetOthersPass(id);
        },
        kPatience);
    lock.lock();
  }
  is_starting_ = false;
}

void HttpClient::LetOthersPass(uint32_t id) {
  ContextPtr request;
  {
    std::lock_guard lock(mutex_);
    const auto found = running_.find(id);
    if (found == running_.end()) return;
    late_.insert(id);
    request = found->second;
  }
  StartWaiting();
  if (request->late) request->late();
}

HttpClient::ContextPtr HttpClient::TakeRunning(uint32_t id) {
  const auto request = running_.extract(id);
  late_.erase(id);
  return request ? request.mapped() : nullptr;
}

void HttpClient::InvokeCallback(uint32_t id, std::shared_ptr<const BufferWrap> body) {
  ContextPtr request;
  {
    std::lock_guard lock(mutex_);
    if (exiting_) {
      TARNWELL_LOG(kInfo) << "http client is exiting. response will be ignored.";
      return;
    }
    request = TakeRunning(id);
  }
  if (!request) return;
  request->done(std::move(body));
  StartWaiting();
}

void HttpClient::CancelRequest(uint32_t id) {
  decltype(waiting_)::node_type waiting;  // Goes when the lock has gone.
  ContextPtr running;
  {
    std::lock_guard lock(mutex_);
    waiting = waiting_.extract(id);
    running = TakeRunning(id);
  }
  if (!running) return;
  Cancel(running);
  StartWaiting();
}

void HttpClient::CancelAllRequests() {
  decltype(running_) waiting, running;
  {
    std::lock_guard lock(mutex_);
    exiting_ = true;
    std::swap(waiting, waiting_);
    std::swap(running, running_);
    late_.clear();
  }
  for (const auto& [id, request] : running) Cancel(request);
}

std::vector<HttpClient::ContextPtr> HttpClient::running() const {
  std::vector<ContextPtr> requests;
  std::lock_guard lock(mutex_);
  for (const auto& [id, request] : running_) requests.push_back(request);
  return requests;
}

// --- Through the host ---

void HttpClientImpl::Start(const ContextPtr& request) {
  config_->send(
      request->url, {{"User-Agent", config_->user_agent}, {"Referer", config_->referer}},
      [weak = weak_from_this(), id = request->id](std::shared_ptr<const BufferWrap> body) {
        const auto client = std::static_pointer_cast<HttpClientImpl>(weak.lock());
        if (client) client->InvokeCallback(id, body ? std::move(body) : Copy({}));
      });
}

// --- Through the framework ---

void HttpClientDartImpl::Start(const ContextPtr& request) {
  // Untold when the window has gone, even before it was ready.
  const base::Answer<bool> told([weak = weak_from_this(), id = request->id](bool was_told) {
    const auto client = std::static_pointer_cast<HttpClientDartImpl>(weak.lock());
    if (client && !was_told) client->InvokeCallback(id, Copy({}));
  });
  base::TaskRunner::RunNowOrPostTask(ui_runner_, [request, told] {
    const auto window = request->window.lock();
    if (!window) return;
    window->RunInIsolate([request, told](Window& window) {
      window.data()->slots.Call<Slot::kHttpRequest>(request->id, request->url,
                                                    ResponseFromDartHandler);
      told(true);
    });
  });
}

void HttpClientDartImpl::Cancel(const ContextPtr& request) {
  base::TaskRunner::RunNowOrPostTask(ui_runner_, [request] {
    const auto window = request->window.lock();
    if (!window) return;
    window->RunInIsolate([id = request->id](Window& window) {
      window.data()->slots.Call<Slot::kHttpCancelRequest>(id);
    });
  });
}

void HttpClientDartImpl::ForgetClosedWindows() {
  for (const ContextPtr& request : running()) {
    if (request->window.expired()) InvokeCallback(request->id, Copy({}));
  }
}

void HttpClientDartImpl::ResponseFromDartHandler(RuntimeHandle* handle, uint32_t id,
                                                 ByteSpan body) {
  const auto runtime = handle ? handle->runtime.Lock() : nullptr;
  if (!runtime) return;
  const auto client = std::dynamic_pointer_cast<HttpClientDartImpl>(runtime->GetHttpClient());
  if (client) client->InvokeCallback(id, Copy(body));
}

}  // namespace tarnwell
