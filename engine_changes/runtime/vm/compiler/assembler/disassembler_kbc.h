// Bytecode as text.
#pragma once

#include <string>

#include "engine_changes/runtime/vm/bytecode.h"

namespace vm {

// "Push      \tr5", without address and bytes.
std::string InstructionText(const uint8_t* instruction);
// With both, and with the constant that it refers to.
std::string InstructionLine(const uint8_t* instruction, const Bytecode& bytecode);

class KernelBytecodeDisassembler {
 public:
  // Logs all that is known of a function's bytecode.
  static void Disassemble(const Function& function);
};

}  // namespace vm
