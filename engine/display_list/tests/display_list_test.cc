/*
 * Checks display lists from the outside: what a builder reports while it records, which bounds the
 * built list has, and how long chains of lists are freed. Two further tests cover paint settings
 * read from raw words and the sizes a bitmap refuses. Each test builds its own objects, so none
 * depends on another or on their order.
 */
#include "engine/display_list/display_list.h"

#include <gtest/gtest.h>

#include <bit>
#include <limits>

#include "engine/display_list/bounds.h"

namespace engine {
namespace {

TEST(DisplayListBuilder, FollowsTransformAndClip) {
  DisplayListBuilder builder({0, 0, 200, 100});
  builder.Save();
  builder.Translate(50, 10);
  builder.Scale(2, 2);
  builder.ClipRect({20, 0, 0, 20});  // as good as the right way round
  EXPECT_EQ(builder.SaveCount(), 2);
  // The sorted clip is 0 to 20 both ways; doubled and moved by (50, 10) it ends at 20 * 2 + 50 =
  // 90 and 20 * 2 + 10 = 50.
  EXPECT_EQ(builder.DestinationClipBounds(), (Rect{50, 10, 90, 50}));
  EXPECT_EQ(builder.LocalClipBounds(), (Rect{0, 0, 20, 20}));
  builder.SaveLayer(std::nullopt, {});
  // Flattens everything to no width, so no local area is left to draw in.
  builder.Scale(0, 1);
  EXPECT_TRUE(builder.LocalClipBounds().IsEmpty());
  builder.RestoreToCount(-5);
  EXPECT_EQ(builder.SaveCount(), 1);
  EXPECT_EQ(builder.DestinationClipBounds(), (Rect{0, 0, 200, 100}));
  builder.Restore();  // one too many
  builder.Save();     // and one left open
  const auto list = builder.Build();
  // Each save needs its restore in the list, and the surplus Restore must not take the depth below
  // zero.
  int depth = 0;
  for (const DlOperation& operation : list->operations()) {
    if (std::holds_alternative<op::Save>(operation)) ++depth;
    if (std::holds_alternative<op::SaveLayer>(operation)) ++depth;
    if (std::holds_alternative<op::Restore>(operation)) --depth;
    EXPECT_GE(depth, 0);
  }
  EXPECT_EQ(depth, 0);
  // The first Build took all that was recorded.
  EXPECT_TRUE(builder.Build()->IsEmpty());
}

TEST(DisplayList, KnowsWhereItDraws) {
  const DlPaint black;
  struct {
    const char* what;
    std::function<void(DisplayListBuilder&)> draw;
    Rect bounds;
  } const cases[] = {
      {"nothing", [](auto& builder) { builder.Translate(5, 5); }, {}},
      {"transformed and clipped",
       [&](auto& builder) {
         // The first rectangle lands on 10 to 60 by 10 to 15 and is cut at x 30. The second, drawn
         // after the restore, is neither moved nor cut and brings the corner at 0.
         builder.Save();
         builder.ClipRect({0, 0, 30, 100});
         builder.Translate(10, 10);
         builder.DrawRect({0, 0, 50, 5}, black);
         builder.Restore();
         builder.DrawRect({0, 0, 1, 1}, black);
       },
       {0, 0, 30, 15}},
      {"a flat line",
       [&](auto& builder) {
         // The line's own box has no height, yet it must not count as empty. The bounds reach 9
         // past it on each side: 10 - 9 = 1 and 20 + 9 = 29.
         builder.DrawLine({10, 10}, {20, 10}, DlPaint::Stroke(0, 4));
       },
       {1, 1, 29, 19}},
      {"a blurred layer",
       [&](auto& builder) {
         builder.Scale(2, 2);
         builder.SaveLayer(std::nullopt,
                           {.image_filter = ImageFilter::Make(ImageFilter::Blur{1, 0})});
         // Doubled, this is 20 to 40 both ways. The blur works across only, so just the left and
         // right edges move out, by 10 each.
         builder.DrawRect({10, 10, 20, 20}, black);
       },
       {10, 20, 50, 40}},
      {"a layer that clears what it doesn't cover",
       [&](auto& builder) {
         // The blend mode keeps what is below only where the layer covers it, so the whole clip
         // may change, not just the small rectangle.
         builder.ClipRect({0, 0, 30, 20});
         builder.SaveLayer(std::nullopt, {.blend_mode = DlBlendMode::kDstIn});
         builder.DrawRect({1, 2, 3, 4}, black);
       },
       {0, 0, 30, 20}},
      {"a list within",
       [&](auto& builder) {
         DisplayListBuilder inner;
         inner.DrawRect({1, 2, 3, 4}, black);
         builder.Scale(10, 10);
         builder.DrawDisplayList(inner.Build());
       },
       {10, 20, 30, 40}},
  };
  for (const auto& example : cases) {
    SCOPED_TRACE(example.what);
    DisplayListBuilder builder;
    example.draw(builder);
    EXPECT_EQ(builder.Build()->bounds(), example.bounds);
  }
}

TEST(DisplayList, DeepNestingIsFreedWithoutADeepStack) {
  std::shared_ptr<const DisplayList> list;
  for (int depth = 0; depth < 200000; ++depth) {
    DisplayListBuilder builder;
    builder.DrawRect({0, 0, 1, 1}, {});
    // The first round passes a null list. Later ones move the only reference in, so the reset at
    // the end sets off the release of the whole chain.
    builder.DrawDisplayList(std::move(list));
    list = builder.Build();
  }
  list.reset();
}

TEST(PaintWords, ZeroMeansTheDefault) {
  std::array<uint32_t, PaintWords::kCount> words = {};
  const DlPaint plain = PaintWords::Read(words).paint;
  EXPECT_EQ(plain.color, 0xFF000000);
  EXPECT_EQ(plain.blend_mode, DlBlendMode::kSrcOver);
  EXPECT_EQ(plain.stroke_miter, 4);
  EXPECT_TRUE(plain.anti_alias);

  // Words hold the difference from the default by exclusive or, which is why an untouched zero
  // reads as the default.
  words[PaintWords::kColor] = 0x80FF8040 ^ 0xFF000000;
  words[PaintWords::kBlendMode] =
      static_cast<uint32_t>(DlBlendMode::kDstIn) ^ static_cast<uint32_t>(DlBlendMode::kSrcOver);
  words[PaintWords::kStrokeWidth] = std::bit_cast<uint32_t>(2.5f);
  // No such cap exists, so reading falls back to the butt.
  words[PaintWords::kStrokeCap] = 77;
  const DlPaint paint = PaintWords::Read(words).paint;
  EXPECT_EQ(paint.color, 0x80FF8040);
  EXPECT_EQ(paint.blend_mode, DlBlendMode::kDstIn);
  EXPECT_EQ(paint.stroke_width, 2.5f);
  EXPECT_EQ(paint.stroke_cap, DlStrokeCap::kButt);
}

TEST(Bitmap, RefusesWhatCannotBe) {
  EXPECT_TRUE(Bitmap::Allocate(1, 1));
  // The last two would slip past a check made after multiplying: 2^62 * 4 is 2^64, which wraps to
  // 0 in 64 bits.
  for (const auto& [width, height] : {std::pair<int64_t, int64_t>{0, 5},
                                      {5, -1},
                                      {1 << 14, (1 << 14) + 1},
                                      {int64_t{1} << 62, 4},
                                      {std::numeric_limits<int64_t>::max(), 2}}) {
    EXPECT_FALSE(Bitmap::Allocate(width, height)) << width << " x " << height;
  }
}

}  // namespace
}  // namespace engine
