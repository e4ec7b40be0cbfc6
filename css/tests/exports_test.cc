// The engine as the add-ons and the renderer use it.

#include "css/sheet/exports.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace bo {
namespace {

// Copies by length, so the text needs no zero at its end.
std::string text_of(const StrRef* text) { return {BOStrPtr(text), BOStrLen(text)}; }

// Copies the texts before it frees the array, so it may be called once for an array.
std::vector<std::string> take_texts(Array<StrRef>* array) {
  std::vector<std::string> texts;
  for (const StrRef& text : *array) texts.push_back(text_of(&text));
  BOArrayStrRefFree(array);
  return texts;
}

using Paths = std::vector<std::string>;

TEST(Exports, CompileAndLoadSheets) {
  BOStyleSheetResource resource = BOStyleSheetResourceNew();
  Array<Warning>* warnings = nullptr;
  // The warnings come back in an array that the caller has to free. Paths may have the ending
  // .ztss or not: the sheet is asked for as pages/p below.
  BOStyleSheetResourceAddSource(&resource, "pages/p.ztss", "@import './q'; a { colr: red }",
                                &warnings);
  ASSERT_EQ(warnings->size(), 1u);
  EXPECT_EQ(text_of(&(*warnings)[0].message), "Unsupported Property. Style Text: colr: red");
  BOArrayWarningFree(warnings);
  // A caller who doesn't want the warnings passes null. The stray byte in front isn't valid UTF-8,
  // yet the rule after it is kept, as the count of one further down shows.
  BOStyleSheetResourceAddSource(&resource, "pages/q", "\xFF a { color: red }", nullptr);
  BOStyleSheetResourceAddTagNamePrefix(&resource, "pages/q", "zt-");
  EXPECT_EQ(take_texts(BOStyleSheetResourceDirectDependencies(&resource, "pages/p")),
            Paths{"pages/q"});

  // Starts at 1 to show that the call sets it to 0. An unknown path gives a buffer that isn't null
  // but has no bytes, and it has to be freed like any other.
  uint64_t length = 1;
  uint8_t* const nothing = BOStyleSheetResourceSerializeBincode(&resource, "pages/x", &length);
  EXPECT_NE(nothing, nullptr);
  EXPECT_EQ(length, 0u);
  BOBufferFree(nothing, length);
  uint8_t* const bytes = BOStyleSheetResourceSerializeBincode(&resource, "pages/q.ztss", &length);
  StrRef* version = BOStyleSheetBincodeVersion(bytes, length);
  EXPECT_EQ(text_of(version), "2.1.4");
  BOStrRefFree(version);

  // The index stands on its own: the resource is freed before the first question to it. Freeing
  // also sets the pointer in the handle to null.
  BOStyleSheetImportIndex index = BOStyleSheetResourceGenerateImportIndex(&resource);
  BOStyleSheetResourceFree(&resource);
  EXPECT_EQ(resource.resource, nullptr);
  EXPECT_EQ(take_texts(BOStyleSheetImportIndexListDependencies(&index, "pages/p")),
            (Paths{"pages/q", "pages/p"}));
  EXPECT_EQ(take_texts(BOStyleSheetImportIndexListDependency(&index, "pages/p")), Paths{"pages/p"});
  // An unknown path and a null one both give an empty array, which still has to be freed;
  // take_texts does that.
  for (const char* const unknown : {"pages/x", static_cast<const char*>(nullptr)}) {
    EXPECT_EQ(take_texts(BOStyleSheetImportIndexListDependency(&index, unknown)), Paths());
  }

  int releases = 0;
  const auto release = [](void* count) { ++*static_cast<int*>(count); };
  const StrRef path("pages/q");
  // The bytes are lent: the loaded sheet points into them, so they have to stay unchanged until
  // release is called. The counter shows that this happens on removal and not before.
  BOStyleSheetImportIndexAddBincode(&index, "pages/q.ztss", bytes, length, release, &releases,
                                    &warnings);
  EXPECT_TRUE(warnings->empty());
  BOArrayWarningFree(warnings);
  const StyleSheet* const sheet = BOStyleSheetImportIndexGetStyleSheet(&index, &path);
  ASSERT_TRUE(sheet && sheet->is(StyleSheet::V1));
  const Array<Rule>& rules = sheet->get<StyleSheet::V1>().rules;
  ASSERT_EQ(rules.size(), 1u);
  EXPECT_EQ(releases, 0);
  // Ends the sheet in the index, so sheet and rules must not be used after this line.
  BOStyleSheetImportIndexRemoveBincode(&index, "pages/q");
  EXPECT_EQ(releases, 1);
  EXPECT_EQ(BOStyleSheetImportIndexGetStyleSheet(&index, &path), nullptr);

  // A damaged sheet leaves an empty one, and the bytes to the caller.
  BOStyleSheetImportIndexAddBincode(&index, "pages/q", bytes, length / 2, release, &releases,
                                    &warnings);
  EXPECT_EQ(warnings->size(), 1u);
  BOArrayWarningFree(warnings);
  EXPECT_TRUE(BOStyleSheetImportIndexGetStyleSheet(&index, &path)->is(StyleSheet::V1));
  // The count stays at 1 even now: release isn't called for bytes that failed to load.
  BOStyleSheetImportIndexFree(&index);
  EXPECT_EQ(index.index, nullptr);
  EXPECT_EQ(releases, 1);
  // Bytes without a readable version give a text as well, never null here, and it has to be freed
  // too.
  version = BOStyleSheetBincodeVersion(bytes, length / 2);
  EXPECT_EQ(text_of(version), "unknown version");
  BOStrRefFree(version);
  BOBufferFree(bytes, length);
}

TEST(Exports, HooksSeeAndChangeProperties) {
  // The hook gets each parsed property and may overwrite it in place. Its warning takes the
  // position of the declaration: color is the thirteenth character, counted from 1.
  const CParserHooks hooks{[](ParserHooksContext* context, Property* property) {
    if (!property->is(Property::Color)) return;
    *property = Property(Property::Color, Common::Unset);
    BOGenerateWarning(&context, "no colours");
  }};
  BOStyleSheetResource resource = BOStyleSheetResourceNew();
  Array<Warning>* warnings;
  BOStyleSheetResourceAddSourceWithHooks(&resource, hooks, "a", "a{width:1px;color:red}",
                                         &warnings);
  ASSERT_EQ(warnings->size(), 1u);
  const Warning& warning = (*warnings)[0];
  EXPECT_EQ(text_of(&warning.message), "no colours");
  EXPECT_EQ(warning.start_col, 13u);
  BOArrayWarningFree(warnings);
  uint64_t length;
  uint8_t* const json = BOStyleSheetResourceSerializeJson(&resource, "a", &length);
  // The JSON is searched by its length, as the buffer isn't taken to end with a zero.
  EXPECT_NE(std::string(reinterpret_cast<char*>(json), length)
                .find(R"({"name":"color","value":"unset","important":false})"),
            std::string::npos);
  BOBufferFree(json, length);
  BOStyleSheetResourceFree(&resource);
}

TEST(Exports, ParseSinglePieces) {
  InlineRule* rule = BOParseInlineStyle("margin: 1px !important; order: 2", nullptr);
  // The margin becomes four properties at 0 to 3, and order stands at 4. Importance is kept as a
  // set of these indexes, so 3 is in it and 4 isn't.
  EXPECT_EQ(rule->properties.size(), 5u);
  EXPECT_TRUE(rule->important.contains(3));
  EXPECT_FALSE(rule->important.contains(4));
  BOInlineStyleFree(rule);
  // One declaration, whatever the text tries.
  rule = BOResolveVariableExpr("width", "1px; color: red");
  ASSERT_EQ(rule->properties.size(), 1u);
  EXPECT_TRUE(rule->properties[0].is(Property::Width));
  BOInlineStyleFree(rule);

  StyleSheet* const sheet = BOParseStyleSheetFromString("a{color:red} b{");
  // The block that is never closed adds no rule and doesn't harm the one before it.
  EXPECT_EQ(sheet->get<StyleSheet::V1>().rules.size(), 1u);
  BOStyleSheetFree(sheet);
  Selector* selector = BOParseSelectorFromString("a, .b > c");
  EXPECT_EQ(selector->fragments.size(), 2u);
  BOSelectorFree(selector);
  // A selector that can't be parsed gives an empty one and not null, so there is something to
  // free. The valid part before the comma isn't kept.
  selector = BOParseSelectorFromString("a, {");
  EXPECT_TRUE(selector->fragments.empty());
  BOSelectorFree(selector);

  // Red is in the lowest byte and alpha in the highest: #01020304 gives 0x04030201. Text that
  // isn't one colour gives 0, and so does currentcolor, which has no value by itself.
  for (const auto& [text, color] : {std::pair<const char*, uint32_t>{"#01020304", 0x04030201},
                                    {"red", 0xFF0000FF},
                                    {"currentcolor", 0},
                                    {"red blue", 0},
                                    {"", 0}}) {
    EXPECT_EQ(BOParseColorFromString(text), color) << text;
  }

  // The name arrives with its dashes, so its third character tells the variables apart. Null means
  // that the variable has no value.
  const auto get = [](void*, const char* name) { return name[2] == 'a' ? "2px" : nullptr; };
  const auto set = [](void*, const char*, const char*) {};
  // White space around the text is cut off, including the wide blank U+3000 at the end. If a
  // variable has neither a value nor a fallback, the result is null, as the last check shows.
  char* text = BOSubstituteVariable(" calc(var(--a) + 1px)\u3000", nullptr, get, set);
  EXPECT_STREQ(text, "calc(2px + 1px)");
  BOStrFree(text);
  EXPECT_EQ(BOSubstituteVariable("var(--b)", nullptr, get, set), nullptr);
}

}  // namespace
}  // namespace bo
