/*
 * Compares drawings pixel by pixel, or by where their ink lies. A list drawn as a whole is the
 * measure for the same list drawn in parts, in turns or by several threads; shared helpers record
 * it, put parts together and give the largest difference. Other tests measure glyphs by their
 * alpha, or hand the painter images, fonts and parts that it can't take as they are. The glyph
 * tests read fonts of the system, which have to be installed.
 */
#include "engine/raster/raster.h"

#include <fstream>
#include <iterator>
#include <mutex>
#include <thread>

#include "engine/raster/tests/picture.h"

namespace engine {
namespace {

// Goes by the size of `a`, so `b` has to be at least as large. Channels are compared one by one:
// 0xFF000000 and 0xFF000100 differ by 1, not by 256.
int LargestDifference(const Bitmap& a, const Bitmap& b) {
  int largest = 0;
  for (int y = 0; y < a.height(); ++y) {
    for (int x = 0; x < a.width(); ++x) {
      for (int shift = 0; shift < 32; shift += 8) {
        largest = std::max(largest, std::abs(static_cast<int>(a.At(x, y) >> shift & 0xFF) -
                                             static_cast<int>(b.At(x, y) >> shift & 0xFF)));
      }
    }
  }
  return largest;
}

// Everything that looks beyond the pixel it draws.
void DrawFarSighted(DisplayListBuilder& builder) {
  builder.DrawColor(kWhite, DlBlendMode::kSrc);
  DlPaint rainbow;
  rainbow.shader = std::make_shared<const DlShader>(
      DlShader{LinearGradient{{0, 0}, {300, 200}, {{kRed, kGreen, kBlue}, {}}}, {}});
  builder.DrawRRect(RRect::FromRadius({20, 20, 280, 100}, 30), rainbow);
  DlPaint shadow;
  for (const float sigma : {11, 30}) {
    shadow.mask_blur.sigma = sigma;
    builder.DrawRRect(RRect::FromRadius({60, 60, 180, 180}, 10), shadow);
  }
  builder.SaveLayer(std::nullopt, {.image_filter = ImageFilter::Make(ImageFilter::Blur{6, 6})});
  builder.DrawRect({150, 90, 250, 170}, DlPaint::Fill(kRed));
  builder.Restore();
  // This clip isn't restored here, so it also cuts whatever a caller adds to the builder
  // afterwards.
  builder.ClipRRect(RRect::FromRadius({30, 40, 270, 160}, 40));
  builder.SaveLayer(std::nullopt, {},
                    ImageFilter::Make(ImageFilter::Blur{5, 5, DlTileMode::kClamp}));
  builder.DrawColor(0x40FFFFFF, DlBlendMode::kSrcOver);
  builder.Restore();
}

// Between the picture drawn as a whole and its parts put together.
int DifferenceOfParts(DisplayListBuilder& builder) {
  const auto list = builder.Build();
  const IRect picture{0, 0, 300, 200};
  const auto whole = DrawToBitmap(*list, 300, 200);
  const auto together = Bitmap::Allocate(300, 200);
  SurfaceContext context(70);
  // The steps match the size of the context. They give 5 by 3 parts, of which the last column is
  // 300 - 280 = 20 wide and the last row 200 - 140 = 60 high.
  for (int top = 0; top < 200; top += 70) {
    for (int left = 0; left < 300; left += 70) {
      const IRect part = IRect{left, top, left + 70, top + 70}.Intersect(picture);
      const auto bitmap = context.Draw(*list, part, picture);
      for (int y = part.top; y < part.bottom; ++y) {
        std::copy_n(bitmap->Row(y - top).begin(), part.Width(), &together->Row(y)[left]);
      }
    }
  }
  return LargestDifference(*whole, *together);
}

TEST(Raster, PartsMakeTheSamePictureAsTheWhole) {
  DisplayListBuilder builder;
  DrawFarSighted(builder);
  EXPECT_LE(DifferenceOfParts(builder), 2);
}

TEST(Raster, TurnsMakeTheSamePictureAsOneGo) {
  DisplayListBuilder builder;
  DrawFarSighted(builder);
  const auto list = builder.Build();
  const auto picture = Bitmap::Allocate(300, 200);
  DrawingInTurns drawing(PixelView::Of(*picture), {0, 0, 300, 200}, *list);
  // A yes to the question ends the turn. The count runs on between turns, so each turn hears a no
  // first and gets on before the yes. If all were drawn in one go, the comparison would say
  // nothing about turns, hence the check of their number.
  int questions = 0, turns = 1;
  while (!drawing.Continue([&] { return ++questions % 2 == 0; })) ++turns;
  EXPECT_GT(turns, 5);
  EXPECT_EQ(LargestDifference(*picture, *DrawToBitmap(*list, 300, 200)), 0);
}

TEST(Raster, TheEndOfALayerMayWaitForTheNextTurn) {
  DisplayListBuilder builder;
  for (int i = 0; i < 3; ++i) builder.SaveLayer(std::nullopt, {});
  builder.DrawColor(kRed, DlBlendMode::kSrc);
  const auto list = builder.Build();  // ends the layers
  const auto picture = Bitmap::Allocate(10, 10);
  int questions = 0;
  DrawingInTurns(PixelView::Of(*picture), {0, 0, 10, 10}, *list).Continue([&] {
    ++questions;
    return false;
  });
  // Four recorded operations and the three ends that Build adds make 7 questions, one for each. As
  // the answer stays no, one turn goes through them all.
  EXPECT_EQ(questions, 7);
}

// Cairo rounds the place of an image for each part anew.
TEST(Raster, PartsOfScaledTilesMatch) {
  const auto image = Bitmap::Allocate(206, 93);
  // Neighbours are black and white, and an image pixel takes only 57.4 / 206, about 0.28, of a
  // picture pixel across, so a slight shift between parts would change colours. The edges of the
  // tiles, at 4.2, 61.6 and 119, don't fall on those of the parts, at 70 and 140.
  for (int y = 0; y < image->height(); ++y) {
    for (int x = 0; x < image->width(); ++x) image->Row(y)[x] = (x + y) % 2 ? kWhite : kBlack;
  }
  DlPaint tiles;
  tiles.shader = std::make_shared<const DlShader>(
      DlShader{ImageShader{DlImage::FromBitmap(image), DlTileMode::kRepeat, DlTileMode::kRepeat},
               Matrix::Affine(57.4 / 206, 0, 0, 36.6 / 93, 4.2, 17.4)});
  DisplayListBuilder builder;
  builder.DrawRect({0, 0, 300, 200}, tiles);
  EXPECT_EQ(DifferenceOfParts(builder), 0);
}

TEST(Raster, EdgesMayBeLongerThanCairoTakes) {
  const int length = 40000;
  const auto strip = Bitmap::Allocate(length, 1);
  for (int x = 0; x < length; ++x) strip->Row(0)[x] = x < length / 2 ? kRed : kBlue;
  const auto image = DlImage::FromBitmap(strip);
  const auto picture = Drawn(length, 2, [&](DisplayListBuilder& builder) {
    builder.DrawImage(image, {0, 0}, ImageQuality::kNearest, {});
    // All of it on the first hundred pixels, and its middle on the last two.
    builder.DrawImageRect(image, {0, 0, 40000, 1}, {0, 1, 100, 2}, ImageQuality::kNearest, {});
    builder.DrawImageRect(image, {19999, 0, 20001, 1}, {39998, 1, 40000, 2}, ImageQuality::kNearest,
                          {});
  });
  // In row 1, each of the first 100 pixels stands for 400 of the image: 10 falls on 4000, which is
  // red, and 90 on 36000, which is blue. Pixels 39998 and 39999 show 19999 and 20000, the last red
  // one and the first blue one. The places with 0 lie just outside these two images.
  const struct {
    int x, y;
    uint32_t color;
  } places[] = {{0, 0, kRed},      {16384, 0, kRed}, {19999, 0, kRed}, {20000, 0, kBlue},
                {39999, 0, kBlue}, {10, 1, kRed},    {90, 1, kBlue},   {100, 1, 0},
                {39997, 1, 0},     {39998, 1, kRed}, {39999, 1, kBlue}};
  for (const auto& place : places) {
    EXPECT_EQ(picture->At(place.x, place.y), place.color) << place.x << ", " << place.y;
  }
}

// Asked for its pixels, it does something else.
struct Trap final : DlImage {
  explicit Trap(std::function<void()> spring) : spring(std::move(spring)) {}
  int width() const override { return 1; }
  int height() const override { return 1; }
  // Runs `spring` in the middle of a drawing, when the painter fetches the image, and then hands
  // it null instead of pixels.
  std::shared_ptr<const Bitmap> Pixels() const override {
    spring();
    return nullptr;
  }
  const std::function<void()> spring;
};

TEST(SurfaceContext, SaysWhenItCannotDraw) {
  DisplayListBuilder builder;
  builder.DrawColor(kRed, DlBlendMode::kSrc);
  const auto list = builder.Build();
  const IRect picture{0, 0, 100, 100};
  SurfaceContext context(50);
  // A bitmap starts at the corner of its part, so its pixel 39, 39 is 99, 99 of the picture. This
  // part is 40 wide and fits into 50; the next, 51 wide, doesn't, and an empty one gives no bitmap
  // either.
  EXPECT_EQ(context.Draw(*list, {60, 60, 100, 100}, picture)->At(39, 39), kRed);
  EXPECT_FALSE(context.Draw(*list, {0, 0, 51, 1}, picture));
  EXPECT_FALSE(context.Draw(*list, {}, picture));
  // The context is given up during its own drawing. The result has to be null even though a
  // DrawColor follows, and the context stays lost: the last Draw gets the list that worked before.
  builder.DrawImage(std::make_shared<const Trap>([&] { context.Abandon(); }), {0, 0},
                    ImageQuality::kNearest, {});
  builder.DrawColor(kRed, DlBlendMode::kSrc);
  EXPECT_FALSE(context.Draw(*builder.Build(), {0, 0, 1, 1}, picture));
  EXPECT_FALSE(context.MakeCurrent());
  EXPECT_FALSE(context.Draw(*list, {0, 0, 1, 1}, picture));
}

// The shared vector goes along with the span, which doesn't own the bytes it points to. A file
// that can't be opened reads as no bytes, without an error here.
std::shared_ptr<const Typeface> OpenFont(const char* name) {
  std::ifstream file(std::string("/usr/share/fonts/truetype/noto/") + name, std::ios::binary);
  const auto bytes = std::make_shared<std::vector<uint8_t>>(std::istreambuf_iterator<char>(file),
                                                            std::istreambuf_iterator<char>());
  return std::make_shared<const Typeface>(bytes, std::span<const uint8_t>(*bytes));
}

// Where there is ink.
IRect InkOf(const Bitmap& bitmap) {
  // Starts inside out, so that the first pixel with ink sets all four edges: one at 5, 7 gives {5,
  // 7, 6, 8}, with right and bottom just behind it. Without ink it stays inside out. Alpha below
  // 64, a quarter, doesn't count.
  IRect ink{bitmap.width(), bitmap.height(), 0, 0};
  for (int y = 0; y < bitmap.height(); ++y) {
    for (int x = 0; x < bitmap.width(); ++x) {
      if (bitmap.At(x, y) >> 24 < 64) continue;
      ink = {std::min(ink.left, x), std::min(ink.top, y), std::max(ink.right, x + 1),
             std::max(ink.bottom, y + 1)};
    }
  }
  return ink;
}

TEST(Glyphs, StandOnTheirBaseline) {
  const auto sans = OpenFont("NotoSans-Regular.ttf");
  constexpr uint32_t kCapitalH = 43;  // in this font: 0.74 em wide, 0.71 em high
  const auto run = std::make_shared<const GlyphRun>(
      GlyphRun{.typeface = sans, .font_size = 50, .glyphs = {{kCapitalH, {5, 0}}}});
  const auto ink = [&](const DlPaint& paint, double scale = 1) {
    return InkOf(*Drawn(200, 200, [&](DisplayListBuilder& builder) {
      builder.Scale(scale, scale);
      builder.DrawGlyphs(run, {10, 60}, paint);
    }));
  };
  const IRect plain = ink({});
  // The origin and the glyph's offset add up: left is 10 + 5 and the letter's own margin of 0.098
  // * 50 = 4.9, so 19.9, and top is 60 - 35.7 = 24.3.
  EXPECT_EQ(plain.bottom, 60);
  EXPECT_NEAR(plain.top, 60 - 0.714 * 50, 1);
  EXPECT_NEAR(plain.left, 15 + 0.098 * 50, 1);
  const IRect twice = ink({}, 2);
  EXPECT_NEAR(twice.Height(), 2 * plain.Height(), 1);
  EXPECT_NEAR(twice.bottom, 120, 1);
  const IRect outline = ink(DlPaint::Stroke(kBlack, 4));
  EXPECT_NEAR(outline.bottom, 62, 1);
  DlPaint soft;
  soft.mask_blur.sigma = 2;
  // The blur reaches further, but little more than a pixel below the baseline it is under a
  // quarter of full alpha, where InkOf stops counting.
  EXPECT_NEAR(ink(soft).bottom, 61, 1);
}

// Letters stand where they were put, not on the nearest pixel.
TEST(Glyphs, MoveByPartsOfAPixel) {
  const auto sans = OpenFont("NotoSans-Regular.ttf");
  // The mean column, weighted by alpha, moves by fractions although pixels can't. Without ink it
  // is 0 / 0, a NaN, and the expectations fail.
  const auto middle = [&](float x) {
    const auto run = std::make_shared<const GlyphRun>(
        GlyphRun{.typeface = sans, .font_size = 14, .glyphs = {{43, {x, 0}}}});
    const auto picture = Drawn(30, 20, [&](DisplayListBuilder& builder) {
      builder.Translate(0.25, 0);
      builder.DrawGlyphs(run, {0, 15}, {});
    });
    double ink = 0, moment = 0;
    for (int y = 0; y < 20; ++y) {
      for (int column = 0; column < 30; ++column) {
        ink += picture->At(column, y) >> 24;
        moment += column * static_cast<double>(picture->At(column, y) >> 24);
      }
    }
    return moment / ink;
  };
  const double start = middle(3);
  for (const float moved : {0.25f, 0.5f, 0.75f, 1.0f, -0.5f}) {
    EXPECT_NEAR(middle(3 + moved) - start, moved, 0.06) << moved;
  }
}

TEST(Glyphs, EmojiKeepTheirColorsAndFade) {
  const auto emoji = OpenFont("NotoColorEmoji.ttf");
  const auto run = std::make_shared<const GlyphRun>(
      GlyphRun{.typeface = emoji, .font_size = 40, .glyphs = {{1000, {0, 0}}}});
  const auto draw = [&](uint32_t color) {
    return Drawn(60, 60, [&](DisplayListBuilder& builder) {
      builder.DrawGlyphs(run, {5, 45}, DlPaint::Fill(color));
    });
  };
  const auto full = draw(kBlack), faded = draw(0x80000000);
  uint32_t colors = 0, highest_alpha = 0;
  for (int y = 0; y < 60; ++y) {
    for (int x = 0; x < 60; ++x) {
      // Gathers the bits of all pixels. A glyph filled with the paint's black would leave no
      // colour here.
      colors |= full->At(x, y);
      highest_alpha = std::max(highest_alpha, faded->At(x, y) >> 24);
    }
  }
  EXPECT_GT(colors & 0xFFFFFF, 0x808080u);
  EXPECT_NEAR(highest_alpha, 128, 1);
}

// A font that claims more than it has, or isn't one, must not blank what comes after.
TEST(Glyphs, BrokenFontsLeaveTheRestAlone) {
  const auto sans = OpenFont("NotoSans-Regular.ttf");
  auto damaged = std::make_shared<std::vector<uint8_t>>(sans->bytes().begin(), sans->bytes().end());
  std::fill(damaged->begin() + damaged->size() / 4, damaged->end(), uint8_t{0xFF});
  auto noise = std::make_shared<std::vector<uint8_t>>(1000, uint8_t{7});
  // One byte in its index leads glyph 20 to what isn't a picture. cairo alone would try for
  // minutes.
  const auto emoji = OpenFont("NotoColorEmoji.ttf");
  auto misled =
      std::make_shared<std::vector<uint8_t>>(emoji->bytes().begin(), emoji->bytes().end());
  constexpr std::string_view kIndex = "CBLC";
  const auto entry = std::ranges::search(*misled, kIndex).begin();
  // In the font's table directory, an entry has four bytes of tag, four of checksum, and then the
  // offset of the table, highest byte first.
  const size_t index = entry[8] << 24 | entry[9] << 16 | entry[10] << 8 | entry[11];
  // std::exchange gives back the old byte, so this also checks that the installed font has the
  // layout that 154 counts on.
  ASSERT_EQ(std::exchange(misled->at(index + 154), 245), 52);

  std::vector<std::shared_ptr<const Typeface>> faces = {sans};
  for (const auto& bytes : {damaged, noise, misled}) {
    faces.push_back(std::make_shared<const Typeface>(bytes, std::span<const uint8_t>(*bytes)));
  }
  const auto picture = Drawn(4, 1, [&](DisplayListBuilder& builder) {
    for (const auto& face : faces) {
      GlyphRun run{.typeface = face, .font_size = 20};
      for (const uint32_t glyph : {20u, 40u, 500u, 3000u, 70000u, 0xFFFFFFFFu}) {
        run.glyphs.push_back({glyph, {1000, 1000}});
      }
      run.glyphs.push_back({41, {std::nanf(""), 0}});
      builder.DrawGlyphs(std::make_shared<const GlyphRun>(run), {0, -500}, {});
      for (const float size : {1e9f, 1e-9f, -1.0f}) {
        // Each recorded run is a copy, so the new size changes only what is drawn next.
        run.font_size = size;
        builder.DrawGlyphs(std::make_shared<const GlyphRun>(run), {0, -500}, {});
      }
    }
    // Covers all four pixels whatever came before, unless an error has stuck in cairo, which would
    // then ignore this call too.
    builder.DrawColor(kGreen, DlBlendMode::kSrc);
  });
  EXPECT_EQ(ToText(*picture), "\nGGGG");
}

// Several threads draw the same list with the same fonts and images.
TEST(Raster, ThreadsMayShareWhatTheyDraw) {
  const auto sans = OpenFont("NotoSans-Regular.ttf");
  GlyphRun run{.typeface = sans, .font_size = 20};
  for (uint32_t n = 0; n < 20; ++n) run.glyphs.push_back({36 + n, {n * 12.0f, 0}});
  const auto bitmap = Bitmap::Allocate(64, 64);
  DisplayListBuilder builder;
  DrawFarSighted(builder);
  builder.DrawGlyphs(std::make_shared<const GlyphRun>(run), {10, 50}, {});
  builder.DrawImageRect(DlImage::FromBitmap(bitmap), {0, 0, 64, 64}, {0, 0, 9, 9},
                        ImageQuality::kSmallerCopies, {});
  const auto list = builder.Build();
  const auto expected = DrawToBitmap(*list, 300, 200);
  std::mutex opening;  // cairo mixes up the locks of fonts that several threads open at once.
  // Declared last, so that its destructor joins the threads before the mutex, the expected picture
  // and the list go.
  std::vector<std::jthread> threads;
  for (int n = 0; n < 4; ++n) {
    threads.emplace_back([&] {
      std::unique_lock lock(opening);
      // The pixels are dropped: this drawing is there to open the fonts while the lock keeps other
      // threads out. The three rounds after it run side by side.
      DrawToBitmap(*list, 300, 200);
      lock.unlock();
      for (int round = 0; round < 3; ++round) {
        EXPECT_EQ(LargestDifference(*DrawToBitmap(*list, 300, 200), *expected), 0);
      }
    });
  }
}

}  // namespace
}  // namespace engine
