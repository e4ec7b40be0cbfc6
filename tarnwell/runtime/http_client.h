#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "tarnwell/base/buffer_wrap.h"
#include "tarnwell/base/closure.h"
#include "tarnwell/base/task_runner.h"
#include "tarnwell/renderer/ffi_types.h"

namespace tarnwell {

class Window;

// Set by a host that sends requests itself.
struct HttpClientConfig {
  using Done = std::function<void(std::shared_ptr<const BufferWrap> body)>;

  bool enable = false;
  std::string text{};  // The host's own.
  std::string user_agent{}, referer{};
  // Any thread. `done` may be called on any thread, or never.
  std::function<void(const std::string& url, const std::map<std::string, std::string>& headers,
                     Done done)>
      send{};
};

// The requests of one runtime: nine are under way at a time, the others wait in their order. Hosts
// may forget one, so after four seconds it lets them pass; its body still counts when it comes. All
// that comes back is a body; an empty one if something went wrong. Any thread.
class HttpClient : public std::enable_shared_from_this<HttpClient> {
 public:
  using Done = HttpClientConfig::Done;

  explicit HttpClient(base::RefPtr<base::TaskRunner> ui_runner)
      : ui_runner_(std::move(ui_runner)) {}
  virtual ~HttpClient() = default;

  // Answers the request's number, or nothing when the runtime is ending. `done` is called once, on
  // the thread that brings the body; `late`, if there is one, on the UI thread after those seconds.
  std::optional<uint32_t> Request(std::string url, std::weak_ptr<Window> window, Done done,
                                  base::Closure late = nullptr);
  // `done` isn't called any more. If the request was under way, the next one starts.
  void CancelRequest(uint32_t id);

  // At the runtime's end: nothing is sent or answered any more. UI thread.
  void CancelAllRequests();
  // Windows have gone that may have been asked.
  virtual void ForgetClosedWindows() {}
  virtual int GetType() const = 0;

 protected:
  struct RequestContext {
    const uint32_t id;
    const std::string url;
    const std::weak_ptr<Window> window;
    const Done done;
    const base::Closure late;
  };
  using ContextPtr = std::shared_ptr<const RequestContext>;

  // Sends a request on its way, without a lock.
  virtual void Start(const ContextPtr& request) = 0;
  virtual void Cancel(const ContextPtr& /*request*/) {}

  // The body has come, and the place is free again. Of several answers the first counts.
  void InvokeCallback(uint32_t id, std::shared_ptr<const BufferWrap> body);
  std::vector<ContextPtr> running() const;

  const base::RefPtr<base::TaskRunner> ui_runner_;

 private:
  void StartWaiting();
  void LetOthersPass(uint32_t id);
  ContextPtr TakeRunning(uint32_t id);  // Null if it isn't.

  mutable std::mutex mutex_;
  std::map<uint32_t, ContextPtr> waiting_, running_;
  std::set<uint32_t> late_;  // Those of running_ that others may pass.
  bool is_starting_ = false, exiting_ = false;
};

// Through the host.
class HttpClientImpl final : public HttpClient {
 public:
  HttpClientImpl(base::RefPtr<base::TaskRunner> ui_runner,
                 std::shared_ptr<const HttpClientConfig> config)
      : HttpClient(std::move(ui_runner)), config_(std::move(config)) {}
  int GetType() const override { return 1; }

 private:
  void Start(const ContextPtr& request) override;

  const std::shared_ptr<const HttpClientConfig> config_;
};

// Through the framework of the window that asks.
class HttpClientDartImpl final : public HttpClient {
 public:
  using HttpClient::HttpClient;
  int GetType() const override { return 2; }
  void ForgetClosedWindows() override;

 private:
  void Start(const ContextPtr& request) override;
  void Cancel(const ContextPtr& request) override;
  static void ResponseFromDartHandler(RuntimeHandle* runtime, uint32_t id, ByteSpan body);
};

}  // namespace tarnwell
