#include "engine_changes/runtime/vm/compiler/assembler/disassembler_kbc.h"

#include <dlfcn.h>

#include <cstdarg>
#include <cstdio>

#include "engine/vm/lib/string.h"
#include "engine_changes/runtime/vm/kernel_binary.h"

namespace vm {
namespace {

constexpr int kFirstPoolEntry = 15;  // its distance from the pool's tagged address
constexpr int kAddressWidth = 18;

std::string Format(const char* format, ...) __attribute__((format(printf, 1, 2)));
std::string Format(const char* format, ...) {
  char text[256];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof(text), format, arguments);
  va_end(arguments);
  return text;
}

std::string OperandText(char kind, int32_t value, const uint8_t* instruction) {
  switch (kind) {
    case 'n':
      return Format("#%d", value);
    case 'k':
      return Format("k%d", value);
    case 't':
      return Format("-> %lx", reinterpret_cast<uintptr_t>(instruction) + value);
    default:
      return value >= 0 ? Format("r%d", value) : Format("FP[%d]", value);
  }
}

std::string ConstantText(Value value) {
  const Isolate* isolate = Thread::Current().isolate;
  return isolate ? ToText(value, isolate->group.classes) : "";
}

std::string NameOf(const uint8_t* instruction) {
  const int opcode = *instruction;
  if (opcode < KernelBytecode::kFirstListedOpcode) return Format("UnusedOpcode%03d", opcode);
  const KernelBytecode::Instruction& row = KernelBytecode::kInstructions[opcode];
  return std::string(row.name) + (row.is_wide ? "_Wide" : "");
}

std::string PoolEntryText(Value entry) {
  const NativeCallData* native = NativeCallDataAt(entry);
  if (!native) return ConstantText(entry) + " (obj)";
  Dl_info info;
  void* address = reinterpret_cast<void*>(native->function);
  if (!address || !dladdr(address, &info))
    return Format("0x%lx (native function)", reinterpret_cast<uintptr_t>(address));
  if (info.dli_sname) return Format("%s (native function)", info.dli_sname);
  return Format("%s+0x%lx (native function)", info.dli_fname,
                static_cast<char*>(address) - static_cast<char*>(info.dli_fbase));
}

}  // namespace

std::string InstructionText(const uint8_t* instruction) {
  std::string text = Format("%-10s\t", NameOf(instruction).c_str());
  const auto operands = KernelBytecode::Decode(instruction);
  const char* kinds = KernelBytecode::kInstructions[*instruction].operands;
  for (int i = 0; kinds[i]; ++i) {
    if (i > 0) text += ", ";
    text += OperandText(kinds[i], operands.values[i], instruction);
  }
  return text;
}

std::string InstructionLine(const uint8_t* instruction, const Bytecode& bytecode) {
  const KernelBytecode::Instruction& row = KernelBytecode::kInstructions[*instruction];
  std::string bytes;
  for (intptr_t i = 0; i < KernelBytecode::kInstructionSize[*instruction]; ++i) {
    bytes += Format(" %02x", instruction[i]);
  }
  std::string line = Format("0x%lx    %-23s%s", reinterpret_cast<uintptr_t>(instruction),
                            bytes.c_str(), InstructionText(instruction).c_str());
  if (row.shown != '-') {
    const auto operands = KernelBytecode::Decode(instruction);
    const uint32_t index = operands.values[row.shown == 'E' ? 1 : 0];
    auto* pool = As<Array>(bytecode.object_pool);
    if (pool && index < pool->length() && !NativeCallDataAt(pool->data()[index])) {
      line += "   " + ConstantText(pool->data()[index]);
    }
  }
  return line + "\n";
}

void KernelBytecodeDisassembler::Disassemble(const Function& function) {
  const std::string name = ToUtf8(To<String>(To<Library>(To<Class>(function.owner).library).url)) +
                           "::" + QualifiedName(function);
  const Bytecode& bytecode = To<Bytecode>(function.bytecode);

  std::string text = "Bytecode for function '" + name + "' {\n";
  const uint8_t* const end = bytecode.instructions + bytecode.instructions_size;
  for (const uint8_t* at = bytecode.instructions; at < end;
       at += KernelBytecode::kInstructionSize[*at]) {
    text += InstructionLine(at, bytecode);
  }
  text += "}\n";

  Array& pool = To<Array>(bytecode.object_pool);
  text += Format("ObjectPool len:%ld {\n", pool.length());
  for (int64_t i = 0; i < pool.length(); ++i) {
    text += Format("  [pp+0x%lx] ", kFirstPoolEntry + 8 * i) + PoolEntryText(pool.data()[i]) + "\n";
  }
  text += "}\n";

  text += "PC Descriptors for function '" + name + "' {\n";
  text += Format("%-*s\tkind    \tdeopt-id\ttok-ix\ttry-ix\tyield-idx\n", kAddressWidth, "pc");
  Array& ranges = To<Array>(To<PcDescriptors>(bytecode.pc_descriptors).entries);
  for (int64_t i = 0; i < ranges.length(); ++i) {
    text += Format("%#-*lx\tother   \t-1\t-1\t%ld\t-1\n", kAddressWidth,
                   reinterpret_cast<uintptr_t>(bytecode.instructions) + IntegerOf(ranges.data()[i]),
                   i / 2);
  }
  text += "}\n";

  if (bytecode.source_positions_binary_offset != 0) {
    text += "Source positions for function '" + name + "' {\n";
    text += Format("%-*s\tpos\tline\tcolumn\tyield\n", kAddressWidth, "pc");
    for (kernel::BytecodeSourcePositionsIterator positions(bytecode); positions.MoveNext();) {
      const LineAndColumn place = LineAndColumnAt(function, positions.position());
      text += Format("%#-*lx\t%ld\t%ld\t%ld\t%s\n", kAddressWidth,
                     reinterpret_cast<uintptr_t>(bytecode.instructions) + positions.pc_offset(),
                     positions.position(), place.line, place.column,
                     positions.is_yield_point() ? "yield" : "");
    }
    text += "}\n";
  }

  text += "Exception Handlers for function '" + name + "' {\n";
  const ExceptionHandlers& handlers = To<ExceptionHandlers>(bytecode.exception_handlers);
  Array& entries = To<Array>(handlers.entries);
  for (int64_t i = 0; i + ExceptionHandlers::kColumns <= entries.length();
       i += ExceptionHandlers::kColumns) {
    text += Format("%ld => %#lx  (outer %ld)\n", i / ExceptionHandlers::kColumns,
                   IntegerOf(entries.data()[i + ExceptionHandlers::kHandlerPc]),
                   IntegerOf(entries.data()[i + ExceptionHandlers::kOuterTryIndex]));
  }
  if (handlers.has_async_handler) text += "<async handler>\n";
  Log(Stream::kOutput, text + "}\n");
}

}  // namespace vm
