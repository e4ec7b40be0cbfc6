// Maps and sets of the heap. Their elements keep the order in which they were added.
#pragma once

#include "engine/vm/isolate.h"

namespace vm {

// Calls `visit` with a pointer to each key, or element of a set; a map's value lies behind its key.
template <typename Visit>
void ForEachElement(HashedCollection& collection, Visit visit) {
  if (collection.data.IsNull()) return;
  for (int64_t i = 0; i < IntegerOf(collection.used_data); i += collection.stride()) {
    const Value* element = To<Array>(collection.data).data() + i;
    if (!element->IsAbsent()) visit(element);
  }
}

}  // namespace vm
