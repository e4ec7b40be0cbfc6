// Changes bytes of a valid kernel, loads it and calls what it declares. Whatever comes of it is a
// result, an error or one of the texts that end the process; nothing else may happen.
#include <stdexcept>

#include "engine/vm/include/program_image.h"
#include "engine/vm/lib/list.h"
#include "engine_changes/runtime/vm/interpreter.h"
#include "engine_changes/runtime/vm/kernel_loader.h"
#include "engine_changes/runtime/vm/tests/sample_kernel.h"

namespace {

constexpr uint64_t kMostInstructions = 20000;

// Instead of ending the process a fatal text ends the run. An error that is only logged is already
// in a handler.
void StopAtFatalText(int stream, const char* text) {
  if (stream == 1 && !std::current_exception()) throw std::runtime_error(text);
}

const vm::ProgramImage& Image() {
  static vm::ProgramImage& image = *[] {
    const char* flag = "--enable_interpreter";
    Dart_SetVMFlags(1, &flag);
    Dart_Initialize(nullptr);
    Dart_SetLogHandler(StopAtFatalText);
    auto* image = new vm::ProgramImage;
    image->Library("package:fuzz/main.dart");
    return image;
  }();
  return image;
}

void CallEverything(vm::IsolateGroup& group) {
  const Dart_Handle library = Dart_LookupLibrary(kSampleUrl);
  auto* sample = vm::As<vm::Library>(vm::ValueOf(library));
  if (!sample) return;
  vm::Class& top_level = vm::To<vm::Class>(sample->top_level);
  const Dart_Handle one = Dart_NewInteger(1);
  std::vector<std::string> names;
  if (top_level.state == vm::Class::State::kNamed) Dart_GetField(library, "total");
  for (vm::Value function : vm::ElementsOf(top_level.functions)) {
    names.push_back(vm::ToText(vm::To<vm::Function>(function).name, group.classes));
  }
  for (const std::string& name : names) {
    for (int arguments = 0; arguments < 2; ++arguments) {
      vm::Interpreter::instructions_left = kMostInstructions;
      Dart_Invoke(library, name.c_str(), arguments, &one);
    }
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const std::string& sample = *new std::string(SampleKernel());
  std::string kernel = sample;
  // Three bytes each: where, and what is changed.
  for (size_t i = 0; i + 3 <= size && i < 30; i += 3) {
    kernel[(data[i] << 8 | data[i + 1]) % kernel.size()] ^= static_cast<char>(data[i + 2]);
  }

  Dart_CreateIsolateGroup("fuzz", &Image(), nullptr, nullptr, nullptr);
  Dart_EnterScope();
  vm::IsolateGroup& group = reinterpret_cast<vm::Isolate*>(Dart_CurrentIsolate())->group;
  try {
    vm::ProgramEntry entry;
    const auto program = vm::kernel::Program::ReadFrom(
        {reinterpret_cast<const uint8_t*>(kernel.data()), kernel.size()});
    if (program) vm::kernel::KernelLoader(group, *program).LoadProgram(false);
  } catch (const std::exception&) {
  }
  try {
    CallEverything(group);
  } catch (const std::exception&) {
  }
  vm::Interpreter::instructions_left = UINT64_MAX;
  Dart_ExitScope();
  Dart_ShutdownIsolate();
  return 0;
}
