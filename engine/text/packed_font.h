#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace engine {

// The plain font in a WOFF or WOFF2 file. Empty when the bytes are no such file, or a damaged one.
std::vector<uint8_t> UnpackFont(std::span<const uint8_t> bytes);

// Whether the bytes begin like such a file.
bool IsPackedFont(std::span<const uint8_t> bytes);

}  // namespace engine
