/*
 * Finds an object's double by hashing its class and the raw bits of its words, then comparing
 * candidates of equal hash word by word. Bits are enough because references inside are canonical
 * already. An object in the table mustn't change afterwards, or its hash would no longer lead to
 * it.
 */
#include "engine/vm/canonical.h"

#include <algorithm>
#include <span>

namespace vm {
namespace {

std::span<const Value> ContentOf(HeapObject& object) {
  const Value* begin = object.words() + 1;
  if (object.size_words == 0) {
    Array& array = static_cast<Array&>(object);
    return {begin, array.data() + array.length()};
  }
  // The index of a map is built when it is first asked.
  const bool has_index = Is<HashedCollection>(object.class_id);
  // Leaves out the first word, and for hashed collections the last one too: of 5 words 3 remain.
  return {begin, static_cast<size_t>(object.size_words - 1 - has_index)};
}

size_t HashOf(HeapObject& object) {
  size_t hash = object.class_id;
  for (Value word : ContentOf(object)) {
    hash = (hash ^ word.bits()) * 0x9E3779B97F4A7C15;
    hash ^= hash >> 29;
  }
  return hash;
}

}  // namespace

HeapObject& CanonicalTable::Canonicalize(HeapObject& object) {
  const size_t hash = HashOf(object);
  const auto [begin, end] = objects_.equal_range(hash);
  for (auto known = begin; known != end; ++known) {
    if (known->second->class_id == object.class_id &&
        std::ranges::equal(ContentOf(*known->second), ContentOf(object))) {
      return *known->second;
    }
  }
  objects_.emplace(hash, &object);
  return object;
}

void CanonicalTable::VisitRoots(RootVisitor& marker) const {
  for (const auto& [hash, object] : objects_) marker.Visit(object->value());
}

}  // namespace vm
