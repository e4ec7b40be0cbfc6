/*
 * Checks the style values from outside: how a declared value resolves against its parent, what
 * copying and moving a property leaves behind, how long sheet memory lasts, and the keyword tables
 * and UTF-8 repair used for text. No test passes values on to another. Keyword positions and words
 * are spelled out by hand, so a reordered enum or table shows up here.
 */
#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "css/base/string_store.h"
#include "css/values/initial_values.h"
#include "css/values/keyword_text.h"
#include "css/values/property.h"

namespace bo {
namespace {

Length px(float value) { return Length(as<Length::Px>, value); }

TEST(Declared, ResolvesAgainstParentAndInitialValue) {
  const Length parent = px(7);
  // The parent is 7px and the initial value 1px, so each result tells which source it came from.
  // Unset follows the inherited flag, while Inherit takes the parent without it and falls back to
  // the initial value when there is none.
  const auto resolved = [&](const LengthType& declared, const Length* parent, bool inherited) {
    return declared.to_inner(parent, px(1), inherited);
  };
  EXPECT_EQ(resolved(px(3), &parent, true), px(3));
  EXPECT_EQ(resolved(Common::Initial, &parent, true), px(1));
  EXPECT_EQ(resolved(Common::Inherit, &parent, false), px(7));
  EXPECT_EQ(resolved(Common::Inherit, nullptr, false), px(1));
  EXPECT_EQ(resolved(Common::Unset, &parent, true), px(7));
  EXPECT_EQ(resolved(Common::Unset, &parent, false), px(1));
  EXPECT_EQ(resolved(Common::Invalid, &parent, true), std::nullopt);
  EXPECT_EQ(resolved(LengthType::var("var(--a)"), &parent, true), std::nullopt);
}

TEST(Property, CopiesAndMovesWhatItHolds) {
  Property shadow(
      as<Property::BoxShadow>,
      BoxShadow(as<BoxShadow::List>,
                Array<BoxShadowItem>::of(Array<ShadowItemType>::of(
                    ShadowItemType::Inset, ShadowItemType(as<ShadowItemType::OffsetX>, px(2))))));
  Property copy = shadow;
  EXPECT_EQ(copy, shadow);
  copy = Property::var_in_shorthand(Property::BoxShadow, "margin", "var(--m)");
  EXPECT_EQ(copy.get<Property::BoxShadow>().get<Common::VarInShorthand>().text->text(), "var(--m)");
  const Property moved = std::move(shadow);
  EXPECT_EQ(moved.get<Property::BoxShadow>().get<BoxShadow::List>().size(), 1u);
  // A moved-from property reads as Unknown and can be assigned again, which the next line does.
  EXPECT_TRUE(shadow.is(Property::Unknown));
  shadow = moved;
  EXPECT_EQ(shadow, moved);
}

// Whoever keeps a part of a sheet needs it after the rest is gone, maybe on another thread.
TEST(SheetMemory, LastsAsLongAsItsBlocks) {
  std::vector<Box<uint64_t>> kept;
  std::vector<Box<uint64_t>> elsewhere;
  {
    SheetMemory memory;
    for (uint64_t i = 0; i < 100'000; ++i) {
      Box<uint64_t> block(i);
      // Of each thousand blocks one goes to each vector, 100 apiece; the rest die within the loop,
      // in between blocks that stay in use.
      if (i % 1000 == 0) kept.push_back(std::move(block));
      if (i % 1000 == 1) elsewhere.push_back(std::move(block));
    }
  }
  // These blocks die on another thread after the SheetMemory is gone. The join makes sure of that
  // before the new array is made.
  std::thread([&] { elsewhere.clear(); }).join();
  const Array<uint64_t> later(100'000);  // would take the place of what was freed too early
  for (size_t i = 0; i < kept.size(); ++i) EXPECT_EQ(*kept[i], i * 1000);
}

TEST(Keywords, HaveTheirCssWords) {
  EXPECT_EQ(keyword_texts<Display>[size_t(Display::InlineBlock)], "inline-block");
  EXPECT_EQ(keyword_texts<FlexWrap>[0], "nowrap");
  EXPECT_EQ(keyword_texts<Direction>[1], "ltr");
  EXPECT_EQ(keyword_texts<WhiteSpace>[5], "-zt-pre-edit");
  EXPECT_EQ(keyword_texts<PointerEvents>[2], "root");
  EXPECT_EQ(keyword_texts<TransitionPropertyItem>[72], "mask-position");
}

TEST(Utf8, ReplacesInvalidSequencesOnly) {
  // Stray bytes are replaced one by one, but a sequence cut short becomes a single U+FFFD.
  const struct {
    std::string_view text, valid;
  } kCases[] = {
      {"plain", "plain"},
      {"\u00e9\u4e2d\U0001F600", "\u00e9\u4e2d\U0001F600"},
      {"a\xFF\xC0\x80z", "a\uFFFD\uFFFD\uFFFDz"},
      {"\xE4\xB8", "\uFFFD"},                  // cut off
      {"\xED\xA0\x80", "\uFFFD\uFFFD\uFFFD"},  // a surrogate
      {"\xF0\x9F\x98x", "\uFFFDx"},
  };
  for (const auto& [text, valid] : kCases) {
    std::string scratch = "old";
    EXPECT_EQ(valid_utf8(text, scratch), valid);
  }
}

}  // namespace
}  // namespace bo
