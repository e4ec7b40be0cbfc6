// Reads the classes of kernels without bytecode: constants, variables with constant values and
// declarations. Functions are declared, but have no code.
#pragma once

#include "engine_changes/runtime/vm/compiler/frontend/constant_reader.h"
#include "engine_changes/runtime/vm/compiler/frontend/declarations.h"

namespace vm::kernel {

// The classes and procedures of a library: the index at its end tells where they lie.
class LibraryIndex {
 public:
  LibraryIndex(Reader kernel, int64_t end);

  int64_t class_count() const { return class_count_; }
  int64_t procedure_count() const { return procedure_count_; }
  // One more than there are: where the last one ends.
  int64_t ClassOffset(int64_t index) const { return kernel_.UInt32At(classes_ + 4 * index); }
  // A list of the library's scripts follows its procedures.
  int64_t ScriptsOffset() const {
    return kernel_.UInt32At(classes_ + 4 * (class_count_ + 2 + procedure_count_));
  }

 private:
  const Reader kernel_;
  int64_t procedure_count_;
  int64_t class_count_;
  int64_t classes_;
};

// Of a function in either form of kernels.
ParameterCovariance ReadParameterCovariance(IsolateGroup& group, Function& function);

class KernelClassLoader {
 public:
  KernelClassLoader(IsolateGroup& group, Class& klass);

  void ReadDeclaration();
  // Reads the members and completes the class. Constants may be instances of it, so they come last.
  void FinishLoading();

 private:
  struct InitialValue {
    Field* field;
    int64_t offset;      // of the expression
    bool is_new_static;  // whose value no isolate has yet
  };

  int64_t EndOfNode() const;
  bool is_top_level() const;
  void ReadSupertypes();
  void ReadFields(ClassMembers& members);
  void ReadConstructors(ClassMembers& members);
  void ReadProcedure(ClassMembers& members);
  void ReadInitialValues();
  Value ReadExpression();
  // Those that the machine understands, or null.
  Value ReadVMAnnotations();
  Function& NewFunction(int64_t offset, int64_t source, int64_t position, int64_t end_position);
  Value ScriptAt(int64_t source) const;

  IsolateGroup& group_;
  Class& klass_;
  KernelProgramInfo& info_;
  const BuildingTranslationHelper names_;
  KernelReaderHelper reader_;
  ConstantReader constants_;
  ActiveClass active_;
  TypeTranslator types_;
  // The members that are to replace others.
  MetadataHelper patched_;
  bool is_force_patchable_ = false;
  std::vector<InitialValue> initial_values_;
};

}  // namespace vm::kernel
