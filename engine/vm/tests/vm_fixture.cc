/*
 * Opens the test program once for the process, gives a test its own isolate with an open scope,
 * and takes both away behind it.
 */
#include "engine/vm/tests/vm_fixture.h"

#include <cstdlib>

const vm::ProgramImage* TestImage() {
  static const vm::ProgramImage* const image = [] {
    // Flags have to be set before Dart_Initialize, which reads them as the VM starts.
    if (const char* flag = std::getenv("VM_TEST_FLAGS")) {
      EXPECT_EQ(nullptr, Dart_SetVMFlags(1, &flag));
    }
    EXPECT_EQ(nullptr, Dart_Initialize([] { ++threads_started; }));
    char* error = nullptr;
    const vm::ProgramImage* image = Dart_OpenProgramImage(TEST_PROGRAM, &error);
    EXPECT_TRUE(image) << error;
    return image;
  }();
  return image;
}

void VmTest::SetUp() {
  char* error = nullptr;
  ASSERT_TRUE(Dart_CreateIsolateGroup("test", TestImage(), &group_data, &isolate_data, &error))
      << error;
  Dart_EnterScope();
}

void VmTest::TearDown() {
  // A test may have shut its isolate down itself, which leaves no scope to exit.
  if (!Dart_CurrentIsolate()) return;
  Dart_ExitScope();
  Dart_ShutdownIsolate();
}

std::string VmTest::Text(Dart_Handle handle) {
  return Dart_IsError(handle) ? Dart_GetError(handle)
                              : vm::ToText(vm::ValueOf(handle), group().classes);
}
