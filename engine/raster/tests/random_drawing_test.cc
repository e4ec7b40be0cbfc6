/*
 * Paints a pseudo-random drawing for each seed from 0 to 199 and looks at the pixels afterwards. A
 * generator turns one stream of random numbers into places, matrices, paths, paints and filters,
 * and those into calls on a builder. Its state moves on with each number, so one more or one less
 * changes all that a seed draws after it. The test nests the finished list in one of its own, adds
 * a green pixel on top, and checks that pixel before the rest.
 */
#include <bit>
#include <random>

#include "engine/raster/tests/picture.h"

// Drawings made of any operations with any numbers. Whatever they are, the painter comes back, its
// pixels are valid, and what is drawn afterwards shows: an error inside cairo would blank it.
namespace engine {
namespace {

class RandomDrawing {
 public:
  explicit RandomDrawing(uint32_t seed) : random_(seed) {}

  void DrawInto(DisplayListBuilder& builder) {
    for (int count = Below(25); count >= 0; --count) DrawOne(builder);
  }

 private:
  // `limit` has to be above 0, as it divides: Below(4) leaves 0 to 3.
  int Below(int limit) { return static_cast<int>(random_() % limit); }
  bool Chance(int one_in) { return Below(one_in) == 0; }
  template <typename Enum>
  Enum Any(Enum last) {
    // Casts a number from 0 to the value of `last`, so the enum has to count up from 0 without
    // gaps, and `last` has to be its highest value for all to turn up.
    return static_cast<Enum>(Below(static_cast<int>(last) + 1));
  }

  // Mostly places in and around the picture, at times any float there is.
  float Number() {
    // One in eight is any pattern of 32 bits, so NaN, infinities and huge values turn up. The
    // others go from (0 - 1000) / 10 = -100 to (3999 - 1000) / 10 = 299.9.
    return Chance(8) ? std::bit_cast<float>(static_cast<uint32_t>(random_()))
                     : static_cast<float>(Below(4000) - 1000) / 10;
  }
  Point Place() { return {Number(), Number()}; }
  Rect AnyRect() {
    // A third take four free numbers, so their edges may be swapped or NaN. The others are whole
    // numbers from 0 to 99, where a size of 0 makes an empty rectangle.
    if (Chance(3)) return {Number(), Number(), Number(), Number()};
    return Rect::FromSize(Below(100), Below(100), Below(100), Below(100));
  }
  RRect AnyRRect() { return {AnyRect(), {Place(), Place(), Place(), Place()}}; }

  Matrix AnyMatrix() {
    Matrix matrix = Matrix::Affine(1 + Below(20) / 10.0, Below(10) / 10.0, 0, 1, Below(50), 0);
    if (Chance(3)) {
      // `m` holds columns, so this entry adds a share of z to w, which is perspective: from -1 to
      // -0.001 for each unit of depth.
      matrix.m[2][3] = -1.0 / (1 + Below(1000));
      matrix.Rotate3d({Number(), Number(), Number(), Number()});
    } else if (Chance(4)) {
      // Reached by 2/3 * 1/4, a sixth of the matrices, which may then be singular or hold NaN.
      for (auto& column : matrix.m) {
        for (double& entry : column) entry = Number();
      }
    }
    return matrix;
  }

  Path AnyPath() {
    Path path;
    // Makes 0 to 7 steps, and the first needn't be a MoveTo: lines, curves and closes may come
    // with no point to start from.
    for (int count = Below(8); count > 0; --count) {
      switch (Below(9)) {
        case 0:
          path.MoveTo(Place());
          break;
        case 1:
          path.LineTo(Place());
          break;
        case 2:
          path.CubicTo(Place(), Place(), Place());
          break;
        case 3:
          path.ConicTo(Place(), Place(), Number());
          break;
        case 4:
          path.Close();
          break;
        case 5:
          path.ArcTo(AnyRect(), Number(), Number(), Chance(2));
          break;
        case 6:
          path.ArcToPoint(Place(), Place(), Number(), Chance(2), Chance(2));
          break;
        case 7:
          path.AddRRect(AnyRRect());
          break;
        case 8:
          path.AddPath(Path::FromOval(AnyRect()), AnyMatrix(), Chance(2));
          break;
      }
    }
    if (Chance(2)) path.set_fill_type(FillType::kEvenOdd);
    return path;
  }

  ColorStops AnyStops() {
    ColorStops stops{.colors = {}, .places = {}, .tile_mode = Any(DlTileMode::kDecal)};
    // Colours and places grow together, so both have the same length, 0 to 4. The places are
    // neither sorted nor kept within 0 to 1.
    for (int count = Below(5); count > 0; --count) {
      stops.colors.push_back(random_());
      stops.places.push_back(Number() / 100);
    }
    return stops;
  }
  std::shared_ptr<const DlShader> AnyShader() {
    const Matrix matrix = Chance(2) ? Matrix() : AnyMatrix();
    switch (Below(4)) {
      case 0:
        return Shader(LinearGradient{Place(), Place(), AnyStops()}, matrix);
      case 1:
        return Shader(RadialGradient{Place(), Number(), Place(), Number(), AnyStops()}, matrix);
      case 2:
        return Shader(SweepGradient{Place(), Number(), Number(), AnyStops()}, matrix);
      default:
        return Shader(ImageShader{image_, Any(DlTileMode::kDecal), Any(DlTileMode::kDecal),
                                  Any(ImageQuality::kCubic)},
                      matrix);
    }
  }
  template <typename Kind>
  static std::shared_ptr<const DlShader> Shader(Kind kind, const Matrix& matrix) {
    return std::make_shared<const DlShader>(DlShader{std::move(kind), matrix});
  }

  ColorFilter AnyColorFilter() {
    if (Chance(2)) {
      return {ColorFilter::Blend{static_cast<uint32_t>(random_()), Any(DlBlendMode::kLast)}};
    }
    ColorFilter::Table table;
    for (float& factor : table.rows) factor = Number() / 100;
    return {table};
  }
  std::shared_ptr<const ImageFilter> AnyImageFilter() {
    switch (Below(5)) {
      case 0:
        return ImageFilter::Make(
            ImageFilter::Blur{Number() / 10, Number() / 10, Any(DlTileMode::kDecal)});
      case 1:
        return ImageFilter::Make(ImageFilter::Dilate{Number() / 10, Number() / 10});
      case 2:
        return ImageFilter::Make(ImageFilter::Erode{Number() / 10, Number() / 10});
      case 3:
        return ImageFilter::Make(ImageFilter::Transform{AnyMatrix()});
      default:
        return ImageFilter::Make(AnyColorFilter());
    }
  }

  DlPaint AnyPaint() {
    DlPaint paint;
    paint.color = random_();
    if (Chance(3)) paint.blend_mode = Any(DlBlendMode::kLast);
    paint.style = Any(DlDrawStyle::kStroke);
    paint.stroke_cap = Any(DlStrokeCap::kSquare);
    paint.stroke_join = Any(DlStrokeJoin::kBevel);
    paint.anti_alias = !Chance(4);
    paint.stroke_width = Number();
    paint.stroke_miter = Number();
    if (Chance(5)) paint.mask_blur = {Number() / 10, Any(MaskBlur::Part::kInner)};
    if (Chance(4)) paint.shader = AnyShader();
    if (Chance(8)) paint.color_filter = std::make_shared<const ColorFilter>(AnyColorFilter());
    if (Chance(15)) paint.image_filter = AnyImageFilter();
    return paint;
  }

  void DrawOne(DisplayListBuilder& builder) {
    // Nothing here pairs saves with restores: a restore may come without a save, and saves may be
    // left open at the end. The number in Below has to match the cases.
    switch (Below(14)) {
      case 0:
        return builder.Save();
      case 1:
        return builder.SaveLayer(Chance(2) ? std::optional(AnyRect()) : std::nullopt, AnyPaint(),
                                 Chance(4) ? AnyImageFilter() : nullptr);
      case 2:
        return builder.Restore();
      case 3:
      case 4:
        return builder.Transform(AnyMatrix());
      case 5:
        return builder.ClipRect(AnyRect(), Any(DlClipOp::kIntersect), Chance(2));
      case 6:
        return builder.ClipPath(AnyPath(), Chance(2));
      case 7:
        return builder.DrawPaint(AnyPaint());
      case 8:
        return builder.DrawRect(AnyRect(), AnyPaint());
      case 9:
        return builder.DrawDRRect(AnyRRect(), AnyRRect(), AnyPaint());
      case 10:
        return builder.DrawPath(AnyPath(), AnyPaint());
      case 11:
        return builder.DrawPoints(Any(DisplayListBuilder::PointMode::kPolygon),
                                  std::array{Place(), Place(), Place()}, AnyPaint());
      case 12:
        return builder.DrawImageRect(image_, AnyRect(), AnyRect(), Any(ImageQuality::kCubic),
                                     AnyPaint());
      case 13: {
        auto list = DisplayListBuilder();
        // Each call has a chance of 1 in 14 to nest another list, so the recursion ends soon: 1 in
        // 196 goes two deep.
        DrawOne(list);
        return builder.DrawDisplayList(list.Build(), Number());
      }
    }
  }

  std::mt19937 random_;
  const std::shared_ptr<const DlImage> image_ = DlImage::FromBitmap(Bitmap::Allocate(37, 23));
};

TEST(Painter, NoDrawingStopsIt) {
  for (uint32_t seed = 0; seed < 200; ++seed) {
    SCOPED_TRACE(seed);
    const auto picture = Drawn(60, 50, [seed](DisplayListBuilder& builder) {
      // A list of its own keeps what the random drawing leaves behind, such as an open clip or a
      // matrix, from reaching the green pixel.
      DisplayListBuilder any;
      RandomDrawing(seed).DrawInto(any);
      builder.DrawDisplayList(any.Build());
      builder.DrawRect({0, 0, 1, 1}, {.color = kGreen, .blend_mode = DlBlendMode::kSrc});
    });
    ASSERT_EQ(picture->At(0, 0), kGreen);
    for (int y = 0; y < picture->height(); ++y) {
      for (const uint32_t pixel : picture->Row(y)) {
        const uint32_t alpha = pixel >> 24,
                       brightest = std::max({pixel >> 16 & 0xFF, pixel >> 8 & 0xFF, pixel & 0xFF});
        // Colours are premultiplied, so none may exceed alpha; 2 is left for rounding. With an
        // alpha of 128, a channel of 130 passes and 131 fails.
        ASSERT_LE(brightest, alpha + 2) << "a colour brighter than its alpha allows";
      }
    }
  }
}

}  // namespace
}  // namespace engine
