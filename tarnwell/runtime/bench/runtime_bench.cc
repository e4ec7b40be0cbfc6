#include <benchmark/benchmark.h>

#include "tarnwell/renderer/exports.h"
#include "tarnwell/renderer/flutter_engine.h"
#include "tarnwell/renderer/window.h"
#include "tarnwell/runtime/tests/engine_double.h"

namespace tarnwell {
namespace {

void UpdateOpacity(Object, double opacity) { benchmark::DoNotOptimize(opacity); }

// What a widget pays for an update: through its slot, and through the function's bare pointer.
void BM_SlotCall(benchmark::State& state) {
  FfiTable table;
  table.Register(SlotOf<Slot::kUpdateOpacity>::key, reinterpret_cast<void*>(UpdateOpacity));
  benchmark::DoNotOptimize(&table);
  for (auto _ : state) {
    table.Call<Slot::kUpdateOpacity>(nullptr, 0.5);
    benchmark::ClobberMemory();
  }
}
BENCHMARK(BM_SlotCall);

void BM_PointerCall(benchmark::State& state) {
  auto pointer = UpdateOpacity;
  benchmark::DoNotOptimize(&pointer);
  for (auto _ : state) {
    pointer(nullptr, 0.5);
    benchmark::ClobberMemory();
  }
}
BENCHMARK(BM_PointerCall);

// Calls that wait for the window, and run when it is ready.
void BM_WaitingCalls(benchmark::State& state) {
  InitDartAPIDLTarnwell(Dart_GetApiData());
  EngineDouble engine;
  const TaskRunners runners{engine.runner(), engine.runner(), engine.runner()};
  int64_t calls = 0;
  for (auto _ : state) {
    engine.Run([&] {
      const auto data = std::make_shared<WindowData>(engine.runner());
      const auto window = std::make_shared<Window>(1, base::WeakPtr<Runtime>(), runners, data);
      for (int64_t i = 0; i < state.range(0); ++i) window->RunInIsolate([&](Window&) { ++calls; });
      window->OnReady(FlutterEngine::Current());
    });
  }
  state.SetItemsProcessed(calls);
}
BENCHMARK(BM_WaitingCalls)->Arg(1000)->Arg(10000)->UseRealTime();

}  // namespace
}  // namespace tarnwell
