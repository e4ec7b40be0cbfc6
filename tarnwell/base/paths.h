#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

namespace tarnwell::base::paths {

// With one "/" between two components; separators in the components stay as they are.
std::string JoinPaths(std::initializer_list<std::string_view> components);

}  // namespace tarnwell::base::paths
