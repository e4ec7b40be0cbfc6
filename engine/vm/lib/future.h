// Futures and the microtasks in which those who wait for them go on.
#pragma once

#include <span>

#include "engine/vm/isolate.h"

namespace vm {

Future& NewFuture(IsolateGroup& group);

// A closure of a C++ function that no library has, with its first argument.
Value NewInternalClosure(IsolateGroup& group, CompiledCode entry, uint16_t parameters, Value bound);

// With a value; one that is a future itself passes its result on. Does nothing the second time.
void CompleteFuture(Isolate& isolate, Future& future, Value value);
void FailFuture(Isolate& isolate, Future& future, Value error, Value stack_trace);

// Has one of the closures called in a microtask once the future is completed: with the value, or
// with the error and its stack trace.
void Listen(Isolate& isolate, Future& future, Value on_value, Value on_error);

// Completed with what a closure makes of the value, or of the error; null passes it on.
Future& Then(Isolate& isolate, Future& future, Value on_value, Value on_error);

// `closure` is called with the arguments when nothing else of the program runs.
void ScheduleMicrotask(Isolate& isolate, Value closure, std::span<const Value> arguments);
void SetMicrotaskHandler(void (*handler)(Dart_Handle closure));
// All that are waiting. Errors are logged.
void RunMicrotasks(Thread& thread);

}  // namespace vm
