// What frames are made of: calls through the patch table, short-lived objects, collections.
#include <benchmark/benchmark.h>

#include "engine/vm/include/program_image.h"

namespace {

// These are filled in when Image() first runs; the program functions below rely on them.
vm::FunctionRef identity;
vm::ClassRef point;
vm::FieldRef next;

vm::Value Identity(const vm::Arguments& arguments) { return arguments[0]; }

vm::Value CallMany(const vm::Arguments& arguments) {
  for (int64_t i = vm::ToInteger(arguments[0]); i > 0; --i) {
    benchmark::DoNotOptimize(identity(arguments[0]));
  }
  return {};
}

// Calls now and then, for only there garbage can be collected.
vm::Value MakeMany(const vm::Arguments& arguments) {
  for (int64_t i = vm::ToInteger(arguments[0]); i > 0; --i) {
    benchmark::DoNotOptimize(point.New());
    // An argument of 1000000 gives 10000 such calls.
    if (i % 100 == 0) identity(arguments[0]);
  }
  return {};
}

vm::Value MakeChain(const vm::Arguments& arguments) {
  // Starts as null, which ends the chain: for an argument of 3 the third instance refers to the
  // second, that to the first, and the first to null. Returning the last one keeps all of them
  // reachable.
  vm::Value last;
  for (int64_t i = vm::ToInteger(arguments[0]); i > 0; --i) {
    const vm::Value instance = point.New();
    next.Set(instance, last);
    last = instance;
  }
  return last;
}

const vm::ProgramImage& Image() {
  // The lambda runs once, on the first call, and the image is never deleted, so references into it
  // hold for every isolate group made from it.
  static vm::ProgramImage& image = *[] {
    Dart_Initialize(nullptr);
    auto* image = new vm::ProgramImage;
    auto& b = *image;
    auto& library = b.Library("package:bench/main.dart");
    const auto takes_integer = b.Returns(b.Any()).Takes({b.Int()});
    identity = library.Function("identity", takes_integer, Identity, vm::kPatchable);
    point = library.Class("Point").Field("x", b.Any()).Field("next", b.Any(), &next);
    library.Function("callMany", takes_integer, CallMany);
    library.Function("makeMany", takes_integer, MakeMany);
    library.Function("makeChain", takes_integer, MakeChain);
    return image;
  }();
  return image;
}

// Runs the function with the benchmark's argument inside an isolate of its own.
void RunFunction(benchmark::State& state, const char* name, bool collect_afterwards) {
  Dart_CreateIsolateGroup("bench", &Image(), nullptr, nullptr, nullptr);
  Dart_EnterScope();
  const Dart_Handle count = Dart_NewInteger(state.range(0));
  const auto call = [&] { return Dart_Invoke(Dart_RootLibrary(), name, 1, &count); };
  // The chain is built before the timing starts, and its handle belongs to the outer scope, so
  // each timed collection finds all the instances alive.
  if (collect_afterwards) call();
  for (auto _ : state) {
    if (collect_afterwards) {
      Dart_CollectGarbage();
    } else {
      // A scope for each iteration gives up the handle of the result; otherwise handles would pile
      // up in the outer scope, each one a root.
      Dart_EnterScope();
      call();
      Dart_ExitScope();
    }
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
  Dart_ExitScope();
  Dart_ShutdownIsolate();
}

void PatchableCalls(benchmark::State& state) { RunFunction(state, "callMany", false); }
void ShortLivedObjects(benchmark::State& state) { RunFunction(state, "makeMany", false); }
void CollectionWithLiveObjects(benchmark::State& state) { RunFunction(state, "makeChain", true); }

BENCHMARK(PatchableCalls)->Arg(1000000)->Unit(benchmark::kMillisecond);
BENCHMARK(ShortLivedObjects)->Arg(1000000)->Arg(10000000)->Unit(benchmark::kMillisecond);
BENCHMARK(CollectionWithLiveObjects)->Arg(100000)->Arg(1000000)->Unit(benchmark::kMillisecond);

}  // namespace
