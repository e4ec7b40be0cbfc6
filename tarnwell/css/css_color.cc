/*
 * Has the stylesheet engine parse a colour, then swaps its red and blue bytes.
 */
#include "tarnwell/css/css_color.h"

#include "css/sheet/exports.h"

namespace tarnwell::css {

Color ParseColor(const std::string& text) {
  const uint32_t abgr = BOParseColorFromString(text.c_str());
  return Color((abgr & 0xFF00FF00) | (abgr & 0xFF) << 16 | (abgr >> 16 & 0xFF));
}

}  // namespace tarnwell::css
