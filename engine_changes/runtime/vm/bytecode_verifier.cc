/*
 * Checks the bytecode of one function and raises a compilation error at the first thing that
 * doesn't fit. A first pass over all bytes marks where instructions begin, then the prologue gives
 * the depth at which the body starts. From there, and from each exception handler, a worklist
 * follows the ways through the code and notes the stack's depth before each instruction. The later
 * steps read operands and pool entries without further tests because earlier ones have looked at
 * them, so the order matters. What remains for the bytecode is its prologue depth and its greatest
 * depth.
 */
#include "engine_changes/runtime/vm/bytecode_verifier.h"

#include <algorithm>
#include <string>
#include <vector>

#include "engine/vm/exceptions.h"
#include "engine_changes/runtime/vm/native_entry.h"

using enum vm::KernelBytecode::Opcode;

namespace vm {
namespace {

constexpr int32_t kDeepest = 100000;  // the interpreter's stack has little more words
constexpr int32_t kUnknown = -1;
constexpr int kFrameWords = 4;
constexpr int32_t kAwait = 0;  // of instructions that wait; functions that yield have others

class Verifier {
 public:
  Verifier(const Function& function, Bytecode& bytecode)
      : function_(function),
        bytecode_(bytecode),
        code_(bytecode.instructions),
        size_(bytecode.instructions_size),
        pool_(To<Array>(bytecode.object_pool)),
        starts_(size_),
        depths_(size_, kUnknown) {}

  void Run() {
    // Comes first: the steps after it decode instructions and need to know that none runs past the
    // end.
    FindInstructions();
    const int64_t body = CheckPrologue();
    bytecode_.prologue_depth = prologue_depth_;
    greatest_depth_ = prologue_depth_;
    // Reach compares with this, so it must be set before the first call. If nothing follows the
    // prologue, Reach fails because the body starts at the end.
    body_ = body;
    Reach(body, prologue_depth_);
    // Handlers are entered by exceptions and not by jumps, so the walk from the body alone
    // wouldn't get to them.
    CheckHandlers();
    // Comes to an end because Reach queues an offset only while its depth is unknown, which is
    // once at most.
    while (!pending_.empty()) {
      const int64_t at = pending_.back();
      pending_.pop_back();
      Follow(at);
    }
    bytecode_.greatest_depth = greatest_depth_;
  }

 private:
  [[noreturn]] void Fail(int64_t at, const char* problem) const {
    RaiseCompilationError("The bytecode of " + QualifiedName(function_) + " " + problem +
                          " at offset " + std::to_string(at) + ".");
  }

  // The wide form of an instruction has the opcode right after its narrow form. Both become the
  // narrow one here, so comparisons need a single name; sizes still have to be looked up with the
  // byte itself.
  static int OpcodeOf(uint8_t byte) {
    return KernelBytecode::kInstructions[byte].is_wide ? byte - 1 : byte;
  }

  void FindInstructions() {
    int64_t at = 0;
    while (at < size_) {
      // The internal opcodes start here. They belong in the programs that the machine makes itself
      // and are refused in a function's own bytecode.
      if (code_[at] >= kVMInternal_ImplicitGetter) Fail(at, "has an unknown instruction");
      starts_[at] = true;
      const int64_t next = at + KernelBytecode::kInstructionSize[code_[at]];
      // With 5 bytes of code, an instruction of 3 bytes at offset 3 would end at 6 and is refused.
      // Ending exactly at 5 is fine.
      if (next > size_) Fail(at, "ends within an instruction");
      at = next;
    }
  }

  // The entry instruction, the constants that it announces, and a Frame.
  int64_t CheckPrologue() {
    if (size_ == 0) Fail(0, "is empty");
    const auto [a, b, c] = KernelBytecode::Decode(code_).values;
    int64_t at = KernelBytecode::kInstructionSize[code_[0]];
    int32_t constants = 0;
    int64_t depth = 0;
    switch (OpcodeOf(code_[0])) {
      case kEntry:
        depth = a;
        break;
      case kEntryFixed:
        // These parameters lie below the frame and don't count towards its depth; only the locals,
        // `b`, do.
        parameters_ = a;
        depth = b;
        break;
      case kEntrySuspendableOptional:
        is_suspendable_ = true;
        // One more word than the same entry without suspending.
        depth = 1;
        [[fallthrough]];
      case kEntryOptional:
        if (b > 0 && c > 0) Fail(0, "has two kinds of optional parameters");
        // Parameters of this kind count as part of the frame, and `parameters_` stays 0, so the
        // body can't use negative indices. With a = 1, b = 0 and c = 2 the depth is 3, or 4 if it
        // is suspendable.
        depth += a + b + c;
        // One constant for each of `b` and two for each of `c`: two of the latter announce four
        // LoadConstant instructions.
        constants = b + 2 * c;
        break;
      default:
        Fail(0, "doesn't begin with an entry instruction");
    }
    if (depth < 0 || depth > kDeepest) Fail(0, "needs too much of the stack");
    prologue_depth_ = static_cast<int32_t>(depth);
    for (; constants > 0; --constants) {
      if (at >= size_ || OpcodeOf(code_[at]) != kLoadConstant) {
        Fail(at, "misses the default of a parameter");
      }
      // The defaults aren't reached by the walk through the body, so their pool entries are
      // checked here.
      CheckConstant(at, KernelBytecode::kAnyObject, KernelBytecode::Decode(code_ + at).values[1]);
      at += KernelBytecode::kInstructionSize[code_[at]];
    }
    if (at < size_ && OpcodeOf(code_[at]) == kFrame) {
      const int32_t more = KernelBytecode::Decode(code_ + at).values[0];
      // Compares with what is left instead of adding first, so a huge operand can't overflow.
      // After a depth of 10 at most 99990 more are allowed.
      if (more < 0 || more > kDeepest - prologue_depth_) Fail(at, "needs too much of the stack");
      prologue_depth_ += more;
      at += KernelBytecode::kInstructionSize[code_[at]];
    }
    return at;
  }

  void CheckHandlers() {
    const Array& ranges = To<Array>(To<PcDescriptors>(bytecode_.pc_descriptors).entries);
    const Array& handlers = To<Array>(To<ExceptionHandlers>(bytecode_.exception_handlers).entries);
    for (int64_t i = 0; i < ranges.length() / 2; ++i) {
      // The offsets are stored one too high: a stored pair of 5 and 9 means the range from 4 up to
      // 8. The end may be the size of the code, and a range may be empty.
      const int64_t start = IntegerOf(ranges.data()[2 * i]) - 1;
      const int64_t end = IntegerOf(ranges.data()[2 * i + 1]) - 1;
      if (start < body_ || end < start || end > size_) Fail(start, "has a wrong try block");
      // Row i of the handlers belongs to pair i of the ranges. A handler starts with the
      // prologue's depth alone, whatever lay above it when the exception was thrown.
      Reach(IntegerOf(
                handlers.data()[ExceptionHandlers::kColumns * i + ExceptionHandlers::kHandlerPc]),
            prologue_depth_);
    }
  }

  // Every way to an instruction leaves the same depth.
  void Reach(int64_t at, int32_t depth) {
    // Refuses the prologue, anything outside the code, and offsets in the middle of an
    // instruction.
    if (at < body_ || at >= size_ || !starts_[at]) Fail(at, "goes on where no instruction is");
    if (depths_[at] == kUnknown) {
      depths_[at] = depth;
      pending_.push_back(at);
    } else if (depths_[at] != depth) {
      Fail(at, "has different depths");
    }
  }

  void Follow(int64_t at) {
    const KernelBytecode::Instruction& row = KernelBytecode::kInstructions[code_[at]];
    const int opcode = OpcodeOf(code_[at]);
    const auto operands = KernelBytecode::Decode(code_ + at);
    const int64_t next = at + KernelBytecode::kInstructionSize[code_[at]];
    int32_t depth = depths_[at];
    if (row.encoding == KernelBytecode::kUnused || opcode == kTrap) return;  // stops when it runs

    // Must come before Takes, which uses the pool entries without testing them.
    CheckOperands(at, row, operands, depth);
    switch (opcode) {
      case kEntry:
      case kEntryFixed:
      case kEntryOptional:
      case kEntrySuspendableOptional:
        // Fail doesn't return, so this doesn't run on into the next case.
        Fail(at, "enters twice");
      case kFrame:
        if (operands.values[0] < 0 || operands.values[0] > kDeepest - depth) {
          Fail(at, "needs too much of the stack");
        }
        depth += operands.values[0];
        greatest_depth_ = std::max(greatest_depth_, depth);
        return Reach(next, depth);
      case kSetFrame:
        // Raised, it would uncover what the collector has freed.
        if (operands.values[0] > depth || operands.values[0] < prologue_depth_) {
          Fail(at, "sets a frame that isn't there");
        }
        return Reach(next, operands.values[0]);
      case kSuspend:
      case kSuspendableReturnTOS:
        if (!is_suspendable_) Fail(at, "waits without an entry for it");
        if (operands.values[0] != kAwait) {
          // Other kinds of waiting are not malformed but not implemented, so they are reported
          // through KernelFatal, which may end the process.
          KernelFatal("%s yields values: %s", QualifiedName(function_).c_str(), kUnimplementedCode);
        }
        break;
      default:
        break;
    }

    const int32_t takes = Takes(at, row, opcode, operands);
    // What an instruction takes must lie above the prologue's part, which holds parameters and
    // locals. They can be read and written but not popped.
    if (depth - takes < prologue_depth_) Fail(at, "takes what isn't on the stack");
    // An instruction that takes two and gives one lowers the depth by one.
    depth += row.gives - takes;
    if (depth > kDeepest) Fail(at, "needs too much of the stack");
    greatest_depth_ = std::max(greatest_depth_, depth);
    // Nothing follows these, so the code behind them counts only if something else leads there.
    if (opcode == kReturnTOS || opcode == kSuspendableReturnTOS || opcode == kThrow) return;
    if (row.encoding == KernelBytecode::kT) {
      // Jumps count from the start of the jump itself. A conditional one goes on both to its
      // target and to the next instruction, with the same depth; a plain Jump only to its target.
      Reach(at + operands.values[0], depth);
      if (opcode == kJump) return;
    }
    Reach(next, depth);
  }

  int32_t Takes(int64_t at, const KernelBytecode::Instruction& row, int opcode,
                const KernelBytecode::Operands& operands) const {
    if (row.takes == KernelBytecode::kF) {
      // The second operand is the number of arguments. An unchecked closure call takes one value
      // more than that.
      return operands.values[1] + (opcode == kUncheckedClosureCall);
    }
    if (row.takes != KernelBytecode::kSpecial) return row.takes;
    switch (opcode) {
      case kThrow:
        return operands.values[0] == 0 ? 1 : 2;
      case kAllocateRecord: {
        const TypeObject& type = To<TypeObject>(PoolAt(operands.values[0]));
        // The first entry of `names` is the number of values that the record takes; the names
        // themselves come after it.
        return static_cast<int32_t>(IntegerOf(To<Array>(type.names).data()[0]));
      }
      case kNativeCall:
        return NativeArgumentCount(*NativeCallDataAt(PoolAt(operands.values[0])));
      default:
        Fail(at, "has an instruction out of place");
    }
  }

  void CheckOperands(int64_t at, const KernelBytecode::Instruction& row,
                     const KernelBytecode::Operands& operands, int32_t depth) const {
    for (int i = 0; row.operands[i]; ++i) {
      const int32_t value = operands.values[i];
      // 'r' stands for a place within the current depth, 'x' also for a parameter below the frame.
      if (row.operands[i] == 'r' && (value < 0 || value >= depth)) {
        Fail(at, "uses a local that isn't there");
      }
      if (row.operands[i] == 'x') {
        // With two parameters -5 and -6 are allowed. From -4 to -1 are the words of the frame
        // itself, which the code may not touch.
        const bool is_parameter = value < -kFrameWords && value >= -kFrameWords - parameters_;
        if (value >= depth || (value < 0 && !is_parameter))
          Fail(at, "uses a local that isn't there");
      }
    }
    if (row.constant == KernelBytecode::kNothing) return;
    const bool is_second = row.encoding == KernelBytecode::kAE;
    CheckConstant(at, row.constant, operands.values[is_second ? 1 : 0]);
    const bool is_call = row.encoding == KernelBytecode::kDF;
    if (!is_call) return;
    const bool is_closure_call = row.constant == KernelBytecode::kDescriptor;
    const auto& descriptor =
        To<ArgumentsDescriptor>(PoolAt(operands.values[0] + (is_closure_call ? 0 : 1)));
    // The count in the instruction decides what is popped and the descriptor tells what is passed,
    // so the two must agree.
    if (descriptor.slots() != operands.values[1]) Fail(at, "passes a wrong number of arguments");
    // By name or through a closure somebody is called.
    const bool has_receiver =
        OpcodeOf(code_[at]) != kDirectCall && OpcodeOf(code_[at]) != kUncheckedDirectCall;
    if (has_receiver && descriptor.positional < 1) Fail(at, "calls nobody");
    // A direct call doesn't look for an override, so it would end up at a function without a body.
    if (!has_receiver && To<Function>(PoolAt(operands.values[0])).is_abstract) {
      Fail(at, "calls an abstract function");
    }
  }

  Value PoolAt(int64_t index) const { return pool_.data()[index]; }

  // The index is unsigned, so an operand of -1 becomes 4294967295 and fails as being outside the
  // pool.
  void CheckConstant(int64_t at, KernelBytecode::PoolEntry kind, uint32_t index) const {
    const auto entry = [&](int64_t behind) {
      // Entries that come in pairs look one further. At the end of the pool they get an absent
      // value instead of reading beyond it.
      return index + behind < pool_.length() ? PoolAt(index + behind) : Value::Absent();
    };
    const auto is_call = [&](bool target) {
      return target && As<ArgumentsDescriptor>(entry(1)) != nullptr;
    };
    const Value value = entry(0);
    bool fits = index < pool_.length();
    switch (kind) {
      case KernelBytecode::kNothing:
      case KernelBytecode::kAnyObject:
        // The data of a native call isn't for the program.
        fits = fits && !NativeCallDataAt(value);
        break;
      case KernelBytecode::kClass:
        fits = As<Class>(value);
        break;
      case KernelBytecode::kFunction:
        fits = As<Function>(value);
        break;
      case KernelBytecode::kField:
        fits = As<Field>(value) && To<Field>(value).is_static;
        break;
      case KernelBytecode::kInstanceField:
        // A pair: a small integer, and behind it the field, which must not be static.
        fits = value.IsSmallInteger() && As<Field>(entry(1)) && !To<Field>(entry(1)).is_static;
        break;
      case KernelBytecode::kCalledFunction:
        fits = is_call(As<Function>(value));
        break;
      case KernelBytecode::kSelector:
        fits = is_call(As<String>(value));
        break;
      case KernelBytecode::kDescriptor:
        fits = As<ArgumentsDescriptor>(value);
        break;
      case KernelBytecode::kSubtypeCache:
        fits = As<SubtypeTestCache>(value);
        break;
      case KernelBytecode::kType:
        fits = As<TypeObject>(value);
        break;
      case KernelBytecode::kTypeArguments:
        fits = value.IsNull() || As<TypeArguments>(value);
        break;
      case KernelBytecode::kRecordType:
        fits = As<TypeObject>(value) && To<TypeObject>(value).kind == TypeKind::kRecord &&
               (entry(1).IsNull() || IsOrder(value, entry(1)));
        break;
      case KernelBytecode::kRecordField:
        fits = value.IsSmallInteger();
        break;
      case KernelBytecode::kNative:
        fits = NativeCallDataAt(value);
        break;
    }
    if (!fits) Fail(at, "refers to a constant of another kind");
  }

  // Each of the named fields once.
  static bool IsOrder(Value record_type, Value order) {
    // The first entry of `names` is a count, so there is one name less than entries.
    const int64_t named = To<Array>(To<TypeObject>(record_type).names).length() - 1;
    auto* list = As<Array>(order);
    if (!list || list->length() != named) return false;
    std::vector<bool> used(named);
    for (int64_t i = 0; i < named; ++i) {
      const Value place = list->data()[i];
      // For three named fields 2, 0, 1 is an order, while 0, 0, 1 fails at the second 0. Since the
      // length is right and no place comes twice, none can be missing.
      if (!place.IsSmallInteger() || IntegerOf(place) < 0 || IntegerOf(place) >= named ||
          used[IntegerOf(place)]) {
        return false;
      }
      used[IntegerOf(place)] = true;
    }
    return true;
  }

  const Function& function_;
  Bytecode& bytecode_;
  const uint8_t* const code_;
  // Declared before the two vectors, because members are initialized in this order and the vectors
  // take their length from it.
  const int64_t size_;
  const Array& pool_;
  std::vector<bool> starts_;  // where an instruction begins
  // The depth before the instruction at an offset runs, or kUnknown as long as nothing has led
  // there.
  std::vector<int32_t> depths_;
  // Offsets whose depth is known but whose instruction hasn't been followed yet.
  std::vector<int64_t> pending_;
  int64_t body_ = 0;
  int32_t parameters_ = 0;  // that lie below the frame
  int32_t prologue_depth_ = 0;
  int32_t greatest_depth_ = 0;
  bool is_suspendable_ = false;
};

}  // namespace

// Returns only if all checks have passed. Until then the depths in `bytecode` are not to be relied
// on, since the prologue's is written before the body is checked.
void VerifyBytecode(const Function& function, Bytecode& bytecode) {
  Verifier(function, bytecode).Run();
}

}  // namespace vm
