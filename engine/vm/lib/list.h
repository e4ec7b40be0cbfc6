// Lists of the heap: arrays of fixed length and the growable lists built on them.
#pragma once

#include <span>

#include "engine/vm/heap.h"

namespace vm {

// Of either kind of list; good until the list grows.
std::span<Value> ElementsOf(Value list);

// Raises an error when it is a constant.
void CheckMutable(Value collection);

Array& NewArrayOf(Heap& heap, std::span<const Value> elements);
GrowableList& NewGrowableList(Heap& heap, std::span<const Value> elements);
// 0 <= index <= length.
void Insert(Heap& heap, GrowableList& list, int64_t index, Value element);
// 0 <= index < length.
void RemoveAt(GrowableList& list, int64_t index);

}  // namespace vm
