// An instance with what is in it, for the log.
#pragma once

#include <string>

#include "engine/vm/isolate.h"

namespace vm {

std::string ToCStringWithFields(IsolateGroup& group, Value instance, int depth);

}  // namespace vm
