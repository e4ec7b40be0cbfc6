// Calls of program code: the frame that each has, and the road it takes.
#pragma once

#include <span>

#include "engine/vm/isolate.h"

namespace vm {

// A running function. Its arguments are roots, and the local handles made meanwhile end with it.
struct Frame {
  Frame(Isolate& isolate, Function& function, std::span<const Value> arguments);
  ~Frame();
  Frame(const Frame&) = delete;
  Frame& operator=(const Frame&) = delete;

  Isolate& isolate;
  Function& function;
  const Arguments arguments;
  Frame* const caller;

 private:
  const HandleStack::Mark handles_;
  const size_t callers_scope_floor_;
};

// Calls `visit` with the frames of the isolate, the innermost first, until it returns false.
template <typename Visit>
void WalkFrames(const Isolate& isolate, Visit visit) {
  for (const Frame* frame = isolate.top_frame; frame && visit(*frame); frame = frame->caller) {
  }
}

// The arguments start with the receiver, if the function has one. Errors are raised.
Value Call(Thread& thread, Function& function, std::span<const Value> arguments);

// The same for callers that know nothing of the function: checks the types of the arguments.
Value CallChecked(Thread& thread, Function& function, std::span<const Value> arguments);
Value CallClosureChecked(Thread& thread, Closure& closure, std::span<const Value> arguments);

}  // namespace vm
