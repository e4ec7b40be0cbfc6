// The constants of a kernel without bytecode. Each is read when it is first asked for, and kept.
#pragma once

#include <string_view>

#include "engine_changes/runtime/vm/compiler/frontend/type_translator.h"

namespace vm::kernel {

class ConstantReader {
 public:
  // `klass` is the one that the constants are read for, or null.
  ConstantReader(const TranslationHelper& names, Class* klass) : names_(names), klass_(klass) {}

  Value ReadConstant(int64_t index);
  bool IsStringConstant(int64_t index, std::string_view text) const;
  // The constant that names an annotation for the machine; -1: it isn't one.
  int64_t PragmaName(int64_t index) const;

 private:
  int64_t OffsetOf(int64_t index) const;
  Value Decode(KernelReaderHelper& reader);
  std::vector<Value> ReadConstants(KernelReaderHelper& reader, int64_t count);
  Value ReadInteger(KernelReaderHelper& reader);
  Value ReadInstance(KernelReaderHelper& reader, TypeTranslator& types);
  Value ReadRecord(KernelReaderHelper& reader);
  Value ReadTearOff(KernelReaderHelper& reader);

  const TranslationHelper& names_;
  Class* const klass_;
};

}  // namespace vm::kernel
