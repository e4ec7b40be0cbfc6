/*
 * Checks texts through the window's slots: their size and baseline, boxes between words, what is
 * painted, and fonts that come late. TextTest mounts spans and texts and measures them directly,
 * while ShownText puts a text on the page in a leaf, settles the window and looks at pixels. The
 * expected numbers follow from the fixed letter widths of the fonts. Font tests also play the
 * loader: they read what was asked for in resources_asked, answer with kDeliverResource and run
 * the tasks before they look at the result.
 */
#include <cmath>
#include <fstream>
#include <iterator>

#include "framework/tests/host.h"

namespace host {
namespace {

// In this font and size a Latin letter is 10 points wide; lines are 30 high.
TextStyle Mono() {
  return {.font_size = 20, .height = 1.5, .font_families = {"Noto Sans Mono CJK SC"}};
}

// Its letters are 20 points wide at that size. `count`: only the first ones.
Dart_Handle FontBytes(size_t count = SIZE_MAX) {
  std::ifstream file(TEST_FONT, std::ios::binary);
  // Read once and kept for the whole run, since the typed data below points into these bytes and
  // has no copy.
  static const std::vector<uint8_t> font(std::istreambuf_iterator<char>(file), {});
  return Dart_NewExternalTypedData(kDartUint8, const_cast<uint8_t*>(font.data()),
                                   static_cast<intptr_t>(std::min(count, font.size())));
}

class TextTest : public testing::Test {
 protected:
  Held Span(const char* words, const std::vector<Dart_Handle>& children = {},
            const TextStyle& style = Mono()) {
    return Held(window.Call<Slot::kMountTextSpanRenderObject>(nullptr, Utf8(words), style,
                                                              Dart_Null(), window.List(children)));
  }
  Held Text(const Held& span, const TextProps& props = {}) {
    return Held(
        window.Call<Slot::kMountTextRenderObject>(nullptr, props, nullptr, window.List({span})));
  }
  Size Measure(const Held& text, float width) {
    // No least size and no limit in height, so the words and the width alone decide.
    return window.Call<Slot::kMeasureTextRenderObject>(text, Size(), Size{width, INFINITY});
  }

  Window window;
};

TEST_F(TextTest, IsAsLargeAsItsLines) {
  const Held span = Span("aaaa bbbb");
  const Held text = Text(span);
  EXPECT_EQ(Measure(text, INFINITY), (Size{90, 30}));
  // It wraps into two lines of 40 points, yet the answer is the full 50, and 2 x 30 in height.
  EXPECT_EQ(Measure(text, 50), (Size{50, 60}));
  EXPECT_EQ(Measure(text, 90), (Size{90, 30}));
  window.Call<Slot::kUpdateTextMaxLines>(text, 1);
  EXPECT_EQ(Measure(text, 50), (Size{50, 30}));
  window.Call<Slot::kUpdateTextSoftWrap>(text, false);
  window.Call<Slot::kUpdateTextOverflow>(text, TextOverflow::kEllipsis);
  EXPECT_EQ(Measure(text, 50).height, 30);
  EXPECT_GT(Measure(text, 50).width, 40);

  window.Call<Slot::kUpdateTextSpanText>(span, Utf8("a"));
  // The new words went to the span, so the text is told of them before it is measured again.
  window.Call<Slot::kNotifyTextChanged>(text, false);
  EXPECT_EQ(Measure(text, 50), (Size{10, 30}));
  // The name in front of a value, and its distance.
  window.Call<Slot::kUpdateTextSpanText>(span, Utf8("名\u3000"));
  window.Call<Slot::kNotifyTextChanged>(text, false);
  // The wide space at the end counts: 20 for the letter and 20 for the space.
  EXPECT_EQ(Measure(text, 50), (Size{40, 30}));
  const Held empty = Span("");
  // Without words there is no line either, so the height is 0 and not 30.
  EXPECT_EQ(Measure(Text(empty), 50), Size());
}

TEST_F(TextTest, SmallWordsDontMakeALineLower) {
  TextStyle small = Mono();
  small.font_size = 10;
  const Held words = Span("a", {}, small);
  const Held text = Text(Span("", {words}));
  // Words of size 10 would need a line of 10 x 1.5 = 15, but the outer span has size 20 and keeps
  // it at 30, though it has no words itself.
  EXPECT_EQ(Measure(text, 100), (Size{5, 30}));
  EXPECT_NEAR(window.Call<Slot::kGetTextDistanceToBaseline>(text, Size{5, 30}), 23.7, 0.1);
}

TEST_F(TextTest, BoxesFlowWithTheWords) {
  Element box(window);
  box.Width(20).Height(30);
  box.Mount();
  const Held widget_span(window.Call<Slot::kMountWidgetSpanRenderObject>(VerticalAlign::kBaseline,
                                                                         Dart_Handle(box.object)));
  const Held before = Span("ab"), behind = Span("cd");
  const Held text = Text(Span("", {before, widget_span, behind}));
  // The width is 20 + 20 + 20. The box stands 30 above the baseline and the line reaches about 6.3
  // below it (30 less the 23.7 of the test before), which makes 36.3 and is answered as 37.
  EXPECT_EQ(Measure(text, INFINITY), (Size{60, 37}));
  box.Width(40);
  window.Call<Slot::kNotifyTextChanged>(text, false);
  EXPECT_EQ(Measure(text, INFINITY), (Size{80, 37}));
}

// A text of 100 x 100 on the page.
class ShownText : public TextTest {
 protected:
  void Show(const std::function<Held()>& make) {
    // The leaf keeps this function beyond the call, so it holds its own copy of `make`. `text` is
    // set when the leaf runs it, so tests use `text` after Show.
    leaf_ = std::make_unique<Leaf>(window, [make, this](Leaf&) {
      text = make();
      return Dart_Handle(text);
    });
    window.Show(leaf_->Width(100).Height(100));
    window.Settle();
  }
  // Whether something is drawn in the letter's place, in lines of 30 and letters of 10.
  bool Has(int letter, int line = 0) const {
    const auto drawn = window.Draw();
    for (int y = line * 30; y < line * 30 + 30; ++y) {
      for (int x = letter * 10; x < letter * 10 + 10; ++x) {
        // Anything but opaque white counts, even the faint edge of a letter.
        if (drawn->At(x, y) != 0xFFFFFFFF) return true;
      }
    }
    return false;
  }

  Held text;

 private:
  std::unique_ptr<Leaf> leaf_;
};

TEST_F(ShownText, ABoxStandsBetweenTheWords) {
  Element box(window);
  box.Width(30).Height(40).Color(0xFFFF0000);
  Show([&] {
    box.Mount();
    const Held widget_span(window.Call<Slot::kMountWidgetSpanRenderObject>(
        VerticalAlign::kBaseline, Dart_Handle(box.object)));
    const Held before = Span("a "), behind = Span(" b");
    return Text(Span("", {before, widget_span, behind}), {.direction = TextDirection::kLtr});
  });
  EXPECT_GE(Measure(text, 100).height, 40);
  // All stand on a line 40 points below the top.
  EXPECT_TRUE(Has(0, 1) && Has(6, 1));
  // These are the spaces: "a " covers 0 to 20, the box 20 to 50 and " b" 50 to 70, so the letters
  // are at 0 and 6.
  EXPECT_FALSE(Has(1, 1) || Has(5, 1));
  EXPECT_EQ(0xFFFF0000, window.At(20, 0));
  // The last pixel of the box, 30 wide from 20 and 40 high; the one below it is the page again.
  EXPECT_EQ(0xFFFF0000, window.At(49, 39));
  EXPECT_EQ(0xFFFFFFFF, window.At(49, 40));
}

TEST_F(ShownText, ALineUnderTwoPiecesHasNoSeam) {
  TextStyle style = Mono();
  style.font_size = 15;  // The pieces meet in the middle of a pixel.
  style.decoration_line = TextDecorationLine::kUnderline;
  style.decoration_color = kBlack;
  Show([&] {
    // These spaces draw nothing but their underline. A letter is 7.5 points wide here, so the
    // second piece begins at 22.5 and ends at 30, where the loop below stops.
    const Held first = Span("\u00A0\u00A0\u00A0", {}, style), second = Span("\u00A0", {}, style);
    return Text(Span("", {first, second}, style), {.direction = TextDirection::kLtr});
  });
  const auto drawn = window.Draw();
  int line_height = 0;
  for (int y = 0; y < 30; ++y) {
    // Counts the rows with ink in the first column; the other columns must look the same, so a
    // seam at 22 would differ.
    line_height += drawn->At(0, y) != 0xFFFFFFFF;
    for (int x = 1; x < 30; ++x) EXPECT_EQ(drawn->At(x, y), drawn->At(0, y)) << x << ", " << y;
  }
  // Without any line all columns would be equal too.
  EXPECT_GT(line_height, 0);
}

TEST_F(ShownText, WhatDoesNotFitEndsInDots) {
  const auto show = [&](TextOverflow overflow) {
    Show([&] {
      return Text(Span("aaaaaaaaaa bbbbbbbbbb cccccccccc"),
                  {.direction = TextDirection::kLtr, .overflow = overflow, .max_lines = 2});
    });
    // The first line is full, and there is no third one.
    EXPECT_TRUE(Has(9, 0));
    EXPECT_FALSE(Has(0, 2));
    return window.Draw();
  };
  const auto cut = show(TextOverflow::kClip), dots = show(TextOverflow::kEllipsis);
  // Three dots, with white between them, at the end of the second line.
  int dot_count = 0;
  bool was_white = true;
  for (int x = 70; x < 100; ++x) {
    bool is_white = true, differs = false;
    for (int y = 30; y < 60; ++y) {
      is_white &= dots->At(x, y) == 0xFFFFFFFF;
      differs |= dots->At(x, y) != cut->At(x, y);
    }
    // A dot begins where a column with ink follows a white one. It must also differ from the
    // clipped picture, or the letters that both have would count.
    dot_count += was_white && !is_white && differs;
    was_white = is_white;
  }
  EXPECT_EQ(3, dot_count);
}

TEST_F(ShownText, WordsThatGoMayBePaintedOnceMore) {
  Show([&] { return Text(Span("aa"), {.direction = TextDirection::kLtr, .user_select = true}); });
  // The text loses its span but isn't told yet, so the next paint happens between the two steps.
  window.Call<Slot::kAdoptChild>(text, Dart_Null());
  window.Call<Slot::kMarkRenderObjectNeedsPaint>(text);
  window.Settle();
  window.Call<Slot::kNotifyTextChanged>(text, true);
  window.Settle();
  EXPECT_FALSE(Has(0));
}

// Words aren't seen as long as their font may still come in time, wherever they stand.
TEST_F(ShownText, WaitsForItsFont) {
  TextStyle late = Mono();
  late.font_families.insert(late.font_families.begin(), "A late font");
  Show([&] {
    // Only the inner words name the late font: letters 0 and 1 are seen throughout, 2 and 3 have
    // to wait.
    const Held inner = Span("bb", {}, late);
    return Text(Span("aa", {inner}), {.direction = TextDirection::kLtr});
  });
  // Nobody has asked for the font yet, so the next family is used at once.
  EXPECT_TRUE(Has(0) && Has(2));
  const std::vector<std::string> sources{"late.woff2"};
  const auto load = [&](int32_t limit_ms) {
    window.Call<Slot::kLoadFontFace>(Utf8("A late font"), Strings(sources), limit_ms, 1);
    return window.resources_asked.back();
  };
  // This limit doesn't run out during the test, so only an answer can end the wait.
  const int32_t slow = load(100'000);
  window.Frame();
  EXPECT_TRUE(Has(0));
  EXPECT_FALSE(Has(2) || Has(3));
  // Null says that the file didn't come, which ends the wait before its limit.
  window.Call<Slot::kDeliverResource>(slow, Dart_Null());
  window.Frame();
  EXPECT_TRUE(Has(2));

  const int32_t late_one = load(1);
  window.Pass(std::chrono::milliseconds(2));
  window.Frame();
  EXPECT_TRUE(Has(2));  // in the next family
  const Size before = Measure(text, 100);
  window.Call<Slot::kDeliverResource>(late_one, FontBytes());
  window.RunTasks();
  // The font is still taken after its limit: "bb" grows from 20 points to 40, the whole text from
  // 40 to 60.
  EXPECT_GT(Measure(text, 100).width, before.width);
}

TEST_F(TextTest, FontsOfPagesArriveLater) {
  TextStyle style = Mono();
  style.font_families.insert(style.font_families.begin(), "Blocks of the page");
  const Held text = Text(Span("ab", {}, style));
  EXPECT_EQ(Measure(text, 100).width, 20);

  const std::vector<std::string> sources{"missing.ttf", "blocks.woff2"};
  const auto load = [&](int32_t tag) {
    window.Call<Slot::kLoadFontFace>(Utf8("Blocks of the page"), Strings(sources), 100, tag);
  };
  load(-1);
  load(-1);
  // The second call names the same face and asks for nothing new.
  ASSERT_EQ(window.resources_asked.size(), 1u);  // a sheet names it again and again
  window.Call<Slot::kDeliverResource>(window.resources_asked[0], Dart_Null());
  // The first source failed, so the next one in the list is asked for.
  ASSERT_EQ(window.resources_asked.size(), 2u);
  window.Call<Slot::kDeliverResource>(window.resources_asked[1], FontBytes());
  window.RunTasks();
  // This text was never put on the page and is told by hand.
  window.Call<Slot::kNotifyTextChanged>(text, false);
  EXPECT_EQ(Measure(text, 100).width, 40);
  // Nothing is reported for the tag -1, unlike the 7 below.
  EXPECT_TRUE(window.fonts_done.empty());

  load(7);
  // Three bytes are no font, so this source fails like a missing one and the next is asked for.
  // When that fails too, tag 7 is reported once, with 0.
  window.Call<Slot::kDeliverResource>(window.resources_asked[2], FontBytes(3));
  window.RunTasks();
  window.Call<Slot::kDeliverResource>(window.resources_asked[3], Dart_Null());
  EXPECT_EQ(window.fonts_done, (std::vector<std::pair<int32_t, int32_t>>{{7, 0}}));
}

}  // namespace
}  // namespace host
