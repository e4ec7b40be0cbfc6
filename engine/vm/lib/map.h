// Maps and sets of the heap. Their elements keep the order in which they were added.
//
// Keys of the program's own classes are compared by its code. So the collection and the key have to
// be reachable meanwhile, and no place in a collection is kept across a comparison.
#pragma once

#include "engine/vm/isolate.h"

namespace vm {

// As the operator == and the getter hashCode of the program see it.
bool AreEqual(IsolateGroup& group, Value a, Value b);
int64_t HashCodeOf(IsolateGroup& group, Value value);
int64_t IdentityHashOf(Value value);

HashedCollection& NewMap(IsolateGroup& group);
HashedCollection& NewSet(IsolateGroup& group);

// A constant: its elements in order, a map's as keys and values in turn.
Value NewConstantCollection(IsolateGroup& group, ClassId id, Value type_arguments,
                            std::span<const Value> elements);

int64_t SizeOf(const HashedCollection& collection);
// The place of a key, with a map's value behind it; null when it isn't there.
Value* Find(IsolateGroup& group, HashedCollection& collection, Value key);
// Adds the key or replaces its value. Returns whether it is new.
bool Put(IsolateGroup& group, HashedCollection& collection, Value key, Value value = {});
bool Remove(IsolateGroup& group, HashedCollection& collection, Value key);
void Clear(IsolateGroup& group, HashedCollection& collection);

// Calls `visit` with a pointer to each key, or element of a set; a map's value lies behind its key.
template <typename Visit>
void ForEachElement(HashedCollection& collection, Visit visit) {
  for (int64_t i = 0; i < IntegerOf(collection.used_data); i += collection.stride()) {
    const Value* element = To<Array>(collection.data).data() + i;
    if (!element->IsAbsent()) visit(element);
  }
}

}  // namespace vm
