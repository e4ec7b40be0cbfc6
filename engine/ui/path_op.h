#pragma once

#include <optional>

#include "engine/display_list/path.h"

namespace engine {

enum class PathOperation { kDifference, kIntersect, kUnion, kXor, kReverseDifference };

// The area that the operation makes of two areas, with lines in place of curves. Nothing for paths
// with a coordinate that isn't finite.
std::optional<Path> Combine(const Path& first, const Path& second, PathOperation operation);

}  // namespace engine
