#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "css/values/keyword_value.h"
#include "tarnwell/base/color.h"
#include "tarnwell/common/font_feature.h"
#include "tarnwell/common/length.h"
#include "tarnwell/common/style_keywords.h"
#include "tarnwell/css/css_value_id.h"

// The values of computed styles that are more than a number or a length.
namespace tarnwell {

// A keyword of the stylesheet engine in one byte. It turns into the engine's enum by itself, and
// into the value that the layout engine takes:
//
//   if (style.non_inherited().display == bo::Display::None) ...
//   BONodeStyleSetDisplay(node, style.non_inherited().display.value());
template <typename Enum>
class KeywordByte {
 public:
  constexpr KeywordByte(Enum keyword) : byte_(static_cast<uint8_t>(keyword)) {}
  explicit constexpr KeywordByte(uint8_t byte) : byte_(byte) {}
  constexpr uint8_t byte() const { return byte_; }
  constexpr operator Enum() const { return static_cast<Enum>(byte_); }
  constexpr BOKeywordValue value() const { return {kBOFirstKeywordTag + uint32_t{byte_}, {}}; }
  constexpr bool operator==(const KeywordByte&) const = default;
  constexpr bool operator==(Enum keyword) const { return Enum(*this) == keyword; }

 private:
  uint8_t byte_;
};

enum class OverflowType : uint8_t { kVisible = 0, kHidden = 1 };
enum class Visibility : uint8_t { kVisible = 0, kHidden = 1 };
enum class WhiteSpaceType : uint8_t { kNormal = 0, kNowrap = 1 };

// --- Text ---

// A multiple of the font size, or a length: auto for "normal". Percent in the element's own style
// alone; what children inherit is absolute.
using LineHeight = std::variant<float, Length>;

struct ShadowData {
  bool is_current_color = false;  // The colour is transparent then.
  Color color;
  OffsetLength offset{Length::Fixed(0), Length::Fixed(0)};
  Length blur = Length::Fixed(0);
  Length spread = Length::Fixed(0);
  bool inset = false;

  // Two are equal if they are drawn alike.
  bool operator==(const ShadowData& other) const {
    return color == other.color && offset == other.offset && blur == other.blur &&
           spread == other.spread && inset == other.inset;
  }
};

// --- Borders ---

struct BorderSide {
  Color color = kBlack;
  Length width = Length::Fixed(3);  // Of no effect while there is no style.
  EBorderStyle style = EBorderStyle::kNone;

  bool operator==(const BorderSide&) const = default;
};

struct BorderData {
  BorderSide left, top, right, bottom;
  // Horizontal radius, then vertical.
  OffsetLength top_left_radius{Length::Fixed(0), Length::Fixed(0)};
  OffsetLength top_right_radius{Length::Fixed(0), Length::Fixed(0)};
  OffsetLength bottom_left_radius{Length::Fixed(0), Length::Fixed(0)};
  OffsetLength bottom_right_radius{Length::Fixed(0), Length::Fixed(0)};

  bool operator==(const BorderData&) const = default;
};

// --- Images ---

// The stops may be fewer than the colours: a colour whose position isn't supported has none.
struct LinearGradient {
  float angle = 0;  // In radians.
  std::vector<Color> colors;
  std::vector<Length> stops;
  bool repeating = false;

  bool operator==(const LinearGradient&) const = default;
};

// Always a circle.
struct RadialGradient {
  using Size = GradientSize;

  OffsetLength center;
  float radius = 0;  // In pixels, with Size::kRadius.
  Size size = Size::kFarthestCorner;
  std::vector<Color> colors;
  std::vector<float> stops;  // As fractions of the radius.
  bool repeating = false;

  bool operator==(const RadialGradient&) const = default;
};

struct ConicGradient {
  float angle = 0;  // In radians.
  OffsetLength center;
  std::vector<Color> colors;
  std::vector<float> stops;  // As fractions of a turn.

  bool operator==(const ConicGradient&) const = default;
};

// Nothing, a url as it was written, or a gradient.
using BackgroundImageDatum =
    std::variant<std::monostate, std::string, LinearGradient, RadialGradient, ConicGradient>;

using BackgroundSize = std::variant<BoxFit, OffsetLength>;

struct EdgeOffset {
  CSSValueID edge;  // kLeft, kRight, kTop or kBottom
  Length offset;

  bool operator==(const EdgeOffset&) const = default;
};

// An element has up to two background images and two mask images, each with its own settings.
template <typename T>
using Layers = std::pair<T, T>;

// --- Others ---

struct WillChangeData {
  bool contents = false;
  bool scroll_position = false;

  bool operator==(const WillChangeData&) const = default;
};

}  // namespace tarnwell
