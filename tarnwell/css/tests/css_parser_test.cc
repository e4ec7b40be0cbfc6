/*
 * Checks what the parser makes of selectors, whole style sheets, inline declarations and custom
 * properties, and how it loads compiled sheets through an index. Parsed results are turned into
 * short texts by the stream operators and the ToText functions, so that a whole tree can be
 * compared with one literal. The tests for compiled sheets build the files in memory with the BO
 * functions and serve them to the parser through a callback that counts each request.
 */
#include "tarnwell/css/css_parser.h"

#include <gtest/gtest.h>

#include <atomic>
#include <map>
#include <sstream>
#include <string>
#include <vector>

#include "css/sheet/exports.h"
#include "tarnwell/base/thread.h"

namespace tarnwell::css {
namespace {

using base::AtomString;
using base::String;

// Declared ahead because the two operators call each other: a compound prints the selectors nested
// in it, such as those of :not(), and a list of selectors prints its compounds.
std::ostream& operator<<(std::ostream& out, const std::vector<Selector>& selectors);

// "tag#id.class", with the numbers of what follows a colon.
std::ostream& operator<<(std::ostream& out, const Selector::ComplexSelector& compound) {
  out << compound.compound.tag_name.Utf8();
  if (!compound.compound.id.IsEmpty()) out << '#' << compound.compound.id.Utf8();
  for (const AtomString& name : compound.compound.classes) out << '.' << name.Utf8();
  if (compound.pseudo_class != Selector::PseudoClass::kNone) {
    out << ':' << static_cast<int>(compound.pseudo_class);
  }
  if (!compound.selector_list.empty()) out << '(' << compound.selector_list << ')';
  if (compound.nth) {
    out << '(' << compound.nth->a << "n+" << compound.nth->b;
    if (!compound.nth->of.empty()) out << " of " << compound.nth->of;
    out << ')';
  }
  if (compound.pseudo_element != PseudoElementType::kNone) {
    out << "::" << static_cast<int>(compound.pseudo_element);
  }
  // The relation is printed behind its compound and so joins it to the next one. It indexes this
  // table directly, so the order of the entries must match the enum.
  constexpr const char* kRelations[] = {"", " > ", " ", " + ", " ~ "};
  return out << kRelations[static_cast<int>(compound.relation)];
}

std::ostream& operator<<(std::ostream& out, const std::vector<Selector>& selectors) {
  for (const Selector& selector : selectors) {
    if (&selector != &selectors[0]) out << ", ";
    for (const auto& compound : selector.compounds) out << compound;
  }
  return out;
}

std::string ToText(const std::vector<Selector>& selectors) {
  std::ostringstream text;
  text << selectors;
  return text.str();
}

TEST(CSSParserTest, Selectors) {
  // The digits pin the numbering of the enums, so renumbering them changes the expected texts. An
  // id prints ahead of the classes whatever the source order, and "even" comes out as 2n+0. Text
  // that isn't a selector gives an empty list.
  for (auto [text, expected] : {
           std::pair("a>b+c", "a > b + c"),
           std::pair("view.x.y#id ~ .größe, b a", "view#id.x.y ~ .größe, b a"),
           std::pair(".a:first-child .b:last-child", ".a:3 .b:4"),
           std::pair("a:empty b:only-child", "a:1 b:2"),
           std::pair("a:not(.b, c > d)", "a:5(.b, c > d)"),
           std::pair("a:nth-child(2n+1)", "a:6(2n+1)"),
           std::pair("a:nth-child(even of .b, .c)", "a:6(2n+0 of .b, .c)"),
           std::pair(".row:nth-of-type(3)", ".row:7(0n+3)"),
           std::pair("a::before", "a::1"),
           std::pair("{", ""),
       }) {
    EXPECT_EQ(ToText(CSSParser::ParseSelector(String::FromUtf8(text))), expected) << text;
  }
}

TEST(CSSParserTest, StyleSheet) {
  const auto sheet = CSSParser::ParseStyleSheetFromString(String::FromUtf8(R"(
    @keyframes größer { from, 50% { width: 1px; float: left } to { width: 2px } }
    @font-face { font-family: "Ä"; src: local("x"), url(a.ttf), url(b.ttf); font-display: swap }
    .any { width: 1px }
    @media (width: 1px) { .width { top: 0 } }
    @media (prefers-color-scheme: dark) {
      .dark { top: 0 }
      @media (min-width: 1px) { .nested { top: 0 } }
      @media (prefers-color-scheme: light) { .never { top: 0 } }
    })"));
  std::string rules;
  for (const auto& rule : sheet->rules) {
    if (rule->GetType() != CSSRule::Type::kStyle) continue;
    auto& style_rule = static_cast<const CSSStyleRule&>(*rule);
    rules += ToText(style_rule.selectors) +
             std::to_string(static_cast<int>(style_rule.color_scheme)) + " ";
  }
  // The digit is the colour scheme: 0 without one and 2 for dark, which a media query nested in
  // the dark one keeps. The rule .never is gone, as light inside dark can't match.
  EXPECT_EQ(rules, ".any0 .width0 .dark2 .nested2 ");

  // The four style rules come first, then the font face and the keyframes, though both stand at
  // the top of the source. The assertion keeps the indexing below in range.
  ASSERT_EQ(sheet->rules.size(), 6u);
  auto& font_face = static_cast<const CSSFontFaceRule&>(*sheet->rules[4]);
  EXPECT_EQ(font_face.GetType(), CSSRule::Type::kFontFace);
  EXPECT_EQ(font_face.family, "Ä");
  EXPECT_EQ(font_face.sources, (std::vector<std::string>{"a.ttf", "b.ttf"}));
  EXPECT_EQ(font_face.display, FontDisplay::kSwap);

  auto& keyframes = static_cast<const CSSKeyframesRule&>(*sheet->rules[5]);
  EXPECT_EQ(keyframes.GetType(), CSSRule::Type::kKeyframes);
  EXPECT_EQ(keyframes.name.Utf8(), "größer");
  ASSERT_EQ(keyframes.keyframes.size(), 2u);
  EXPECT_EQ(keyframes.keyframes[0].offsets, (std::vector<double>{0, 0.5}));
  // The float declaration is dropped, so only the width is left.
  ASSERT_EQ(keyframes.keyframes[0].declaration->values().size(), 1u);
  EXPECT_EQ(keyframes.keyframes[1].offsets, std::vector<double>{1});
}

std::string ToText(const CSSStyleDeclaration& declaration) {
  std::ostringstream text;
  for (const CSSPropertyValue& value : declaration.values()) {
    // A custom property has an empty property name and the others an empty custom name, so both
    // can be printed side by side. Only lengths show a value, which is why --a has no number in
    // the expected text.
    text << value.name.custom_name.Utf8() << GetProperty(value.name.id).GetPropertyName();
    if (auto* length = value.value->As<CSSLengthValue>()) text << ':' << length->value.GetValue();
    text << ' ';
  }
  return text.str();
}

TEST(CSSParserTest, MergedDeclarationsMoveToTheEnd) {
  auto parse = [](const char* text) {
    return CSSParser::ParseInlineStyleWithoutCache(String::FromUtf8(text));
  };
  const auto declaration = parse("width: 2px; --a: 1; --b: 1; height: 3px");
  // Names that occur in both, width and --a, lose their old place and go to the end with the new
  // ones. Of the two top declarations the last one wins and appears once.
  declaration->MergeDeclaration(*parse("width: 1px; --a: 2; top: 1px; top: 2px"));
  EXPECT_EQ(ToText(*declaration), "--b height:3 width:1 --a top:2 ");
}

TEST(CSSParserTest, InlineStyleCacheKeepsWhatIsUsedAgain) {
  CSSParser parser(base::Thread("loader").GetRunner(), nullptr);
  const String stable = String::FromUtf8("width: 1px");
  const auto declaration = parser.ParseInlineStyle(stable);
  EXPECT_EQ(parser.ParseInlineStyle(stable), declaration);
  // The stable text was asked for twice before these 2000 distinct ones, and must still give the
  // same declaration after them.
  for (int i = 0; i < 2000; ++i) {
    parser.ParseInlineStyle(String::FromUtf8(std::string("order: ").append(std::to_string(i))));
  }
  EXPECT_EQ(parser.ParseInlineStyle(stable), declaration);
}

// --- Variables ---

AtomString Atom(std::string_view text) { return AtomString::FromUtf8(text); }

// The two circles refer to each other, so both are invalid, even with the fallback 1px inside the
// circle; only a fallback at the place of use, such as 2px, helps. --b fails along with the --a it
// refers to, while --c becomes "blue 1px" from its fallback and the inherited --größe.
TEST(CSSParserTest, Variables) {
  const auto root = base::MakeRefCounted<const StyleVariables>(
      nullptr, CustomProperties{{Atom("--a"), Atom("red")}, {Atom("--größe"), Atom("1px")}});
  const auto variables =
      CSSParser::ResolveVariables(root, {
                                            {Atom("--b"), Atom("var(--a)")},
                                            {Atom("--circle1"), Atom("var(--circle2)")},
                                            {Atom("--circle2"), Atom("var(--circle1, 1px)")},
                                            {Atom("--a"), Atom("var(--nope)")},
                                            {Atom("--c"), Atom("var(--a, blue) var(--größe)")},
                                        });
  for (auto [text, expected] : {
           std::pair("var(--größe)", "1px"),
           std::pair("calc(var(--größe) + 1px)", "calc(1px + 1px)"),
           std::pair("var(--c)", "blue 1px"),
           // What is invalid here isn't taken from the parent.
           std::pair("var(--a)", "nothing"),
           std::pair("var(--a, green)", "green"),
           std::pair("var(--b)", "nothing"),
           std::pair("var(--circle1, 2px)", "2px"),
           std::pair("var(--circle2, 3px)", "3px"),
       }) {
    const auto result = CSSParser::SubstituteVariable(*variables, Atom(text));
    EXPECT_EQ(result ? result->Utf8() : "nothing", expected) << text;
  }
  EXPECT_EQ(CSSParser::SubstituteVariable(*root, Atom("var(--a)"))->Utf8(), "red");
  // With no new properties the parent's own set is returned.
  EXPECT_EQ(CSSParser::ResolveVariables(root, {}), root);
}

TEST(CSSParserTest, LongChainsOfVariables) {
  base::RefPtr<const StyleVariables> variables =
      base::MakeRefCounted<const StyleVariables>(nullptr, CustomProperties());
  // Each set becomes the parent of the next, 100000 deep. The test holds if neither the resolving
  // nor the release at the end of the scope crashes, as recursion along the chain could by using
  // up the stack.
  for (int i = 0; i < 100000; ++i) {
    variables = CSSParser::ResolveVariables(variables, {{Atom("--a"), Atom("1")}});
  }
}

// --- Compiled sheets ---

// The files of a compilation by their paths under "app/".
std::map<std::string, std::string> Compile(const std::map<std::string, std::string>& sources) {
  std::map<std::string, std::string> files;
  // Takes over the buffer: the bytes are copied into a string, then freed with the length they
  // came with.
  auto add = [&](const std::string& path, uint8_t* bytes, uint64_t length) {
    files["app/" + path] = std::string(reinterpret_cast<char*>(bytes), length);
    BOBufferFree(bytes, length);
  };
  BOStyleSheetResource resource = BOStyleSheetResourceNew();
  uint64_t length = 0;
  for (const auto& [path, source] : sources) {
    BOStyleSheetResourceAddSource(&resource, path.c_str(), source.c_str(), nullptr);
    uint8_t* bytes = BOStyleSheetResourceSerializeBincode(&resource, path.c_str(), &length);
    add(path + ".bocssb", bytes, length);
  }
  BOStyleSheetImportIndex index = BOStyleSheetResourceGenerateImportIndex(&resource);
  uint8_t* bytes = BOStyleSheetImportIndexSerializeBincode(&index, &length);
  add("index", bytes, length);
  BOStyleSheetImportIndexFree(&index);
  BOStyleSheetResourceFree(&resource);
  return files;
}

// Members are destroyed in reverse order, so the parser goes before its thread, and both before
// the counter and the files that the callback uses. The buffers point into the strings of files_
// without a copy, so a test may change files_ only while no load is using them.
class CompiledSheetsTest : public testing::Test {
 protected:
  // The first selector of each sheet.
  std::string Load(const char* path, unsigned group) {
    std::string text;
    for (const auto& sheet :
         parser_.ParseStyleSheetFromBinaryAsync(String::FromUtf8(path), group, Atom("app/"))
             .get()) {
      text += ToText(static_cast<const CSSStyleRule&>(*sheet->rules[0]).selectors) + " ";
    }
    return text;
  }

  std::map<std::string, std::string> files_ = Compile({
      {"page", "@import 'lib/base'; @import 'broken'; @import 'missing'; .page { top: 0 }"},
      {"lib/base", "@import '../common'; .base { top: 0 }"},
      {"common", ".common { top: 0 }"},
      {"broken", ".broken { top: 0 }"},
      {"outside", "@import '../../secret'; .outside { top: 0 }"},
  });
  std::atomic<int> loads_ = 0;
  base::Thread thread_{"loader"};
  CSSParser parser_{thread_.GetRunner(), [this](const std::string& path) {
                      // Counted before the lookup, so a request for an absent file counts too.
                      ++loads_;
                      auto file = files_.find(path);
                      if (file == files_.end()) return std::shared_ptr<const BufferWrap>();
                      const std::string& bytes = file->second;
                      return BufferWrap::CreateWithoutCopy(
                          {reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()}, nullptr);
                    }};
};

TEST_F(CompiledSheetsTest, LoadsWithImports) {
  // Cut to 10 bytes, this sheet can't be read, and page must load without it. The next line puts a
  // readable file above app/, which the import '../../secret' must not reach.
  files_["app/broken.bocssb"].resize(10);
  files_["secret.bocssb"] = files_["app/common.bocssb"];
  EXPECT_EQ(parser_.CreateStyleSheetIndexGroup(), 0u);
  const unsigned group = parser_.CreateStyleSheetIndexGroup();
  EXPECT_EQ(group, 1u);
  // Nothing waits for these calls, yet the loads below must already see the index. The second path
  // has no file, which must not harm the first.
  parser_.AddStylesheetIndexAsync(String::FromUtf8("app/index"), group);
  parser_.AddStylesheetIndexAsync(String::FromUtf8("app/nothing"), group);

  EXPECT_EQ(Load("page", group), ".common .base .page ");
  EXPECT_EQ(Load("outside", group), ".outside ");
  // Group 0 exists but has no index, and the next group was never created. Both give no sheets.
  EXPECT_EQ(Load("page", 0), "");
  EXPECT_EQ(Load("page", 4000000000), "");

  // Loaded sheets are kept, files that didn't load are tried again.
  const int loads = loads_;
  EXPECT_EQ(Load("lib/base", group), ".common .base ");
  EXPECT_EQ(loads_, loads);
  parser_.ClearStyleSheetCache();
  EXPECT_EQ(Load("lib/base", group), ".common .base ");
  // Two requests, for common and lib/base: the index outlives the clearing.
  EXPECT_EQ(loads_, loads + 2);
}

TEST(CSSParserTest, EndsWithoutItsThread) {
  std::future<CSSParser::StyleSheets> sheets;
  {
    auto thread = std::make_unique<base::Thread>("loader");
    CSSParser parser(thread->GetRunner(), nullptr);
    parser.CreateStyleSheetIndexGroup();
    // The thread ends before the request is made, and the parser soon after it. The future must
    // still become ready with no sheets; otherwise get() below would wait forever or throw.
    thread.reset();
    sheets = parser.ParseStyleSheetFromBinaryAsync(String::FromUtf8("page"), 0, Atom(""));
  }
  EXPECT_TRUE(sheets.get().empty());
}

}  // namespace
}  // namespace tarnwell::css
