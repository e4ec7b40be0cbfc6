#pragma once

#include <algorithm>
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

// Callbacks that come and go, on any thread:
//
//   base::CallbackList<bool> changed;
//   base::Subscription subscription = changed.Add([](bool enabled) { ... });
//   changed.Notify(true);
namespace tarnwell::base {

// Its end takes the callback out again.
class [[nodiscard]] Subscription {
 public:
  Subscription() = default;
  explicit Subscription(std::function<void()> cancel) : cancel_(std::move(cancel)) {}
  Subscription(Subscription&& other) noexcept : cancel_(std::exchange(other.cancel_, nullptr)) {}
  Subscription& operator=(Subscription&& other) noexcept {
    if (this != &other) {
      const Subscription before(std::exchange(cancel_, std::exchange(other.cancel_, nullptr)));
    }
    return *this;
  }
  ~Subscription() {
    if (cancel_) cancel_();
  }

 private:
  std::function<void()> cancel_;
};

template <typename... Arguments>
class CallbackList {
 public:
  using Callback = std::function<void(Arguments...)>;

  // May outlive the list.
  Subscription Add(Callback callback) {
    auto entry = std::make_shared<Entry>(std::move(callback));
    {
      std::lock_guard lock(state_->mutex);
      state_->entries.push_back(entry);
    }
    return Subscription([state = std::weak_ptr(state_), entry = std::move(entry)] {
      entry->active = false;
      if (const auto list = state.lock()) {
        std::lock_guard lock(list->mutex);
        std::erase(list->entries, entry);  // `entry` itself still owns the callback.
      }
    });
  }

  // In the order of adding, without a lock. Who comes during a round counts from the next one on,
  // who has left isn't called; but a callback that is running while another thread takes it out
  // goes on.
  void Notify(const std::type_identity_t<Arguments>&... arguments) const {
    std::vector<std::shared_ptr<Entry>> round;
    {
      std::lock_guard lock(state_->mutex);
      round = state_->entries;
    }
    for (const auto& entry : round) {
      if (entry->active) entry->callback(arguments...);
    }
  }

 private:
  struct Entry {
    explicit Entry(Callback callback) : callback(std::move(callback)) {}
    const Callback callback;
    std::atomic<bool> active{true};
  };
  struct State {
    std::mutex mutex;
    std::vector<std::shared_ptr<Entry>> entries;
  };

  const std::shared_ptr<State> state_ = std::make_shared<State>();
};

}  // namespace tarnwell::base
