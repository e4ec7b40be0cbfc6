#pragma once

#include <string>

#include "tarnwell/css/style_types.h"

// Computed values as text, for scripts that ask for them. Numbers have six decimals.
namespace tarnwell {

std::string ToString(Color color);
// Empty for what is neither pixels nor percent.
std::string ToString(const Length& length);
std::string ToString(const OffsetLength& lengths);
// Empty for no image.
std::string ToString(const BackgroundImageDatum& image);

}  // namespace tarnwell
