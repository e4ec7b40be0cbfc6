/*
 * Tests what a node adds to styling and to its tree: classes and their scopes, inline styles,
 * defaults, flags handed down, and notices to ancestors and to the script wrapper. Most tests
 * build a few elements in a TestDocument, change one thing, run Update and read the computed
 * style. A change shows in that style after the update, not before.
 */
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "tarnwell/shadow/fragment.h"
#include "tarnwell/style/tests/test_document.h"

namespace tarnwell {
namespace {

using base::AtomString;
using base::String;

// The node must have been through an update, since its computed style is read without a check.
float OpacityOf(const ShadowNode& node) {
  return node.style_data.computed->non_inherited().opacity;
}

float WidthOf(const ShadowNode& node) { return node.style_data.computed->box().width.GetValue(); }

std::string ClassList(const ShadowNode& node) {
  std::string list;
  for (const ScopedClass& scoped_class : node.classes()) {
    list += scoped_class.name.Utf8() + "/" + std::to_string(scoped_class.scope) + " ";
  }
  return list;
}

TEST(ShadowNodeTest, Classes) {
  TestDocument document;
  ShadowNode& node = document.Add(document.root(), "view");
  const auto name = [](const char* text) { return AtomString::FromUtf8(text); };
  // Spaces alone separate names, and several in a row give no empty ones. The tab stays within its
  // name, as do the two bytes of the last letter.
  document.SetClass(node, "  a  b a\tc \xC3\xA9 ");
  EXPECT_EQ(ClassList(node), "a/0 b/0 a\tc/0 \xC3\xA9/0 ");
  document.SetClass(node, "a b a");
  // This pair of scope and name is there already and isn't added again, whereas the same name in
  // scope 5 is another class. SetClass, in contrast, keeps its repeated "a".
  node.AddScopedClass({0, name("b")});
  node.AddScopedClass({5, name("b")});
  EXPECT_EQ(ClassList(node), "a/0 b/0 a/0 b/5 ");
  // Takes away both entries of "a". The next call finds no "b" in scope 1 and changes nothing.
  node.RemoveScopedClass({0, name("a")});
  node.RemoveScopedClass({1, name("b")});
  EXPECT_EQ(ClassList(node), "b/0 b/5 ");
}

TEST(ShadowNodeTest, NamesCountInTheirScopes) {
  TestDocument document;
  document.engine().AddStylesheetFromString(5, String::FromUtf8(".c{opacity:.5} view{width:7px}"));
  ShadowNode& insider = document.Add(document.root(), "view");
  ShadowNode& outsider = document.Add(document.root(), "view");
  insider.AddScopedClass({5, AtomString::FromUtf8("c")});
  // The same name as in the sheet, but in scope 0, so the rule of scope 5 doesn't match.
  outsider.AddScopedClass({0, AtomString::FromUtf8("c")});
  document.Update();
  EXPECT_EQ(OpacityOf(insider), 0.5f);
  EXPECT_EQ(OpacityOf(outsider), 1);
  EXPECT_NE(WidthOf(outsider), 7);

  // Rules about tags go by the scope of the element itself, not by that of its classes.
  outsider.SetStyleScope(5);
  document.Update();
  EXPECT_EQ(WidthOf(outsider), 7);
}

TEST(ShadowNodeTest, SelectorsDontSeeRawText) {
  TestDocument document(".s + .t{width:1px} .s ~ .u{width:2px} .x:first-child{width:3px}");
  // Raw text stands before .x and between the views, yet .x still counts as first child and .t as
  // next to .s.
  ShadowNode& parent = document.Build(
      document.root(), {"view", " \"a\"", " view.s.x", " \"b\"", " view.t", " \"c\"", " view.u"});
  document.Update();
  std::vector<float> widths;
  for (ShadowNode* node = parent.first_child(); node; node = node->next_sibling()) {
    if (!node->IsSkippedBySelectors()) widths.push_back(WidthOf(*node));
  }
  EXPECT_EQ(widths, (std::vector<float>{3, 1, 2}));
}

TEST(ShadowNodeTest, UpdatesOfTheInlineStyleAddUp) {
  TestDocument document;
  ShadowNode& node = document.Add(document.root(), "view {width:1px;--x:2px}");
  ShadowNode& twin = document.Add(document.root(), "view {width:1px;--x:2px}");
  const auto update = [&](const char* text, bool recalc) {
    node.UpdateInlineStyle(*document.engine().ParseInlineStyle(String::FromUtf8(text)), recalc);
    document.Update();
  };
  // The new width refers to --x from the style before, so the update was merged in and didn't
  // replace it.
  update("width:var(--x)", true);
  EXPECT_EQ(WidthOf(node), 2);
  // The width isn't named here, but it still refers to --x and follows it from 2 to 3.
  update("--x:3px;--y:4px", true);
  EXPECT_EQ(WidthOf(node), 3);
  // The twin was built from the same text and must not change along with the node.
  EXPECT_EQ(WidthOf(twin), 1);
  // Without a recalculation not even the following Update brings the new width, which would be 4.
  update("width:var(--y)", false);
  EXPECT_EQ(WidthOf(node), 3);
}

TEST(ShadowNodeTest, ElementsBringTheirOwnDefaults) {
  TestDocument document(".a{width:5px}");
  ShadowNode& node = document.Add(document.root(), "input");
  const auto defaults = ComputedStyle::Initial({}).Clone();
  defaults->SetWidth(Length::Fixed(9));
  node.style_data.defaults = defaults;
  document.Update();
  ASSERT_EQ(document.changes.size(), 1u);
  // The first style is reported by its difference from the initial one, so the width of the
  // defaults is all that shows.
  EXPECT_EQ(document.changes[0].properties, PropertySet{CSSPropertyID::kWidth});
  document.SetClass(node, "a");
  document.Update();
  EXPECT_EQ(WidthOf(node), 5);
  // Defaults rank below the rules of a sheet: 5 won while the class was there, and 9 comes back
  // without it.
  document.SetClass(node, "");
  document.Update();
  EXPECT_EQ(WidthOf(node), 9);
}

TEST(ShadowNodeTest, KnowsThatItStandsInAListItem) {
  TestDocument document;
  ShadowNode& item = document.Add(document.root(), "view");
  item.SetFlag(ShadowNodeFlags::kListItem);
  // The check looks at a node two levels below the item, so the flag has to reach whole subtrees,
  // and a move has to clear it there too.
  ShadowNode& inner = document.Build(item, {"view", " view"});
  EXPECT_TRUE(inner.first_child()->HasFlag(ShadowNodeFlags::kInListItem));
  document.Move(inner, document.root(), nullptr);
  EXPECT_FALSE(inner.first_child()->HasFlag(ShadowNodeFlags::kInListItem));
}

// Scroll views and texts look at what stands below them.
TEST(ShadowNodeTest, HearsOfEachChangeOfItsChildren) {
  struct Text : ShadowNode {
    explicit Text(ShadowTree& tree) : ShadowNode(tree, ShadowNodeType::kText) {
      SetFlag(ShadowNodeFlags::kNotifySubtreeChange);
    }
    void DidSubtreeChange() override { ++changes; }
    int changes = 0;
  };
  TestDocument document;
  const auto text = base::MakeRefCounted<Text>(document.tree());
  const auto first = base::MakeRefCounted<ShadowNode>(document.tree(), ShadowNodeType::kView);
  const auto second = base::MakeRefCounted<ShadowNode>(document.tree(), ShadowNodeType::kView);
  text->AppendChild(*first);
  // No notice comes while the text stands outside the document.
  EXPECT_EQ(text->changes, 0);
  document.root().AppendChild(*text);
  text->AppendChild(*second);
  // Joining the document and then gaining a child makes one notice in all.
  EXPECT_EQ(text->changes, 1);
  const auto fragment = base::MakeRefCounted<Fragment>();
  // An empty fragment changes nothing and gives no notice.
  text->AppendFragment(*fragment);
  EXPECT_EQ(text->changes, 1);
  text->RemoveChild(*first);
  text->ReplaceChild(*first, *second);
  // One more for the removal and one for the replacement, which doesn't count as two changes.
  EXPECT_EQ(text->changes, 3);
}

TEST(ShadowNodeTest, TellsTheCollectorOfItsMemoryUntilItGoes) {
  struct Wrapper {
    int64_t external_memory = 0;
    bool released = false;
  } wrapper;
  static constexpr qp::BindingBase::WrapperFunctions kFunctions{
      [](void* wrapper, int64_t change) {
        static_cast<Wrapper*>(wrapper)->external_memory += change;
      },
      [](void*, const qp::BindingBase&) {}, [](void*, const qp::BindingBase&) {},
      [](void*, const qp::BindingBase* object) { delete object; },
      [](void* wrapper) { static_cast<Wrapper*>(wrapper)->released = true; }};
  auto fragment = base::MakeRefCounted<Fragment>();
  // Counted before there is a wrapper. SetWrapper has to pass on these 100, for the sum to be 70
  // after the next change.
  fragment->AdjustAmountOfExternalAllocatedMemory(100);
  fragment->SetWrapper(&wrapper, kFunctions);
  fragment->AdjustAmountOfExternalAllocatedMemory(-30);
  EXPECT_EQ(wrapper.external_memory, 70);
  // The last reference goes, and the fragment takes back the 70 it had reported, so the
  // collector's sum returns to 0.
  fragment = nullptr;
  EXPECT_TRUE(wrapper.released);
  EXPECT_EQ(wrapper.external_memory, 0);
}

}  // namespace
}  // namespace tarnwell
