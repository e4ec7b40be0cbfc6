// paint_card FILE.png: draws a card with everything that pages are made of, to be looked at.

#include <cmath>
#include <cstdio>
#include <fstream>
#include <memory>
#include <string_view>

#include "engine/codec/image_encoder.h"
#include "engine/raster/raster.h"
#include "engine/text/paragraph_builder.h"

namespace engine {
namespace {

constexpr int kWidth = 640, kHeight = 300;
// Left, top, right and bottom: a card of 560 by 216. The photo and the text are placed from its
// edges, and the 48 pixels below it leave room for the shadow.
constexpr Rect kCard{40, 36, 600, 252};

// Rings in two colours, as stands in for a photo.
std::shared_ptr<const DlImage> MakeImage() {
  constexpr int kEdge = 256;
  const auto bitmap = Bitmap::Allocate(kEdge, kEdge);
  for (int y = 0; y < kEdge; ++y) {
    for (int x = 0; x < kEdge; ++x) {
      // Distance from (90, 170) in steps of 48, the first half of each being ring: 50 leaves 2 and
      // is ring, 30 isn't.
      const bool is_ring = std::fmod(std::hypot(x - 90, y - 170), 48) < 24;
      // Adds 0 to 63 to the lowest byte as y grows. Even 0x95 + 63 is 212, so nothing carries into
      // the next channel.
      bitmap->Row(y)[x] = (is_ring ? 0xFFE8A33D : 0xFF2E6F95) + (y / 4);
    }
  }
  return DlImage::FromBitmap(bitmap);
}

void DrawBox(DisplayListBuilder& canvas) {
  const RRect card = RRect::FromRadius(kCard, 24);
  DlPaint shadow = DlPaint::Fill(0x60000000);
  shadow.mask_blur.sigma = 12;
  // Drawn before the card, which covers all but what sticks out around it.
  canvas.DrawRRect(RRect::FromRadius(kCard.Shift({0, 10}), 24), shadow);

  const LinearGradient fade{
      {kCard.left, kCard.top}, {kCard.right, kCard.bottom}, {{0xFFFFFFFF, 0xFFDCE9F7}, {}}};
  DlPaint ground;
  ground.shader = std::make_shared<const DlShader>(DlShader{fade, {}});
  canvas.DrawRRect(card, ground);
  canvas.DrawRRect(card, DlPaint::Stroke(0xFF9DB4CC, 2));
}

void DrawPhoto(DisplayListBuilder& canvas) {
  // From 68 to 208 across and 74 to 214 down, which leaves 38 above and below within the card.
  const Rect frame = Rect::FromSize(kCard.left + 28, kCard.top + 38, 140, 140);
  // Keeps the rounded clip to the photo; without the restore the text would be cut by it too.
  canvas.Save();
  canvas.ClipRRect(RRect::FromRadius(frame, 16));
  canvas.DrawImageRect(MakeImage(), {0, 0, 256, 256}, frame, ImageQuality::kSmallerCopies, {});
  canvas.Restore();
}

void DrawLines(DisplayListBuilder& canvas) {
  const struct {
    std::u16string_view text;
    float size;
    int weight;
    uint32_t color;
  } kLines[] = {
      {u"Card 卡片 بطاقة 🎉", 32, 6, 0xFF1B2A3A},
      {u"Tea 茶 and coffee 咖啡 شاي وقهوة", 22, 3, 0xFF42566B},
      {u"Open daily 每天营业 مفتوح يوميا from eight in the morning until late", 22, 3, 0xFF42566B},
  };
  const auto fonts = std::make_shared<FontCollection>();
  // Starts at 236, 28 to the right of the photo, and is 336 wide, up to 28 from the card's right
  // edge.
  const float left = kCard.left + 196, width = kCard.right - 28 - left;
  float top = kCard.top + 38;
  for (const auto& [text, size, weight, color] : kLines) {
    TextStyle style;
    style.font = {.weight = weight, .locale = "zh-Hans"};
    style.font_size = size;
    style.color = color;
    // Text too long for the width ends in an ellipsis instead of going on in a second line.
    ParagraphBuilder builder({.max_lines = 1, .ellipsis = u"…", .text = style}, fonts);
    builder.AddText(text);
    const auto paragraph = builder.Build();
    paragraph->Layout(width);
    paragraph->Paint(canvas, {left, top});
    // The height is that of the layout just made, so lines of different sizes keep a gap of 6.
    top += paragraph->height() + 6;
  }
}

}  // namespace
}  // namespace engine

int main(int argc, char** argv) {
  using namespace engine;
  if (argc != 2) {
    std::fprintf(stderr, "Usage: paint_card FILE.png\n");
    return 2;
  }
  DisplayListBuilder canvas;
  canvas.DrawColor(0xFFF2F4F7, DlBlendMode::kSrc);
  DrawBox(canvas);
  DrawPhoto(canvas);
  DrawLines(canvas);
  const std::vector<uint8_t> png =
      EncodeImage(*DrawToBitmap(*canvas.Build(), kWidth, kHeight), ImageByteFormat::kPng);
  std::ofstream file(argv[1], std::ios::binary);
  file.write(reinterpret_cast<const char*>(png.data()), png.size());
  // Closing writes out what is still buffered, so the stream is tested only afterwards. A failure
  // to open or write shows here as well, since the stream keeps its error state.
  if (file.close(), file) return 0;
  std::fprintf(stderr, "Can't write %s\n", argv[1]);
  return 1;
}
