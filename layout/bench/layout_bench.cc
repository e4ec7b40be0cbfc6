// What counts most is how often the host has to measure: every call crosses into the framework and
// breaks text into lines there. "measures" is that number per layout.

#include <benchmark/benchmark.h>

#include <cmath>
#include <string>

#include "layout/tests/tree.h"

namespace bo::layout {
namespace {

// Ten children a node, as deep as it takes for `nodes`, with text in every tenth leaf.
std::string Page(const std::string& style, size_t nodes) {
  // The number asked for is only a guide, as the division further down cuts off and the last level
  // adds ten leaves. 10'000 goes down over 1'000 and 100 to 10, which makes 1 + 10 + 100 + 1'000 *
  // 11 = 11'111 nodes, 1'000 of them with text.
  if (nodes <= 1) return "h:10";
  if (nodes <= 11)
    return style + " [text:6x20x10, h:10, h:10, h:10, h:10, h:10, h:10, h:10, h:10, h:10]";
  std::string text = style + " [";
  for (int i = 0; i < 10; ++i) text += (i > 0 ? ", " : "") + Page(style, nodes / 10);
  return text + "]";
}

// Both arrays are indexed by the first argument of a benchmark, so they must keep the same order,
// and the 0 and 1 in the registrations must fit their length.
constexpr const char* kStyles[] = {"d:flex fd:column bs:border-box", "d:block"};
constexpr const char* kStyleNames[] = {"columns", "blocks"};

// `before` is the count that the tree had reached ahead of the timed loop. kAvgIterations divides
// the rest by the iterations: 300 calls in 100 iterations show as 3.
void CountMeasures(benchmark::State& state, const TestTree& tree, int before) {
  state.counters["measures"] =
      benchmark::Counter(tree.measure_calls() - before, benchmark::Counter::kAvgIterations);
  state.counters["nodes"] = static_cast<double>(tree.nodes().size());
}

void FullPass(benchmark::State& state) {
  TestTree tree(Page(kStyles[state.range(0)], static_cast<size_t>(state.range(1))));
  state.SetLabel(kStyleNames[state.range(0)]);
  for (auto _ : state) {
    // Marking walks the whole tree as well, so the clock stands still for it. Without new marks
    // only the first iteration would have a full layout to do.
    state.PauseTiming();
    BONodeMarkDirtyAndPropagateToDescendants(tree.root());
    state.ResumeTiming();
    tree.layout();
  }
  CountMeasures(state, tree, 0);
}
BENCHMARK(FullPass)->ArgsProduct({{0, 1}, {10'000, 100'000}})->Unit(benchmark::kMillisecond);

// The first layout stays out of the result: it runs ahead of the loop, and `before` is read behind
// it. What remains is the cost of one marked node.
void LayOutAfterDirtyLeaf(benchmark::State& state, TestTree& tree, NodePtr leaf) {
  tree.layout();
  const int before = tree.measure_calls();
  for (auto _ : state) {
    BONodeMarkDirty(leaf);
    tree.layout();
  }
  CountMeasures(state, tree, before);
}

void OneDirtyLeaf(benchmark::State& state) {
  TestTree tree(Page(kStyles[state.range(0)], static_cast<size_t>(state.range(1))));
  state.SetLabel(kStyleNames[state.range(0)]);
  LayOutAfterDirtyLeaf(state, tree, tree.nodes()[tree.nodes().size() / 2]);
}
BENCHMARK(OneDirtyLeaf)->ArgsProduct({{0, 1}, {10'000, 100'000}})->Unit(benchmark::kMicrosecond);

void OneDirtyRowOfList(benchmark::State& state) {
  std::string list = std::string(kStyles[state.range(0)]) + " [";
  for (int i = 0; i < 10'000; ++i)
    list += (i > 0 ? ", " : "") + std::string("d:flex [text:6x20x10]");
  TestTree tree(list + "]");
  state.SetLabel(kStyleNames[state.range(0)]);
  // The list, 10'000 rows and a text in each make 20'001 nodes, so this index is the middle one.
  LayOutAfterDirtyLeaf(state, tree, tree.nodes()[10'000]);
}
BENCHMARK(OneDirtyRowOfList)->DenseRange(0, 1)->Unit(benchmark::kMicrosecond);

void Nest(benchmark::State& state) {
  constexpr const char* kLevels[][2] = {
      {"d:flex ai:flex-start", "d:flex ai:flex-start"},
      {"d:flex fd:column ai:center", "d:flex fd:column ai:center"},
      {"d:flex fd:column ai:center", "d:flex ai:flex-start"},
      {"d:flex fd:column ai:center pl:1%", "d:flex ai:flex-start pr:1% max-w:90%"}};
  constexpr const char* kNames[] = {"rows", "columns", "alternating",
                                    "alternating with percentages"};
  std::string nest = "text:6x20x10";
  // Builds from the inside out, with level 0 innermost. Each level adds a container and a small
  // text, so 100 levels make 201 nodes. If every level measured its content twice, the calls would
  // double from level to level.
  for (int64_t level = 0; level < state.range(1); ++level)
    nest = std::string(kLevels[state.range(0)][level % 2]) + " [text:1x5x5, " + nest + "]";
  TestTree tree(nest);
  state.SetLabel(kNames[state.range(0)]);
  for (auto _ : state) {
    // Unlike in FullPass, the marking is part of the measured time here.
    BONodeMarkDirtyAndPropagateToDescendants(tree.root());
    tree.layout();
  }
  CountMeasures(state, tree, 0);
}
BENCHMARK(Nest)->ArgsProduct({{0, 1, 2, 3}, {100, 1000}})->Unit(benchmark::kMicrosecond);

void BuildAndFree(benchmark::State& state) {
  for (auto _ : state) {
    std::vector<NodePtr> nodes;
    for (int64_t i = 0; i < state.range(0); ++i) {
      nodes.push_back(BONodeNew());
      BONodeStyleSetWidth(nodes.back(), 10);
      // Nodes 1 to 10 hang under node 0, 11 to 20 under node 1. Parents stand before their
      // children in the vector, so they are also freed first.
      if (i > 0) BONodeAppendChild(nodes[static_cast<size_t>((i - 1) / 10)], nodes.back());
    }
    for (const NodePtr node : nodes) BONodeFree(node);
  }
}
BENCHMARK(BuildAndFree)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond);

void RemoveOneByOne(benchmark::State& state) {
  const NodePtr list = BONodeNew();
  std::vector<NodePtr> rows;
  for (int64_t i = 0; i < state.range(0); ++i) rows.push_back(BONodeNew());
  for (auto _ : state) {
    for (const NodePtr row : rows) BONodeAppendChild(list, row);
    // Each removal takes the first of the rows that are left. Afterwards the list is empty again,
    // as the next iteration needs it.
    for (const NodePtr row : rows) BONodeRemoveChild(list, row);
  }
  for (const NodePtr row : rows) BONodeFree(row);
  BONodeFree(list);
}
BENCHMARK(RemoveOneByOne)->Arg(2'000)->Arg(20'000)->Unit(benchmark::kMicrosecond);

void ReapplyStyle(benchmark::State& state) {
  TestTree tree("w:10 pl:5% d:flex");
  tree.layout();
  for (auto _ : state) {
    BONodeStyleSetWidth(tree.root(), 10);
    BONodeStyleSetPaddingLeftPercentage(tree.root(), 0.05f);
    BONodeStyleSetDisplay(tree.root(), {8, {}});
  }
  // Tests the node once behind the loop, so that the check costs no measured time. It relies on
  // the layout ahead of the loop, and on the three setters repeating exactly the values that the
  // tree was made with.
  if (BONodeIsDirty(tree.root())) state.SkipWithError("an unchanged style marked the node");
}
BENCHMARK(ReapplyStyle);

}  // namespace
}  // namespace bo::layout
