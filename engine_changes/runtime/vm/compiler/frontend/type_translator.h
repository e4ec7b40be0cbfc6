// Builds types from those of a kernel without bytecode.
#pragma once

#include <vector>

#include "engine/vm/types.h"
#include "engine_changes/runtime/vm/compiler/frontend/kernel_node_readers.h"

namespace vm::kernel {

// Whose type parameters can be referred to.
struct ActiveClass {
  Class* klass = nullptr;
  Function* member = nullptr;
  std::vector<Value> local_type_parameters;  // of the function types around, the outermost first
};

class TypeTranslator {
 public:
  // A constant refers to no type parameters but those of function types in it. Where nullability is
  // erased, every type takes null.
  TypeTranslator(KernelReaderHelper& reader, ActiveClass& active, bool in_constant = false,
                 bool erases_nullability = false)
      : group_(reader.names().group()),
        reader_(reader),
        active_(active),
        in_constant_(in_constant),
        erases_nullability_(erases_nullability) {}

  TypeObject& BuildType();
  Value BuildTypeArguments();
  // An Array with the columns of TypeParameters. The owner, a class or function, gets it.
  Value BuildTypeParameters(Value owner);
  // Reads the parameters and the result of a function's node.
  void BuildSignature(Function& function, FunctionNodeHelper& node);

 private:
  struct Signature {
    std::vector<Value> types;
    std::vector<Value> names;  // each with whether it is required
    size_t positional = 0;
    void AddNamed(Value name, bool required, TypeObject& type);
  };
  bool ReadNullability() { return reader_.ReadNullability() || erases_nullability_; }
  TypeObject& BuildClassType(bool with_arguments);
  TypeObject& BuildTypeParameterType();
  TypeObject& BuildFunctionType(bool is_simple);
  TypeObject& BuildRecordType();
  TypeObject& BuildFutureOr();
  TypeObject& NewFunctionType(const Signature& signature, uint32_t required, TypeObject& result,
                              Value type_parameters, int32_t outer, bool nullable);
  int32_t OuterTypeParameterCount() const;

  IsolateGroup& group_;
  KernelReaderHelper& reader_;
  ActiveClass& active_;
  const bool in_constant_;
  const bool erases_nullability_;
};

}  // namespace vm::kernel
