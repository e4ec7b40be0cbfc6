// What every program finds in "dart:core": core_members.inc lists it.
#pragma once

#include "engine/vm/isolate.h"

namespace vm {

// Gives the predefined classes and the library's own class their members.
void BuildCoreLibrary(IsolateGroup& group, Class& top_level);

}  // namespace vm
