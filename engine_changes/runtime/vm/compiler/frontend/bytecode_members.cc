// The fields and functions of a class.
//
// A class that an update declares anew keeps the words of its instances: a field that stays keeps
// its place, a new one becomes a virtual field, found through a table of each class.
#include <algorithm>
#include <cstdio>
#include <unordered_map>

#include "engine/vm/exceptions.h"
#include "engine/vm/lib/list.h"
#include "engine/vm/resolver.h"
#include "engine/vm/types.h"
#include "engine_changes/runtime/vm/class_finalizer.h"
#include "engine_changes/runtime/vm/compiler/frontend/bytecode_reader.h"
#include "engine_changes/runtime/vm/compiler/frontend/kernel_translation_helper.h"
#include "engine_changes/runtime/vm/member_resolver.h"
#include "engine_changes/runtime/vm/native_entry.h"

namespace vm::kernel {
namespace {

template <typename Bits>
bool Has(uint32_t flags, Bits bit) {
  return flags >> static_cast<int>(bit) & 1;
}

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

// What stands for fields that an update has removed.
constexpr int64_t kRemovedInstanceField = 0;
constexpr int64_t kRemovedStaticField = 1;

// The virtual fields that a class inherits, in an array of its own.
std::vector<Value> InheritedVirtualFields(const Class& klass) {
  auto* superclass = As<Class>(klass.superclass);
  if (!superclass) return {};
  if (superclass->virtual_fields.IsNull()) {
    if (superclass->declaration.is_in_bytecode()) {
      Log(Stream::kError, "[halvex] Class " + MemberText(superclass->name) +
                              " is declared in bytecode, but has not set virtual fields.\n");
    }
    return {};
  }
  const auto fields = ElementsOf(superclass->virtual_fields);
  return {fields.begin(), fields.end()};
}

}  // namespace

void BytecodeReaderHelper::ReadMembers(Class& klass, bool discard_fields) {
  const Class* old_class = group_.old_class_of ? group_.old_class_of(klass) : nullptr;
  reader_.ReadUInt();  // how many functions there will be
  std::vector<Value> functions;
  ReadFields(klass, old_class, discard_fields, functions);
  ReadFunctions(klass, functions);
  klass.functions = NewArrayOf(group_.heap, functions).value();
}

// ---- Fields ---------------------------------------------------------------------------------

void BytecodeReaderHelper::AddAccessor(Class& klass, Field& field, bool is_setter, Value name,
                                       std::vector<Value>& functions) {
  Function& accessor = NewAccessor(group_, field, is_setter, name);
  accessor.reload_mark = field.reload_mark;
  accessor.owner = klass.value();
  functions.push_back(accessor.value());
}

void BytecodeReaderHelper::ReadFields(Class& klass, const Class* old_class, bool discard_fields,
                                      std::vector<Value>& functions) {
  std::vector<Value> virtual_fields = InheritedVirtualFields(klass);
  const auto current = ElementsOf(klass.fields);
  std::vector<Value> fields;
  std::unordered_map<uintptr_t, size_t> old_places;  // by name
  std::vector<bool> is_declared(current.size());
  if (old_class) {
    fields.assign(current.begin(), current.end());
    for (size_t i = 0; i < fields.size(); ++i) {
      if (auto* field = As<Field>(fields[i])) old_places[field->name.bits()] = i;
    }
  }

  const uint32_t count = reader_.ReadCount();
  for (uint32_t i = 0; i < count; ++i) {
    const uint32_t bits = reader_.ReadUInt();
    Field& field = group_.heap.New<Field>();
    field.patch_slot = -1;
    field.index = -1;
    field.owner = klass.value();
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
      reader_.ReadPosition();
      reader_.ReadPosition();
    }
    const bool has_code = Has(bits, FieldFlag::kInitializerCode);
    if (!field.has_nontrivial_initializer) field.initial_value = ReadObject();
    // A constructor sets what an instance's field starts as, unless the field has code for it.
    const bool starts_absent = has_code || (field.is_static && field.has_nontrivial_initializer) ||
                               (field.is_late && !field.has_initializer);
    if (has_code) {
      const int64_t offset = Slot(kCodesOffset) + reader_.ReadUInt();
      field.declaration.word = static_cast<uint32_t>(offset << 1 | 1);
      field.initializer = NewFieldInitializer(group_, field).value();
    }
    if (starts_absent) field.initial_value = Value::Absent();
    if (Has(bits, FieldFlag::kGetter)) AddAccessor(klass, field, false, ReadSymbol(), functions);
    if (Has(bits, FieldFlag::kSetter)) AddAccessor(klass, field, true, ReadSymbol(), functions);
    if (Has(bits, FieldFlag::kAnnotations)) {
      const int64_t offset = Slot(kAnnotationsOffset) + reader_.ReadUInt();
      if (Has(bits, FieldFlag::kPragma)) field.annotations = ReadAnnotations(offset);
    }
    if (Has(bits, FieldFlag::kAttributes)) ReadObject();

    // Where it goes.
    const auto old_place = old_places.find(field.name.bits());
    const Field* old =
        old_place == old_places.end() ? nullptr : As<Field>(fields[old_place->second]);
    if (old && old->is_static == field.is_static) {
      is_declared[old_place->second] = true;
      // A constant is another one for whoever reads the old field.
      field.index = field.is_static && field.is_const ? group_.AddStaticField(field.initial_value)
                                                      : old->index;
      field.is_virtual = old->is_virtual;
      // Those of the class's own stand behind the inherited ones. An attempt to read the class that
      // failed may have left some.
      if (field.is_virtual) {
        field.index = virtual_fields.size() / 2;
        virtual_fields.insert(virtual_fields.end(), {field.value(), SmallInteger(0)});
      }
      fields[old_place->second] = field.value();
    } else {
      if (field.is_static) {
        field.index = group_.AddStaticField(field.initial_value);
      } else if (old_class) {
        field.is_virtual = true;
        field.index = virtual_fields.size() / 2;
        virtual_fields.push_back(field.value());
        virtual_fields.push_back(SmallInteger(0));
      }
      fields.push_back(field.value());
    }
  }

  if (klass.is_enum) {
    Field& sentinel = group_.heap.New<Field>();
    sentinel.patch_slot = -1;
    sentinel.owner = klass.value();
    sentinel.is_static = sentinel.is_const = sentinel.is_final = true;
    sentinel.name = group_.symbols.Symbol(group_.heap, "_deleted_enum_sentinel");
    sentinel.type = SimpleType(group_, TypeKind::kDynamic).value();
    sentinel.initial_value = Value::Absent();
    const auto old_place = old_places.find(sentinel.name.bits());
    if (old_place != old_places.end()) {
      sentinel.index = To<Field>(fields[old_place->second]).index;
      is_declared[old_place->second] = true;
      fields[old_place->second] = sentinel.value();
    } else {
      sentinel.index = group_.AddStaticField(sentinel.initial_value);
      fields.push_back(sentinel.value());
    }
  }

  // An instance field that is gone leaves its word, for precompiled code may use it.
  for (size_t i = 0; old_class && i < is_declared.size(); ++i) {
    const Field* field = As<Field>(fields[i]);
    if (is_declared[i] || !field) continue;
    const bool became_another =
        std::any_of(fields.begin() + is_declared.size(), fields.end(),
                    [&](Value other) { return To<Field>(other).name == field->name; });
    if (field->is_static) {
      if (became_another) fields[i] = SmallInteger(kRemovedStaticField);
      continue;
    }
    klass.fields_removed = true;
    fields[i] = SmallInteger(kRemovedInstanceField);
  }

  klass.virtual_fields =
      NewArrayOf(group_.heap, discard_fields ? std::vector<Value>() : virtual_fields).value();
  if (!discard_fields) klass.fields = NewArrayOf(group_.heap, fields).value();
}

// ---- Functions ------------------------------------------------------------------------------

void BytecodeReaderHelper::ReadFunctions(Class& klass, std::vector<Value>& functions) {
  // What the class had and isn't declared again stays, behind the new ones.
  std::unordered_map<uintptr_t, bool> declared;
  const auto declare = [&](Value name) { declared[name.bits()] = true; };
  for (Value accessor : functions) declare(To<Function>(accessor).name);

  const uint32_t count = reader_.ReadCount();
  for (uint32_t i = 0; i < count; ++i) {
    const uint32_t bits = reader_.ReadUInt();
    Function& function = group_.heap.New<Function>();
    function.patch_slot = function.position = function.end_position = -1;
    function.owner = klass.value();
    function.declaration.word = 1;
    function.code = InterpreterGroup::Of(group_).lazy_compile->value();
    function.name = ReadSymbol();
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
      function.name = TranslationHelper::ConstructorName(group_, klass, function.name);
      klass.is_const |= function.is_const;
    }
    if (Has(bits, FunctionFlag::kCustomScript)) function.script = Read<Script>("a script").value();
    if (Has(bits, FunctionFlag::kSourcePositions)) {
      function.position = reader_.ReadPosition();
      function.end_position = reader_.ReadPosition();
    }
    declared_ = &function;
    ReadFunctionSignature({.optional_positional = Has(bits, FunctionFlag::kOptionalPositional),
                           .optional_named = Has(bits, FunctionFlag::kOptionalNamed),
                           .type_parameters = Has(bits, FunctionFlag::kTypeParameters),
                           .parameter_flags = Has(bits, FunctionFlag::kParameterFlags)},
                          &function, false);
    if (Has(bits, FunctionFlag::kNative)) function.native_name = ReadSymbol();
    if (!function.is_abstract) {
      const int64_t offset = Slot(kCodesOffset) + reader_.ReadUInt();
      function.declaration.word = static_cast<uint32_t>(offset << 1 | 1);
    }
    function.recognized = RecognizedKindOf(group_, function);
    if (Has(bits, FunctionFlag::kAnnotations)) {
      const int64_t offset = Slot(kAnnotationsOffset) + reader_.ReadUInt();
      if (Has(bits, FunctionFlag::kPragma)) {
        function.annotations = ReadAnnotations(offset);
        if (is_constructor && IsMigrationGuide(group_, function.annotations)) {
          if (!klass.migration_guide.IsNull()) {
            Log(Stream::kError,
                "[halvex] Class '" + MemberText(klass.name) + "' has multiple migration guide\n");
          }
          klass.migration_guide = function.value();
        }
      }
    }
    if (Has(bits, FunctionFlag::kAttributes)) ReadObject();
    declared_ = nullptr;
    declare(function.name);
    if (Value other = TranslationHelper::OtherGetterName(group_, function.name); !other.IsNull()) {
      if (function.kind == FunctionKind::kRegular || function.kind == FunctionKind::kGetter) {
        declare(other);
      }
    }
    functions.push_back(function.value());
  }

  for (Value old : ElementsOf(klass.functions)) {
    const Function& function = To<Function>(old);
    const bool is_accessor_of_removed = function.data.IsHeapObject() && As<Field>(function.data) &&
                                        klass.fields_removed &&
                                        !FindOwnField(group_, klass, To<Field>(function.data).name);
    if (!declared.contains(function.name.bits()) && !is_accessor_of_removed) {
      functions.push_back(old);
    }
  }
}

}  // namespace vm::kernel
