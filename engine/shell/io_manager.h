#pragma once

#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace engine {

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
};

}  // namespace engine
