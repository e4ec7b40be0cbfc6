#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace engine {

// Whether the graphics device may be used. Who asks does so through a handler, during which the
// answer stays true. Any thread.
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

// Takes what is slow to free, from any thread, until the IO thread drains it.
class UnrefQueue {
 public:
  void Unref(std::shared_ptr<const void> object) {
    const std::lock_guard lock(mutex_);
    objects_.push_back(std::move(object));
  }
  void Drain() {
    std::vector<std::shared_ptr<const void>> objects;
    {
      const std::lock_guard lock(mutex_);
      objects.swap(objects_);
    }
  }

 private:
  std::mutex mutex_;
  std::vector<std::shared_ptr<const void>> objects_;
};

// What all windows share for loading images.
struct IOManager {
  UnrefQueue unref_queue;
  SyncSwitch gpu_disabled;
};

}  // namespace engine
