#include <benchmark/benchmark.h>

#include <string>
#include <vector>

#include "tarnwell/widgets/tests/widget_document.h"

// What it costs to bring a document to the framework. The recorder's own work is in the times, so
// that they are to be compared with each other alone.
namespace tarnwell {
namespace {

constexpr const char* kCss = ".row{height:20px} .half{opacity:.5}";

std::vector<std::string> Rows(int64_t count) {
  std::vector<std::string> rows;
  for (int64_t i = 0; i < count; i += 2) {
    rows.push_back("view.row");
    rows.push_back(" view");
  }
  return rows;
}

// A whole page at once; the time is that of one node.
void ShowPage(benchmark::State& state) {
  const std::vector<std::string> rows = Rows(state.range(0));
  for (auto _ : state) {
    state.PauseTiming();
    auto page = std::make_unique<WidgetDocument>(kCss);
    page->Build(page->root(), rows);
    state.ResumeTiming();
    page->Update();
    page->Layout();
    state.PauseTiming();
    page = nullptr;
    state.ResumeTiming();
  }
  state.counters["node"] = benchmark::Counter(
      static_cast<double>(state.range(0)),
      benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
BENCHMARK(ShowPage)->Arg(1'000)->Arg(10'000)->Unit(benchmark::kMillisecond);

// On a page with so many nodes: one edit with its frame, and the slot calls that it takes.
template <typename Edit>
void MeasureEdit(benchmark::State& state, Edit edit) {
  WidgetDocument page(kCss);
  ShadowNode& first = page.Build(page.root(), Rows(state.range(0)));
  page.Update();
  page.Layout();
  page.recorder().Take();
  size_t calls = 0;
  int64_t step = 0;
  for (auto _ : state) {
    edit(page, first, ++step);
    page.Update();
    page.Layout();
    calls += page.recorder().Take().size();
  }
  state.counters["slot calls"] =
      static_cast<double>(calls) / static_cast<double>(state.iterations());
}

void AppendRow(benchmark::State& state) {
  MeasureEdit(state, [](WidgetDocument& page, ShadowNode&, int64_t) {
    page.Forget(*page.root().last_child());
    page.Build(page.root(), {"view.row", " view"});
  });
}
BENCHMARK(AppendRow)->Arg(1'000)->Arg(10'000)->Unit(benchmark::kMicrosecond);

void ChangeOpacity(benchmark::State& state) {
  MeasureEdit(state, [](WidgetDocument& page, ShadowNode& row, int64_t step) {
    page.SetStyle(row, "opacity:." + std::to_string(1 + step % 9));
  });
}
BENCHMARK(ChangeOpacity)->Arg(1'000)->Arg(10'000)->Unit(benchmark::kMicrosecond);

void LayOutOneLeaf(benchmark::State& state) {
  MeasureEdit(state, [](WidgetDocument& page, ShadowNode& row, int64_t step) {
    page.SetStyle(*row.first_child(), "height:" + std::to_string(1 + step % 9) + "px");
  });
}
BENCHMARK(LayOutOneLeaf)->Arg(1'000)->Arg(10'000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace tarnwell
