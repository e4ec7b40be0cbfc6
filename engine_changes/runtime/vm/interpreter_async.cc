// Functions in bytecode that wait. When one waits for the first time its caller gets a future; its
// locals and what lay on the stack are kept until a microtask goes on with it.
#include <algorithm>

#include "engine/vm/exceptions.h"
#include "engine/vm/lib/future.h"
#include "engine_changes/runtime/vm/interpreter.h"

using enum vm::KernelBytecode::Opcode;

namespace vm {
namespace {

Value GoOnWithValue(const Arguments& arguments) {
  return Interpreter::Current().Resume(Thread::Current(), To<SuspendState>(arguments[0]),
                                       arguments[1], Value(), false);
}

Value GoOnWithError(const Arguments& arguments) {
  return Interpreter::Current().Resume(Thread::Current(), To<SuspendState>(arguments[0]),
                                       arguments[1], arguments[2], true);
}

}  // namespace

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
      state->function = f[-4];
      state->bytecode = f[-3];
      state->future = NewFuture(group).value();
      f[0] = state->value();
    }
    const Value awaited = Pop();
    Array& kept = group.heap.NewArray(sp - f);
    std::copy(f + 1, sp + 1, kept.data());
    state->frame = kept.value();
    state->pc = OffsetOf(pc);

    auto* future = As<Future>(awaited);
    if (!future) {
      future = &NewFuture(group);
      CompleteFuture(isolate, *future, awaited);
    }
    Listen(isolate, *future, NewInternalClosure(group, GoOnWithValue, 2, state->value()),
           NewInternalClosure(group, GoOnWithError, 3, state->value()));
    Push(is_first ? state->future : Value());
  });
}

Value Interpreter::Resume(Thread& thread, SuspendState& state, Value result, Value stack_trace,
                          bool is_error) {
  Activation activation(*this, thread);
  activation.PushFrame(To<Function>(state.function), {});
  // The function may have been replaced; this call of it ends as it began.
  Value* const f = activation.f;
  f[-3] = state.bytecode;
  f[0] = state.value();
  const Array& kept = To<Array>(state.frame);
  activation.sp = std::copy_n(kept.data(), kept.length(), f + 1) - 1;
  activation.pc = To<Bytecode>(state.bytecode).instructions + state.pc;
  if (!is_error) {
    *++activation.sp = result;
  } else if (!activation.FindHandler(result, stack_trace)) {
    Raise(NewUnhandledException(*thread.isolate, result, stack_trace));
  }
  return activation.Run();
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
