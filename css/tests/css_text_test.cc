// Texts that go through the whole engine and come back: declarations, selectors, rules, JSON.

#include <gtest/gtest.h>

#include <sstream>

#include "css/cascade/library.h"
#include "css/cascade/linked_rule.h"
#include "css/parser/declarations.h"
#include "css/parser/selectors.h"
#include "css/sheet/json.h"
#include "css/sheet/resource.h"
#include "css/sheet/rule_text.h"
#include "css/values/css_text.h"

namespace bo {
namespace {

// The texts of all properties that the declaration sets, each once.
std::string values_of(std::string_view declaration, TextFor reader) {
  std::vector<Warning> warnings;
  std::string texts;
  std::string before;
  for (const Property& property : parse_inline_style(declaration, warnings).properties) {
    const std::string text = css_text(property, reader);
    // A shorthand often sets several properties to the same value: four equal margins give one
    // text. Just neighbours are compared, so a text that returns after a different one is written
    // again, behind a bar.
    if (text != before) texts += (texts.empty() ? "" : " | ") + text;
    before = text;
  }
  // Warnings join the result, so a declaration that was refused fails the comparison with its
  // reason in view.
  for (const Warning& warning : warnings) texts += warning.message.text();
  return texts;
}

TEST(CssText, OfValues) {
  // The form for tools is made for reading and may lose something: 12.5% becomes 12%, env() turns
  // into "not support", and the outer calc() is dropped. The rows fix the spacing too, such as the
  // blank before a text with var() and the missing one after a comma in animation-name. Times have
  // their own rule: 1s stays, while 1.5s is written as 1500ms.
  const struct {
    std::string_view declaration, text;
  } kCases[] = {
      {"width: 1px", "1px"},
      {"width: 0.1px", "0.1px"},
      {"width: 1e20px", "100000000000000000000px"},
      {"width: -1234.5rpx", "-1234.5rpx"},
      {"width: 0.000012em", "0.000012em"},
      {"width: 12.5%", "12%"},
      {"width: auto", "auto"},
      {"width: inherit", "inherit"},
      {"width: env(a, 1px)", "not support"},
      {"width: calc(100% - (10px + 2vw))", "100% - (10px + 2vw)"},
      {"width: calc((100% - 10px) / 3 - 1px)", "(100% - 10px)/3 - 1px"},
      {"margin: var(--a) 1px", " var(--a) 1px"},
      {"color: #00ffff", "aqua"},
      {"color: rgba(255, 0, 0, 0.5)", "rgba(255, 0, 0, 0.5)"},
      {"border-top-color: currentColor", "currentcolor"},
      {"display: inline-block", "inline-block"},
      {"flex-wrap: nowrap", "nowrap"},
      {"order: -3", "-3"},
      {"z-index: auto", "auto"},
      {"aspect-ratio: 16 / 9", "16 / 9"},
      {"contain: layout paint", "layout paint"},
      {"content: \"a b\"", "a b"},
      {"border-radius: 4px", "4px 4px"},
      {"box-shadow: inset 1px 2px red, 3px 4px 5px 6px blue",
       "inset 1px 2px 0px 0px red, 3px 4px 5px 6px blue"},
      {"text-shadow: 0 1px, 1px 2px 3px red", "0px 1px, 1px 2px 3px red"},
      {"filter: blur(2px) opacity(0.5) hue-rotate(90deg)",
       "blur(2px) opacity(50%) hue-rotate(90deg)"},
      {"filter: url(a.svg)", "url(a.svg)"},
      {"transform: translateX(5px) rotateZ(90deg)", "translate(5px, 0px) rotate3d(0, 0, 1, 90deg)"},
      {"transform: matrix(1, 0, 0, 1, 10, 20)", "matrix(1, 0, 0, 1, 10, 20)"},
      {"transform-origin: center", "center"},
      {"transform-origin: left 10px 5px", "left 10px 5px"},
      {"transition-timing-function: ease, steps(4, jump-end), cubic-bezier(0.25, 0.1, 0.25, 1)",
       "ease, steps(4, jump-end), cubic-bezier(0.25, 0.1, 0.25, 1)"},
      {"transition-duration: 300ms, 1s, 1.5s", "300ms, 1s, 1500ms"},
      {"transition-property: opacity, background-color", "opacity, background-color"},
      {"animation-name: fade, none", "fade,none"},
      {"animation-iteration-count: 2.5, infinite", "2.5,infinite"},
      {"will-change: contents, scroll-position", "contents,scroll-position"},
      {"font-family: Helvetica Neue, sans-serif", "\"Helvetica Neue\", sans-serif"},
      {"font-style: oblique 20deg", "oblique 20deg"},
      {"font-style: oblique", "oblique"},
      {"font-feature-settings: \"liga\" 1, \"kern\" 0", "liga 1,kern 0"},
      {"text-decoration-line: underline line-through", "underline line-through"},
      {"text-decoration-thickness: from-font", "from-font"},
      {"list-style-image: url(a.png)", "url(a.png)"},
      {"background-image: url(a.png), none", "url(\"a.png\"), none"},
      {"background-image: linear-gradient(red, blue)", "linear-gradient(red 0%, blue 100%)"},
      {"background-image: radial-gradient(circle at left, red, blue)",
       "radial-gradient(circle farthest-corner at left center, red 0%, blue 100%)"},
      {"background-image: conic-gradient(red, blue)",
       "conic-gradient(from 0deg at center, red 0, blue 1)"},
      {"background-repeat: repeat-x", "repeat no-repeat"},
      {"background-size: cover, 100px", "cover, 100px auto"},
      {"background-position-x: right 10px, 30%", "right 10px, 30%"},
      {"mask-mode: alpha, luminance", "alpha, luminance"},
      {"--x: 1px", "--x: 1px"},
  };
  for (const auto& [declaration, text] : kCases) {
    EXPECT_EQ(values_of(declaration, TextFor::Tools), text) << declaration;
  }
}

// What a program outside reads has to mean the same to it.
TEST(CssText, ForCssReadersIsReadAgainAsTheSameValue) {
  // Compared with the form for tools, fractions, env(), calc(), quotes and escapes survive here.
  // In the name "\31 a" the escape and its blank stand for the digit 1: the name is 1a, which CSS
  // can't write plainly because an identifier may not begin with a digit. A position of 50% may
  // become center, as it means the same, but "right 50%" has to keep both parts.
  const struct {
    std::string_view declaration, text;
  } kCases[] = {
      {"width: 33.3%", "33.3%"},
      {"width: calc(100% - (10px + 2vw))", "calc(100% - (10px + 2vw))"},
      {"width: env(a, 1px)", "env(a, 1px)"},
      {"width: env(a\\ b)", "env(a\\ b)"},
      {"background-position-x: right 50%, 50%, 100%", "right 50%, center, 100%"},
      {"content: \"a\\\"b\"", "\"a\\\"b\""},
      {"background-image: url(\"a b.png\")", "url(\"a b.png\")"},
      {"background-image: element(#a\\.b)", "element(#a\\.b)"},
      {"background-image: conic-gradient(from 90deg at 10% 20%, red, blue)",
       "conic-gradient(from 90deg at 10% 20%, red 0%, blue 100%)"},
      {"animation-name: \\31 a", "\\31 a"},
      {"font-feature-settings: \"liga\" 1", "\"liga\" 1"},
      {"filter: url(\"a b.svg\")", "url(\"a b.svg\")"},
  };
  for (const auto& [declaration, text] : kCases) {
    EXPECT_EQ(values_of(declaration, TextFor::CssReaders), text);
    // The name with its colon, "width:" for the first row, so that the written value can be put
    // behind it and parsed as a declaration again.
    const std::string name(declaration.substr(0, declaration.find(':') + 1));
    std::vector<Warning> warnings;
    EXPECT_TRUE(equal(parse_inline_style(declaration, warnings).properties,
                      parse_inline_style(name + std::string(text), warnings).properties))
        << text;
    // Both parses add to the same list. Without this check two refused declarations would pass,
    // since two empty lists of properties are equal.
    EXPECT_TRUE(warnings.empty());
  }
}

// Each text has to come back letter by letter, so the rows are written with the very spacing that
// selector_text uses: blanks around combinators and around the sign in 2n + 1, but none after the
// comma inside of :nth-child().
TEST(CssText, OfSelectors) {
  for (const std::string_view text :
       {"a", "a b > c + d ~ e", "view#x.y.z:first-child::before", ":not(a, .b c)",
        ":nth-child(2n + 1 of .a,.b)", ":nth-of-type(-1n + 3)", ":host, .a"}) {
    const std::optional<Selector> selector = parse_selector_only(text);
    // An assertion that ends the test, because the next line reads the optional.
    ASSERT_TRUE(selector) << text;
    EXPECT_EQ(selector_text(selector->fragments), text);
  }
  // For a CSS reader the star has to be written out, or the + would have nothing on its left. The
  // backslash keeps the slash a part of the class name w-1/2.
  const std::string_view for_css = "* + .w-1\\/2:nth-child(2n - 1)";
  EXPECT_EQ(selector_text(parse_selector_only(for_css)->fragments, TextFor::CssReaders), for_css);
}

// Parses a source that must give no warnings. The path lies in a folder on purpose: relative
// imports and font addresses are resolved against pages/. The sheet is returned as a copy, because
// the resource ends with this function.
StyleSheet parse(std::string_view source) {
  StyleSheetResource resource;
  EXPECT_TRUE(resource.add_source("pages/p", source).empty());
  return *resource.find("pages/p");
}

TEST(CssText, OfRules) {
  // Two nested media conditions have to come back around the rule in the same order, the outer one
  // first. The !important belongs to margin-top alone and must not spread to the width.
  const auto sheet = std::make_shared<const StyleSheet>(
      parse("@media screen and (min-width: 10px) { @media not (prefers-color-scheme: dark) {"
            ".a, b { width: 1px; margin-top: 2px !important } } }"));
  EXPECT_EQ(LinkedRule(sheet, sheet->get<StyleSheet::V1>().rules[0]).text(),
            "@media screen and (min-width: 10px) { @media not (prefers-color-scheme: dark) { "
            ".a, b { width: 1px; margin-top: 2px !important; } } }");
}

TEST(Library, DoesItInOneStepAndReportsWhatIsWrong) {
  std::ostringstream log;
  const OwnedBytes bytes = compile_style_sheet_to_bincode("pages/p", "a{order:1;x:2}", log);
  // Lines count from 0 and columns from 1: the x is the eleventh character of the source, and the
  // end, 14, is one past the 2. The unknown property is reported and left out, while bytes are
  // still produced.
  EXPECT_EQ(log.str(),
            "Unsupported Property. Style Text: x:2 "
            "(at \"pages/p\", from line 0 column 11 to line 0 column 14)\n");
  // Emptied, so that what follows is judged by its own output. Loading good bytes and parsing a
  // good source both have to stay silent.
  log.str("");
  style_sheet_from_bincode(bytes.view(), log);
  EXPECT_EQ(from_str("a{order:1}", log).rules_count(), 1u);
  EXPECT_EQ(log.str(), "");
  // One byte can't be a stored sheet. The failure is told through the stream.
  style_sheet_from_bincode("\x01", log);
  EXPECT_NE(log.str(), "");
}

TEST(Json, HoldsAllOfASheet) {
  // The relative paths show up resolved below: the import as pages/x, without its ending, and the
  // font as pages/a.ttf.
  const StyleSheet sheet = parse(
      "@import 'x.ztss' screen;"
      "@font-face { font-family: A; src: url(a.ttf) format('truetype'), local(B); font-display: "
      "swap }"
      "@media screen { .a { margin: var(--m) !important; --x: 1px; width: calc(1vw + 1px) } }"
      "@keyframes k { from, 50% { opacity: 0.5 } }");
  // The margin with a variable is one declaration here and not four sides, as its parts are
  // unknown until the variable is replaced. A keyframe keeps its selectors together as "from,
  // 50%". The raw strings need the delimiter json because the text itself contains a parenthesis
  // followed by a quote, which would end a plain raw string.
  EXPECT_EQ(
      to_json(sheet),
      R"json({"version":"2.1.4","imports":[{"path":"pages/x","media":"screen"}],)json"
      R"json("rules":[{"selector":".a","media":["screen"],"declarations":[)json"
      R"json({"name":"margin","value":"var(--m)","important":true},)json"
      R"json({"name":"--x","value":"1px","important":false},)json"
      R"json({"name":"width","value":"calc(1vw + 1px)","important":false}]}],)json"
      R"json("fontFaces":[{"font-family":"\"A\"",)json"
      R"json("src":"url(\"pages/a.ttf\") format(\"truetype\"), local(\"B\")","font-display":"swap"}],)json"
      R"json("keyframes":[{"name":"k","frames":[{"selector":"from, 50%","declarations":[)json"
      R"json({"name":"opacity","value":"0.5","important":false}]}]}]})json");
}

}  // namespace
}  // namespace bo
