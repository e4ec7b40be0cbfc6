/*
 * Reads, builds and edits the two kinds of list: an Array, and a GrowableList that keeps its
 * elements in an Array with room to spare. Insert and RemoveAt shift elements in place and keep
 * `length` in step. They check neither the index nor kImmutable, so the caller has to, the latter
 * with CheckMutable.
 */
#include "engine/vm/lib/list.h"

#include <algorithm>

#include "engine/vm/exceptions.h"

namespace vm {

std::span<Value> ElementsOf(Value list) {
  if (auto* growable = As<GrowableList>(list)) {
    return {To<Array>(growable->elements).data(), static_cast<size_t>(growable->length)};
  }
  Array& array = To<Array>(list);
  return {array.data(), static_cast<size_t>(array.length())};
}

void CheckMutable(Value collection) {
  if (ObjectAt(collection)->flags & HeapObject::kImmutable) {
    ThrowError("A constant collection can't be changed.");
  }
}

Array& NewArrayOf(Heap& heap, std::span<const Value> elements) {
  Array& array = heap.NewArray(elements.size());
  std::ranges::copy(elements, array.data());
  return array;
}

GrowableList& NewGrowableList(Heap& heap, std::span<const Value> elements) {
  GrowableList& list = heap.New<GrowableList>();
  list.length = elements.size();
  list.elements = NewArrayOf(heap, elements).value();
  return list;
}

void Insert(Heap& heap, GrowableList& list, int64_t index, Value element) {
  constexpr int64_t kSmallestCapacity = 4;
  if (list.length == To<Array>(list.elements).length()) {
    // A full list of 8 gets room for 12. An empty one gets 4, as half of 0 would add nothing.
    Array& larger = heap.NewArray(std::max(kSmallestCapacity, list.length + list.length / 2));
    std::ranges::copy(ElementsOf(list.value()), larger.data());
    list.elements = larger.value();
  }
  Value* const at = To<Array>(list.elements).data() + index;
  Value* const end = To<Array>(list.elements).data() + list.length;
  // Goes from the back because the ranges overlap; the step above has made sure of a free slot at
  // `end`.
  std::copy_backward(at, end, end + 1);
  *at = element;
  ++list.length;
}

void RemoveAt(GrowableList& list, int64_t index) {
  const std::span<Value> elements = ElementsOf(list.value());
  std::copy(elements.begin() + index + 1, elements.end(), elements.begin() + index);
  // After the shift the last slot still holds a copy. Null there keeps the spare room from holding
  // on to an object.
  elements.back() = Value();
  --list.length;
}

}  // namespace vm
