/*
 * Runs whole style sheets through the parser and looks at the outcome in three ways: compile()
 * gives the stored bytes, warnings_of() the warnings as text, and sheet_of() the parsed structure.
 * These helpers parse under the path "pages/p", which decides how relative URLs come out. Most
 * tests are tables of short sources, one for each kind of block. The last ones cover inline
 * styles, the form that keeps source text for tools, and the hook that sees properties as they are
 * parsed.
 */
#include "css/parser/stylesheet_parser.h"

#include <gtest/gtest.h>

#include "css/parser/declarations.h"
#include "css/parser/media_queries.h"
#include "css/sheet/sheet_io.h"

namespace bo {
namespace {

std::string hex(std::string_view bytes) {
  std::string text;
  for (unsigned char byte : bytes) {
    // Room for two digits, the blank and the terminating zero that snprintf adds.
    char digits[4];
    snprintf(digits, sizeof digits, "%02x ", byte);
    text += digits;
  }
  // Removes the blank after the last byte. The check is needed because pop_back() on an empty
  // string is undefined.
  if (!text.empty()) text.pop_back();
  return text;
}

std::string compile(std::string_view source) {
  return hex(store(parse_style_sheet_with_hooks("pages/p", source).sheet).view());
}

// Writes a place as line:column for start and end. Lines count from 0 but columns from 1, and the
// end is exclusive: "foo:1" at the start of a source would be 0:1-0:6.
std::string describe(const Array<Warning>& warnings) {
  std::string text;
  for (const Warning& warning : warnings) {
    if (!text.empty()) text += '\n';
    text.append(warning.message.text()).append(" ");
    text.append(std::to_string(warning.start_line)).append(":");
    text.append(std::to_string(warning.start_col)).append("-");
    text.append(std::to_string(warning.end_line)).append(":");
    text.append(std::to_string(warning.end_col));
  }
  return text;
}

std::string warnings_of(std::string_view source) {
  return describe(parse_style_sheet_with_hooks("pages/p", source).warnings);
}

StyleSheetV1 sheet_of(std::string_view source) {
  // Moves the sheet out of the temporary result, which is gone after this statement.
  return std::move(parse_style_sheet_with_hooks("pages/p", source).sheet.get<StyleSheet::V1>());
}

// What remains when a source leaves nothing to store. A rule whose declarations were all refused
// isn't kept either, so comparing with this shows that a declaration was dropped.
constexpr const char* empty_sheet =
    "01 14 05 32 2e 31 2e 34 01 00 01 00 01 00 01 00 00 05 01 00 01 00";

TEST(Stylesheet, HasTheKnownBytes) {
  EXPECT_EQ(compile(""), empty_sheet);
  // The shorthand becomes four longhands that are each marked important, followed by the order,
  // which is not.
  EXPECT_EQ(compile(".a{margin:inherit!important;order:3}"),
            "01 47 06 61 32 2e 31 2e 34 01 00 01 00 33 01 31 12 10 01 0e 00 00 00 00 03 01 00 01 "
            "01 00 01 00 01 00 20 16 05 56 02 02 00 55 02 02 00 57 02 02 00 54 02 02 00 2a 03 41 "
            "01 06 00 00 01 03 02 01 f0 01 00 01 05 01 00 01 00");
}

TEST(Stylesheet, StoresWhatDeclarationsHold) {
  struct {
    std::string_view source, part;
  } cases[] = {
      // The eight longhands of "mask"; the background keeps its own.
      {".a{mask:unset}",
       "d6 02 03 00 3b 02 03 00 3e 02 03 00 58 02 03 00 59 02 03 00 3a 02 03 00 3c 02 03 00 3d 02 "
       "03 00"},
      {".a{--x: 1px !important}", "fa 06 41 04 01 03 04 05"},
      // A media block enters the table only with a rule; the empty one in front changes nothing.
      {"@media print{}@media (prefers-color-scheme:dark){.a{width:50%}}",
       "01 01 00 00 00 0f 01 0d 00 00 0a 01 08 00 00 05 01 09 02 02 00"},
  };
  for (const auto& [source, part] : cases) {
    // Looks for a piece of the bytes only, so a case doesn't depend on the rest of the sheet.
    EXPECT_NE(compile(source).find(part), std::string::npos) << source << "\n" << compile(source);
  }
}

TEST(Stylesheet, KeepsTextThatRefersToVariables) {
  // The kept text begins right after the colon, blanks included. A lowercase "!important" is cut
  // off and sets the flag, while "!IMPORTANT" stays in the text and sets nothing. "var(" counts
  // even inside a comment, which is why the 10px case is kept as text. A shorthand gives one
  // property for each longhand, hence the counts 4 and 3.
  struct {
    std::string_view declaration, text;
    // Cases that leave out the last two fields mean one property that isn't important.
    size_t count = 1;
    bool important = false;
  } cases[] = {
      {"width: var(--a);", " var(--a)"},
      {"width: var(--a) \n", " var(--a) "},
      {"width:var(--a) !important!important", "var(--a) ", 1, true},
      {"width: 10px /* var( */;", " 10px /* var( */"},
      {"width: var(--a) !IMPORTANT;", " var(--a) !IMPORTANT"},
      {"margin: var(--m) !important", "var(--m) ", 4, true},
      {"background-position: var(--m)", " var(--m)", 3},
      {"--x: {a:b};", " {a:b}"},
      {"--x: 1px !important", " 1px ", 1, true},
      {"--x:", ""},
  };
  for (const auto& [declaration, text, count, important] : cases) {
    std::vector<Warning> warnings;
    std::string block = ".a{" + std::string(declaration) + "}";
    StyleSheetV1 sheet = sheet_of(block);
    ASSERT_EQ(sheet.rules.size(), 1u) << declaration;
    const Rule& rule = sheet.rules[0];
    ASSERT_EQ(rule.properties.size(), count) << declaration;
    for (size_t i = 0; i < count; ++i) EXPECT_EQ(rule.important.contains(i), important) << block;
    // The lambda is instantiated for the value type of each property. The text sits in a different
    // place for a plain property, for a longhand that came from a shorthand, and for a custom
    // property.
    std::string_view kept = rule.properties[0].visit([](auto, const auto& value) {
      if (value.is(Common::Var)) return value.template get<Common::Var>()->text();
      if (value.is(Common::VarInShorthand)) {
        return value.template get<Common::VarInShorthand>().text->text();
      }
      // Has to be decided at compile time, since the get() below would otherwise be instantiated
      // for value types that have no such alternative. The parameter is a const reference, so the
      // type compared must be one too.
      if constexpr (std::is_same_v<decltype(value), const CustomPropertyType&>) {
        return value.template get<CustomProperty::Expr>().text.text();
      }
      // Reached when the value was parsed instead of kept; the comparison then fails with a
      // readable text. The explicit type is needed because the returns of a lambda must agree.
      return std::string_view("not kept");
    });
    EXPECT_EQ(kept, text) << declaration;
  }
  // Two "!important" are refused with a blank between them, though the table above accepts them
  // without one. A bare "--" is no name for a custom property.
  for (std::string_view refused :
       {"width: var(--a) !important !important", "--x: 1 !important !important", "--: 1"}) {
    EXPECT_EQ(compile(".a{" + std::string(refused) + "}"), empty_sheet) << refused;
  }
}

TEST(Stylesheet, WarnsAboutDeclarations) {
  struct {
    std::string_view source, warnings;
  } cases[] = {
      {".a{color:red blue;width:calc(1px / 0);foo:1}",
       "Unsupported Property. Style Text: color:red blue; 0:4-0:19\n"
       "Divided by zero. Style Text: width:calc(1px / 0); 0:19-0:39\n"
       "Unsupported Property. Style Text: foo:1 0:39-0:44"},
      {".a{margin:calc(1px / 0)}",
       "Unsupported Property. Style Text: margin:calc(1px / 0) 0:4-0:24"},
      {".a{\n  color red\n}",
       "Expect colon after property. Style Text: color red 1:3-1:12\n"
       "Unsupported Property. Style Text: color red 1:3-2:1"},
      {".a{1px: red}",
       "Invalid property. Style Text: 1px 0:4-0:7\n"
       "Unsupported Property. Style Text: 1px: red 0:4-0:12"},
      {".a{Color:red;;color:INHERIT;}",
       "Unsupported Property. Style Text: Color:red; 0:4-0:14\n"
       "Unsupported Property. Style Text: color:INHERIT; 0:15-0:29"},
  };
  for (const auto& [source, warnings] : cases) {
    EXPECT_EQ(warnings_of(source), warnings) << source;
    EXPECT_EQ(compile(source), empty_sheet) << source;
  }
}

TEST(Stylesheet, ReadsImports) {
  StyleSheetV1 sheet = sheet_of(
      "@import 'a.ztss';@font-face{}@import url(/x.ztss) screen;@import URL('../../c');"
      "@import 'http://a.b/c.ztss';@import '//d';@import '.\\\\..\\\\e\\\\.\\\\f.ztss'");
  std::vector<std::string_view> paths;
  for (const StrRef& path : sheet.imports) paths.push_back(path.text());
  EXPECT_EQ(paths, (std::vector<std::string_view>{"pages/a", "x", "../c", "http://a.b/c.ztss",
                                                  "//d", "e/f"}));
  // Runs parallel to the imports: an entry is there for each, and it is empty if the import names
  // no media.
  EXPECT_FALSE(sheet.imports_media[0]);
  EXPECT_TRUE(sheet.imports_media[1]);

  // Even an empty rule ends the part for imports, and the keyword has to be lowercase. The last
  // source starts with the UTF-8 byte order mark, which is skipped.
  struct {
    std::string_view source, warnings;
  } cases[] = {
      {"@import ;a{color:red}", "Invalid @import URL. Ignored. 0:8-0:10"},
      {"@import url('a' 'b');", "Invalid @import URL. Ignored. 0:8-0:22"},
      {"@import 'a' (width:1em);", "Unsupported media syntax 0:23-0:23"},
      {"a{}@import 'a';", "@import can only appear at the file header part. Ignored. 0:11-0:16"},
      {"@IMPORT 'a';", "Unsupported @IMPORT block 0:8-0:13"},
      {"\xef\xbb\xbf@import 'a';", ""},
  };
  for (const auto& [source, warnings] : cases) EXPECT_EQ(warnings_of(source), warnings) << source;
}

TEST(Stylesheet, ReadsMedia) {
  // The outer block has to enter the table before the inner one, although its own rule .b comes
  // later. That gives it index 0, so that the parent's index is smaller than the child's, as
  // loading demands.
  StyleSheetV1 sheet = sheet_of(
      "@media only SCREEN and (max-width:375px),(orientation:landscape){"
      "@media not print{.a{order:1}}.b{order:1}}.c{order:1}");
  ASSERT_EQ(sheet.media.size(), 2u);
  EXPECT_EQ(*sheet.rules[0].media_index, 1u);
  EXPECT_EQ(*sheet.media[1].parent_index, 0u);
  // After the inner block has closed, .b belongs to the outer one again, and .c after both belongs
  // to none.
  EXPECT_EQ(*sheet.rules[1].media_index, 0u);
  EXPECT_FALSE(sheet.rules[2].media_index);
  const Array<MediaQuery>& queries = sheet.media[0].media_queries;
  ASSERT_EQ(queries.size(), 2u);
  EXPECT_EQ(queries[0].decorator, MediaTypeDecorator::Only);
  ASSERT_EQ(queries[0].cond.size(), 2u);
  EXPECT_EQ(queries[0].cond[0].get<MediaExpression::MediaType>(), MediaType::Screen);
  EXPECT_EQ(queries[0].cond[1].get<MediaExpression::MaxWidth>(), 375);
  EXPECT_EQ(queries[1].cond[0].get<MediaExpression::Orientation>(), Orientation::Landscape);
  // "print" is accepted without a warning but kept as unknown.
  EXPECT_TRUE(sheet.media[1].media_queries[0].cond[0].is(MediaExpression::Unknown));

  // The query starts in column 8, after "@media ". In "(min-width: 10)" the place 22 is therefore
  // the closing parenthesis, where a unit was still missing; zero needs none. Feature names have
  // to be lowercase here, though the media type above may be written SCREEN.
  struct {
    std::string_view query, warnings;
  } cases[] = {
      {"(min-width: 0)", ""},
      {"(min-width: 10)", "Unsupported media syntax 0:22-0:22"},
      {"(MIN-WIDTH: 10px)", "Unsupported segment 0:19-0:24"},
      {"(orientation: portrait extra)", "Unsupported segment 0:30-0:36"},
      {"screen print", "Unsupported media syntax 0:14-0:14"},
      {"screen and", "Unsupported media syntax 0:18-0:18"},
      {"", "Unsupported media syntax 0:7-0:7"},
  };
  for (const auto& [query, warnings] : cases) {
    std::string source = "@media " + std::string(query) + "{}";
    EXPECT_EQ(warnings_of(source), warnings) << source;
  }
  EXPECT_EQ(parse_media_expression_only("screen, (width: 1px)")->media_queries.size(), 2u);
  Warning refused;
  // Called alone, the function reports one general warning through the pointer, instead of the
  // wording used for a whole sheet. The call above does without the pointer.
  EXPECT_FALSE(parse_media_expression_only("screen print", &refused));
  EXPECT_EQ(describe(Array<Warning>::of(refused)), "Invalid media expression 0:7-0:7");
}

TEST(Stylesheet, ReadsKeyframes) {
  StyleSheetV1 sheet =
      sheet_of("@keyframes k{from{order:1}50%,TO{order:1!important;color:red}75%{}}");
  ASSERT_EQ(sheet.keyframes.size(), 1u);
  EXPECT_EQ(sheet.keyframes[0].ident.text(), "k");
  const Array<KeyFrameRule>& rules = sheet.keyframes[0].keyframes;
  ASSERT_EQ(rules.size(), 3u);
  ASSERT_EQ(rules[1].keyframe.size(), 2u);
  // Percentages are kept as fractions. One half is exact in binary, so comparing without a
  // tolerance is fine.
  EXPECT_EQ(rules[1].keyframe[0].get<KeyFrame::Ratio>(), 0.5f);
  EXPECT_TRUE(rules[1].keyframe[1].is(KeyFrame::To));
  ASSERT_EQ(rules[1].properties.size(), 2u);
  // An important declaration doesn't count in a keyframe, but it leaves an unknown property in its
  // place, so color stays at index 1.
  EXPECT_TRUE(rules[1].properties[0].is(Property::Unknown));
  EXPECT_TRUE(rules[1].properties[1].is(Property::Color));
  // The next block starts without what was important in the last one.
  EXPECT_TRUE(rules[2].properties.empty());

  // In the second case the name is refused first, and the "{}" left over is then read as a rule
  // without a selector, which brings the second warning.
  struct {
    std::string_view source, warnings;
  } cases[] = {
      {"@keyframes k{50{order:1}}", "Unsupported keyframes syntax 0:16-0:16"},
      {"@keyframes 'x' {}",
       "Illegal keyframes identifier 0:11-0:16\n"
       "Invalid Selectors: Selector is not terminated. Style Text:  0:16-0:16"},
      {"@keyframes k ", "Illegal keyframes block 0:11-0:14"},
  };
  for (const auto& [source, warnings] : cases) {
    EXPECT_EQ(warnings_of(source), warnings) << source;
    EXPECT_EQ(compile(source), empty_sheet) << source;
  }
}

TEST(Stylesheet, ReadsFontFaces) {
  std::string face =
      "@font-face{font-family:A;src:url(a.ttf) format('truetype','woff'),local(B),url('//c')}";
  // The same block stands before and after a rule. The first one has its URL resolved to
  // pages/a.ttf; the second, behind the rule, keeps a.ttf as written.
  StyleSheetV1 sheet = sheet_of(face + ".a{order:1}" + face);
  ASSERT_EQ(sheet.font_face.size(), 2u);
  const Array<FontSrc>& sources = sheet.font_face[0].src;
  ASSERT_EQ(sources.size(), 3u);
  EXPECT_EQ(sources[0].get<FontSrc::Url>().url->text(), "pages/a.ttf");
  EXPECT_EQ((*sources[0].get<FontSrc::Url>().format)[1].text(), "woff");
  EXPECT_EQ(sources[1].get<FontSrc::Local>().get<FontFamilyName::Title>().text(), "B");
  EXPECT_EQ(sources[2].get<FontSrc::Url>().url->text(), "//c");
  EXPECT_EQ(sheet.font_face[1].src[0].get<FontSrc::Url>().url->text(), "a.ttf");
  // A list that can't be understood doesn't replace the one before.
  sheet = sheet_of("@font-face{src:local(A);src:url(b) tech(c),url(d)}");
  EXPECT_TRUE(sheet.font_face[0].src[0].is(FontSrc::Local));

  constexpr std::string_view invalid =
      "Invalid font-face property. Only support font-family, src, font-style, font-weight, "
      "font-display. ";
  // The place covers the value alone if the name could be read: "font-weight:" starts in column
  // 12, so its value starts in 24. If the name itself is bad, a warning about it comes first and
  // the place covers the whole declaration.
  struct {
    std::string_view descriptor, first, place;
  } cases[] = {
      {"font-weight: bold !important;", "", "0:24-0:41"},
      {"color:red", "", "0:18-0:21"},
      {"font-display:SWAP;", "", "0:25-0:30"},
      {"src:local(A) format('x');", "", "0:16-0:37"},
      {"1px: a;", "Invalid property. Style Text: 1px 0:12-0:15\n", "0:12-0:19"},
  };
  for (const auto& [descriptor, first, place] : cases) {
    std::string source = "@font-face{" + std::string(descriptor) + "}";
    EXPECT_EQ(warnings_of(source), std::string(first).append(invalid).append(place)) << source;
    // The block is kept even though its one descriptor was refused.
    EXPECT_EQ(sheet_of(source).font_face.size(), 1u) << source;
  }
}

TEST(Stylesheet, SurvivesDeepAndEndlessNesting) {
  // Each piece opens something that is never closed, 100,000 times over. Recursion without a limit
  // would exhaust the stack here.
  for (std::string_view piece :
       {"@media screen{", ".a{width:(", ":not(", "{", "(", "@keyframes a{", "a{b:{", "\"", "/*"}) {
    std::string source;
    for (int i = 0; i < 100'000; ++i) source += piece;
    ParsedSheet parsed = parse_style_sheet_with_hooks("p", source);
    // An unclosed comment swallows everything after it and may pass without a warning; the other
    // pieces have to cause at least one.
    EXPECT_TRUE(piece == "/*" || !parsed.warnings.empty()) << piece;
  }
}

TEST(InlineStyle, ReadsDeclarations) {
  std::vector<Warning> warnings;
  // Warnings go into the caller's list. The refused foo leaves no property behind, so the indices
  // of the flags match the two that were kept.
  InlineRule rule = parse_inline_style(" order:1 ; color:red!important;foo:1", warnings);
  ASSERT_EQ(rule.properties.size(), 2u);
  EXPECT_FALSE(rule.important.contains(0));
  EXPECT_TRUE(rule.important.contains(1));
  ASSERT_EQ(warnings.size(), 1u);
  EXPECT_EQ(warnings[0].message.text(), "Unsupported Property. Style Text: foo:1;");
}

TEST(InlineStyle, ResolvesOneDeclaration) {
  // Name and value together must make a single declaration. What follows a semicolon in the value
  // is ignored, so "2px;color:red" still sets the width alone, and a name that contains a
  // declaration gives nothing.
  EXPECT_EQ(resolve_variable_expr("width", "2px").properties.size(), 1u);
  EXPECT_EQ(resolve_variable_expr("margin", "2px!important").properties.size(), 4u);
  EXPECT_EQ(resolve_variable_expr("width", "2px;color:red").properties.size(), 1u);
  EXPECT_EQ(resolve_variable_expr("width", "2px 3px").properties.size(), 0u);
  EXPECT_EQ(resolve_variable_expr("width:1px;color", "red").properties.size(), 0u);
}

TEST(InlineStyle, KeepsSourceAndCommentsForTools) {
  // Declarations inside comments become disabled groups, in source order with the live ones. The
  // last comment holds two, but foo is unsupported and left out, which makes four groups.
  std::vector<DebugGroup> groups =
      parse_debug_style("/* order:2 */ color : red !important; margin:1px;/*foo:1;width:1px*/");
  ASSERT_EQ(groups.size(), 4u);
  EXPECT_TRUE(groups[0].disabled);
  // Name and value keep the blanks of the source, and the value keeps its "!important" besides
  // setting the flag.
  EXPECT_EQ(groups[1].name, "color ");
  EXPECT_EQ(groups[1].value, " red !important");
  EXPECT_TRUE(groups[1].important);
  EXPECT_FALSE(groups[1].disabled);
  EXPECT_EQ(groups[2].properties.size(), 4u);
  EXPECT_FALSE(groups[2].important);
  EXPECT_EQ(groups[3].name, "width");
  EXPECT_TRUE(groups[3].disabled);
}

TEST(Hooks, SeeAndChangeEveryProperty) {
  CParserHooks hooks{[](ParserHooksContext* context, Property* property) {
    // Reports the name before the property is replaced below, so the warning still says "color".
    context->warnings->push_back({property->get_property_name(), context->start_line,
                                  context->start_col, context->end_line, context->end_col});
    if (property->is(Property::Color)) *property = Property(Property::Order, Common::Inherit);
  }};
  ParsedSheet parsed =
      parse_style_sheet_with_hooks("p", ".a{ color:red !important;--x:1;margin:inherit }", &hooks);
  // The four longhands of margin are shown to the hook one by one, with the place of the shorthand
  // they share. The custom property --x doesn't appear.
  EXPECT_EQ(describe(parsed.warnings),
            "color 0:5-0:25\nmargin-top 0:32-0:46\nmargin-right 0:32-0:46\n"
            "margin-bottom 0:32-0:46\nmargin-left 0:32-0:46");
  const Rule& rule = parsed.sheet.get<StyleSheet::V1>().rules[0];
  // The replacement takes over the index of the old property, and with it the important flag that
  // belongs to that index.
  EXPECT_TRUE(rule.properties[0].is(Property::Order));
  EXPECT_TRUE(rule.important.contains(0));
}

}  // namespace
}  // namespace bo
