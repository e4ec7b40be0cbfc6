/*
 * Runs the cascade from a single declaration up to groups of edited sheets and compares the
 * results, largely as text. The tests without a fixture merge parsed declarations into
 * NodeProperties, or match one selector against a chain of StyleQuery values that begins at the
 * root and ends at the element itself. Those on the Linked fixture add sources to one
 * StyleSheetResource, link them into a LinkedStyleSheet with the imported sheets in front, and
 * then match, merge or edit the result. The fixture holds the warnings of the latest link until
 * the next one, so a test has to read them before it links again.
 */
#include <gtest/gtest.h>

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "css/cascade/linked_sheets.h"
#include "css/cascade/matching.h"
#include "css/cascade/node_properties.h"
#include "css/parser/selectors.h"
#include "css/tests/debug_text.h"

namespace bo {
namespace {

// The text must parse to at least one property, since the first is taken without a check. A
// shorthand would lose the rest: of the four properties of a margin, one would come back. Warnings
// are dropped.
Property declared(std::string_view declaration) {
  std::vector<Warning> warnings;
  return parse_inline_style(declaration, warnings).properties[0];
}

// The scope goes to the element and to its classes alike, because matching looks at both. The id
// stays empty; a test that needs one sets it afterwards.
StyleQuery element(std::string_view tag, std::vector<std::string_view> classes = {},
                   std::optional<uint64_t> scope = {}) {
  StyleQuery query{scope, tag, "", {}};
  for (std::string_view name : classes) query.classes.push_back({name, scope});
  return query;
}

TEST(NodeProperties, StartWithInitialAndInheritedValues) {
  NodeProperties parent;
  EXPECT_EQ(debug_text(parent.get<Property::Color>()), "Specified(0, 0, 0, 255)");
  EXPECT_EQ(debug_text(parent.get<Property::MaskPosition>()),
            "List([Pos(Left(Ratio(0.5)), Top(Ratio(0.5)))])");
  parent.merge_property(declared("color: red"), nullptr, 16);
  parent.merge_property(declared("width: 1px"), nullptr, 16);
  // The colour comes down from the parent because it is an inherited property. The width was set
  // on the parent as well but has to start as undefined here.
  const NodeProperties child(&parent);
  EXPECT_EQ(debug_text(child.get<Property::Color>()), "Specified(255, 0, 0, 255)");
  EXPECT_EQ(child.get<Property::Width>(), Length(Length::Undefined));

  const auto list = child.to_property_name_value_list();
  EXPECT_EQ(list[0].first, "display");
  // The first entry is checked on the list itself, because the map sorts by name and loses the
  // order. The map serves to look up single values.
  const std::map<std::string_view, std::string> values(list.begin(), list.end());
  EXPECT_EQ(values.at("display"), "inline");
  EXPECT_EQ(values.at("width"), "null");
  EXPECT_EQ(values.at("custom-property"), "none");
}

TEST(NodeProperties, ResolveDeclarations) {
  NodeProperties parent;
  parent.merge_property(declared("color: red"), nullptr, 10);
  // The background colour isn't inherited: unset gives the node its initial value, and it takes an
  // explicit inherit to bring the parent's red. For the colour, unset is enough.
  parent.merge_property(declared("background-color: red"), nullptr, 10);
  // The font size is 10, so 2em gives 20px. What a percentage becomes depends on the property: in
  // text-indent 50% turns into 5px and in text-shadow 10% into 1px, while width and box-shadow
  // keep a ratio. A calc() stays an expression with its em unresolved, and a var() that nobody
  // replaced leaves the width undefined.
  struct {
    std::string_view declaration, value;
  } cases[] = {
      {"width: 2em", "Px(20)"},
      {"width: 50%", "Ratio(0.5)"},
      {"width: calc(1em + 1px)", "Expr(Calc(Plus(Length(Em(1)), Length(Px(1)))))"},
      {"width: var(--a)", "Undefined"},
      {"text-indent: 50%", "Px(5)"},
      {"line-height: 150%", "Length(Px(15))"},
      {"line-height: 1.5", "Num(F32(1.5))"},
      {"font-size: inherit", "Px(10)"},
      {"color: unset", "Specified(255, 0, 0, 255)"},
      {"background-color: unset", "Undefined"},
      {"background-color: inherit", "Specified(255, 0, 0, 255)"},
      {"transform: translate(1em, 5px) rotate(1deg)",
       "Series([Translate2D(Px(10), Px(5)), Rotate2D(Deg(1))])"},
      {"text-shadow: 1em 10% 2px", "List([TextShadowValue(Px(10), Px(1), Px(2), Undefined)])"},
      {"box-shadow: 1em 10%",
       "List([List([OffsetX(Px(10)), OffsetY(Ratio(0.1)), BlurRadius(Px(0)), "
       "SpreadRadius(Px(0)), Color(CurrentColor)])])"},
      {"background-image: radial-gradient(1em at 2em, red 3em, blue)",
       "List([Gradient(RadialGradient(Circle, Len(Px(10), Px(10)), Pos(Px(20), Ratio(0.5)), "
       "[ColorHint(Specified(255, 0, 0, 255), Px(30)), "
       "ColorHint(Specified(0, 0, 255, 255), Ratio(1))]))])"},
  };
  for (const auto& [declaration, value] : cases) {
    // A fresh node for each case, so that no value is left over from the case before.
    NodeProperties node(&parent);
    const Property property = declared(declaration);
    node.merge_property(property, &parent, 10);
    // The visit is needed for the tag alone: it names at compile time which field of the node to
    // read back. The declared value that comes with it is ignored, as the resolved one is wanted.
    const std::string result = property.visit(
        [&]<PropertyTag tag>(As<tag>, const auto&) { return debug_text(node.get<tag>()); });
    EXPECT_EQ(result, value) << declaration;
  }
}

TEST(Matching, FollowsTheChainOfElements) {
  const std::vector<StyleQuery> chain = {element("a"), element("x", {"m"}),
                                         element("b", {"c", "d"})};
  // A tag name weighs 1 and a class 1 << 5, so ".m .d.c" with its three classes gives 96. From a
  // list the heaviest selector that matches counts, whatever the order: "b, .c" and ".c, b" both
  // give 32. No value means no match: "a > b" fails because x stands between the two, and "b b"
  // because no second b is above.
  struct {
    std::string_view selector;
    std::optional<uint16_t> weight;
  } cases[] = {
      {"a b", 2},
      {"a > b", std::nullopt},
      {"x > b", 2},
      {".m .d.c", 3 << 5},
      {".c.e", std::nullopt},
      {"b, .c", 1 << 5},
      {".c, b", 1 << 5},
      {"a x b", 3},
      {"y b", std::nullopt},
      {"#b", std::nullopt},
      {"b b", std::nullopt},
  };
  for (const auto& [selector, weight] : cases) {
    EXPECT_EQ(match_query(*parse_selector_only(selector), chain, {}), weight) << selector;
  }
  // A sheet of a component sees only what is the component's own.
  const std::vector<StyleQuery> own = {element("b", {"c"}, 7)};
  // Scopes have to be equal: a sheet of scope 7 matches the element of scope 7, a sheet of scope 8
  // doesn't, and neither does a sheet of scope 7 match elements that have no scope. The tag and
  // the class are tried one by one because they carry their scopes separately.
  for (const char* selector : {"b", ".c"}) {
    EXPECT_TRUE(match_query(*parse_selector_only(selector), own, 7));
    EXPECT_FALSE(match_query(*parse_selector_only(selector), own, 8));
    EXPECT_FALSE(match_query(*parse_selector_only(selector), chain, 7));
  }
}

class Linked : public testing::Test {
 protected:
  // What parsing reports is dropped here; the member for warnings is filled by linking.
  void add(std::string_view path, std::string_view source) { resource_.add_source(path, source); }
  // Clears the warnings first, so that warnings() tells about this link and no earlier one.
  LinkedStyleSheet link_sheet(std::string_view path, uint64_t scope = 0) {
    warnings_.clear();
    return link(resource_, path, scope, warnings_);
  }
  // One line for each warning, so that a single comparison checks their texts, number and order.
  std::string warnings() const {
    std::string text;
    for (const Warning& warning : warnings_) text.append(warning.message.text()).append("\n");
    return text;
  }

  StyleSheetResource resource_;
  std::vector<Warning> warnings_;
};

// Rules are numbered through all linked sheets, those of imported sheets first, so this shows the
// order in which the cascade meets them.
std::string rules_of(const LinkedStyleSheet& sheet) {
  std::string text;
  for (uint32_t i = 0; i < sheet.rules_count(); ++i) text += sheet.get_rule(i)->text() + "\n";
  return text;
}

// The walk from a goes to b and from there to c, which has no imports and so comes first. Then b
// asks for a, which is still being linked: that import is skipped with a warning, before the one
// about the missing sheet. The ending .ztss makes no difference to a path.
TEST_F(Linked, SheetsHaveTheirImportsInFront) {
  add("a", "@import 'b'; @import 'gone'; .a { color: red }");
  add("b", "@import 'c'; @import 'a'; @media screen { .b { margin-left: 1px !important } }");
  add("c.ztss", ".c { color: blue }");
  EXPECT_EQ(rules_of(link_sheet("a.ztss")),
            ".c { color: blue; }\n"
            "@media screen { .b { margin-left: 1px !important; } }\n"
            ".a { color: red; }\n");
  EXPECT_EQ(warnings(),
            "Detected recursive style sheet import for a. Ignored recursive ones.\n"
            "Target style sheet gone is not found.\n");
  // A missing sheet at the start is treated like a missing import: an empty result and a warning.
  EXPECT_EQ(link_sheet("none").rules_count(), 0u);
  EXPECT_EQ(warnings(), "Target style sheet none is not found.\n");
}

// The switch on the resource acts on linking as well as on parsing. EXPECT_DEATH runs its
// statement in a child process, so the test itself goes on; the expected text is a regular
// expression, in which the dot stands for one character of any kind.
TEST_F(Linked, WarningsCanEndTheProcess) {
  add("a", "@import 'gone';");
  resource_.set_panic_on_warning(true);
  EXPECT_DEATH(link_sheet("a"), "Target style sheet gone is not found.");
  EXPECT_DEATH(add("b", ".b { colour: red }"), "colour: red .line 0, column");
}

TEST_F(Linked, ImportsThatMultiplyEnd) {
  // Every sheet imports the next one twice.
  std::string path = "s";
  // Forty sheets that each import the next twice unfold to 2^41 - 1 sheets, and none of them is
  // part of a circle, so the check for recursion can't stop this. The limit on the number of
  // linked sheets does, with repeated sheets counted each time.
  for (int i = 0; i < 40; ++i) {
    const std::string import = "@import '" + path + "s';";
    add(path, import + import);
    path += 's';
  }
  add(path, "");
  EXPECT_EQ(link_sheet("s").sheets().size(), 4096u);
  EXPECT_TRUE(warnings().starts_with("Too many style sheets are imported. Ignored s"));
}

// Each property shows one rule of precedence. Blue wins over red as the later sheet has the same
// selector; order is 1 as .t.t outweighs the later .t; the width stays 1px as !important beats
// even inline style; the height of the inline style beats both sheets.
TEST_F(Linked, TheHeaviestDeclarationWins) {
  add("app", ".t { color: red; width: 1px !important; height: 1px } text { height: 9px }");
  add("page",
      ".t { color: blue; width: 2px; font-size: 2em } .t.t { order: 1 } .t { order: 2 }"
      "#i #i text { top: 1px }");
  StyleSheetGroup group;
  group.append_from_resource(resource_, "app", 0);
  group.append(link_sheet("app"));
  // The second place is given app first and page afterwards. The six matches below are two rules
  // of app and four of page; with the replaced sheet still there it would be eight.
  ASSERT_TRUE(group.replace_from_resource(resource_, 1, "page", 0));
  StyleQuery root = element("view");
  root.id = "i";
  // The selector with two ids needs two ancestors that carry the id, hence the repeated root.
  const std::vector<StyleQuery> chain = {root, root, root, element("text", {"t"})};
  const MatchedRuleList matched = group.match(chain);
  EXPECT_EQ(matched.rules.size(), 6u);

  const std::vector<PropertyMeta> inline_style =
      parse_debug_style("height: 3px; width: 3px; top: 2px; /* left: 1px; */");
  // The font size has to be known before the merge, because em lengths of other properties depend
  // on it. Here it is 2em of the parent's 10, so 20.
  const float font_size = matched.get_current_font_size(10, inline_style);
  EXPECT_EQ(font_size, 20);
  NodeProperties node;
  matched.merge_node_properties(node, nullptr, font_size, inline_style);
  EXPECT_EQ(debug_text(node.get<Property::Color>()), "Specified(0, 0, 255, 255)");
  EXPECT_EQ(debug_text(node.get<Property::Width>()), "Px(1)");
  EXPECT_EQ(debug_text(node.get<Property::Height>()), "Px(3)");
  EXPECT_EQ(debug_text(node.get<Property::Order>()), "I32(1)");
  // However specific a selector is, inline style stands above it.
  EXPECT_EQ(debug_text(node.get<Property::Top>()), "Px(2)");
  EXPECT_EQ(debug_text(node.get<Property::Left>()), "Undefined");

  // Merging single declarations knows no weights: each one replaces what the node has. So the
  // width becomes 3px, although an !important declaration had set it. The declaration inside the
  // comment has no effect this way either.
  for (const PropertyMeta& declaration : inline_style) {
    merge_to_node_properties(declaration, node, nullptr, font_size);
  }
  EXPECT_EQ(debug_text(node.get<Property::Width>()), "Px(3)");
  EXPECT_EQ(debug_text(node.get<Property::Left>()), "Undefined");
}

TEST_F(Linked, RulesCanBeEdited) {
  add("a", "@media screen { .a { color: red !important; width: 1px } }");
  LinkedStyleSheet sheet = link_sheet("a");
  // A rule's edit methods return a changed copy, or nothing if they refuse; the sheet changes when
  // replace_rule puts the copy in. A failed ASSERT leaves this lambda but not the test.
  const auto edit = [&](std::optional<LinkedRule> rule) {
    ASSERT_TRUE(rule);
    ASSERT_TRUE(sheet.replace_rule(0, *rule));
  };
  edit(sheet.get_rule(0)->set_property_disabled(0, true));
  EXPECT_EQ(sheet.get_rule(0)->text(),
            "@media screen { .a { /* color: red !important; */ width: 1px; } }");
  edit(sheet.get_rule(0)->modify_selector("b", nullptr));

  MatchedRuleList matched;
  const std::vector<StyleQuery> chain = {element("b")};
  sheet.match(chain, 0, matched);
  NodeProperties node;
  matched.merge_node_properties(node, nullptr, 10, {});
  // The disabled red is skipped in spite of its !important, which leaves the initial black.
  EXPECT_EQ(debug_text(node.get<Property::Color>()), "Specified(0, 0, 0, 255)");
  EXPECT_EQ(debug_text(node.get<Property::Width>()), "Px(1)");

  // It is as important as before when it is switched on again.
  edit(sheet.get_rule(0)->set_property_disabled(0, false));
  edit(sheet.get_rule(0)->remove_property(1));
  EXPECT_EQ(sheet.get_rule(0)->text(), "@media screen { b { color: red !important; } }");
  bool is_important = false;
  sheet.get_rule(0)->for_each_property(
      [&](const Property&, bool important, bool) { is_important = important; });
  EXPECT_TRUE(is_important);

  // Refused edits return nothing and leave the rule alone. Index 1 is out of range both for the
  // properties, of which one is left, and for the rules. Adding then returns 1, the index of the
  // new rule.
  Warning refused;
  EXPECT_FALSE(sheet.get_rule(0)->modify_selector("1px", &refused));
  EXPECT_EQ(refused.message.text(), "Invalid selector");
  EXPECT_FALSE(sheet.get_rule(0)->remove_property(1));
  EXPECT_FALSE(sheet.replace_rule(1, *sheet.get_rule(0)));
  EXPECT_EQ(sheet.add_rule(LinkedRule(*parse_selector_only(".n"), parse_debug_style("top: 0"))),
            1u);
  EXPECT_EQ(sheet.get_rule(1)->text(), ".n { top: 0; }");
  // The sheet that the rule came from is as it was.
  EXPECT_EQ(rules_of(link_sheet("a")),
            "@media screen { .a { color: red !important; width: 1px; } }\n");
}

TEST_F(Linked, SheetsOfAGroupAreEditedInTheirPlaces) {
  add("a", "@import 'b'; @font-face { font-family: A; src: url(a) } .a { top: 1px }");
  add("b", "@font-face { font-family: B; src: url(b) } .b { top: 1px }");
  StyleSheetGroup group;
  EXPECT_TRUE(group.is_empty());
  group.append_from_resource(resource_, "b", 0);
  group.append_from_resource(resource_, "a", 0);
  ASSERT_EQ(group.len(), 2u);
  std::string faces;
  // The second sheet was linked with its own import of b, so the face of b is in front of that of
  // a.
  for (const FontFace* face : group.get_font_face(1)) faces += debug_text(face->font_family);
  EXPECT_EQ(faces, "Title(\"B\")Title(\"A\")");

  const LinkedRule other(*parse_selector_only(".n"), parse_debug_style("left: 0"));
  EXPECT_EQ(group.add_rule(1, other), 2u);
  // The return value is the rule that stood there before. The replaced rule belongs to the
  // imported b, yet the first sheet of the group, which is b itself, keeps its rule.
  EXPECT_EQ(group.replace_rule(1, 0, other)->text(), ".b { top: 1px; }");
  EXPECT_EQ(rules_of(*group.style_sheet(1)),
            ".n { left: 0; }\n.a { top: 1px; }\n.n { left: 0; }\n");
  EXPECT_EQ(group.get_rule(0, 0)->text(), ".b { top: 1px; }");
  // Only the last sheet tells how many rules are its own.
  EXPECT_EQ(group.style_sheet(1)->rules_count(0), std::nullopt);
  // Index 0 is the import b and 1 is a itself, whose own rules are .a and the added .n.
  EXPECT_EQ(group.style_sheet(1)->rules_count(1), 2u);
  EXPECT_EQ(group.style_sheet(1)->rules_count(2), std::nullopt);

  // With no sheets left, an index that was valid before gets a null, an empty optional or an empty
  // list.
  group.clear();
  EXPECT_EQ(group.style_sheet(0), nullptr);
  EXPECT_EQ(group.get_rule(0, 0), nullptr);
  EXPECT_FALSE(group.add_rule(0, other));
  EXPECT_FALSE(group.replace_rule(0, 0, other));
  EXPECT_TRUE(group.get_font_face(0).empty());
}

}  // namespace
}  // namespace bo
