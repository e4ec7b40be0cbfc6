// Runs bytecode. Each thread has one interpreter with a stack of values, on which the calls of
// bytecode from C++, and what they call in bytecode, lie above each other.
//
// A frame on that stack, F being its first local:
//
//   F[-4 - n] ... F[-5]   the arguments, in front of them the type arguments if any are passed
//   F[-4], F[-3]          the function, its bytecode
//   F[-2]                 where the caller goes on, in its instructions; -1: the caller is C++
//   F[-1]                 the caller's F, counted from the start of the stack
//   F[0] ...              locals, and what the instructions put on the stack
#pragma once

#include <memory>
#include <span>

#include "engine/vm/vm_entry.h"
#include "engine_changes/runtime/vm/bytecode.h"

namespace vm {

// What stands in the code slot of functions that have only bytecode.
Value InterpretCall(const Arguments& arguments);
Value LazyCompile(const Arguments& arguments);

class Interpreter {
 public:
  static Interpreter& Current();

  Value Call(Thread& thread, Function& function, const ArgumentsDescriptor& descriptor,
             std::span<const Value> arguments);

  // Ends endless code in the fuzzer: an error is raised after so many instructions.
  static inline thread_local uint64_t instructions_left = UINT64_MAX;

 private:
  friend class Activation;
  Interpreter();

  static constexpr size_t kStackWords = 1048704 / sizeof(Value);
  static constexpr size_t kGuardWords = 128 / sizeof(Value);  // below the first frame
  static constexpr size_t kLimitWords = 917504 / sizeof(Value);

  const std::unique_ptr<Value[]> memory_;
  Value* const base_;
  Value* const overflow_limit_;
  Value* const end_;
  Value* top_;  // the first word that nobody uses
};

// One run of the dispatch loop: functions in bytecode that call each other. Its state is in order
// whenever something outside the loop runs.
class Activation final : public InterpretedFrames {
 public:
  Activation(Interpreter& interpreter, Thread& thread);
  ~Activation();

  void PushFrame(Function& function, std::span<const Value> arguments);
  Value Run();

  void VisitRoots(RootVisitor& marker) const override;
  void AppendTo(StackPositions& positions) const override;

  const ArgumentsDescriptor* descriptor = nullptr;  // of the newest call; null: not known any more

  // ---- For the instructions that take their time ----
  // All take their operands from the stack and leave the result there. They return false when an
  // exception has been delivered to one of the functions here: the loop goes on at its handler.
  // Without a handler the error leaves the loop.

  bool Throw(Value exception, Value stack_trace);

  Thread& thread;
  Isolate& isolate;
  IsolateGroup& group;
  InterpreterGroup& data;
  Interpreter& interpreter;
  Value* const base;  // where this run's part of the stack begins
  Value* f;
  Value* sp;
  const uint8_t* pc = nullptr;  // of the next instruction

 private:
  // What a road into a function comes to. Caught: the loop goes on where f, sp and pc are now.
  enum class Entered { kCaught, kReturned, kInterpret };

  Function& function() const { return To<Function>(f[-4]); }
  Bytecode& bytecode() const { return To<Bytecode>(f[-3]); }
  Value* pool() const { return To<Array>(bytecode().object_pool).data(); }
  int64_t OffsetOf(const uint8_t* at) const { return at - bytecode().instructions; }
  Value Pop() { return *sp--; }
  void Push(Value value) { *++sp = value; }

  template <typename Body>
  bool Guard(Body body);
  bool Deliver();  // inside a catch block
  bool FindHandler(Value exception, Value stack_trace);
  // An async function without a handler of its own: its future gets the error.
  bool FailFuture(Value* frame, Value exception, Value stack_trace);

  bool CollectAndCheck();
  bool StackOverflow();
  // The callee's arguments are on top of the stack.
  Entered EnterOther(Function& callee, int slots);
  bool FindTarget(Value selector, int slots, Function*& target);
  bool InvokeNoSuchMethod(Value selector, int slots);
  Entered PrepareClosureCall(int slots, Function*& callee);
  bool CopyParameters(int fixed, int optional, int named, int first_local);
  bool PrologueNoSuchMethod();
  Entered Internal(int opcode, Function*& callee);
  void CheckInternalCall(int opcode) const;
  void SetField(Field& field);
  Value CallWithoutReceiver(Closure& closure);
  void CallValueOf(Function& getter);
  void CheckForwardedArguments(Array& checks);
  Value ArgumentAt(int index) const { return f[-4 - descriptor->count + index]; }
  std::span<Value> PassedArguments() const {
    return {f - 4 - descriptor->slots(), static_cast<size_t>(descriptor->slots())};
  }

  bool Execute(int opcode, int32_t e);
  void DoExecute(int opcode, int32_t e);
  bool NativeCall(NativeCallData& native);
  bool IntegerOperation(int opcode);
  void DoIntegerOperation(int opcode);
  bool DoubleOperation(int opcode);

  // An await, or the function's own return: leaves on the stack what the caller gets now.
  bool Suspend(bool returns);
  void Resume();  // the running frame becomes that of the function that waited

  static bool IsCounting();
  bool Count();  // before each instruction, while something counts or traces them
  [[noreturn]] static void Unimplemented(Function& function);

  Frame& frame_;
  Value exception_;
  Value stack_trace_;
  Value* const interpreter_top_;  // as it was
};

template <typename Body>
bool Activation::Guard(Body body) {
  interpreter.top_ = sp + 1;
  try {
    body();
    return true;
  } catch (...) {
    return Deliver();
  }
}

// ---- Calls by name --------------------------------------------------------------------------

// Whether the function runs in the interpreter; reads its bytecode if it hasn't been read.
bool IsInterpretable(IsolateGroup& group, Function& function);

// Asks the receiver, which by default throws.
Value CallNoSuchMethod(Thread& thread, Value receiver, Value selector,
                       std::span<const Value> arguments, const ArgumentsDescriptor& descriptor);

[[noreturn]] void ThrowNullError(Value selector);
// `name`: of the parameter or variable that the value doesn't fit, if it has one.
[[noreturn]] void ThrowNotAssignable(TypeObject& type, TypeObject& expected, Value name);

}  // namespace vm
