// The fields and functions of a class.
#include "engine/vm/resolver.h"
#include "engine_changes/runtime/vm/compiler/frontend/bytecode_reader.h"
#include "engine_changes/runtime/vm/compiler/frontend/kernel_translation_helper.h"
#include "engine_changes/runtime/vm/member_resolver.h"
#include "engine_changes/runtime/vm/native_entry.h"

namespace vm::kernel {
namespace {

// The bit is a position and not a mask. Shifting binds tighter than the "&", so Has(8,
// FieldFlag::kReflectable) computes 8 >> 3 & 1, which is 1.
template <typename Bits>
bool Has(uint32_t flags, Bits bit) {
  return flags >> static_cast<int>(bit) & 1;
}

// The order is that of the format, as each name's value is its bit: kStatic is 4 and tests 0x10. A
// name put in or taken out in the middle would shift those after it, so the ones that nobody asks
// for have to stay.
enum class FieldFlag {
  kNontrivialInitializer,
  kGetter,
  kSetter,
  kReflectable,
  kStatic,
  kConst,
  kFinal,
  kCovariant,
  kGenericCovariantImpl,
  kSourcePositions,
  kAnnotations,
  kPragma,
  kCustomScript,
  kInitializerCode,
  kAttributes,
  kLate,
  kExtensionMember,
  kInitializer,
  kReloadMark,
};

// In the order of the format, like FieldFlag, but with other positions for the same names: kPragma
// is bit 11 there and bit 21 here. A flag must be tested with the enum that goes with its word.
enum class FunctionFlag {
  kConstructor,
  kGetter,
  kSetter,
  kFactory,
  kStatic,
  kAbstract,
  kConst,
  kOptionalPositional,
  kOptionalNamed,
  kTypeParameters,
  kReflectable,
  kDebuggable,
  kAsync,
  kAsyncStar,
  kSyncStar,
  kForwardingStub,
  kNoSuchMethodForwarder,
  kNative,
  kExternal,
  kSourcePositions,
  kAnnotations,
  kPragma,
  kCustomScript,
  kAttributes,
  kExtensionMember,
  kParameterFlags,
  kReloadMark,
};

}  // namespace

// The reader has to stand at the members, where the class's word leads once ReadClassDeclaration
// is done. Fields come before functions in the stream. Both go into one ClassMembers, and Finish
// is called when all of them are there.
void BytecodeReaderHelper::ReadMembers(Class& klass, bool discard_fields) {
  reader_.ReadUInt();  // how many functions there will be
  ClassMembers members(group_, klass);
  ReadFields(klass, members);
  ReadFunctions(klass, members);
  members.Finish(discard_fields);
}

// ---- Fields ---------------------------------------------------------------------------------

void BytecodeReaderHelper::AddAccessor(Field& field, bool is_setter, Value name,
                                       ClassMembers& members) {
  Function& accessor = NewAccessor(group_, field, is_setter, name);
  accessor.reload_mark = field.reload_mark;
  members.Add(accessor);
}

// Reads the parts of each field in the order of the stream, which isn't that of the flags. Moving
// one of the reads would make all that follow it start at the wrong place.
void BytecodeReaderHelper::ReadFields(Class& klass, ClassMembers& members) {
  const uint32_t count = reader_.ReadCount();
  for (uint32_t i = 0; i < count; ++i) {
    const uint32_t bits = reader_.ReadUInt();
    Field& field = group_.heap.New<Field>();
    // Stays -1 if the flags promise no source positions.
    field.position = -1;
    field.patch_slot = -1;
    field.index = -1;
    field.owner = klass.value();
    // In bytecode, but with offset 0, which means that there is no code. A field with an
    // initializer's code gets its offset below.
    field.declaration.word = 1;
    field.is_static = Has(bits, FieldFlag::kStatic);
    field.is_const = Has(bits, FieldFlag::kConst);
    field.is_final = Has(bits, FieldFlag::kFinal);
    field.is_late = Has(bits, FieldFlag::kLate);
    field.has_nontrivial_initializer = Has(bits, FieldFlag::kNontrivialInitializer);
    field.has_initializer = Has(bits, FieldFlag::kInitializer);
    field.reload_mark = Has(bits, FieldFlag::kReloadMark);
    field.name = ReadSymbol();
    field.type = Read<TypeObject>("a type").value();
    if (Has(bits, FieldFlag::kCustomScript)) field.script = Read<Script>("a script").value();
    if (Has(bits, FieldFlag::kSourcePositions)) {
      field.position = reader_.ReadPosition();
      // The second position isn't kept, but has to be read to get past it.
      reader_.ReadPosition();
    }
    const bool has_code = Has(bits, FieldFlag::kInitializerCode);
    // The value is in the stream whenever the initializer is trivial, even if it is replaced
    // below, and it comes before the offset of the code.
    if (!field.has_nontrivial_initializer) field.initial_value = ReadObject();
    // A constructor sets what an instance's field starts as, unless the field has code for it.
    const bool starts_absent = has_code || (field.is_static && field.has_nontrivial_initializer) ||
                               (field.is_late && !field.has_initializer);
    if (has_code) {
      const int64_t offset = Slot(kCodesOffset) + reader_.ReadUInt();
      field.declaration.word = static_cast<uint32_t>(offset << 1 | 1);
      field.initializer = NewFieldInitializer(group_, field).value();
    }
    // Replaces what was just read in some cases. A late field without an initializer has a value
    // in the stream, yet must start as absent, so that using it before it is set can be noticed.
    if (starts_absent) field.initial_value = Value::Absent();
    // The names of the accessors are in the stream, the getter's first, so these two lines can't
    // change places.
    if (Has(bits, FieldFlag::kGetter)) AddAccessor(field, false, ReadSymbol(), members);
    if (Has(bits, FieldFlag::kSetter)) AddAccessor(field, true, ReadSymbol(), members);
    if (Has(bits, FieldFlag::kAnnotations)) {
      const int64_t offset = Slot(kAnnotationsOffset) + reader_.ReadUInt();
      if (Has(bits, FieldFlag::kPragma)) field.annotations = ReadAnnotations(offset);
    }
    if (Has(bits, FieldFlag::kAttributes)) ReadObject();
    members.Add(field);
  }
}

// ---- Functions ------------------------------------------------------------------------------

void BytecodeReaderHelper::ReadFunctions(Class& klass, ClassMembers& members) {
  const uint32_t count = reader_.ReadCount();
  for (uint32_t i = 0; i < count; ++i) {
    const uint32_t bits = reader_.ReadUInt();
    Function& function = group_.heap.New<Function>();
    function.patch_slot = function.position = function.end_position = -1;
    function.owner = klass.value();
    // Offset 0 until the code's place is read below. An abstract function keeps it, and
    // ReadFunctionBytecode then returns without reading anything.
    function.declaration.word = 1;
    // Nothing of the code is read here. The function starts with the piece that gets it when it is
    // first needed.
    function.code = InterpreterGroup::Of(group_).lazy_compile->value();
    function.name = ReadSymbol();
    // A factory has no receiver. Together with kConstructor as its kind, is_static is also how
    // ReadTypeParameterType tells a factory from other constructors.
    function.is_static = Has(bits, FunctionFlag::kStatic) || Has(bits, FunctionFlag::kFactory);
    function.is_abstract = Has(bits, FunctionFlag::kAbstract);
    function.is_const = Has(bits, FunctionFlag::kConst);
    function.is_external = Has(bits, FunctionFlag::kExternal);
    function.reload_mark = Has(bits, FunctionFlag::kReloadMark);
    function.modifier = Has(bits, FunctionFlag::kSyncStar)    ? AsyncModifier::kGenerator
                        : Has(bits, FunctionFlag::kAsync)     ? AsyncModifier::kAsync
                        : Has(bits, FunctionFlag::kAsyncStar) ? AsyncModifier::kAsyncGenerator
                                                              : AsyncModifier::kNone;
    const bool is_constructor =
        Has(bits, FunctionFlag::kConstructor) || Has(bits, FunctionFlag::kFactory);
    function.kind = Has(bits, FunctionFlag::kGetter)   ? FunctionKind::kGetter
                    : Has(bits, FunctionFlag::kSetter) ? FunctionKind::kSetter
                    : is_constructor                   ? FunctionKind::kConstructor
                                                       : FunctionKind::kRegular;
    if (is_constructor) {
      // Done before the signature is read, because ReadMember compares a reference with the full
      // name of the constructor.
      function.name = TranslationHelper::ConstructorName(group_, klass, function.name);
    }
    if (Has(bits, FunctionFlag::kCustomScript)) function.script = Read<Script>("a script").value();
    if (Has(bits, FunctionFlag::kSourcePositions)) {
      function.position = reader_.ReadPosition();
      function.end_position = reader_.ReadPosition();
    }
    // The function isn't among the class's members until the end of this round, but its signature
    // and annotations may refer to it, for instance as the owner of a type parameter. ReadMember
    // finds it here meanwhile.
    declared_ = &function;
    // Sets the function's type parameters and signature. No function type is being read around it,
    // so it is never nullable.
    ReadFunctionSignature({.optional_positional = Has(bits, FunctionFlag::kOptionalPositional),
                           .optional_named = Has(bits, FunctionFlag::kOptionalNamed),
                           .type_parameters = Has(bits, FunctionFlag::kTypeParameters),
                           .parameter_flags = Has(bits, FunctionFlag::kParameterFlags)},
                          &function, false);
    if (Has(bits, FunctionFlag::kNative)) function.native_name = ReadSymbol();
    // An abstract function has no offset in the stream, so reading one would take away the start
    // of the next part.
    if (!function.is_abstract) {
      const int64_t offset = Slot(kCodesOffset) + reader_.ReadUInt();
      function.declaration.word = static_cast<uint32_t>(offset << 1 | 1);
    }
    function.recognized = RecognizedKindOf(group_, function);
    if (Has(bits, FunctionFlag::kAnnotations)) {
      const int64_t offset = Slot(kAnnotationsOffset) + reader_.ReadUInt();
      if (Has(bits, FunctionFlag::kPragma)) function.annotations = ReadAnnotations(offset);
    }
    if (Has(bits, FunctionFlag::kAttributes)) ReadObject();
    declared_ = nullptr;
    members.Add(function);
  }
}

}  // namespace vm::kernel
