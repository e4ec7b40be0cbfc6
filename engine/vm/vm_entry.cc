/*
 * Carries out calls of program functions and keeps the state around them in order. Call() picks
 * the current version of a function, fills in parameters where C++ code needs them, and goes on to
 * Enter(), which links a Frame into the isolate, checks the stack, runs the function's code or its
 * native function, and raises an error that comes back as a value. Closures and checked calls
 * prepare their arguments and then take the same path. ProgramEntry and ProgramExit save state and
 * put it back, so they have to nest like the calls.
 */
#include "engine/vm/vm_entry.h"

#include <algorithm>
#include <boost/container/small_vector.hpp>

#include "engine/vm/exceptions.h"
#include "engine/vm/include/stack.h"
#include "engine/vm/lib/future.h"
#include "engine/vm/resolver.h"
#include "engine/vm/types.h"

namespace vm {

// What messages name in place of a caller of the machine.
constexpr char kProgramFunction[] = "A function of the program";

// ---- Frames ---------------------------------------------------------------------------------

Frame::Frame(Isolate& isolate, Function& function, std::span<const Value> arguments,
             const ArgumentsDescriptor* descriptor)
    : isolate(isolate),
      function(function),
      arguments{arguments.data(), static_cast<int>(arguments.size())},
      descriptor(descriptor),
      caller(isolate.top_frame),
      handles_(isolate.handles.mark()),
      callers_scope_floor_(isolate.scope_floor) {
  // The initializers have already saved the caller's frame and scope floor, which are replaced
  // here and put back by the destructor.
  isolate.top_frame = this;
  isolate.scope_floor = isolate.scope_depth();
}

Frame::~Frame() {
  // Closes down to this frame's own floor, so it has to come before the caller's floor is
  // restored. Scopes that an exception left open end here too.
  isolate.CloseScopes(isolate.scope_floor);
  isolate.handles.Release(handles_);
  isolate.scope_floor = callers_scope_floor_;
  isolate.top_frame = caller;
}

// ---- Calls ----------------------------------------------------------------------------------

void CheckNativeStack() {
  if (reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) < Thread::Current().stack_limit)
      [[unlikely]] {
    ThrowError(kStackOverflowErrorClass, "Stack overflow.");
  }
}

// The comparison is strict: with a limit of 1000 and 200 bytes asked for, a frame at 1300 will do
// and one at 1200 won't.
bool HasStackFor(size_t bytes) {
  return reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) >
         Thread::Current().stack_limit + bytes;
}

void CheckStack(Thread& thread, IsolateGroup& group) {
  if (reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) < thread.stack_limit) [[unlikely]] {
    ThrowError(kStackOverflowErrorClass, "Stack overflow.");
  }
  group.CollectIfNeeded(thread);
}

Dart_NativeFunction ResolveNative(const IsolateGroup& group, Function& function,
                                  int argument_count) {
  // What was found is kept, so `argument_count` matters only until a lookup succeeds. A failure
  // isn't kept, and the next call asks the resolver again.
  if (function.native) return function.native;
  const Library& library = To<Library>(To<Class>(function.owner).library);
  const std::string name = ToText(function.native_name, group.classes);
  if (library.native_resolver) {
    function.native = library.native_resolver(name.c_str(), argument_count);
  }
  if (!function.native) {
    ThrowError("Failed to resolve native function '" + name + "' in '" + QualifiedName(function) +
               "'");
  }
  return function.native;
}

namespace {

// Up to eight values stay in the object itself, without a heap allocation. The span is good only
// while this object lives and doesn't grow.
struct ManyValues : boost::container::small_vector<Value, 8> {
  operator std::span<const Value>() const { return {data(), size()}; }
};

// Of each named parameter its name and whether it is required.
std::span<const Value> NamedParameters(const TypeObject& signature) {
  auto* names = As<Array>(signature.names);
  return names ? std::span<const Value>(names->data(), names->length()) : std::span<const Value>();
}

// C++ functions take all their parameters in order; those in bytecode look for themselves.
bool GetsAllParameters(const Function& function, size_t count,
                       const ArgumentsDescriptor* descriptor) {
  if (function.declaration.is_in_bytecode()) return true;
  const TypeObject& signature = To<TypeObject>(function.signature);
  const size_t positional = function.has_receiver() + signature.required + signature.optional;
  // Optional parameters must have been passed as well. With a receiver, one required and one
  // optional parameter, three values will do, but two go through AllParameters().
  return !descriptor && count == positional && NamedParameters(signature).empty();
}

// With null for each parameter that isn't passed. Throws when the function can't be called like
// this.
ManyValues AllParameters(const Function& function, std::span<const Value> arguments,
                         const ArgumentsDescriptor* descriptor) {
  const TypeObject& signature = To<TypeObject>(function.signature);
  const size_t receivers = function.has_receiver();
  const size_t most = signature.required + signature.optional;
  const auto refuse = [&](const std::string& problem) {
    ThrowError(kNoSuchMethodErrorClass, QualifiedName(function) + problem + ".");
  };
  if (descriptor && descriptor->type_arguments > 0) refuse(" takes no type arguments");
  const size_t given = descriptor ? descriptor->positional : arguments.size();
  // Has to come before the next check, whose message subtracts the receiver: with nothing passed,
  // 0 - 1 would wrap around.
  if (given < receivers) refuse(" was called without a receiver");
  if (given < receivers + signature.required || given > receivers + most) {
    refuse(" was called with " + std::to_string(given - receivers) + " arguments, but takes " +
           std::to_string(signature.required) +
           (signature.optional > 0 ? " to " + std::to_string(most) : ""));
  }

  const auto named = NamedParameters(signature);
  ManyValues all;
  all.assign(arguments.begin(), arguments.begin() + given);
  // Two entries describe one named parameter, hence the half. Places added here stay null unless
  // an argument fills them.
  all.resize(receivers + most + named.size() / 2);
  auto* names = As<Array>(descriptor ? descriptor->names : Value());
  for (int64_t i = 0; names && i < names->length(); ++i) {
    size_t at = 0;
    while (at < named.size() && named[at] != names->data()[i]) at += 2;
    if (at == named.size()) refuse(" takes no argument '" + MemberText(names->data()[i]) + "'");
    // Named arguments follow the positional ones and move to the place that the signature gives
    // them. Take a receiver, one required, one optional and two named parameters, called with the
    // receiver, one argument and the second name: `at` is 2, so all[1 + 2 + 1] takes arguments[2 +
    // 0], while all[2] and all[3] stay null.
    all[receivers + most + at / 2] = arguments[given + i];
  }
  return all;
}

Value CallNative(const Frame& frame) {
  const Dart_NativeFunction native =
      ResolveNative(frame.isolate.group, frame.function, frame.arguments.count);
  frame.isolate.OpenScope();  // closed with the frame
  const auto* slots = reinterpret_cast<const uint64_t*>(frame.arguments.values);
  // The returned handle is read here, while the frame still keeps the scope that it may lie in.
  return ValueOf(native({slots, frame.arguments.count}));
}

// The road of every call. The function in the code slot may be the interpreter.
Value Run(const Frame& frame) {
  if (auto* code = As<Code>(frame.function.code)) return code->entry(frame.arguments);
  return CallNative(frame);
}

Value Enter(Thread& thread, Function& function, std::span<const Value> arguments,
            const ArgumentsDescriptor* descriptor) {
  // The frame comes first, because CheckStack() may collect, and the arguments are roots only once
  // a frame holds them.
  const Frame frame(*thread.isolate, function, arguments, descriptor);
  CheckStack(thread, thread.isolate->group);
  const Value result = Run(frame);
  // A native function can return an error as its result. From here on it travels as an exception.
  if (IsErrorObject(result)) Raise(result);
  return result;
}

}  // namespace

Value Call(Thread& thread, Function& called, std::span<const Value> arguments,
           const ArgumentsDescriptor* descriptor) {
  Function& function = CurrentVersion(thread.isolate->group, called);
  if (!GetsAllParameters(function, arguments.size(), descriptor)) [[unlikely]] {
    // The filled list is a temporary that lives until Enter() returns, as the frame keeps only a
    // pointer to it. Every parameter now has its place, so no descriptor is needed.
    return Enter(thread, function, AllParameters(function, arguments, descriptor), nullptr);
  }
  return Enter(thread, function, arguments, descriptor);
}

namespace {

void CheckTypes(IsolateGroup& group, const Function& function, std::span<const Value> arguments,
                Value type_arguments) {
  if (!GetsAllParameters(function, arguments.size(), nullptr)) {
    AllParameters(function, arguments, nullptr);  // throws what the call would
  }
  // The minimum keeps subspan() in range when not even the receiver was passed.
  const auto given = arguments.subspan(std::min<size_t>(function.has_receiver(), arguments.size()));
  const Value receiver = function.has_receiver() && !arguments.empty() ? arguments[0] : Value();
  const Value class_arguments = TypeArgumentsOf(group, receiver);
  TypeObject& signature = To<TypeObject>(function.signature);
  const size_t parameters = signature.required + signature.optional;
  for (size_t i = 0; i < std::min(given.size(), parameters); ++i) {
    if (!IsInstanceOf(group, given[i], TypeArgumentAt(group, signature.arguments, i),
                      class_arguments, type_arguments)) {
      ThrowError("Argument " + std::to_string(i + 1) + " of " + QualifiedName(function) +
                 " can't be " + ToText(given[i], group.classes) + ".");
    }
  }
}

ManyValues WithBound(const Closure& closure, std::span<const Value> arguments) {
  ManyValues all;
  // Room for the bound value and for the type arguments that CallClosure() may put in front.
  all.reserve(arguments.size() + 2);
  if (!closure.bound.IsAbsent()) all.push_back(closure.bound);
  all.insert(all.end(), arguments.begin(), arguments.end());
  return all;
}

}  // namespace

Value CallChecked(Thread& thread, Function& called, std::span<const Value> arguments) {
  IsolateGroup& group = thread.isolate->group;
  Function& function = CurrentVersion(group, called);
  // Checks against the version that will run, since its parameters may differ from those of
  // `called`.
  CheckTypes(group, function, arguments, Value());
  return Call(thread, function, arguments);
}

Value CallClosure(Thread& thread, Closure& closure, std::span<const Value> arguments,
                  const ArgumentsDescriptor* descriptor) {
  if (descriptor) descriptor = NullIfPlain(*descriptor);
  const bool has_types = descriptor && descriptor->type_arguments > 0;
  const auto* delayed = has_types ? nullptr : As<TypeArguments>(closure.delayed_type_arguments);
  if (!descriptor && !delayed) {
    return Call(thread, To<Function>(closure.function), WithBound(closure, arguments));
  }

  // Type arguments come first, and what is bound behind them.
  ManyValues all = WithBound(closure, arguments.subspan(has_types));
  IsolateGroup& group = thread.isolate->group;
  ArgumentsDescriptor& full = group.heap.New<ArgumentsDescriptor>();
  // Counted before the type arguments go in front, so neither number includes them. With a bound
  // value, type arguments and two more arguments, the last one named, count is 3, positional
  // becomes 2, and Call() gets four values.
  full.count = full.positional = static_cast<int32_t>(all.size());
  if (auto* names = As<Array>(descriptor ? descriptor->names : Value())) {
    full.names = names->value();
    full.positional -= static_cast<int32_t>(names->length());
  }
  if (has_types || delayed) {
    full.type_arguments = has_types ? descriptor->type_arguments : delayed->length;
    if (full.type_arguments > 0) {
      all.insert(all.begin(), has_types ? arguments[0] : closure.delayed_type_arguments);
    }
  }
  // Canonicalizing may give back an equal descriptor made earlier, so `full` has to be complete by
  // now.
  return Call(thread, To<Function>(closure.function), all,
              &static_cast<ArgumentsDescriptor&>(group.canonical.Canonicalize(full)));
}

Value CallClosureChecked(Thread& thread, Closure& closure, std::span<const Value> arguments) {
  IsolateGroup& group = thread.isolate->group;
  CheckTypes(group, CurrentVersion(group, To<Function>(closure.function)),
             WithBound(closure, arguments), closure.delayed_type_arguments);
  return CallClosure(thread, closure, arguments);
}

// ---- The program's side ---------------------------------------------------------------------

Value CallFunction(uint32_t reference, std::span<const Value> arguments) {
  Thread& thread = Thread::Current();
  const IsolateGroup& group = CurrentIsolate(kProgramFunction).group;
  return Call(thread, MemberAt<Function>(group, reference), arguments);
}

Value CallClosure(Value closure, std::span<const Value> arguments) {
  const IsolateGroup& group = CurrentIsolate(__func__).group;
  auto* callee = As<Closure>(closure);
  if (!callee) ThrowError(ToText(closure, group.classes) + " isn't a closure.");
  return CallClosure(Thread::Current(), *callee, arguments);
}

ProgramEntry::ProgramEntry()
    : thread_(Thread::Current()), isolate_(CurrentIsolate(kProgramFunction, thread_)) {
  isolate_.group.CollectIfNeeded(thread_);
  // Taken before OpenScope(), so that Close() ends that scope too. With two scopes open on entry
  // this is 2, the floor becomes 3, and closing goes back to 2.
  scope_depth_ = isolate_.scope_depth();
  scope_floor_ = isolate_.scope_floor;
  may_raise_ = std::exchange(thread_.may_raise, true);
  isolate_.OpenScope();
  isolate_.scope_floor = isolate_.scope_depth();
}

ProgramEntry::~ProgramEntry() { Close(); }

void ProgramEntry::Close() {
  // Return() closes early and the destructor calls this again, so the second time must do nothing.
  if (!std::exchange(open_, false)) return;
  ReenterIsolate();
  // Microtasks wait until no program function has a frame on the isolate, so an entry from inside
  // a call leaves them alone. They run before the scope closes and while may_raise is still set.
  if (!isolate_.microtasks.empty() && !isolate_.top_frame) RunMicrotasks(thread_);
  isolate_.CloseScopes(scope_depth_);
  isolate_.scope_floor = scope_floor_;
  thread_.may_raise = may_raise_;
}

void ReenterIsolate(Isolate& isolate) {
  Thread& thread = Thread::Current();
  if (thread.isolate == &isolate) return;
  if (thread.isolate) IsolateGroup::Exit(thread);
  IsolateGroup::Enter(thread, &isolate, kProgramFunction);
}

void ProgramEntry::ReenterIsolate() {
  if (thread_.isolate != &isolate_) vm::ReenterIsolate(isolate_);
}

Dart_Handle ProgramEntry::Return(Value value) {
  ReenterIsolate();
  // What closing runs may collect.
  const uintptr_t kept =
      isolate_.microtasks.empty() ? 0 : isolate_.group.persistent_handles.New(value);
  Close();
  if (kept) isolate_.group.persistent_handles.Delete(kept);
  // The handle is made after closing, or it would end with the entry's own scope. It goes into a
  // scope of the caller, so one has to be open.
  if (isolate_.scope_depth() == 0) Fatal(kNoScopeMessage, kProgramFunction);
  return isolate_.handles.New(value);
}

void ProgramEntry::LogUnhandledError() noexcept { vm::LogUnhandledError(); }

void LogUnhandledError() noexcept {
  try {
    // Throws the exception being handled once more to sort it by type; with none in flight, this
    // would terminate the process.
    throw;
  } catch (const ProgramError& error) {
    // Only a stack trace ends its line.
    const Value object = error.error();
    const std::string text =
        object.IsNull() ? error.what() : ErrorReport(*Thread::Current().isolate, object);
    Log(Stream::kError, text.ends_with('\n') ? text : text + "\n");
  } catch (const std::exception& error) {
    Log(Stream::kError, std::string("Unhandled exception:\n") + error.what() + "\n");
  } catch (...) {
    Log(Stream::kError, "Unhandled exception:\nA C++ exception of an unknown type.\n");
  }
}

// Raising is off while this object lives. The earlier state comes back afterwards, so exits and
// entries can nest.
ProgramExit::ProgramExit() : state_(std::exchange(Thread::Current().may_raise, false)) {}
ProgramExit::~ProgramExit() { Thread::Current().may_raise = state_; }

}  // namespace vm
