// Names of kernels as the machine's own: strings, canonical names, and what they stand for.
#pragma once

#include <string>

#include "engine_changes/runtime/vm/kernel_binary.h"

namespace vm::kernel {

class TranslationHelper {
 public:
  TranslationHelper(IsolateGroup& group, KernelProgramInfo& info) : group_(group), info_(info) {}
  virtual ~TranslationHelper() = default;

  IsolateGroup& group() const { return group_; }
  KernelProgramInfo& info() const { return info_; }

  // ---- The kernel's tables ----
  std::string StringAt(int64_t index) const;
  // -1 is the root's.
  int64_t ParentOf(int64_t name) const;
  std::string NameAt(int64_t name) const;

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

  // As the kernel's code writes the name.
  Value MemberName(int64_t name) const {
    return ManglePrivateName(QualifierOf(name), NameAt(name));
  }

  // ---- Libraries, classes and members ----
  // Null when there is none and it isn't `required`.
  virtual Library* LookupLibraryByKernelLibrary(int64_t name, bool required = true) const;
  virtual Class* LookupClassByKernelClass(int64_t name, bool required = true) const;
  // The class that a member's name lies in: a library's own members have one, too.
  Class& EnclosingClass(int64_t member) const;
  [[noreturn]] void LookupFailed(int64_t name) const;

 private:
  // Constructors, getters, fields and so on lie apart.
  int64_t KindOf(int64_t member) const;
  // The library that qualifies a private name, or the one that the name lies in.
  const Library* QualifierOf(int64_t name) const;

  IsolateGroup& group_;
  KernelProgramInfo& info_;
};

// For a kernel that is being loaded: what it mentions and nobody has declared yet is made.
class BuildingTranslationHelper final : public TranslationHelper {
 public:
  using TranslationHelper::TranslationHelper;
  Library* LookupLibraryByKernelLibrary(int64_t name, bool required = true) const override;
  Class* LookupClassByKernelClass(int64_t name, bool required = true) const override;
};

}  // namespace vm::kernel
