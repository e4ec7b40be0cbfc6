// Errors: as objects, which the embedding interface returns, and as C++ exceptions, which carry
// them through program code.
#pragma once

#include <string>
#include <string_view>

#include "engine/vm/isolate.h"

namespace vm {

template <typename T>
Value NewMessageError(IsolateGroup& group, std::string_view message);
// What is running when an exception is thrown: an object for it.
Value NewStackTrace(const Isolate& isolate);
Value NewUnhandledException(const Isolate& isolate, Value exception);
Value NewUnhandledException(const Isolate& isolate, Value exception, Value stack_trace);

// In detail, if the flag print_stacktrace_at_throw asks for it.
void LogThrown(IsolateGroup& group, const UnhandledException& error);

// Every error sets out here: delivers an error object to whoever catches it.
[[noreturn]] void Raise(Value error);
// A misuse of the machine, as opposed to an exception that a program would catch.
[[noreturn]] void RaiseApiError(const std::string& message);
// Something is wrong with code that was loaded.
[[noreturn]] void RaiseCompilationError(const std::string& message);
// An exception of one of the classes from Error to StackOverflowError.
[[noreturn]] void ThrowError(ClassId error_class, std::string_view message);

// Inside a catch block: the error object for whatever was thrown.
Value CaughtError(Isolate& isolate);

// What to tell a person about an error object.
std::string ErrorText(const IsolateGroup& group, Value error);
// The same once nobody will catch it any more: an object of the program says itself what it is.
std::string ErrorReport(Isolate& isolate, Value error);
std::string StackTraceText(const IsolateGroup& group, StackTrace& trace);

}  // namespace vm
