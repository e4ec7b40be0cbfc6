/*
 * Checks the two stores that sheets are looked up in: StyleSheetResource, which keeps sheets by
 * path, and StyleSheetImportIndex, which keeps who imports whom. The index tests build small
 * graphs and compare the order of the walks, including circles, very long chains and a merge of
 * stored bytes. The resource tests change tag names in a sheet, take parts out of it and feed it
 * damaged bytes. Marks that a query leaves in an index last into later queries, so the order of
 * calls matters there.
 */
#include "css/sheet/resource.h"

#include <gtest/gtest.h>

namespace bo {
namespace {

using Paths = std::vector<std::string>;

Paths texts(const Array<StrRef>& array) {
  Paths paths;
  for (const StrRef& text : array) paths.emplace_back(text.text());
  return paths;
}

// An import needs no entry of its own: such a path is known by name but never listed.
StyleSheetImportIndex make_index(const std::vector<std::pair<std::string, Paths>>& sheets) {
  StyleSheetImportIndex index;
  for (const auto& [path, imports] : sheets) {
    std::vector<StrRef> copy(imports.begin(), imports.end());
    index.insert(path, Array<StrRef>::take(copy));
  }
  return index;
}

TEST(ImportIndex, ListsImportsFirst) {
  StyleSheetImportIndex index =
      make_index({{"a", {"b", "c", "gone"}}, {"b", {"c"}}, {"c", {}}, {"d", {"a"}}});
  // Sheet c is reached through b and directly, but is listed once, before both that need it. The
  // import gone has no entry and is left out.
  EXPECT_EQ(texts(index.list_dependencies("a.ztss")), (Paths{"c", "b", "a"}));
  // This query also marks what it returns and skips what is marked: asked again it gives nothing,
  // and d gives just itself, as its import a was handed out before. Plain listing pays no
  // attention to the marks.
  EXPECT_EQ(texts(index.query_and_mark_dependencies("a")), (Paths{"c", "b", "a"}));
  EXPECT_EQ(texts(index.query_and_mark_dependencies("a")), Paths());
  EXPECT_EQ(texts(index.query_and_mark_dependencies("d")), Paths{"d"});
  EXPECT_EQ(texts(index.list_dependencies("a")), (Paths{"c", "b", "a"}));
  EXPECT_EQ(texts(index.list_dependencies("gone")), Paths());
}

TEST(ImportIndex, EndsWalksThroughCirclesAndLongChains) {
  EXPECT_EQ(texts(make_index({{"a", {"b"}}, {"b", {"a"}}}).list_dependencies("a")),
            (Paths{"b", "a"}));
  std::vector<std::pair<std::string, Paths>> chain;
  // Each sheet imports the next number, and the last import has no entry, which leaves 200000
  // sheets. A walk that called itself for each import could run out of stack here.
  for (int i = 0; i < 200000; ++i) chain.push_back({std::to_string(i), {std::to_string(i + 1)}});
  EXPECT_EQ(make_index(chain).list_dependencies("0").size(), 200000u);
}

TEST(ImportIndex, MergesStoredOnes) {
  StyleSheetImportIndex index = make_index({{"a", {"b"}}, {"b", {}}});
  // Marks a and b, so that the last check can show what a merge does to the marks.
  index.query_and_mark_dependencies("a");
  const OwnedBytes newer = make_index({{"a", {"c"}}, {"c", {}}}).serialize_bincode();
  index.merge_bincode({newer.view().substr(0, newer.size - 1)});  // damaged: adds nothing
  EXPECT_EQ(texts(index.list_dependencies("a")), (Paths{"b", "a"}));
  int releases = 0;
  index.merge_bincode({newer.view(), [](void* count) { ++*static_cast<int*>(count); }, &releases});
  // Released during the merge already: the index keeps nothing that points into these bytes.
  EXPECT_EQ(releases, 1);
  // The merged entry took the place of the old one, so a leads to c and no longer to b. It is also
  // returned again, although it had been marked.
  EXPECT_EQ(texts(index.query_and_mark_dependencies("a")), (Paths{"c", "a"}));
}

TEST(Resource, PrefixesEveryTagName) {
  // view + text:not(a b):nth-child(1 of i)
  const auto tag = [](std::string_view name) {
    SelectorFragment fragment;
    fragment.tag_name = name;
    return fragment;
  };
  // Built from the inside out: a fragment holds the one on its left through its relation, so the
  // left one has to be finished first. Tag names thus sit at four depths: in the fragment, in its
  // relation, in :not() and in the list of :nth-child().
  SelectorFragment negated = tag("b");
  negated.relation = SelectorRelationType(as<SelectorRelationType::Ancestor>, tag("a"));
  SelectorFragment left = tag("view");
  left.pseudo_classes = PseudoClassesType(as<PseudoClassesType::NthChild>, 0, 1,
                                          Box(Array<SelectorFragment>::of(tag("i"))));
  SelectorFragment right = tag("text");
  right.pseudo_classes =
      PseudoClassesType(as<PseudoClassesType::NotExpr>, Array<SelectorFragment>::of(negated));
  right.relation = SelectorRelationType(as<SelectorRelationType::NextSibling>, left);
  Rule rule;
  rule.selector.fragments = Array<SelectorFragment>::of(right, SelectorFragment());
  StyleSheet sheet = empty_style_sheet();
  sheet.get<StyleSheet::V1>().rules = Array<Rule>::of(rule);

  StyleSheetResource resource;
  resource.add("p.ztss", sheet);
  resource.add_tag_name_prefix("p", "zt-");
  // A path that isn't there is passed over without effect.
  resource.add_tag_name_prefix("unknown", "zt-");
  const auto& fragments = resource.find("p")->get<StyleSheet::V1>().rules[0].selector.fragments;
  EXPECT_EQ(fragments[0].tag_name.text(), "zt-text");
  const auto& not_b = fragments[0].pseudo_classes.get<PseudoClassesType::NotExpr>()[0];
  EXPECT_EQ(not_b.tag_name.text(), "zt-b");
  EXPECT_EQ(not_b.relation.get<SelectorRelationType::Ancestor>()->tag_name.text(), "zt-a");
  const auto& view = *fragments[0].relation.get<SelectorRelationType::NextSibling>();
  EXPECT_EQ(view.tag_name.text(), "zt-view");
  EXPECT_EQ((**view.pseudo_classes.get<PseudoClassesType::NthChild>().of)[0].tag_name.text(),
            "zt-i");
  // A fragment without a tag name has to stay without one; a prefix alone would make it ask for a
  // tag.
  EXPECT_EQ(fragments[1].tag_name.text(), "");
}

// A parsed sheet ends at once, without a look at its records.
TEST(Resource, LeavesBehindWhatOthersTookFromASheet) {
  constexpr std::string_view kSource = "@import './q'; text { background-image: url(x.png) }";
  Array<StrRef> imports;
  Rule rule;
  std::shared_ptr<const StyleSheet> shared;
  {
    StyleSheetResource resource;
    resource.add_source("p", kSource);
    resource.add_tag_name_prefix("p", "a-");
    imports = resource.direct_dependencies("p");
    resource.add_tag_name_prefix("p", "b-");
    rule = resource.find("p")->get<StyleSheet::V1>().rules[0];
    shared = resource.share("p");
    // A change after share() goes to the resource's sheet alone: the shared one still reads
    // b-a-text below. The copied rule and the imports have to outlive the resource as well.
    resource.add_tag_name_prefix("p", "c-");
  }
  StyleSheetResource().add_source("p", kSource);  // takes the place of what ended too early
  EXPECT_EQ(imports[0].text(), "q");
  EXPECT_EQ(rule.selector.fragments[0].tag_name.text(), "b-a-text");
  EXPECT_EQ(shared->get<StyleSheet::V1>().rules[0].selector.fragments[0].tag_name.text(),
            "b-a-text");
}

TEST(Resource, KeepsAnEmptySheetForDamagedBytes) {
  StyleSheetResource resource;
  const Array<Warning> warnings = resource.add_bincode("a", {"\x01"});
  ASSERT_EQ(warnings.size(), 1u);
  EXPECT_EQ(warnings[0].message.text(),
            "Failed to deserialize bincode formatted style sheet: "
            "the segment does not contain enough data");
  // After the failure the path exists and holds an empty sheet, which is stored like any other. A
  // path that was never added gives no bytes, so the two can be told apart.
  EXPECT_EQ(resource.serialize_bincode("a.ztss").view(), store(empty_style_sheet()).view());
  EXPECT_EQ(resource.serialize_bincode("b").size, 0u);
}

}  // namespace
}  // namespace bo
