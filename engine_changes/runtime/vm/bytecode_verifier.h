// Checks a function's code before it first runs, so that the interpreter needn't.
#pragma once

#include "engine_changes/runtime/vm/bytecode.h"

namespace vm {

// Raises a CompilationError for code that could leave its frame, its instructions or its constants.
// Tells the bytecode how deep its stack gets. What objects are is checked when they are used.
void VerifyBytecode(const Function& function, Bytecode& bytecode);

}  // namespace vm
