// The heap of an isolate group: objects never move, unused ones are found by marking.
//
// Small objects lie in pages of equal cells, a page for each cell size; bigger ones have a block of
// their own. Allocation never collects. The group asks wants_collection() where a collection is
// allowed, and then marks, deals with its weak handles, and sweeps.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <span>
#include <unordered_map>
#include <vector>

#include "engine/vm/object.h"

namespace vm {

// Who holds an object without being one.
enum class RootKind { kUnknown, kPersistentHandle, kLocalHandle, kStack };

class RootVisitor : public Visitor {
 public:
  using Visitor::Visit;
  void Visit(const Value* begin, const Value* end) {
    for (; begin != end; ++begin) Visit(*begin);
  }
  RootKind kind = RootKind::kUnknown;  // of what comes next

 protected:
  ~RootVisitor() = default;
};

// A figure that one thread changes and others may read.
class Gauge {
 public:
  Gauge(int64_t value) : value_(value) {}
  operator int64_t() const { return value_.load(std::memory_order_relaxed); }
  Gauge& operator=(int64_t value) {
    value_.store(value, std::memory_order_relaxed);
    return *this;
  }
  Gauge& operator+=(int64_t change) { return *this = *this + change; }
  Gauge& operator-=(int64_t change) { return *this = *this - change; }

 private:
  std::atomic<int64_t> value_;
};

class Heap {
 public:
  Heap() = default;
  Heap(const Heap&) = delete;
  Heap& operator=(const Heap&) = delete;

  // A new object whose plain words are zero and whose references are null. Throws std::bad_alloc
  // when a large object finds no room; without room for a small one the process ends.
  template <typename T>
  T& New(size_t extra_bytes = 0) {
    return New<T>(T::kClass, extra_bytes);
  }
  template <typename T>
  T& New(uint32_t class_id, size_t extra_bytes) {
    return static_cast<T&>(*Allocate(class_id, sizeof(T) + extra_bytes, T::kRawWords));
  }
  HeapObject* Allocate(uint32_t class_id, size_t bytes, uint8_t raw_words);
  // A boxed number: the smallest cell, by a shorter way, for arithmetic makes them all the time.
  template <typename T, typename Number>
  Value NewNumber(Number number) {
    T& object = static_cast<T&>(*AllocateNumber(T::kClass));
    object.number = number;
    return object.value();
  }
  Array& NewArray(int64_t length);

  // ---- Collection ----

  bool wants_collection() const {
    return allocated_since_collection_ >= (favors_latency ? 2 * budget_ : budget_);
  }
  static inline std::atomic<bool> favors_latency = false;  // for all heaps

  // ---- Words that an instance got after it was made ----

  Value& WordOf(HeapObject& instance, size_t index) {
    return index < instance.size_words ? instance.words()[index]
                                       : added_words_.at(&instance)[index - instance.size_words];
  }
  void AddWords(HeapObject& instance, std::vector<Value> words);
  std::span<Value> AddedWords(HeapObject& instance);

  // Calls `visit` with every object, those that nobody needs any more too.
  template <typename Visit>
  void ForEach(Visit visit) const {
    for (const auto& page : pages_) {
      for (char* cell = page->memory.get(); cell != page->end; cell += page->cell_size) {
        HeapObject* object = reinterpret_cast<HeapObject*>(cell);
        if (object->class_id != kFreeCell) visit(*object);
      }
    }
    for (const LargeObject& large : large_objects_) {
      visit(*reinterpret_cast<HeapObject*>(large.memory.get()));
    }
  }

  // Follows references from the roots. Depth costs no stack.
  class Marker final : public RootVisitor {
   public:
    explicit Marker(Heap& heap) : heap_(heap) {}
    using RootVisitor::Visit;
    void Visit(Value value) override;
    void Finish();  // until everything reachable is marked

   private:
    Heap& heap_;
    std::vector<HeapObject*> pending_;
  };
  static bool IsMarked(Value value) {
    return !value.IsHeapObject() || (ObjectAt(value)->flags & HeapObject::kMarked);
  }

  // Frees what isn't marked and returns the C++ objects that the freed ones stood for, to be
  // deleted when the heap is in order again.
  [[nodiscard]] std::vector<std::unique_ptr<NativeObject>> Sweep();
  // All C++ objects that the heap's objects stand for, which no longer stand for them then.
  [[nodiscard]] std::vector<std::unique_ptr<NativeObject>> TakeOwnedObjects();

  // ---- Figures, in bytes ----

  void AddExternal(int64_t bytes);  // negative: it is gone
  int64_t external() const { return external_; }
  int64_t used() const { return used_; }
  int64_t capacity() const { return capacity_; }
  int64_t allocated_since_collection() const { return allocated_since_collection_; }

 private:
  // Cell sizes grow by 16 bytes up to 512, then in four steps for each doubling.
  static constexpr size_t kCellAlignment = 16;
  static constexpr size_t kFineSizes = 32;
  static constexpr size_t kLargestFineCell = kFineSizes * kCellAlignment;
  static constexpr size_t kCellSizes = kFineSizes + 4 * 4;
  static constexpr size_t kLargestCell = kLargestFineCell << 4;
  static constexpr size_t kPageSize = 256 * 1024;
  static constexpr size_t kKeptPages = 128;  // empty pages that aren't given back
  static constexpr size_t kLargestObject = size_t{1} << 38;
  static constexpr int64_t kSmallestBudget = 32 << 20;

  struct Release {
    void operator()(void* memory) const { std::free(memory); }
  };
  using Memory = std::unique_ptr<char, Release>;
  static Memory NewMemory(size_t size) { return Memory(static_cast<char*>(std::malloc(size))); }

  struct FreeCell : HeapObject {
    FreeCell* next;
  };
  struct Page {
    Memory memory;
    char* end;  // of the cells that have been used so far
    size_t cell_size;
    bool HasRoom() const { return end + cell_size <= memory.get() + kPageSize; }
  };
  struct Cells {
    FreeCell* free = nullptr;
    Page* open = nullptr;  // the page that may have room behind its end
  };
  struct LargeObject {
    Memory memory;
    size_t size;
  };
  using Orphans = std::vector<std::unique_ptr<NativeObject>>;

  static size_t CellSizeIndex(size_t bytes);
  static size_t CellSizeAt(size_t index);
  HeapObject* AllocateCell(size_t index);
  HeapObject* AllocateNumber(uint32_t class_id);
  HeapObject* AllocateLarge(size_t bytes);
  void OpenPage(size_t index);
  // Returns whether anything in the page is still in use.
  bool SweepPage(Page& page, Cells& cells, Orphans& orphans);

  std::array<Cells, kCellSizes> cells_;
  std::vector<std::unique_ptr<Page>> pages_;
  std::vector<Memory> empty_pages_;
  std::vector<LargeObject> large_objects_;

  std::unordered_map<HeapObject*, std::vector<Value>> added_words_;

  Gauge used_ = 0;
  Gauge capacity_ = 0;
  Gauge external_ = 0;
  int64_t allocated_since_collection_ = 0;  // with what was added outside the heap
  int64_t budget_ = kSmallestBudget;
};

}  // namespace vm
