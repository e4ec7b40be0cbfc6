// The instructions of the interpreter. One row tells everything about an instruction, or about a
// pair of a narrow form and a wide one: numbers, names, lengths, decoding, the listing, the check
// of loaded code and the interpreter's jump table follow from it.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string_view>

namespace vm {

// V(name, encoding, operands, shown, constant, takes, gives)
//   encoding  k0 to kABC; see below
//   operands  what each is, for listing and check: n a number, k an index in the constant pool,
//             r a local, x a local or, negative, a parameter, t a jump
//   shown     the operand whose constant the listing shows, or '-'
//   constant  what has to stand in the pool there
//   takes     values from the stack; kF: as many as operand F says; kSpecial: the check knows
//   gives     values to the stack
// The rows are in the order of their numbers, and the first number is kFirstListedOpcode.
#define KBC_OPCODES(V)                                                 \
  V(AllocateRecord, kD, "n", '-', kRecordType, kSpecial, 1)            \
  V(RecordGet, kD, "n", '-', kRecordField, 1, 1)                       \
  V(Unused00, kUnused, "", '-', kNothing, 0, 0)                        \
  V(Suspend, kA, "n", '-', kNothing, 1, 1)                             \
  V(JumpIfInitialized, kT, "t", '-', kNothing, 1, 0)                   \
  V(PushUninitializedSentinel, k0, "", '-', kNothing, 0, 1)            \
  V(Trap, k0, "", '-', kNothing, 0, 0)                                 \
  V(Entry, kD, "n", '-', kNothing, kSpecial, 0)                        \
  V(EntryFixed, kAE, "nn", '-', kNothing, kSpecial, 0)                 \
  V(EntryOptional, kABC, "nnn", '-', kNothing, kSpecial, 0)            \
  V(EntrySuspendableOptional, kABC, "nnn", '-', kNothing, kSpecial, 0) \
  V(LoadConstant, kAE, "rk", 'E', kAnyObject, 0, 0)                    \
  V(Frame, kD, "n", '-', kNothing, kSpecial, 0)                        \
  V(CheckFunctionTypeArgs, kAE, "nr", '-', kNothing, 0, 0)             \
  V(CheckStack, kA, "n", '-', kNothing, 0, 0)                          \
  V(DebugCheck, k0, "", '-', kNothing, 0, 0)                           \
  V(JumpIfUnchecked, kT, "t", '-', kNothing, 0, 0)                     \
  V(Allocate, kD, "k", 'D', kClass, 0, 1)                              \
  V(AllocateT, k0, "", '-', kNothing, 2, 1)                            \
  V(CreateArrayTOS, k0, "", '-', kNothing, 2, 1)                       \
  V(AllocateClosure, kD, "k", 'D', kFunction, 0, 1)                    \
  V(AllocateContext, kAE, "nn", '-', kNothing, 0, 1)                   \
  V(CloneContext, kAE, "nn", '-', kNothing, 1, 1)                      \
  V(LoadContextParent, k0, "", '-', kNothing, 1, 1)                    \
  V(StoreContextParent, k0, "", '-', kNothing, 2, 0)                   \
  V(LoadContextVar, kAE, "nn", '-', kNothing, 1, 1)                    \
  V(Unused04, kUnused, "", '-', kNothing, 0, 0)                        \
  V(Unused05, kUnused, "", '-', kNothing, 0, 0)                        \
  V(StoreContextVar, kAE, "nn", '-', kNothing, 2, 0)                   \
  V(PushConstant, kD, "k", 'D', kAnyObject, 0, 1)                      \
  V(Unused06, kUnused, "", '-', kNothing, 0, 0)                        \
  V(Unused07, kUnused, "", '-', kNothing, 0, 0)                        \
  V(PushTrue, k0, "", '-', kNothing, 0, 1)                             \
  V(PushFalse, k0, "", '-', kNothing, 0, 1)                            \
  V(PushInt, kX, "n", '-', kNothing, 0, 1)                             \
  V(Unused08, kUnused, "", '-', kNothing, 0, 0)                        \
  V(Unused09, kUnused, "", '-', kNothing, 0, 0)                        \
  V(Unused10, kUnused, "", '-', kNothing, 0, 0)                        \
  V(Unused11, kUnused, "", '-', kNothing, 0, 0)                        \
  V(PushNull, k0, "", '-', kNothing, 0, 1)                             \
  V(Drop1, k0, "", '-', kNothing, 1, 0)                                \
  V(Push, kX, "x", '-', kNothing, 0, 1)                                \
  V(Unused12, kUnused, "", '-', kNothing, 0, 0)                        \
  V(Unused13, kUnused, "", '-', kNothing, 0, 0)                        \
  V(Unused14, kUnused, "", '-', kNothing, 0, 0)                        \
  V(Unused15, kUnused, "", '-', kNothing, 0, 0)                        \
  V(Unused16, kUnused, "", '-', kNothing, 0, 0)                        \
  V(Unused17, kUnused, "", '-', kNothing, 0, 0)                        \
  V(PopLocal, kX, "x", '-', kNothing, 1, 0)                            \
  V(LoadStatic, kD, "k", 'D', kField, 0, 1)                            \
  V(StoreLocal, kX, "x", '-', kNothing, 1, 1)                          \
  V(LoadFieldTOS, kD, "k", '-', kInstanceField, 1, 1)                  \
  V(StoreFieldTOS, kD, "k", '-', kInstanceField, 2, 0)                 \
  V(StoreIndexedTOS, k0, "", '-', kNothing, 3, 0)                      \
  V(Unused20, kUnused, "", '-', kNothing, 0, 0)                        \
  V(InitLateField, kD, "k", 'D', kInstanceField, 1, 0)                 \
  V(StoreStaticTOS, kD, "k", 'D', kField, 1, 0)                        \
  V(Jump, kT, "t", '-', kNothing, 0, 0)                                \
  V(JumpIfNoAsserts, kT, "t", '-', kNothing, 0, 0)                     \
  V(JumpIfNotZeroTypeArgs, kT, "t", '-', kNothing, 0, 0)               \
  V(JumpIfEqStrict, kT, "t", '-', kNothing, 2, 0)                      \
  V(JumpIfNeStrict, kT, "t", '-', kNothing, 2, 0)                      \
  V(JumpIfTrue, kT, "t", '-', kNothing, 1, 0)                          \
  V(JumpIfFalse, kT, "t", '-', kNothing, 1, 0)                         \
  V(JumpIfNull, kT, "t", '-', kNothing, 1, 0)                          \
  V(JumpIfNotNull, kT, "t", '-', kNothing, 1, 0)                       \
  V(DirectCall, kDF, "nn", 'D', kCalledFunction, kF, 1)                \
  V(UncheckedDirectCall, kDF, "nn", 'D', kCalledFunction, kF, 1)       \
  V(InterfaceCall, kDF, "nn", 'D', kCalledFunction, kF, 1)             \
  V(Unused23, kUnused, "", '-', kNothing, 0, 0)                        \
  V(Unused24, kUnused, "", '-', kNothing, 0, 0)                        \
  V(InstantiatedInterfaceCall, kDF, "nn", 'D', kCalledFunction, kF, 1) \
  V(UncheckedClosureCall, kDF, "nn", 'D', kDescriptor, kF, 1)          \
  V(UncheckedInterfaceCall, kDF, "nn", 'D', kCalledFunction, kF, 1)    \
  V(DynamicCall, kDF, "nn", 'D', kSelector, kF, 1)                     \
  V(NativeCall, kD, "k", '-', kNative, kSpecial, 1)                    \
  V(ReturnTOS, k0, "", '-', kNothing, 1, 0)                            \
  V(SuspendableReturnTOS, kA, "n", '-', kNothing, 1, 0)                \
  V(AssertAssignable, kAE, "nk", 'E', kSubtypeCache, 5, 1)             \
  V(Unused30, kUnused, "", '-', kNothing, 0, 0)                        \
  V(Unused31, kUnused, "", '-', kNothing, 0, 0)                        \
  V(AssertBoolean, kA, "n", '-', kNothing, 1, 1)                       \
  V(AssertSubtype, k0, "", '-', kNothing, 5, 0)                        \
  V(LoadTypeArgumentsField, kD, "k", '-', kAnyObject, 1, 1)            \
  V(InstantiateType, kD, "k", 'D', kType, 2, 1)                        \
  V(InstantiateTypeArgumentsTOS, kAE, "nk", 'E', kTypeArguments, 2, 1) \
  V(Unused32, kUnused, "", '-', kNothing, 0, 0)                        \
  V(Unused33, kUnused, "", '-', kNothing, 0, 0)                        \
  V(Unused34, kUnused, "", '-', kNothing, 0, 0)                        \
  V(Unused35, kUnused, "", '-', kNothing, 0, 0)                        \
  V(Throw, kA, "n", '-', kNothing, kSpecial, 0)                        \
  V(SetFrame, kA, "n", '-', kNothing, kSpecial, 0)                     \
  V(MoveSpecial, kAY, "nx", '-', kNothing, 0, 0)                       \
  V(BooleanNegateTOS, k0, "", '-', kNothing, 1, 1)                     \
  V(EqualsNull, k0, "", '-', kNothing, 1, 1)                           \
  V(NullCheck, kD, "k", '-', kAnyObject, 1, 0)                         \
  V(NegateInt, k0, "", '-', kNothing, 1, 1)                            \
  V(AddInt, k0, "", '-', kNothing, 2, 1)                               \
  V(SubInt, k0, "", '-', kNothing, 2, 1)                               \
  V(MulInt, k0, "", '-', kNothing, 2, 1)                               \
  V(TruncDivInt, k0, "", '-', kNothing, 2, 1)                          \
  V(ModInt, k0, "", '-', kNothing, 2, 1)                               \
  V(BitAndInt, k0, "", '-', kNothing, 2, 1)                            \
  V(BitOrInt, k0, "", '-', kNothing, 2, 1)                             \
  V(BitXorInt, k0, "", '-', kNothing, 2, 1)                            \
  V(ShlInt, k0, "", '-', kNothing, 2, 1)                               \
  V(ShrInt, k0, "", '-', kNothing, 2, 1)                               \
  V(CompareIntEq, k0, "", '-', kNothing, 2, 1)                         \
  V(CompareIntGt, k0, "", '-', kNothing, 2, 1)                         \
  V(CompareIntLt, k0, "", '-', kNothing, 2, 1)                         \
  V(CompareIntGe, k0, "", '-', kNothing, 2, 1)                         \
  V(CompareIntLe, k0, "", '-', kNothing, 2, 1)                         \
  V(NegateDouble, k0, "", '-', kNothing, 1, 1)                         \
  V(AddDouble, k0, "", '-', kNothing, 2, 1)                            \
  V(SubDouble, k0, "", '-', kNothing, 2, 1)                            \
  V(MulDouble, k0, "", '-', kNothing, 2, 1)                            \
  V(DivDouble, k0, "", '-', kNothing, 2, 1)                            \
  V(CompareDoubleEq, k0, "", '-', kNothing, 2, 1)                      \
  V(CompareDoubleGt, k0, "", '-', kNothing, 2, 1)                      \
  V(CompareDoubleLt, k0, "", '-', kNothing, 2, 1)                      \
  V(CompareDoubleGe, k0, "", '-', kNothing, 2, 1)                      \
  V(CompareDoubleLe, k0, "", '-', kNothing, 2, 1)                      \
  V(VMInternal_ImplicitGetter, k0, "", '-', kNothing, 0, 1)            \
  V(VMInternal_ImplicitSetter, k0, "", '-', kNothing, 0, 1)            \
  V(VMInternal_ImplicitStaticGetter, k0, "", '-', kNothing, 0, 1)      \
  V(VMInternal_MethodExtractor, k0, "", '-', kNothing, 0, 1)           \
  V(VMInternal_InvokeClosure, k0, "", '-', kNothing, 0, 1)             \
  V(VMInternal_InvokeField, k0, "", '-', kNothing, 0, 1)               \
  V(VMInternal_ForwardDynamicInvocation, k0, "", '-', kNothing, 0, 1)  \
  V(VMInternal_NoSuchMethodDispatcher, k0, "", '-', kNothing, 0, 1)    \
  V(VMInternal_ImplicitClosureFunction, k0, "", '-', kNothing, 0, 1)   \
  V(VMInternal_FfiTrampolineNative, k0, "", '-', kNothing, 0, 1)       \
  V(VMInternal_FfiTrampolineCallback, k0, "", '-', kNothing, 0, 1)     \
  V(VMInternal_Resume, k0, "", '-', kNothing, 0, 1)                    \
  V(VMInternal_AsyncExceptionHandler, k0, "", '-', kNothing, 0, 1)     \
  V(VMInternal_RecordFieldGetter, k0, "", '-', kNothing, 0, 1)

// Holds what the rows of KBC_OPCODES say about each number, in tables filled at compile time, and
// decodes instructions with them. The class only declares the tables and Opcode, because building
// them needs Instruction and SizeOf from a complete class. The definitions below have a fixed
// order: first kInstructions from the rows, then kInstructionSize and Opcode, which both read
// kInstructions. A narrow form and its wide form are two neighbouring numbers with the same row
// and differ only in is_wide.
class KernelBytecode {
 public:
  // The letters name the operands in their order; an instruction with a D, X, T, E or Y has a wide
  // form too.
  enum Encoding : uint8_t { kUnused, k0, kA, kABC, kD, kX, kT, kAE, kAY, kDF };
  // Goes by the order of Encoding: kUnused, k0, kA and kABC stand before kD and have one form, all
  // from kD on have two. A new encoding has to go on the right side of kD, or Build gives its rows
  // the wrong count of numbers and moves those of all later rows.
  static constexpr bool HasWideForm(Encoding encoding) { return encoding >= kD; }

  // What Instruction::constant can ask for. A row can name a constant though its letter is n:
  // DirectCall has "nn", yet its D leads to a kCalledFunction, and AllocateRecord has "n" with
  // kRecordType. So the letters alone don't tell which operands lead into the pool.
  enum PoolEntry : uint8_t {
    kNothing,
    kAnyObject,
    kClass,
    kFunction,
    kField,           // a static one
    kInstanceField,   // where it lies, then the field
    kCalledFunction,  // then the descriptor of the arguments
    kSelector,        // likewise
    kDescriptor,
    kSubtypeCache,
    kType,
    kTypeArguments,
    kRecordType,  // then the order in which its fields are given
    kRecordField,
    kNative,
  };
  // Negative, so that it can't be mistaken for a count; the counts in the rows go from 0 to 5. The
  // number comes from the instruction itself: a DirectCall whose F is 3 takes three values and
  // gives one, so the stack gets two shorter.
  static constexpr int8_t kF = -1;
  // For instructions whose effect doesn't follow from the row alone, such as Entry, SetFrame and
  // Throw. Code that calculates with `takes` has to sort out this value and kF first.
  static constexpr int8_t kSpecial = -2;

  // The numbers 0 to 69 have no row. Their entries keep the defaults of Instruction: kUnused, no
  // name, and so one byte long.
  static constexpr int kFirstListedOpcode = 70;
  // One more than the highest number. The rows fill 70 to 253 exactly, so nothing can be added at
  // the end: Build would write outside the array, which the compiler rejects in a constant. A new
  // instruction has to take the place of Unused rows, one for a single form and two neighbouring
  // ones for a pair; otherwise the later numbers move.
  static constexpr int kOpcodes = 254;

  // The members before is_wide stand in the order of V's arguments, since Build fills them by
  // position.
  struct Instruction {
    std::string_view name;  // of the narrow form
    Encoding encoding = kUnused;
    const char* operands = "";
    char shown = '-';
    PoolEntry constant = kNothing;
    int8_t takes = 0;
    int8_t gives = 0;
    // Set by Build in the second entry of a pair. It decides the width of D, X, T, E and Y; A and
    // F have one byte in both forms.
    bool is_wide = false;
  };
  static const std::array<Instruction, kOpcodes> kInstructions;
  // In bytes, with the number itself included, so a walk over code finds the next instruction with
  // one lookup.
  static const std::array<intptr_t, kOpcodes> kInstructionSize;

  // Declared with its underlying type, so it can be used before its names exist; their values are
  // computed from kInstructions.
  enum Opcode : uint8_t;

  // One byte for the number and one for each operand in the narrow form. The wide form gives four
  // bytes to D, X, E or Y: kAE takes 1 + 1 + 1 = 3 bytes or 1 + 1 + 4 = 6. The positions in Decode
  // have to agree with these sizes.
  static constexpr intptr_t SizeOf(Encoding encoding, bool wide) {
    switch (encoding) {
      // An unused number still counts as a byte, so a walk by sizes moves on from it.
      case kUnused:
      case k0:
        return 1;
      case kA:
        return 2;
      case kABC:
        return 4;
      case kD:
      case kX:
        return wide ? 5 : 2;
      // A wide jump is a byte shorter than a wide D or X, because T has three bytes there; Int24At
      // reads them.
      case kT:
        return wide ? 4 : 2;
      case kAE:
      case kAY:
      case kDF:
        return wide ? 6 : 3;
    }
    // Reached only with a value outside Encoding.
    return 1;
  }

  // The operands of an instruction, at most three, in their order.
  struct Operands {
    // Operands that an instruction doesn't have stay 0, so only the encoding tells whether a 0 was
    // really in the code.
    int32_t values[3] = {};
  };
  static Operands Decode(const uint8_t* instruction);

  // Copies the bytes, since an operand can lie at any address and reading an int32_t directly
  // needs an aligned one. The bytes count in the order of the machine, whereas Int24At takes the
  // lowest first everywhere.
  static int32_t Int32At(const uint8_t* bytes) {
    int32_t number;
    std::memcpy(&number, bytes, sizeof(number));
    return number;
  }
  // Three bytes, the last with the sign.
  static int32_t Int24At(const uint8_t* bytes) {
    // Only the last byte is made signed, so the lower two fill in below it: FE FF FF gives 65534 |
    // -65536 = -2. The range is -8388608 to 8388607.
    return bytes[0] | bytes[1] << 8 | static_cast<int32_t>(static_cast<int8_t>(bytes[2])) * 65536;
  }
};

namespace kbc_table {

// Lays out the rows one after the other from kFirstListedOpcode on and doubles those with a wide
// form. AllocateRecord gets 70 and 71, RecordGet 72 and 73, and Unused00, with one form, 74.
constexpr auto Build() {
  using enum KernelBytecode::Encoding;
  using enum KernelBytecode::PoolEntry;
  // `using enum` brings in enumerators only, so these two constants need local names for the rows
  // to find them.
  constexpr int8_t kF = KernelBytecode::kF;
  constexpr int8_t kSpecial = KernelBytecode::kSpecial;
  constexpr KernelBytecode::Instruction kRows[] = {
#define V(name, encoding, operands, shown, constant, takes, gives) \
  {#name, encoding, operands, shown, constant, takes, gives, false},
      KBC_OPCODES(V)
#undef V
  };
  // Starts with defaults everywhere, which is what the numbers without a row keep.
  std::array<KernelBytecode::Instruction, KernelBytecode::kOpcodes> table{};
  int number = KernelBytecode::kFirstListedOpcode;
  for (const KernelBytecode::Instruction& row : kRows) {
    table[number++] = row;
    // `number` already points behind the narrow form here, so a row with one form is finished.
    if (!KernelBytecode::HasWideForm(row.encoding)) continue;
    table[number] = row;
    // The increment stands in the last use of the number, so the next row starts behind the pair.
    table[number++].is_wide = true;
  }
  return table;
}

}  // namespace kbc_table

// Inline, so that all files with this header share one table. Being constexpr, it can be read by
// BuildSizes and NumberOf during compilation.
inline constexpr std::array<KernelBytecode::Instruction, KernelBytecode::kOpcodes>
    KernelBytecode::kInstructions = kbc_table::Build();

namespace kbc_table {

// Covers the unlisted numbers too, so each number up to 253 has a size of at least 1.
constexpr auto BuildSizes() {
  std::array<intptr_t, KernelBytecode::kOpcodes> sizes{};
  for (int i = 0; i < KernelBytecode::kOpcodes; ++i) {
    const KernelBytecode::Instruction& instruction = KernelBytecode::kInstructions[i];
    sizes[i] = KernelBytecode::SizeOf(instruction.encoding, instruction.is_wide);
  }
  return sizes;
}

}  // namespace kbc_table

inline constexpr std::array<intptr_t, KernelBytecode::kOpcodes> KernelBytecode::kInstructionSize =
    kbc_table::BuildSizes();

namespace kbc_table {

// Finds the first entry of that name, which is the narrow form, since the wide one follows it with
// the same name. Names therefore have to be unique. The loop has no bound of its own: the name
// must have a row, and for the enumerators below the compiler rejects one that has none.
constexpr int NumberOf(std::string_view name) {
  int number = KernelBytecode::kFirstListedOpcode;
  while (KernelBytecode::kInstructions[number].name != name) ++number;
  return number;
}

}  // namespace kbc_table

// The number of the narrow form.
enum KernelBytecode::Opcode : uint8_t {
// So kRecordGet is 72, and the wide form is kRecordGet + 1. That sum only makes sense where
// HasWideForm holds; Suspend is 75, but 76 is already JumpIfInitialized.
#define V(name, ...) k##name = kbc_table::NumberOf(#name),
  KBC_OPCODES(V)
#undef V
};

// Reads as many bytes as SizeOf gives for the form, so the whole instruction has to be there, and
// its first byte has to be under kOpcodes, for it is used as an index unchecked.
inline KernelBytecode::Operands KernelBytecode::Decode(const uint8_t* at) {
  const Instruction& instruction = kInstructions[*at];
  // Reads D, E, X or Y at a position counted from the number. The sign matters for the narrow form
  // only: the byte FE is 254 as a D but -2 as an X. Four bytes are always read as a signed number.
  const auto wide_or_narrow = [&](int position, bool is_signed) -> int32_t {
    if (instruction.is_wide) return Int32At(at + position);
    return is_signed ? static_cast<int8_t>(at[position]) : at[position];
  };
  switch (instruction.encoding) {
    case kUnused:
    case k0:
      return {};
    case kA:
      return {{at[1]}};
    case kABC:
      return {{at[1], at[2], at[3]}};
    case kD:
      return {{wide_or_narrow(1, false)}};
    case kX:
      return {{wide_or_narrow(1, true)}};
    case kT:
      // Signed in both forms, so a jump can have a negative operand; the narrow one reaches from
      // -128 to 127.
      return {{instruction.is_wide ? Int24At(at + 1) : static_cast<int8_t>(at[1])}};
    case kAE:
      return {{at[1], wide_or_narrow(2, false)}};
    case kAY:
      return {{at[1], wide_or_narrow(2, true)}};
    case kDF:
      // F lies behind D, so its place depends on the width of D: 1 + 1 = 2 in the narrow form and
      // 1 + 4 = 5 in the wide one.
      return {{wide_or_narrow(1, false), at[instruction.is_wide ? 5 : 2]}};
  }
  return {};
}

}  // namespace vm
