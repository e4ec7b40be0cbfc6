#pragma once
// Memory for the arrays of one run of a layout algorithm. Runs nest, so it is given back like a
// stack.

#include <algorithm>
#include <cstddef>
#include <memory>
#include <new>
#include <span>
#include <type_traits>
#include <vector>

namespace bo::layout {

class Arena {
 public:
  // Gives everything back that was taken since it was made.
  class Scope {
   public:
    explicit Scope(Arena& arena) : arena_(arena), block_(arena.block_), used_(arena.used_) {}
    ~Scope() {
      arena_.block_ = block_;
      arena_.used_ = used_;
    }
    Scope(const Scope&) = delete;
    Scope& operator=(const Scope&) = delete;

   private:
    Arena& arena_;
    const size_t block_;
    const size_t used_;
  };

  template <class T>
  std::span<T> make(size_t count) {
    static_assert(std::is_trivially_destructible_v<T> && alignof(T) <= alignof(std::max_align_t));
    if (count == 0) return {};
    T* const first = reinterpret_cast<T*>(take(count * sizeof(T)));
    std::uninitialized_default_construct_n(first, count);
    return {first, count};
  }

 private:
  struct Block {
    std::unique_ptr<std::byte[]> bytes;
    size_t size;
  };

  std::byte* take(size_t size) {
    constexpr size_t kAlign = alignof(std::max_align_t);
    size = (size + kAlign - 1) / kAlign * kAlign;
    while (block_ < blocks_.size() && blocks_[block_].size - used_ < size) {
      ++block_;
      used_ = 0;
    }
    if (block_ == blocks_.size()) {
      const size_t block_size = std::max(size, kSmallestBlock << std::min<size_t>(block_, 8));
      blocks_.push_back({std::make_unique_for_overwrite<std::byte[]>(block_size), block_size});
    }
    used_ += size;
    return blocks_[block_].bytes.get() + used_ - size;
  }

  static constexpr size_t kSmallestBlock = 4096;
  std::vector<Block> blocks_;
  size_t block_ = 0;  // the block in use, and how much of it
  size_t used_ = 0;
};

}  // namespace bo::layout
