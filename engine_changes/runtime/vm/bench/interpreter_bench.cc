// Bytecode against the same in C++, calls between the two, and the loading of kernels.
#include <benchmark/benchmark.h>

#include "engine/vm/include/program_image.h"
#include "engine/vm/isolate.h"
#include "engine_changes/runtime/vm/kernel_loader.h"
#include "engine_changes/runtime/vm/tests/kernel_assembler.h"

namespace {

using K = KernelAssembler;
constexpr char kMain[] = "package:bench/main.dart";
constexpr char kExtra[] = "package:bench/extra.dart";

vm::FunctionRef identity;

// The function that CallsIntoCpp calls. It does next to nothing, so the time measured there is
// that of the call.
vm::Value Identity(const vm::Arguments& arguments) { return arguments[0]; }

vm::Value CallMany(const vm::Arguments& arguments) {
  // Each call passes the count itself and not `i`: with 1000000 the closure is called a million
  // times, with 1000000 each time. A count of zero or less calls nothing.
  for (int64_t i = vm::ToInteger(arguments[0]); i > 0; --i) {
    benchmark::DoNotOptimize(vm::CallClosure(arguments[1], {arguments[0]}));
  }
  return {};
}

const vm::ProgramImage& Image() {
  // The lambda runs once, at the first call. Flags have to be set before Dart_Initialize, and the
  // image is never deleted because isolate groups are created from its address.
  static vm::ProgramImage& image = *[] {
    const char* flag = "--enable_interpreter";
    Dart_SetVMFlags(1, &flag);
    Dart_Initialize(nullptr);
    auto* image = new vm::ProgramImage;
    auto& b = *image;
    auto& library = b.Library(kMain);
    identity =
        library.Function("identity", b.Returns(b.Any()).Takes({b.Any()}), Identity, vm::kPatchable);
    library.Function("callMany", b.Returns(b.Any()).Takes({b.Int(), b.Any()}), CallMany);
    return image;
  }();
  return image;
}

// Needs a current isolate and an open scope: the program goes into that isolate's group, and the
// library comes back as a handle of the caller's scope.
Dart_Handle Load(K& k) {
  const std::string kernel = k.Build();
  const auto program = vm::kernel::Program::ReadFrom(
      {reinterpret_cast<const uint8_t*>(kernel.data()), kernel.size()});
  vm::IsolateGroup& group = reinterpret_cast<vm::Isolate*>(Dart_CurrentIsolate())->group;
  vm::kernel::KernelLoader(group, *program).LoadProgram(false);
  return Dart_LookupLibrary(kExtra);
}

// A function "f" with a count as its parameter, called with the benchmark's argument.
template <typename Write>
void RunCode(benchmark::State& state, Write write) {
  Dart_CreateIsolateGroup("bench", &Image(), nullptr, nullptr, nullptr);
  Dart_EnterScope();
  K k;
  // `write` goes on using this reference after it has added further functions and classes to the
  // same library, as CallsFromCpp does with "g", so adding them must not move it.
  FunctionSpec& f = k.Library(kExtra).Function("f", {{"n", {}}});
  write(k, f);
  const Dart_Handle extra = Load(k);
  // Made in the outer scope, so it outlives the scope that each iteration opens and closes.
  const Dart_Handle count = Dart_NewInteger(state.range(0));
  for (auto _ : state) {
    // Without a scope for each iteration the handles of the results would pile up until the
    // benchmark ends. An error's text is read before the scope that holds it is left.
    Dart_EnterScope();
    const Dart_Handle result = Dart_Invoke(extra, "f", 1, &count);
    if (Dart_IsError(result)) state.SkipWithError(Dart_GetError(result));
    Dart_ExitScope();
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
  Dart_ExitScope();
  Dart_ShutdownIsolate();
}

void Fibonacci(benchmark::State& state) {
  RunCode(state, [](K& k, FunctionSpec& f) {
    auto& c = f.code;
    const auto small = c.NewLabel();
    // Refers to "f" by name, so it can be made before the code of "f" is written.
    const PoolEntry self = k.Direct(k.FunctionOf(kExtra, "f"), k.Descriptor(1));
    // The only parameter is at -5, just below the four words of the frame. Below 2 it is returned
    // as it is.
    c.EntryFixed(1, 0).CheckStack(0).Push(-5).PushInt(2).CompareIntLt().JumpIfTrue(small);
    c.Push(-5).PushInt(1).SubInt().DirectCall(self, 1);
    // The first call's result stays on the stack while the second argument is worked out, and
    // AddInt then takes both results. For n = 2 these are 1 and 0, which gives 1.
    c.Push(-5).PushInt(2).SubInt().DirectCall(self, 1).AddInt().ReturnTOS();
    c.Bind(small).Push(-5).ReturnTOS();
  });
}

// Were it inlined, part of the recursion would vanish and the two versions would no longer compare
// call with call.
[[gnu::noinline]] int64_t Fibonacci(int64_t n) {
  return n < 2 ? n : Fibonacci(n - 1) + Fibonacci(n - 2);
}
void FibonacciInCpp(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(Fibonacci(state.range(0)));
}

// Does `body` as often as the parameter says.
template <typename Body>
void Repeat(CodeAssembler& c, Body body) {
  const auto loop = c.NewLabel(), done = c.NewLabel();
  c.EntryFixed(1, 3).CheckStack(0).PushInt(0).PopLocal(0).PushInt(1).PopLocal(1).Bind(loop);
  // Leaves once the counter is greater than the parameter: for 3 the body runs with 1, 2 and 3,
  // for 0 not at all.
  c.CheckStack(0).Push(1).Push(-5).CompareIntGt().JumpIfTrue(done);
  body(c);
  c.Push(1).PushInt(1).AddInt().PopLocal(1).Jump(loop).Bind(done).Push(0).ReturnTOS();
}

void SumLoop(benchmark::State& state) {
  RunCode(state, [](K&, FunctionSpec& f) {
    // Adds the counter to the result, so 10000000 turns return 50000005000000.
    Repeat(f.code, [](CodeAssembler& c) { c.Push(0).Push(1).AddInt().PopLocal(0); });
  });
}

void SumLoopInCpp(benchmark::State& state) {
  for (auto _ : state) {
    int64_t sum = 0;
    for (int64_t i = 1; i <= state.range(0); ++i) {
      sum += i;
      // Keeps the compiler from replacing the loop by a formula for the sum.
      benchmark::DoNotOptimize(sum);
    }
  }
}

void CallsIntoCpp(benchmark::State& state) {
  RunCode(state, [](K& k, FunctionSpec& f) {
    const PoolEntry target = k.Direct(k.FunctionOf(kMain, "identity"), k.Descriptor(1));
    // Drop1 removes the result of the call, so that the next turn starts with the same depth.
    // Local 0 isn't touched and "f" returns 0.
    Repeat(f.code, [&](CodeAssembler& c) { c.Push(1).DirectCall(target, 1).Drop1(); });
  });
}

void CallsFromCpp(benchmark::State& state) {
  RunCode(state, [](K& k, FunctionSpec& f) {
    FunctionSpec& g = k.Library(kExtra).Function("g", {{"x", {}}});
    g.code.EntryFixed(1, 0).CheckStack(0).Push(-5).ReturnTOS();
    // Here "f" has no loop of its own. It passes its count and the constant made from "g" to
    // callMany, and the repeated calls go from there into bytecode.
    f.code.EntryFixed(1, 0).CheckStack(0).Push(-5);
    f.code.PushConstant(k.Object(k.ConstantOf(7, k.FunctionOf(kExtra, "g"))));
    f.code.DirectCall(k.Direct(k.FunctionOf(kMain, "callMany"), k.Descriptor(2)), 2).ReturnTOS();
  });
}

void InterfaceCalls(benchmark::State& state) {
  RunCode(state, [](K& k, FunctionSpec& f) {
    // Both classes have their own "m", and one pool entry serves both calls below, so the
    // receiver's class has to decide which method runs.
    for (const char* name : {"A", "B"}) {
      FunctionSpec& method = k.Library(kExtra).Class(name).Method("m");
      method.code.EntryFixed(1, 0).CheckStack(0).Push(-5).ReturnTOS();
    }
    Repeat(f.code, [&](CodeAssembler& c) {
      const auto ready = c.NewLabel();
      // Only the first turn allocates. Local 2 must be null on entry for that; afterwards it holds
      // the A, and local 0 holds the B in place of the 0.
      c.Push(2).JumpIfNotNull(ready);
      c.Allocate(k.Object(k.ClassOf(kExtra, "A"))).PopLocal(2);
      c.Allocate(k.Object(k.ClassOf(kExtra, "B"))).PopLocal(0).Bind(ready);
      const PoolEntry m = k.Interface(k.Member(k.ClassOf(kExtra, "A"), "m"), k.Descriptor(1));
      // Each turn makes two calls, so an item in the report is a pair of them.
      c.Push(0).InterfaceCall(m, 1).Drop1().Push(2).InterfaceCall(m, 1).Drop1();
    });
  });
}

void DoubleSums(benchmark::State& state) {
  RunCode(state, [](K& k, FunctionSpec& f) {
    Repeat(f.code, [&](CodeAssembler& c) {
      // Each turn stores 1.5 + 2.5 = 4.0 anew. Nothing adds up over the turns.
      c.PushConstant(k.Double(1.5)).PushConstant(k.Double(2.5)).AddDouble().PopLocal(0);
    });
  });
}

// The functions' code isn't read.
void LoadKernel(benchmark::State& state) {
  K k;
  for (int64_t i = 0; i < state.range(0); ++i) {
    k.Library(kExtra)
        .Function(std::to_string(i), {{"x", {}}})
        .code.EntryFixed(1, 0)
        .Push(-5)
        .ReturnTOS();
  }
  // Built once, ahead of the timed loop. The loop itself makes a new group each time, so that a
  // load doesn't meet what the one before it left, and its time includes making and ending that
  // group.
  const std::string kernel = k.Build();
  for (auto _ : state) {
    Dart_CreateIsolateGroup("bench", &Image(), nullptr, nullptr, nullptr);
    Dart_EnterScope();
    const auto program = vm::kernel::Program::ReadFrom(
        {reinterpret_cast<const uint8_t*>(kernel.data()), kernel.size()});
    vm::IsolateGroup& group = reinterpret_cast<vm::Isolate*>(Dart_CurrentIsolate())->group;
    vm::kernel::KernelLoader(group, *program).LoadProgram(true);
    Dart_ExitScope();
    Dart_ShutdownIsolate();
  }
  // An item is one function of the kernel.
  state.SetItemsProcessed(state.iterations() * state.range(0));
}

// The name has two overloads; the one that takes a State is registered here.
BENCHMARK(Fibonacci)->Arg(30)->Unit(benchmark::kMillisecond);
BENCHMARK(FibonacciInCpp)->Arg(30)->Unit(benchmark::kMillisecond);
BENCHMARK(SumLoop)->Arg(10000000)->Unit(benchmark::kMillisecond);
BENCHMARK(SumLoopInCpp)->Arg(10000000)->Unit(benchmark::kMillisecond);
BENCHMARK(CallsIntoCpp)->Arg(1000000)->Unit(benchmark::kMillisecond);
BENCHMARK(CallsFromCpp)->Arg(1000000)->Unit(benchmark::kMillisecond);
BENCHMARK(InterfaceCalls)->Arg(1000000)->Unit(benchmark::kMillisecond);
BENCHMARK(DoubleSums)->Arg(10000000)->Unit(benchmark::kMillisecond);
// Two sizes show how loading grows: if it is linear, the items per second stay about the same.
BENCHMARK(LoadKernel)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

}  // namespace
