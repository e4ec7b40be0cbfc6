#pragma once

// Memory for what lists and boxes hold (css/base/array.h).
//
// A sheet is built in one go and freed in one go, and consists of many small blocks. While a
// SheetMemory exists, its thread cuts them off large chunks one after the other, which is faster
// than a trip to the system's heap for each and keeps neighbours together. A chunk ends with its
// last block, on whatever thread that is. All other blocks come from the heap on their own, so that
// none of them holds a chunk.
//
// Whoever gives a SheetMemory a SheetChunks can end all that was built with it at once, without a
// look at the blocks.

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <new>
#include <utility>

namespace bo {

class SheetChunks;

class SheetMemory {
 public:
  explicit SheetMemory(SheetChunks* all = nullptr)
      : outer_(std::exchange(current_, this)), all_(kChunkSize ? all : nullptr) {}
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
    const bool cut = current_ && (whole_size <= kLargestCut || current_->all_);
    Block* const block = cut ? current_->cut(whole_size) : new (get(whole_size)) Block{nullptr};
    return block + 1;
  }
  static void free(void* memory) {
    if (!memory) return;
    Block* const block = block_of(memory);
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
    if (old_size > kLargestCut && size > kLargestCut && !block_of(memory)->chunk) {
      void* const block = std::realloc(block_of(memory), sizeof(Block) + size);
      if (!block) throw std::bad_alloc();
      return static_cast<Block*>(block) + 1;
    }
    void* const result = size ? allocate(size) : nullptr;
    if (const size_t kept = std::min(old_size, size)) std::memcpy(result, memory, kept);
    free(memory);
    return result;
  }

 private:
  friend class SheetChunks;

#if defined(__SANITIZE_ADDRESS__) || defined(__clang__)
  // The sanitizers watch blocks of the heap, so each cut gets a chunk of its own, and nobody can
  // keep it. Clang builds the fuzz targets only.
  static constexpr size_t kChunkSize = 0;
#else
  static constexpr size_t kChunkSize = 1 << 16;
#endif
  static constexpr size_t kLargestCut = 1 << 13;
  // Chunks that wait for the next sheet: fresh memory from the system costs more than to fill it. A
  // megabyte of text takes as many.
  static constexpr size_t kMostSpares = 128;

  struct Chunk {
    explicit Chunk(size_t size) : size(size) {}

    const size_t size;
    // The blocks in use, and whoever else keeps the chunk.
    std::atomic<size_t> users = 1;
    Chunk* next = nullptr;  // in a SheetChunks, or among the spares

    void drop() {
      if (users.fetch_sub(1, std::memory_order_acq_rel) == 1) end();
    }
    void end() {
      if (size != kChunkSize || !keep_as_spare(this)) std::free(this);
    }
  };
  // What stands in front of each block: the chunk that it was cut from, if any.
  struct Block {
    Chunk* chunk;
  };

  static Block* block_of(void* memory) { return static_cast<Block*>(memory) - 1; }
  static void* get(size_t size) {
    void* const memory = std::malloc(size);
    if (!memory) throw std::bad_alloc();
    return memory;
  }

  Block* cut(size_t size) {
    if (size > kLargestCut) {
      Chunk* const own = new_chunk(size);
      return new (own + 1) Block{own};
    }
    if (size > left_) {
      Chunk* const chunk = new_chunk(std::max(size, kChunkSize));
      if (chunk_) chunk_->drop();
      chunk_ = chunk;
      next_ = reinterpret_cast<std::byte*>(chunk + 1);
      left_ = chunk->size;
    }
    chunk_->users.fetch_add(1, std::memory_order_relaxed);
    left_ -= size;
    return new (std::exchange(next_, next_ + size)) Block{chunk_};
  }
  // With one user besides the SheetChunks.
  inline Chunk* new_chunk(size_t size);

  static bool keep_as_spare(Chunk* chunk) {
    const std::lock_guard lock(spares_mutex_);
    if (spare_count_ == kMostSpares) return false;
    ++spare_count_;
    chunk->next = std::exchange(first_spare_, chunk);
    return true;
  }
  static Chunk* take_spare() {
    const std::lock_guard lock(spares_mutex_);
    if (first_spare_) --spare_count_;
    return first_spare_ ? std::exchange(first_spare_, first_spare_->next) : nullptr;
  }

  static inline constinit thread_local SheetMemory* current_ = nullptr;
  static inline std::mutex spares_mutex_;
  static inline Chunk* first_spare_ = nullptr;
  static inline size_t spare_count_ = 0;

  SheetMemory* outer_;
  SheetChunks* all_;
  Chunk* chunk_ = nullptr;
  std::byte* next_ = nullptr;
  size_t left_ = 0;
};

// All chunks of a SheetMemory, which has to end before it.
class SheetChunks {
 public:
  SheetChunks() = default;
  SheetChunks(SheetChunks&& other) noexcept : first_(std::exchange(other.first_, nullptr)) {}
  SheetChunks& operator=(SheetChunks&& other) noexcept {
    std::swap(first_, other.first_);
    return *this;
  }
  // Lets each chunk end with its last block.
  ~SheetChunks() {
    while (first_) std::exchange(first_, first_->next)->drop();
  }

  explicit operator bool() const { return first_ != nullptr; }
  // Ends all blocks, whoever has them. What lies in them isn't destroyed.
  void end() {
    while (first_) std::exchange(first_, first_->next)->end();
  }

 private:
  friend class SheetMemory;

  SheetMemory::Chunk* first_ = nullptr;
};

SheetMemory::Chunk* SheetMemory::new_chunk(size_t size) {
  void* const spare = size == kChunkSize ? take_spare() : nullptr;
  Chunk* const chunk = new (spare ? spare : get(sizeof(Chunk) + size)) Chunk(size);
  if (all_) {
    chunk->users = 2;
    chunk->next = std::exchange(all_->first_, chunk);
  }
  return chunk;
}

}  // namespace bo
