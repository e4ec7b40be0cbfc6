#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <variant>
#include <vector>

#include "engine/display_list/dl_image.h"
#include "engine/display_list/geometry.h"

// How something is drawn. Colours are one word, 0xAARRGGBB, not multiplied by alpha.
namespace engine {

// How a drawing meets what is there already; the numbers arrive from outside. Every mode acts only
// where something is drawn, in proportion to how far it covers a pixel.
enum class DlBlendMode : uint8_t {
  kClear,
  kSrc,
  kDst,
  kSrcOver,
  kDstOver,
  kSrcIn,
  kDstIn,
  kSrcOut,
  kDstOut,
  kSrcATop,
  kDstATop,
  kXor,
  kPlus,
  kModulate,
  kScreen,
  kOverlay,
  kDarken,
  kLighten,
  kColorDodge,
  kColorBurn,
  kHardLight,
  kSoftLight,
  kDifference,
  kExclusion,
  kMultiply,
  kHue,
  kSaturation,
  kColor,
  kLuminosity,
  kLast = kLuminosity,
};

enum class DlDrawStyle : uint8_t { kFill, kStroke };
enum class DlStrokeCap : uint8_t { kButt, kRound, kSquare };
enum class DlStrokeJoin : uint8_t { kMiter, kRound, kBevel };

// What lies beyond the ends of a gradient or the edges of an image.
enum class DlTileMode : uint8_t {
  kClamp,  // the last colour goes on
  kRepeat,
  kMirror,
  kDecal,  // nothing
};

// Colours at places from 0 to 1 in rising order. Without places they lie at equal distances.
// Between them the colours are mixed as stylesheets have it: towards a transparent one they only
// fade.
struct ColorStops {
  std::vector<uint32_t> colors = {};
  std::vector<float> places = {};
  DlTileMode tile_mode = DlTileMode::kClamp;
};

struct LinearGradient {
  Point start;
  Point end;
  ColorStops stops;
};
// Between two circles. A plain radial gradient starts at its own centre with radius 0.
struct RadialGradient {
  Point start;
  float start_radius = 0;
  Point end;
  float end_radius = 0;
  ColorStops stops;
};
// Around a point, clockwise; angles in radians from the positive x axis.
struct SweepGradient {
  Point center;
  float start_angle = 0;
  float end_angle = 0;
  ColorStops stops;
};
struct ImageShader {
  std::shared_ptr<const DlImage> image;
  DlTileMode horizontal = DlTileMode::kClamp;
  DlTileMode vertical = DlTileMode::kClamp;
  ImageQuality quality = ImageQuality::kLinear;
};

// A colour for every point, in place of the one colour of a paint, whose alpha still counts.
struct DlShader {
  std::variant<LinearGradient, RadialGradient, SweepGradient, ImageShader> kind;
  // From the shader's coordinates to those of the drawing.
  Matrix matrix;
};

// Changes colours one by one.
struct ColorFilter {
  // The colour blended onto the picture, which is the destination.
  struct Blend {
    uint32_t color;
    DlBlendMode mode;
    bool operator==(const Blend&) const = default;
  };
  // Rows for red, green, blue and alpha, each with factors for these four and an offset in units
  // of 255. Works on colours that aren't multiplied by alpha.
  struct Table {
    std::array<float, 20> rows;
    bool operator==(const Table&) const = default;
  };
  struct LinearToSrgb {
    bool operator==(const LinearToSrgb&) const = default;
  };
  struct SrgbToLinear {
    bool operator==(const SrgbToLinear&) const = default;
  };

  std::variant<Blend, Table, LinearToSrgb, SrgbToLinear> kind;
  bool operator==(const ColorFilter&) const = default;
};

// Changes a finished layer as a picture: its steps one after the other.
struct ImageFilter {
  // Lengths are in the coordinates of the drawing.
  struct Blur {
    float sigma_x;
    float sigma_y;
    DlTileMode tile_mode = DlTileMode::kDecal;
    bool operator==(const Blur&) const = default;
  };
  struct Dilate {
    float radius_x;
    float radius_y;
    bool operator==(const Dilate&) const = default;
  };
  struct Erode {
    float radius_x;
    float radius_y;
    bool operator==(const Erode&) const = default;
  };
  struct Transform {
    Matrix matrix;
    ImageQuality quality = ImageQuality::kLinear;
    bool operator==(const Transform&) const = default;
  };
  using Step = std::variant<Blur, Dilate, Erode, Transform, ColorFilter>;

  std::vector<Step> steps;
  bool operator==(const ImageFilter&) const = default;

  static std::shared_ptr<const ImageFilter> Make(Step step) {
    return std::make_shared<const ImageFilter>(ImageFilter{{std::move(step)}});
  }
  // `inner` works first. Either may be null.
  static std::shared_ptr<const ImageFilter> Compose(const ImageFilter* outer,
                                                    const ImageFilter* inner);
};

// Softens the edges of a shape before it is coloured: shadows are drawn with it.
struct MaskBlur {
  enum class Part : uint8_t {
    kAll,
    kSolid,  // soft outside, full inside
    kOuter,  // only what lies outside the shape
    kInner,  // only what lies inside
  };
  float sigma = 0;  // 0: no blur
  Part part = Part::kAll;
};

struct DlPaint {
  uint32_t color = 0xFF000000;
  DlBlendMode blend_mode = DlBlendMode::kSrcOver;
  DlDrawStyle style = DlDrawStyle::kFill;
  DlStrokeCap stroke_cap = DlStrokeCap::kButt;
  DlStrokeJoin stroke_join = DlStrokeJoin::kMiter;
  bool anti_alias = true;
  float stroke_width = 0;  // 0: as thin as a pixel, whatever the scale
  float stroke_miter = 4;
  MaskBlur mask_blur = {};
  std::shared_ptr<const DlShader> shader = nullptr;
  std::shared_ptr<const ColorFilter> color_filter = nullptr;
  std::shared_ptr<const ImageFilter> image_filter = nullptr;

  static DlPaint Fill(uint32_t color) { return {.color = color}; }
  static DlPaint Stroke(uint32_t color, float width) {
    return {.color = color, .style = DlDrawStyle::kStroke, .stroke_width = width};
  }
};

// The words in which the framework hands a paint over. Each is stored so that zero means the
// default: numbers XOR their default, floats as their bits.
struct PaintWords {
  enum Index {
    kNoAntiAlias,
    kColor,
    kBlendMode,
    kStyle,
    kStrokeWidth,
    kStrokeCap,
    kStrokeJoin,
    kStrokeMiter,
    kQuality,
    kHasMaskBlur,
    kMaskBlurPart,
    kMaskBlurSigma,
    kInvertColors,
    kUnused,
    kCount,
  };
  static_assert(kCount == 14);

  DlPaint paint;
  ImageQuality quality = ImageQuality::kNearest;

  // Numbers that name nothing count as the default.
  static PaintWords Read(std::span<const uint32_t, kCount> words);
};

}  // namespace engine
