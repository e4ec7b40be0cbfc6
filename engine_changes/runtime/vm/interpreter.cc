/*
 * Leads calls from C++ into bytecode and finds out who handles an error. InterpretCall and
 * LazyCompile reach the thread's Interpreter, whose Call makes an Activation, pushes the first
 * frame and runs the loop. The activations of a thread share one stack: each begins at top_ and
 * puts it back when it ends. Errors come in through Throw or Deliver, and both let FindHandler
 * walk the frames outwards until one takes the exception or C++ is reached.
 */
#include "engine_changes/runtime/vm/interpreter.h"

#include <algorithm>

#include "engine/vm/exceptions.h"
#include "engine/vm/resolver.h"
#include "engine_changes/runtime/vm/compiler/assembler/disassembler_kbc.h"
#include "engine_changes/runtime/vm/compiler/frontend/bytecode_reader.h"
#include "engine_changes/runtime/vm/kernel_binary.h"

namespace vm {

// ---- The doors ------------------------------------------------------------------------------

Value InterpretCall(const Arguments& arguments) {
  // The arguments don't say which function is meant, so the caller must have put its frame on top.
  // Without a descriptor all arguments count as plain positional ones.
  Thread& thread = Thread::Current();
  const Frame& frame = *thread.isolate->top_frame;
  const ArgumentsDescriptor& descriptor =
      frame.descriptor ? *frame.descriptor : thread.isolate->group.PlainDescriptor(arguments.count);
  return Interpreter::Current().Call(thread, frame.function, descriptor,
                                     {arguments.values, static_cast<size_t>(arguments.count)});
}

// IsInterpretable reads the bytecode if that hasn't happened yet, so the call can then go the
// usual way.
Value LazyCompile(const Arguments& arguments) {
  const Isolate& isolate = *Thread::Current().isolate;
  if (!IsInterpretable(isolate.group, isolate.top_frame->function)) {
    KernelFatal("expected: Function::HasCode(function) || Function::HasBytecode(function)");
  }
  return InterpretCall(arguments);
}

bool IsInterpretable(IsolateGroup& group, Function& function) {
  if (!flags.enable_interpreter || flags.compilation_counter_threshold == 0 ||
      function.kind == FunctionKind::kIrregexp) {
    return false;
  }
  if (function.bytecode.IsNull()) kernel::BytecodeReader::ReadFunctionBytecode(group, function);
  return !function.bytecode.IsNull();
}

// ---- The interpreter ------------------------------------------------------------------------

Interpreter& Interpreter::Current() {
  static thread_local Interpreter current;
  return current;
}

// Of the 1048704 bytes 128 lie below base_ and 917504 up to the limit, which leaves 131072 above
// it. The words below matter: in an empty stack sp is base_ - 1.
Interpreter::Interpreter()
    : memory_(std::make_unique_for_overwrite<Value[]>(kStackWords)),
      base_(memory_.get() + kGuardWords),
      overflow_limit_(base_ + kLimitWords),
      end_(memory_.get() + kStackWords),
      top_(base_) {}

Value Interpreter::Call(Thread& thread, Function& function, const ArgumentsDescriptor& descriptor,
                        std::span<const Value> arguments) {
  // Its destructor gives the stack back even when an error leaves Run.
  Activation activation(*this, thread);
  activation.descriptor = &descriptor;
  activation.PushFrame(function, arguments);
  return activation.Run();
}

// ---- One run of the loop --------------------------------------------------------------------

Activation::Activation(Interpreter& interpreter, Thread& thread)
    : thread(thread),
      isolate(*thread.isolate),
      group(isolate.group),
      data(InterpreterGroup::Of(group)),
      interpreter(interpreter),
      base(interpreter.top_),
      f(base),
      sp(base - 1),
      frame_(*isolate.top_frame),
      interpreter_top_(interpreter.top_) {
  // From here on the frames of this run can be found through the isolate's top frame.
  frame_.interpreted = this;
}

Activation::~Activation() {
  interpreter.top_ = interpreter_top_;
  frame_.interpreted = nullptr;
}

void Activation::PushFrame(Function& function, std::span<const Value> arguments) {
  // With two arguments and a depth of 10 this is 20 words; four of the 8 are the function, its
  // bytecode and the two links below f.
  const int64_t needed = arguments.size() + 8 + To<Bytecode>(function.bytecode).greatest_depth;
  if (needed >= interpreter.overflow_limit_ - sp) {
    frame_.interpreted = nullptr;  // there is no frame here to tell of
    ThrowError(kStackOverflowErrorClass, "Stack overflow.");
  }
  // With two arguments and sp at base - 1 they land at base[0] and base[1], the function at
  // base[2], and f becomes base + 6.
  sp = std::ranges::copy(arguments, sp + 1).out - 1;
  Push(function.value());
  Push(function.bytecode);
  // The -1 ends every walk over the frames, so the 0 after it is never followed.
  Push(SmallInteger(-1));
  Push(SmallInteger(0));
  f = sp + 1;
  pc = bytecode().instructions;
}

// The end is exclusive, so sp itself is visited and nothing above it: a value that has been popped
// is no longer kept alive here.
void Activation::VisitRoots(RootVisitor& marker) const {
  marker.Visit(base, sp + 1);
  marker.Visit(exception_);
  marker.Visit(stack_trace_);
}

void Activation::AppendTo(StackPositions& positions) const {
  const Value* frame = f;
  const uint8_t* at = pc;
  while (!positions.is_full()) {
    const Bytecode& code = To<Bytecode>(frame[-3]);
    // The last byte of the instruction that runs.
    const int64_t offset = std::max<int64_t>(at - code.instructions, 1) - 1;
    Function& running = To<Function>(frame[-4]);
    positions.Add(running, code.function.IsNull() ? -1 : kernel::PositionAt(code, offset));
    const int64_t return_offset = IntegerOf(frame[-2]);
    if (return_offset < 0) return;
    // Counted from the start of the whole stack, not from where this run begins.
    frame = interpreter.base_ + IntegerOf(frame[-1]);
    at = To<Bytecode>(frame[-3]).instructions + return_offset;
  }
}

// ---- Exceptions -----------------------------------------------------------------------------

bool Activation::Throw(Value exception, Value stack_trace) {
  // A trace that came with the exception is kept, so that it still tells of the first throw.
  if (stack_trace.IsNull() || !As<StackTrace>(stack_trace)) stack_trace = NewStackTrace(isolate);
  const Value error = NewUnhandledException(isolate, exception, stack_trace);
  LogThrown(group, To<UnhandledException>(error));
  if (FindHandler(exception, stack_trace)) return false;
  Raise(error);
}

// Whoever called left its own place in order, but something further in may have failed while
// another isolate was current.
bool Activation::Deliver() {
  ReenterIsolate(isolate);
  isolate.CloseScopes(isolate.scope_floor);  // a native function that raised left its own open
  const Value error = CaughtError(isolate);
  auto* unhandled = As<UnhandledException>(error);
  // Only exceptions of the program look for a handler; other errors go on to the C++ caller as
  // they are.
  if (unhandled && FindHandler(unhandled->exception, unhandled->stack_trace)) return false;
  throw;
}

// The innermost try block around the place where each function is; the frames above it end.
bool Activation::FindHandler(Value exception, Value stack_trace) {
  Value* frame = f;
  int64_t offset = OffsetOf(pc);
  while (true) {
    const Bytecode& code = To<Bytecode>(frame[-3]);
    Array& ranges = To<Array>(To<PcDescriptors>(code.pc_descriptors).entries);
    const ExceptionHandlers& handlers = To<ExceptionHandlers>(code.exception_handlers);
    // Later blocks lie inside earlier ones, or beside them.
    for (int64_t i = ranges.length() - 2; i >= 0; i -= 2) {
      // Entries come in pairs of start and exclusive end, and pair n belongs to row n of the
      // handlers: i = 6 is row 3.
      const int64_t start = IntegerOf(ranges.data()[i]);
      const int64_t end = IntegerOf(ranges.data()[i + 1]);
      if (offset < start || offset >= end) continue;
      f = frame;
      const Value* handler =
          To<Array>(handlers.entries).data() + i / 2 * ExceptionHandlers::kColumns;
      pc = code.instructions + IntegerOf(handler[ExceptionHandlers::kHandlerPc]);
      // With a prologue depth of 5 sp becomes f + 4: the locals stay, and what was half computed
      // is dropped.
      sp = f + code.prologue_depth - 1;
      exception_ = exception;
      stack_trace_ = stack_trace;
      // It told of the newest call, which needn't be that of the frame that goes on.
      descriptor = nullptr;
      return true;
    }
    // Asked only after the function's own try blocks, and before its caller's.
    if (handlers.has_async_handler && FailFuture(frame, exception, stack_trace)) return true;
    const int64_t return_offset = IntegerOf(frame[-2]);
    if (return_offset < 0) return false;
    frame = interpreter.base_ + IntegerOf(frame[-1]);
    offset = return_offset;
  }
}

// ---- Counting and tracing -------------------------------------------------------------------

namespace {

// Where traced instructions are written, until there are too many.
struct Trace {
  uint64_t executed = 0;
  uint64_t written = 0;
  FILE* file = nullptr;
};
// One per thread, so both the count of instructions and the limit on bytes go on from one run of
// the loop to the next.
Trace& CurrentTrace() {
  static thread_local Trace trace;
  return trace;
}

void WriteTrace(Trace& trace, const std::string& line) {
  if (!flags.interpreter_trace_file) return Log(Stream::kOutput, line);
  if (!trace.file) trace.file = std::fopen(flags.interpreter_trace_file, "a");
  // Lines are written whole or not at all. With a limit of 100 and 90 written, one of 15 is
  // dropped, but a later one of 8 still fits.
  if (!trace.file || trace.written + line.size() > flags.interpreter_trace_file_max_bytes) return;
  trace.written += line.size();
  std::fputs(line.c_str(), trace.file);
  // Flushed each time, so that the last lines are there even if the process ends abruptly.
  std::fflush(trace.file);
}

}  // namespace

bool Activation::IsCounting() {
  return Interpreter::instructions_left != UINT64_MAX ||
         flags.trace_interpreter_after != UINT64_MAX;
}

bool Activation::Count() {
  return Guard([&] {
    if (Interpreter::instructions_left != UINT64_MAX && Interpreter::instructions_left-- == 0) {
      // The decrement has turned 0 into UINT64_MAX, which means no limit. Back at 0, the next
      // instruction raises the error again, even in a handler.
      Interpreter::instructions_left = 0;
      RaiseApiError("The code ran for too long.");
    }
    Trace& trace = CurrentTrace();
    // With a setting of 5 the sixth instruction is the first to be written.
    if (++trace.executed > flags.trace_interpreter_after) {
      WriteTrace(trace, InstructionLine(pc, bytecode()));
    }
  });
}

void Activation::Unimplemented(Function& function) {
  // Comes first because the fatal error doesn't return.
  KernelBytecodeDisassembler::Disassemble(function);
  KernelFatal(kUnimplementedCode);
}

}  // namespace vm
