#pragma once

// Memory for what lists and boxes hold (css/base/array.h).
//
// A sheet is built in one go and freed in one go, and consists of many small blocks. While a
// SheetMemory exists, its thread cuts them off large chunks one after the other, which is faster
// than a trip to the system's heap for each and keeps neighbours together. A chunk is freed with
// its last block, on whatever thread that is. All other blocks come from the heap on their own, so
// that none of them holds a chunk.

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>

namespace bo {

class SheetMemory {
 public:
  SheetMemory() : outer_(std::exchange(current_, this)) {}
  SheetMemory(const SheetMemory&) = delete;
  SheetMemory& operator=(const SheetMemory&) = delete;
  ~SheetMemory() {
    current_ = outer_;
    if (chunk_) chunk_->drop();
  }

  // Blocks are aligned for pointers and 64-bit numbers.
  static void* allocate(size_t size) {
    if (size > SIZE_MAX / 2) throw std::bad_alloc();
    const size_t whole_size = (sizeof(Block) + size + alignof(Block) - 1) & -alignof(Block);
    const bool cut = current_ && whole_size <= kLargestCut;
    Block* const block = cut ? current_->cut(whole_size) : new (get(whole_size)) Block{nullptr};
    return block + 1;
  }
  static void free(void* memory) {
    if (!memory) return;
    Block* const block = static_cast<Block*>(memory) - 1;
    if (block->chunk) {
      block->chunk->drop();
    } else {
      std::free(block);
    }
  }
  // Changes the size of a block, which may be null; what fits stays in it. Large blocks are left to
  // the heap, which rarely has to copy them: some lists grow item by item.
  static void* reallocate(void* memory, size_t old_size, size_t size) {
    if (size > SIZE_MAX / 2) throw std::bad_alloc();
    if (old_size > kLargestCut && size > kLargestCut) {  // never cut off a chunk
      void* const block = std::realloc(static_cast<Block*>(memory) - 1, sizeof(Block) + size);
      if (!block) throw std::bad_alloc();
      return static_cast<Block*>(block) + 1;
    }
    void* const result = size ? allocate(size) : nullptr;
    if (const size_t kept = std::min(old_size, size)) std::memcpy(result, memory, kept);
    free(memory);
    return result;
  }

 private:
#if defined(__SANITIZE_ADDRESS__) || defined(__clang__)
  // The sanitizers watch blocks of the heap, so each cut gets a chunk of its own. Clang builds the
  // fuzz targets only.
  static constexpr size_t kChunkSize = 0;
#else
  static constexpr size_t kChunkSize = 1 << 16;
#endif
  static constexpr size_t kLargestCut = 1 << 13;

  struct Chunk {
    // The blocks in use, and the SheetMemory that still cuts from the chunk.
    std::atomic<size_t> users = 1;

    void drop() {
      if (users.fetch_sub(1, std::memory_order_acq_rel) == 1) std::free(this);
    }
  };
  // What stands in front of each block: the chunk that it was cut from, if any.
  struct Block {
    Chunk* chunk;
  };

  static void* get(size_t size) {
    void* const memory = std::malloc(size);
    if (!memory) throw std::bad_alloc();
    return memory;
  }

  Block* cut(size_t size) {
    if (size > left_) start_chunk(std::max(size, kChunkSize));
    chunk_->users.fetch_add(1, std::memory_order_relaxed);
    left_ -= size;
    return new (std::exchange(next_, next_ + size)) Block{chunk_};
  }
  void start_chunk(size_t size) {
    Chunk* const chunk = new (get(sizeof(Chunk) + size)) Chunk;
    if (chunk_) chunk_->drop();
    chunk_ = chunk;
    next_ = reinterpret_cast<std::byte*>(chunk + 1);
    left_ = size;
  }

  static inline constinit thread_local SheetMemory* current_ = nullptr;

  SheetMemory* outer_;
  Chunk* chunk_ = nullptr;
  std::byte* next_ = nullptr;
  size_t left_ = 0;
};

}  // namespace bo
