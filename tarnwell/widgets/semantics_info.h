#pragma once

#include <string>

namespace tarnwell {

// What a screen reader is told of an element.
struct SemanticsInfo {
  std::string label;
  std::string role;
  bool hidden = true;
  bool disabled = false;
};

}  // namespace tarnwell
