/*
 * Times the tokenizer alone, on rules like those of a real sheet and on one piece repeated many
 * times. Both go through `tokenize`, which reads the whole text with a new tokenizer in every pass
 * and reports bytes per second. A rate that stays level from one size to the next means that the
 * time grows in line with the text.
 */
#include <benchmark/benchmark.h>

#include "css/parser/tokenizer.h"

namespace bo {
namespace {

std::string ordinary_rules(size_t size) {
  std::string text;
  for (int i = 0; text.size() < size; ++i) {
    std::string n = std::to_string(i);
    text += ".item-" + n + " > .title-" + n + ", view.box" + n +
            " {\n  display: flex;\n  width: calc(100% - " + n + "rpx);\n  margin: 0 " + n +
            "px 12.5px;\n  color: #ff00aa;\n  background-color: rgba(0, 0, 0, .5);\n}\n\n";
  }
  return text;
}

void tokenize(benchmark::State& state, const std::string& text) {
  for (auto _ : state) {
    Tokenizer tokenizer(text);
    // Adding up the token counts makes the result depend on every item, so none of the reading can
    // be optimized away.
    size_t count = 0;
    while (tokenizer.read_item()) count += tokenizer.tokens().size();
    benchmark::DoNotOptimize(count);
  }
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * text.size()));
}

void BM_OrdinaryRules(benchmark::State& state) {
  // The text is a temporary that lives until `tokenize` returns, so the tokenizers can read from
  // it throughout.
  tokenize(state, ordinary_rules(static_cast<size_t>(state.range(0))));
}
BENCHMARK(BM_OrdinaryRules)->Arg(100'000)->Arg(1'000'000)->Arg(10'000'000);

void BM_Repeated(benchmark::State& state, std::string_view piece) {
  std::string text;
  for (int64_t i = 0; i < state.range(0); ++i) text += piece;
  tokenize(state, text);
}
BENCHMARK_CAPTURE(BM_Repeated, curly, "{")->Arg(100'000)->Arg(1'000'000);
BENCHMARK_CAPTURE(BM_Repeated, parenthesis, "(")->Arg(100'000)->Arg(1'000'000);
BENCHMARK_CAPTURE(BM_Repeated, semicolon, ";")->Arg(100'000)->Arg(1'000'000);
BENCHMARK_CAPTURE(BM_Repeated, comment, "/*")->Arg(100'000)->Arg(1'000'000);

}  // namespace
}  // namespace bo
