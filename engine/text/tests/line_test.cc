/*
 * Lays out short texts and compares line breaks, alignment, ellipses, heights and boxes with
 * numbers worked out by hand. Most tests run over a table of cases. They count on the font of
 * MonoStyle: at its size of 20, a Latin letter is 10 wide and a Chinese character 20. LinesOf
 * turns the metrics of the lines into short strings, so that a whole layout can be compared at
 * once.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <string>
#include <vector>

#include "engine/text/tests/set_text.h"

namespace engine {
namespace {

constexpr float kInfinity = std::numeric_limits<float>::infinity();

// Each line as "left+width text", lengths in Latin letters.
std::vector<std::u16string> LinesOf(const Paragraph& paragraph, const std::u16string& text) {
  // Rounds to whole letters, halves upwards: 25 pixels become 3. The digits are added one by one
  // because to_string gives chars and the line is UTF-16.
  const auto letters = [](float pixels) {
    std::u16string number;
    for (const char digit : std::to_string(std::lround(pixels / 10))) number += digit;
    return number;
  };
  std::vector<std::u16string> lines;
  for (const LineMetrics& line : paragraph.GetLineMetrics()) {
    // The range counts UTF-16 units and includes spaces and line breaks at the end, which the
    // width leaves out: "aaa bb " has seven characters and is 6 wide.
    lines.push_back(letters(line.left) + u"+" + letters(line.width) + u" " +
                    text.substr(line.range.start, line.range.end - line.range.start));
  }
  return lines;
}

TEST(Line, BreaksWhereTextAndWidthSaySo) {
  // The width is in letters. At 6, "aaa bb" just fits and its last space hangs over. At 5, 你好
  // would fit with 4, but the comma needs 2 more and may not begin a line, so 好 goes down with it.
  // NAN means no limit, as infinity does. At 0 or less, each line still takes one grapheme,
  // however wide.
  const struct {
    std::u16string text;
    float letters;
    std::vector<std::u16string> lines;
  } kCases[] = {
      {u"aaa bb cccc", 6, {u"0+6 aaa bb ", u"0+4 cccc"}},
      {u"aaa bb cccc", kInfinity, {u"0+11 aaa bb cccc"}},
      {u"aaa bb cccc", NAN, {u"0+11 aaa bb cccc"}},
      // Spaces at the end need no room.
      {u"aaa     bb", 3, {u"0+3 aaa     ", u"0+2 bb"}},
      {u"a\u00A0b c", 3, {u"0+3 a\u00A0b ", u"0+1 c"}},
      // Too long for any line.
      {u"a bcdefgh", 3, {u"0+1 a ", u"0+3 bcd", u"0+3 efg", u"0+1 h"}},
      {u"ae\u0301o", 0, {u"0+1 a", u"0+1 e\u0301", u"0+1 o"}},
      {u"क्या", 0, {u"0+3 क्या"}},
      {u"a b\nc", 0, {u"0+1 a ", u"0+1 b\n", u"0+1 c"}},
      {u"ab", -kInfinity, {u"0+1 a", u"0+1 b"}},
      // No comma begins a line.
      {u"你好，世界", 5, {u"0+2 你", u"0+4 好，", u"0+4 世界"}},
      {u"你“好”世", 6, {u"0+2 你", u"0+6 “好”", u"0+2 世"}},
      // Elsewhere the same marks stand the other way round.
      {u"„ab“ cd", 7, {u"0+5 „ab“ ", u"0+2 cd"}},
      {u"x ”ab” cd", 6, {u"0+1 x ", u"0+6 ”ab” ", u"0+2 cd"}},
      {u"a “b” (c)", 7, {u"0+7 a “b” ", u"0+3 (c)"}},
      // Small kana may begin a line.
      {u"あキャ", 4, {u"0+4 あキ", u"0+2 ャ"}},
      {u"x km/h C++", 5, {u"0+1 x ", u"0+4 km/h ", u"0+3 C++"}},
      {u"http://a/b", 8, {u"0+7 http://", u"0+3 a/b"}},
      {u"0171-12345 COVID-19", 7, {u"0+5 0171-", u"0+5 12345 ", u"0+6 COVID-", u"0+2 19"}},
      {u"ab -12 (-3)", 4, {u"0+2 ab ", u"0+3 -12 ", u"0+4 (-3)"}},
      // Words are found in a dictionary, and what ends a line is behind them.
      {u"ไปไหน\n", kInfinity, {u"0+5 ไปไหน\n", u"0+0 "}},
      // A mark doesn't hold lines together.
      {u"a\n\u0301b", 9, {u"0+1 a\n", u"0+1 \u0301b"}},
      {u"a\r\n\nb\u2028c\n", 9, {u"0+1 a\r\n", u"0+0 \n", u"0+1 b\u2028", u"0+1 c\n", u"0+0 "}},
      {u"", 9, {u"0+0 "}},
  };
  for (const auto& [text, letters, lines] : kCases) {
    const auto paragraph = SetText(MonoParagraph(), {{MonoStyle(), text}}, letters * 10);
    // The message keeps one byte of each UTF-16 unit, so it is readable for ASCII only.
    EXPECT_EQ(LinesOf(*paragraph, text), lines) << std::string(text.begin(), text.end());
    // Without a limit on lines, no number of them exceeds it.
    EXPECT_FALSE(paragraph->exceeded_max_lines());
  }
}

TEST(Line, AlignsAndEnds) {
  // Gives a changed copy of the usual style, so that no case affects the next.
  const auto changed = [](auto&& change) {
    ParagraphStyle style = MonoParagraph();
    change(style);
    return style;
  };
  const auto aligned = [&](TextAlign align, TextDirection direction) {
    return changed([&](ParagraphStyle& style) {
      style.align = align;
      style.direction = direction;
    });
  };
  // A max_lines of 0 sets no limit, and an empty ellipsis means none. Without soft wrap, lines end
  // only where the text breaks them.
  const auto ended = [&](uint32_t max_lines, bool soft_wrap, const char16_t* ellipsis) {
    return changed([&](ParagraphStyle& style) {
      style.max_lines = max_lines;
      style.soft_wrap = soft_wrap;
      style.ellipsis = ellipsis;
    });
  };
  using enum TextAlign;
  using enum TextDirection;
  const std::u16string text = u"aaa bb cccc\nd e";
  // For a width of 80, or 8 letters. "aaa bb" leaves 2 free: all of it is on the left when aligned
  // right, 1 when centred. "d e" leaves 5, and half of that, 2.5, is written as 3. Two dots leave
  // room for 6 letters, so "aaa bb.." is 8 wide, while the range still has the text that was cut.
  // A line cut for want of soft wrap doesn't count as exceeding; only lines left out do.
  const struct {
    ParagraphStyle style;
    std::vector<std::u16string> lines;
    bool exceeded = false;
  } kCases[] = {
      {aligned(kRight, kLeftToRight), {u"2+6 aaa bb ", u"4+4 cccc\n", u"5+3 d e"}},
      {aligned(kCenter, kLeftToRight), {u"1+6 aaa bb ", u"2+4 cccc\n", u"3+3 d e"}},
      {aligned(kStart, kRightToLeft), {u"2+6 aaa bb ", u"4+4 cccc\n", u"5+3 d e"}},
      {aligned(kEnd, kRightToLeft), {u"0+6 aaa bb ", u"0+4 cccc\n", u"0+3 d e"}},
      // All but the lines that the text ends.
      {aligned(kJustify, kLeftToRight), {u"0+8 aaa bb ", u"0+4 cccc\n", u"0+3 d e"}},
      {ended(2, true, u""), {u"0+6 aaa bb ", u"0+4 cccc\n"}, true},
      {ended(2, true, u"…"), {u"0+6 aaa bb ", u"0+6 cccc\n"}, true},
      {ended(3, true, u"…"), {u"0+6 aaa bb ", u"0+4 cccc\n", u"0+3 d e"}},
      // The last line is filled up to the width, in the middle of a word if need be.
      {ended(1, true, u".."), {u"0+8 aaa bb "}, true},
      {ended(0, false, u".."), {u"0+8 aaa bb cccc\n", u"0+3 d e"}},
      {ended(0, false, u""), {u"0+11 aaa bb cccc\n", u"0+3 d e"}},
      // Wider than the line itself.
      {ended(1, true, u".........."), {u"0+10 aaa bb "}, true},
  };
  for (const auto& [style, lines, exceeded] : kCases) {
    SCOPED_TRACE(::testing::PrintToString(lines));
    const auto paragraph = SetText(style, {{MonoStyle(), text}}, 80);
    EXPECT_EQ(LinesOf(*paragraph, text), lines);
    EXPECT_EQ(paragraph->exceeded_max_lines(), exceeded);
  }
}

// With time growing as the square of them, this would not end within the test's time.
TEST(Line, HoldsAnyNumberOfMarksOnOneLetter) {
  // The letter and its million marks are one grapheme, so there is no place to break before the
  // end.
  const auto paragraph =
      SetText(MonoParagraph(), {{MonoStyle(), u"a" + std::u16string(1'000'000, u'\u0301')}}, 100);
  EXPECT_GT(paragraph->height(), 0);
}

TEST(Line, HeightComesFromFontStyleAndStrut) {
  // The font reaches 1.16 of its size up and 0.288 down.
  const auto styled = [](float height, bool half_leading = false) {
    TextStyle style = MonoStyle();
    // NAN keeps the height that the font has. Any other number is multiplied by the font size.
    style.height = height;
    style.half_leading = half_leading;
    return style;
  };
  const auto strut = [](StrutStyle strut) {
    ParagraphStyle style = MonoParagraph();
    // With the font of the text, the strut differs from it only in what the case sets.
    strut.font = style.text.font;
    style.strut = strut;
    return style;
  };
  // The first line then keeps the font's own height above its baseline, and the last one the
  // font's own below.
  ParagraphStyle inner_only = MonoParagraph();
  inner_only.height_above_first_line = inner_only.height_below_last_line = false;
  // At size 20 the font reaches 23.2 up and 5.76 down, 28.96 in all, so the second baseline is at
  // 52.16. A height of 2.896 doubles the line to 57.92: in proportion that is 46.4 up and 11.52
  // down, with half leading 14.48 more on either side. The forced strut of size 10 has 11.6 and
  // 2.88, plus 0.4 * 10 of leading split in two: 13.6 up, 4.88 down.
  const struct {
    const char* what;
    ParagraphStyle paragraph;
    TextStyle text;
    float first_baseline;
    float second_baseline;
    float height;
  } kCases[] = {
      {"font", MonoParagraph(), styled(NAN), 23.2, 52.16, 57.92},
      {"in proportion", MonoParagraph(), styled(2.896), 46.4, 104.32, 115.84},
      {"half leading", MonoParagraph(), styled(2.896, true), 37.68, 95.6, 115.84},
      {"inner lines only", inner_only, styled(2.896), 23.2, 81.12, 86.88},
      {"height 0", MonoParagraph(), styled(0), 0, 0, 0},
      {"larger strut", strut({.font_size = 40}), styled(NAN), 46.4, 104.32, 115.84},
      {"smaller strut", strut({.font_size = 10}), styled(NAN), 23.2, 52.16, 57.92},
      {"forced strut", strut({.font_size = 10, .leading = 0.4, .force_height = true}), styled(NAN),
       13.6, 32.08, 36.96},
  };
  for (const auto& [what, paragraph, text, first_baseline, second_baseline, height] : kCases) {
    SCOPED_TRACE(what);
    const auto set = SetText(paragraph, {{text, u"a\nb"}}, 80);
    EXPECT_NEAR(set->alphabetic_baseline(), first_baseline, 0.01);
    EXPECT_NEAR(set->GetLineMetrics()[1].baseline, second_baseline, 0.01);
    EXPECT_NEAR(set->height(), height, 0.01);
  }
}

TEST(Line, HoldsBoxes) {
  // The text reaches 23.2 up and 5.76 down, and the line grows to hold both text and box. On the
  // ideographic baseline, 5.76 lower, an offset of 30 puts the top at 24.24. Below the baseline,
  // 23.2 + 40 gives 63.2. The middle of the text is (23.2 - 5.76) / 2 = 8.72 up, so a box of 40
  // begins 20 above that, at 28.72. Sizes that are negative or NAN count as 0.
  const struct {
    Placeholder box;
    float top;  // from the baseline, upwards
    float line_height;
  } kCases[] = {
      {{10, 40, PlaceholderAlignment::kBaseline, TextBaseline::kAlphabetic, 30}, 30, 40},
      {{10, 40, PlaceholderAlignment::kBaseline, TextBaseline::kIdeographic, 30}, 24.24, 40},
      {{10, 40, PlaceholderAlignment::kAboveBaseline}, 40, 45.76},
      {{10, 40, PlaceholderAlignment::kBelowBaseline}, 0, 63.2},
      {{10, 40, PlaceholderAlignment::kTop}, 23.2, 40},
      {{10, 40, PlaceholderAlignment::kBottom}, 34.24, 40},
      {{10, 40, PlaceholderAlignment::kMiddle}, 28.72, 40},
      {{NAN, -5, PlaceholderAlignment::kMiddle}, 8.72, 28.96},
  };
  for (const auto& [box, top, line_height] : kCases) {
    ParagraphBuilder builder(MonoParagraph(), std::make_shared<FontCollection>());
    builder.AddText(u"ab");
    builder.AddPlaceholder(box);
    builder.AddText(u"c");
    const auto paragraph = builder.Build();
    paragraph->Layout(100);
    ASSERT_EQ(paragraph->RectsOfPlaceholders().size(), 1u);
    const Rect rect = paragraph->RectsOfPlaceholders()[0].rect;
    SCOPED_TRACE(static_cast<int>(box.alignment));
    // Behind the two letters of "ab".
    EXPECT_NEAR(rect.left, 20, 0.01);
    EXPECT_NEAR(paragraph->alphabetic_baseline() - rect.top, top, 0.01);
    EXPECT_NEAR(rect.Height(), std::max(box.height, 0.f), 0.01);
    EXPECT_NEAR(paragraph->height(), line_height, 0.01);
    // Three letters and the box of 10. The comparison is false for NAN, so that box adds nothing.
    EXPECT_NEAR(paragraph->longest_line(), box.width > 0 ? 40 : 30, 0.01);
  }
}

TEST(Line, IsAsWideAsWhatIsWrittenToBeSeen) {
  const auto width = [](const std::u16string& text) {
    return SetText({}, {{MonoStyle(), text}}, 1000)->max_intrinsic_width();
  };
  // Ordinary spaces at the end don't count, nor do those before a line break.
  EXPECT_NEAR(width(u"ab  "), 20, 0.01);
  EXPECT_NEAR(width(u"ab  \nc"), 20, 0.01);
  EXPECT_NEAR(width(u"ab  \u2028c"), 20, 0.01);
  // An ideographic space is as wide as a character and does count, even at the end.
  EXPECT_GT(width(u"ab\u3000"), 25);
}

// The large letter has to go, and takes nothing with it.
TEST(Line, EndsInAnEllipsisLikeItsLastLetter) {
  ParagraphStyle style = MonoParagraph();
  style.max_lines = 1;
  style.ellipsis = u"..";
  TextStyle large = MonoStyle();
  large.font_size *= 3;
  // The five small letters take 50 and each large one 30. One large letter with two small dots
  // would need 100, so both go: 50 + 20 = 70. Dots in the large size would take 60 and push out
  // small letters as well, and the line would not be 70 wide.
  const auto paragraph = SetText(style, {{MonoStyle(), u"aaaaa"}, {large, u"bb"}}, 80);
  EXPECT_NEAR(paragraph->longest_line(), 70, 0.01);
}

TEST(Line, ShowsBoxesUpToTheEllipsis) {
  ParagraphStyle style = MonoParagraph();
  style.max_lines = 1;
  style.ellipsis = u"..";
  ParagraphBuilder builder(style, std::make_shared<FontCollection>());
  // Two boxes and the dots fill the line exactly: 40 + 40 + 20 = 100. The third has to go.
  for (int i = 0; i < 3; ++i) builder.AddPlaceholder({40, 10});
  const auto paragraph = builder.Build();
  paragraph->Layout(100);
  const std::vector<TextBox> boxes = paragraph->RectsOfPlaceholders();
  // The hidden box keeps its entry, with an empty rectangle, so the index still tells which box is
  // meant.
  ASSERT_EQ(boxes.size(), 3u);
  EXPECT_EQ(boxes[1].rect.left, 40);
  EXPECT_EQ(boxes[2].rect, Rect());
  EXPECT_EQ(paragraph->longest_line(), 100);
}

}  // namespace
}  // namespace engine
