#pragma once

#include <atomic>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <utility>

// Shared ownership of objects that several threads use. The count lies in the object, so a plain
// `this` can be turned into an owning reference at any time:
//
//   class Widget : public base::RefCountedThreadSafe<Widget> { ... };
//   base::RefPtr<Widget> widget = base::MakeRefCounted<Widget>(...);
//   base::RefPtr<Widget> self(this);
//
// The last reference destroys the object on the thread that drops it.
namespace tarnwell::base {

// T is the class that is deleted: give it a virtual destructor if others derive from it.
template <typename T>
class RefCountedThreadSafe {
 public:
  void Ref() const { ref_count_.fetch_add(1, std::memory_order_relaxed); }

  // Takes a reference unless the object is already being destroyed.
  bool TryRef() const {
    int32_t count = ref_count_.load(std::memory_order_relaxed);
    while (count != 0) {
      if (ref_count_.compare_exchange_weak(count, count + 1, std::memory_order_acquire,
                                           std::memory_order_relaxed)) {
        return true;
      }
    }
    return false;
  }

  void Release() const {
    if (DropRef()) delete static_cast<const T*>(this);
  }

  // Whether the caller's reference is the only one, so that it may change the object in place. What
  // other threads did with the object before they let it go has happened by then.
  bool HasOneRef() const { return ref_count_.load(std::memory_order_acquire) == 1; }

 protected:
  RefCountedThreadSafe() = default;
  // A copy is an object of its own: the count is never copied.
  RefCountedThreadSafe(const RefCountedThreadSafe&) {}
  RefCountedThreadSafe& operator=(const RefCountedThreadSafe&) { return *this; }
  ~RefCountedThreadSafe() = default;

  // Whether it was the last one. For a class that must not be destroyed just anywhere: its own
  // Release(), which RefPtr then uses, takes the object to the right thread.
  bool DropRef() const { return ref_count_.fetch_sub(1, std::memory_order_acq_rel) == 1; }

 private:
  mutable std::atomic<int32_t> ref_count_{1};  // The creator's reference.
};

template <typename T>
class RefPtr;
template <typename T>
[[nodiscard]] RefPtr<T> AdoptRef(T* object);

template <typename T>
class RefPtr {
 public:
  RefPtr() = default;
  RefPtr(std::nullptr_t) {}

  // Takes one more reference. A new object already has one: see AdoptRef and MakeRefCounted.
  explicit RefPtr(T* object) : object_(object) {
    if (object_) object_->Ref();
  }

  RefPtr(const RefPtr& other) : RefPtr(other.object_) {}
  RefPtr(RefPtr&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}

  template <typename U>
  requires std::convertible_to<U*, T*> RefPtr(const RefPtr<U>& other)
      : RefPtr(static_cast<T*>(other.get())) {}

  template <typename U>
  requires std::convertible_to<U*, T*> RefPtr(RefPtr<U>&& other)
  noexcept : object_(other.LeakRef()) {}

  ~RefPtr() {
    if (object_) object_->Release();
  }

  RefPtr& operator=(RefPtr other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }

  T* get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  explicit operator bool() const { return object_ != nullptr; }

  // Hands the reference to the caller, who gives it back with Release() or AdoptRef().
  [[nodiscard]] T* LeakRef() { return std::exchange(object_, nullptr); }

  template <typename U>
  bool operator==(const RefPtr<U>& other) const {
    return object_ == other.get();
  }
  bool operator==(const T* other) const { return object_ == other; }
  bool operator==(std::nullptr_t) const { return object_ == nullptr; }

 private:
  struct Adopt {};
  RefPtr(T* object, Adopt) : object_(object) {}
  friend RefPtr AdoptRef<T>(T* object);

  T* object_ = nullptr;
};

// Takes over a reference that the caller owns.
template <typename T>
[[nodiscard]] RefPtr<T> AdoptRef(T* object) {
  return RefPtr<T>(object, typename RefPtr<T>::Adopt());
}

template <typename T, typename... Args>
[[nodiscard]] RefPtr<T> MakeRefCounted(Args&&... args) {
  return AdoptRef(new T(std::forward<Args>(args)...));
}

}  // namespace tarnwell::base

template <typename T>
struct std::hash<tarnwell::base::RefPtr<T>> {
  size_t operator()(const tarnwell::base::RefPtr<T>& pointer) const {
    return std::hash<T*>()(pointer.get());
  }
};
