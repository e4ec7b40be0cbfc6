/*
 * Draws pictures and compares their pixels with known values or a formula. A test hands Drawn a
 * size and a function; the function records into a DisplayListBuilder, and the picture that comes
 * back is read either as text, a letter for a pixel, or pixel by pixel. Colours given to paints
 * keep their alpha apart, while expected pixels have it multiplied into the other channels, so
 * 0x80FF0000 is looked for as 0x80800000. The helpers for shaders and images at the top serve
 * several tests.
 */
#include <algorithm>
#include <cmath>
#include <ctime>
#include <limits>
#include <numbers>

#include "engine/raster/tests/picture.h"

namespace engine {
namespace {

constexpr float kInfinity = std::numeric_limits<float>::infinity();
constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();

// `matrix` takes the shader's coordinates to those of the drawing: a translation by 1 moves the
// pattern one to the right, a scale of 0.5 halves it. The rest of the paint stays at its defaults.
template <typename Kind>
DlPaint Shaded(Kind kind, const Matrix& matrix = {}) {
  return {.shader = std::make_shared<const DlShader>(DlShader{std::move(kind), matrix})};
}

// The pixels come row by row from the top and are copied as they are, so a colour that is partly
// transparent must already have its alpha multiplied in. Their number has to be a multiple of
// `width`, which can't be 0: the division drops what is left over.
std::shared_ptr<const DlImage> ImageOf(int width, std::initializer_list<uint32_t> pixels) {
  const int height = static_cast<int>(pixels.size()) / width;
  const auto bitmap = Bitmap::Allocate(width, height);
  for (int y = 0; y < height; ++y) {
    std::copy_n(pixels.begin() + y * width, width, bitmap->Row(y).begin());
  }
  return DlImage::FromBitmap(bitmap);
}

// Red, green above blue, white.
const std::shared_ptr<const DlImage> kFourColors = ImageOf(2, {kRed, kGreen, kBlue, kWhite});

TEST(Painter, DrawsExactPixels) {
  // Each row of a picture begins with a line break, so that the rows stand below each other both
  // here and in the message of a failure.
  struct {
    const char* what;
    Drawing draw;
    const char* picture;
  } const cases[] = {
      {"shapes lie on the pixels between their edges",
       [](auto& builder) {
         // Rectangles are left, top, right, bottom, the last two exclusive: this one fills columns
         // 1 to 3 of rows 1 and 2.
         builder.DrawRect({1, 1, 4, 3}, DlPaint::Fill(kRed));
         builder.DrawPath(Path::FromRect({4, 0, 5, 1}), DlPaint::Fill(kGreen));
       },
       "\n....G."
       "\n.RRR.."
       "\n.RRR.."
       "\n......"},
      {"a line is centred on its path, with its caps",
       [](auto& builder) {
         // A width of 2 reaches one pixel to each side of y = 1, so rows 0 and 1 are filled. The
         // default cap adds nothing to the length: columns 1 to 3 and no more.
         builder.DrawLine({1, 1}, {4, 1}, DlPaint::Stroke(kRed, 2));
         DlPaint dot = DlPaint::Stroke(kBlue, 2);
         // A point has no length, yet it must show as a square as wide as the stroke: around (1,
         // 3) that is columns 0 and 1 of rows 2 and 3.
         const Point points[] = {{1, 3}, {5, 3}};
         builder.DrawPoints(DisplayListBuilder::PointMode::kPoints, points, dot);
       },
       "\n.RRR.."
       "\n.RRR.."
       "\nBB..BB"
       "\nBB..BB"},
      {"a ring between two rectangles, under a scale that turns the axes",
       [](auto& builder) {
         // The scale acts first and the turn after it, so (x, y) becomes (x, -y) and then (y, x).
         // The ring of 4 by 5 therefore shows as 5 by 4, and its hole as 3 by 2.
         builder.Rotate(std::numbers::pi / 2);
         builder.Scale(1, -1);
         builder.DrawDRRect(RRect::FromRadius({0, 0, 4, 5}, 0), RRect::FromRadius({1, 1, 3, 4}, 0),
                            DlPaint::Fill(kBlack));
       },
       "\nKKKKK."
       "\nK...K."
       "\nK...K."
       "\nKKKKK."},
      {"clips: what is left, without a hole, until restored",
       [](auto& builder) {
         builder.Save();
         builder.ClipRect({0, 1, 5, kInfinity});
         // Cuts columns 1 and 2 of row 2 out of the clip before it, which already left out row 0
         // and column 5. The blue pixel at (5, 0) can only appear once Restore has lifted both.
         builder.ClipRect({1, 2, 3, 3}, DlClipOp::kDifference);
         builder.DrawColor(kRed, DlBlendMode::kSrcOver);
         builder.Restore();
         builder.DrawRect({5, 0, 6, 1}, DlPaint::Fill(kBlue));
       },
       "\n.....B"
       "\nRRRRR."
       "\nR..RR."
       "\nRRRRR."},
      {"nothing comes of a matrix that flattens, nor does anything after it suffer",
       [](auto& builder) {
         // The last two are no number and infinity. A layer, a clip and a stroke are tried under
         // each of them, as they may take other ways through the painter than a plain fill.
         for (const double scale : {0.0, 1e-30, std::nan(""), HUGE_VAL}) {
           builder.Save();
           builder.Scale(scale, 1);
           builder.DrawRect({-9, -9, 9, 9}, DlPaint::Fill(kRed));
           builder.SaveLayer(std::nullopt, {});
           builder.Scale(1, 1);
           builder.ClipRect({0, 0, 1, 1});
           builder.DrawRect({-9, -9, 9, 9}, DlPaint::Stroke(kRed, 3));
           // The first Restore ends the layer, the second takes back the scale. Were one of them
           // lost because nothing could be drawn, the green pixel at the end would be missing or
           // in the wrong place.
           builder.Restore();
           builder.Restore();
         }
         builder.DrawRect({0, 0, 1, 1}, DlPaint::Fill(kGreen));
       },
       "\nG....."
       "\n......"
       "\n......"
       "\n......"},
      {"floats of any kind",
       [](auto& builder) {
         // These three have a coordinate that is no number or infinite where a finite one is
         // needed, and must leave nothing behind. The two rectangles after them are only very
         // large, or endless in one direction, and must fill their row and column.
         builder.DrawRect({kNaN, 0, 6, 4}, DlPaint::Fill(kRed));
         builder.DrawCircle({kInfinity, 0}, 5, DlPaint::Fill(kRed));
         builder.DrawLine({0, 0}, {kNaN, 3}, DlPaint::Stroke(kRed, 1));
         builder.DrawRect({-1e30f, 1, 1e30f, 2}, DlPaint::Fill(kGreen));
         builder.DrawRect({2, -kInfinity, 3, kInfinity}, DlPaint::Fill(kBlue));
         // A pen this wide would cover the whole picture. The clip leaves it the one pixel at (5,
         // 3), which must be black.
         DlPaint pen = DlPaint::Stroke(kBlack, 1e30f);
         builder.Save();
         builder.ClipRect({5, 3, 6, 4});
         builder.DrawLine({0, 0}, {10, 10}, pen);
         builder.Restore();
       },
       "\n..B..."
       "\nGGBGGG"
       "\n..B..."
       "\n..B..K"},
      {"an image, a part of it enlarged, and what lies beyond its edges",
       [](auto& builder) {
         builder.DrawImage(kFourColors, {0, 0}, ImageQuality::kLinear, {});
         // The source is the right column, green above white. Two pixels grow to 2 by 4, so each
         // of them fills a block of 2 by 2.
         builder.DrawImageRect(kFourColors, {1, 0, 2, 2}, {2, 0, 4, 4}, ImageQuality::kNearest, {});
         // Only the pixel at (1, 1) of this source lies in the image. The scale is still taken
         // from the whole source, here 1, so white fills one pixel and the other three stay empty.
         builder.DrawImageRect(kFourColors, {1, 1, 3, 3}, {4, 0, 6, 2}, ImageQuality::kNearest, {});
         builder.DrawImageRect(kFourColors, {0, 0, 2, 2}, {4, 2, kNaN, 4}, ImageQuality::kLinear,
                               {});
       },
       "\nRGGGW."
       "\nBWGG.."
       "\n..WW.."
       "\n..WW.."},
      {"two areas masked by an image, one after the other",
       [](auto& builder) {
         const auto left_half = ImageOf(2, {kBlack, 0});
         builder.DrawColor(kRed, DlBlendMode::kSrc);
         for (const Point at : {Point{0, 0}, Point{3, 1}}) {
           // kDstIn keeps what is there in proportion to the alpha drawn on it: the black half of
           // the image keeps the red and the empty half removes it. Pixels outside the image's
           // destination must stay, or the second area would wipe out the first.
           builder.SetBlendMode(DlBlendMode::kDstIn);
           builder.DrawImageRect(left_half, {0, 0, 2, 1}, Rect{0, 0, 2, 2}.Shift(at),
                                 ImageQuality::kNearest);
           // With kDstIn still set, a colour without alpha clears the rectangle. It also remains
           // set when the second image is drawn, and the picture expects column 3 to stay red
           // there, so it must not fade the image.
           builder.SetColor(0);
           builder.DrawRect(Rect{0, 2, 2, 3}.Shift(at));
         }
       },
       "\nR.RRRR"
       "\nR.RR.R"
       "\n..RR.R"
       "\nRRR..R"},
      {"images as a pattern with a rule for each direction",
       [](auto& builder) {
         // Moved by 1, column 0 shows what lies at -1, which repeats as the green column.
         // Downwards the image is mirrored, so its rows come as 0, 1, 1, 0.
         builder.DrawPaint(Shaded(ImageShader{kFourColors, DlTileMode::kRepeat, DlTileMode::kMirror,
                                              ImageQuality::kNearest},
                                  Matrix::Affine(1, 0, 0, 1, 1, 0)));
       },
       "\nGRGRGR"
       "\nWBWBWB"
       "\nWBWBWB"
       "\nGRGRGR"},
      {"a list within, clipped and moved without a trace",
       [](auto& builder) {
         DisplayListBuilder inner;
         // The list moves and clips for itself alone. If either leaked out, the second copy would
         // not lie in columns 4 and 5, nor the blue pixel at (3, 0).
         inner.Translate(1, 1);
         inner.ClipRect({0, 0, 2, 2});
         inner.DrawColor(kRed, DlBlendMode::kSrcOver);
         const auto list = inner.Build();
         builder.DrawDisplayList(list);
         builder.Translate(3, 0);
         builder.DrawDisplayList(list);
         builder.DrawRect({0, 0, 1, 1}, DlPaint::Fill(kBlue));
       },
       "\n...B.."
       "\n.RR.RR"
       "\n.RR.RR"
       "\n......"},
      {"a filter that moves a layer",
       [](auto& builder) {
         const auto move =
             ImageFilter::Make(ImageFilter::Transform{Matrix::Affine(1, 0, 0, 1, 3, 2)});
         // What is drawn in the layer lies left of this clip and only the filter brings it inside,
         // to columns 3 and 4 of row 2. The clip must hold for the result and not for the layer's
         // content. No Restore follows: a layer left open must still be drawn.
         builder.ClipRect({3, 0, 6, 4});
         builder.SaveLayer(std::nullopt, {.image_filter = move});
         builder.DrawRect({0, 0, 2, 1}, DlPaint::Fill(kRed));
       },
       "\n......"
       "\n......"
       "\n...RR."
       "\n......"},
      {"filters that widen and narrow",
       [](auto& builder) {
         DlPaint paint = DlPaint::Fill(kRed);
         // The numbers are the reach across and down: one column becomes three and keeps its two
         // rows. The erosion below takes one pixel from each side of 3 by 3, which leaves the
         // middle one.
         paint.image_filter = ImageFilter::Make(ImageFilter::Dilate{1, 0});
         builder.DrawRect({1, 0, 2, 2}, paint);
         paint.image_filter = ImageFilter::Make(ImageFilter::Erode{1, 1});
         builder.DrawRect({3, 1, 6, 4}, paint);
       },
       "\nRRR..."
       "\nRRR..."
       "\n....R."
       "\n......"},
  };
  for (const auto& example : cases) {
    SCOPED_TRACE(example.what);
    EXPECT_EQ(ToText(*Drawn(6, 4, example.draw)), example.picture);
  }
}

// Each mode by its formula for one colour on another, and untouched ground beside the shape.
TEST(Painter, BlendsOnlyWithinTheShape) {
  // `above` is half transparent red, 0x80800000 once multiplied. For kSrcOver, red gives 0x80 +
  // 0x40 * 127 / 255, about 0xA0, and green 0x80 * 127 / 255, about 0x40.
  const uint32_t below = 0xFF4080C0, above = 0x80FF0000;
  struct {
    DlBlendMode mode;
    uint32_t result;
  } const cases[] = {
      {DlBlendMode::kClear, 0},
      {DlBlendMode::kSrc, 0x80800000},
      {DlBlendMode::kDst, 0xFF4080C0},
      {DlBlendMode::kSrcOver, 0xFFA04060},
      {DlBlendMode::kDstOver, 0xFF4080C0},
      {DlBlendMode::kSrcIn, 0x80800000},
      {DlBlendMode::kDstIn, 0x80204060},
      {DlBlendMode::kSrcOut, 0},
      {DlBlendMode::kDstOut, 0x7F204060},
      {DlBlendMode::kSrcATop, 0xFFA04060},
      {DlBlendMode::kDstATop, 0x80204060},
      {DlBlendMode::kXor, 0x7F204060},
      {DlBlendMode::kPlus, 0xFFC080C0},
      {DlBlendMode::kModulate, 0x80200000},
      {DlBlendMode::kScreen, 0xFFA080C0},
      {DlBlendMode::kMultiply, 0xFF404060},
      {DlBlendMode::kDifference, 0xFF8080C0},
      {DlBlendMode::kColor, 0xFFA05C7C},
  };
  for (const auto& example : cases) {
    SCOPED_TRACE(static_cast<int>(example.mode));
    const auto picture = Drawn(4, 1, [&](DisplayListBuilder& builder) {
      builder.DrawColor(below, DlBlendMode::kSrc);
      // Pixel 1 is covered fully and pixel 2 by half. Pixel 0 is never touched, which matters for
      // modes such as kClear or kSrcIn that would change the ground wherever they are applied.
      builder.DrawRect({1, 0, 2.5f, 1}, {.color = above, .blend_mode = example.mode});
      // The same by way of a layer.
      builder.SaveLayer(Rect{3, 0, 4, 1}, {.blend_mode = example.mode});
      // kSrc only fills the layer. The mode under test is applied when the layer as a whole is put
      // on the picture, and only within its bounds.
      builder.DrawColor(above, DlBlendMode::kSrc);
    });
    EXPECT_EQ(picture->At(0, 0), below);
    ExpectColor(picture->At(1, 0), example.result, 2);
    ExpectColor(picture->At(3, 0), example.result, 2);
    // Half covered: half way between old and new.
    uint32_t half = 0;
    for (int shift = 0; shift < 32; shift += 8) {
      // Each channel is averaged by itself, so that no carry spills into the next. For kClear the
      // ground 0xFF4080C0 and 0 give 0x7F204060.
      half |= ((below >> shift & 0xFF) + (example.result >> shift & 0xFF)) / 2 << shift;
    }
    ExpectColor(picture->At(2, 0), half, 2);
  }
}

// What is transparent has no colour to give to those beside it.
TEST(Painter, GradientsFadeWithoutDarkening) {
  // The centre of pixel 4 is at 4.5, exactly half of 9. Colours are mixed with their alpha
  // multiplied in: from red to 0x400000FF the alpha is (0xFF + 0x40) / 2, red 0x80 and blue 0x20.
  // Mixing them before that would give half red at half alpha, 0x80400000, between nothing and
  // red.
  const auto at_middle = [](uint32_t from, uint32_t to) {
    return Drawn(9, 1,
                 [&](DisplayListBuilder& builder) {
                   builder.DrawPaint(Shaded(LinearGradient{{0, 0}, {9, 0}, {{from, to}, {}}}));
                 })
        ->At(4, 0);
  };
  ExpectColor(at_middle(0x00000000, kRed), 0x80800000);
  ExpectColor(at_middle(kRed, 0x00000000), 0x80800000);
  ExpectColor(at_middle(kRed, 0x400000FF), 0xA0800020);
}

TEST(Painter, GradientsRunBetweenTheirStops) {
  const std::vector<uint32_t> black_white = {kBlack, kWhite};
  // Values are taken at pixel centres: from 2 to 6, pixel 2 lies at 0.5 / 4, an eighth of 0xFF or
  // 0x20. The places 0.5, 0.2, 0.5, 7 become 0.5, 0.5, 0.5, 1, so the white stop has no width and
  // all stays black. The sweep's centre at 0.4 keeps the pixels' centres at 0.5 off the ray where
  // its beginning and end meet. The thin line changes at 16,000 * 0.00025, pixel 4.
  struct {
    const char* what;
    DlPaint paint;  // 0 to 0xFF, or 0x100 for nothing, along 8 pixels.
    std::vector<uint32_t> greys;
  } const cases[] = {
      {"linear, held at its ends",
       Shaded(LinearGradient{{2, 0}, {6, 0}, {black_white, {}}}),
       {0, 0, 0x20, 0x60, 0x9F, 0xDF, 0xFF, 0xFF}},
      {"linear, nothing beyond",
       Shaded(LinearGradient{{2, 0}, {6, 0}, {black_white, {}, DlTileMode::kDecal}}),
       {0x100, 0x100, 0x20, 0x60, 0x9F, 0xDF, 0x100, 0x100}},
      {"linear, mirrored, from a shader of half the size",
       Shaded(LinearGradient{{0, 0}, {8, 0}, {black_white, {}, DlTileMode::kMirror}},
              Matrix::Affine(0.5, 0, 0, 1, 0, 0)),
       {0x20, 0x60, 0x9F, 0xDF, 0xDF, 0x9F, 0x60, 0x20}},
      {"places out of order or range are held back",
       Shaded(LinearGradient{
           {0, 0}, {8, 0}, {{kBlack, kWhite, kBlack, kBlack}, {0.5f, 0.2f, 0.5f, 7}}}),
       {0, 0, 0, 0, 0, 0, 0, 0}},
      {"without length only the last colour is left",
       Shaded(LinearGradient{{3, 0}, {3, 0}, {black_white, {}}}),
       {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}},
      {"radial",
       Shaded(RadialGradient{{4, 0.5f}, 0, {4, 0.5f}, 4, {black_white, {}}}),
       {0xDF, 0x9F, 0x60, 0x20, 0x20, 0x60, 0x9F, 0xDF}},
      {"sweep, with a hard edge half way round",
       Shaded(SweepGradient{{4, 0.4f},
                            0,
                            2 * std::numbers::pi_v<float>,
                            {{kBlack, kBlack, kWhite, kWhite}, {0, 0.4f, 0.4f, 1}}}),
       {0xFF, 0xFF, 0xFF, 0xFF, 0, 0, 0, 0}},
      {"a thin line at the beginning of a long one",
       Shaded(LinearGradient{
           {0, 0}, {16'000, 0}, {{kBlack, kBlack, kWhite, kWhite}, {0, 0.00025f, 0.00025f, 1}}}),
       {0, 0, 0, 0, 0xFF, 0xFF, 0xFF, 0xFF}},
      {"no colours", Shaded(LinearGradient{{0, 0}, {8, 0}, {}}), std::vector<uint32_t>(8, 0x100)},
  };
  for (const auto& example : cases) {
    SCOPED_TRACE(example.what);
    const auto picture =
        Drawn(8, 1, [&](DisplayListBuilder& builder) { builder.DrawPaint(example.paint); });
    for (int x = 0; x < 8; ++x) {
      const uint32_t grey = example.greys[x];
      // The product puts the grey into all three colour channels, 0x20 becoming 0xFF202020; 0x100
      // stands for a pixel that is still empty.
      ExpectColor(picture->At(x, 0), grey == 0x100 ? 0 : 0xFF000000 | grey * 0x010101, 2);
    }
  }
}

TEST(Painter, ManyStopsOfAGradientCostNoMoreThanSome) {
  const auto time_of = [](size_t stops) {
    std::vector<uint32_t> colors(stops, kRed);
    // Blue and red take turns, so no two neighbouring stops are alike and none can be merged with
    // the next.
    for (size_t n = 0; n < stops; n += 2) colors[n] = kBlue;
    const std::clock_t start = std::clock();  // of the processor, whatever else runs there
    Drawn(200, 200, [&](DisplayListBuilder& builder) {
      builder.DrawPaint(Shaded(RadialGradient{{100, 100}, 0, {100, 100}, 100, {colors, {}}}));
    });
    return std::clock() - start;
  };
  const std::clock_t some = time_of(2'000);
  // There are 50 times as many stops. Searching them one by one for each pixel would raise the
  // time by about as much, while the limit of 10 leaves room for setting them up once.
  EXPECT_LT(time_of(100'000), 10 * some);
}

// Single pixels of a fine pattern flicker as an image shrinks; its smaller copies show the mean.
TEST(Painter, SmallerCopiesShowTheMeanOfWhatTheyStandFor) {
  const auto stripes = Bitmap::Allocate(64, 64);
  for (int y = 0; y < 64; ++y) {
    // One column in four is white, so the mean is 255 / 4, about 0x40. Shrunk from 64 to 9, a
    // pixel stands for about 7 columns, and reading only the nearest few of them would give values
    // that change from pixel to pixel.
    for (int x = 0; x < 64; ++x) stripes->Row(y)[x] = x % 4 == 0 ? kWhite : kBlack;
  }
  const auto image = DlImage::FromBitmap(stripes);
  for (const auto quality : {ImageQuality::kSmallerCopies, ImageQuality::kCubic}) {
    const auto picture = Drawn(9, 9, [&](DisplayListBuilder& builder) {
      builder.DrawImageRect(image, {0, 0, 64, 64}, {0, 0, 9, 9}, quality, {});
    });
    for (int x = 0; x < 9; ++x) ExpectColor(picture->At(x, 4), 0xFF404040, 2);
  }
}

TEST(Painter, LayersKeepTheirAlphaAndFilters) {
  const auto red_tint = std::make_shared<const ColorFilter>(
      ColorFilter{ColorFilter::Blend{kRed, DlBlendMode::kSrcIn}});
  // Four rows, for red, green, blue and alpha, each with four factors and a number to add. Here
  // the row for red is empty; in `opaque` the alpha is 255 whatever it was, so the number added
  // counts up to 255.
  const auto no_red = std::make_shared<const ColorFilter>(ColorFilter{
      ColorFilter::Table{{0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 1, 0}}});
  const auto opaque = std::make_shared<const ColorFilter>(ColorFilter{
      ColorFilter::Table{{1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 255}}});
  const auto picture = Drawn(7, 1, [&](DisplayListBuilder& builder) {
    // Two shapes that overlap fade as one.
    builder.SaveLayer(Rect{0, 0, 1, 1}, {.color = 0x80000000});
    // The red hides the blue before the layer fades, which leaves 0x80800000. If each colour were
    // faded by itself, blue would shine through.
    builder.DrawColor(kBlue, DlBlendMode::kSrcOver);
    builder.DrawColor(kRed, DlBlendMode::kSrcOver);
    builder.Restore();
    builder.SaveLayer(Rect{1, 0, 2, 1}, {.color_filter = red_tint});
    builder.DrawColor(0x80FFFFFF, DlBlendMode::kSrcOver);
    builder.Restore();
    // The source is the white pixel. Without red it is cyan, and half the alpha makes it
    // 0x80008080.
    builder.DrawImageRect(kFourColors, {1, 1, 2, 2}, {2, 0, 3, 1}, ImageQuality::kLinear,
                          {.color = 0x80000000, .color_filter = no_red});
    builder.DrawRect({3, 0, 4, 1}, {.color = kWhite, .color_filter = no_red});
    DisplayListBuilder inner;
    inner.DrawColor(kGreen, DlBlendMode::kSrc);
    builder.Save();
    // The list fills all it can reach, so the clip keeps it off the other pixels.
    builder.ClipRect({4, 0, 5, 1});
    builder.DrawDisplayList(inner.Build(), 0.5f);
    builder.Restore();
    // The filter comes after the alpha, for a layer as for anything else.
    builder.SaveLayer(Rect{5, 0, 6, 1}, {.color = 0x80000000, .color_filter = opaque});
    builder.DrawColor(kGreen, DlBlendMode::kSrcOver);
    builder.Restore();
    builder.DrawRect({6, 0, 7, 1}, {.color = 0x8000FF00, .color_filter = opaque});
  });
  ExpectColor(picture->At(0, 0), 0x80800000);
  ExpectColor(picture->At(1, 0), 0x80800000);
  ExpectColor(picture->At(2, 0), 0x80008080);
  ExpectColor(picture->At(3, 0), 0xFF00FFFF);
  ExpectColor(picture->At(4, 0), 0x80008000);
  ExpectColor(picture->At(5, 0), kGreen);
  ExpectColor(picture->At(6, 0), kGreen);
}

// All around a layer are held until it ends, and a tree may be thousands deep.
TEST(Painter, LayersInEachOtherTakeMemoryOnlyToALimit) {
  const auto shows_innermost = [](int layers) {
    // At 4 bytes a pixel a layer of this size takes 64 MB, so 8 of them need 512 MB and 10 need
    // 640 MB. The limit has to lie between the two.
    constexpr int kSize = 4000;
    const auto picture = Drawn(kSize, kSize, [&](DisplayListBuilder& builder) {
      for (int n = 0; n < layers; ++n) builder.SaveLayer(std::nullopt, {});
      // Red in two opposite corners makes each layer as large as the picture, even if layers are
      // cut down to what they hold.
      for (const float corner : {0, kSize - 1}) {
        builder.DrawRect(Rect::FromSize(corner, corner, 1, 1), DlPaint::Fill(kRed));
      }
    });
    return picture->At(0, 0) == kRed;
  };
  EXPECT_TRUE(shows_innermost(8));
  testing::internal::CaptureStderr();
  for (int frame = 0; frame < 2; ++frame) EXPECT_FALSE(shows_innermost(10));
  const std::string log = testing::internal::GetCapturedStderr();
  EXPECT_NE(log.find("too much memory"), std::string::npos);
  // Two frames go beyond the limit but the message may come only once, so the first and the last
  // find must agree. The check before it is needed because they would also agree if there were no
  // message at all.
  EXPECT_EQ(log.find("too much memory"), log.rfind("too much memory"));
}

TEST(Painter, LayersMoveByPartsOfAPixel) {
  const auto picture = Drawn(5, 3, [](DisplayListBuilder& builder) {
    const ImageFilter::Transform move{Matrix::Affine(1, 0, 0, 1, 1.25, 0.5)};
    builder.SaveLayer(std::nullopt, {.image_filter = ImageFilter::Make(move)});
    // Two boxes that touch leave no line.
    for (const float left : {0.f, 1.f})
      builder.DrawRect({left, 0, left + 1, 2}, DlPaint::Fill(kRed));
  });
  // In eighths of full cover. The boxes end up at 1.25 to 3.25 across and 0.5 to 2.5 down, which
  // covers the columns by 3/4, 1 and 1/4 and the rows by 1/2, 1 and 1/2. Were each box moved and
  // smoothed by itself, their common edge at 2.25 would leave column 2 too faint.
  const int parts[3][5] = {{0, 3, 4, 1, 0}, {0, 6, 8, 2, 0}, {0, 3, 4, 1, 0}};
  for (int y = 0; y < 3; ++y) {
    for (int x = 0; x < 5; ++x) {
      const uint32_t part = 255 * parts[y][x] / 8;
      ExpectColor(picture->At(x, y), part << 24 | part << 16);
    }
  }
}

// A mask is put together from copies of an image, whose edges needn't lie between pixels.
TEST(Painter, PiecesSideBySideLeaveNoSeam) {
  const auto picture = Drawn(8, 1, [&](DisplayListBuilder& builder) {
    builder.DrawColor(kRed, DlBlendMode::kSrc);
    builder.SetBlendMode(DlBlendMode::kDstIn);
    // The pieces meet at 3.8, inside pixel 3. If both faded it by the part they cover, hardly any
    // red would be left. The picture expects whole pixels, chosen by their centres: 3.5 belongs to
    // the first piece, 1.5 is kept and 6.5 is cleared.
    for (const float left : {1.4f, 3.8f}) {
      builder.DrawImageRect(kFourColors, {0, 0, 2, 2}, {left, 0, left + 2.4f, 1},
                            ImageQuality::kLinear);
    }
    builder.SetColor(0);
    builder.DrawRect({0, 0, 1.4f, 1});
    builder.DrawRect({6.2f, 0, 8, 1});
  });
  EXPECT_EQ(ToText(*picture), "\n.RRRRR..");
}

// A layer that is moved is drawn from a place outside of the picture on.
TEST(Painter, EnlargedTilesStayWhereTheyAreInALayerThatBeginsOutside) {
  const auto draw_tiles = [](DisplayListBuilder& builder) {
    builder.Scale(30.3, 30.3);
    builder.DrawPaint(Shaded(ImageShader{kFourColors, DlTileMode::kRepeat, DlTileMode::kRepeat}));
  };
  const auto expected = Drawn(100, 1, draw_tiles);
  const auto picture = Drawn(100, 1, [&](DisplayListBuilder& builder) {
    const ImageFilter::Transform move{Matrix::Affine(1, 0, 0, 1, 1, 0)};
    builder.SaveLayer(std::nullopt, {.image_filter = ImageFilter::Make(move)});
    // Takes back the filter's move, so both pictures must agree. It has to come before the scale
    // in draw_tiles, or it would count as 30.3 pixels. The layer's content then begins at -1, and
    // tiles counted from the layer's edge instead of the origin would be shifted.
    builder.Translate(-1, 0);
    draw_tiles(builder);
  });
  for (int x = 0; x < 100; ++x) ExpectColor(picture->At(x, 0), expected->At(x, 0));
}

// A blurred edge follows the error function, on both sides and at any size.
TEST(Painter, BlursLikeTheCurve) {
  for (const float sigma : {0.7f, 1.5f, 2.0f, 3.0f, 10.0f, 13.0f, 25.0f, 90.0f}) {
    for (const bool by_layer : {false, true}) {
      SCOPED_TRACE(testing::Message() << "sigma " << sigma << " layer " << by_layer);
      const auto picture = Drawn(200, 3, [&](DisplayListBuilder& builder) {
        DlPaint paint;
        if (by_layer) {
          paint.image_filter = ImageFilter::Make(ImageFilter::Blur{sigma, sigma});
        } else {
          paint.mask_blur.sigma = sigma;
        }
        // The other three edges are so far away that only the one at x = 100 shows. The shape goes
        // on beyond the picture, and a blur must take that part into account: with sigma 90 even
        // the last column depends on it.
        builder.DrawRect({100, -900, 900, 900}, paint);
      });
      for (int x = 0; x < 200; ++x) {
        // The share of a normal curve that lies left of the pixel's centre: half at the edge, near
        // 0 far outside and near 255 far inside. With sigma 10, pixel 109 is 9.5 inside and gives
        // about 211.
        const double expected = 255 * (1 + std::erf((x + 0.5 - 100) / (sigma * std::sqrt(2)))) / 2;
        EXPECT_NEAR(picture->At(x, 1) >> 24, expected, 6) << x;
      }
    }
  }
}

TEST(Painter, MaskBlurKeepsThePartAskedFor) {
  // The edge lies at x = 20 and the blur reaches to both sides of it, so 18 and 19 are outside the
  // shape and 21 is inside.
  const auto alpha_at = [](MaskBlur::Part part, int x) {
    return Drawn(40, 1,
                 [part](DisplayListBuilder& builder) {
                   DlPaint paint;
                   paint.mask_blur = {4, part};
                   builder.DrawRect({20, -50, 90, 50}, paint);
                 })
               ->At(x, 0) >>
           24;
  };
  using enum MaskBlur::Part;
  EXPECT_NEAR(alpha_at(kAll, 19), alpha_at(kOuter, 19), 1);
  EXPECT_EQ(alpha_at(kOuter, 21), 0u);
  EXPECT_EQ(alpha_at(kInner, 18), 0u);
  EXPECT_NEAR(alpha_at(kAll, 21), alpha_at(kInner, 21), 1);
  EXPECT_NEAR(alpha_at(kAll, 18), alpha_at(kSolid, 18), 1);
  EXPECT_EQ(alpha_at(kSolid, 21), 255u);
}

// A square turned about its vertical axis: the edge that comes nearer grows.
TEST(Painter, DrawsInPerspective) {
  Matrix perspective;
  // Makes w equal to 1 - z / 100, and x and y are divided by it: at z = 15 things grow by 1 /
  // 0.85, at z = -15 they shrink by 1 / 1.15.
  perspective.m[2][3] = -1.0 / 100;
  Matrix turn;
  turn.Rotate3d({0, 1, 0, std::numbers::pi / 6});
  const auto picture = Drawn(100, 100, [&](DisplayListBuilder& builder) {
    // The last transform acts first: the square is turned, then seen in perspective, then moved.
    // Moved any earlier, it would not be seen from straight in front of its middle.
    builder.Translate(50, 50);
    builder.Transform(perspective);
    builder.Transform(turn);
    builder.DrawRect({-30, -30, 0, 30}, DlPaint::Fill(kRed));
    builder.DrawRect({0, -30, 30, 30}, DlPaint::Fill(kBlue));
  });
  // The left edge lies 15 in front, the right one as far behind: x = ±30 cos 30° / (1 ∓ 0.15).
  const double left = 50 - 25.98 / 0.85, right = 50 + 25.98 / 1.15;
  // The edges fall at about 19.4 and 72.6. Staying 2 pixels away from them avoids those that are
  // partly covered.
  EXPECT_EQ(picture->At(static_cast<int>(left) - 2, 50), 0u);
  EXPECT_EQ(picture->At(static_cast<int>(left) + 2, 50), kRed);
  EXPECT_EQ(picture->At(48, 50), kRed);
  EXPECT_EQ(picture->At(52, 50), kBlue);
  EXPECT_EQ(picture->At(static_cast<int>(right) - 2, 50), kBlue);
  EXPECT_EQ(picture->At(static_cast<int>(right) + 2, 50), 0u);
  const auto height_at = [&](int x) {
    int height = 0;
    // Counts the pixels of a column that are more than half covered; the comparison adds 1 or 0.
    for (int y = 0; y < 100; ++y) height += picture->At(x, y) >> 24 > 127;
    return height;
  };
  EXPECT_NEAR(height_at(static_cast<int>(left) + 2), 60 / 0.85, 3);
  EXPECT_NEAR(height_at(static_cast<int>(right) - 2), 60 / 1.15, 3);

  // Two quarter turns show the back, which a flattened product of the two would lose.
  const auto turned = Drawn(4, 1, [&](DisplayListBuilder& builder) {
    Matrix quarter;
    quarter.Rotate3d({0, 1, 0, std::numbers::pi / 2});
    builder.Translate(2, 0);
    builder.Transform(quarter);
    // After one quarter turn the rectangle stands edge on, with all its width in depth. The second
    // turns it to -2 to 0, and the translation brings that to columns 0 and 1.
    builder.Transform(quarter);
    builder.DrawRect({0, 0, 2, 1}, DlPaint::Fill(kRed));
  });
  EXPECT_EQ(ToText(*turned), "\nRR..");
}

}  // namespace
}  // namespace engine
