#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>

#include "tarnwell/base/buffer_wrap.h"
#include "tarnwell/base/weak_ptr.h"

namespace tarnwell {

class Runtime;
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

// The requests of one runtime: nine are under way at a time, the others wait in their order. All
// that comes back is a body; an empty one if something went wrong. Any thread.
class HttpClient : public std::enable_shared_from_this<HttpClient> {
 public:
  using Done = HttpClientConfig::Done;

  virtual ~HttpClient() = default;
  HttpClient(const HttpClient&) = delete;
  HttpClient& operator=(const HttpClient&) = delete;

  // Answers the request's number, or nothing when the runtime is ending. `done` is called once, on
  // the thread that brings the body.
  std::optional<uint32_t> Request(std::string url, std::weak_ptr<Window> window, Done done);
  // `done` isn't called any more. If the request was under way, the next one starts.
  void CancelRequest(uint32_t id);
  // At the runtime's end: nothing is sent or answered any more.
  void CancelAllRequests();

  virtual int GetType() const = 0;

 protected:
  struct RequestContext {
    const uint32_t id;
    const std::string url;
    const std::weak_ptr<Window> window;
    Done done;
    bool started = false;
  };
  using ContextPtr = std::shared_ptr<RequestContext>;

  explicit HttpClient(base::WeakPtr<Runtime> runtime);

  // Without a lock, on the thread of Request or the UI thread.
  virtual void Send(const ContextPtr& request) = 0;
  virtual void Cancel(const ContextPtr& /*request*/) {}

  // The body has come: the place is free again. Of several answers the first counts.
  void Finish(uint32_t id, std::shared_ptr<const BufferWrap> body);

  const base::WeakPtr<Runtime> runtime_;

 private:
  static constexpr size_t kPlaces = 9;

  void StartWaiting();

  std::mutex mutex_;
  std::map<uint32_t, ContextPtr> requests_;
  size_t running_ = 0;
  bool exiting_ = false;
};

// Through the host.
class HttpClientImpl final : public HttpClient {
 public:
  HttpClientImpl(base::WeakPtr<Runtime> runtime, std::shared_ptr<const HttpClientConfig> config);
  int GetType() const override { return 1; }

 private:
  void Send(const ContextPtr& request) override;

  const std::shared_ptr<const HttpClientConfig> config_;
};

// Through the framework of the window that asks.
class HttpClientDartImpl final : public HttpClient {
 public:
  explicit HttpClientDartImpl(base::WeakPtr<Runtime> runtime);
  int GetType() const override { return 2; }

  // The framework's answer.
  void OnResponse(uint32_t id, std::span<const uint8_t> body);

 private:
  void Send(const ContextPtr& request) override;
  void Cancel(const ContextPtr& request) override;
};

}  // namespace tarnwell
