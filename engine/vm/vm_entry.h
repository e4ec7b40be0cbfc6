// Calls of program code: the frame that each has, and the road it takes.
#pragma once

#include <span>
#include <vector>

#include "engine/vm/isolate.h"

namespace vm {

// Where running functions are, the innermost first. A deep recursion shows its end only.
class StackPositions {
 public:
  struct Position {
    Function* function;
    int64_t position;  // in its script, negative when it isn't known
  };
  void Add(Function& function, int64_t position = -1) {
    if (!is_full()) list_.push_back({&function, position});
  }
  bool is_full() const { return list_.size() == kMost; }
  std::span<const Position> list() const { return list_; }

 private:
  static constexpr size_t kMost = 64;
  std::vector<Position> list_;
};

// The functions that the interpreter runs inside one frame of the machine.
class InterpretedFrames {
 public:
  virtual void VisitRoots(RootVisitor& marker) const = 0;
  virtual void AppendTo(StackPositions& positions) const = 0;  // the innermost first

 protected:
  ~InterpretedFrames() = default;
};

// A running function. Its arguments are roots, and the local handles made meanwhile end with it.
struct Frame {
  Frame(Isolate& isolate, Function& function, std::span<const Value> arguments,
        const ArgumentsDescriptor* descriptor);
  ~Frame();
  Frame(const Frame&) = delete;
  Frame& operator=(const Frame&) = delete;

  Isolate& isolate;
  Function& function;
  const Arguments arguments;
  const ArgumentsDescriptor* const descriptor;  // null: positional arguments alone
  Frame* const caller;
  const InterpretedFrames* interpreted = nullptr;

 private:
  const HandleStack::Mark handles_;
  const size_t callers_scope_floor_;
};

// Functions with C++ code take nothing but positional arguments, which need no descriptor.
inline const ArgumentsDescriptor* NullIfPlain(const ArgumentsDescriptor& descriptor) {
  const bool is_plain = descriptor.type_arguments == 0 && descriptor.names.IsNull();
  return is_plain ? nullptr : &descriptor;
}

// Calls `visit` with the frames of the isolate, the innermost first, until it returns false.
template <typename Visit>
void WalkFrames(const Isolate& isolate, Visit visit) {
  for (const Frame* frame = isolate.top_frame; frame && visit(*frame); frame = frame->caller) {
  }
}

// The arguments start with the receiver, if the function has one; in front of it stand the type
// arguments that the descriptor tells of. Errors are raised.
Value Call(Thread& thread, Function& function, std::span<const Value> arguments,
           const ArgumentsDescriptor* descriptor = nullptr);

// The closure isn't among the arguments, nor among those that the descriptor tells of.
Value CallClosure(Thread& thread, Closure& closure, std::span<const Value> arguments,
                  const ArgumentsDescriptor* descriptor = nullptr);

// The same for callers that know nothing of the function: checks the types of the arguments.
Value CallChecked(Thread& thread, Function& function, std::span<const Value> arguments);
Value CallClosureChecked(Thread& thread, Closure& closure, std::span<const Value> arguments);

// The version of the function that is called now: an update may have replaced it, whoever still
// holds this one.
inline Function& CurrentVersion(const IsolateGroup& group, Function& function) {
  return function.patch_slot < 0 ? function : To<Function>(group.patch_table[function.patch_slot]);
}

// The embedder's function behind a native one, asked for once. Throws when there is none.
Dart_NativeFunction ResolveNative(const IsolateGroup& group, Function& function,
                                  int argument_count);

// Throws when the thread is about to run out of stack.
void CheckNativeStack();
// The same, and collects when it is time: whatever is needed has to be in handles or arguments.
void CheckStack(Thread& thread, IsolateGroup& group);

void LogUnhandledError() noexcept;  // inside a catch block
// Inside a catch block, for the error may have left another isolate current.
void ReenterIsolate(Isolate& isolate);

}  // namespace vm
