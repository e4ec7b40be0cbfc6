// Names of kernels as the machine's own: strings, canonical names, and what they stand for.
#pragma once

#include <string>

#include "engine_changes/runtime/vm/kernel_binary.h"

namespace vm::kernel {

class TranslationHelper {
 public:
  TranslationHelper(IsolateGroup& group, KernelProgramInfo& info) : group_(group), info_(info) {}

  // ---- The kernel's tables ----
  std::string StringAt(int64_t index) const;
  // -1 is the root's.
  int64_t ParentOf(int64_t name) const;
  std::string NameAt(int64_t name) const;
  // Of what a node's metadata says, in the payloads section; -1 when there is none.
  int64_t MetadataOffset(std::string_view metadata, uint32_t node_offset) const;

  // ---- Names of members ----
  // `parent` qualifies private names and may be null.
  Value ManglePrivateName(const Library* parent, std::string_view name) const;
  Value DartGetterName(int64_t name) const;
  Value DartSetterName(int64_t name) const;
  Value DartSetterName(const Library* parent, std::string_view name) const;
  Value DartFactoryName(int64_t name) const;
  Value DartProcedureName(int64_t name) const;

  static Value ConstructorName(IsolateGroup& group, const Class& klass, Value name);
  // "get:x" for "x" and the other way round; null when no member has that name.
  static Value OtherGetterName(const IsolateGroup& group, Value name);

  // ---- Libraries and classes ----
  // Null when there is none and it isn't `required`.
  Library* LookupLibraryByKernelLibrary(int64_t name, bool required = true) const;
  Class* LookupClassByKernelClass(int64_t name, bool required = true) const;

 private:
  [[noreturn]] void LookupFailed(int64_t name) const;
  // The library that qualifies a private name, or the one that the name lies in.
  const Library* QualifierOf(int64_t name) const;

  IsolateGroup& group_;
  KernelProgramInfo& info_;
};

}  // namespace vm::kernel
