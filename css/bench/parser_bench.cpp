/*
 * Times the stages of the parser one by one: reading tokens, parsing a sheet, storing it and
 * loading it back, and besides these inline styles and variable substitution. The input of a stage
 * is made ahead of its loop, so that `BM_Store` doesn't measure parsing and `BM_Load` neither
 * parsing nor storing. `sheet_of` makes the text from a rule pattern, while `BM_Repeated` strings
 * one piece together many times. Several loops check their result and report an error, so that a
 * wrong result doesn't pass for a good time.
 */
#include <benchmark/benchmark.h>

#include <string>

#include "css/parser/declarations.h"
#include "css/parser/stylesheet_parser.h"
#include "css/parser/tokenizer.h"
#include "css/parser/variables.h"
#include "css/sheet/sheet_io.h"

namespace bo {
namespace {

// Repeats a rule, with its number in place of every "@", up to a size.
std::string sheet_of(std::string_view rule, size_t size) {
  // Every "@" of one copy gets the same number, so ".item-@ > .title-@" becomes ".item-7 >
  // .title-7". A pattern therefore can't contain an at-rule such as "@media": its "@" would be
  // replaced too.
  std::string text;
  for (int i = 0; text.size() < size; ++i) {
    for (char c : rule) {
      if (c == '@') {
        text += std::to_string(i);
      } else {
        text += c;
      }
    }
  }
  return text;
}

// The number also goes into values, such as "calc(100% - 7rpx)" and "0 7px 12.5px", so these
// differ from rule to rule.
constexpr std::string_view ordinary = R"(
.item-@ > .title-@, view.box@ {
  display: flex;
  flex-direction: column;
  width: calc(100% - @rpx);
  height: 44px;
  margin: 0 @px 12.5px;
  padding-left: 24rpx;
  color: #ff00aa;
  background-color: rgba(0, 0, 0, .5);
  font-size: 14px;
  border-bottom: 1px solid #eee;
}
)";
// A name is declared and used with the same number, so "var(--gap-3)" refers to the "--gap-3" of
// its own rule.
constexpr std::string_view custom_properties = R"(
.theme-@ {
  --text-color-@: #333333;
  --gap-@: calc(var(--unit) * 2);
  color: var(--text-color-@);
  margin: var(--gap-@) auto;
}
)";
constexpr std::string_view decorated = R"(
.card-@ {
  background-image: linear-gradient(to right, #ff0000 0%, rgba(0, 255, 0, .5) 50%, blue);
  background-position: center top 10px;
  box-shadow: 0 2px 4px rgba(0, 0, 0, .2), inset 0 0 1px 1px #fff;
  text-shadow: 1px 1px 2px black;
  transform: translate(10px, 50%) rotate(45deg);
  transition: opacity .3s ease-in-out, transform 200ms;
}
)";

void count_bytes(benchmark::State& state, const std::string& text) {
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * text.size()));
}

void BM_Tokenize(benchmark::State& state, std::string_view rule) {
  std::string text = sheet_of(rule, 1 << 20);
  for (auto _ : state) {
    Tokenizer tokenizer(text);
    // The sum depends on every item that was read, so handing it to `DoNotOptimize` keeps the
    // compiler from dropping the work.
    size_t count = 0;
    while (tokenizer.read_item()) count += tokenizer.tokens().size();
    benchmark::DoNotOptimize(count);
  }
  count_bytes(state, text);
}
BENCHMARK_CAPTURE(BM_Tokenize, ordinary, ordinary);

void BM_Parse(benchmark::State& state, std::string_view rule) {
  std::string text = sheet_of(rule, static_cast<size_t>(state.range(0)));
  for (auto _ : state) {
    ParsedSheet parsed = parse_style_sheet_with_hooks("pages/index", text);
    // A single warning turns the run into an error, so a pattern used here has to be one that the
    // parser accepts without complaint.
    if (!parsed.warnings.empty()) state.SkipWithError("the sheet has warnings");
  }
  count_bytes(state, text);
}
BENCHMARK_CAPTURE(BM_Parse, ordinary, ordinary)->Arg(1 << 20)->Arg(10 << 20);
BENCHMARK_CAPTURE(BM_Parse, custom_properties, custom_properties)->Arg(1 << 20);
BENCHMARK_CAPTURE(BM_Parse, decorated, decorated)->Arg(1 << 20);

void BM_Store(benchmark::State& state, std::string_view rule) {
  std::string text = sheet_of(rule, 1 << 20);
  ParsedSheet parsed = parse_style_sheet_with_hooks("pages/index", text);
  // The stored bytes are released within the pass, so that is measured along with the storing.
  for (auto _ : state) benchmark::DoNotOptimize(store(parsed.sheet).size);
  count_bytes(state, text);
}
BENCHMARK_CAPTURE(BM_Store, ordinary, ordinary);

void BM_Load(benchmark::State& state, std::string_view rule) {
  std::string text = sheet_of(rule, 1 << 20);
  // The parsed sheet is a temporary and gone after this statement. The passes read nothing but
  // `stored`, which has to outlive the loop because `load` gets a view of it.
  OwnedBytes stored = store(parse_style_sheet_with_hooks("pages/index", text).sheet);
  for (auto _ : state) {
    StyleSheet sheet;
    // `load` gives something that counts as true when it fails. The sheet is new in every pass, so
    // nothing is left in it from the pass before.
    if (load({stored.view()}, sheet)) state.SkipWithError("the sheet didn't load");
  }
  count_bytes(state, text);
}
BENCHMARK_CAPTURE(BM_Load, ordinary, ordinary);

// The time has to grow with the text and no faster.
void BM_Repeated(benchmark::State& state, std::string_view piece) {
  std::string text;
  for (int64_t i = 0; i < state.range(0); ++i) text += piece;
  // The result isn't checked for warnings as in `BM_Parse`, since this text is no well-formed
  // sheet.
  for (auto _ : state) parse_style_sheet_with_hooks("pages/index", text);
  count_bytes(state, text);
}
BENCHMARK_CAPTURE(BM_Repeated, curly, "{")->Arg(100'000)->Arg(1'000'000);
BENCHMARK_CAPTURE(BM_Repeated, parenthesis, "(")->Arg(100'000)->Arg(1'000'000);
BENCHMARK_CAPTURE(BM_Repeated, semicolon, ";")->Arg(100'000)->Arg(1'000'000);
BENCHMARK_CAPTURE(BM_Repeated, comment, "/*")->Arg(100'000)->Arg(1'000'000);

void BM_InlineStyle(benchmark::State& state) {
  std::vector<Warning> warnings;
  for (auto _ : state) {
    InlineRule rule = parse_inline_style(
        "width: 100px; height: 50%; color: #333; display: flex; margin: 0 auto", warnings);
    // The text has five declarations, but `margin` is stored as its four sides: width, height,
    // color and display make 4, and 4 more make 8.
    if (rule.properties.size() != 8) state.SkipWithError("declarations are missing");
  }
}
BENCHMARK(BM_InlineStyle);

void BM_SubstituteVariable(benchmark::State& state) {
  // The first function gives "2px" for every name, so `--gap` always has a value. The second
  // ignores what it is told.
  CustomPropertyContext context{nullptr, [](void*, const char*) -> const char* { return "2px"; },
                                [](void*, const char*, const char*) {}};
  for (auto _ : state) {
    benchmark::DoNotOptimize(parse_and_substitute_var("calc(var(--gap) + 1px)", context));
  }
}
BENCHMARK(BM_SubstituteVariable);

}  // namespace
}  // namespace bo
