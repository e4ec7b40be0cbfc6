/*
 * Hands out memory for objects and wins it back by mark and sweep. A request is met from a list of
 * free cells, from the end of an open page or by a block of its own, and the counters behind
 * wants_collection() grow on the way. Marking must be finished before Sweep runs, since Sweep
 * takes unmarked objects for dead ones, links their cells into the free lists and clears the marks
 * of the survivors. C++ objects owned by dead ones go to the caller undeleted.
 */
#include "engine/vm/heap.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <new>

#include "engine/vm/base.h"

#if defined(__SANITIZE_ADDRESS__)
#define VM_ADDRESS_SANITIZER
#elif defined(__has_feature)
#if __has_feature(address_sanitizer)
#define VM_ADDRESS_SANITIZER
#endif
#endif
#ifdef VM_ADDRESS_SANITIZER
#include <sanitizer/asan_interface.h>
#else
#define ASAN_POISON_MEMORY_REGION(address, size) ((void)(address), (void)(size))
#define ASAN_UNPOISON_MEMORY_REGION(address, size) ((void)(address), (void)(size))
#endif

namespace vm {
namespace {

constexpr int kFreedMemory = 0xDB;

// Behind the words by which the heap knows a free cell, any access is a fault.
void Forbid(char* begin, char* end) {
  if (begin >= end) return;
  if (flags.stress_collections) std::memset(begin, kFreedMemory, end - begin);
  ASAN_POISON_MEMORY_REGION(begin, end - begin);
}

// The references of an object. An object too large for the header to tell its size is an array, or
// has none.
struct References {
  const Value* begin;
  const Value* end;
};
// Word 0 is the header, then come raw_words plain words, then the references. kNoReferences has to
// be tested first: big raw data has a size_words of 0 too and would be taken for an Array.
References ReferencesOf(HeapObject* object) {
  if (object->raw_words == HeapObject::kNoReferences) return {nullptr, nullptr};
  Value* words = object->words();
  // With size_words 5 and raw_words 2 the references are words 3 and 4.
  if (object->size_words != 0) return {words + 1 + object->raw_words, words + object->size_words};
  Array& array = static_cast<Array&>(*object);
  return {words + 1, array.data() + array.length()};
}

}  // namespace

// ---- Allocation -----------------------------------------------------------------------------

HeapObject* Heap::Allocate(uint32_t class_id, size_t bytes, uint8_t raw_words) {
  const size_t words = (bytes + sizeof(Value) - 1) / sizeof(Value);
  HeapObject* object = bytes <= kLargestCell
                           ? AllocateCell(CellSizeIndex(std::max(bytes, sizeof(FreeCell))))
                           : AllocateLarge(words * sizeof(Value));
  object->class_id = class_id;
  object->flags = 0;
  object->raw_words = raw_words;
  object->size_words = words <= UINT16_MAX ? static_cast<uint16_t>(words) : 0;
  Value* begin = object->words() + 1;
  Value* end = object->words() + words;
  // The reference words must be valid values from the start, for marking may read them before the
  // caller has set them all. Slack in the cell beyond `words` isn't covered by size_words.
  Value* first_reference = raw_words == HeapObject::kNoReferences ? end : begin + raw_words;
  std::fill(begin, first_reference, Value::FromBits(0));
  std::fill(first_reference, end, Value());
  return object;
}

HeapObject* Heap::AllocateNumber(uint32_t class_id) {
  static_assert(sizeof(Integer) == kCellAlignment && sizeof(Double) == kCellAlignment);
  HeapObject* object = AllocateCell(0);
  object->class_id = class_id;
  object->flags = 0;
  object->raw_words = HeapObject::kNoReferences;
  object->size_words = sizeof(Integer) / sizeof(Value);
  return object;
}

Array& Heap::NewArray(int64_t length) {
  // Tested before the multiplication, which could overflow. 2^35 elements pass here, but together
  // with the header they exceed kLargestObject, and AllocateLarge throws the same exception.
  if (length < 0 || length > static_cast<int64_t>(kLargestObject / sizeof(Value))) {
    throw std::bad_alloc();
  }
  Array& array = New<Array>(length * sizeof(Value));
  array.length_value = SmallInteger(length);
  return array;
}

// Finds the smallest cell size that holds `bytes`, which must not be 0. Counting from the last
// byte keeps an exact size in its own class. For 600 bytes, 599 is ten bits wide like 512, so
// doubling is 0; 599 >> 7 is 4, so step is 0. That is index 32, a cell of 640 bytes.
size_t Heap::CellSizeIndex(size_t bytes) {
  if (bytes <= kLargestFineCell) return (bytes + kCellAlignment - 1) / kCellAlignment - 1;
  const size_t last_byte = bytes - 1;
  const size_t doubling = std::bit_width(last_byte) - std::bit_width(kLargestFineCell);
  const size_t step = (last_byte >> (std::bit_width(last_byte) - 3)) & 3;
  return kFineSizes + doubling * 4 + step;
}

size_t Heap::CellSizeAt(size_t index) {
  if (index < kFineSizes) return (index + 1) * kCellAlignment;
  const size_t doubling = (index - kFineSizes) / 4;
  const size_t step = (index - kFineSizes) % 4;
  return (kLargestFineCell << doubling) / 4 * (5 + step);
}

HeapObject* Heap::AllocateCell(size_t index) {
  Cells& cells = cells_[index];
  const size_t size = CellSizeAt(index);
  char* memory;
  // Swept cells are used up before a page grows. Their link is readable because SweepPage leaves
  // the FreeCell part unpoisoned.
  if (cells.free) {
    memory = reinterpret_cast<char*>(cells.free);
    cells.free = cells.free->next;
  } else {
    if (!cells.open || !cells.open->HasRoom()) OpenPage(index);
    memory = cells.open->end;
    cells.open->end += size;
  }
  ASAN_UNPOISON_MEMORY_REGION(memory, size);
  used_ += size;
  allocated_since_collection_ += size;
  return reinterpret_cast<HeapObject*>(memory);
}

void Heap::OpenPage(size_t index) {
  Memory memory;
  if (empty_pages_.empty()) {
    memory = NewMemory(kPageSize);
    if (!memory) Fatal(kOutOfMemoryMessage);
    capacity_ += kPageSize;
  } else {
    memory = std::move(empty_pages_.back());
    empty_pages_.pop_back();
  }
  char* begin = memory.get();
  ASAN_POISON_MEMORY_REGION(begin, kPageSize);
  cells_[index].open =
      pages_.emplace_back(new Page{std::move(memory), begin, CellSizeAt(index)}).get();
}

HeapObject* Heap::AllocateLarge(size_t bytes) {
  Memory memory = bytes <= kLargestObject ? NewMemory(bytes) : nullptr;
  if (!memory) throw std::bad_alloc();
  HeapObject* object = reinterpret_cast<HeapObject*>(memory.get());
  large_objects_.push_back({std::move(memory), bytes});
  used_ += bytes;
  capacity_ += bytes;
  allocated_since_collection_ += bytes;
  return object;
}

void Heap::AddExternal(int64_t bytes) {
  external_ += bytes;
  if (bytes > 0) allocated_since_collection_ += bytes;
}

// The address can be the key because objects don't move; the flag makes Marker look here. A second
// call replaces the earlier words, so a span from AddedWords must not be kept across it.
void Heap::AddWords(HeapObject& instance, std::vector<Value> words) {
  instance.flags |= HeapObject::kHasAddedFields;
  added_words_[&instance] = std::move(words);
}

std::span<Value> Heap::AddedWords(HeapObject& instance) {
  const auto found = added_words_.find(&instance);
  return found == added_words_.end() ? std::span<Value>() : std::span(found->second);
}

// ---- Marking --------------------------------------------------------------------------------

void Heap::Marker::Visit(Value value) {
  // IsMarked is also true for values that aren't heap objects. Marking before pushing lets an
  // object in once, so cycles come to an end.
  if (IsMarked(value)) return;
  HeapObject* object = ObjectAt(value);
  object->flags |= HeapObject::kMarked;
  pending_.push_back(object);
}

void Heap::Marker::Finish() {
  while (!pending_.empty()) {
    HeapObject* object = pending_.back();
    pending_.pop_back();
    const References references = ReferencesOf(object);
    Visit(references.begin, references.end);
    if (object->flags & HeapObject::kHasAddedFields) {
      for (Value word : heap_.AddedWords(*object)) Visit(word);
    }
    if (NativeObject* owned = OwnedObject(object)) owned->Visit(*this);
  }
}

// ---- Sweeping -------------------------------------------------------------------------------

std::vector<std::unique_ptr<NativeObject>> Heap::Sweep() {
  Orphans orphans;
  // Has to come first: it reads marks that the steps below clear, and headers of large objects
  // whose blocks they free.
  std::erase_if(added_words_,
                [](const auto& entry) { return !(entry.first->flags & HeapObject::kMarked); });
  used_ = 0;
  // The lists are rebuilt from the pages, including cells that were free before; keeping the old
  // lists would link those twice.
  for (Cells& cells : cells_) cells.free = nullptr;
  std::erase_if(pages_, [&](std::unique_ptr<Page>& page) {
    Cells& cells = cells_[CellSizeIndex(page->cell_size)];
    if (SweepPage(*page, cells, orphans)) return false;
    if (cells.open == page.get()) cells.open = nullptr;
    if (empty_pages_.size() < kKeptPages) {
      empty_pages_.push_back(std::move(page->memory));
    } else {
      capacity_ -= kPageSize;
    }
    return true;
  });
  std::erase_if(large_objects_, [&](LargeObject& large) {
    HeapObject* object = reinterpret_cast<HeapObject*>(large.memory.get());
    if (object->flags & HeapObject::kMarked) {
      object->flags &= ~HeapObject::kMarked;
      used_ += large.size;
      return false;
    }
    if (NativeObject* owned = OwnedObject(object)) orphans.emplace_back(owned);
    capacity_ -= large.size;
    return true;
  });
  allocated_since_collection_ = 0;
  // The next collection is due once as much is allocated as survived this one: after 120 MiB with
  // 100 used and 20 external, but not before 32 MiB.
  budget_ = std::max<int64_t>(kSmallestBudget, used_ + external_);
  return orphans;
}

std::vector<std::unique_ptr<NativeObject>> Heap::TakeOwnedObjects() {
  Orphans orphans;
  ForEach([&](HeapObject& object) {
    if (NativeObject* owned = OwnedObject(&object)) orphans.emplace_back(owned);
    object.flags &= ~HeapObject::kStandsForObject;
  });
  return orphans;
}

// Pushes the page's free cells in front of the list. If nothing is in use, putting the old head
// back drops them all at once, which is needed because the caller then takes the page out of
// service.
bool Heap::SweepPage(Page& page, Cells& cells, Orphans& orphans) {
  FreeCell* const free_before = cells.free;
  bool in_use = false;
  for (char* cell = page.memory.get(); cell != page.end; cell += page.cell_size) {
    HeapObject* object = reinterpret_cast<HeapObject*>(cell);
    if (object->class_id != kFreeCell) {
      if (object->flags & HeapObject::kMarked) {
        object->flags &= ~HeapObject::kMarked;
        used_ += page.cell_size;
        in_use = true;
        continue;
      }
      if (NativeObject* owned = OwnedObject(object)) orphans.emplace_back(owned);
      object->class_id = kFreeCell;
      if (flags.stress_collections) {
        // Stays out of use until the next collection, so that whoever still reads it notices.
        Forbid(cell + sizeof(HeapObject), cell + page.cell_size);
        // Keeps the page although the cell isn't on the list. The next sweep finds kFreeCell there
        // and links it.
        in_use = true;
        continue;
      }
      Forbid(cell + sizeof(FreeCell), cell + page.cell_size);
    }
    FreeCell* free = static_cast<FreeCell*>(object);
    // A cell held back under stress_collections still has its link word poisoned.
    ASAN_UNPOISON_MEMORY_REGION(free, sizeof(FreeCell));
    free->next = cells.free;
    cells.free = free;
  }
  if (!in_use) cells.free = free_before;
  return in_use;
}

}  // namespace vm
