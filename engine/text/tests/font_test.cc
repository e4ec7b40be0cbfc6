/*
 * Asks font collections for families and graphemes and checks which face comes back: by the family
 * name in the font itself, by its weight or by the width of text set in it. Fonts come from the
 * system, from font files of the tests, or from the bytes of a system font added again under
 * another name, which shows whether the collection goes by the name it was given. The expected
 * names hold only where the Noto and DejaVu families named here are installed. The last two tests
 * share a collection or paragraphs between threads.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "engine/text/font_stack.h"
#include "engine/text/paragraph_builder.h"
#include "engine/text/tests/set_text.h"

namespace engine {
namespace {

FontChoice Family(std::string family) { return {.families = {std::move(family)}}; }

// The collection is gone when this returns, but the span stays good because files of system fonts
// stay mapped. A family that isn't installed gives the bytes of whatever font stands in for it.
std::span<const uint8_t> BytesOf(const std::string& family) {
  return FontCollection().Resolve(Family(family))->primary().face->typeface()->bytes();
}

// The name that the font file carries, not the one asked for. This is how the tests tell which
// font is behind "Mine".
std::string FamilyFound(FontCollection& fonts, const std::string& family) {
  return fonts.Resolve(Family(family))->primary().face->family();
}

TEST(FontCollection, TakesFontsFromMemory) {
  FontCollection fonts;
  EXPECT_FALSE(fonts.HasFont("Mine"));
  EXPECT_EQ(FamilyFound(fonts, "Mine"), "Noto Sans");

  // The given name replaces the font's own, so "Noto Serif" isn't known to HasFont afterwards,
  // although the system has it. Case doesn't matter.
  EXPECT_TRUE(fonts.AddFont(BytesOf("Noto Serif"), "Mine"));
  EXPECT_TRUE(fonts.HasFont("mINE"));
  EXPECT_FALSE(fonts.HasFont("Noto Serif"));
  EXPECT_EQ(FamilyFound(fonts, "Mine"), "Noto Serif");

  // Without a name, the font goes by the one in its file.
  EXPECT_TRUE(fonts.AddFont(BytesOf("Noto Sans Hebrew")));
  EXPECT_TRUE(fonts.HasFont("Noto Sans Hebrew"));

  // "Mine" was resolved just before, so an answer kept from then would show here as "Noto Serif".
  fonts.RemoveFonts();
  EXPECT_FALSE(fonts.HasFont("Mine"));
  EXPECT_FALSE(fonts.HasFont("Noto Sans Hebrew"));
  EXPECT_EQ(FamilyFound(fonts, "Mine"), "Noto Sans");
}

// Each letter of this font is as wide as it is high.
TEST(FontCollection, UnpacksWebFonts) {
  for (const char* path : {"blocks.woff", "blocks.woff2"}) {
    std::vector<uint8_t> bytes = ReadFont(path);
    const auto fonts = std::make_shared<FontCollection>();
    ASSERT_TRUE(fonts->AddFont(bytes)) << path;
    ASSERT_TRUE(fonts->HasFont("Blocks")) << path;
    // The font doesn't tell where words are struck through.
    EXPECT_GT(fonts->Resolve(Family("Blocks"))->primary().face->metrics().line_through, 0.2)
        << path;
    // Four characters, the space among them, each 20 wide: 80.
    const TextStyle style{.font = Family("Blocks"), .font_size = 20};
    EXPECT_EQ(SetText({}, {{style, u"ab a"}}, INFINITY, fonts)->longest_line(), 80) << path;

    // Half a file still begins with a valid header, while 12 bytes are less than the header of
    // either format.
    bytes.resize(bytes.size() / 2);
    EXPECT_FALSE(fonts->AddFont(bytes)) << path;
    bytes.resize(12);
    EXPECT_FALSE(fonts->AddFont(bytes)) << path;
  }
}

TEST(FontCollection, RefusesWhatIsNoFont) {
  FontCollection fonts;
  // A refused font must not leave its name behind, which the last check would find.
  EXPECT_FALSE(fonts.AddFont({}, "Mine"));
  const std::string text = "no font at all, though longer than the header of one";
  EXPECT_FALSE(fonts.AddFont({reinterpret_cast<const uint8_t*>(text.data()), text.size()}, "Mine"));
  EXPECT_FALSE(fonts.HasFont("Mine"));
}

// A font that is cut off or damaged may be refused or draw nothing, but it does no harm.
TEST(FontCollection, SurvivesDamagedFonts) {
  const std::span<const uint8_t> whole = BytesOf("Noto Sans Hebrew");
  for (size_t part = 0; part < 64; ++part) {
    // From the first 64th of the file up to all of it, so the last rounds have damage without a
    // cut.
    std::vector<uint8_t> bytes(whole.begin(), whole.begin() + whole.size() * (part + 1) / 64);
    // Flips bits in one byte of every 97 to 160. The mask goes from all eight bits (part 0) to the
    // lowest alone (part 7) and is never 0, so each byte that is hit does change.
    for (size_t i = part; i < bytes.size(); i += 97 + part) bytes[i] ^= 0xFF >> part % 8;
    const auto fonts = std::make_shared<FontCollection>();
    fonts->AddFont(bytes, "Mine");
    const TextStyle style{.font = Family("Mine")};
    EXPECT_GE(SetText({.text = style}, {{style, u"שלום שָׁ abc"}}, 50, fonts)->height(), 0);
  }
}

TEST(FontCollection, ChoosesTheNearestFace) {
  FontCollection fonts;
  const auto find = [&](int weight, FontSlant slant, const char* family) {
    return fonts.Resolve({.families = {family}, .weight = weight, .slant = slant})->primary();
  };
  // First the system's faces, then the same two added under one name; both have to be chosen
  // alike. Weights count from 0 for 100 to 8 for 900, so 3 is the regular face of 400 and 6 the
  // bold one of 700.
  for (const bool from_memory : {false, true}) {
    if (from_memory) {
      for (const int weight : {3, 6}) {
        const FontRef font = find(weight, FontSlant::kNormal, "Noto Sans Hebrew");
        ASSERT_TRUE(fonts.AddFont(font.face->typeface()->bytes(), "Mine"));
      }
    }
    const char* family = from_memory ? "Mine" : "Noto Sans Hebrew";
    SCOPED_TRACE(family);
    // There is 400 and 700 to choose from: 100 and 500 get the lighter, 600 the heavier.
    EXPECT_EQ(find(0, FontSlant::kNormal, family).face->weight(), 400);
    EXPECT_EQ(find(4, FontSlant::kNormal, family).face->weight(), 400);
    EXPECT_EQ(find(5, FontSlant::kNormal, family).face->weight(), 700);
    // 900 is asked for and 700 found, which is bold already and isn't thickened further.
    EXPECT_FALSE(find(8, FontSlant::kNormal, family).embolden);
    // There is no italic one.
    EXPECT_TRUE(find(3, FontSlant::kItalic, family).slant);
  }
  const FontRef regular = find(3, FontSlant::kNormal, "Noto Sans Hebrew");
  // With no bold face under this name, the regular one is returned with the order to thicken it.
  fonts.AddFont(regular.face->typeface()->bytes(), "Regular only");
  EXPECT_TRUE(find(6, FontSlant::kNormal, "Regular only").embolden);
}

// An "a" of this font is half as wide as it is high. It gets wider with its weight, from 300 to
// 800, and narrower on an axis of widths. Its one named variation is light and narrow.
TEST(FontCollection, VariesWeightsAndNothingElse) {
  const auto fonts = std::make_shared<FontCollection>();
  ASSERT_TRUE(fonts->AddFont(ReadFont("varied.ttf")));
  // In pixels at size 100. Weights 0 to 2 (100 to 300) share the lightest end of the axis, 7 and 8
  // the heaviest. Were the axis of widths or the named variation applied too, the letters would be
  // narrower than this.
  const float kWidths[] = {40, 40, 40, 50, 60, 70, 80, 90, 90};
  for (int weight = 0; weight < 9; ++weight) {
    TextStyle style{.font = Family("Varied"), .font_size = 100};
    style.font.weight = weight;
    const auto paragraph = SetText({}, {{style, u"a"}}, INFINITY, fonts);
    EXPECT_NEAR(paragraph->longest_line(), kWidths[weight], 0.1) << weight;
  }
}

// As web fonts come, in any order. Of a letter that several have, the last one counts.
TEST(FontCollection, PutsFamiliesTogetherFromTheirFiles) {
  FontCollection fonts;
  // Resolves anew each time, so that it sees fonts added since the last call. The faces differ in
  // their own names though all were added as "Mine".
  const auto find = [&](char32_t letter) {
    return fonts.Resolve(Family("Mine"))->FontFor({&letter, 1}).face->family();
  };
  for (const char* family : {"Noto Serif Hebrew", "Noto Serif", "Noto Serif Georgian"}) {
    ASSERT_TRUE(fonts.AddFont(BytesOf(family), "Mine"));
  }
  EXPECT_EQ(find(U'א'), "Noto Serif Hebrew");
  EXPECT_EQ(find(U'д'), "Noto Serif");
  EXPECT_EQ(find(U'a'), "Noto Serif");
  EXPECT_EQ(find(U'ა'), "Noto Serif Georgian");
  // As the next page does that asks for it.
  ASSERT_TRUE(fonts.AddFont(BytesOf("DejaVu Serif"), "Mine"));
  EXPECT_EQ(find(U'a'), "DejaVu Serif");
  // These bytes were added before. Adding them again makes them the last ones, ahead of "DejaVu
  // Serif".
  ASSERT_TRUE(fonts.AddFont(BytesOf("Noto Serif"), "Mine"));
  EXPECT_EQ(find(U'a'), "Noto Serif");
}

TEST(FontCollection, FindsFontsForWholeGraphemes) {
  FontCollection fonts;
  // The family asked for is the same in every case, so a different answer is due to the grapheme
  // or the locale alone. The same Chinese character goes to three fonts by locale.
  const struct {
    std::u32string grapheme;
    const char* locale;
    const char* family;
  } kCases[] = {
      {U"a", "", "Noto Sans"},
      {U"e\u0301", "", "Noto Sans"},
      {U"直", "", "Noto Sans CJK SC"},
      {U"直", "zh-Hant-TW", "Noto Sans CJK TC"},
      {U"直", "ja", "Noto Sans CJK JP"},
      {U"👩\u200D👩\u200D👧", "", "Noto Color Emoji"},
      {U"🇨🇳", "", "Noto Color Emoji"},
      // Text unless it is said to be a picture, and the other way round.
      {U"1", "", "Noto Sans"},
      {U"1\uFE0F\u20E3", "", "Noto Color Emoji"},
  };
  for (const auto& [grapheme, locale, family] : kCases) {
    const FontChoice choice{.families = {"Noto Sans"}, .locale = locale};
    EXPECT_EQ(fonts.Resolve(choice)->FontFor(grapheme).face->family(), family)
        << static_cast<uint32_t>(grapheme[0]) << ' ' << locale;
  }
}

// As styles write them, with fonts of other platforms.
TEST(FontCollection, KnowsGenericFamilies) {
  FontCollection fonts;
  // Neither the first nor the last name decides alone: "Times" begins the third list, which still
  // gets the sans serif, and "Heiti SC" ends the second, which still gets the monospaced one.
  const struct {
    std::vector<std::string> families;
    const char* chinese;
  } kCases[] = {
      {{"Georgia", "Times", "Songti SC"}, "Noto Serif CJK SC"},
      {{"Courier", "Heiti SC"}, "Noto Sans Mono CJK SC"},
      {{"Times", "SimSun", "Helvetica", "PingFang SC"}, "Noto Sans CJK SC"},
  };
  for (const auto& [families, chinese] : kCases) {
    EXPECT_EQ(fonts.Resolve({.families = families})->FontFor(U"直").face->family(), chinese);
  }
}

TEST(FontCollection, ServesManyThreads) {
  const auto fonts = std::make_shared<FontCollection>();
  const auto set = [&] {
    ParagraphBuilder builder({}, fonts);
    builder.AddText(u"Aa 世界 مرحبا 👍");
    const auto paragraph = builder.Build();
    paragraph->Layout(1000);
    return paragraph->longest_line();
  };
  const float width = set();
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    // The number is copied because the loop changes it; the rest is used by reference, so the
    // threads must be joined before this function returns.
    threads.emplace_back([&, i] {
      for (int turn = 0; turn < 20; ++turn) {
        // One thread keeps changing the collection while the others look fonts up. The text
        // doesn't ask for "Mine", so its width has to stay the same.
        if (i == 0) fonts->AddFont(BytesOf("Noto Sans Hebrew"), "Mine");
        EXPECT_EQ(set(), width);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

TEST(Paragraph, ThreadsThatNeedItAtOnceMakeItOnce) {
  ParagraphBuilder builder({}, std::make_shared<FontCollection>());
  std::vector<std::shared_ptr<Paragraph>> paragraphs;
  for (int i = 0; i < 300; ++i) {
    // Each Build starts from no text, or later paragraphs would be wider than the first ones.
    // Those with the same remainder of 3 have the same text.
    builder.AddText(i % 3 ? u"Tea 茶 مرحبا नमस्ते ไทย" : u"Plain words");
    paragraphs.push_back(builder.Build());
  }
  std::vector<std::thread> threads;
  for (int i = 0; i < 3; ++i) {
    // Each thread gets a vector of its own that shares the paragraphs, so the loop below can reset
    // its pointers without touching theirs.
    threads.emplace_back([paragraphs] {
      for (const auto& paragraph : paragraphs) paragraph->Prepare();
    });
  }
  float widths[3] = {};
  for (size_t i = 0; i < paragraphs.size(); ++i) {
    // Goes through the paragraphs in the same order as the threads do, so that layout and Prepare
    // meet on the same ones.
    paragraphs[i]->Layout(INFINITY);
    float& width = widths[i % 3];
    // The first three set the measure for all that follow.
    if (i < 3) width = paragraphs[i]->longest_line();
    EXPECT_GT(width, 0);
    EXPECT_EQ(paragraphs[i]->longest_line(), width);
    paragraphs[i].reset();  // The last thread that holds it ends it.
  }
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace engine
