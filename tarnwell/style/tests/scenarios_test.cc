/*
 * Checks the styles that the engine computes, by building small documents, updating them and
 * comparing. A table of scenarios covers what one sheet and a few nodes can show; the tests behind
 * it change the document between updates, or ask the engine directly about selectors, keyframes
 * and pseudo-elements. HasStyle() reads the node's computed style, so Update() has to run between
 * an edit and its check. TestDocument holds the nodes and records the changes and preloads that it
 * hears of.
 */
#include <gtest/gtest.h>

#include <future>
#include <string>
#include <vector>

#include "tarnwell/css/css_property.h"
#include "tarnwell/style/tests/test_document.h"

namespace tarnwell {
namespace {

using base::AtomString;
using base::String;

base::RefPtr<const CSSStyleSheet> Sheet(std::string_view css) {
  return css::CSSParser::ParseStyleSheetFromString(String::FromUtf8(css));
}

// Whether these declarations would change nothing about the node's style.
testing::AssertionResult HasStyle(const ShadowNode& node, std::string_view declarations) {
  // The node must have been through an Update() by now, as its computed style is dereferenced
  // here.
  const ComputedStyle& style = *node.style_data.computed;
  base::RefPtr<ComputedStyle> expected = style.Clone();
  auto block = css::CSSParser::ParseInlineStyleWithoutCache(String::FromUtf8(declarations));
  // The declarations go on top of a copy, so a property that isn't declared can't differ:
  // "order:5" says nothing about the opacity, and an empty text holds for every styled node.
  for (const CSSPropertyValue& value : block->values()) {
    css::GetProperty(value.name.id).ApplyValue({}, *expected, *value.value);
  }
  auto result = testing::AssertionSuccess();
  // Each difference replaces the result before it, so the message names the last property that
  // differs.
  expected->Differences(style).ForEach([&](CSSPropertyID id) {
    result = testing::AssertionFailure()
             << css::GetProperty(id).GetPropertyName() << " isn't as in " << declarations;
  });
  return result;
}

struct Scenario {
  const char* name;
  const char* sheet;
  std::vector<std::string> nodes;  // Each with the styles that it has to have behind " = ".
};

class ScenarioTest : public testing::TestWithParam<Scenario> {};

TEST_P(ScenarioTest, ComputesTheStyles) {
  TestDocument document(GetParam().sheet);
  std::vector<std::string> nodes, expected;
  for (const std::string& line : GetParam().nodes) {
    // " view.v = color:red" becomes the node " view.v" and the expectation "color:red". The
    // leading spaces stay, for Build() reads the depth from them. Without " = " the whole line
    // describes the node, and the empty expectation checks nothing.
    const size_t end = line.find(" = ");
    nodes.push_back(line.substr(0, end));
    expected.push_back(end == std::string::npos ? "" : line.substr(end + 3));
  }
  // The lines stand in document order, so walking on from the first node with NextInOrder() keeps
  // node and nodes[i] in step.
  const ShadowNode* node = &document.Build(document.root(), nodes);
  document.Update();
  for (size_t i = 0; i < nodes.size(); ++i, node = TestDocument::NextInOrder(*node)) {
    EXPECT_TRUE(HasStyle(*node, expected[i])) << nodes[i];
  }
}

// The names become parts of the test names, so they must be unique and made of letters, digits or
// underscores. Two scenarios with their numbers: 150% of 20px is a line height of 30px, which the
// child keeps at its own 10px font instead of getting 15px. And --a and --b that refer to each
// other are both invalid, so .v takes its fallback rgb(0,0,200) and not the rgb(200,0,0) from
// further up.
INSTANTIATE_TEST_SUITE_P(
    Scenarios, ScenarioTest,
    testing::ValuesIn<std::vector<Scenario>>({
        {"InvalidVariablesHideTheParents",
         ".v{color:var(--a,rgb(0,0,200));background-color:var(--a,rgb(0,0,200))}"
         ".circle{--a:var(--b);--b:var(--a)} .unknown{--a:var(--nope)} .unset{color:var(--a)}",
         {"view {--a:rgb(200,0,0);color:rgb(7,7,7)}",
          " view.v.circle = color:rgb(0,0,200);background-color:rgb(0,0,200)",
          "  view.v = color:rgb(0,0,200);background-color:rgb(0,0,200)",
          " view.v.unknown = color:rgb(0,0,200);background-color:rgb(0,0,200)",
          "  view.v = color:rgb(0,0,200);background-color:rgb(0,0,200)",
          " view.unknown.unset = color:rgb(7,7,7)"}},
        {"CustomPropertiesTakeTheWordsForAll",
         ".v{color:var(--a,rgb(0,0,200))}",
         {"view {--a: rgb(200,0,0)}", " view.v {--a: inherit} = color:rgb(200,0,0)",
          " view.v {--a: initial } = color:rgb(0,0,200)"}},
        {"LineHeightInPercentIsInheritedAsALength",
         "",
         {"view {font-size:20px;line-height:150%}", " view {font-size:10px} = line-height:30px"}},
        {"BordersNeedAStyle",
         ".a{border:5px solid} .b{border-left-width:7px} .c{border:2px solid red;border-left:none}",
         {"view.a = border:5px solid black", "view.b = border-left:none",
          "view.c = border-top:2px solid red;border-left-style:none"}},
        {"VariablesInShorthands",
         ".a{--x:row wrap;flex-flow:var(--x)} .b{--f:italic bold 12px/30px serif;font:var(--f)}"
         ".c{--o:scroll hidden;overflow:var(--o)}",
         {"view.a = flex-direction:row;flex-wrap:wrap",
          "view.b = font-style:italic;font-weight:700;font-size:12px;line-height:30px;"
          "font-family:serif",
          "view.c = overflow:hidden"}},
        {"SubjectsWithoutANameMatchNothing",
         "view{color:rgb(1,1,1)} .q *{color:rgb(6,6,6)} :first-child{color:rgb(6,6,6)}",
         {"view.q", " view = color:rgb(1,1,1)"}},
        {"NamesBeyondAscii",
         ".größe{opacity:0.5} #ид{opacity:0.25}",
         {"view.größe = opacity:0.5", "view#ид = opacity:0.25"}},
        {"MaximaStartWithoutALimit", "", {"view = max-width:none;max-height:none"}},
    }),
    [](const auto& info) { return info.param.name; });

TEST(StyleTest, InlineStyleAgainstImportantRules) {
  TestDocument document(".imp{color:green!important}");
  ShadowNode& node = document.Add(document.root(), "view.imp");
  // All passes use the same node, and each text replaces the one before. An important inline
  // colour beats the important rule, a normal one doesn't, and the empty text at the end shows
  // that the important one is gone again.
  for (auto [text, expected] :
       {std::pair("color:red", "color:green"), std::pair("color:red!important", "color:red"),
        std::pair("", "color:green")}) {
    document.SetStyle(node, text);
    document.Update();
    EXPECT_TRUE(HasStyle(node, expected)) << text;
  }
}

TEST(StyleTest, RemIsThePageRootsFontSize) {
  TestDocument document(".r{width:1rem}");
  ShadowNode& page = *document.tree().page_root();
  // On the page root itself, rem stands for the initial 16px, hence 32px. If it meant the root's
  // own last font size, the passes below would give 32px, 64px and 128px.
  document.SetStyle(page, "font-size:2rem");
  ShadowNode& child = document.Add(document.root(), "view.r");
  for (int pass = 0; pass < 3; ++pass) {
    document.Update();
    EXPECT_TRUE(HasStyle(page, "font-size:32px"));
    EXPECT_TRUE(HasStyle(child, "width:32px"));
    // Has the page styled again in the next pass, although nothing about it has changed.
    page.MarkNeedsStyleRecalc(ShadowNodeFlags::kLocalStyleChange);
  }
  // The child isn't touched here, yet its 1rem has to follow the root back to 16px.
  document.SetStyle(page, "");
  document.Update();
  EXPECT_TRUE(HasStyle(child, "width:16px"));
}

TEST(StyleTest, RulesOfAScope) {
  // Above the largest int32_t, but even with 1 added it fits into uint32_t.
  constexpr uint32_t kHuge = 4'000'000'000;
  for (bool share_tag_rules : {false, true}) {
    TestDocument document("", {.share_tag_rules = share_tag_rules});
    StyleEngine& engine = document.engine();
    engine.AddStylesheetFromString(5, String::FromUtf8(".c{opacity:0.5} view{order:5}"));
    engine.AddStylesheetFromString(kHuge, String::FromUtf8("#i{order:7}"));

    ShadowNode& own_class = document.Add(document.root(), "view");
    // The class carries scope 5 while the node stays in its own scope. That is enough for .c of
    // sheet 5, but not for the same name in "view.c" below, which belongs to the node's scope.
    own_class.SetClasses({{5, AtomString::FromUtf8("c")}});
    ShadowNode& other_class = document.Add(document.root(), "view.c");
    ShadowNode& own_node = document.Add(document.root(), "view");
    own_node.SetStyleScope(5);
    ShadowNode& huge_scope = document.Add(document.root(), "view#i");
    huge_scope.SetStyleScope(kHuge);
    ShadowNode& class_from_outside = document.Add(document.root(), "view");
    // No sheet has this scope, so the opacity can come from nothing but the class of scope 5.
    class_from_outside.SetStyleScope(kHuge + 1);
    class_from_outside.SetClasses({{5, AtomString::FromUtf8("c")}});
    document.Update();

    // "view{order:5}" belongs to scope 5. Nodes of other scopes get it when tag rules are shared,
    // and otherwise keep the initial 0.
    const char* elsewhere = share_tag_rules ? "order:5" : "order:0";
    EXPECT_TRUE(HasStyle(own_class, "opacity:0.5"));
    EXPECT_TRUE(HasStyle(own_class, elsewhere));
    EXPECT_TRUE(HasStyle(other_class, "opacity:1"));
    EXPECT_TRUE(HasStyle(own_node, "order:5"));
    // Holds with shared tag rules too, for #i is more specific than view.
    EXPECT_TRUE(HasStyle(huge_scope, "order:7"));
    EXPECT_TRUE(HasStyle(class_from_outside, "opacity:0.5"));
  }
}

TEST(StyleTest, ColorSchemeAndClearedSheets) {
  TestDocument document("view{opacity:0.5} @media (prefers-color-scheme:dark){view{opacity:0.25}}",
                        {.share_tag_rules = true});
  StyleEngine& engine = document.engine();
  ShadowNode& node = document.Add(document.root(), "view");
  // This sheet has another scope than the node, whose styles it reaches because tag rules are
  // shared.
  engine.AddStylesheetFromString(
      1, String::FromUtf8("@media (prefers-color-scheme:light){view{order:1}}"));
  document.Update();
  EXPECT_TRUE(HasStyle(node, "opacity:0.5;order:1"));
  engine.SetColorScheme(ColorScheme::kDark);
  document.Update();
  EXPECT_TRUE(HasStyle(node, "opacity:0.25;order:0"));

  engine.ClearStylesheets();
  // Light again, but the rule with order:1 went with the sheets, so the order stays 0.
  engine.SetColorScheme(ColorScheme::kLight);
  document.Update();
  EXPECT_TRUE(HasStyle(node, "opacity:1;order:0"));
}

TEST(StyleTest, CompiledSheetsApplyInOrderAndMayFail) {
  struct Document : TestDocument {
    void FontFaces(std::span<const base::RefPtr<const CSSFontFaceRule>> font_faces) override {
      // Notes one number for each call: how many font faces came with it.
      heard.push_back(font_faces.size());
    }
    std::vector<size_t> heard;
  } document;
  ShadowNode& node = document.Add(document.root(), "view.c");
  document.Update();

  std::promise<css::CSSParser::StyleSheets> broken, good;
  document.engine().AddAsyncStylesheets(0, broken.get_future());
  auto pending = document.engine().AddAsyncStylesheets(9, good.get_future());
  // Changed from 9 before the sheets are applied. The node is in scope 0, so order:2 below shows
  // that this later value counts.
  pending->scope = 0;
  broken.set_exception(std::make_exception_ptr(std::runtime_error("no such file")));
  const char* face = "@font-face{font-family:f;src:url(a)} .c{order:1}";
  // All three rules for .c are equally specific, so the last sheet wins with order:2. The two font
  // faces are announced in a single call, hence one entry of 2.
  good.set_value({Sheet(face), Sheet(face), Sheet(".c{order:2}")});
  document.Update();
  EXPECT_TRUE(HasStyle(node, "order:2"));
  EXPECT_EQ(document.heard, std::vector<size_t>{2});
}

TEST(StyleTest, PseudoElementsHaveRulesOfTheirOwn) {
  TestDocument document(
      ".p{color:rgb(1,2,3)} .p::before{content:'x';opacity:0.5} .p::after{opacity:0.25}");
  ShadowNode& node = document.Add(document.root(), "view.p");
  ShadowNode& other = document.Add(document.root(), "view");
  document.Update();
  // Bits 1 and 2, for ::before and ::after. Having rules is enough: the ::after rule has no
  // content.
  EXPECT_EQ(node.style_data.computed->notes().pseudo_elements, 0b110);
  EXPECT_EQ(other.style_data.computed->notes().pseudo_elements, 0);
  EXPECT_TRUE(HasStyle(node, "opacity:1"));

  auto before = document.engine().ResolvePseudoElement(node, css::PseudoElementType::kBefore,
                                                       /*old_style=*/nullptr);
  EXPECT_EQ(before->non_inherited().content, "x");
  EXPECT_EQ(before->non_inherited().opacity, 0.5);
  // The rule for ::before declares no colour, so this one is inherited from the node.
  EXPECT_EQ(before->inherited().color, node.style_data.computed->inherited().color);
}

TEST(StyleTest, FindsKeyframes) {
  TestDocument document("@keyframes a{to{opacity:0}} @keyframes b{to{width:1px}}");
  // Within a scope the last rule of a name counts, so "a" is the one with the width, not the one
  // with opacity:1.
  document.engine().AddStylesheetFromString(
      3, String::FromUtf8("@keyframes a{to{opacity:1}} @keyframes a{to{width:var(--w)}}"));
  ShadowNode& node = document.Add(document.root(), "view {--w:7px}");
  document.Update();

  const ComputedStyle& style = *node.style_data.computed;
  auto find = [&](uint32_t scope, const char* name) {
    return document.engine().FindKeyframes(scope, AtomString::FromUtf8(name), style);
  };
  // Returns a copy, which may outlive the rule that a temporary result of find() holds.
  auto declared = [](const CSSKeyframesRule& rule) {
    return rule.keyframes[0].declaration->values()[0];
  };
  const auto own = find(3, "a");
  // var(--w) has been replaced by the 7px of the style that was passed in.
  EXPECT_EQ(declared(*own).value->As<CSSLengthValue>()->value, Length::Fixed(7));
  // Scope 3 has no "b", so the search goes on to scope 0.
  EXPECT_EQ(declared(*find(3, "b")).name.id, CSSPropertyID::kWidth);
  EXPECT_EQ(find(3, "b"), find(0, "b"));  // Unchanged, it is the same object each time.
  EXPECT_EQ(declared(*find(0, "a")).name.id, CSSPropertyID::kOpacity);
  EXPECT_EQ(find(3, "c"), nullptr);
}

TEST(StyleTest, MatchesSelectorsForScripts) {
  TestDocument document;
  ShadowNode& list = document.Build(document.root(), {"view.a", " row.b", " \"text\"", " row.c"});
  const ShadowNode& last = *list.last_child();
  auto matches = [&](uint32_t scope, const char* selector) {
    return document.engine().Matches(last, scope, String::FromUtf8(selector));
  };
  // One match in the list is enough. The text between .b and .c doesn't keep them from being
  // neighbours.
  EXPECT_TRUE(matches(0, ".x, .a>.b+.c"));
  // Texts aren't counted: the last row is the third child, but the second element.
  EXPECT_TRUE(matches(0, "row:nth-child(2)"));
  EXPECT_FALSE(matches(0, ".c::before"));
  // A selector that can't be parsed matches nothing.
  EXPECT_FALSE(matches(0, "row:nth-child("));
  EXPECT_FALSE(matches(4, ".c"));
}

TEST(StyleTest, TellsWhatHasChanged) {
  TestDocument document(".border{border:1px solid red} .big{font-size:20px}");
  ShadowNode& node =
      document.Build(document.root(), {"view {overflow:hidden}", " view {color:red}"});
  document.Update();
  // Overflow is reported although its value stays hidden. The child inherits nothing of the
  // border, so there is one change.
  document.SetClass(node, "border");
  document.Update();
  ASSERT_EQ(document.changes.size(), 1u);  // The clip follows the border's inner edge.
  EXPECT_TRUE(document.changes[0].properties.Has(CSSPropertyID::kOverflow));

  document.SetClass(node, "border big");
  document.Update();
  ASSERT_EQ(document.changes.size(), 2u);
  // The child inherits the new font size and has an entry of its own, behind its parent's. The
  // line height is reported along with it, though no rule declares one.
  const PropertySet font{CSSPropertyID::kFontSize, CSSPropertyID::kLineHeight};
  EXPECT_EQ(document.changes[0].properties, font);
  EXPECT_EQ(document.changes[1].node, node.first_child());
  EXPECT_EQ(document.changes[1].properties, font);

  // The same classes in another order give equal styles, so nothing is reported.
  document.SetClass(node, "big border");
  document.Update();
  EXPECT_TRUE(document.changes.empty());
}

TEST(StyleTest, PreloadsImagesWhenTheyAreNew) {
  TestDocument document(".i{background-image:url(a.png)}");
  ShadowNode& node = document.Add(document.root(), "view.i");
  for (const char* text : {"opacity:0.5", "opacity:0.6", "background-image:url(b.png)"}) {
    document.SetStyle(node, text);
    document.Update();
  }
  // The list isn't emptied by Update(), so a second preload of a.png at the change to opacity:0.6
  // would show up here.
  EXPECT_EQ(document.preloaded_images, (std::vector<std::string>{"a.png", "b.png"}));
}

// Each level asks about all ancestors, whose answers depend on theirs.
TEST(StyleTest, NestedExclusionsEnd) {
  std::string selector = ".q";
  // Starts as ":not(.q) .a", then ":not(:not(.q) .a) .a", and so on. Trying all ancestors afresh
  // at each of the 20 levels would multiply the work with every level.
  for (int level = 0; level < 20; ++level) selector = ":not(" + selector + ") .a";
  TestDocument document(selector + "{color:red}");
  document.Add(document.root(), "view.q");
  ShadowNode* node = &document.root();
  for (int depth = 0; depth < 100; ++depth) node = &document.Add(*node, "view.a");
  document.Update();
  // The document's root has neither class, so it matches none of the inner selectors and satisfies
  // each :not() as an ancestor.
  EXPECT_TRUE(HasStyle(*node, "color:red"));
}

// More than the engine can count.
TEST(StyleTest, RulesHoldForTheLastOfManyElements) {
  TestDocument document(".row{width:7px}");
  std::vector<ShadowNode*> rows;
  for (int i = 0; i < 300; ++i) rows.push_back(&document.Add(document.root(), "view.row"));
  for (ShadowNode* row : rows) {
    // If a count stopped growing before 300, taking one off for each of these 299 removals could
    // bring it to zero while a row is still there. The pointers stay valid, for the document keeps
    // removed nodes.
    if (row != rows.back()) document.Remove(*row);
  }
  document.Update();
  EXPECT_TRUE(HasStyle(*rows.back(), "width:7px"));
}

TEST(StyleTest, TreesOfAnyDepth) {
  TestDocument document("view{--a:1px;width:var(--a)} .x>view>view{--a:2px}");
  ShadowNode* parent = &document.root();
  // Deep enough that a recursive walk with a stack frame for each level risks running out of
  // stack.
  for (int depth = 0; depth < 100'000; ++depth) parent = &document.Add(*parent, "view");
  document.Update();
  document.SetClass(document.root(), "x");
  document.SetStyle(document.root(), "color:red");
  document.Update();
  // The colour has come down through all levels. The 2px of the new rule end at the second view,
  // since every view below declares its own --a:1px.
  EXPECT_TRUE(HasStyle(*parent, "width:1px;color:red"));
}

}  // namespace
}  // namespace tarnwell
