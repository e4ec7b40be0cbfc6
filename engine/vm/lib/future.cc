/*
 * Settles futures and has their listeners called through microtasks. A future leaves the pending
 * state once; until then its listeners wait in a flat list of closure pairs, from which Complete
 * schedules one closure of each pair. Then builds on Listen: PassOn runs as the listener and
 * settles the new future. ScheduleMicrotask gives a task to the handler if one is set, or else to
 * the isolate's queue, which RunMicrotasks empties.
 */
#include "engine/vm/lib/future.h"

#include <algorithm>

#include "engine/vm/exceptions.h"
#include "engine/vm/lib/list.h"
#include "engine/vm/resolver.h"
#include "engine/vm/types.h"
#include "engine/vm/vm_entry.h"

namespace vm {
namespace {

// Optional parameters count too: an error closure with one required and one optional gives 2, so
// PassOn hands it the stack trace as well.
int ParametersOf(Value closure) {
  auto* callee = As<Closure>(closure);
  if (!callee) return 1;
  const TypeObject& signature = To<TypeObject>(To<Function>(callee->function).signature);
  return signature.required + signature.optional;
}

std::atomic<void (*)(Dart_Handle)> microtask_handler = nullptr;

// What listens to a future that another one waits for.
Value PassValue(const Arguments& arguments) {
  CompleteFuture(CurrentIsolate(__func__), To<Future>(arguments[0]), arguments[1]);
  return {};
}
Value PassError(const Arguments& arguments) {
  FailFuture(CurrentIsolate(__func__), To<Future>(arguments[0]), arguments[1], arguments[2]);
  return {};
}

Value CallStored(const Arguments& arguments) {
  // A list with the closure and what it gets.
  const auto call = ElementsOf(arguments[0]);
  const std::vector<Value> values(call.begin() + 1, call.end());
  return CallClosure(call[0], values);
}

// A list with the future to complete and the closure that makes its value; then the result.
Value PassOn(const Arguments& arguments) {
  Isolate& isolate = CurrentIsolate(__func__);
  const auto state = ElementsOf(arguments[0]);
  Future& next = To<Future>(state[0]);
  // The bound state counts as an argument: state and value make 2; state, error and trace make 3.
  const bool failed = arguments.count == 3;
  try {
    if (!state[1].IsNull()) {
      const int taken = failed ? ParametersOf(state[1]) : 1;
      // What an error closure returns completes `next` with a value, so the error ends here. If it
      // returns another future, `next` waits for that one.
      CompleteFuture(isolate, next,
                     CallClosure(state[1], {arguments.values + 1, size_t(std::min(taken, 2))}));
    } else if (failed) {
      FailFuture(isolate, next, arguments[1], arguments[2]);
    } else {
      CompleteFuture(isolate, next, arguments[1]);
    }
  } catch (...) {
    const Value error = CaughtError(isolate);
    auto* unhandled = As<UnhandledException>(error);
    // Only an UnhandledException fails `next`; whatever else was caught is thrown on.
    if (!unhandled) throw;
    FailFuture(isolate, next, unhandled->exception, unhandled->stack_trace);
  }
  return {};
}

void Notify(Isolate& isolate, const Future& future, Value on_value, Value on_error) {
  if (future.state == Future::State::kValue) {
    ScheduleMicrotask(isolate, on_value, {&future.result, 1});
  } else {
    const Value arguments[] = {future.result, future.stack_trace};
    ScheduleMicrotask(isolate, on_error, arguments);
  }
}

// An error for which nobody listens by now is reported like any other.
Value ReportUnheard(const Arguments& arguments) {
  Future& future = To<Future>(arguments[0]);
  // Complete left null here; Listen replaces it with true if somebody came after completion but
  // before this microtask.
  if (!future.listeners.IsNull()) return {};
  Raise(NewUnhandledException(CurrentIsolate(__func__), future.result, future.stack_trace));
}

void Complete(Isolate& isolate, Future& future, Future::State state, Value result, Value trace) {
  if (future.state != Future::State::kPending) return;
  future.state = state;
  future.result = result;
  future.stack_trace = trace;
  const Value listeners = std::exchange(future.listeners, Value());
  if (listeners.IsNull()) {
    if (state == Future::State::kError) {
      // Reported in a microtask and not at once, so that the code now running can still attach a
      // listener.
      ScheduleMicrotask(isolate,
                        NewInternalClosure(isolate.group, ReportUnheard, 1, future.value()), {});
    }
    return;
  }
  const auto closures = ElementsOf(listeners);
  // Listen adds on_value and on_error in turn: four entries are two listeners, 0 with 1 and 2 with
  // 3.
  for (size_t i = 0; i + 1 < closures.size(); i += 2) {
    Notify(isolate, future, closures[i], closures[i + 1]);
  }
}

}  // namespace

// `parameters` includes the bound value: PassValue has 2, the waiting future and the result it is
// called with.
Value NewInternalClosure(IsolateGroup& group, CompiledCode entry, uint16_t parameters,
                         Value bound) {
  std::vector<Value> types(parameters, SimpleType(group, TypeKind::kDynamic).value());
  Function& function = group.heap.New<Function>();
  function.is_static = true;
  function.patch_slot = function.position = -1;
  function.name = group.symbols.Symbol(group.heap, "<anonymous>");
  function.owner = To<Library>(group.classes[kObjectClass]->library).top_level;
  function.signature = FunctionType(group, {.required = parameters,
                                            .parameter_types = NewTypeArguments(group, types),
                                            .result = types.empty() ? Value() : types[0]})
                           .value();
  Code& code = group.heap.New<Code>();
  code.entry = entry;
  code.function = function.value();
  function.code = code.value();
  return NewClosure(group, function, bound).value();
}

Future& NewFuture(IsolateGroup& group) { return group.heap.New<Future>(); }

void CompleteFuture(Isolate& isolate, Future& future, Value value) {
  auto* other = As<Future>(value);
  // A future that waited for itself would never complete, so it takes itself as a plain value.
  // With another future it stays pending until PassValue or PassError runs.
  if (!other || other == &future) {
    return Complete(isolate, future, Future::State::kValue, value, Value());
  }
  Listen(isolate, *other, NewInternalClosure(isolate.group, PassValue, 2, future.value()),
         NewInternalClosure(isolate.group, PassError, 3, future.value()));
}

void FailFuture(Isolate& isolate, Future& future, Value error, Value stack_trace) {
  Complete(isolate, future, Future::State::kError, error, stack_trace);
}

void Listen(Isolate& isolate, Future& future, Value on_value, Value on_error) {
  if (future.state != Future::State::kPending) {
    future.listeners = Value::Boolean(true);
    return Notify(isolate, future, on_value, on_error);
  }
  Heap& heap = isolate.group.heap;
  if (future.listeners.IsNull()) future.listeners = NewGrowableList(heap, {}).value();
  auto& listeners = To<GrowableList>(future.listeners);
  Insert(heap, listeners, listeners.length, on_value);
  Insert(heap, listeners, listeners.length, on_error);
}

Future& Then(Isolate& isolate, Future& future, Value on_value, Value on_error) {
  IsolateGroup& group = isolate.group;
  Future& next = NewFuture(group);
  const auto state = [&](Value closure) {
    const Value values[] = {next.value(), closure};
    return NewGrowableList(group.heap, values).value();
  };
  // Both closures are registered even if null: an error thus moves along a chain of Then calls
  // until a closure takes it or the last future reports it.
  Listen(isolate, future, NewInternalClosure(group, PassOn, 2, state(on_value)),
         NewInternalClosure(group, PassOn, 3, state(on_error)));
  return next;
}

// ---- Microtasks -----------------------------------------------------------------------------

void SetMicrotaskHandler(void (*handler)(Dart_Handle closure)) { microtask_handler = handler; }

void ScheduleMicrotask(Isolate& isolate, Value closure, std::span<const Value> arguments) {
  // The arguments are copied, so a caller may pass a span of locals, as Notify does.
  std::vector<Value> call = {closure};
  call.insert(call.end(), arguments.begin(), arguments.end());
  const Value task = NewInternalClosure(isolate.group, CallStored, 1,
                                        NewGrowableList(isolate.group.heap, call).value());
  // Loaded once, so that the test and the call use the same pointer.
  if (auto* handler = microtask_handler.load()) {
    ProgramExit exit;
    return handler(isolate.handles.New(task));
  }
  isolate.microtasks.push_back(task);
}

void RunMicrotasks(Thread& thread) {
  Isolate& isolate = *thread.isolate;
  // Tasks run in the order they were queued. Those that a task adds to the queue run in this same
  // loop, which ends only when none are left.
  while (!isolate.microtasks.empty()) {
    const HandleStack::Mark mark = isolate.handles.mark();
    // The task gets a handle before it leaves the queue, so one of the two refers to it
    // throughout.
    const Value task = *reinterpret_cast<Value*>(isolate.handles.New(isolate.microtasks.front()));
    isolate.microtasks.pop_front();
    try {
      CallClosure(task, {});
    } catch (...) {
      // An error ends only its own task: the handles are still released and the next task runs.
      ReenterIsolate(isolate);
      LogUnhandledError();
    }
    isolate.handles.Release(mark);
  }
}

}  // namespace vm
