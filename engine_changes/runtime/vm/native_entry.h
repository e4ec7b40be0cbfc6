// Native functions of bytecode: those that the interpreter knows itself, and the embedder's.
#pragma once

#include <string_view>

#include "engine_changes/runtime/vm/bytecode.h"

namespace vm {

// The number of the function's row in recognized_methods.inc, counted from 1; 0 when it has none.
uint8_t RecognizedKindOf(const IsolateGroup& group, const Function& function);
uint8_t RecognizedKindNamed(std::string_view kind);

// How many values a NativeCall takes from the stack.
int NativeArgumentCount(const NativeCallData& native);

// How the embedder's functions are called, with local handles of their own.
Value AutoScopeNativeCallWrapper(Isolate& isolate, Dart_NativeFunction function,
                                 const Arguments& arguments);

// Finds the embedder's function for the first call. Throws when there is none.
void LinkNativeCall(const IsolateGroup& group, Function& function, NativeCallData& native);

}  // namespace vm
