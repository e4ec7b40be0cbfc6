/*
 * Runs each editing command on a field written as a string, in which marks stand for cursor,
 * selection and composition, and compares the notation of the outcome. Field turns the notation
 * into a TextEditing and is itself the TextBreaks which that editing asks for graphemes and words,
 * answered by the engine's text analysis. A row must first survive the way into the field and
 * back, so a misspelt one fails before its command runs.
 */
#include "framework/text/text_editing.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "engine/text/text_analysis.h"

namespace framework {
namespace {

// The engine's view of Unicode, as a field asks for it.
class Field : private TextBreaks {
 public:
  // `|` cursor, `[ ]` selection, `{ }` composition.
  explicit Field(std::u16string_view notation) : editing(*this) {
    std::u16string text;
    size_t cursor = 0, start = 0, end = 0;
    bool has_selection = false;
    for (const char16_t unit : notation) {
      if (unit == u'|') {
        cursor = text.size();
      } else if (unit == u'[') {
        start = text.size();
        has_selection = true;
      } else if (unit == u']') {
        end = text.size();
      } else {
        text += unit;
      }
    }
    editing.SetText(text);
    // The first move sets the end that stays, the second one extends from there to the cursor. In
    // "a[bc|]d" the cursor is 3 and the start 1, so it goes to 1 and then selects up to 3.
    if (has_selection) editing.MoveTo(cursor == start ? end : start, false);
    editing.MoveTo(cursor, has_selection);
  }

  std::u16string Notation() const {
    std::u16string text;
    const Span selection = editing.selection(), composing = editing.composing();
    for (size_t place = 0; place <= editing.text().size(); ++place) {
      if (!selection.IsEmpty() && place == selection.start) text += u'[';
      if (!composing.IsEmpty() && place == composing.start) text += u'{';
      if (!composing.IsEmpty() && place == composing.end) text += u'}';
      // Marks at the same place come out in this fixed order, so rows have to be written as "[|",
      // "|]" and "}|".
      if (place == editing.cursor()) text += u'|';
      if (!selection.IsEmpty() && place == selection.end) text += u']';
      if (place < editing.text().size()) text += editing.text()[place];
    }
    return text;
  }

  TextEditing editing;

 private:
  // Widens the offset to the nearest breaks on both sides: in "a\r\nb" offset 2 gives {1, 3}. At
  // the end of the text the span is empty.
  Span GraphemeAt(size_t offset) const override {
    const engine::TextPlaces places = engine::FindPlaces(editing.text(), "");
    const size_t size = editing.text().size();
    if (offset >= size) return {size, size};
    size_t start = offset, end = offset + 1;
    while (!places.Is(start, engine::TextPlaces::kGrapheme)) --start;
    while (!places.Is(end, engine::TextPlaces::kGrapheme)) ++end;
    return {start, end};
  }
  Span WordAt(size_t offset) const override {
    const engine::TextRange word = engine::FindWord(editing.text(), offset, "");
    return {word.start, word.end};
  }
};

using Step = TextEditing::Step;
// Counted in UTF-16 units: 👍 takes two, so it doesn't fit behind "ab".
constexpr TextEditing::Limits kThree{.max_length = 3};

void Backspace(TextEditing& e) { e.Delete(Step::kGrapheme, false); }
void BackspaceWord(TextEditing& e) { e.Delete(Step::kWord, false); }
void Left(TextEditing& e) { e.Move(Step::kGrapheme, false, false); }
void SelectLeft(TextEditing& e) { e.Move(Step::kGrapheme, false, true); }
void RightWord(TextEditing& e) { e.Move(Step::kWord, true, false); }
auto Type(std::u16string text, TextEditing::Limits limits = {}) {
  // Captured by value, because the parameters are gone when the table's command runs.
  return [=](TextEditing& e) { e.Type(text, limits); };
}
auto Compose(std::u16string text) {
  return [=](TextEditing& e) { e.Compose(text); };
}

TEST(TextEditing, Commands) {
  const struct {
    std::u16string before;
    std::function<void(TextEditing&)> command;
    std::u16string after;
  } kCases[] = {
      {u"a👨‍👩‍👧|b", Backspace, u"a|b"},
      {u"a👨‍👩‍👧|b", SelectLeft, u"a[|👨‍👩‍👧]b"},
      {u"a[bc|]d", Left, u"a|bcd"},
      {u"a[bc|]d", SelectLeft, u"a[b|]cd"},
      {u"a[bc|]d", Backspace, u"a|d"},
      {u"one  two|", BackspaceWord, u"one  |"},
      {u"one|  two three", RightWord, u"one  two| three"},
      {u"我们|今天去", RightWord, u"我们今天|去"},
      {u"a\r\n|b", Backspace, u"a|b"},
      {u"|", Backspace, u"|"},
      {u"ab|", Type(u"xyz", kThree), u"abx|"},
      {u"ab|", Type(u"👍", kThree), u"ab|"},
      {u"a|", Type(u"👨‍👩‍👧", kThree), u"a|"},
      {u"a[b|]", Type(u"c👍", kThree), u"ac|"},
      {u"abcde|", Type(u"x", kThree), u"abcde|"},
      {u"a|", Type(u"x\r\ny"), u"ax y|"},
      {u"a|", Type(u"x\r\n"), u"ax|"},
      {u"a|", Type(u"x\r\ny", {.multi_line = true}), u"ax\r\ny|"},
      {u"a|", Compose(u"ni"), u"a{ni}|"},
  };
  for (const auto& [before, command, after] : kCases) {
    Field field(before);
    // Ends the whole test, whereas a wrong outcome below lets the other rows run.
    ASSERT_EQ(field.Notation(), before);
    command(field.editing);
    EXPECT_EQ(field.Notation(), after);
  }
}

TEST(TextEditing, WhatComesNextReplacesAComposition) {
  Field field(u"a|");
  field.editing.Compose(u"ni");
  // The second composition takes the place of "ni" and isn't added to it.
  field.editing.Compose(u"nih");
  EXPECT_EQ(field.Notation(), u"a{nih}|");
  field.editing.Type(u"你", {});
  EXPECT_EQ(field.Notation(), u"a你|");
}

}  // namespace
}  // namespace framework
