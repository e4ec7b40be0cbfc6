#pragma once

#include <string>

#include "tarnwell/base/color.h"

namespace tarnwell::css {

// Of a text that a script gives for a colour. Transparent if it is none.
Color ParseColor(const std::string& text);

}  // namespace tarnwell::css
