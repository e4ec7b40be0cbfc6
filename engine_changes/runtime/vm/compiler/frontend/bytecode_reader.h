// Reads the bytecode component of a kernel: the objects that code refers to, declarations of
// libraries, classes and members, and, when a function is first needed, its code.
//
// Reading never runs code of the program, so nothing is collected meanwhile and plain references
// will do. Whatever in a kernel doesn't fit ends in a KernelFatal or a CompilationError.
#pragma once

#include <unordered_set>
#include <vector>

#include "engine_changes/runtime/vm/bytecode.h"
#include "engine_changes/runtime/vm/compiler/frontend/declarations.h"
#include "engine_changes/runtime/vm/kernel_binary.h"

namespace vm::kernel {

// The record of a component: an Array with these, then the shared objects. An object stands there
// as its offset until it is first referred to.
enum BytecodeComponentRecord {
  kFormatVersion,
  kStringsHeaderOffset,
  kStringContentsOffset,
  kObjectOffsetsOffset,
  kNumObjects,
  kObjectContentsOffset,
  kMainOffset,
  kNumLibraries,
  kLibraryIndexOffset,
  kLibrariesOffset,
  kNumClasses,
  kClassesOffset,
  kMembersOffset,
  kNumCodes,
  kCodesOffset,
  kSourcePositionsOffset,
  kSourceFilesOffset,
  kLineStartsOffset,
  kLocalVariablesOffset,
  kAnnotationsOffset,
  kFirstSharedObject,
};

class BytecodeMetadataHelper {
 public:
  BytecodeMetadataHelper(IsolateGroup& group, KernelProgramInfo& info,
                         int64_t metadata_payloads_offset)
      : group_(group), info_(info), payloads_offset_(metadata_payloads_offset) {}

  // The record, which the program info keeps too; null when the kernel has no bytecode.
  Value ReadBytecodeComponent();

 private:
  IsolateGroup& group_;
  KernelProgramInfo& info_;
  const int64_t payloads_offset_;
};

// The entry points of the machine.
class BytecodeReader {
 public:
  // Leaves a function without bytecode that has none. Errors are raised.
  static void ReadFunctionBytecode(IsolateGroup& group, Function& function);
  static void LoadClassDeclaration(IsolateGroup& group, Class& klass);
  // The checks that a dynamic call of the function needs; fewer than three elements: none.
  static Array& ForwardingChecks(IsolateGroup& group, Function& target);
};

// What a signature has, as the flags of functions, closures and function types tell it.
struct SignatureFlags {
  bool optional_positional = false;
  bool optional_named = false;
  bool type_parameters = false;
  bool parameter_flags = false;
  bool all_names = true;  // else only those of named parameters
};

class BytecodeReaderHelper {
 public:
  BytecodeReaderHelper(IsolateGroup& group, KernelProgramInfo& info);

  Reader& reader() { return reader_; }
  int64_t Slot(int slot) const;

  // ---- Strings and objects ----
  Value ReadString(bool canonical = true);
  Value ReadObject();

  // ---- Declarations ----
  void ReadLibraryDeclarations();
  void ReadClassDeclaration(Class& klass);
  void ReadMembers(Class& klass, bool discard_fields);

  // ---- Code ----
  void ReadCode(Function& function, int64_t offset);
  ParameterCovariance ReadParameterCovariance(Function& function);
  // The index in its pool of a function's default type arguments, or -1.
  int64_t ReadDefaultTypeArgumentsIndex(Function& function);

 private:
  // Puts the position back, too.
  class At {
   public:
    At(BytecodeReaderHelper& helper, int64_t offset)
        : reader_(helper.reader_), before_(reader_.offset()) {
      reader_.set_offset(offset);
    }
    ~At() { reader_.set_offset(before_); }

   private:
    Reader& reader_;
    const int64_t before_;
  };
  // The functions whose type parameters can be referred to: how many there are, and which of them
  // belong to the innermost function type.
  struct TypeParameterScope {
    int32_t outer = 0;
    int32_t all = 0;
  };

  // bytecode_objects.cc
  Value ReadSharedObject(int64_t index);
  Value ReadObjectContents(uint32_t header);
  Value ReadLibrary();
  Value ReadClass();
  Value ReadMember(uint32_t header);
  Value ReadName(uint32_t header);
  Value ReadArgumentsDescriptor(uint32_t header);
  Value ReadScript(uint32_t header);
  Value ReadType(uint32_t header);
  Value ReadTypeParameterType(bool nullable);
  Value ReadFunctionType(bool nullable);
  Value ReadRecordType();
  Value ReadConstant(uint32_t header);
  Value ReadInstanceConstant();
  std::vector<Value> ReadObjects(int64_t count);
  template <typename T>
  T& Read(const char* expected) {
    const Value value = ReadObject();
    if (auto* object = As<T>(value)) return *object;
    RaiseUnexpected(value, expected);
  }
  [[noreturn]] void RaiseUnexpected(Value value, const char* expected) const;
  Value ReadSymbol();  // an object that is a string

  // bytecode_declarations.cc
  void ReadLibraryDeclaration(Library& library, bool existed);
  Value ReadTypeParameters(Value owner);
  Value ReadFunctionSignature(const SignatureFlags& flags, Function* function, bool nullable);
  Value ReadAnnotations(int64_t offset);

  // bytecode_members.cc
  void ReadFields(Class& klass, ClassMembers& members);
  void ReadFunctions(Class& klass, ClassMembers& members);
  void AddAccessor(Field& field, bool is_setter, Value name, ClassMembers& members);

  // bytecode_pool.cc
  void ReadConstantPool(Function& function, std::span<Value> pool);
  int64_t ReadPoolEntries(Function& function, std::span<Value> pool, int64_t first);
  int64_t ReadClosureEntries(Function& function, std::span<Value> pool, int64_t index);
  const Array& ReadShape(std::span<const Value> pool);
  Value ReadFieldOrder(const Array& shape);
  Value ReadNativeEntry(Function& function);
  int64_t ShapeIndex(const Array& shape, Value name) const;

  // bytecode_code.cc
  void ReadClosures(Function& function);
  Bytecode& ReadBytecode(Value pool);
  void ReadExceptionsTable(Function& function, Bytecode& bytecode, bool has_table);
  void ReadOffsets(Bytecode& bytecode, bool has_positions, bool has_variables);

  IsolateGroup& group_;
  KernelProgramInfo& info_;
  Reader reader_;
  Array* const component_;
  std::unordered_set<int64_t> being_read_;  // shared objects
  TypeParameterScope type_parameters_;
  std::vector<Function*> closures_;  // of the code that is being read
  Function* declared_ = nullptr;     // the function that is being declared
};

// How many type parameters the functions around this one have, and with its own.
int32_t OuterTypeParameters(const Function& function);
int32_t VisibleTypeParameters(const Function& function);

}  // namespace vm::kernel
