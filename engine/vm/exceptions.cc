/*
 * Builds the error objects of the machine, puts them into words, and carries them through C++ code
 * as ProgramError. Throw wraps a program's exception with a stack trace, logs it if asked and
 * passes it to Raise; RaiseApiError and RaiseCompilationError go to Raise directly, without a
 * trace. While the C++ exception is in flight, a persistent handle keeps the object alive.
 * CaughtError ends the trip by turning whatever was caught back into an error object.
 */
#include "engine/vm/exceptions.h"

#include <new>

#include "engine/vm/instance_printer.h"
#include "engine/vm/lib/string.h"
#include "engine/vm/lib/to_string.h"
#include "engine/vm/vm_entry.h"

namespace vm {

// ---- Error objects --------------------------------------------------------------------------

template <typename T>
Value NewMessageError(IsolateGroup& group, std::string_view message) {
  const Value text = NewString(group.heap, message).value();
  T& error = group.heap.New<T>();
  error.message = text;
  return error.value();
}
// The template is defined here, so other files can link just against these three instances.
template Value NewMessageError<Error>(IsolateGroup&, std::string_view);
template Value NewMessageError<ApiError>(IsolateGroup&, std::string_view);
template Value NewMessageError<CompilationError>(IsolateGroup&, std::string_view);

Value NewStackTrace(const Isolate& isolate) {
  StackPositions positions;
  // The walk ends when the callback returns false, so a very deep stack is cut off once the
  // positions are full. An interpreted frame adds its positions itself.
  WalkFrames(isolate, [&](const Frame& frame) {
    if (frame.interpreted) {
      frame.interpreted->AppendTo(positions);
    } else {
      positions.Add(frame.function);
    }
    return !positions.is_full();
  });

  const auto list = positions.list();
  Heap& heap = isolate.group.heap;
  // Parallel arrays: entry i of both describes the same position in the trace.
  Array& functions = heap.NewArray(list.size());
  Array& offsets = heap.NewArray(list.size());
  for (size_t i = 0; i < list.size(); ++i) {
    functions.data()[i] = list[i].function->value();
    offsets.data()[i] = SmallInteger(list[i].position);
  }
  StackTrace& trace = heap.New<StackTrace>();
  trace.functions = functions.value();
  trace.positions = offsets.value();
  return trace.value();
}

Value NewUnhandledException(const Isolate& isolate, Value exception) {
  return NewUnhandledException(isolate, exception, NewStackTrace(isolate));
}

Value NewUnhandledException(const Isolate& isolate, Value exception, Value stack_trace) {
  UnhandledException& error = isolate.group.heap.New<UnhandledException>();
  error.exception = exception;
  error.stack_trace = stack_trace;
  return error.value();
}

std::string StackTraceText(const IsolateGroup&, StackTrace& trace) {
  std::string text;
  Array& functions = To<Array>(trace.functions);
  Array& positions = To<Array>(trace.positions);
  for (int64_t i = 0; i < functions.length(); ++i) {
    Function& function = To<Function>(functions.data()[i]);
    text += '#';
    text += std::to_string(i) + "  " + QualifiedName(function) + " (" +
            PositionText(function, IntegerOf(positions.data()[i])) + ")\n";
  }
  return text;
}

namespace {
std::string UnhandledText(const IsolateGroup& group, const UnhandledException& unhandled,
                          const std::string& exception) {
  return "Unhandled exception:\n" + exception + "\n" +
         StackTraceText(group, To<StackTrace>(unhandled.stack_trace));
}
}  // namespace

std::string ErrorText(const IsolateGroup& group, Value error) {
  if (auto* unhandled = As<UnhandledException>(error)) {
    return UnhandledText(group, *unhandled, ToText(unhandled->exception, group.classes));
  }
  // Whatever isn't an UnhandledException is taken for a MessageError without a check, so callers
  // have to pass an error object.
  return ToText(static_cast<MessageError*>(ObjectAt(error))->message, group.classes);
}

std::string ErrorReport(Isolate& isolate, Value error) {
  const IsolateGroup& group = isolate.group;
  auto* unhandled = As<UnhandledException>(error);
  if (unhandled && IsProgramInstance(unhandled->exception)) {
    try {
      // The object's own conversion to text runs program code and may throw itself; then the
      // isolate is reentered and the plain ErrorText below is used.
      return UnhandledText(group, *unhandled, ToUtf8(ToStringOf(unhandled->exception)));
    } catch (...) {
      ReenterIsolate(isolate);
    }
  }
  return ErrorText(group, error);
}

// ---- Errors in flight -----------------------------------------------------------------------

// The error object stays alive as long as the C++ exception and its copies.
struct ProgramError::State {
  // Needs a current isolate. The text is made now, so that what() works later on any thread and
  // without the isolate.
  explicit State(Value error)
      : group(CurrentIsolate("ProgramError").group),
        handle(group.persistent_handles.New(error)),
        text(ErrorText(group, error)) {}
  ~State() {
    if (IsCurrent()) group.persistent_handles.Delete(handle);
  }

  Value error() const {
    const Value* error = IsCurrent() ? group.persistent_handles.Find(handle) : nullptr;
    return error ? *error : Value();
  }

  // The exception may have left its isolate, and another thread may run in the group by now.
  bool IsCurrent() const {
    // Compares addresses without reading from the group, so it doesn't matter here whether the
    // group still exists.
    const Isolate* isolate = Thread::Current().isolate;
    return isolate && &isolate->group == &group;
  }

  IsolateGroup& group;
  const uintptr_t handle;
  const std::string text;
};

// Copies of the exception share one State, so there is one handle, deleted with the last copy if
// the group is current then.
ProgramError::ProgramError(Value error) : state_(std::make_shared<const State>(error)) {}
ProgramError::~ProgramError() = default;

Value ProgramError::error() const { return state_->error(); }

Value ProgramError::exception() const {
  auto* unhandled = As<UnhandledException>(error());
  return unhandled ? unhandled->exception : Value();
}

const char* ProgramError::what() const noexcept { return state_->text.c_str(); }

void Raise(Value error) { throw ProgramError(error); }

void Throw(Value exception) {
  Isolate& isolate = CurrentIsolate("Throw");
  const Value error = NewUnhandledException(isolate, exception);
  LogThrown(isolate.group, To<UnhandledException>(error));
  Raise(error);
}

void LogThrown(IsolateGroup& group, const UnhandledException& error) {
  if (!flags.print_stacktrace_at_throw) return;
  Log(Stream::kError, "Exception '" + ToText(error.exception, group.classes) + "' thrown:\n");
  Log(Stream::kError, StackTraceText(group, To<StackTrace>(error.stack_trace)) + "\n");
  Log(Stream::kError, "Exception detail: " + ToCStringWithFields(group, error.exception, 0) + "\n");
}

void ThrowError(std::string_view message) { ThrowError(kErrorClass, message); }

void ThrowError(ClassId error_class, std::string_view message) {
  const Value error = NewMessageError<Error>(CurrentIsolate("ThrowError").group, message);
  // The object is made as an Error and then relabelled, so the class has to share the layout of
  // Error.
  ObjectAt(error)->class_id = error_class;
  Throw(error);
}

void RaiseApiError(const std::string& message) {
  Raise(NewMessageError<ApiError>(CurrentIsolate("RaiseApiError").group, message));
}

void RaiseCompilationError(const std::string& message) {
  Raise(NewMessageError<CompilationError>(CurrentIsolate("RaiseCompilationError").group, message));
}

Value CaughtError(Isolate& isolate) {
  try {
    // Rethrows the exception being handled, to sort it by type; outside a catch block this would
    // end the process. bad_alloc has to come before std::exception, its base class, or it would be
    // reported as an exception of the program.
    throw;
  } catch (const ProgramError& error) {
    const Value object = error.error();
    // Null means that the object can't be reached from the current isolate; the text saved earlier
    // then goes into a new ApiError.
    return object.IsNull() ? NewMessageError<ApiError>(isolate.group, error.what()) : object;
  } catch (const std::bad_alloc&) {
    return NewMessageError<ApiError>(isolate.group, kOutOfMemoryMessage);
  } catch (const std::exception& error) {
    return NewUnhandledException(isolate, NewMessageError<Error>(isolate.group, error.what()));
  } catch (...) {
    return NewUnhandledException(
        isolate, NewMessageError<Error>(isolate.group, "A C++ exception of an unknown type."));
  }
}

}  // namespace vm
