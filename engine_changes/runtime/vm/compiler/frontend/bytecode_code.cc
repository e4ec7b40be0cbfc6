// The code of a function and of the closures in it.
#include "engine/vm/exceptions.h"
#include "engine/vm/resolver.h"
#include "engine_changes/runtime/vm/bytecode_verifier.h"
#include "engine_changes/runtime/vm/compiler/assembler/disassembler_kbc.h"
#include "engine_changes/runtime/vm/compiler/frontend/bytecode_reader.h"
#include "engine_changes/runtime/vm/member_resolver.h"

namespace vm::kernel {
namespace {

enum CodeFlag : uint32_t {
  kHasExceptionsTable = 0x01,
  kHasSourcePositions = 0x02,
  kHasNullableFields = 0x04,
  kHasClosures = 0x08,
  kHasParameterFlags = 0x10,
  kHasForwardingStubTarget = 0x20,
  kHasDefaultTypeArguments = 0x40,
  kHasLocalVariables = 0x80,
};
enum ClosureCodeFlag : uint32_t {
  kClosureHasExceptionsTable = 0x1,
  kClosureHasSourcePositions = 0x2,
  kClosureHasLocalVariables = 0x4,
};

void SkipParameterFlags(Reader& reader) {
  for (uint32_t count = reader.ReadCount(); count > 0; --count) reader.ReadUInt();
}

void List(const Function& function) {
  if (flags.dump_kernel_bytecode) KernelBytecodeDisassembler::Disassemble(function);
}

}  // namespace

int32_t VisibleTypeParameters(const Function& function) {
  const Value names = function.type_parameters.IsNull()
                          ? Value()
                          : To<Array>(function.type_parameters).data()[TypeParameters::kNames];
  return OuterTypeParameters(function) +
         (names.IsNull() ? 0 : static_cast<int32_t>(To<Array>(names).length()));
}

int32_t OuterTypeParameters(const Function& function) {
  int32_t count = 0;
  const Function* inner = &function;
  while (inner->kind == FunctionKind::kClosure) {
    auto* around = As<Function>(inner->data);
    if (!around) break;
    if (!around->type_parameters.IsNull()) {
      const Value names = To<Array>(around->type_parameters).data()[TypeParameters::kNames];
      count += static_cast<int32_t>(To<Array>(names).length());
    }
    inner = around;
  }
  return count;
}

void BytecodeReaderHelper::ReadCode(Function& function, int64_t offset) {
  if (offset == 0) {
    KernelFatal("Function %s (kind %s) doesn't have bytecode", QualifiedName(function).c_str(),
                FunctionKindName(function.kind));
  }
  const At at(*this, offset);
  type_parameters_ = {OuterTypeParameters(function), VisibleTypeParameters(function)};
  const uint32_t code_flags = reader_.ReadUInt();
  if (code_flags & kHasParameterFlags) SkipParameterFlags(reader_);
  if (code_flags & kHasForwardingStubTarget) reader_.ReadUInt();
  if (code_flags & kHasDefaultTypeArguments) reader_.ReadUInt();
  if (code_flags & kHasClosures) ReadClosures(function);

  Array& pool = group_.heap.NewArray(reader_.ReadCount());
  ReadConstantPool(function, {pool.data(), static_cast<size_t>(pool.length())});
  Bytecode& bytecode = ReadBytecode(pool.value());
  ReadExceptionsTable(function, bytecode, code_flags & kHasExceptionsTable);
  ReadOffsets(bytecode, code_flags & kHasSourcePositions, code_flags & kHasLocalVariables);
  if (code_flags & kHasNullableFields) ReadObjects(reader_.ReadCount());

  std::vector<Bytecode*> bodies;
  if (code_flags & kHasClosures) {
    for (Function* closure : closures_) {
      const uint32_t closure_flags = reader_.ReadUInt();
      Bytecode& body = ReadBytecode(pool.value());
      ReadExceptionsTable(*closure, body, closure_flags & kClosureHasExceptionsTable);
      ReadOffsets(body, closure_flags & kClosureHasSourcePositions,
                  closure_flags & kClosureHasLocalVariables);
      bodies.push_back(&body);
    }
  }

  // Nothing is attached before all of it has been checked; the function's own comes last.
  for (size_t i = 0; i < bodies.size(); ++i) VerifyBytecode(*closures_[i], *bodies[i]);
  VerifyBytecode(function, bytecode);
  for (size_t i = 0; i < bodies.size(); ++i) {
    AttachBytecode(group_, *closures_[i], *bodies[i]);
    List(*closures_[i]);
  }
  AttachBytecode(group_, function, bytecode);
  List(function);
}

void BytecodeReaderHelper::ReadClosures(Function& function) {
  enum Flag : uint32_t {
    kOptionalPositional = 0x1,
    kOptionalNamed = 0x2,
    kTypeParameters = 0x4,
    kSourcePositions = 0x8,
    kAsync = 0x10,
    kAsyncStar = 0x20,
    kSyncStar = 0x40,
    kAttributes = 0x100,
    kParameterFlags = 0x200,
  };
  const uint32_t count = reader_.ReadCount();
  closures_.clear();
  for (uint32_t i = 0; i < count; ++i) {
    const uint32_t closure_flags = reader_.ReadUInt();
    auto* parent = As<Function>(ReadObject());
    if (!parent) parent = &function;
    Function& closure = group_.heap.New<Function>();
    closure.kind = FunctionKind::kClosure;
    closure.patch_slot = closure.position = closure.end_position = -1;
    closure.declaration.word = 1;
    closure.owner = parent->owner;
    closure.script = parent->script;
    closure.data = parent->value();
    closure.code = InterpreterGroup::Of(group_).lazy_compile->value();
    closure.name = ReadSymbol();
    closure.modifier = closure_flags & kSyncStar    ? AsyncModifier::kGenerator
                       : closure_flags & kAsync     ? AsyncModifier::kAsync
                       : closure_flags & kAsyncStar ? AsyncModifier::kAsyncGenerator
                                                    : AsyncModifier::kNone;
    if (closure_flags & kSourcePositions) {
      closure.position = reader_.ReadPosition();
      closure.end_position = reader_.ReadPosition();
    }
    // Its signature may refer to it.
    closures_.push_back(&closure);
    const TypeParameterScope outside = type_parameters_;
    ReadFunctionSignature({.optional_positional = (closure_flags & kOptionalPositional) != 0,
                           .optional_named = (closure_flags & kOptionalNamed) != 0,
                           .type_parameters = (closure_flags & kTypeParameters) != 0,
                           .parameter_flags = (closure_flags & kParameterFlags) != 0},
                          &closure, false);
    type_parameters_ = outside;
    if (closure_flags & kAttributes) ReadObject();
  }
}

Bytecode& BytecodeReaderHelper::ReadBytecode(Value pool) {
  const uint32_t size = reader_.ReadUInt();
  const int64_t offset = reader_.offset();
  const InterpreterGroup& data = InterpreterGroup::Of(group_);
  Bytecode& bytecode = group_.heap.New<Bytecode>();
  bytecode.instructions = reader_.ReadBytes(size).data();
  bytecode.instructions_size = size;
  bytecode.instructions_binary_offset = static_cast<int32_t>(offset);
  bytecode.object_pool = pool;
  bytecode.binary = info_.kernel_binary;
  bytecode.exception_handlers = data.empty_handlers;
  bytecode.pc_descriptors = data.empty_descriptors;
  return bytecode;
}

void BytecodeReaderHelper::ReadExceptionsTable(Function& function, Bytecode& bytecode,
                                               bool has_table) {
  const bool is_async = function.modifier == AsyncModifier::kAsync ||
                        function.modifier == AsyncModifier::kAsyncGenerator;
  if (!has_table && !is_async) return;
  const uint32_t count = has_table ? reader_.ReadCount() : 0;
  Array& ranges = group_.heap.NewArray(2 * int64_t{count});
  Array& entries = group_.heap.NewArray(ExceptionHandlers::kColumns * int64_t{count});
  const Array& pool = To<Array>(bytecode.object_pool);
  for (uint32_t i = 0; i < count; ++i) {
    Value* handler = entries.data() + ExceptionHandlers::kColumns * i;
    handler[ExceptionHandlers::kOuterTryIndex] = SmallInteger(int64_t{reader_.ReadUInt()} - 1);
    // Descriptors tell return addresses, one behind the instruction.
    ranges.data()[2 * i] = SmallInteger(int64_t{reader_.ReadUInt()} + 1);
    ranges.data()[2 * i + 1] = SmallInteger(int64_t{reader_.ReadUInt()} + 1);
    handler[ExceptionHandlers::kHandlerPc] = SmallInteger(reader_.ReadUInt());
    handler[ExceptionHandlers::kFlags] = SmallInteger(reader_.ReadByte());
    Array& types = group_.heap.NewArray(reader_.ReadCount());
    for (int64_t type = 0; type < types.length(); ++type) {
      const uint32_t index = reader_.ReadUInt();
      if (index >= pool.length()) RaiseCompilationError("A handler's type isn't in the pool.");
      types.data()[type] = pool.data()[index];
    }
    handler[ExceptionHandlers::kTypes] = types.value();
  }
  PcDescriptors& descriptors = group_.heap.New<PcDescriptors>();
  descriptors.entries = ranges.value();
  bytecode.pc_descriptors = descriptors.value();
  ExceptionHandlers& handlers = group_.heap.New<ExceptionHandlers>();
  handlers.has_async_handler = is_async;
  handlers.entries = entries.value();
  bytecode.exception_handlers = handlers.value();
}

void BytecodeReaderHelper::ReadOffsets(Bytecode& bytecode, bool has_positions, bool has_variables) {
  const auto read = [&](int section) {
    const int64_t offset = Slot(section) + reader_.ReadUInt();
    if (offset > reader_.size()) RaiseCompilationError("The kernel refers to what isn't in it.");
    return static_cast<int32_t>(offset);
  };
  if (has_positions) bytecode.source_positions_binary_offset = read(kSourcePositionsOffset);
  if (has_variables) bytecode.local_variables_binary_offset = read(kLocalVariablesOffset);
}

ParameterCovariance BytecodeReaderHelper::ReadParameterCovariance(Function& function) {
  const TypeObject& signature = To<TypeObject>(function.signature);
  const auto* names = As<Array>(signature.names);
  const size_t implicit = function.has_receiver();
  const size_t parameters =
      implicit + signature.required + signature.optional + (names ? names->length() / 2 : 0);
  ParameterCovariance covariance{std::vector<bool>(parameters), std::vector<bool>(parameters)};
  if (function.declaration.offset() == 0) return covariance;
  const At at(*this, function.declaration.offset());
  if ((reader_.ReadUInt() & kHasParameterFlags) == 0) return covariance;
  reader_.ReadUInt();
  for (size_t i = implicit; i < parameters; ++i) {
    const uint32_t parameter_flags = reader_.ReadUInt();
    covariance.covariant[i] = parameter_flags & 1;
    covariance.generic_covariant_impl[i] = parameter_flags & 2;
  }
  return covariance;
}

int64_t BytecodeReaderHelper::ReadDefaultTypeArgumentsIndex(Function& function) {
  if (function.declaration.offset() == 0) return -1;
  const At at(*this, function.declaration.offset());
  const uint32_t code_flags = reader_.ReadUInt();
  if (code_flags & kHasParameterFlags) SkipParameterFlags(reader_);
  if (code_flags & kHasForwardingStubTarget) reader_.ReadUInt();
  return code_flags & kHasDefaultTypeArguments ? reader_.ReadUInt() : -1;
}

}  // namespace vm::kernel
