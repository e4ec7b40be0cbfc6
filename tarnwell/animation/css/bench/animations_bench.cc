// A frame costs what moves in it, whatever stands beside that.
#include <benchmark/benchmark.h>

#include <string>

#include "tarnwell/widgets/tests/widget_document.h"

namespace tarnwell {
namespace {

// So many elements that move, and so many that merely might.
void BM_Frame(benchmark::State& state) {
  WidgetDocument page(
      "@keyframes m{to{transform:translateX(99px)}}"
      ".m{animation:m 1s infinite linear} .t{transition:opacity 1s}");
  for (int i = 0; i < state.range(0); ++i) page.Add(page.root(), "view.m");
  for (int i = 0; i < state.range(1); ++i) page.Add(page.root(), "view.t");
  page.Update();
  double seconds = 1;
  page.CallsOfFrame(seconds);
  size_t calls = 0;
  for (auto _ : state) {
    calls = page.CountCallsOfFrame(seconds += .016);
  }
  state.counters["calls"] = static_cast<double>(calls);
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(BM_Frame)->Args({100, 0})->Args({1000, 0})->Args({10, 100})->Args({10, 10000});

}  // namespace
}  // namespace tarnwell
