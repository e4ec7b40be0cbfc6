#pragma once

#include <array>
#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <vector>

#include "engine/display_list/geometry.h"

// How text looks and how a paragraph is set. The numbers of the enumerations arrive from outside.
// Lengths are pixels and may be any float: one that isn't finite counts as unset.
namespace engine {

enum class TextAlign : uint8_t { kLeft, kRight, kCenter, kJustify, kStart, kEnd };
enum class TextDirection : uint8_t { kRightToLeft, kLeftToRight };
enum class FontSlant : uint8_t { kNormal, kItalic };

enum TextDecoration : uint8_t { kUnderline = 1, kOverline = 2, kLineThrough = 4 };
enum class DecorationStyle : uint8_t { kSolid, kDouble, kDotted, kDashed, kWavy };

// A line height that comes from the font.
inline constexpr float kNormalHeight = std::numeric_limits<float>::quiet_NaN();

// Lines under, over and through text that are as thick as the font suggests.
inline constexpr float kFontThickness = std::numeric_limits<float>::quiet_NaN();

struct FontFeature {
  std::array<char, 4> tag;
  int32_t value;
};

struct TextShadow {
  uint32_t color = 0xFF000000;
  Point offset;
  float blur_sigma = 0;
};

// What decides which font is taken.
struct FontChoice {
  // In order of preference. Where none of them has a character, the system's fonts are searched.
  std::vector<std::string> families = {};
  int weight = 3;  // 0 to 8: thin (100) to black (900)
  FontSlant slant = FontSlant::kNormal;
  std::string locale =
      {};  // such as "zh-Hans": Chinese and Japanese write one character differently

  bool operator==(const FontChoice&) const = default;
};

struct TextStyle {
  FontChoice font = {};
  float font_size = 14;
  std::vector<FontFeature> features = {};
  float letter_spacing = 0;
  float word_spacing = 0;
  float height = kNormalHeight;  // of a line, in font sizes
  // Spreads what the height adds evenly above and below, not in proportion to the font.
  bool half_leading = false;

  uint32_t color = 0xFF000000;
  uint32_t background_color = 0;
  uint8_t decoration = 0;  // TextDecoration, any of them
  DecorationStyle decoration_style = DecorationStyle::kSolid;
  uint32_t decoration_color = 0xFF000000;
  float decoration_thickness = kFontThickness;
  std::vector<TextShadow> shadows = {};  // the first one lies undermost
};

// The least height of every line, as if each began with a letter of this font.
struct StrutStyle {
  FontChoice font = {};
  float font_size = 14;
  float height = kNormalHeight;
  bool half_leading = false;
  float leading = -1;  // in font sizes, half of it above and half below; negative: the font's own
  bool force_height = false;  // lines grow no higher than this either
};

struct ParagraphStyle {
  TextAlign align = TextAlign::kStart;
  TextDirection direction = TextDirection::kLeftToRight;
  bool soft_wrap = true;   // false: lines end only where the text says so
  uint32_t max_lines = 0;  // 0: as many as there are
  // Ends the last line that is allowed when text is left over, and without soft wrap every line
  // that is too long.
  std::u16string ellipsis = {};
  // Whether the height of the style also counts above the first line and below the last.
  bool height_above_first_line = true;
  bool height_below_last_line = true;
  std::optional<StrutStyle> strut = {};
  TextStyle text = {};  // of text to which no other style is given
};

enum class PlaceholderAlignment : uint8_t {
  kBaseline,       // the box's own baseline on that of the text
  kAboveBaseline,  // stands on the baseline
  kBelowBaseline,  // hangs from it
  kTop,            // top edges of box and text are level
  kBottom,
  kMiddle,
};
enum class TextBaseline : uint8_t { kAlphabetic, kIdeographic };

// A box that flows with the text. The paragraph leaves it empty: see RectsOfPlaceholders.
struct Placeholder {
  float width = 0;
  float height = 0;
  PlaceholderAlignment alignment = PlaceholderAlignment::kBaseline;
  TextBaseline baseline = TextBaseline::kAlphabetic;  // the line's that counts
  float baseline_offset = 0;                          // from the box's top to its own baseline
};

}  // namespace engine
