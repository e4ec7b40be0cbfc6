/*
 * Measures what it costs to style generated documents: a first pass over everything, then small
 * changes to a document that is already styled. A benchmark changes something and calls Update,
 * which does the styling, and timing is paused around work that isn't to be counted. Changes
 * alternate between two values or run through a list, so that each round really has something new
 * to style; SetSameClass does the opposite on purpose.
 */
#include <benchmark/benchmark.h>

#include <string>
#include <vector>

#include "tarnwell/style/tests/test_document.h"

namespace tarnwell {
namespace {

// A page as apps have them: most rules concern one component each.
std::string Sheet(int rules) {
  // Five rules that the rows use, followed by as many generated ones as asked for. With 500 there
  // are 125 of each of the four kinds below.
  std::string sheet =
      ".row{display:flex;padding-left:8px;border-bottom-width:1px;border-bottom-style:solid}"
      ".title{font-size:15px;color:rgb(20,20,20)}"
      ".row .note{color:rgb(120,120,120);margin-top:0.5em}"
      ".selected{background-color:rgb(230,240,255)}"
      "cell{flex-grow:1}";
  for (int i = 0; i < rules; ++i) {
    const std::string name = std::to_string(i);
    // Rows from AddRows have none of these components or ids, so the generated rules don't apply
    // to them. Those that end in .title, cell or .row still fit a node in their last part and fail
    // only on an ancestor or the id.
    switch (i % 4) {
      case 0:
        sheet += ".component-" + name + "{width:10px;height:10px}";
        break;
      case 1:
        sheet += ".component-" + name + " .title{color:rgb(1,2,3)}";
        break;
      case 2:
        sheet += ".component-" + name + ">.row>cell{opacity:0.5}";
        break;
      default:
        sheet += "#item-" + name + ".row{margin-left:3px}";
    }
  }
  return sheet;
}

// Rows of three cells.
void AddRows(TestDocument& document, ShadowNode& list, int rows) {
  for (int i = 0; i < rows; ++i) {
    // A leading space puts a line one level deeper. Each row is four nodes, which is why
    // FirstStyle divides by four: 10,000 nodes are 2,500 rows.
    document.Build(list, {"view.row", " cell.title", " cell.note", " cell"});
  }
}

// The time is that of the first pass alone, for each node.
void FirstStyle(benchmark::State& state) {
  const int nodes = state.range(0);
  const std::string sheet = Sheet(state.range(1));
  for (auto _ : state) {
    state.PauseTiming();
    {
      TestDocument document(sheet);
      AddRows(document, document.root(), nodes / 4);
      state.ResumeTiming();
      document.Update();
      // Paused before the block ends, so that taking the document down isn't counted.
      state.PauseTiming();
    }
    // The next round starts by pausing, and the timer has to be running for that.
    state.ResumeTiming();
  }
  // The inverted rate is seconds per node: rounds of 10 ms over 10,000 nodes give one microsecond.
  state.counters["per_node"] =
      benchmark::Counter(double(nodes) * state.iterations(),
                         benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}
BENCHMARK(FirstStyle)
    ->ArgNames({"nodes", "rules"})
    ->Args({10000, 500})
    ->Args({50000, 500})
    ->Args({10000, 2000})
    ->Unit(benchmark::kMillisecond);

// 20,000 nodes in as many components, each with rules for names that all of them use.
void Components(benchmark::State& state) {
  const int components = state.range(0);
  std::string sheet;
  std::vector<std::string> lines;
  for (int i = 0; i < components; ++i) {
    const std::string name = "component-" + std::to_string(i);
    sheet += "." + name + " .title{color:rgb(1,2,3)} ." + name + ">.row>cell{opacity:0.5}";
    lines.push_back("view." + name);
    // Whole rows only: 50 components get 100 rows each, 20,000 nodes besides the components. With
    // 400 it is 12 rows each, 19,200 nodes and 400 components.
    for (int row = 0; row < 5000 / components; ++row) {
      lines.insert(lines.end(), {" view.row", "  cell.title", "  cell.note", "  cell"});
    }
  }
  for (auto _ : state) {
    state.PauseTiming();
    {
      TestDocument document(sheet);
      document.Build(document.root(), lines);
      state.ResumeTiming();
      document.Update();
      state.PauseTiming();
    }
    state.ResumeTiming();
  }
}
BENCHMARK(Components)->Arg(50)->Arg(400)->Unit(benchmark::kMillisecond);

// Another theme for 10,000 rows, each with a style of its own that uses its colours.
void Theme(benchmark::State& state) {
  TestDocument document(".light{--ink:#000;--gap:4px} .dark{--ink:#fff;--gap:5px}");
  for (int i = 0; i < 10000; ++i) {
    // The widths all differ, so no two rows have the same style.
    document.Add(document.root(),
                 "view {color:var(--ink); margin:var(--gap); width:" + std::to_string(i) + "px}");
  }
  bool dark = false;
  for (auto _ : state) {
    document.SetClass(document.root(), (dark = !dark) ? "dark" : "light");
    document.Update();
  }
}
BENCHMARK(Theme)->Unit(benchmark::kMillisecond);

void ToggleClass(benchmark::State& state) {
  TestDocument document(Sheet(500));
  AddRows(document, document.root(), state.range(0));
  document.Update();
  // The second row, so that there are siblings on both sides of the one that changes.
  ShadowNode& row = *document.root().first_child()->next_sibling();
  bool selected = false;
  for (auto _ : state) {
    selected = !selected;
    document.SetClass(row, selected ? "row selected" : "row");
    document.Update();
  }
}
BENCHMARK(ToggleClass)->ArgName("siblings")->Arg(100)->Arg(10000);

void InlineTransform(benchmark::State& state) {
  TestDocument document(Sheet(500));
  AddRows(document, document.root(), 1000);
  document.Update();
  ShadowNode& row = *document.root().first_child();
  // Parsed ahead, so that the loop measures setting and applying a style but no parsing. After the
  // last of the 60 it begins again with the first, and neighbours always differ.
  std::vector<base::RefPtr<const CSSStyleDeclaration>> frames;
  for (int i = 0; i < 60; ++i) {
    frames.push_back(document.engine().ParseInlineStyle(
        base::String::FromUtf8("transform:translateX(" + std::to_string(i) + "px)")));
  }
  size_t frame = 0;
  for (auto _ : state) {
    row.SetInlineStyle(frames[frame++ % frames.size()]);
    document.Update();
  }
}
BENCHMARK(InlineTransform);

void AppendRow(benchmark::State& state) {
  TestDocument document(Sheet(500));
  AddRows(document, document.root(), state.range(0));
  document.Update();
  for (auto _ : state) {
    AddRows(document, document.root(), 1);
    document.Update();
    // The row is taken away, and that is styled, off the clock. Each round thus appends to a list
    // of the same length.
    state.PauseTiming();
    document.Remove(*document.root().last_child());
    document.Update();
    state.ResumeTiming();
  }
}
BENCHMARK(AppendRow)->ArgName("rows")->Arg(100)->Arg(10000);

void ColorOnRoot(benchmark::State& state) {
  TestDocument document(".row{padding-left:8px}.note{opacity:0.5}");
  AddRows(document, document.root(), 2500);
  document.Update();
  bool dark = false;
  for (auto _ : state) {
    // The sheet sets no colour, so the root's is inherited by all 10,000 nodes of the rows.
    dark = !dark;
    document.SetStyle(document.root(), dark ? "color:white" : "color:black");
    document.Update();
  }
}
BENCHMARK(ColorOnRoot)->Unit(benchmark::kMicrosecond);

// All but the first part of the selector matches, in as many ways as there are.
void DeepNearMatch(benchmark::State& state) {
  TestDocument document(".x .a .a .a .a .a .z{color:red}");
  // It stands beside the chain and not above it, so the class exists in the document but is never
  // an ancestor of the subject. At depth 40 there are 658,008 ways to place the five .a parts
  // before the search for .x fails.
  document.Add(document.root(), "view.x");
  ShadowNode* parent = &document.root();
  for (int i = 0; i < state.range(0); ++i) parent = &document.Add(*parent, "view.a");
  ShadowNode& subject = document.Add(*parent, "view");
  document.Update();
  bool is_subject = false;
  for (auto _ : state) {
    is_subject = !is_subject;
    document.SetClass(subject, is_subject ? "z" : "");
    document.Update();
  }
}
BENCHMARK(DeepNearMatch)->ArgName("depth")->Arg(40)->Arg(400);

void SetSameClass(benchmark::State& state) {
  TestDocument document(Sheet(500));
  AddRows(document, document.root(), 2500);
  document.Update();
  for (auto _ : state) {
    // Each node gets the class it already has, 10,000 calls a round. The last cell was built
    // without one, hence the empty string.
    for (ShadowNode* row = document.root().first_child(); row; row = row->next_sibling()) {
      document.SetClass(*row, "row");
      document.SetClass(*row->first_child(), "title");
      document.SetClass(*row->first_child()->next_sibling(), "note");
      document.SetClass(*row->last_child(), "");
    }
    document.Update();
  }
}
BENCHMARK(SetSameClass)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace tarnwell
