#include "engine_changes/runtime/vm/compiler/frontend/constant_reader.h"

#include <cstring>

#include "engine/vm/exceptions.h"
#include "engine/vm/resolver.h"
#include "engine/vm/vm_entry.h"
#include "engine_changes/runtime/vm/bytecode.h"
#include "engine_changes/runtime/vm/compiler/frontend/constants.h"
#include "engine_changes/runtime/vm/member_resolver.h"

namespace vm::kernel {
namespace {

// The values are those in the bytes, and names without a number count on from the one before:
// kTypeLiteralConstant is 11, kRecordConstant 17. Decode reports 12 and 14 as unexpected tags.
enum ConstantTag : int {
  kNullConstant,
  kBoolConstant,
  kIntConstant,
  kDoubleConstant,
  kStringConstant,
  kSymbolConstant,
  kMapConstant,
  kListConstant,
  kInstanceConstant,
  kInstantiationConstant,
  kStaticTearOffConstant,
  kTypeLiteralConstant,
  kSetConstant = 13,
  kConstructorTearOffConstant = 15,
  kRedirectingFactoryTearOffConstant,
  kRecordConstant,
};

}  // namespace

// The table ends with the offsets and their number.
int64_t ConstantReader::OffsetOf(int64_t index) const {
  const Reader table(names_.info().constants_table);
  const int64_t count = table.UInt32At(table.size() - 4);
  if (index < 0 || index >= count) {
    RaiseCompilationError("The kernel refers to a constant that isn't there.");
  }
  // With 100 bytes and 3 constants, the number is at 96 and the offsets are at 84, 88 and 92;
  // index 0 gives 100 - 4 - 12 = 84.
  return table.UInt32At(table.size() - 4 - 4 * (count - index));
}

Value ConstantReader::ReadConstant(int64_t index) {
  // Constants nest, and each level recurses through Decode.
  CheckNativeStack();
  // This comes first because it also checks the index, which the access to the array below relies
  // on.
  const int64_t offset = OffsetOf(index);
  Array& known = To<Array>(names_.info().constants);
  if (!known.data()[index].IsAbsent()) return known.data()[index];
  KernelReaderHelper reader(names_, names_.info().constants_table, offset);
  // The slot is filled only after decoding, so an error on the way leaves it absent.
  return known.data()[index] = Decode(reader);
}

// Compares without creating a value; a constant of another kind gives false.
bool ConstantReader::IsStringConstant(int64_t index, std::string_view text) const {
  Reader reader(names_.info().constants_table, OffsetOf(index));
  return reader.ReadByte() == kStringConstant && names_.StringAt(reader.ReadUInt()) == text;
}

int64_t ConstantReader::PragmaName(int64_t index) const {
  KernelReaderHelper reader(names_, names_.info().constants_table, OffsetOf(index));
  if (reader.ReadByte() != kInstanceConstant) return -1;
  const int64_t klass = reader.ReadReference();
  if (names_.NameAt(klass) != "pragma" || names_.NameAt(names_.ParentOf(klass)) != "dart:core") {
    return -1;
  }
  reader.SkipListOfDartTypes();
  for (uint32_t left = reader.ReadCount(); left > 0; --left) {
    const int64_t field = reader.ReadReference();
    const int64_t value = reader.ReadUInt();
    if (names_.NameAt(field) == "name") return value;
  }
  return -1;
}

// Only the indices come from the given reader. ReadConstant opens another one for each part, so
// this reader ends up right behind the last index.
std::vector<Value> ConstantReader::ReadConstants(KernelReaderHelper& reader, int64_t count) {
  std::vector<Value> constants;
  for (int64_t i = 0; i < count; ++i) constants.push_back(ReadConstant(reader.ReadUInt()));
  return constants;
}

Value ConstantReader::Decode(KernelReaderHelper& reader) {
  IsolateGroup& group = names_.group();
  ActiveClass active{klass_, nullptr, {}};
  // Without sound null safety, libraries that fit both worlds have constants that take null.
  const bool erases_nullability =
      !flags.sound_null_safety && klass_ && To<Library>(klass_->library).is_agnostic;
  // Works on the same reader, so building a type also moves on to what follows it.
  TypeTranslator types(reader, active, true, erases_nullability);
  const auto collection = [&](ClassId id) {
    const Value type = types.BuildType().value();
    return ConstantCollection(group, id, {type}, ReadConstants(reader, reader.ReadCount()));
  };
  switch (const int tag = reader.ReadByte()) {
    case kNullConstant:
      return {};
    case kBoolConstant:
      return Value::Boolean(reader.ReadByte() == 1);
    case kIntConstant:
      return ReadInteger(reader);
    case kDoubleConstant: {
      double number;
      // Copied because the bytes in the table needn't be aligned for a double.
      std::memcpy(&number, reader.ReadBytes(sizeof(number)).data(), sizeof(number));
      return ConstantDouble(group, number);
    }
    case kStringConstant:
      return reader.ReadStringReference();
    case kSymbolConstant: {
      const int64_t library = reader.ReadReference();
      const std::string name = names_.StringAt(reader.ReadUInt());
      // A negative reference stands for no library.
      const Library* owner = library < 0 ? nullptr : names_.LookupLibraryByKernelLibrary(library);
      return ConstantSymbol(group, names_.ManglePrivateName(owner, name));
    }
    case kMapConstant: {
      // Both types are read into locals first, as C++ doesn't fix the order in which the arguments
      // of the call below are evaluated.
      const Value key_type = types.BuildType().value();
      const Value value_type = types.BuildType().value();
      // Keys and values alternate: 3 entries take 6 indices.
      return ConstantCollection(group, kMapClass, {key_type, value_type},
                                ReadConstants(reader, 2 * int64_t{reader.ReadCount()}));
    }
    case kListConstant:
      return collection(kArrayClass);
    case kSetConstant:
      return collection(kSetClass);
    case kInstanceConstant:
      return ReadInstance(reader, types);
    case kInstantiationConstant: {
      auto* generic = As<Closure>(ReadConstant(reader.ReadUInt()));
      if (!generic) reader.ReportError("Only functions can be instantiated.");
      return ConstantInstantiation(group, *generic, types.BuildTypeArguments());
    }
    case kStaticTearOffConstant:
    case kConstructorTearOffConstant:
    case kRedirectingFactoryTearOffConstant:
      return ReadTearOff(reader);
    case kTypeLiteralConstant:
      // Unlike `types`, this translator isn't passed erases_nullability.
      return TypeTranslator(reader, active, true).BuildType().value();
    case kRecordConstant:
      return ReadRecord(reader);
    default:
      reader.ReportError("Cannot lazily read constant: unexpected kernel tag (" +
                         std::to_string(tag) + ")");
  }
}

Value ConstantReader::ReadInteger(KernelReaderHelper& reader) {
  int payload = 0;
  const int tag = reader.ReadTag(&payload);
  if (!IsIntegerLiteral(tag)) {
    reader.ReportError(std::string("Cannot lazily read integer: unexpected kernel tag ") +
                       TagName(tag) + " (" + std::to_string(tag) + ")");
  }
  return ConstantInteger(names_.group(), reader.ReadIntegerLiteral(tag, payload));
}

Value ConstantReader::ReadInstance(KernelReaderHelper& reader, TypeTranslator& types) {
  Class& klass = *names_.LookupClassByKernelClass(reader.ReadReference());
  // A class that has only its name, with no declaration to load, can't have an instance yet.
  if (klass.state == Class::State::kNamed && klass.declaration.word == 0) {
    KernelFatal(
        "Trying to evaluate an instance constant whose references class %s is not loaded yet.",
        MemberText(klass.name).c_str());
  }
  const Value type_arguments = types.BuildTypeArguments();
  ConstantFields fields;
  for (uint32_t left = reader.ReadCount(); left > 0; --left) {
    const int64_t name = reader.ReadReference();
    // Looked up in the class that the field's name belongs to, which may be a superclass of the
    // instance's class.
    const Field* field =
        FindOwnField(names_.group(), names_.EnclosingClass(name), names_.MemberName(name));
    if (!field) names_.LookupFailed(name);
    fields.emplace_back(field, ReadConstant(reader.ReadUInt()));
  }
  return ConstantInstance(names_.group(), klass, type_arguments, fields);
}

// Positional fields come first, then the named ones with their names. Two positional fields and
// one named give three fields and one name, which belongs to the last field.
Value ConstantReader::ReadRecord(KernelReaderHelper& reader) {
  std::vector<Value> fields = ReadConstants(reader, reader.ReadCount());
  std::vector<Value> names;
  for (uint32_t left = reader.ReadCount(); left > 0; --left) {
    names.push_back(reader.ReadStringReference());
    fields.push_back(ReadConstant(reader.ReadUInt()));
  }
  return ConstantRecord(names_.group(), fields, names);
}

// The three kinds of tear-off share this form: just a reference to the member, resolved to its
// function.
Value ConstantReader::ReadTearOff(KernelReaderHelper& reader) {
  const int64_t name = reader.ReadReference();
  Function* function =
      ResolveReference(names_.group(), names_.EnclosingClass(name), names_.DartProcedureName(name));
  if (!function) names_.LookupFailed(name);
  return ConstantFunction(names_.group(), *function);
}

}  // namespace vm::kernel
