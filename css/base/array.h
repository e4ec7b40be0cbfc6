#pragma once

// Owning containers with a fixed layout: other components read them in place.
//
// Every type of this engine that is stored in them keeps one promise, which makes moving cheap: its
// all-zero bytes are a valid empty value that owns nothing, and its bytes may be moved in memory.

#include <algorithm>
#include <cassert>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <new>
#include <utility>
#include <vector>

#include "css/base/sheet_memory.h"

namespace bo {

// A sequence whose length is settled when it is made.
template <class T>
class Array {
 public:
  Array() = default;
  // `size` empty items.
  explicit Array(size_t size) { resize(size); }

  // The items [from, end) of a scratch list, which is cut back to `from`: lists under construction
  // can share one growing vector.
  static Array take(std::vector<T>& scratch, size_t from = 0) {
    Array result;
    result.reallocate(scratch.size() - from);
    std::uninitialized_move(scratch.begin() + from, scratch.end(), result.data_);
    scratch.erase(scratch.begin() + from, scratch.end());
    return result;
  }

  template <class... Items>
  static Array of(Items&&... items) {
    Array result;
    result.reallocate(sizeof...(items));
    result.size_ = 0;
    (result.construct_next(std::forward<Items>(items)), ...);
    return result;
  }

  Array(const Array& other) : Array() {
    reallocate(other.size());
    size_ = 0;
    for (const T& item : other) construct_next(item);
  }
  Array(Array&& other) noexcept
      : data_(std::exchange(other.data_, nullptr)), size_(std::exchange(other.size_, 0)) {}
  Array& operator=(Array other) noexcept {
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    return *this;
  }
  ~Array() {
    std::destroy_n(data_, size_);
    SheetMemory::free(data_);
  }

  // Keeps the items that still fit; new ones are empty.
  void resize(size_t size) {
    const size_t old_size = size_;
    if (size < old_size) std::destroy_n(data_ + size, old_size - size);
    reallocate(size);
    if (size > old_size) {
      std::memset(static_cast<void*>(data_ + old_size), 0, (size - old_size) * sizeof(T));
    }
  }

  size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  T* begin() { return data_; }
  T* end() { return data_ + size_; }
  const T* begin() const { return data_; }
  const T* end() const { return data_ + size_; }
  T& operator[](size_t i) {
    assert(i < size_);
    return data_[i];
  }
  const T& operator[](size_t i) const {
    assert(i < size_);
    return data_[i];
  }

 private:
  // Counts only what is complete, should the next item find no memory.
  template <class Item>
  void construct_next(Item&& item) {
    new (static_cast<void*>(data_ + size_)) T(std::forward<Item>(item));
    ++size_;
  }

  // Moves the items as bytes.
  void reallocate(size_t size) {
    if (size == size_) return;
    static_assert(alignof(T) <= alignof(void*));
    if (size > SIZE_MAX / sizeof(T)) throw std::bad_alloc();
    const size_t old_size = size_;
    size_ = std::min(size, old_size);  // what is left, should there be no memory
    data_ = static_cast<T*>(SheetMemory::reallocate(data_, old_size * sizeof(T), size * sizeof(T)));
    size_ = size;
  }

  T* data_ = nullptr;
  uint64_t size_ = 0;
};

// One value on the heap, copied with its owner. Null only after it was moved from.
template <class T>
class Box {
 public:
  Box() = default;
  Box(T value) : value_(new (SheetMemory::allocate(sizeof(T))) T(std::move(value))) {
    static_assert(alignof(T) <= alignof(void*));
  }
  Box(const Box& other) : Box() {
    if (other) *this = Box(T(*other));
  }
  Box(Box&& other) noexcept : value_(std::exchange(other.value_, nullptr)) {}
  Box& operator=(Box other) noexcept {
    std::swap(value_, other.value_);
    return *this;
  }
  ~Box() {
    if (value_) std::destroy_at(value_);
    SheetMemory::free(value_);
  }

  // An empty value, to be filled in place.
  T& emplace() { return *(*this = Box(T())).value_; }

  explicit operator bool() const { return value_ != nullptr; }
  T& operator*() { return *value_; }
  const T& operator*() const { return *value_; }
  T* operator->() { return value_; }
  const T* operator->() const { return value_; }

 private:
  T* value_ = nullptr;
};

}  // namespace bo
