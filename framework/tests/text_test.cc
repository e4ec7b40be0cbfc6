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
    return window.Call<Slot::kMeasureTextRenderObject>(text, Size(), Size{width, INFINITY});
  }

  Window window;
};

TEST_F(TextTest, IsAsLargeAsItsLines) {
  const Held span = Span("aaaa bbbb");
  const Held text = Text(span);
  EXPECT_EQ(Measure(text, INFINITY), (Size{90, 30}));
  EXPECT_EQ(Measure(text, 50), (Size{40, 60}));
  EXPECT_EQ(Measure(text, 90), (Size{90, 30}));
  window.Call<Slot::kUpdateTextMaxLines>(text, 1);
  EXPECT_EQ(Measure(text, 50), (Size{40, 30}));
  window.Call<Slot::kUpdateTextSoftWrap>(text, false);
  window.Call<Slot::kUpdateTextOverflow>(text, uint8_t{2});
  EXPECT_EQ(Measure(text, 50).height, 30);
  EXPECT_GT(Measure(text, 50).width, 40);

  window.Call<Slot::kUpdateTextSpanText>(span, Utf8("a"));
  window.Call<Slot::kNotifyTextChanged>(text, false);
  EXPECT_EQ(Measure(text, 50), (Size{10, 30}));
  const Held empty = Span("");
  EXPECT_EQ(Measure(Text(empty), 50), Size());
}

TEST_F(TextTest, SmallWordsDontMakeALineLower) {
  TextStyle small = Mono();
  small.font_size = 10;
  const Held words = Span("a", {}, small);
  const Held text = Text(Span("", {words}));
  EXPECT_EQ(Measure(text, 100), (Size{5, 30}));
  EXPECT_NEAR(window.Call<Slot::kGetTextDistanceToBaseline>(text, Size{5, 30}), 23.7, 0.1);
}

TEST_F(TextTest, BoxesFlowWithTheWords) {
  Element box(window);
  box.Width(20).Height(30);
  box.Mount();
  const Held widget_span(
      window.Call<Slot::kMountWidgetSpanRenderObject>(uint8_t{0}, Dart_Handle(box.object)));
  const Held before = Span("ab"), behind = Span("cd");
  const Held text = Text(Span("", {before, widget_span, behind}));
  EXPECT_EQ(Measure(text, INFINITY), (Size{60, 37}));
  box.Width(40);
  window.Call<Slot::kNotifyTextChanged>(text, false);
  EXPECT_EQ(Measure(text, INFINITY), (Size{80, 37}));
}

TEST_F(TextTest, FontsOfPagesArriveLater) {
  std::ifstream file("../engine/text/tests/fonts/blocks.woff2", std::ios::binary);
  const std::vector<uint8_t> font(std::istreambuf_iterator<char>(file), {});
  const auto bytes = [&](size_t count) {
    return Dart_NewExternalTypedData(kDartUint8, const_cast<uint8_t*>(font.data()),
                                     static_cast<intptr_t>(count));
  };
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
  ASSERT_EQ(window.resources_asked.size(), 1u);  // a sheet names it again and again
  window.Call<Slot::kDeliverResource>(window.resources_asked[0], Dart_Null());
  ASSERT_EQ(window.resources_asked.size(), 2u);
  window.Call<Slot::kDeliverResource>(window.resources_asked[1], bytes(font.size()));
  window.RunTasks();
  window.Call<Slot::kNotifyTextChanged>(text, false);
  EXPECT_EQ(Measure(text, 100).width, 40);
  EXPECT_TRUE(window.fonts_done.empty());

  load(7);
  window.Call<Slot::kDeliverResource>(window.resources_asked[2], bytes(3));
  window.RunTasks();
  window.Call<Slot::kDeliverResource>(window.resources_asked[3], Dart_Null());
  EXPECT_EQ(window.fonts_done, (std::vector<std::pair<int32_t, int32_t>>{{7, 0}}));
}

}  // namespace
}  // namespace host
