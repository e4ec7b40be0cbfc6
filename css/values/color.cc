/*
 * Turns colour names, hex digits and HSL values into RGBA bytes, and bytes back into text.
 * named_colors serves both ways: named_color searches it by name, append_color_text by value among
 * the rows marked as written. The two aren't exact mirrors: transparent is read by name but
 * written as rgba(0, 0, 0, 0), and a name may come back as its synonym.
 */
#include "css/values/color.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace bo {
namespace {

struct NamedColor {
  std::string_view name;
  uint32_t rgb;
  // Of the names that share a colour, one is used for writing. "linen" was never written by name,
  // and tools compare the texts.
  bool written = true;
};

// Names are in lower case, since named_color compares them with a lower-cased copy. No colour has
// more than one written row, so the text doesn't depend on the order: cyan comes back as aqua.
constexpr NamedColor named_colors[] = {
    {"aliceblue", 0xf0f8ff},
    {"antiquewhite", 0xfaebd7},
    {"aqua", 0x00ffff},
    {"aquamarine", 0x7fffd4},
    {"azure", 0xf0ffff},
    {"beige", 0xf5f5dc},
    {"bisque", 0xffe4c4},
    {"black", 0x000000},
    {"blanchedalmond", 0xffebcd},
    {"blue", 0x0000ff},
    {"blueviolet", 0x8a2be2},
    {"brown", 0xa52a2a},
    {"burlywood", 0xdeb887},
    {"cadetblue", 0x5f9ea0},
    {"chartreuse", 0x7fff00},
    {"chocolate", 0xd2691e},
    {"coral", 0xff7f50},
    {"cornflowerblue", 0x6495ed},
    {"cornsilk", 0xfff8dc},
    {"crimson", 0xdc143c},
    {"cyan", 0x00ffff, false},
    {"darkblue", 0x00008b},
    {"darkcyan", 0x008b8b},
    {"darkgoldenrod", 0xb8860b},
    {"darkgray", 0xa9a9a9},
    {"darkgreen", 0x006400},
    {"darkgrey", 0xa9a9a9, false},
    {"darkkhaki", 0xbdb76b},
    {"darkmagenta", 0x8b008b},
    {"darkolivegreen", 0x556b2f},
    {"darkorange", 0xff8c00},
    {"darkorchid", 0x9932cc},
    {"darkred", 0x8b0000},
    {"darksalmon", 0xe9967a},
    {"darkseagreen", 0x8fbc8f},
    {"darkslateblue", 0x483d8b},
    {"darkslategray", 0x2f4f4f},
    {"darkslategrey", 0x2f4f4f, false},
    {"darkturquoise", 0x00ced1},
    {"darkviolet", 0x9400d3},
    {"deeppink", 0xff1493},
    {"deepskyblue", 0x00bfff},
    {"dimgray", 0x696969},
    {"dimgrey", 0x696969, false},
    {"dodgerblue", 0x1e90ff},
    {"firebrick", 0xb22222},
    {"floralwhite", 0xfffaf0},
    {"forestgreen", 0x228b22},
    {"fuchsia", 0xff00ff},
    {"gainsboro", 0xdcdcdc},
    {"ghostwhite", 0xf8f8ff},
    {"gold", 0xffd700},
    {"goldenrod", 0xdaa520},
    {"gray", 0x808080},
    {"green", 0x008000},
    {"greenyellow", 0xadff2f},
    {"grey", 0x808080, false},
    {"honeydew", 0xf0fff0},
    {"hotpink", 0xff69b4},
    {"indianred", 0xcd5c5c},
    {"indigo", 0x4b0082},
    {"ivory", 0xfffff0},
    {"khaki", 0xf0e68c},
    {"lavender", 0xe6e6fa},
    {"lavenderblush", 0xfff0f5},
    {"lawngreen", 0x7cfc00},
    {"lemonchiffon", 0xfffacd},
    {"lightblue", 0xadd8e6},
    {"lightcoral", 0xf08080},
    {"lightcyan", 0xe0ffff},
    {"lightgoldenrodyellow", 0xfafad2},
    {"lightgray", 0xd3d3d3},
    {"lightgreen", 0x90ee90},
    {"lightgrey", 0xd3d3d3, false},
    {"lightpink", 0xffb6c1},
    {"lightsalmon", 0xffa07a},
    {"lightseagreen", 0x20b2aa},
    {"lightskyblue", 0x87cefa},
    {"lightslategray", 0x778899, false},
    {"lightslategrey", 0x778899},
    {"lightsteelblue", 0xb0c4de},
    {"lightyellow", 0xffffe0},
    {"lime", 0x00ff00},
    {"limegreen", 0x32cd32},
    {"linen", 0xfaf0e6, false},
    {"magenta", 0xff00ff, false},
    {"maroon", 0x800000},
    {"mediumaquamarine", 0x66cdaa},
    {"mediumblue", 0x0000cd},
    {"mediumorchid", 0xba55d3},
    {"mediumpurple", 0x9370db},
    {"mediumseagreen", 0x3cb371},
    {"mediumslateblue", 0x7b68ee},
    {"mediumspringgreen", 0x00fa9a},
    {"mediumturquoise", 0x48d1cc},
    {"mediumvioletred", 0xc71585},
    {"midnightblue", 0x191970},
    {"mintcream", 0xf5fffa},
    {"mistyrose", 0xffe4e1},
    {"moccasin", 0xffe4b5},
    {"navajowhite", 0xffdead},
    {"navy", 0x000080},
    {"oldlace", 0xfdf5e6},
    {"olive", 0x808000},
    {"olivedrab", 0x6b8e23},
    {"orange", 0xffa500},
    {"orangered", 0xff4500},
    {"orchid", 0xda70d6},
    {"palegoldenrod", 0xeee8aa},
    {"palegreen", 0x98fb98},
    {"paleturquoise", 0xafeeee},
    {"palevioletred", 0xdb7093},
    {"papayawhip", 0xffefd5},
    {"peachpuff", 0xffdab9},
    {"peru", 0xcd853f},
    {"pink", 0xffc0cb},
    {"plum", 0xdda0dd},
    {"powderblue", 0xb0e0e6},
    {"purple", 0x800080},
    {"rebeccapurple", 0x663399},
    {"red", 0xff0000},
    {"rosybrown", 0xbc8f8f},
    {"royalblue", 0x4169e1},
    {"saddlebrown", 0x8b4513},
    {"salmon", 0xfa8072},
    {"sandybrown", 0xf4a460},
    {"seagreen", 0x2e8b57},
    {"seashell", 0xfff5ee},
    {"sienna", 0xa0522d},
    {"silver", 0xc0c0c0},
    {"skyblue", 0x87ceeb},
    {"slateblue", 0x6a5acd},
    {"slategray", 0x708090, false},
    {"slategrey", 0x708090},
    {"snow", 0xfffafa},
    {"springgreen", 0x00ff7f},
    {"steelblue", 0x4682b4},
    {"tan", 0xd2b48c},
    {"teal", 0x008080},
    {"thistle", 0xd8bfd8},
    {"tomato", 0xff6347},
    {"turquoise", 0x40e0d0},
    {"violet", 0xee82ee},
    {"wheat", 0xf5deb3},
    {"white", 0xffffff},
    {"whitesmoke", 0xf5f5f5},
    {"yellow", 0xffff00},
    {"yellowgreen", 0x9acd32},
};
// named_color finds names by binary search, which could miss some if a row were out of place.
static_assert(std::ranges::is_sorted(named_colors, {}, &NamedColor::name));

// This is 20, for lightgoldenrodyellow. It also has to cover transparent, which isn't in the table
// but goes through the same buffer.
constexpr size_t longest_name = std::ranges::max(named_colors, {}, [](const NamedColor& color) {
                                  return color.name.size();
                                }).name.size();

constexpr Rgba opaque(uint32_t rgb) {
  return {uint8_t(rgb >> 16), uint8_t(rgb >> 8), uint8_t(rgb), 255};
}

constexpr int hex_digit(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  // Setting this bit makes capitals small; apart from A to F and a to f no character lands in the
  // range.
  const char lower = c | 0x20;
  return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
}

// The fewest decimals that lead back to the same byte: two, else three.
void append_alpha(std::string& out, uint8_t alpha) {
  // 128 gives 0.50, which leads back to 127.5 and rounds to 128, so two decimals do. 127 would
  // give 0.50 as well and come back as 128, so it is written as 0.498.
  int thousandths = int(std::lround(alpha / 255.0 * 100)) * 10;
  if (std::lround(thousandths / 1000.0 * 255) != alpha) {
    thousandths = int(std::lround(alpha / 255.0 * 1000));
  }
  out += thousandths >= 1000 ? '1' : '0';
  if (thousandths % 1000 == 0) return;
  // The added 1000 keeps leading zeros: for alpha 5, 20 becomes 1020, then 020, and without the
  // trailing zero 02, giving 0.02.
  std::string decimals = std::to_string(1000 + thousandths).substr(1);
  decimals.erase(decimals.find_last_not_of('0') + 1);
  out += '.';
  out += decimals;
}

}  // namespace

std::optional<Rgba> named_color(std::string_view name) {
  // Longer names can't match, and they wouldn't fit into the buffer below.
  if (name.size() > longest_name) return {};
  std::array<char, longest_name> buffer;
  std::ranges::transform(name, buffer.begin(),
                         [](char c) { return c >= 'A' && c <= 'Z' ? char(c | 0x20) : c; });
  const std::string_view lower(buffer.data(), name.size());
  const auto found = std::ranges::lower_bound(named_colors, lower, {}, &NamedColor::name);
  // lower_bound gives the first row not less than the name, which may be a different name or the
  // end.
  if (found != std::end(named_colors) && found->name == lower) return opaque(found->rgb);
  if (lower == "transparent") return Rgba{0, 0, 0, 0};
  return {};
}

std::optional<Rgba> hex_color(std::string_view digits) {
  const bool short_form = digits.size() == 3 || digits.size() == 4;
  if (!short_form && digits.size() != 6 && digits.size() != 8) return {};
  // Alpha starts at 255, so three or six digits give an opaque colour.
  std::array<uint8_t, 4> channels{0, 0, 0, 255};
  const size_t digits_per_channel = short_form ? 1 : 2;
  for (size_t i = 0; i < digits.size(); i += digits_per_channel) {
    const int high = hex_digit(digits[i]);
    // In the short form this is the same digit again, so f80 reads as ff8800: 15 * 16 + 15 = 255,
    // 8 * 16 + 8 = 136, and 0.
    const int low = hex_digit(digits[i + digits_per_channel - 1]);
    if (high < 0 || low < 0) return {};
    channels[i / digits_per_channel] = uint8_t(high * 16 + low);
  }
  return Rgba{channels[0], channels[1], channels[2], channels[3]};
}

uint8_t color_byte(float fraction) {
  // The comparison also sends not-a-number to 0.
  if (!(fraction > 0)) return 0;
  return uint8_t(std::lround(std::min(fraction, 1.0f) * 255));
}

Rgba hsl_color(float hue, float saturation, float lightness, uint8_t alpha) {
  saturation = std::clamp(saturation, 0.0f, 1.0f);
  lightness = std::clamp(lightness, 0.0f, 1.0f);
  // An infinite hue would make fmod return not-a-number, and the colour would come out black.
  if (!std::isfinite(hue)) hue = 0;
  const float amplitude = saturation * std::min(lightness, 1 - lightness);
  const auto channel = [&](float offset) {
    // k is the place on a circle of twelve steps of 30 degrees, shifted for each channel. For hue
    // 120, saturation 1 and lightness 0.5 the amplitude is 0.5; red has k = 4 and gives 0.5 - 0.5
    // = 0, green has k = 0 and gives 0.5 + 0.5 = 1, blue has k = 8 and gives 0.
    float k = std::fmod(offset + hue / 30, 12.0f);
    // fmod keeps the sign, so hue -120 gives red -4, which becomes 8, as for 240.
    if (k < 0) k += 12;
    return color_byte(lightness - amplitude * std::clamp(std::min(k - 3, 9 - k), -1.0f, 1.0f));
  };
  return {channel(0), channel(8), channel(4), alpha};
}

void append_color_text(std::string& out, Rgba color) {
  if (color.alpha == 255) {
    const uint32_t rgb = uint32_t(color.red) << 16 | uint32_t(color.green) << 8 | color.blue;
    // The table is ordered by name, so finding a value takes a walk through the rows. With its row
    // passed over, linen is written as rgb(250, 240, 230).
    const auto named = std::ranges::find_if(
        named_colors, [&](const NamedColor& row) { return row.written && row.rgb == rgb; });
    if (named != std::end(named_colors)) {
      out += named->name;
      return;
    }
  }
  out += color.alpha == 255 ? "rgb(" : "rgba(";
  out += std::to_string(color.red) + ", " + std::to_string(color.green) + ", " +
         std::to_string(color.blue);
  if (color.alpha != 255) {
    out += ", ";
    append_alpha(out, color.alpha);
  }
  out += ')';
}

}  // namespace bo
