#pragma once

#include "tarnwell/jsbinding/isolate_data.h"

namespace tarnwell::qp {

// Gives the pages' scripts their world, the global object `TarnwellGlobal`. One that is there
// already keeps what it has.
void SetupBindings(Runtime& runtime, IsolateData& data);

}  // namespace tarnwell::qp
