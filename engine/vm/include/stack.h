#pragma once

#include <cstddef>

#include "engine/vm/include/vm_api.h"

namespace vm {

// Whether the thread has room for so many more bytes before program code would be refused. For
// functions that go down a tree by recursion. Inside an isolate.
VM_EXPORT bool HasStackFor(size_t bytes);

}  // namespace vm
