// What the test program and its embedders agree on, besides names.
#pragma once

#include "engine/vm/include/vm_api.h"

// The functions that the program hands out. Register gets their addresses, as a renderer would.
struct TestSlots {
  Dart_Handle (*greet)(Dart_Handle name);
  // Calls `handler` and returns its result plus 1.
  int64_t (*call_handler)(int64_t (*handler)(void* peer), void* peer);
  // Fails if `fail` is set, with a C++ object on its stack; else returns true.
  bool (*check)(bool fail);
};
