/*
 * Checks what a laid-out paragraph answers when asked for the boxes of a range, the position under
 * a point, or the grapheme, word or line at an offset. SetText builds and lays out each paragraph,
 * and the tests compare its answers with tables worked out by hand. Where MonoStyle is used, a
 * Latin letter is 10 pixels wide, so a width of 70 holds seven letters and both breaks and offsets
 * can be counted in the text.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <string>
#include <vector>

#include "engine/text/tests/set_text.h"

namespace engine {
namespace {

// "left-right" of each box in Latin letters, with '<' for text from right to left.
std::string BoxesOf(const Paragraph& paragraph, TextRange range) {
  // Edges are rounded to whole letters, so a box from 50 to 70 pixels reads "5-7" and tiny float
  // errors don't matter. No boxes give an empty string.
  std::string text;
  for (const TextBox& box : paragraph.RectsOfRange(range)) {
    if (!text.empty()) text += ' ';
    text += std::to_string(std::lround(box.rect.left / 10)) + '-' +
            std::to_string(std::lround(box.rect.right / 10));
    if (box.direction == TextDirection::kRightToLeft) text += '<';
  }
  return text;
}

// The marks in the text turn Latin letters around: "ab", then "cde" from the right, then "fg".
const std::u16string kTurned = u"ab\u202Ecde\u202Cfg";

// "aaa bb cccc" breaks into units 0 to 7, space included, and 7 to 11, so {5, 8} touches both
// lines. In kTurned the marks are units without width: {0, 4} holds a, b, a mark and c, which
// stands rightmost of the turned letters.
TEST(Query, RectsOfRange) {
  const struct {
    std::u16string text;
    TextRange range;
    const char* boxes;
  } kCases[] = {
      {u"aaa bb cccc", {0, 99}, "0-7 0-4"}, {u"aaa bb cccc", {5, 8}, "5-7 0-1"},
      {u"aaa bb cccc", {3, 3}, ""},         {u"aaa bb cccc", {8, 2}, ""},
      {kTurned, {0, 9}, "0-2 2-5< 5-7"},    {kTurned, {0, 4}, "0-2 4-5<"},
      {kTurned, {5, 8}, "2-3< 5-6"},
  };
  for (const auto& [text, range, boxes] : kCases) {
    const auto paragraph = SetText(MonoParagraph(), {{MonoStyle(), text}}, 70);
    EXPECT_EQ(BoxesOf(*paragraph, range), boxes) << range.start << '-' << range.end;
  }
}

// Lam and alef join into one shape, yet each unit owns half its width. The text runs from right to
// left, so the first unit has the right half.
TEST(Query, PartsOfALigature) {
  TextStyle style;
  style.font.families = {"Noto Sans Arabic"};
  const std::u16string lam_alef = u"\u0644\u0627";
  const auto paragraph = SetText({}, {{style, lam_alef}}, 100);
  const auto half = paragraph->RectsOfRange({0, 1});
  // ASSERT leaves the test here, since half[0] is read next.
  ASSERT_EQ(half.size(), 1u);
  EXPECT_NEAR(half[0].rect.right, paragraph->longest_line(), 0.01);
  EXPECT_NEAR(half[0].rect.left, paragraph->longest_line() / 2, 0.01);
  EXPECT_EQ(paragraph->PositionAt({half[0].rect.left + 1, 0}).offset, 1u);
}

// Unit 7 is both the end of the first line and the start of the second; `true` marks the former.
// Points outside go to the nearest line and edge. In turned text a letter's left edge is its end:
// 2.2 lies by the left of e, unit 5, which gives 6.
TEST(Query, PositionAtPoint) {
  const struct {
    std::u16string text;
    Point point;  // in letters and lines
    TextPosition position;
  } kCases[] = {
      {u"aaa bb cccc\nd", {1.4, 0.5}, {1}},
      {u"aaa bb cccc\nd", {1.6, 0.5}, {2}},
      {u"aaa bb cccc\nd", {-5, -5}, {0}},
      {u"aaa bb cccc\nd", {99, 0.5}, {7, true}},
      {u"aaa bb cccc\nd", {-1, 1.5}, {7}},
      {u"aaa bb cccc\nd", {99, 1.5}, {11}},
      {u"aaa bb cccc\nd", {99, 99}, {13}},
      {u"aaa bb cccc\nd", {NAN, NAN}, {12}},
      {kTurned, {2.2, 0.5}, {6}},
      {kTurned, {4.8, 0.5}, {3}},
      {u"", {3, 3}, {0}},
  };
  for (const auto& [text, point, position] : kCases) {
    const auto paragraph = SetText(MonoParagraph(), {{MonoStyle(), text}}, 70);
    const TextPosition found = paragraph->PositionAt({point.x * 10, point.y * 28.96f});
    EXPECT_EQ(found, position) << point.x << ',' << point.y << ": " << found.offset;
  }
}

// The thumb takes two units and "\r\n" counts as one grapheme, so offsets inside either give the
// whole. Offsets 5 and 6, at and past the end, give an empty range.
TEST(Query, Graphemes) {
  const auto paragraph = SetText(MonoParagraph(), {{MonoStyle(), u"a👍\r\n"}}, 100);
  const TextRange kGraphemes[] = {{0, 1}, {1, 3}, {1, 3}, {3, 5}, {3, 5}, {5, 5}, {5, 5}};
  for (size_t offset = 0; offset < std::size(kGraphemes); ++offset) {
    EXPECT_EQ(paragraph->GraphemeAt(offset), kGraphemes[offset]) << offset;
  }
}

// The soft-broken first line keeps its space, {0, 5}, while the second leaves out its "\r\n", {5,
// 8}. Offset 9 lies within that break and still belongs to the second line.
TEST(Query, WordsAndLines) {
  const std::u16string text = u"one, two\r\n三四";
  const auto paragraph = SetText(MonoParagraph(), {{MonoStyle(), text}}, 50);
  const struct {
    TextPosition position;
    TextRange word;
    TextRange line;
  } kCases[] = {
      {{0}, {0, 3}, {0, 5}},       {{3}, {3, 4}, {0, 5}},  {{5}, {5, 8}, {5, 8}},
      {{5, true}, {5, 8}, {0, 5}}, {{9}, {8, 10}, {5, 8}}, {{12}, {12, 12}, {10, 12}},
      {{99}, {12, 12}, {10, 12}},
  };
  for (const auto& [position, word, line] : kCases) {
    SCOPED_TRACE(position.offset);
    EXPECT_EQ(paragraph->WordAt(position.offset), word);
    EXPECT_EQ(paragraph->LineAt(position), line);
  }
}

}  // namespace
}  // namespace engine
