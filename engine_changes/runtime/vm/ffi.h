// C memory and C functions for programs in bytecode.
//
// A program names the types of C by classes of "dart:ffi": Int8 to Uint64, Float and Double, the
// integers of C as this machine has them (Int, Long, Size...), Pointer and Void. A function type
// made of them tells how a C function is called.
#pragma once

#include <span>
#include <string_view>

#include "engine/vm/isolate.h"

namespace vm {

struct NativeType {
  enum class Kind { kVoid, kNumber, kPointer };
  Kind kind = Kind::kVoid;
  Dart_TypedDataType element = kDartInt64;  // a number lies in memory like one of these

  // Raises an error when C has nothing like the type.
  static NativeType From(IsolateGroup& group, TypeObject& type);

  bool is_integer() const;
  int64_t size() const;
  Value Read(const void* memory) const;
  void Write(Value value, void* memory) const;  // raises an error when the value doesn't fit
};

// The integer of C that the function's type argument names.
NativeType AbiSpecificInteger(IsolateGroup& group, Value type_arguments);

// Where something lies from `offset` on: within typed data, or behind a pointer, whose end nobody
// knows.
uint8_t* MemoryAt(Value base, int64_t offset, int64_t size);

Value NewPointer(IsolateGroup& group, uintptr_t address);
uintptr_t AddressOf(Value pointer);  // null: 0

// ---- Functions ------------------------------------------------------------------------------

// The data of the functions between the program and C.
struct FfiTrampoline {
  enum Column { kCallbackTarget, kNativeType, kAddress, kExceptionalReturn, kColumns };
};

// A closure that calls the C function at the address.
Value NativeFunctionAt(IsolateGroup& group, Value pointer, Value native_type);
// A pointer to a C function that calls the closure, as long as the program lives and only from C
// code that the program has called. After an error it returns `exceptional_return`.
Value NativeCallbackFor(Isolate& isolate, Value closure, Value native_type,
                        Value exceptional_return);

// What the trampolines do: a call of C with the program's values...
Value CallNativeFunction(Isolate& isolate, const Function& trampoline,
                         std::span<const Value> arguments);
// ...and one of the program with those of C, of which the block tells.
void CallCallbackTarget(Thread& thread, const Function& trampoline, Value block);

}  // namespace vm
