#pragma once

#include <functional>
#include <mutex>

namespace engine {

// Whether the graphics device must be left alone. Who asks does so through a handler, during which
// the answer stays true. Any thread.
class SyncSwitch {
 public:
  struct Handlers {
    std::function<void()> when_set = [] {};
    std::function<void()> when_clear = [] {};
  };

  explicit SyncSwitch(bool is_set = false) : is_set_(is_set) {}

  void Execute(const Handlers& handlers) const {
    const std::lock_guard lock(mutex_);
    is_set_ ? handlers.when_set() : handlers.when_clear();
  }
  void SetSwitch(bool is_set) {
    const std::lock_guard lock(mutex_);
    is_set_ = is_set;
  }

 private:
  mutable std::mutex mutex_;
  bool is_set_;
};

}  // namespace engine
