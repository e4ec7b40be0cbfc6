// Changes bytes of a valid update and applies it. Either all of it takes effect, or the program is
// as it was.
#include <cstdlib>
#include <cstring>

#include "engine/vm/include/program_image.h"
#include "engine_changes/runtime/vm/interpreter.h"
#include "engine_changes/runtime/vm/tests/plain_kernel.h"
#include "engine_changes/runtime/vm/tests/sample_kernel.h"

namespace {

constexpr char kMain[] = "package:fuzz/main.dart";
constexpr const char* kFunctions[] = {"sum", "objects", "named", "closures", "constants", "waits"};
constexpr uint64_t kMostInstructions = 20000;

// The body behind the image's functions, its variable and its method. CallEverything takes an
// answer of 4711 as the sign that old code still runs.
vm::Value Old(const vm::Arguments&) { return vm::NewInteger(4711); }

// A text that would end the process is a fault here: an update's errors are reasons.
void Ignore(int, const char*) {}

// Built at the first run and shared by the isolate groups of the later ones. The flags have to be
// set before Dart_Initialize.
const vm::ProgramImage& Image() {
  static vm::ProgramImage& image = *[] {
    const char* flag = "--enable_interpreter";
    Dart_SetVMFlags(1, &flag);
    Dart_Initialize(nullptr);
    Dart_SetLogHandler(Ignore);
    auto* image = new vm::ProgramImage;
    auto& b = *image;
    auto& library = b.Library(kMain);
    for (const char* name : kFunctions) {
      library.Function(name, b.Returns(b.Any()).Takes({b.Any()}), Old, vm::kPatchable);
    }
    library.Variable("total", b.Int(), Old);
    library.Class("Box").Field("value", b.Any()).Method("put", Old, vm::kPatchable);
    return image;
  }();
  return image;
}

// How many functions give what they gave before.
int CallEverything(Dart_Handle argument) {
  int unchanged = 0;
  for (const char* name : kFunctions) {
    // Set anew for each function, so that an endless one doesn't use up what the next may run.
    vm::Interpreter::instructions_left = kMostInstructions;
    Dart_EnterScope();
    int64_t result = 0;
    const Dart_Handle answer = Dart_Invoke(Dart_RootLibrary(), name, 1, &argument);
    // After an error the result stays 0, so a function that fails counts as changed.
    if (!Dart_IsError(answer)) Dart_IntegerToInt64(answer, &result);
    unchanged += result == 4711;
    Dart_ExitScope();
  }
  vm::Interpreter::instructions_left = UINT64_MAX;
  return unchanged;
}

// Without bytecode: a bit of everything that such an update can change.
std::string PlainUpdate() {
  using P = PlainKernel;
  P k;
  auto& library = k.Library(kMain);
  library.imports = {"dart:core"};
  const int text = k.Constant(k.Text("text"));
  const int number = k.Constant(P::Integer(300));
  const Bytes box = k.ClassName(kMain, "Box");
  const Bytes value = k.Name({kMain, "Box", "@fields", "value"});
  // The first two come first because the others refer to them by the numbers that Constant has
  // returned.
  const int constants[] = {
      text, number, k.Constant(P::Tag(7) + k.Core("int") + UInt(1) + UInt(number)),
      k.Constant(P::Tag(6) + k.Core("int") + k.Core("String") + UInt(1) + UInt(number) +
                 UInt(text)),
      k.Constant(k.Instance(box, {{value, number}})),
      k.Constant(P::Tag(10) + k.Name({kMain, "@methods", "sum"})),
      k.Constant(P::Tag(17) + UInt(1) + UInt(text) + UInt(1) + k.String("x") + UInt(number)),
      // A generic function type.
      k.Constant(P::Tag(11) + P::Tag(94) + P::Tag(0) + UInt(1) + P::Tag(0) + UInt(0) + P::Tag(0) +
                 k.String("T") + k.Core("Object") + P::Dynamic() + UInt(1) + UInt(1) +
                 P::List({P::Tag(95) + P::Tag(1) + UInt(0)}) + UInt(0) + P::Dynamic())};
  // The eight constants become the const fields `a` to `h`.
  char name = 'a';
  for (int constant : constants) {
    library.fields.push_back(
        {std::string(1, name++), {}, P::kStaticField | P::kConstField, false, constant});
  }
  library.fields.push_back({"total", k.Core("int"), P::kStaticField, true, number});
  // Box exists in the image: `value` stays, `added` is new and `put` gets another body.
  library.classes.push_back({.name = "Box",
                             .fields = {{"value"}, {"added", k.Core("int"), 0, false, number}},
                             .procedures = {{"put", {{"x", {}}}, 0, true}}});
  library.classes.push_back({.name = "Lower", .super_type = k.SimpleType(box), .flags = 1});
  library.procedures.push_back({"sum", {{"n", {}}}, P::kStaticProcedure, true});
  library.procedures.push_back({"native",
                                {{"n", k.Core("int")}},
                                P::kStaticProcedure | P::kExternalProcedure,
                                false,
                                {k.Pragma("vm:external-name", text)}});
  return k.Build();
}

}  // namespace

// Byte 0 chooses the sample, then every three bytes make one change, ten at most. After the first
// byte, 01 02 ff inverts the byte at 0x0102 = 258, modulo the sample's size. Empty input applies
// the first sample unchanged.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const std::string* const samples =
      new std::string[2]{SampleKernel(kMain, true), PlainUpdate()};
  const std::string& sample = samples[size > 0 ? data[0] & 1 : 0];
  // A copy for this run: the samples are static and must stay as they are for the next one.
  auto* kernel = static_cast<uint8_t*>(std::malloc(sample.size()));
  std::memcpy(kernel, sample.data(), sample.size());
  for (size_t i = 1; i + 3 <= size && i < 31; i += 3) {
    kernel[(data[i] << 8 | data[i + 1]) % sample.size()] ^= data[i + 2];
  }

  // Each run has a group of its own, so no update meets the remains of an earlier one.
  Dart_CreateIsolateGroup("fuzz", &Image(), nullptr, nullptr, nullptr);
  Dart_EnterScope();
  const Dart_Handle argument = Dart_NewInteger(1);
  const bool applied = Dart_ReloadKernel(nullptr, kernel, sample.size(), false);
  const int unchanged = CallEverything(argument);
  // After a refused update all six functions must still answer 4711. After an accepted one any
  // count will do, since changed bytes may have left some functions out.
  if (!applied && unchanged != static_cast<int>(std::size(kFunctions))) std::abort();
  // The second round runs on what the collection has left, so an object that was freed while the
  // program still refers to it can show itself. Its count doesn't matter.
  Dart_CollectGarbage();
  CallEverything(argument);
  Dart_ExitScope();
  Dart_ShutdownIsolate();
  return 0;
}
