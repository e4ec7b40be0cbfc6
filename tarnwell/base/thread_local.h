#pragma once

#include <pthread.h>

#include <cstdint>
#include <memory>

// Objects that exist once per thread and are deleted when their thread ends. Slots are static
// objects; their keys live as long as the process, because threads may outlast static destruction.
namespace tarnwell::base {

namespace internal {

using DestroyFunction = void (*)(void*);

// A slot with a key of its own.
class ThreadLocalPointer {
 public:
  explicit ThreadLocalPointer(DestroyFunction destroy);
  void* get() const { return pthread_getspecific(key_); }
  void set(void* value) const;

 private:
  pthread_key_t key_;
};

// One of a few slots that share a key: the number of keys in a process is limited, and the host has
// its own.
class SharedThreadLocalPointer {
 public:
  explicit SharedThreadLocalPointer(DestroyFunction destroy);
  void* get() const;
  void set(void* value) const;

 private:
  const DestroyFunction destroy_;
  const uint8_t index_;
};

}  // namespace internal

template <typename T, typename Pointer>
class BasicThreadLocalUniquePtr {
 public:
  BasicThreadLocalUniquePtr() : pointer_([](void* value) { delete static_cast<T*>(value); }) {}

  // Of the calling thread.
  T* get() const { return static_cast<T*>(pointer_.get()); }

  void reset(std::unique_ptr<T> value) const {
    std::unique_ptr<T> previous(get());
    pointer_.set(value.release());
  }

 private:
  const Pointer pointer_;
};

template <typename T>
using ThreadLocalUniquePtr = BasicThreadLocalUniquePtr<T, internal::ThreadLocalPointer>;
template <typename T>
using SharedThreadLocalUniquePtr = BasicThreadLocalUniquePtr<T, internal::SharedThreadLocalPointer>;

}  // namespace tarnwell::base
