// Native functions of bytecode: those that the interpreter knows itself, and the embedder's.
#pragma once

#include "engine_changes/runtime/vm/bytecode.h"

namespace vm {

// A row of recognized_methods.inc.
struct RecognizedMethod {
  std::string_view library;
  std::string_view klass;
  std::string_view member;
  int arguments;
  CompiledCode function;
};

// The number of the function's row, counted from 1; 0 when it has none.
uint8_t RecognizedKindOf(const IsolateGroup& group, const Function& function);

// How many values a NativeCall takes from the stack.
int NativeArgumentCount(const NativeCallData& native);

}  // namespace vm
