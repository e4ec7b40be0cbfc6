/*
 * Keeps a shared value behind a lock and tells its listeners of each write on the UI thread. A
 * write that a listener makes there falls into the cascade that is already open, so all the runs
 * it leads to count towards one limit.
 */
#include "tarnwell/animation/worklet/shared_items/mutable_value.h"

#include <utility>

#include "tarnwell/base/logging.h"

namespace tarnwell {

thread_local int Cascade::depth_ = 0;
thread_local uint64_t Cascade::current_ = 0;
// No cascade gets this number, so a fresh Runs, whose cascade_ is 0, doesn't pass for an endless
// one.
thread_local uint64_t Cascade::endless_ = UINT64_MAX;
thread_local bool Cascade::has_cycle_ = false;

Cascade::Cascade() {
  if (depth_++ > 0) return;
  ++current_;
  has_cycle_ = false;
}

void Cascade::Runs::Begin() {
  is_running_ = true;
  if (std::exchange(cascade_, current_) != current_) count_ = 0;
  ++count_;
}

bool Cascade::Runs::AreEndless() const {
  constexpr int kMost = 100;
  has_cycle_ |= is_running_;  // Without one it may be a loop that writes a value many times.
  if (!has_cycle_ || cascade_ != current_ || count_ < kMost) return false;
  if (std::exchange(endless_, current_) != current_) {
    TARNWELL_LOG(kWarning) << "Worklets change each other's inputs without end: stopped after "
                           << kMost << " rounds";
  }
  return true;
}

const ShareableValue* FrozenObject::Find(std::string_view name) const {
  const auto atom = base::AtomString::FromUtf8(name);
  for (const auto& [key, value] : properties) {
    if (key == atom) return value.get();
  }
  return nullptr;
}

SharedValue MutableValue::Get() const {
  std::lock_guard lock(mutex_);
  return value_;
}

void MutableValue::Set(SharedValue value) {
  {
    std::lock_guard lock(mutex_);
    // The old value leaves in the parameter and is released after the lock, so its destructor
    // can't run under mutex_.
    std::swap(value_, value);
  }
  base::TaskRunner::RunNowOrPostTask(ui_runner_, [self = base::RefPtr<MutableValue>(this)] {
    const Cascade cascade;
    self->listeners_.Notify();
  });
}

}  // namespace tarnwell
