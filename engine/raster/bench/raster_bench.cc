/*
 * Measures how long it takes to draw display lists into a bitmap of 750 by 1334 pixels. Each
 * benchmark records its drawing once and hands the builder to DrawFrames, which builds the list
 * and allocates the bitmap before the timed loop. Only drawing is timed, and the same list and
 * bitmap serve all iterations of a run, so anything the raster code keeps between frames counts in
 * its favour.
 */
#include <benchmark/benchmark.h>

#include <fstream>
#include <iterator>

#include "engine/raster/raster.h"

// Frames of a phone's size, drawn as often as a second allows.
namespace engine {
namespace {

constexpr int kWidth = 750, kHeight = 1334;

void DrawFrames(benchmark::State& state, DisplayListBuilder& builder) {
  const auto list = builder.Build();
  const auto frame = Bitmap::Allocate(kWidth, kHeight);
  for (auto _ : state) {
    DrawInto(PixelView::Of(*frame), {0, 0, kWidth, kHeight}, *list);
  }
}

// Boxes in a grid, ten to a row, with corners and a border.
void RoundedBoxes(benchmark::State& state) {
  const int count = static_cast<int>(state.range(0));
  DisplayListBuilder builder;
  builder.DrawColor(0xFFFFFFFF, DlBlendMode::kSrc);
  // The grid fills the frame whatever the count: 200 boxes make 20 rows of 66.7 pixels, 2000 make
  // 200 rows of 6.67. More boxes are therefore smaller ones, down to 1.67 high after the gap of 5.
  const float height = static_cast<float>(kHeight) * 10 / count;
  for (int n = 0; n < count; ++n) {
    const RRect box = RRect::FromRadius(
        Rect::FromSize(n % 10 * 75.0f + 2.5f, n / 10 * height + 2.5f, 70, height - 5), 8);
    // Gives each box its own colour. Up to 1999 is added, which may carry into the green but
    // leaves red and alpha alone.
    builder.DrawRRect(box, DlPaint::Fill(0xFF4080C0 + n));
    builder.DrawRRect(box, DlPaint::Stroke(0x80000000, 2));
  }
  DrawFrames(state, builder);
  state.SetItemsProcessed(state.iterations() * count);
}
BENCHMARK(RoundedBoxes)->Arg(200)->Arg(2000)->Unit(benchmark::kMillisecond);

void TextLines(benchmark::State& state) {
  const int count = static_cast<int>(state.range(0));
  std::ifstream file("/usr/share/fonts/truetype/noto/NotoSans-Regular.ttf", std::ios::binary);
  const auto bytes = std::make_shared<std::vector<uint8_t>>(std::istreambuf_iterator<char>(file),
                                                            std::istreambuf_iterator<char>());
  // The span points into `bytes`, so the owner is passed along with it.
  const auto typeface = std::make_shared<const Typeface>(bytes, std::span<const uint8_t>(*bytes));
  DisplayListBuilder builder;
  builder.DrawColor(0xFFFFFFFF, DlBlendMode::kSrc);
  for (int line = 0; line < count; ++line) {
    auto run = std::make_shared<GlyphRun>(GlyphRun{.typeface = typeface, .font_size = 24});
    for (uint32_t n = 0; n < 50; ++n) {
      // Glyphs 36 to 93. As 7 and 58 have no common factor, the 50 in a line all differ, and
      // `line` shifts the choice from one line to the next.
      run->glyphs.push_back({36 + (n * 7 + line) % 58, {n * 14.0f, 0}});
    }
    // Lines are spread over the frame's height, 6.67 pixels apart for 200 and 0.67 for 2000, so
    // text of size 24 overlaps heavily.
    builder.DrawGlyphs(run, {10, static_cast<float>(kHeight) * (line + 1) / count}, {});
  }
  DrawFrames(state, builder);
  state.SetItemsProcessed(state.iterations() * count);
}
BENCHMARK(TextLines)->Arg(200)->Arg(2000)->Unit(benchmark::kMillisecond);

// As when it lies still: only the first frame blurs it.
void Shadow(benchmark::State& state) {
  DisplayListBuilder builder;
  builder.DrawColor(0xFFFFFFFF, DlBlendMode::kSrc);
  DlPaint shadow = DlPaint::Fill(0x40000000);
  shadow.mask_blur.sigma = static_cast<float>(state.range(0));
  builder.DrawRRect(RRect::FromRadius({50, 200, 700, 700}, 24), shadow);
  DrawFrames(state, builder);
}
BENCHMARK(Shadow)->Arg(2)->Arg(20)->Unit(benchmark::kMillisecond);

void BlurredLayer(benchmark::State& state) {
  DisplayListBuilder builder;
  builder.DrawColor(0xFFFFFFFF, DlBlendMode::kSrc);
  const auto sigma = static_cast<float>(state.range(0));
  const auto blur = ImageFilter::Make(ImageFilter::Blur{sigma, sigma});
  // The filter belongs to the saved layer, so it blurs the finished content at the restore, not
  // the rectangle as it is drawn.
  builder.SaveLayer(std::nullopt, {.image_filter = blur});
  builder.DrawRect({50, 200, 700, 700}, DlPaint::Fill(0xFF4080C0));
  builder.Restore();
  DrawFrames(state, builder);
}
BENCHMARK(BlurredLayer)->Arg(5)->Arg(20)->Arg(100)->Unit(benchmark::kMillisecond);

// A page that is turned a little.
void Perspective(benchmark::State& state) {
  DisplayListBuilder builder;
  builder.DrawColor(0xFFFFFFFF, DlBlendMode::kSrc);
  // Puts the origin in the middle of the frame, which is why the page below runs from -350 to 350
  // and from -600 to 600.
  Matrix turned = Matrix::Affine(1, 0, 0, 1, kWidth / 2, kHeight / 2);
  Matrix perspective;
  // Makes depth change the size. Without it, the turn would only squeeze the page evenly.
  perspective.m[2][3] = -1.0 / 1600;
  turned.Multiply(perspective);
  turned.Rotate3d({0, 1, 0, 0.3});
  builder.Transform(turned);
  builder.DrawRect({-350, -600, 350, 600}, DlPaint::Fill(0xFF4080C0));
  for (int row = 0; row < 20; ++row) {
    // Rows start at -590 and are 60 apart; the last runs from 550 to 600, the page's lower edge.
    const float top = static_cast<float>(row) * 60 - 590;
    builder.DrawRRect(RRect::FromRadius({-340, top, 340, top + 50}, 8), DlPaint::Fill(0xFFFFFFFF));
  }
  DrawFrames(state, builder);
}
BENCHMARK(Perspective)->Unit(benchmark::kMillisecond);

void FadedLayer(benchmark::State& state) {
  DisplayListBuilder builder;
  // Without bounds the layer takes in the whole frame, and the fill covers all of it, so each
  // frame blends every pixel at half alpha.
  builder.SaveLayer(std::nullopt, {.color = 0x80000000});
  builder.DrawColor(0xFFFFFFFF, DlBlendMode::kSrc);
  builder.Restore();
  DrawFrames(state, builder);
}
BENCHMARK(FadedLayer)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace engine
