// The engine through its exported functions, on text of the size of a big app's stylesheets.

#include <benchmark/benchmark.h>

#include <string>

#include "css/parser/tokenizer.h"
#include "css/sheet/exports.h"

namespace {

// Repeats a rule with changing names until the sheet has about this size.
std::string sheet_of(size_t size, std::string_view declarations) {
  // The size is checked before a rule is added, so the text always ends with a whole rule and
  // passes the size by less than one rule. A size of 0 gives empty text.
  std::string text;
  for (int i = 0; text.size() < size; ++i) {
    const std::string number = std::to_string(i);
    // With i = 7 the selector is ".item-7 .title-7 > text", so no two rules of the sheet share a
    // selector.
    text += ".item-" + number + " .title-" + number + " > text {\n";
    text += declarations;
    text += "}\n";
  }
  return text;
}

constexpr std::string_view kOrdinary =
    "  display: flex;\n  width: 750rpx;\n  margin: 0 auto 20rpx;\n  padding-left: 32rpx;\n"
    "  color: #333333;\n  background-color: rgba(255, 255, 255, 0.9);\n  font-size: 28rpx;\n"
    "  border: 1px solid #eee;\n  border-radius: 8rpx;\n";
// Each rule declares its custom properties and uses two of them itself, while `--unit` is declared
// nowhere in the text.
constexpr std::string_view kVariables =
    "  --main-color: #07c160;\n  --gap: calc(var(--unit) * 2);\n  color: var(--main-color);\n"
    "  margin: var(--gap) 0;\n  --title-font: bold 16px/1.5 sans-serif;\n";
constexpr std::string_view kImages =
    "  background: linear-gradient(to right, #ff0000 10%, rgba(0, 0, 255, 0.5) 20px, green) center "
    "/ cover no-repeat;\n  box-shadow: 0 2px 8px rgba(0, 0, 0, 0.15), inset 0 0 1px red;\n"
    "  transform: translate(-50%, -50%) rotate(45deg);\n  transition: opacity 0.3s ease-in-out;\n";

// Kind 0 takes the ordinary declarations, 1 the variables and any other number the images. The
// benchmarks below pass 0 to 2 and rely on this order. The size is 1,048,576 bytes unless a caller
// gives one.
std::string text_for(int64_t kind, size_t size = 1 << 20) {
  return sheet_of(size, kind == 0 ? kOrdinary : kind == 1 ? kVariables : kImages);
}

void set_bytes(benchmark::State& state, size_t size) {
  // The rate comes from the bytes of all passes together, so this is called after the loop, when
  // the number of passes is final.
  state.SetBytesProcessed(state.iterations() * size);
}

void BM_Tokenize(benchmark::State& state) {
  const std::string text = text_for(0);
  for (auto _ : state) {
    // A tokenizer is used up once `read_item` gives false, so every pass needs a new one. Its
    // construction is part of the measured time.
    bo::Tokenizer tokenizer(text);
    while (tokenizer.read_item()) benchmark::DoNotOptimize(tokenizer.tokens().size());
  }
  set_bytes(state, text.size());
}
BENCHMARK(BM_Tokenize)->Unit(benchmark::kMillisecond);

void BM_AddSource(benchmark::State& state) {
  // The arguments come in the order of `ArgNames` below: first the kind, then the size in bytes.
  const std::string text = text_for(state.range(0), state.range(1));
  for (auto _ : state) {
    // Making and freeing the resource belongs to each pass, so that "a" is always added to an
    // empty one and memory doesn't pile up over the passes.
    BOStyleSheetResource resource = BOStyleSheetResourceNew();
    BOStyleSheetResourceAddSource(&resource, "a", text.c_str(), nullptr);
    BOStyleSheetResourceFree(&resource);
  }
  set_bytes(state, text.size());
}
// Ordinary text runs at two sizes, the second ten times the first. If the time grows in line with
// the text, both show about the same bytes per second.
BENCHMARK(BM_AddSource)
    ->ArgNames({"kind", "size"})
    ->Args({0, 1 << 20})
    ->Args({1, 1 << 20})
    ->Args({2, 1 << 20})
    ->Args({0, 10 << 20})
    ->Unit(benchmark::kMillisecond);

void BM_Serialize(benchmark::State& state) {
  const std::string text = text_for(state.range(0));
  BOStyleSheetResource resource = BOStyleSheetResourceNew();
  // Parsing happens once, ahead of the loop, and stays out of the measured time.
  BOStyleSheetResourceAddSource(&resource, "a", text.c_str(), nullptr);
  for (auto _ : state) {
    // The call fills in the length, and `BOBufferFree` needs it together with the pointer. Each
    // pass frees its own buffer, or memory would grow with the number of passes.
    uint64_t length;
    uint8_t* const bytes = BOStyleSheetResourceSerializeBincode(&resource, "a", &length);
    BOBufferFree(bytes, length);
  }
  BOStyleSheetResourceFree(&resource);
  // The rate counts the bytes of the source text, not those of the serialized sheet, so it can be
  // compared with the rate of `BM_AddSource`.
  set_bytes(state, text.size());
}
BENCHMARK(BM_Serialize)->DenseRange(0, 2)->Unit(benchmark::kMillisecond);

void BM_Load(benchmark::State& state) {
  const std::string text = text_for(state.range(0));
  BOStyleSheetResource resource = BOStyleSheetResourceNew();
  BOStyleSheetResourceAddSource(&resource, "a", text.c_str(), nullptr);
  uint64_t length;
  uint8_t* const bytes = BOStyleSheetResourceSerializeBincode(&resource, "a", &length);
  // Only the serialized bytes are needed from here on. They are a buffer of their own, read by
  // every pass and freed after the loop.
  BOStyleSheetResourceFree(&resource);
  for (auto _ : state) {
    BOStyleSheetImportIndex index = BOStyleSheetImportIndexNew();
    BOStyleSheetImportIndexAddBincode(&index, "a", bytes, length, nullptr, nullptr, nullptr);
    BOStyleSheetImportIndexFree(&index);
  }
  BOBufferFree(bytes, length);
  set_bytes(state, text.size());
}
BENCHMARK(BM_Load)->DenseRange(0, 2)->Unit(benchmark::kMillisecond);

void BM_InlineStyle(benchmark::State& state) {
  for (auto _ : state) {
    // The result goes straight into the function that frees it, so a pass measures both parsing
    // and freeing.
    BOInlineStyleFree(BOParseInlineStyle(
        "width: 100px; height: 50%; color: red; margin-top: 10rpx; display: flex", nullptr));
  }
}
BENCHMARK(BM_InlineStyle);

void BM_SubstituteVariable(benchmark::State& state) {
  for (auto _ : state) {
    // The first callback answers every name with "12px", a literal that outlives the call. Neither
    // callback uses its context, which is why that is null.
    BOStrFree(BOSubstituteVariable(
        "calc(var(--gap) * 2)", nullptr, [](void*, const char*) { return "12px"; },
        [](void*, const char*, const char*) {}));
  }
}
BENCHMARK(BM_SubstituteVariable);

// Text that tempts a parser to look at the rest of it again and again.
void BM_Repeated(benchmark::State& state, const char* prefix, const char* piece) {
  std::string text = prefix;
  // The argument counts pieces, not bytes: 10,000 times ":not(.b)" behind ".a" makes 80,002 bytes.
  for (int64_t i = 0; i < state.range(0); ++i) text += piece;
  for (auto _ : state) {
    BOStyleSheetResource resource = BOStyleSheetResourceNew();
    BOStyleSheetResourceAddSource(&resource, "a", text.c_str(), nullptr);
    BOStyleSheetResourceFree(&resource);
  }
  set_bytes(state, text.size());
}
// Range and multiplier give runs of 10,000, 100,000 and 1,000,000 pieces. Parsing in linear time
// takes about ten times as long at each step, while quadratic time would take a hundred times as
// long.
#define BM_REPEATED(name, prefix, piece)              \
  BENCHMARK_CAPTURE(BM_Repeated, name, prefix, piece) \
      ->RangeMultiplier(10)                           \
      ->Range(10000, 1000000)                         \
      ->Unit(benchmark::kMillisecond)
BM_REPEATED(braces, "", "{");
// The prefix opens a rule and a declaration, so that the parentheses stand inside a value. None of
// them is ever closed.
BM_REPEATED(parentheses, ".a{width:", "(");
BM_REPEATED(semicolons, ".a{", ";");
BM_REPEATED(comments, "", "/*");
BM_REPEATED(negations, ".a", ":not(.b)");

}  // namespace
