// Handles: how code that the collector doesn't see refers to objects.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "engine/vm/heap.h"

namespace vm {

// The local handles of an isolate. They are made one after the other and given up together.
class HandleStack {
 public:
  struct Mark {
    size_t block;
    Value* top;
  };

  HandleStack() { OpenBlock(0); }
  Dart_Handle New(Value value) {
    if (top_ == limit_) OpenBlock(block_ + 1);
    *top_ = value;
    return reinterpret_cast<Dart_Handle>(top_++);
  }
  Mark mark() const { return {block_, top_}; }
  void Release(const Mark& mark);  // everything made since then

  void VisitRoots(RootVisitor& marker) const;

 private:
  static constexpr size_t kBlockLength = 1024;
  void OpenBlock(size_t block);

  std::vector<std::unique_ptr<Value[]>> blocks_;
  size_t block_;  // the one that `top_` is in
  Value* top_;
  Value* limit_;
};

// Slots that are named by number, not by address: a handle that was deleted, or that belongs to
// another group or table, is recognised as such. The number is built from the slot's index, a count
// of its earlier uses, and the table's own mark.
template <typename Slot>
class HandleTable {
 public:
  explicit HandleTable(uint32_t mark) : mark_(mark & kLargestMark) {}

  uintptr_t New(const Slot& slot) {
    if (free_.empty()) {
      free_.push_back(static_cast<uint32_t>(entries_.size()));
      entries_.emplace_back();
    }
    const uint32_t index = free_.back();
    free_.pop_back();
    Entry& entry = entries_[index];
    entry.slot = slot;
    entry.in_use = true;
    return Number(index, entry.uses);
  }

  // Null when the handle isn't valid. The pointer is good until the next New.
  Slot* Find(uintptr_t handle) {
    const uint32_t index = static_cast<uint32_t>(handle) - 1;
    if (index >= entries_.size()) return nullptr;
    Entry& entry = entries_[index];
    return entry.in_use && Number(index, entry.uses) == handle ? &entry.slot : nullptr;
  }

  void Delete(uintptr_t handle) {
    if (Find(handle)) Free(static_cast<uint32_t>(handle) - 1);
  }

  // `keep` gets each slot and says whether it stays.
  template <typename Keep>
  void Filter(Keep keep) {
    for (uint32_t index = 0; index < entries_.size(); ++index) {
      if (entries_[index].in_use && !keep(entries_[index].slot)) Free(index);
    }
  }

  template <typename Visit>
  void ForEach(Visit visit) const {
    for (const Entry& entry : entries_) {
      if (entry.in_use) visit(entry.slot);
    }
  }

 private:
  static constexpr uint32_t kLargestMark = 0xFFF;
  static constexpr uint32_t kLargestUses = 0xFFFFF;

  struct Entry {
    Slot slot{};
    uint32_t uses = 0;
    bool in_use = false;
  };

  uintptr_t Number(uint32_t index, uint32_t uses) const {
    return uintptr_t{mark_} << 52 | uintptr_t{uses} << 32 | (uintptr_t{index} + 1);
  }
  void Free(uint32_t index) {
    Entry& entry = entries_[index];
    entry.slot = {};
    entry.in_use = false;
    entry.uses = (entry.uses + 1) & kLargestUses;
    free_.push_back(index);
  }

  const uint32_t mark_;
  std::vector<Entry> entries_;
  std::vector<uint32_t> free_;
};

using PersistentHandles = HandleTable<Value>;

// Weak and finalizable handles.
struct WeakHandle {
  Value object;  // null once it has been collected
  void* peer = nullptr;
  int64_t external_size = 0;
  Dart_HandleFinalizer finalizer = nullptr;  // null when it has run
  bool ends_with_object = false;
};
using WeakHandles = HandleTable<WeakHandle>;

}  // namespace vm
