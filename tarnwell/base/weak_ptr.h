#pragma once

#include <atomic>
#include <concepts>
#include <cstdint>
#include <utility>

#include "tarnwell/base/ref_counted.h"

// Weak references to reference-counted objects: they don't keep the object alive, and turn into a
// RefPtr on any thread as long as it is.
//
//   class Widget : public base::RefCountedThreadSafe<Widget> {
//    public:
//     base::WeakPtr<Widget> GetWeakPtr() { return weak_factory_.GetWeakPtr(this); }
//    private:
//     base::WeakPtrFactory weak_factory_;
//   };
//   runner->PostTask([weak = widget->GetWeakPtr()] {
//     if (auto widget = weak.Lock()) widget->Update();
//   });
namespace tarnwell::base {

namespace internal {

// Outlives the object, so that weak pointers can ask about it.
class WeakFlag : public RefCountedThreadSafe<WeakFlag> {
 public:
  // Until EndLock the object's memory stays, whatever the answer is.
  bool BeginLock() {
    return (state_.fetch_add(kReader, std::memory_order_acq_rel) & kInvalidated) == 0;
  }
  void EndLock() { state_.fetch_sub(kReader, std::memory_order_release); }

  // Returns when no reader can touch the object any more.
  void Invalidate();

 private:
  static constexpr uint32_t kInvalidated = 1;
  static constexpr uint32_t kReader = 2;

  std::atomic<uint32_t> state_{0};
};

}  // namespace internal

template <typename T>
class WeakPtr {
 public:
  WeakPtr() = default;

  template <typename U>
  requires std::convertible_to<U*, T*> WeakPtr(const WeakPtr<U>& other)
      : object_(other.object_), flag_(other.flag_) {}

  // Null when the object is gone or going.
  RefPtr<T> Lock() const {
    if (!flag_) return nullptr;
    bool locked = flag_->BeginLock() && object_ && object_->TryRef();
    flag_->EndLock();
    return locked ? AdoptRef(object_) : nullptr;
  }

 private:
  template <typename U>
  friend class WeakPtr;
  friend class WeakPtrFactory;

  WeakPtr(T* object, RefPtr<internal::WeakFlag> flag) : object_(object), flag_(std::move(flag)) {}

  T* object_ = nullptr;
  RefPtr<internal::WeakFlag> flag_;
};

// A member of the observed object. A derived class may use the factory of its base.
class WeakPtrFactory {
 public:
  WeakPtrFactory() = default;
  // A copied object is observed on its own.
  WeakPtrFactory(const WeakPtrFactory&) {}
  WeakPtrFactory& operator=(const WeakPtrFactory&) { return *this; }
  ~WeakPtrFactory() { flag_->Invalidate(); }

  template <typename T>
  WeakPtr<T> GetWeakPtr(T* owner) const {
    return WeakPtr<T>(owner, flag_);
  }

 private:
  RefPtr<internal::WeakFlag> flag_ = MakeRefCounted<internal::WeakFlag>();
};

}  // namespace tarnwell::base
