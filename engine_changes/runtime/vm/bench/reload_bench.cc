// Updates of large programs, and what stays slower behind them. Times grow with what there is to do
// and no faster.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <climits>
#include <cstring>
#include <map>

#include "engine/vm/include/program_image.h"
#include "engine_changes/runtime/vm/tests/kernel_assembler.h"

namespace {

using K = KernelAssembler;
using F = FunctionSpec;
constexpr char kMain[] = "package:bench/main.dart";

// An image together with the references into it that the C++ functions below need while they run.
struct Program {
  vm::ProgramImage image;
  vm::FunctionRef next;
  vm::ClassRef thing;
};
// CallNext and MakeThings get nothing but their arguments, so they find their program here. Group
// sets it, which allows for one Group at a time.
Program* running = nullptr;

vm::Value Next(const vm::Arguments& arguments) {
  return vm::NewInteger(vm::ToInteger(arguments[0]) + 1);
}

vm::Value CallNext(const vm::Arguments& arguments) {
  for (int64_t i = vm::ToInteger(arguments[0]); i > 0; --i) {
    // Goes through the image's reference, since a direct C++ call of Next could not be redirected
    // by an update. The argument is the whole count each time, not `i`.
    benchmark::DoNotOptimize(running->next(arguments[0]));
  }
  return {};
}

vm::Value MakeThings(const vm::Arguments& arguments) {
  const vm::Value list = vm::NewList({});
  for (int64_t i = vm::ToInteger(arguments[0]); i > 0; --i) {
    vm::ListAdd(list, running->thing.New());
  }
  return list;
}

// With so many classes besides the few that are needed here.
Program& ProgramWith(int64_t classes) {
  static std::map<int64_t, Program*> programs;
  // True only before the first program is entered below, so the machine is set up once however
  // many programs follow.
  if (programs.empty()) {
    const char* flag = "--enable_interpreter";
    Dart_SetVMFlags(1, &flag);
    Dart_Initialize(nullptr);
    // Else getting memory back from the system is what is measured.
    mallopt(M_TRIM_THRESHOLD, INT_MAX);
    mallopt(M_MMAP_THRESHOLD, INT_MAX);
  }
  // A count that isn't known yet gets a null entry, which is filled through the reference.
  // Programs are kept for good: a benchmark function may run several times, and building 10000
  // classes with ten methods each again would take long.
  Program*& program = programs[classes];
  if (program) return *program;
  program = new Program;
  auto& b = program->image;
  auto& library = b.Library(kMain);
  program->next =
      library.Function("next", b.Returns(b.Int()).Takes({b.Int()}), Next, vm::kPatchable);
  library.Function("callNext", b.Returns(b.Any()).Takes({b.Int()}), CallNext);
  library.Function("makeThings", b.Returns(b.Any()).Takes({b.Int()}), MakeThings);
  program->thing = library.Class("Thing").Field("value", b.Int());
  for (int64_t i = 0; i < classes; ++i) {
    auto& klass = library.Class("Class" + std::to_string(i)).Field("value", b.Int());
    for (int k = 0; k < 10; ++k) {
      klass.Method("method" + std::to_string(k), Next, vm::kPatchable);
    }
  }
  return *program;
}

class Group {
 public:
  explicit Group(int64_t classes) {
    // Has to come before any call into the program, whose functions read `running`.
    running = &ProgramWith(classes);
    Dart_CreateIsolateGroup("bench", &running->image, nullptr, nullptr, nullptr);
    Dart_EnterScope();
  }
  // Ends the scope first, and with it the handles that Call has returned, then the isolate.
  ~Group() {
    Dart_ExitScope();
    Dart_ShutdownIsolate();
  }
  Dart_Handle Call(const char* name, int64_t argument) const {
    const Dart_Handle number = Dart_NewInteger(argument);
    return Dart_Invoke(Dart_RootLibrary(), name, 1, &number);
  }
};

// Each reload gets a malloc'd block of its own, which the callers here neither use nor free
// afterwards. The kernel stays as it is for the next iteration.
uint8_t* Copied(const std::string& kernel) {
  auto* bytes = static_cast<uint8_t*>(std::malloc(kernel.size()));
  std::memcpy(bytes, kernel.data(), kernel.size());
  return bytes;
}

// Does the same as the C++ Next, x + 1, so that a difference after the update comes from how it is
// called and run and not from other work.
std::string NewNext() {
  K k;
  F& next = k.Library(kMain).Function("next", {{"x", k.Core("int")}});
  next.flags |= F::kReloadMark;
  next.code.EntryFixed(1, 0).CheckStack(0).Push(-5).PushInt(1).AddInt().ReturnTOS();
  return k.Build();
}

std::string WithNewField() {
  K k;
  auto& thing = k.Library(kMain).Class("Thing");
  thing.Field("value", k.Core("int"));
  // Thing had one field and now has two, so instances from before the update lack a value for this
  // one. The constant made from 5 is given for it.
  thing.Field("added", k.Core("int"), 0, k.ConstantOf(2, SLEB128(5)));
  return k.Build();
}

// ---- Applying -------------------------------------------------------------------------------

void Apply(benchmark::State& state, const std::string& kernel, int64_t classes, int64_t things) {
  for (auto _ : state) {
    state.PauseTiming();
    {
      // An update changes its group, so each iteration needs a new one. Making it, filling it and
      // copying the kernel happen while the clock is stopped.
      const Group group(classes);
      // The handle keeps the list, and through it the things, alive until the group's scope ends.
      const Dart_Handle kept = group.Call("makeThings", things);
      uint8_t* bytes = Copied(kernel);
      state.ResumeTiming();
      if (!Dart_ReloadKernel(nullptr, bytes, kernel.size(), false)) state.SkipWithError("refused");
      // Stops the clock again before the block ends, so that the destructor of Group isn't
      // measured.
      state.PauseTiming();
      benchmark::DoNotOptimize(kept);
    }
    state.ResumeTiming();
  }
}

// The update stays the same single function while the classes around it grow in number; the next
// benchmark instead has no further classes and varies the instances.
void UpdateOfClasses(benchmark::State& state) { Apply(state, NewNext(), state.range(0), 0); }
void MorphingInstances(benchmark::State& state) { Apply(state, WithNewField(), 0, state.range(0)); }

// ---- Behind an update -----------------------------------------------------------------------

void CallsThroughASlot(benchmark::State& state) {
  const Group group(0);
  const std::string kernel = NewNext();
  // The second argument chooses whether the update is applied, once and before the timed loop.
  if (state.range(1)) Dart_ReloadKernel(nullptr, Copied(kernel), kernel.size(), false);
  for (auto _ : state) group.Call("callNext", state.range(0));
  state.SetItemsProcessed(state.iterations() * state.range(0));
}

void Collection(benchmark::State& state) {
  const Group group(0);
  const Dart_Handle kept = group.Call("makeThings", state.range(0));
  const std::string kernel = WithNewField();
  // Happens after the things were made, so with 1 the collections below run over instances that
  // the update has had to deal with.
  if (state.range(1)) Dart_ReloadKernel(nullptr, Copied(kernel), kernel.size(), false);
  for (auto _ : state) Dart_CollectGarbage();
  benchmark::DoNotOptimize(kept);
}

constexpr auto kUnit = benchmark::kMillisecond;
BENCHMARK(UpdateOfClasses)->Arg(1000)->Arg(10000)->Unit(kUnit);
BENCHMARK(MorphingInstances)->Arg(100000)->Arg(1000000)->Unit(kUnit);
// The product gives two runs, 1000000 with 0 and 1000000 with 1, whose difference is the cost left
// behind by the update.
BENCHMARK(CallsThroughASlot)
    ->ArgNames({"", "updated"})
    ->ArgsProduct({{1000000}, {0, 1}})
    ->Unit(kUnit);
BENCHMARK(Collection)->ArgNames({"", "morphed"})->ArgsProduct({{1000000}, {0, 1}})->Unit(kUnit);

}  // namespace
