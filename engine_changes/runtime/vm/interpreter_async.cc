// Functions in bytecode that wait. When one waits for the first time its caller gets a future; its
// locals and what lay on the stack are kept until a microtask goes on with it.
#include <algorithm>

#include "engine/vm/exceptions.h"
#include "engine/vm/lib/future.h"
#include "engine/vm/resolver.h"
#include "engine_changes/runtime/vm/interpreter.h"

using enum vm::KernelBytecode::Opcode;

namespace vm {

bool Activation::Suspend(bool returns) {
  return Guard([&] {
    group.CollectIfNeeded(thread);
    auto* state = As<SuspendState>(f[0]);
    const bool is_first = !state;
    if (returns) {
      Future& future = is_first ? NewFuture(group) : To<Future>(state->future);
      CompleteFuture(isolate, future, *sp);
      *sp = is_first ? future.value() : Value();
      return;
    }

    if (is_first) {
      state = &group.heap.New<SuspendState>();
      state->future = NewFuture(group).value();
      f[0] = state->value();
    }
    // Each time: what the code has put there may be the state of another function.
    state->function = f[-4];
    state->bytecode = f[-3];
    const Value awaited = Pop();
    state->frame = NewArrayOf(group.heap, {f + 1, sp + 1}).value();
    state->pc = OffsetOf(pc);

    auto* future = As<Future>(awaited);
    if (!future) {
      future = &NewFuture(group);
      CompleteFuture(isolate, *future, awaited);
    }
    const Value go_on = NewClosure(group, data.ResumeFunction(), state->value()).value();
    Listen(isolate, *future, go_on, go_on);
    Push(is_first ? state->future : Value());
  });
}

void Activation::Resume() {
  const auto passed = PassedArguments();
  auto* state = passed.size() < 2 ? nullptr : As<SuspendState>(passed[0]);
  if (!state || state->frame.IsNull()) {
    ThrowError(kArgumentErrorClass, "Only a function that waits can go on.");
  }
  const Value result = passed[1];
  const bool is_error = passed.size() > 2;
  const Value stack_trace =
      is_error && As<StackTrace>(passed[2]) ? passed[2] : NewStackTrace(isolate);
  // The function may have been replaced; this call of it ends as it began.
  const Bytecode& code = To<Bytecode>(state->bytecode);
  if (f + code.greatest_depth + 8 >= interpreter.overflow_limit_) {
    ThrowError(kStackOverflowErrorClass, "Stack overflow.");
  }
  const Array& kept = To<Array>(state->frame);
  f[-4] = state->function;
  f[-3] = state->bytecode;
  f[0] = state->value();
  sp = std::copy_n(kept.data(), kept.length(), f + 1) - 1;
  state->frame = Value();  // until it waits again
  pc = code.instructions + state->pc;
  descriptor = nullptr;
  if (is_error) Raise(NewUnhandledException(isolate, result, stack_trace));
  Push(result);
}

bool Activation::FailFuture(Value* frame, Value exception, Value stack_trace) {
  // An error before the function has begun is its caller's.
  if (frame == f && sp < f) return false;
  auto* state = As<SuspendState>(frame[0]);
  Future& future = state ? To<Future>(state->future) : NewFuture(group);
  vm::FailFuture(isolate, future, exception, stack_trace);

  // The frame ends as if it had returned the future.
  Bytecode& handler = *data.stubs[kVMInternal_AsyncExceptionHandler - kVMInternal_ImplicitGetter];
  f = sp = frame;
  f[-3] = handler.value();
  *sp = state ? Value() : future.value();
  pc = handler.instructions + 1;
  descriptor = nullptr;
  return true;
}

}  // namespace vm
