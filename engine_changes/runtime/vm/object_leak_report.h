// Why an object is still alive.
#pragma once

#include "engine/vm/isolate.h"

namespace vm {

// The way from the object to a root, as Dart_ReportObjectLeaked gives it; absent when only a weak
// handle refers to the object.
Value FindRetainingPath(IsolateGroup& group, Value object);

}  // namespace vm
