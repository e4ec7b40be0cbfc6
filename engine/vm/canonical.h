// Objects of which a group has one for each content, so that they are compared by identity: types,
// argument descriptors, constants. Like names they are never collected.
#pragma once

#include <unordered_map>

#include "engine/vm/heap.h"

namespace vm {

class CanonicalTable {
 public:
  // An earlier object of the same content, or this one. What it refers to has to be canonical.
  HeapObject& Canonicalize(HeapObject& object);

  void VisitRoots(RootVisitor& marker) const;

 private:
  std::unordered_multimap<size_t, HeapObject*> objects_;  // by hash
};

}  // namespace vm
