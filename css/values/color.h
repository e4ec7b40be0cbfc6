// Colours as text: the named colours, hexadecimal digits, the hsl() model, and the text that a
// colour is written back as. Reading rgb() and hsl() needs tokens and lies in the value grammar.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "css/values/values.h"

namespace bo {

// "transparent" and the colour names of CSS, in any letter case.
std::optional<Rgba> named_color(std::string_view name);

// The digits behind "#": 3, 4, 6 or 8 of them.
std::optional<Rgba> hex_color(std::string_view digits);

// A channel or alpha given as a fraction; what lies outside 0 to 1 is taken as the nearest end.
uint8_t color_byte(float fraction);

// Hue in degrees, the rest as fractions.
Rgba hsl_color(float hue, float saturation, float lightness, uint8_t alpha);

// The colour's name where it has one, else "rgb(1, 2, 3)" or "rgba(1, 2, 3, 0.5)".
void append_color_text(std::string& out, Rgba color);

}  // namespace bo
