#include "engine_changes/runtime/vm/tests/bytecode_fixture.h"

#include "engine/vm/exceptions.h"

namespace {

// Before anything initializes the machine.
const bool is_enabled = [] {
  const char* flag = "--enable_interpreter";
  return Dart_SetVMFlags(1, &flag) == nullptr;
}();

}  // namespace

Dart_Handle BytecodeTest::Load(const std::string& kernel, const char* url) {
  EXPECT_TRUE(is_enabled);
  const char* error = nullptr;
  const auto program = vm::kernel::Program::ReadFrom(BytesOf(kernel), &error);
  if (!program) return Dart_NewApiError(error);
  vm::ProgramEntry entry;
  try {
    const vm::Value result = vm::kernel::KernelLoader(group(), *program).LoadProgram(false);
    if (vm::IsErrorObject(result)) return entry.Return(result);
  } catch (const vm::ProgramError& error) {
    return entry.Return(error.error());
  }
  return entry.Return(vm::ValueOf(Dart_LookupLibrary(url)));
}
