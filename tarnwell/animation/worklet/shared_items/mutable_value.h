#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "tarnwell/animation/worklet/shared_items/shareable_value.h"
#include "tarnwell/base/callback_list.h"
#include "tarnwell/base/task_runner.h"
#include "tarnwell/base/weak_ptr.h"

namespace tarnwell {

// Computes a value from others whenever one of them changes.
struct MutableWatcher {
  binding::ScriptFunctionPtr getter;
  std::vector<base::Subscription> subscriptions;
  bool is_running = false;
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
