// The test program in an isolate, with a scope open, and short ways to call it.
#pragma once

#include <gtest/gtest.h>

#include <initializer_list>
#include <string>
#include <vector>

#include "engine/vm/include/vm_api.h"
#include "engine/vm/isolate.h"

// Opened once in the process, with the flags from the environment variable VM_TEST_FLAGS.
const vm::ProgramImage* TestImage();

inline std::atomic<int> threads_started = 0;

class VmTest : public testing::Test {
 protected:
  void SetUp() override;
  void TearDown() override;

  static vm::Isolate& isolate() { return *reinterpret_cast<vm::Isolate*>(Dart_CurrentIsolate()); }
  static vm::IsolateGroup& group() { return isolate().group; }

  static Dart_Handle App() { return Dart_LookupLibrary("package:app/main.dart"); }
  static Dart_Handle Objects() { return Dart_LookupLibrary("package:app/objects.dart"); }
  static Dart_Handle Call(Dart_Handle target, const char* name,
                          std::initializer_list<Dart_Handle> arguments = {}) {
    return Dart_Invoke(target, name, arguments.size(), std::data(arguments));
  }

  static Dart_Handle Int(int64_t value) { return Dart_NewInteger(value); }
  static Dart_Handle String(const char* text) { return Dart_NewStringFromCString(text); }
  // The value as a person sees it, or the text of an error.
  static std::string Text(Dart_Handle handle);

  static inline int group_data = 0;
  static inline int isolate_data = 0;
};
