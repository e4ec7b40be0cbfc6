// What a program's drawing costs: the time for each rectangle stays the same however many there
// are.
#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstdlib>

#include "engine/ui/dart_ui_table.h"
#include "engine/ui/ui_dart_state.h"

namespace {

bool StartProgram() {
  // Static, because its address is handed to the isolate group and must stay valid after this
  // function returns.
  static auto state = std::make_shared<engine::UIDartState>(engine::TaskRunners(), nullptr, true);
  char* error = Dart_Initialize(nullptr);
  const vm::ProgramImage* image = error ? nullptr : Dart_OpenProgramImage(TEST_PROGRAM, &error);
  if (!image || !Dart_CreateIsolateGroup("bench", image, nullptr, &state, &error)) {
    std::fprintf(stderr, "%s\n", error);
    std::abort();
  }
  state->DidCreateIsolate("bench");
  // This scope stays open, so the handles made outside the loop's own scopes have one to live in.
  Dart_EnterScope();
  Dart_SetNativeResolver(Dart_LookupLibrary("dart:ui"), engine::ResolveFfiNativeFunction);
  return true;
}

void DrawRects(benchmark::State& state) {
  // The library calls this function several times, for each count and to find the number of
  // iterations, but the program may start only once.
  [[maybe_unused]] static const bool started = StartProgram();
  for (auto _ : state) {
    // A scope for each round frees its handles, which would otherwise pile up over the iterations.
    Dart_EnterScope();
    const Dart_Handle count = Dart_NewInteger(state.range(0));
    benchmark::DoNotOptimize(Dart_Invoke(Dart_RootLibrary(), "drawMany", 1, &count));
    Dart_ExitScope();
  }
  // Counts rectangles, not calls, so that the rates for 1,000 and 10,000 can be compared.
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(DrawRects)->Arg(1'000)->Arg(10'000)->Unit(benchmark::kMicrosecond);

}  // namespace
