#include "tarnwell/animation/worklet/shared_items/mutable_value.h"

#include <utility>

namespace tarnwell {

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
    std::swap(value_, value);
  }
  base::TaskRunner::RunNowOrPostTask(
      ui_runner_, [self = base::RefPtr<MutableValue>(this)] { self->listeners_.Notify(); });
}

}  // namespace tarnwell
