/*
 * Times four steps between CSS text and a computed style: parsing a whole sheet, parsing a style
 * attribute, applying and comparing declarations, and replacing a variable. Each benchmark stands
 * alone and sets up its fixed input before the timed loop. Results that nothing else reads go to
 * DoNotOptimize, so that the compiler can't drop the work.
 */
#include <benchmark/benchmark.h>

#include <string>

#include "tarnwell/base/thread.h"
#include "tarnwell/css/computed_style.h"
#include "tarnwell/css/css_parser.h"

namespace tarnwell::css {
namespace {

using base::String;

constexpr char kDeclarations[] =
    "display: flex; flex-direction: row; align-items: center; width: 100%; height: 88rpx; "
    "padding: 0 24rpx; margin-top: 16rpx; color: #333; background-color: rgba(0, 0, 0, 0.1); "
    "border-radius: 8px; font-size: 28rpx; line-height: 1.5; transform: translate(10px, 50%)";

// A stylesheet from its text to the renderer's rules.
void BM_ParseStyleSheet(benchmark::State& state) {
  std::string text;
  // The number in the class name gives each rule a selector of its own.
  for (int i = 0; i < state.range(0); ++i) {
    text.append(".list-").append(std::to_string(i)).append(" .item:first-child { ");
    text.append(kDeclarations).append(" }\n");
  }
  const String sheet = String::FromUtf8(text);
  for (auto _ : state) benchmark::DoNotOptimize(CSSParser::ParseStyleSheetFromString(sheet));
  // Counts UTF-8 bytes, which makes the runs with 100 and 1000 rules comparable as throughput.
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * text.size()));
}
BENCHMARK(BM_ParseStyleSheet)->Arg(100)->Arg(1000);

// The style attribute of an element that follows a finger.
void BM_InlineStyle(benchmark::State& state) {
  // With 1 the text differs on each pass, so no earlier result fits it; with 0 it repeats.
  // Building the text is timed in both cases, so the difference between the two comes from the
  // parser.
  const bool changes = state.range(0);
  // Declared before the parser and so destroyed after it.
  base::Thread thread("loader");
  CSSParser parser(thread.GetRunner(), nullptr);
  int position = 0;
  for (auto _ : state) {
    std::string text("transform: translateX(");
    text.append(std::to_string(changes ? ++position : 0)).append("px); opacity: 0.5");
    benchmark::DoNotOptimize(parser.ParseInlineStyle(String::FromUtf8(text)));
  }
}
BENCHMARK(BM_InlineStyle)->ArgName("changes")->Arg(0)->Arg(1);

// A new style with its declarations, compared with the one before.
void BM_ApplyAndCompare(benchmark::State& state) {
  // Parsed once, outside the loop, so that only applying and comparing are timed.
  const auto declaration = CSSParser::ParseInlineStyleWithoutCache(String::FromUtf8(kDeclarations));
  CSSApplyContext context;
  context.viewport_width = 400;
  base::RefPtr<ComputedStyle> previous = ComputedStyle::Initial({}).Clone();
  for (auto _ : state) {
    base::RefPtr<ComputedStyle> style = ComputedStyle::Initial({}).Clone();
    for (const CSSPropertyValue& value : declaration->values()) {
      GetProperty(value.name.id).ApplyValue(context, *style, *value.value);
    }
    // The first pass compares with the initial style. From the second on, both sides come from the
    // same declarations.
    style->CompareWith(*previous);
    previous = style;
  }
  // One item is a whole style, not a single declaration.
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(BM_ApplyAndCompare);

void BM_SubstituteVariable(benchmark::State& state) {
  const base::AtomString name = base::AtomString::FromUtf8("--space");
  const base::AtomString text = base::AtomString::FromUtf8("calc(var(--space) + 1px)");
  const StyleVariables variables(nullptr, {{name, base::AtomString::FromUtf8("10px")}});
  for (auto _ : state) {
    benchmark::DoNotOptimize(CSSParser::SubstituteVariable(variables, text));
  }
}
BENCHMARK(BM_SubstituteVariable);

}  // namespace
}  // namespace tarnwell::css
