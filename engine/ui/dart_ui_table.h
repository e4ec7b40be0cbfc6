#pragma once

#include <cstdint>

#include "engine/vm/include/vm_api.h"

namespace engine {

// The natives of the library "dart:ui" by name, as "Canvas::drawRect". Null for any other name.
Dart_NativeFunction ResolveFfiNativeFunction(const char* name, uintptr_t argument_count);

// For Dart_SetMicrotaskHandler.
void ScheduleMicrotask(Dart_Handle closure);

}  // namespace engine
