#include "tarnwell/renderer/txt_measure.h"

#include <gtest/gtest.h>

#include <cmath>
#include <fstream>
#include <iterator>
#include <string_view>
#include <vector>

namespace QP {
namespace {

// In this font and size a Latin letter is 10 pixels wide.
constexpr std::string_view kMono = "Noto Sans Mono CJK SC";
constexpr FontFamily kMonoFamily{kMono.data(), static_cast<int32_t>(kMono.size())};
constexpr TextStyle kMonoStyle{
    .font_families = &kMonoFamily, .font_family_count = 1, .font_size = 20};

struct Measured {
  double width = 0;
  double height = 0;
  bool exceeded = false;
};

Measured Measure(const ParagraphStyle& paragraph, const TextStyle& style, const char16_t* text,
                 double width) {
  TxtMeasure measure(paragraph, false);
  measure.PushStyle(style);
  measure.AddText(text);
  measure.PopStyle();
  Measured result;
  measure.Measure(width, result.width, result.height);
  result.exceeded = measure.DidExceedMaxLines();
  return result;
}

TEST(TxtMeasure, LaysOutAtWholePixels) {
  struct Case {
    double width, expected_width, expected_height;
  };
  for (const Case& test :
       {Case{50, 40, 57.92}, {100.5, 90, 28.96}, {-1, 90, 28.96}, {NAN, 90, 28.96}}) {
    const Measured result = Measure({}, kMonoStyle, u"aaaa bbbb", test.width);
    EXPECT_NEAR(result.width, test.expected_width, 0.01) << test.width;
    EXPECT_NEAR(result.height, test.expected_height, 0.01) << test.width;
  }
}

TEST(TxtMeasure, FollowsTheStyles) {
  TextStyle tall = kMonoStyle;
  tall.height = 2;
  EXPECT_NEAR(Measure({}, tall, u"a", 50).height, 28.96, 0.01);
  tall.has_height_override = true;
  EXPECT_NEAR(Measure({}, tall, u"a", 50).height, 40, 0.01);

  const ParagraphStyle one_line{.text_align = 6, .max_lines = 1};
  EXPECT_TRUE(Measure(one_line, kMonoStyle, u"aaaa bbbb", 50).exceeded);
  EXPECT_EQ(Measure({}, {.font_families = &kMonoFamily}, nullptr, 50).width, 0);

  TxtMeasure with_box({}, false);
  PlaceholderInfo box{.width = 20, .height = 100, .alignment = 99};
  with_box.AddPlaceholder(box);
  double width, height;
  with_box.Measure(50, width, height);
  EXPECT_EQ(width, 20);
  EXPECT_EQ(height, 100);
}

TEST(TxtMeasure, HasFontsOfItsOwn) {
  std::ifstream file("../../engine/text/tests/fonts/blocks.woff2", std::ios::binary);
  const std::vector<uint8_t> font(std::istreambuf_iterator<char>(file), {});
  const FontFamily mine{"Mine and more", 4};
  const TextStyle style{.font_families = &mine, .font_family_count = 1, .font_size = 20};
  TxtMeasure::Prepare();
  TxtMeasure::LoadFontFromList(nullptr, 1, "Mine");
  TxtMeasure::LoadFontFromList(font.data(), 0, "Mine");
  TxtMeasure::LoadFontFromList(font.data(), static_cast<int>(font.size()), nullptr);
  EXPECT_FALSE(TxtMeasure::HasLoadFont("Mine"));
  EXPECT_FALSE(TxtMeasure::HasLoadFont(nullptr));

  TxtMeasure::LoadFontFromList(font.data(), static_cast<int>(font.size()), "Mine");
  EXPECT_TRUE(TxtMeasure::HasLoadFont("Mine"));
  EXPECT_EQ(Measure({}, style, u"ab", 100).width, 40);
  TxtMeasure::ReleaseAllFonts();
  EXPECT_FALSE(TxtMeasure::HasLoadFont("Mine"));
}

}  // namespace
}  // namespace QP
