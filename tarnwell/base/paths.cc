/*
 * Joins components with slashes, knowing the first by its address; "a", "" and "b" give "a//b".
 */
#include "tarnwell/base/paths.h"

namespace tarnwell::base::paths {

std::string JoinPaths(std::initializer_list<std::string_view> components) {
  std::string path;
  for (const std::string_view& component : components) {
    if (&component != components.begin()) path += '/';
    path += component;
  }
  return path;
}

}  // namespace tarnwell::base::paths
