#pragma once

#include <cstdint>

// Keywords of styles that the framework gets as they are.
namespace tarnwell {

enum class PointerEvents : uint8_t { kAuto = 6, kNone = 7 };

enum class TextAlign : uint8_t { kLeft, kRight, kCenter, kJustify, kStart, kEnd };
enum class TextOverflow : uint8_t { kClip = 0, kFade = 1, kEllipsis = 2, kVisible = 3 };
enum class TextDirection : uint8_t { kRtl = 0, kLtr = 1 };
enum class VerticalAlign : uint8_t { kBaseline = 0, kTop = 3, kBottom = 4, kMiddle = 5 };
enum class TextDecorationLine : uint8_t {
  kNone = 0,
  kUnderline = 1,
  kOverline = 2,
  kLineThrough = 4
};
enum class TextDecorationStyle : uint8_t { kSolid, kDouble, kDotted, kDashed, kWavy };

enum class FontStyle : uint8_t { kNormal = 0, kItalic = 1 };
enum class FontWeight : uint8_t { k100, k200, k300, k400, k500, k600, k700, k800, k900 };

enum class EBorderStyle : uint8_t { kNone = 0, kSolid = 1, kDashed = 2, kDotted = 3 };

enum class ImageRepeat : uint8_t { kRepeat = 0, kRepeatX = 1, kRepeatY = 2, kNoRepeat = 3 };

// How an image fits into its box.
enum class BoxFit : uint8_t {
  kScaleToFill = 0,
  kAspectFit = 1,   // "contain"
  kAspectFill = 2,  // "cover"
  kWidthFix = 3,
  kHeightFix = 4,
  kCenter = 5,  // In its own size: "auto"
  kAuto = 7,
};

// Where a radial gradient ends; kRadius: it says so itself.
enum class GradientSize : uint8_t {
  kFarthestCorner = 0,
  kClosestSide = 1,
  kClosestCorner = 2,
  kFarthestSide = 3,
  kRadius = 4
};

enum class FilterType : uint8_t {
  kBlur = 0,
  kBrightness = 1,
  kContrast = 2,
  kSaturate = 3,
  kHueRotate = 4,
  kInvert = 5,
  kOpacity = 6,
  kGrayscale = 7,
  kSepia = 8,
  kNone = 10
};

}  // namespace tarnwell
