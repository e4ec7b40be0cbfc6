// What a paint can hold beside its colour: shaders and filters.
#include "engine/ui/native_call.h"

namespace engine::natives {
namespace {

// Puts a new const shader in place of the former one instead of changing it, so whoever still
// shares the former sees no change.
template <typename Kind>
void SetShader(CanvasShader& object, Kind kind, const Matrix& matrix) {
  object.shader = std::make_shared<const DlShader>(DlShader{std::move(kind), matrix});
}
// Unqualified, ColorFilter and ImageFilter are here the aliases for the objects attached to the
// program's instances; with engine:: they are the filters that those objects hold. The first
// argument selects the overload.
template <typename Kind>
void SetFilter(ColorFilter& object, Kind kind) {
  object.filter = std::make_shared<const engine::ColorFilter>(engine::ColorFilter{std::move(kind)});
}
template <typename Step>
void SetFilter(ImageFilter& object, Step step) {
  object.filter = engine::ImageFilter::Make(std::move(step));
}

}  // namespace

// Only attaches a default-made Gradient to the instance. Its shader is set by one of the init
// functions, which find the object through that instance.
void Gradient_Create(New<Gradient> gradient) { gradient.Make(); }
void Gradient_initLinear(Gradient& gradient, Point start, Point end, const Colors& stops,
                         const Matrix& matrix) {
  SetShader(gradient, LinearGradient{start, end, stops}, matrix);
}
void Gradient_initRadial(Gradient& gradient, Point center, double radius, const Colors& stops,
                         const Matrix& matrix) {
  // A radial gradient is the conical one with both centres equal and a start radius of 0: centre
  // (10, 10) with radius 50 runs from a circle of radius 0 to one of 50 around the same point.
  Gradient_initTwoPointConical(gradient, center, 0, center, radius, stops, matrix);
}
void Gradient_initSweep(Gradient& gradient, Point center, double start_angle, double end_angle,
                        const Colors& stops, const Matrix& matrix) {
  SetShader(
      gradient,
      SweepGradient{center, static_cast<float>(start_angle), static_cast<float>(end_angle), stops},
      matrix);
}
void Gradient_initTwoPointConical(Gradient& gradient, Point start, double start_radius, Point end,
                                  double end_radius, const Colors& stops, const Matrix& matrix) {
  SetShader(gradient,
            RadialGradient{start, static_cast<float>(start_radius), end,
                           static_cast<float>(end_radius), stops},
            matrix);
}

void ImageShader_Create(New<ImageShader> shader) { shader.Make(); }
void ImageShader_initWithImage(ImageShader& shader, Image& image, int64_t horizontal,
                               int64_t vertical, int64_t quality, const Matrix& matrix) {
  SetShader(shader,
            engine::ImageShader{image.image, ToEnum(horizontal, DlTileMode::kDecal),
                                ToEnum(vertical, DlTileMode::kDecal),
                                ToEnum(quality, ImageQuality::kCubic)},
            matrix);
}
// Drops only this object's share; other owners keep the shader alive. A paint read afterwards with
// this object gets a null shader.
void ImageShader_dispose(ImageShader& shader) { shader.shader = nullptr; }

void ColorFilter_Create(New<ColorFilter> filter) { filter.Make(); }
void ColorFilter_initMode(ColorFilter& filter, int64_t color, int64_t blend_mode) {
  // The cast keeps the low 32 bits of the colour: 0x1FF000000 becomes 0xFF000000. An unknown blend
  // mode counts as kSrcOver.
  SetFilter(filter,
            engine::ColorFilter::Blend{static_cast<uint32_t>(color), ToBlendMode(blend_mode)});
}
void ColorFilter_initMatrix(ColorFilter& filter, std::span<float> rows) {
  engine::ColorFilter::Table table;
  // Has to come before the copy, which writes as many numbers as the program passed and would run
  // past the table if there were more. Null arrives as an empty span and is refused too.
  if (rows.size() != table.rows.size()) vm::ThrowError("A colour matrix has 20 numbers.");
  std::ranges::copy(rows, table.rows.begin());
  SetFilter(filter, table);
}
void ColorFilter_initLinearToSrgbGamma(ColorFilter& filter) {
  SetFilter(filter, engine::ColorFilter::LinearToSrgb());
}
void ColorFilter_initSrgbToLinearGamma(ColorFilter& filter) {
  SetFilter(filter, engine::ColorFilter::SrgbToLinear());
}

void ImageFilter_Create(New<ImageFilter> filter) { filter.Make(); }
void ImageFilter_initBlur(ImageFilter& filter, double sigma_x, double sigma_y, int64_t tile_mode) {
  SetFilter(filter,
            engine::ImageFilter::Blur{static_cast<float>(sigma_x), static_cast<float>(sigma_y),
                                      ToEnum(tile_mode, DlTileMode::kDecal)});
}
void ImageFilter_initDilate(ImageFilter& filter, double radius_x, double radius_y) {
  SetFilter(filter, engine::ImageFilter::Dilate{static_cast<float>(radius_x),
                                                static_cast<float>(radius_y)});
}
void ImageFilter_initErode(ImageFilter& filter, double radius_x, double radius_y) {
  SetFilter(filter,
            engine::ImageFilter::Erode{static_cast<float>(radius_x), static_cast<float>(radius_y)});
}
void ImageFilter_initMatrix(ImageFilter& filter, const Matrix& matrix, int64_t quality) {
  SetFilter(filter, engine::ImageFilter::Transform{matrix, ToEnum(quality, ImageQuality::kCubic)});
}
void ImageFilter_initColorFilter(ImageFilter& filter, ColorFilter& color) {
  // A colour filter that holds nothing leaves this filter as it was. Otherwise its content is
  // copied into the step, so initialising the colour filter anew doesn't alter this one.
  if (color.filter) SetFilter(filter, *color.filter);
}
void ImageFilter_initComposeFilter(ImageFilter& filter, ImageFilter& outer, ImageFilter& inner) {
  // Assigned directly, as Compose already returns a finished filter and not a step for Make. The
  // raw pointers leave ownership with outer and inner, and an empty one goes in as null.
  filter.filter = engine::ImageFilter::Compose(outer.filter.get(), inner.filter.get());
}

}  // namespace engine::natives
