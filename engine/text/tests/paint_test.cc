/*
 * Paints paragraphs into a bitmap and compares the pixels with what the paragraph says about
 * itself. Paint records the paragraph in a display list and draws that; InkOf then finds where
 * pixels of some colour lie. Spans, shadows, lines and grounds get pure colours, so that each can
 * be told apart by its pixel value. The last test looks at no picture but feeds random styles,
 * text and numbers through layout and painting.
 */
#include <gtest/gtest.h>

#include <random>
#include <string>

#include "engine/raster/raster.h"
#include "engine/text/system_fonts.h"
#include "engine/text/tests/set_text.h"

namespace engine {
namespace {

// A paragraph set 380 wide and painted at 10 has 10 pixels free on either side.
constexpr int kWidth = 400, kHeight = 120;

std::shared_ptr<Bitmap> Paint(const Paragraph& paragraph) {
  DisplayListBuilder canvas;
  // The offset leaves room for ink that reaches over the left or top edge. Rectangles from the
  // paragraph have to be shifted by the same 10 before they are compared with ink.
  paragraph.Paint(canvas, {10, 10});
  return DrawToBitmap(*canvas.Build(), kWidth, kHeight);
}

// The smallest rectangle around all pixels that satisfy the condition.
template <typename Condition>
Rect InkOf(const Bitmap& bitmap, Condition&& condition) {
  // Starts empty and stays so when no pixel matches. Joining an empty rectangle gives the other
  // one, so the corner at 0, 0 isn't drawn in.
  Rect ink;
  for (int y = 0; y < bitmap.height(); ++y) {
    for (int x = 0; x < bitmap.width(); ++x) {
      // A pixel covers the square to its right and below, so the right and bottom edges lie one
      // past the last pixel.
      if (condition(bitmap.Row(y)[x])) ink = ink.Join(Rect::FromSize(x, y, 1, 1));
    }
  }
  return ink;
}

void ExpectNear(const Rect& ink, const Rect& box, float tolerance) {
  EXPECT_NEAR(ink.left, box.left, tolerance);
  EXPECT_NEAR(ink.top, box.top, tolerance);
  EXPECT_NEAR(ink.right, box.right, tolerance);
  EXPECT_NEAR(ink.bottom, box.bottom, tolerance);
}

// Each span in a colour of its own, which has to show where the paragraph says the span is.
TEST(Paint, InkLiesWhereTheTextIs) {
  const std::u16string kSpans[] = {u"Hamburg ", u"世界 ", u"مرحبا ", u"بالعالم", u" bold"};
  const uint32_t kColors[] = {0xFFFF0000, 0xFF00FF00, 0xFF0000FF, 0xFFFFFF00, 0xFFFF00FF};
  TextStyle styles[5];
  for (int i = 0; i < 5; ++i) {
    styles[i].font_size = 30;
    styles[i].color = kColors[i];
  }
  styles[4].font.weight = 6;
  for (const auto direction : {TextDirection::kLeftToRight, TextDirection::kRightToLeft}) {
    const auto paragraph = SetText({.direction = direction},
                                   {{styles[0], kSpans[0]},
                                    {styles[1], kSpans[1]},
                                    {styles[2], kSpans[2]},
                                    {styles[3], kSpans[3]},
                                    {styles[4], kSpans[4]}},
                                   380);
    const auto bitmap = Paint(*paragraph);
    size_t start = 0;
    for (int i = 0; i < 5; ++i) {
      SCOPED_TRACE(i);
      // Spaces at either end of a span leave no ink, so the range leaves them out: "Hamburg " is
      // measured as its first 7 units, " bold" from its second.
      const size_t length = kSpans[i].size() - kSpans[i].ends_with(u' ');
      const size_t skipped = kSpans[i].starts_with(u' ');
      const auto boxes = paragraph->RectsOfRange({start + skipped, start + length});
      start += kSpans[i].size();
      // Each span has one direction and stays on one line, so it can't fall apart into several
      // boxes.
      ASSERT_EQ(boxes.size(), 1u);
      const Rect box = boxes[0].rect.Shift({10, 10});
      // Only pixels covered in full have the exact colour. Smoothed edges drop out, which, with
      // the room around letters, is what the tolerance below is for.
      const Rect ink = InkOf(*bitmap, [&](uint32_t pixel) { return pixel == kColors[i]; });
      EXPECT_NEAR(ink.left, box.left, 5);
      EXPECT_NEAR(ink.right, box.right, 5);
      EXPECT_GE(ink.top, box.top);
      EXPECT_LE(ink.bottom, box.bottom + 1);
      // Half the font size, so that a few stray pixels don't pass for the text.
      EXPECT_GT(ink.Height(), 15);
    }
  }
}

TEST(Paint, EmojiBringTheirColors) {
  TextStyle style;
  style.font_size = 40;
  const auto paragraph = SetText({}, {{style, u"👍"}}, 100);
  const Rect ink = InkOf(*Paint(*paragraph), [](uint32_t pixel) {
    // Much red and little blue, as in the yellow of the hand. Drawn in the colour of the text,
    // which is black, no pixel would match.
    return (pixel >> 16 & 0xFF) > 200 && (pixel & 0xFF) < 120;
  });
  // The emoji takes two UTF-16 units.
  ExpectNear(ink, paragraph->RectsOfRange({0, 2})[0].rect.Shift({10, 10}), 12);
}

TEST(Paint, ShadowsOfEmojiHaveOneColor) {
  TextStyle style;
  style.font_size = 40;
  // The shadow falls 100 to the right, clear of the emoji itself, so the columns from 100 on hold
  // nothing but shadow.
  style.shadows = {{0xFF0000FF, {100, 0}}};
  const auto bitmap = Paint(*SetText({}, {{style, u"👍"}}, 100));
  int blue = 0, other = 0;
  for (int y = 0; y < kHeight; ++y) {
    for (int x = 100; x < kWidth; ++x) {
      const uint32_t pixel = bitmap->Row(y)[x];
      // Smoothed edges are partly transparent and are left out. Of the opaque pixels, each has to
      // be the blue of the shadow and none a colour of the picture.
      if (pixel >> 24 == 255) ++(pixel == 0xFF0000FF ? blue : other);
    }
  }
  // Without this, a shadow that isn't drawn at all would pass the next check.
  EXPECT_GT(blue, 500);
  EXPECT_EQ(other, 0);
}

// Adds the file as "Mine", so its own family name doesn't matter, and sets the text on one line at
// size 100.
std::unique_ptr<Paragraph> SetInFont(const char* font, const std::u16string& text, int weight) {
  const auto fonts = std::make_shared<FontCollection>();
  // EXPECT rather than ASSERT, which can't be used in a function that returns a value.
  EXPECT_TRUE(fonts->AddFont(ReadFont(font), "Mine"));
  const TextStyle style{.font = {.families = {"Mine"}, .weight = weight}, .font_size = 100};
  return SetText({.text = style}, {{style, text}}, INFINITY, fonts);
}

// The font is wider in this weight. It also has letters as SVG, and a bar for blanks.
TEST(Paint, LettersAndBlanksAreWhatTheFontHasForThem) {
  const auto ink = [](const Paragraph& paragraph) {
    const auto bitmap = Paint(paragraph);
    std::string ink;
    // Looks at 20 points of one row, 10 apart. The text begins at 10, so each point is in the
    // middle of a cell of 10 pixels, a tenth of the font size.
    for (int x = 15; x < 210; x += 10) ink += bitmap->Row(50)[x] == 0xFF000000 ? '#' : '.';
    return ink;
  };
  // In this weight an "a" is 60 wide: 6 cells, then 3 of the bar and 2 free for the blank, then 6
  // again. The blank at the end shows no bar.
  EXPECT_EQ(ink(*SetInFont("varied.ttf", u"a a ", 4)), "#########..######...");

  ASSERT_TRUE(system_fonts::FindFamily("serif", {}));  // Has read which fonts are installed.
  const auto* installed = reinterpret_cast<const FcChar8*>("tests/fonts/varied.ttf");
  // Adds the file to the current configuration after the fonts were read, and the new family has
  // to be found nonetheless. The path is relative, so it depends on the directory the test runs
  // in.
  ASSERT_TRUE(FcConfigAppFontAddFile(nullptr, installed));
  const TextStyle style{.font = {.families = {"Varied"}}, .font_size = 100};
  // The same font in the regular weight, where an "a" is 50 wide: 5 cells and 3 of the bar, 2
  // free, 5 again.
  EXPECT_EQ(ink(*SetText({}, {{style, u"a a "}}, 380)), "########..#####.....");
  // The configuration belongs to the process, and later tests would find the font too.
  FcConfigAppFontClear(nullptr);
}

// That of Ogham is a line.
TEST(Paint, BlanksOfOtherScriptsHavePictures) {
  const TextStyle style{.font = {.families = {"DejaVu Sans"}}, .font_size = 40};
  const auto has_ink = [&](const char16_t* text) {
    // Any pixel that isn't fully transparent counts, even a faint edge.
    return !InkOf(*Paint(*SetText({}, {{style, text}}, 380)), [](uint32_t pixel) {
              return pixel >> 24 != 0;
            }).IsEmpty();
  };
  EXPECT_FALSE(has_ink(u"\u00A0 \u00A0"));
  // No-break spaces on both sides keep the blank away from the end of the line, where a blank may
  // go unpainted.
  EXPECT_TRUE(has_ink(u"\u00A0\u1680\u00A0"));
}

TEST(Paint, MadeUpBoldLettersAreThickerInTheSameRoom) {
  // The file is the same for both, so the bold letters are made from the plain ones.
  const auto plain = SetInFont("blocks.ttf", u"ab", 3), bold = SetInFont("blocks.ttf", u"ab", 6);
  EXPECT_EQ(bold->longest_line(), plain->longest_line());
  const auto end = [](const Paragraph& paragraph) {
    return InkOf(*Paint(paragraph), [](uint32_t pixel) { return pixel == 0xFF000000; }).right;
  };
  // The text ends at the same place, but the ink has to reach more than 2 pixels further.
  EXPECT_GT(end(*bold), end(*plain) + 2);
}

TEST(Paint, BackgroundAndDecoration) {
  constexpr uint32_t kLine = 0xFFFF0000, kGround = 0xFF00FF00;
  // At size 80, a middle of -0.125 is 10 pixels below the baseline. The font's own thickness comes
  // to 8 pixels, a tenth of the size; a number such as 9 is taken as pixels.
  const struct {
    uint8_t decoration;
    float thickness;
    float middle;  // of the line, from the baseline upwards, in font sizes
    float height;
  } kCases[] = {{kUnderline, kFontThickness, -0.125f, 8},
                {kOverline, kFontThickness, 1.165f, 8},
                {kLineThrough, kFontThickness, 0.305f, 8},
                {kLineThrough, 9, 0.305f, 9}};
  for (const auto& [decoration, thickness, middle, height] : kCases) {
    TextStyle style = MonoStyle();
    style.font_size = 80;
    // Transparent letters, so that they cover neither the line nor the ground.
    style.color = 0;
    style.background_color = kGround;
    style.decoration = decoration;
    style.decoration_color = kLine;
    style.decoration_thickness = thickness;
    // The space at the end hangs over the edge and shows neither.
    const auto paragraph = SetText({}, {{style, u"a世 "}}, 130);
    const auto bitmap = Paint(*paragraph);
    const Rect line = InkOf(*bitmap, [](uint32_t pixel) { return pixel == kLine; });
    SCOPED_TRACE(static_cast<int>(decoration));
    EXPECT_NEAR(line.left, 10, 1);
    // The "a" is 40 wide and the Chinese character 80, so from 10 on both end at 130. With the
    // space they would go on to 170.
    EXPECT_NEAR(line.right, 130, 1);
    // Takes the 10 of Paint into account and turns the distance upwards from the baseline into
    // font sizes.
    EXPECT_NEAR((10 + paragraph->alphabetic_baseline() - line.Center().y) / 80, middle, 0.03);
    EXPECT_NEAR(line.Height(), height, 1);
    const Rect ground = InkOf(*bitmap, [](uint32_t pixel) { return pixel == kGround; });
    EXPECT_NEAR(ground.right, 130, 1);
  }
}

// A blank to be filled in: as far as there is room.
TEST(Paint, WideSpacesCanBeUnderlined) {
  TextStyle style = MonoStyle();
  style.decoration = kUnderline;
  style.decoration_color = 0xFFFF0000;
  // Each space is 20 wide. Two of the three fit into 45, so the line goes from 10 to 50 and not to
  // the edge at 55.
  const auto paragraph = SetText({}, {{style, u"\u3000\u3000\u3000"}}, 45);
  const Rect line = InkOf(*Paint(*paragraph), [](uint32_t pixel) { return pixel == 0xFFFF0000; });
  EXPECT_EQ(line.left, 10);
  EXPECT_EQ(line.right, 50);
}

// Nothing that a caller may pass makes layout or painting fail.
TEST(Paint, TakesAnyFloatAndAnyBytes) {
  // With a fixed seed every run draws the same numbers, so a failing turn can be run again.
  std::minstd_rand random(1);
  const auto number = [&]() -> float {
    // Besides NAN and the infinities there are finite numbers that overflow soon: four times 1e38
    // is more than a float holds. The remainder below has to match the count of these.
    constexpr float kNumbers[] = {0,    -0.f, 1,   -1,    0.3f, 14,       200, 1e-30f,
                                  1e9f, -1e9, NAN, 1e38f, 3,    INFINITY, 20,  -INFINITY};
    return kNumbers[random() % 16];
  };
  const auto bytes = [&](size_t length) {
    // Some pieces aren't whole UTF-8 by themselves, and any of them may follow any other, so
    // sequences also break off in the middle of a text.
    constexpr std::string_view kPieces[] = {"a",
                                            " ",
                                            "\n",
                                            "\r",
                                            "\t",
                                            "\xFF",
                                            "\xE4\xB8",
                                            "世",
                                            "م",
                                            "ا",
                                            "👍",
                                            "\0",
                                            "\xE2\x80\x8D",
                                            "\xE2\x80\xAE",
                                            "\xE2\x80\xAC",
                                            "\xED\xA0\x80",
                                            "ffi",
                                            "\x1C",
                                            "e\xCC\x81"};
    std::string text;
    while (length-- > 0) text += kPieces[random() % std::size(kPieces)];
    return text;
  };
  for (int turn = 0; turn < 200; ++turn) {
    const auto style = [&] {
      TextStyle style;
      // The weight may be far beyond 8, and the family and locale may be empty or no valid text.
      style.font = {{bytes(random() % 3)}, static_cast<int>(random()), {}, bytes(random() % 3)};
      style.font_size = number();
      style.features = {{{'l', static_cast<char>(random()), 'g', 'a'}, static_cast<int>(random())}};
      style.letter_spacing = random() % 2 ? number() : 0;
      style.word_spacing = number();
      style.height = number();
      style.half_leading = random() % 2;
      style.background_color = 0xFF00FF00;
      // Any byte, so several lines may be asked for at once, along with bits that name none.
      style.decoration = static_cast<uint8_t>(random());
      style.decoration_style = static_cast<DecorationStyle>(random() % 5);
      style.decoration_thickness = number();
      // Seven shadows of eight have no blur; the rest get any number for it.
      style.shadows = {{0xFF000000, {number(), number()}, random() % 8 ? 0 : number()}};
      return style;
    };
    // The enumerations stay within small ranges, unlike the floats. A max_lines of 0 means no
    // limit, and the ellipsis itself may hold half a surrogate pair and a line break.
    ParagraphStyle paragraph_style{.align = static_cast<TextAlign>(random() % 6),
                                   .direction = static_cast<TextDirection>(random() % 2),
                                   .soft_wrap = random() % 4 != 0,
                                   .max_lines = static_cast<uint32_t>(random() % 4),
                                   .ellipsis = random() % 2 ? u"\xD800\n…" : u"",
                                   .text = style()};
    if (random() % 4 == 0) {
      paragraph_style.strut = StrutStyle{
          .font_size = number(), .height = number(), .leading = number(), .force_height = true};
    }
    ParagraphBuilder builder(paragraph_style, std::make_shared<FontCollection>());
    // May be no span at all, which leaves an empty paragraph.
    for (int span = random() % 4; span > 0; --span) {
      builder.PushStyle(style());
      builder.AddText(bytes(random() % 20));
      builder.AddPlaceholder({number(), number(), static_cast<PlaceholderAlignment>(random() % 6),
                              TextBaseline::kIdeographic, number()});
      // Half of the styles are still on the stack when the paragraph is built.
      if (random() % 2) builder.PopStyle();
    }
    const auto paragraph = builder.Build();
    // The second layout has to replace the first, mostly at another width.
    for (int layout = 0; layout < 2; ++layout) {
      paragraph->Layout(number());
      // Whatever went in, the sizes that come out are finite. ASSERT ends the test at the first
      // turn that fails and tells which it was.
      ASSERT_TRUE(std::isfinite(paragraph->height())) << turn;
      ASSERT_TRUE(std::isfinite(paragraph->longest_line())) << turn;
      paragraph->PositionAt({number(), number()});
      // The range may run backwards or far past the end of the text.
      paragraph->RectsOfRange({random() % 9, random() % 99});
      DisplayListBuilder canvas;
      paragraph->Paint(canvas, {number(), number()});
      // The picture is dropped; what counts is that drawing it comes to an end.
      DrawToBitmap(*canvas.Build(), 50, 50);
    }
  }
}

}  // namespace
}  // namespace engine
