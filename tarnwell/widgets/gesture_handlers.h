#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "tarnwell/renderer/ffi_types.h"

namespace tarnwell {

// What a script has attached to an element: somebody who wants to hear of a gesture.
struct GestureHandlerInfo {
  GestureType handler_type = GestureType::kTap;
  std::string tag;
  // Tags of those who may recognize theirs at the same time.
  std::vector<std::string> simultaneous_handlers;
};

// By the id that the script has given.
using GestureHandlers = std::map<uint32_t, GestureHandlerInfo>;

}  // namespace tarnwell
