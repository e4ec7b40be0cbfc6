/*
 * Checks the selector parser by turning its result back into text and comparing that with tables.
 * parse() runs a text through the tokenizer and parse_selector(), then hands the fragments to the
 * describe() overloads, which call one another because a pseudo-class may hold a selector list of
 * its own. The printed form is normalized, so differently written selectors can share one expected
 * text. Warnings come back beside it as message and columns. The tests for depth and weight mostly
 * go through parse_selector_only() instead.
 */
#include "css/parser/selectors.h"

#include <gtest/gtest.h>

namespace bo {
namespace {

// Declared ahead because the overloads form a circle: a pseudo-class prints the list inside :not()
// or after "of", a list prints its fragments, and a fragment prints its pseudo-class.
std::string describe(const Array<SelectorFragment>& fragments);

std::string describe(const PseudoClassesType& pseudo_class) {
  using P = PseudoClassesType;
  switch (pseudo_class.tag()) {
    case P::None:
      return "";
    case P::Host:
      return ":host";
    case P::FirstChild:
      return ":first-child";
    case P::LastChild:
      return ":last-child";
    case P::Empty:
      return ":empty";
    case P::OnlyChild:
      return ":only-child";
    case P::NotExpr:
      return ":not(" + describe(pseudo_class.get<P::NotExpr>()) + ")";
    case P::NthChild: {
      const auto& nth = pseudo_class.get<P::NthChild>();
      // Both numbers are written even when one is zero or implied, so -n+3 comes out as "-1n 3"
      // and a plain 7 as "0n 7".
      std::string text =
          ":nth-child(" + std::to_string(nth.step) + "n " + std::to_string(nth.offset);
      return text + (nth.of ? " of " + describe(**nth.of) : "") + ")";
    }
    case P::NthOfType: {
      const auto& nth = pseudo_class.get<P::NthOfType>();
      return ":nth-of-type(" + std::to_string(nth.step) + "n " + std::to_string(nth.offset) + ")";
    }
  }
  return "?";
}

// A fragment is the rightmost compound, and its relation holds what stands to the left. Recursing
// into the relation first restores the source order: for "a > b" the fragment is b, its relation
// gives "a", then " > " is added, then "b".
std::string describe(const SelectorFragment& fragment) {
  std::string text;
  const SelectorRelationType& relation = fragment.relation;
  if (!relation.is(SelectorRelationType::None)) {
    // Indexed by the relation's tag, so the entries have to stay in the order of the tags.
    static constexpr const char* combinators[] = {"", " ", " > ", " + ", " ~ "};
    relation.visit([&](auto index) {
      // With if constexpr, payload() isn't instantiated for tag 0.
      if constexpr (index != 0) text = describe(*relation.payload(index));
    });
    text += combinators[relation.tag()];
  }
  // Marks where this compound begins. In "a + *" the text is already "a + " here, so testing for
  // an empty text would miss that the compound added nothing and needs its "*".
  size_t start = text.size();
  text += fragment.tag_name.text();
  if (!fragment.id.empty()) text.append("#").append(fragment.id.text());
  for (const StrRef& name : fragment.classes) text.append(".").append(name.text());
  text += describe(fragment.pseudo_classes);
  if (fragment.pseudo_elements == PseudoElementsType::Before) text += "::before";
  if (fragment.pseudo_elements == PseudoElementsType::After) text += "::after";
  return text.size() == start ? text + "*" : text;
}

std::string describe(const Array<SelectorFragment>& fragments) {
  std::string text;
  for (const SelectorFragment& fragment : fragments) {
    // A fragment prints at least "*", so the text is empty just before the first one.
    if (!text.empty()) text += ", ";
    text += describe(fragment);
  }
  return text;
}

struct Parsed {
  std::string selector;  // empty if it was refused
  std::string warnings;  // the texts, and the places in the first line
};

Parsed parse(std::string_view text) {
  Tokenizer tokenizer(text);
  tokenizer.read_all();
  ParseState state{StrBufferPtr(new StrBuffer)};
  TokenStream in(tokenizer, state);
  SelectorScratch scratch;
  Parsed result;
  if (auto selector = parse_selector(in, scratch)) result.selector = describe(selector->fragments);
  // Runs after refusal and success alike, since an accepted selector can still carry a warning, as
  // "a:before" does.
  for (const Warning& warning : state.warnings) {
    if (!result.warnings.empty()) result.warnings += '\n';
    result.warnings.append(warning.message.text());
    result.warnings.append(" ").append(std::to_string(warning.start_col));
    result.warnings.append("-").append(std::to_string(warning.end_col));
  }
  return result;
}

TEST(Selectors, ReadsLists) {
  // A fragment has room for one pseudo-class, so several are folded into one :not(). "Neither
  // not-first nor not-last" means first and last, which gives :not(:not(:first-child),
  // :not(:last-child)); a :not(.x) simply adds .x to that list. A comment between compounds
  // doesn't separate them, but a blank beside it does. Numbers too large for an int stop at
  // 2147483647 or its negative.
  struct {
    std::string_view text, selector;
  } cases[] = {
      {"view .a > #b + text ~ .c::after", "view .a > #b + text ~ .c::after"},
      {" .a , b.c.d#e ", ".a, b#e.c.d"},
      {".a/**/.b", ".a.b"},
      {".a/**/ .b", ".a .b"},
      {"*.a", ".a"},
      {"a *.b", "a .b"},
      {"a + *", "a + *"},
      {"a ~ * > b", "a ~ * > b"},
      {"a >", "a"},
      {"a > > b", "a > b"},
      {":host", ":host"},
      {"a:FIRST-CHILD", "a:first-child"},
      {"a:not(.b):not(.c, d)", "a:not(.b, .c, d)"},
      {"a:not(.b) .c", "a:not(.b) .c"},
      {":nth-child(even)", ":nth-child(2n 0)"},
      {":nth-child(-n+3)", ":nth-child(-1n 3)"},
      {":nth-child( +2N - 1 )", ":nth-child(2n -1)"},
      {":nth-child(7)", ":nth-child(0n 7)"},
      {":nth-child(2n/* x */+/**/1)", ":nth-child(2n 1)"},
      {":nth-child(99999999999n-99999999999)", ":nth-child(2147483647n -2147483647)"},
      {"li:nth-child(2n+1 OF .x, y)", "li:nth-child(2n 1 of .x, y)"},
      {"li:nth-of-type(odd)", "li:nth-of-type(2n 1)"},
      // All of several pseudo-classes count.
      {"li:first-child:not(.x)", "li:not(:not(:first-child), .x)"},
      {"li:first-child:last-child", "li:not(:not(:first-child), :not(:last-child))"},
  };
  for (const auto& [text, selector] : cases) {
    Parsed parsed = parse(text);
    EXPECT_EQ(parsed.selector, selector) << text;
    EXPECT_EQ(parsed.warnings, "") << text;
  }
}

TEST(Selectors, SaysWhatItRefuses) {
  // Columns count from 1 and the end is exclusive: "a:hover" has 7 characters and spans 1-8. An
  // error at the end of the text has an empty range, so ".a, " with its 4 characters gives 5-5.
  struct {
    std::string_view text, warnings;
  } cases[] = {
      {".a, ", "Invalid Selectors: Selector is not terminated. Style Text:  5-5"},
      {"> .a",
       "Invalid Selectors: Child combinator (>) needs to appear after selector. Style Text: > 1-2"},
      {".b, + *.a",
       "Invalid Selectors: Child combinator (+) needs to appear after selector. Style Text: + 5-6"},
      {"a*b",
       "Invalid Selectors: Universal selector (*) must be the first selector in the compound "
       "selector. Style Text: * 2-3"},
      {"a:hover",
       "Invalid Selectors: Unsupported Pseudo Classes. Only support :first-child, :last-child. "
       "Style Text: \"a:hover\" 1-8"},
      {"a:host",
       "Invalid Selectors: Unsupported Pseudo Classes. Only support :first-child, :last-child. "
       "Style Text: \"a:host\" 1-7"},
      {"a::first-line",
       "Invalid Selectors: Unsupported Pseudo Elements. Only support ::before, ::after. Style "
       "Text: \"a::first-line\" 1-14"},
      {"a :first-child", "Invalid Selectors: Unsupported selector. Style Text: \"a :\" 1-4"},
      {"a::before.b", "Invalid Selectors: Selector is not terminated. Style Text: a::before 1-10"},
      {"a[href]", "Invalid Selectors: Unsupported Attribute Selector. 2-3"},
      {"#1a", "Invalid Selectors: Illegal ID selector. Style Text: #1a 1-4"},
      {".1a", "Invalid Selectors: Unsupported selector. Style Text: .1a 1-4"},
      {"a \"b\\\"\"", "Invalid Selectors: Unsupported selector. Style Text: \"b\\\"\" 3-8"},
      {":nth-of-type(2n of .a)",
       "Invalid Selectors: Unsupported selector. Style Text: \":nth-of-type(2n of .a)\" 1-23"},
      {":nth-child(+ 2)",
       "Invalid Selectors: Unsupported selector. Style Text: \":nth-child(+ 2)\" 1-16"},
  };
  for (const auto& [text, warnings] : cases) {
    Parsed parsed = parse(text);
    // One bad part refuses the whole list: nothing is kept of ".a, " although .a is fine by
    // itself.
    EXPECT_EQ(parsed.selector, "") << text;
    EXPECT_EQ(parsed.warnings, warnings) << text;
  }
  // The single colon is tolerated: the result is the same as for "::before", with a warning on
  // top.
  Parsed old_spelling = parse("a:before");
  EXPECT_EQ(old_spelling.selector, "a::before");
  EXPECT_EQ(old_spelling.warnings,
            "Pseudo-elements should use double colons (::). Style Text: \"a:before\" 1-9");
}

TEST(Selectors, LimitsTheDepthOfTheTree) {
  auto chain = [](int length, std::string_view piece) {
    std::string text;
    for (int i = 0; i < length; ++i) text += piece;
    return text;
  };
  EXPECT_TRUE(parse_selector_only(chain(1000, ".a ")));
  EXPECT_FALSE(parse_selector_only(chain(1001, ".a ")));
  // Far beyond the limit, a parser that recursed for each compound could exhaust the stack, which
  // would end the test program instead of failing one check.
  EXPECT_FALSE(parse_selector_only(chain(100'000, ".a>")));
  for (std::string_view function : {":not(", ":nth-child(1 of "}) {
    EXPECT_FALSE(parse_selector_only(chain(100'000, function)));
    // Guards against each level quoting all that it contains. 100 nested ":not(" make 500
    // characters, and quoting them anew at each level would add up to about 25,000.
    EXPECT_LT(parse(chain(100, function) + "!").warnings.size(), 5'000u);
  }
  // Here 100 functions hold 12 compounds each, 1200 in all, though neither number comes near 1000
  // by itself.
  EXPECT_FALSE(parse_selector_only(chain(100, ":not(" + chain(12, ".a "))));
}

TEST(Selectors, WeighsWithoutWrapping) {
  // An id counts 0x2000, a class 32 and a tag 1. The first selector makes 8192 + 64 + 1 = 8257,
  // and the list reports its heaviest member, so .d with 32 doesn't show.
  EXPECT_EQ(parse_selector_only("div #a.b.c, .d")->max_weight, 0x2000 + 2 * 32 + 1);
  // Nine ids would add up to 73728. Cut to 16 bits that would be 8192, the weight of a single id,
  // so the sum has to stop at 0xffff.
  EXPECT_EQ(parse_selector_only("#a #b #c #d #e #f #g #h #i")->max_weight, 0xffff);
}

}  // namespace
}  // namespace bo
