// What a frame costs, on the UI thread and with its drawing. The cost of a change grows with what
// lies in the same layer, not with the page.
#include <benchmark/benchmark.h>

#include "framework/tests/column.h"
#include "framework/tests/field.h"
#include "framework/tests/late_list.h"
#include "framework/tests/swiper.h"

namespace host {
namespace {

// Rows of ten boxes, each row a layer of its own, if they aren't plain.
class Page {
 public:
  Page(Window& window, int count, bool is_plain = false) : root_(window) {
    TransformationMatrix still;
    for (int i = 0; i < count / 10; ++i) {
      boxes_.push_back(std::make_unique<Element>(window));
      Element& row = static_cast<Element&>(boxes_.back()->Width(300).Height(20));
      if (!is_plain) row.Matrix(still);
      root_.Append(row);
      for (int k = 0; k < 9; ++k) {
        boxes_.push_back(std::make_unique<Element>(window));
        row.Append(boxes_.back()->Width(20).Height(2).Color(0xFF336699 + k));
      }
    }
  }
  Element& root() { return root_; }
  Element& middle() { return *boxes_[boxes_.size() / 2 / 10 * 10 + 5]; }

 private:
  Element root_;
  std::vector<std::unique_ptr<Element>> boxes_;
};

void FirstFrame(benchmark::State& state) {
  for (auto _ : state) {
    Window window(1, 2, 375, 667);
    Page page(window, static_cast<int>(state.range(0)));
    window.Show(page.root());
    window.Settle();
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(FirstFrame)->Arg(1'000)->Arg(10'000)->Unit(benchmark::kMillisecond);

template <bool moves>
void FrameAfterAChange(benchmark::State& state) {
  Window window(1, 2, 375, 667);
  Page page(window, static_cast<int>(state.range(0)));
  window.Show(page.root());
  window.Settle();
  TransformationMatrix matrix;
  int step = 0;
  for (auto _ : state) {
    ++step;
    if (moves) {
      matrix.m[3][0] = step % 100;
      page.middle().Matrix(matrix);
    } else {
      page.middle().Color(0xFF000000 + step);
    }
    window.Frame();
  }
}
BENCHMARK(FrameAfterAChange<false>)
    ->Name("Colour")
    ->Arg(1'000)
    ->Arg(10'000)
    ->Unit(benchmark::kMicrosecond);
BENCHMARK(FrameAfterAChange<true>)
    ->Name("Matrix")
    ->Arg(1'000)
    ->Arg(10'000)
    ->Unit(benchmark::kMicrosecond);

void AppendedRows(benchmark::State& state) {
  for (auto _ : state) {
    Window window(1, 2, 375, 667);
    Page page(window, 10);
    window.Show(page.root());
    window.Settle();
    std::vector<std::unique_ptr<Element>> rows;
    for (int i = 0; i < state.range(0); ++i) {
      rows.push_back(std::make_unique<Element>(window));
      page.root().Append(rows.back()->Height(20));
    }
    window.Settle();
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(AppendedRows)->Arg(1'000)->Arg(10'000)->Unit(benchmark::kMillisecond);

// Under a finger. What isn't near costs next to nothing.
void MovingSwiper(benchmark::State& state) {
  Window window(1, 2, 200, 100);
  swiper::Swiper swiper(window, swiper::Colors(static_cast<int>(state.range(0))), {});
  window.Show(swiper);
  window.Settle();
  window.Point(ui::PointerPhase::kDown, 190, 50);
  int step = 0;
  for (auto _ : state) {
    window.Point(ui::PointerPhase::kMove, 150 - ++step % 100, 50);
    window.Frame();
  }
}
BENCHMARK(MovingSwiper)->Arg(3)->Arg(100)->Unit(benchmark::kMicrosecond);

// A long list costs as much as what one sees of it.
void FirstFrameOfAList(benchmark::State& state) {
  for (auto _ : state) {
    Window window(1, 2, 300, 400);
    LateList list(window, static_cast<size_t>(state.range(0)));
    window.Show(list);
    window.Frame();
  }
}
BENCHMARK(FirstFrameOfAList)->Arg(1'000)->Arg(10'000)->Unit(benchmark::kMillisecond);

// Back and forth, so that all rows are mounted after a while, or one row put in at the front.
template <bool inserts>
void FrameOfAList(benchmark::State& state) {
  Window window(1, 2, 300, 400);
  LateList list(window, static_cast<size_t>(state.range(0)));
  window.Show(list);
  window.Settle();
  int step = 0;
  for (auto _ : state) {
    if (inserts) {
      list.InsertRow(0, 50, 0xFF336699);
    } else {
      const auto offset = static_cast<float>(++step % 1'000 * 10);
      window.Call<Slot::kScrollViewScrollTo>(list.content(), ScrollToOptions{.offset = offset});
    }
    window.Frame();
  }
}
BENCHMARK(FrameOfAList<false>)
    ->Name("ScrollingAList")
    ->Arg(1'000)
    ->Arg(10'000)
    ->Unit(benchmark::kMicrosecond);
BENCHMARK(FrameOfAList<true>)
    ->Name("RowAtTheFront")
    ->Arg(1'000)
    ->Arg(10'000)
    ->Unit(benchmark::kMicrosecond)
    ->Iterations(300);

void MovingColumn(benchmark::State& state) {
  Window window(1, 2, 100, 250);
  Column column(window, static_cast<int>(state.range(0)), {.indicator_height = 50});
  window.Show(column);
  window.Settle();
  window.Point(ui::PointerPhase::kDown, 50, 240);
  int step = 0;
  for (auto _ : state) {
    window.Point(ui::PointerPhase::kMove, 50, 230 - ++step % 200);
    window.Frame();
  }
}
BENCHMARK(MovingColumn)->Arg(10)->Arg(1'000)->Unit(benchmark::kMicrosecond);

// A letter and its frame, then it is deleted again. With the nodes of the page and the letters of
// the field.
void Keystrokes(benchmark::State& state) {
  Window window(1, 2, 375, 667);
  Page page(window, static_cast<int>(state.range(0)), /*is_plain=*/true);
  Field field(window, {.is_multi_line = true,
                       .max_length = -1,
                       .value = std::string(static_cast<size_t>(state.range(1)), 'a')});
  Element root(window);
  root.Append(field);
  root.Append(page.root());
  window.Show(root);
  window.Settle();
  window.Call<Slot::kFocusInputRenderObject>(field.input());
  const ui::KeyData backspace{259, 0, 1, 0};
  for (auto _ : state) {
    window.Send("flutter/textinput", "b");
    window.Frame();
    window.Send("flutter/keyevent", {reinterpret_cast<const char*>(&backspace), sizeof(backspace)});
    window.Frame();
    Field::told.clear();
  }
}
BENCHMARK(Keystrokes)
    ->Args({100, 10})
    ->Args({10'000, 10})
    ->Args({100, 100})
    ->Args({100, 1'000})
    ->Args({100, 10'000})
    ->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace host
