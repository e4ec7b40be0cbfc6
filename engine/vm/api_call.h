// What the functions of the embedding interface have in common: each makes sure of its
// surroundings, collects where it may, and then works on plain values. Errors travel as exceptions
// to its edge and become handles there.
#pragma once

#include <string>

#include "engine/vm/exceptions.h"
#include "engine/vm/lib/list.h"
#include "engine/vm/vm_entry.h"

namespace vm {

// A call that needs an isolate and a scope, and the reading of its arguments.
class ApiCall {
 public:
  explicit ApiCall(const char* function)
      : function(function),
        isolate(CurrentIsolate(function)),
        group(isolate.group),
        heap(group.heap) {
    if (isolate.scope_depth() == 0) Fatal(kNoScopeMessage, function);
  }

  const char* const function;
  Isolate& isolate;
  IsolateGroup& group;
  Heap& heap;

  Dart_Handle Return(Value value) const { return isolate.handles.New(value); }

  [[noreturn]] void Refuse(const char* argument, const std::string& expectation) const {
    RaiseApiError(std::string(function) + " expects argument '" + argument + "' to be " +
                  expectation + ".");
  }

  // Errors that are given as arguments come back as the result.
  Value Get(Dart_Handle handle, const char* argument) const {
    if (!handle) Refuse(argument, "non-null");
    const Value value = ValueOf(handle);
    if (IsErrorObject(value)) Raise(value);
    return value;
  }
  Value Get(Dart_PersistentHandle handle, const char* argument) const {
    const Value* value = group.persistent_handles.Find(reinterpret_cast<uintptr_t>(handle));
    if (!value) Refuse(argument, "a persistent handle of this isolate group");
    return *value;
  }

  template <typename T, typename Handle>
  T& Get(Handle handle, const char* argument, const char* expectation) const {
    T* object = As<T>(Get(handle, argument));
    if (!object) Refuse(argument, expectation);
    return *object;
  }

  Value GetList(Dart_Handle handle) const {
    const Value value = Get(handle, "list");
    if (!IsList(value)) Refuse("list", "a list");
    return value;
  }
  int64_t GetInteger(Dart_Handle handle) const {
    const Value value = Get(handle, "integer");
    if (!IsInteger(value)) Refuse("integer", "an integer");
    return IntegerOf(value);
  }
  void CheckRange(const char* argument, int64_t value, int64_t end) const {
    if (value < 0 || value >= end) {
      Refuse(argument,
             "at least 0 and below " + std::to_string(end) + ", not " + std::to_string(value));
    }
  }
  template <typename T>
  void CheckPointer(const char* argument, const T* pointer) const {
    if (!pointer) Refuse(argument, "non-null");
  }
};

// `body` gets the call and returns the resulting value.
template <typename Body>
Dart_Handle Answer(const ApiCall& call, Body body) {
  try {
    return call.Return(body(call));
  } catch (...) {
    return call.Return(CaughtError(call.isolate));
  }
}

// The same for bodies that make objects: this is where a collection may happen.
template <typename Body>
Dart_Handle Make(const ApiCall& call, Body body) {
  call.group.CollectIfNeeded(Thread::Current());
  return Answer(call, body);
}

// The same for bodies that call the program.
template <typename Body>
Dart_Handle CallProgram(const ApiCall& call, Body body) {
  ProgramEntry entry;
  try {
    return entry.Return(body(call, Thread::Current()));
  } catch (...) {
    entry.ReenterIsolate();
    return entry.Return(CaughtError(call.isolate));
  }
}

// For functions that have no result to report a misuse with.
inline void LogMisuse(const char* function, const char* problem) {
  Log(Stream::kError, std::string(function) + ": " + problem + "\n");
}

// What a finalizer may say about the memory that ends with it.
inline constexpr intptr_t kLargestExternalSize = intptr_t{1} << 47;

}  // namespace vm
