// What the interpreter asks the rest of the machine for.
#pragma once

#include "engine/vm/isolate.h"

namespace vm {

// The function that a call of a name reaches, asked when the look-up cache doesn't know it. Null:
// the receiver's class has none.
Function* DRT_InterpretedInstanceCallMissHandler(IsolateGroup& group, Value receiver, Value name);

// Nothing is compiled while the program runs, so nobody gets here.
[[noreturn]] void DRT_CompileInterpretedFunction(Function& function);

// The vector for an instance. For a class its own type arguments are given; a type brings them.
Value DRT_GetInstanceTypeArguments(IsolateGroup& group, Value class_or_type, Value type_arguments);

// How a number of C lies in memory.
struct NativeTypeInfo {
  int64_t size;               // in bytes
  uint32_t typed_data_class;  // the one that has such elements, in the heap as well as outside
};
NativeTypeInfo DRT_GetNativeTypeInfo(IsolateGroup& group, TypeObject& type);

// For functions of the program that C code calls.
Thread& DLRT_GetThreadForBytecodeNativeCallbackTrampoline();

}  // namespace vm
