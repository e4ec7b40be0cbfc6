/*
 * Measures how fast lists of lengths are resolved to numbers, once for plain units and once for
 * calc() expressions. Both benchmarks build their list before the timed loop, so that only
 * resolving is measured.
 */
#include <benchmark/benchmark.h>

#include <cstdint>
#include <vector>

#include "tarnwell/common/calculation_value.h"
#include "tarnwell/common/length.h"

namespace tarnwell {
namespace {

using base::MakeRefCounted;

constexpr LengthConversionData kData{
    .viewport_width = 375, .viewport_height = 812, .font_size = 16, .root_font_size = 16};

void ResolveAll(benchmark::State& state, const std::vector<Length>& lengths) {
  for (auto _ : state) {
    float sum = 0;
    for (const Length& length : lengths) sum += FloatValueForLength(length.Resolve(kData), 300);
    // Uses the sum, or the compiler could drop the whole calculation.
    benchmark::DoNotOptimize(sum);
  }
  // Reports a rate per length, which makes the two list sizes comparable.
  state.SetItemsProcessed(state.iterations() * lengths.size());
}

void BM_ResolvePlainLengths(benchmark::State& state) {
  std::vector<Length> lengths;
  for (int64_t i = 0; i < state.range(0); ++i) {
    // The kinds repeat as 1, 6, 7, 1, 9, 10. The numbers depend on the order of Length::Kind.
    lengths.emplace_back(static_cast<Length::Kind>(i % 3 == 0 ? 1 : 5 + i % 6), 0.5f);
  }
  ResolveAll(state, lengths);
}
BENCHMARK(BM_ResolvePlainLengths)->Arg(10'000)->Arg(100'000);

// calc(100% - 2 * 10vw)
void BM_ResolveCalculatedLengths(benchmark::State& state) {
  using Operator = MathBinaryExpression::Operator;
  std::vector<Length> lengths;
  for (int64_t i = 0; i < state.range(0); ++i) {
    // Each length gets five nodes of its own; nothing is shared between them.
    lengths.emplace_back(MakeRefCounted<CalculationValue>(MakeRefCounted<MathBinaryExpression>(
        Operator::Subtract, MakeRefCounted<MathLengthExpression>(Length::Percent(1)),
        MakeRefCounted<MathBinaryExpression>(
            Operator::Multiply, MakeRefCounted<MathNumberExpression>(2),
            MakeRefCounted<MathLengthExpression>(Length(Length::Kind::ViewportWidth, 0.1))))));
  }
  ResolveAll(state, lengths);
}
BENCHMARK(BM_ResolveCalculatedLengths)->Arg(10'000)->Arg(100'000);

}  // namespace
}  // namespace tarnwell
