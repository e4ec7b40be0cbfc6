/*
 * Times building and laying out paragraphs of mixed scripts. SetLabel and SetLongText time both
 * steps, while LayOutAgain builds its paragraph before the loop and times the layout alone.
 * Progress is counted in UTF-16 units, so that texts of different length compare.
 */
#include <benchmark/benchmark.h>

#include <string>

#include "engine/text/paragraph_builder.h"

namespace engine {
namespace {

const std::u16string kSentences[] = {
    u"The quick brown fox jumps over the lazy dog. ",
    u"Tea 茶 and coffee 咖啡, open daily 每天营业 👍. ",
    u"مفتوح يوميا from eight to ten. ",
};

std::unique_ptr<Paragraph> Build(const std::u16string& text) {
  // Kept between calls, so that the font stacks it has resolved are there for the next paragraph.
  static const auto fonts = std::make_shared<FontCollection>();
  ParagraphBuilder builder({}, fonts);
  builder.AddText(text);
  return builder.Build();
}

// One short text after another, as a page of labels needs them.
void SetLabel(benchmark::State& state) {
  const std::u16string& text = kSentences[state.range(0)];
  for (auto _ : state) {
    const auto paragraph = Build(text);
    paragraph->Layout(1000);
    benchmark::DoNotOptimize(paragraph->longest_line());
  }
  state.SetItemsProcessed(state.iterations() * text.size());
}
BENCHMARK(SetLabel)->DenseRange(0, 2);

std::u16string LongText(size_t length) {
  std::u16string text;
  // Whole rounds of sentences are added, so the text may end up longer than asked for; the rates
  // use its true size.
  while (text.size() < length) {
    for (const std::u16string& sentence : kSentences) text += sentence;
  }
  return text;
}

// Characters per second have to stay the same when the text gets ten times as long.
void SetLongText(benchmark::State& state) {
  const std::u16string text = LongText(state.range(0));
  for (auto _ : state) Build(text)->Layout(600);
  state.SetItemsProcessed(state.iterations() * text.size());
}
BENCHMARK(SetLongText)->RangeMultiplier(10)->Range(1'000, 1'000'000)->Unit(benchmark::kMillisecond);

void LayOutAgain(benchmark::State& state) {
  const std::u16string text = LongText(state.range(0));
  const auto paragraph = Build(text);
  float width = 600;
  // Goes back and forth between 300 and 600, so that no layout has the width of the one before.
  for (auto _ : state) paragraph->Layout(width = 900 - width);
  state.SetItemsProcessed(state.iterations() * text.size());
}
BENCHMARK(LayOutAgain)->Arg(1'000)->Arg(10'000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace engine
