#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "tarnwell/animation/worklet/shared_items/shareable_value.h"
#include "tarnwell/base/callback_list.h"
#include "tarnwell/base/task_runner.h"
#include "tarnwell/base/weak_ptr.h"

namespace tarnwell {

// All that one write sets off at once: mappers and getters, which write further values. UI thread.
class Cascade {
 public:
  Cascade();
  ~Cascade() { --depth_; }
  Cascade(const Cascade&) = delete;
  Cascade& operator=(const Cascade&) = delete;

  // Those of one mapper or getter.
  class Runs {
   public:
    void Begin();
    void End() { is_running_ = false; }
    // One that changes its own input would never end.
    bool IsRunning() const { return is_running_; }
    // Ten that change each other's inputs would go on for years. To be asked at each change.
    bool AreEndless() const;
    // Whether that was so in the last one.
    bool WereEndless() const { return cascade_ == endless_; }

   private:
    bool is_running_ = false;
    uint64_t cascade_ = 0;  // The last one.
    int count_ = 0;         // In that cascade.
  };

 private:
  static thread_local int depth_;
  static thread_local uint64_t current_, endless_;
  static thread_local bool has_cycle_;
};

// Computes a value from others whenever one of them changes.
struct MutableWatcher {
  binding::ScriptFunctionPtr getter;
  std::vector<base::Subscription> subscriptions;
  Cascade::Runs runs{};
};

// A value that a page and its worklets share: both read and write it, the UI thread hears of it.
class MutableValue : public base::RefCountedThreadSafe<MutableValue> {
 public:
  explicit MutableValue(base::RefPtr<base::TaskRunner> ui_runner)
      : ui_runner_(std::move(ui_runner)), value_(base::MakeRefCounted<ShareableValue>()) {}

  // --- Any thread ---

  SharedValue Get() const;
  void Set(SharedValue value);
  std::atomic<std::optional<int32_t>> window_id{};
  base::WeakPtr<MutableValue> GetWeakPtr() { return weak_factory_.GetWeakPtr(this); }

  // --- UI thread ---

  [[nodiscard]] base::Subscription AddListener(base::Closure listener) {
    return listeners_.Add(std::move(listener));
  }
  binding::ScriptFunctionPtr animation;  // Whatever a worklet gave to keep.
  std::unique_ptr<MutableWatcher> watcher;

 private:
  base::WeakPtrFactory weak_factory_;
  const base::RefPtr<base::TaskRunner> ui_runner_;
  base::CallbackList<> listeners_;
  mutable std::mutex mutex_;  // For the exchange of the pointer alone.
  SharedValue value_;
};

}  // namespace tarnwell
