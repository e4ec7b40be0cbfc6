// The interpreter's loop. What is done often stands here, with the frame, the stack's top and the
// place in the instructions in local variables. The roads into other functions are in
// interpreter_calls.cc, everything else is in interpreter_entries.cc.
#include <functional>

#include "engine/vm/resolver.h"
#include "engine_changes/runtime/vm/interpreter.h"

namespace vm {
namespace {

bool AreSmall(Value a, Value b) { return ((a.bits() | b.bits()) & 1) == 0; }
int64_t Signed(Value value) { return static_cast<int64_t>(value.bits()); }
Value Tagged(int64_t bits) { return Value::FromBits(static_cast<uintptr_t>(bits)); }

// The result for two doubles; absent where it needs more than that. Not inlined, for its variables
// would take the registers of the loop's.
template <typename Operation>
[[gnu::noinline]] Value OnDoubles(Heap& heap, Value left, Value right) {
  const auto* x = As<Double>(left);
  const auto* y = As<Double>(right);
  if (!x || !y || heap.wants_collection() || flags.stress_collections) return Value::Absent();
  const auto result = Operation()(x->number, y->number);
  if constexpr (std::is_same_v<decltype(result), const bool>) return Value::Boolean(result);
  return heap.NewNumber<Double>(result);
}

// The word of an ordinary field when the object surely has it, else null.
Value* FieldWord(Value object, Value offset) {
  if (!object.IsHeapObject()) return nullptr;
  HeapObject* instance = ObjectAt(object);
  const int64_t word = Signed(offset) >> 1;
  return instance->class_id >= kFirstProgramClass && word > instance->raw_words &&
                 word < instance->size_words
             ? instance->words() + word
             : nullptr;
}

}  // namespace

#define LABELS_kUnused(name) &&trap,
#define LABELS_k0(name) &&name,
#define LABELS_kA(name) &&name,
#define LABELS_kABC(name) &&name,
#define LABELS_kD(name) &&name, &&name##_Wide,
#define LABELS_kX(name) &&name, &&name##_Wide,
#define LABELS_kT(name) &&name, &&name##_Wide,
#define LABELS_kAE(name) &&name, &&name##_Wide,
#define LABELS_kAY(name) &&name, &&name##_Wide,
#define LABELS_kDF(name) &&name, &&name##_Wide,
#define LABELS(name, encoding, ...) LABELS_##encoding(name)
#define TEN(label) label, label, label, label, label, label, label, label, label, label,

#define NEXT() goto* table[*pc]

// The operands of an instruction with a wide form.
#define WITH_OPERANDS(name, wide, narrow) \
  name##_Wide : wide;                     \
  goto do_##name;                         \
  name:                                   \
  narrow;                                 \
  do_##name:
#define WITH_D(name) WITH_OPERANDS(name, (e = I::Int32At(pc + 1), pc += 5), (e = pc[1], pc += 2))
#define WITH_X(name) \
  WITH_OPERANDS(name, (e = I::Int32At(pc + 1), pc += 5), (e = static_cast<int8_t>(pc[1]), pc += 2))
#define WITH_AE(name) \
  WITH_OPERANDS(name, (a = pc[1], e = I::Int32At(pc + 2), pc += 6), (a = pc[1], e = pc[2], pc += 3))
#define WITH_AY(name)                                               \
  WITH_OPERANDS(name, (a = pc[1], e = I::Int32At(pc + 2), pc += 6), \
                (a = pc[1], e = static_cast<int8_t>(pc[2]), pc += 3))
// `a` is how many values the call takes.
#define WITH_DF(name) \
  WITH_OPERANDS(name, (e = I::Int32At(pc + 1), a = pc[5], pc += 6), (e = pc[1], a = pc[2], pc += 3))
#define JUMP_IF(name, condition)                            \
  name##_Wide : pc += (condition) ? I::Int24At(pc + 1) : 4; \
  NEXT();                                                   \
  name:                                                     \
  pc += (condition) ? static_cast<int8_t>(pc[1]) : 2;       \
  NEXT();

#define SAVE() (f = F, sp = SP, this->pc = pc)
#define LOAD() (F = f, SP = sp, pc = this->pc, constants = pool())
// An instruction that runs outside the loop.
#define EXECUTE(opcode)                                    \
  SAVE();                                                  \
  if (!Execute(KernelBytecode::k##opcode, e)) goto caught; \
  SP = sp;                                                 \
  NEXT();
#define EXECUTE_D(name) \
  WITH_D(name) { EXECUTE(name) }
#define EXECUTE_AE(name) \
  WITH_AE(name) { EXECUTE(name) }
#define INTEGERS(name, fast)                                   \
  name:                                                        \
  ++pc;                                                        \
  if (AreSmall(SP[-1], SP[0])) [[likely]] {                    \
    const int64_t x = Signed(SP[-1]);                          \
    const int64_t y = Signed(SP[0]);                           \
    int64_t result;                                            \
    if (fast) [[likely]] {                                     \
      *--SP = Tagged(result);                                  \
      NEXT();                                                  \
    }                                                          \
  }                                                            \
  SAVE();                                                      \
  if (!IntegerOperation(KernelBytecode::k##name)) goto caught; \
  SP = sp;                                                     \
  NEXT();
#define COMPARE(name, operation)                                 \
  name:                                                          \
  ++pc;                                                          \
  if (AreSmall(SP[-1], SP[0])) [[likely]] {                      \
    --SP;                                                        \
    *SP = Value::Boolean(Signed(SP[0]) operation Signed(SP[1])); \
    NEXT();                                                      \
  }                                                              \
  SAVE();                                                        \
  if (!IntegerOperation(KernelBytecode::k##name)) goto caught;   \
  SP = sp;                                                       \
  NEXT();
#define DOUBLES(name, Operation)                                          \
  name:                                                                   \
  ++pc;                                                                   \
  {                                                                       \
    const Value result = OnDoubles<Operation>(group.heap, SP[-1], SP[0]); \
    if (!result.IsAbsent()) [[likely]] {                                  \
      *--SP = result;                                                     \
      NEXT();                                                             \
    }                                                                     \
  }                                                                       \
  SAVE();                                                                 \
  if (!DoubleOperation(KernelBytecode::k##name)) goto caught;             \
  SP = sp;                                                                \
  NEXT();

Value Activation::Run() {
  using I = KernelBytecode;
  // clang-format off
  static const void* const kJumps[256] = {
      TEN(&&trap) TEN(&&trap) TEN(&&trap) TEN(&&trap) TEN(&&trap) TEN(&&trap) TEN(&&trap)
      KBC_OPCODES(LABELS)
      &&trap, &&trap};
  // While instructions are counted or traced each goes through here first.
  static const void* const kCounted[256] = {
      TEN(&&count) TEN(&&count) TEN(&&count) TEN(&&count) TEN(&&count) TEN(&&count) TEN(&&count)
      TEN(&&count) TEN(&&count) TEN(&&count) TEN(&&count) TEN(&&count) TEN(&&count) TEN(&&count)
      TEN(&&count) TEN(&&count) TEN(&&count) TEN(&&count) TEN(&&count) TEN(&&count) TEN(&&count)
      TEN(&&count) TEN(&&count) TEN(&&count) TEN(&&count)
      &&count, &&count, &&count, &&count, &&count, &&count};
  // clang-format on
  const void* const* const table = IsCounting() ? kCounted : kJumps;

  Value* F;
  Value* SP;
  const uint8_t* pc;
  const Value* constants;
  Value* const stack = interpreter.base_;
  const Value interpret_call = data.interpret_call->value();
  int32_t a = 0;
  int32_t e = 0;
  Function* callee;
  LOAD();
  NEXT();

count:
  SAVE();
  if (!Count()) goto caught;
  goto* kJumps[*pc];

caught:
  LOAD();
  NEXT();

trap:
Trap:
  SAVE();
  Unimplemented(function());

  // ---- Prologues ----

  WITH_D(Entry) {
    for (int i = 0; i < e; ++i) *++SP = Value();
    NEXT();
  }
  WITH_AE(EntryFixed) {
    if (descriptor->count != a || descriptor->positional != a) [[unlikely]] {
      SAVE();
      if (!PrologueNoSuchMethod()) goto caught;
      SP = sp;
      goto return_top;
    }
    for (int i = 0; i < e; ++i) *++SP = Value();
    NEXT();
  }
EntryOptional:
EntrySuspendableOptional:
  SAVE();
  {
    const int first = *pc == I::kEntrySuspendableOptional;
    if (!CopyParameters(pc[1], pc[2], pc[3], first)) {
      if (!PrologueNoSuchMethod()) goto caught;
      SP = sp;
      goto return_top;
    }
  }
  SP = sp;
  pc = this->pc;
  NEXT();
  WITH_D(Frame) {
    for (int i = 0; i < e; ++i) *++SP = Value();
    NEXT();
  }
SetFrame:
  SP = F + pc[1] - 1;
  pc += 2;
  NEXT();
CheckStack:
  pc += 2;
  if (SP >= interpreter.overflow_limit_ || group.heap.wants_collection() ||
      flags.stress_collections) [[unlikely]] {
    SAVE();
    if (!CollectAndCheck()) goto caught;
  }
  NEXT();
  WITH_AE(CheckFunctionTypeArgs) {
    if (descriptor && descriptor->type_arguments != 0 && descriptor->type_arguments != a)
        [[unlikely]] {
      SAVE();
      if (!PrologueNoSuchMethod()) goto caught;
      SP = sp;
      goto return_top;
    }
    EXECUTE(CheckFunctionTypeArgs)
  }
DebugCheck:
  ++pc;
  NEXT();

  // ---- Constants and locals ----

  WITH_AE(LoadConstant) {
    F[a] = constants[e];
    NEXT();
  }
  WITH_D(PushConstant) {
    *++SP = constants[e];
    NEXT();
  }
  WITH_X(PushInt) {
    *++SP = SmallInteger(e);
    NEXT();
  }
PushNull:
  ++pc;
  *++SP = Value();
  NEXT();
PushTrue:
  ++pc;
  *++SP = Value::Boolean(true);
  NEXT();
PushFalse:
  ++pc;
  *++SP = Value::Boolean(false);
  NEXT();
PushUninitializedSentinel:
  ++pc;
  *++SP = Value::Absent();
  NEXT();
Drop1:
  ++pc;
  --SP;
  NEXT();
  WITH_X(Push) {
    *++SP = F[e];
    NEXT();
  }
  WITH_X(PopLocal) {
    F[e] = *SP--;
    NEXT();
  }
  WITH_X(StoreLocal) {
    F[e] = *SP;
    NEXT();
  }

  // ---- Jumps ----

  JUMP_IF(Jump, true)
  JUMP_IF(JumpIfNoAsserts, true)
  JUMP_IF(JumpIfUnchecked, false)
  JUMP_IF(JumpIfNotZeroTypeArgs, descriptor && descriptor->type_arguments > 0)
  JUMP_IF(JumpIfEqStrict, (SP -= 2, IsIdentical(SP[1], SP[2])))
  JUMP_IF(JumpIfNeStrict, (SP -= 2, !IsIdentical(SP[1], SP[2])))
  JUMP_IF(JumpIfTrue, *SP-- == Value::Boolean(true))
  JUMP_IF(JumpIfFalse, *SP-- == Value::Boolean(false))
  JUMP_IF(JumpIfNull, (SP--)->IsNull())
  JUMP_IF(JumpIfNotNull, !(SP--)->IsNull())
  JUMP_IF(JumpIfInitialized, !(SP--)->IsAbsent())

  // ---- Calls ----

  WITH_DF(DirectCall) {
  direct:
    callee = &To<Function>(constants[e]);
    descriptor = &To<ArgumentsDescriptor>(constants[e + 1]);
    goto invoke;
  }
  WITH_DF(UncheckedDirectCall) { goto direct; }
  WITH_DF(InterfaceCall) {
    interface : descriptor = &To<ArgumentsDescriptor>(constants[e + 1]);
    SAVE();
    if (!FindTarget(To<Function>(constants[e]).name, a, callee)) goto caught;
    SP = sp;
    if (callee) goto invoke;
    NEXT();
  }
  WITH_DF(InstantiatedInterfaceCall) { goto interface; }
  WITH_DF(UncheckedInterfaceCall) { goto interface; }
  WITH_DF(DynamicCall) {
    descriptor = &To<ArgumentsDescriptor>(constants[e + 1]);
    SAVE();
    if (!FindTarget(constants[e], a, callee)) goto caught;
    SP = sp;
    if (callee) goto invoke;
    NEXT();
  }
  WITH_DF(UncheckedClosureCall) {
    descriptor = &To<ArgumentsDescriptor>(constants[e]);
    SAVE();
    switch (PrepareClosureCall(a, callee)) {
      case Entered::kCaught:
        goto caught;
      case Entered::kReturned:
        SP = sp;
        NEXT();
      case Entered::kInterpret:
        SP = sp;
        a = descriptor->slots();
        goto invoke;
    }
  }

invoke:
  callee = &CurrentVersion(group, *callee);
  if (!callee->bytecode.IsNull() && (callee->code == interpret_call || callee->is_external))
      [[likely]] {
  interpret:
    Bytecode& code = To<Bytecode>(callee->bytecode);
    if (SP + code.greatest_depth + 8 >= interpreter.overflow_limit_) [[unlikely]] {
      SAVE();
      if (!StackOverflow()) goto caught;
    }
    SP[1] = callee->value();
    SP[2] = code.value();
    SP[3] = SmallInteger(pc - To<Bytecode>(F[-3]).instructions);
    SP[4] = SmallInteger(F - stack);
    SP += 4;
    F = SP + 1;
    pc = code.instructions;
    constants = To<Array>(code.object_pool).data();
    NEXT();
  }
  SAVE();
  switch (EnterOther(*callee, a)) {
    case Entered::kCaught:
      goto caught;
    case Entered::kReturned:
      SP = sp;
      NEXT();
    case Entered::kInterpret:
      goto interpret;
  }

ReturnTOS:
return_top : {
  const Value result = *SP;
  const int64_t return_offset = Signed(F[-2]) >> 1;
  if (return_offset < 0) {
    sp = base - 1;
    return result;
  }
  SP = F - 5;
  F = stack + (Signed(F[-1]) >> 1);
  Bytecode& code = To<Bytecode>(F[-3]);
  pc = code.instructions + return_offset;
  constants = To<Array>(code.object_pool).data();
  // The call instruction ends with how many values it took.
  SP -= pc[-1];
  *++SP = result;
  descriptor = nullptr;
  NEXT();
}

  WITH_D(NativeCall) {
    SAVE();
    if (!NativeCall(*NativeCallDataAt(constants[e]))) goto caught;
    SP = sp;
    NEXT();
  }

  // ---- Fields and variables ----

  WITH_D(LoadFieldTOS) {
    if (const Value* word = FieldWord(*SP, constants[e])) [[likely]] {
      *SP = *word;
      NEXT();
    }
    EXECUTE(LoadFieldTOS)
  }
  WITH_D(StoreFieldTOS) {
    if (Value* word = FieldWord(SP[-1], constants[e])) [[likely]] {
      *word = *SP;
      SP -= 2;
      NEXT();
    }
    EXECUTE(StoreFieldTOS)
  }
  WITH_AE(LoadContextVar) {
    auto* context = As<Context>(*SP);
    if (context && static_cast<uint32_t>(e) < context->length) [[likely]] {
      *SP = context->variables()[e];
      NEXT();
    }
    EXECUTE(LoadContextVar)
  }
  WITH_AE(StoreContextVar) {
    auto* context = As<Context>(SP[-1]);
    if (context && static_cast<uint32_t>(e) < context->length) [[likely]] {
      context->variables()[e] = *SP;
      SP -= 2;
      NEXT();
    }
    EXECUTE(StoreContextVar)
  }
LoadContextParent:
  ++pc;
  EXECUTE(LoadContextParent)
StoreContextParent:
  ++pc;
  EXECUTE(StoreContextParent)
  EXECUTE_D(InitLateField)
  WITH_D(LoadStatic) {
    const Value value = isolate.static_fields[To<Field>(constants[e]).index];
    if (!value.IsAbsent()) [[likely]] {
      *++SP = value;
      NEXT();
    }
    EXECUTE(LoadStatic)
  }
  WITH_D(StoreStaticTOS) {
    isolate.static_fields[To<Field>(constants[e]).index] = *SP--;
    NEXT();
  }
StoreIndexedTOS:
  ++pc;
  EXECUTE(StoreIndexedTOS)

  // ---- Making objects ----

  EXECUTE_D(Allocate)
AllocateT:
  ++pc;
  EXECUTE(AllocateT)
CreateArrayTOS:
  ++pc;
  EXECUTE(CreateArrayTOS)
  EXECUTE_D(AllocateClosure)
  EXECUTE_AE(AllocateContext)
  EXECUTE_AE(CloneContext)
  EXECUTE_D(AllocateRecord)
  EXECUTE_D(RecordGet)

  // ---- Types ----

  EXECUTE_AE(AssertAssignable)
AssertBoolean:
  a = pc[1];
  pc += 2;
  if (SP->IsBoolean() || (a == 0 && !SP->IsNull())) [[likely]]
    NEXT();
  EXECUTE(AssertBoolean)
AssertSubtype:
  ++pc;
  EXECUTE(AssertSubtype)
  EXECUTE_D(LoadTypeArgumentsField)
  EXECUTE_D(InstantiateType)
  EXECUTE_AE(InstantiateTypeArgumentsTOS)

  // ---- Exceptions ----

Throw:
  a = pc[1];
  pc += 2;
  SAVE();
  {
    const Value exception = a ? SP[-1] : SP[0];
    if (!Throw(exception, a ? SP[0] : Value())) goto caught;
  }
  WITH_AY(MoveSpecial) {
    F[e] = a == 0 ? exception_ : stack_trace_;
    NEXT();
  }

  // ---- Operations ----

BooleanNegateTOS:
  ++pc;
  *SP = Value::Boolean(*SP != Value::Boolean(true));
  NEXT();
EqualsNull:
  ++pc;
  *SP = Value::Boolean(SP->IsNull());
  NEXT();
  WITH_D(NullCheck) {
    if (!SP->IsNull()) [[likely]] {
      --SP;
      NEXT();
    }
    EXECUTE(NullCheck)
  }

NegateInt:
  ++pc;
  SAVE();
  if (!IntegerOperation(I::kNegateInt)) goto caught;
  SP = sp;
  NEXT();
NegateDouble:
  ++pc;
  SAVE();
  if (!DoubleOperation(I::kNegateDouble)) goto caught;
  SP = sp;
  NEXT();
  // The tag of a small integer is 0, so sums and bits need no untagging.
  INTEGERS(AddInt, !__builtin_add_overflow(x, y, &result))
  INTEGERS(SubInt, !__builtin_sub_overflow(x, y, &result))
  INTEGERS(MulInt, !__builtin_mul_overflow(x >> 1, y, &result))
  INTEGERS(BitAndInt, (result = x & y, true))
  INTEGERS(BitOrInt, (result = x | y, true))
  INTEGERS(BitXorInt, (result = x ^ y, true))
  INTEGERS(TruncDivInt, (y > 0 && (result = (x / y) * 2, true)))
  INTEGERS(ModInt, (y > 0 && (result = x % y, result += result < 0 ? y : 0, true)))
  INTEGERS(ShrInt, (y >= 0 && (result = (x >> 1 >> (y > 126 ? 63 : y >> 1)) * 2, true)))
  INTEGERS(ShlInt, (y >= 0 && y < 124 &&
                    (result = (int64_t)((uint64_t)x << (y >> 1)), (result >> (y >> 1)) == x)))
  COMPARE(CompareIntEq, ==)
  COMPARE(CompareIntGt, >)
  COMPARE(CompareIntLt, <)
  COMPARE(CompareIntGe, >=)
  COMPARE(CompareIntLe, <=)
  DOUBLES(AddDouble, std::plus<>)
  DOUBLES(SubDouble, std::minus<>)
  DOUBLES(MulDouble, std::multiplies<>)
  DOUBLES(DivDouble, std::divides<>)
  DOUBLES(CompareDoubleEq, std::equal_to<>)
  DOUBLES(CompareDoubleGt, std::greater<>)
  DOUBLES(CompareDoubleLt, std::less<>)
  DOUBLES(CompareDoubleGe, std::greater_equal<>)
  DOUBLES(CompareDoubleLe, std::less_equal<>)

  // ---- Waiting ----

Suspend:
  pc += 2;
  SAVE();
  if (!Suspend(false)) goto caught;
  SP = sp;
  goto return_top;
SuspendableReturnTOS:
  pc += 2;
  SAVE();
  if (!Suspend(true)) goto caught;
  SP = sp;
  goto return_top;

  // ---- Functions that the machine makes ----

VMInternal_ImplicitGetter:
VMInternal_ImplicitSetter:
VMInternal_ImplicitStaticGetter:
VMInternal_MethodExtractor:
VMInternal_InvokeClosure:
VMInternal_InvokeField:
VMInternal_ForwardDynamicInvocation:
VMInternal_NoSuchMethodDispatcher:
VMInternal_ImplicitClosureFunction:
VMInternal_FfiTrampolineNative:
VMInternal_FfiTrampolineCallback:
VMInternal_Resume:
VMInternal_AsyncExceptionHandler:
VMInternal_RecordFieldGetter:
  a = *pc++;
  SAVE();
  switch (Internal(a, callee)) {
    case Entered::kCaught:
      goto caught;
    case Entered::kReturned:
      SP = sp;
      NEXT();
    case Entered::kInterpret: {
      // The function behind this one takes its place: the arguments are the same.
      Bytecode& code = To<Bytecode>(callee->bytecode);
      SP = F - 1;
      if (SP + code.greatest_depth + 8 >= interpreter.overflow_limit_) [[unlikely]] {
        if (!StackOverflow()) goto caught;
      }
      F[-4] = callee->value();
      F[-3] = code.value();
      pc = code.instructions;
      constants = To<Array>(code.object_pool).data();
      NEXT();
    }
  }
  __builtin_unreachable();
}

}  // namespace vm
