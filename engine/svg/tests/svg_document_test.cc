/*
 * Parses small SVG texts and checks their sizes, the pixels drawn from them, or that they are
 * refused. Root wraps attributes and content in an svg element, Parse makes the document and Draw
 * a bitmap, whose pixels are compared with opaque red or with 0 for an untouched one. Where
 * drawing is expected to fail, a test calls the document's own Draw, because the helper here
 * counts a missing bitmap as a failure.
 */
#include "engine/svg/svg_document.h"

#include <gtest/gtest.h>

#include <fstream>
#include <string_view>
#include <thread>
#include <vector>

#include "tarnwell/base/tests/temporary_folder.h"

namespace engine {
namespace {

using Size = SvgDocument::Size;

std::unique_ptr<SvgDocument> Parse(std::string_view text) {
  return SvgDocument::Parse({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
}

std::string Root(const std::string& attributes, const std::string& content = "") {
  return "<svg xmlns='http://www.w3.org/2000/svg' xmlns:xlink='http://www.w3.org/1999/xlink' " +
         attributes + ">" + content + "</svg>";
}

std::shared_ptr<Bitmap> Draw(SvgDocument& document, int width, int height, double x_scale,
                             double y_scale) {
  std::string error;
  const auto bitmap = document.Draw(width, height, x_scale, y_scale, error);
  EXPECT_TRUE(bitmap) << error;
  return bitmap;
}

constexpr uint32_t kRed = 0xffff0000;

TEST(SvgDocument, HasTheSizeOfItsRoot) {
  // An inch is 90 units here, and 72 points are an inch, so the second case gives 90 both ways. A
  // length in percent, or one that is left out, gives 0.
  const struct {
    const char* attributes;
    Size size;
    std::optional<Size> view_box;
  } cases[] = {
      {"width='100' height='50'", {100, 50}, {}},
      {"width='1in' height='72pt'", {90, 90}, {}},
      {"viewBox='0 0 24 12'", {0, 0}, Size{24, 12}},
      {"width='50%' height='10'", {0, 10}, {}},
      {"width='10' height='20' viewBox='1 1 5 6'", {10, 20}, Size{5, 6}},
  };
  for (const auto& [attributes, size, view_box] : cases) {
    const auto document = Parse(Root(attributes));
    ASSERT_TRUE(document) << attributes;
    EXPECT_EQ(document->size(), size) << attributes;
    EXPECT_EQ(document->view_box_size(), view_box) << attributes;
  }
}

TEST(SvgDocument, IsDrawnScaled) {
  const auto document =
      Parse(Root("width='4' height='2'", "<rect x='1' width='1' height='1' fill='red'/>"));
  const auto bitmap = Draw(*document, 8, 6, 2, 3);
  for (int y = 0; y < 6; ++y) {
    for (int x = 0; x < 8; ++x) {
      // The square from 1 to 2 is doubled across to columns 2 and 3, and tripled down to rows 0 to
      // 2. With unequal scales, swapped axes would show.
      EXPECT_EQ(bitmap->At(x, y), x >= 2 && x < 4 && y < 3 ? kRed : 0) << x << ' ' << y;
    }
  }
}

TEST(SvgDocument, MayBeLongerThanCairoTakes) {
  const auto document = Parse(Root("width='4' height='1'", "<path d='M3 0h1v1h-1z' fill='red'/>"));
  // Cairo's images end at 32,767 pixels a side. At 20,000 pixels a unit the path begins at 3 *
  // 20,000 = 60,000, so the pixels on both sides of that edge and one in the last column are
  // checked.
  const auto bitmap = Draw(*document, 80'000, 2, 20'000, 2);
  EXPECT_EQ(bitmap->At(59'999, 0), 0u);
  EXPECT_EQ(bitmap->At(60'000, 0), kRed);
  EXPECT_EQ(bitmap->At(79'999, 1), kRed);
}

TEST(SvgDocument, GivesUpWhenItTakesTooLong) {
  const auto document =
      Parse(Root("width='100' height='100'",
                 "<filter id='f'><feTurbulence baseFrequency='.1' numOctaves='300'/></filter>"
                 "<rect width='100' height='100' filter='url(#f)'/>"));
  std::string error;
  EXPECT_FALSE(document->Draw(100, 100, 1, 1, error, std::chrono::milliseconds(0)));
  EXPECT_EQ(error, "it takes too long to draw");
  // The same document draws once it has time, so giving up leaves nothing behind that spoils the
  // next drawing.
  EXPECT_TRUE(document->Draw(100, 100, 1, 1, error, std::chrono::hours(1))) << error;
}

TEST(SvgDocument, HarmsNoOther) {
  const auto repeated = [](int count, std::string_view text) {
    std::string all;
    for (int i = 0; i < count; ++i) all += text;
    return all;
  };
  const std::string rect = "<rect width='9' height='9' fill='red'/>";
  const auto good = Parse(Root("width='9' height='9'", rect));
  for (const std::string& content : {
           // An assertion of librsvg fails.
           "<filter id='f'><feFlood width='0'/><feTile/></filter><g filter='url(#f)'>" + rect +
               "</g>",
           // The stack isn't deep enough, while it is read.
           "<style>" + repeated(30'000, ":not(") + "a" + repeated(30'000, ")") + "{}</style>",
           // Each group takes 36 MB.
           repeated(200, "<g opacity='.5'>") + rect + repeated(200, "</g>"),
       }) {
    std::string error;
    const auto bad = Parse(Root("width='9' height='9'", content));
    // Failing to parse counts as much as failing to draw. A layer of 3000 by 3000 pixels with 4
    // bytes each takes the 36 MB named above.
    EXPECT_FALSE(bad && bad->Draw(3000, 3000, 333, 333, error)) << content.substr(0, 99);
    // The good document was parsed before the loop and must still draw after each failure. The
    // message is cut because one of the texts has over 150,000 characters.
    EXPECT_EQ(Draw(*good, 9, 9, 1, 1)->At(8, 8), kRed) << content.substr(0, 99);
  }
}

TEST(SvgDocument, IsDrawnBesideOthers) {
  std::vector<std::thread> threads;
  for (int number = 1; number < 5; ++number) {
    threads.emplace_back([number] {
      const std::string width = std::to_string(number);
      const auto document = Parse(
          Root("width='9' height='1'", "<rect width='" + width + "' height='1' fill='red'/>"));
      for (int i = 0; i < 50; ++i) {
        const auto bitmap = Draw(*document, 9, 1, 1, 1);
        // Each thread has a red bar of its own width, so a bitmap mixed up with another thread's
        // would have its edge elsewhere.
        EXPECT_EQ(bitmap->At(number - 1, 0), kRed);
        EXPECT_EQ(bitmap->At(number, 0), 0u);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

TEST(SvgDocument, FillsTheContainer) {
  const auto document = Parse(Root("viewBox='0 0 2 2'", "<path d='M0 0h1v2h-1z' fill='red'/>"));
  EXPECT_EQ(Draw(*document, 4, 4, 1, 1)->At(0, 0), 0u);
  // With 4 by 4 pixels to fill, the view box of 2 by 2 is doubled: the path, one unit wide, covers
  // columns 0 and 1.
  document->set_container_size({4, 4});
  const auto bitmap = Draw(*document, 4, 4, 1, 1);
  EXPECT_EQ(bitmap->At(1, 3), kRed);
  EXPECT_EQ(bitmap->At(2, 0), 0u);
}

TEST(SvgDocument, IsNothingElse) {
  for (const std::string text : {"", "text", "<html/>", "<g xmlns='http://www.w3.org/2000/svg'/>",
                                 "<svg xmlns='http://www.w3.org/2000/svg'>", "\x1f\x8b"}) {
    EXPECT_FALSE(Parse(text)) << text;
  }
}

TEST(SvgDocument, LoadsNothingFromOutside) {
  const tarnwell::base::TemporaryFolder folder;
  const std::string path = folder.path() + "/outside.svg";
  // The stream is a temporary, so the file is written and closed at the end of this statement,
  // before a document refers to it.
  std::ofstream(path) << Root("width='4' height='4'", "<rect width='4' height='4' fill='red'/>");
  for (const std::string& content :
       {"<image width='4' height='4' xlink:href='file://" + path + "'/>",
        "<image width='4' height='4' xlink:href='" + path + "'/>",
        "<use xlink:href='" + path + "#a'/>",
        "<xi:include xmlns:xi='http://www.w3.org/2001/XInclude' href='file://" + path + "'/>"}) {
    const auto document = Parse(Root("width='4' height='4'", content));
    // A reference to the outside doesn't make the document invalid: it parses and draws, just
    // without what is referred to.
    ASSERT_TRUE(document) << content;
    EXPECT_EQ(Draw(*document, 4, 4, 1, 1)->At(1, 1), 0u) << content;
  }
}

}  // namespace
}  // namespace engine
