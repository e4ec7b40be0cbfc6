// The component's header, and the objects that bytecode refers to.
#include <algorithm>
#include <bit>

#include "engine/vm/exceptions.h"
#include "engine/vm/lib/list.h"
#include "engine/vm/lib/string.h"
#include "engine/vm/lib/typed_data.h"
#include "engine/vm/resolver.h"
#include "engine/vm/types.h"
#include "engine/vm/vm_entry.h"
#include "engine_changes/runtime/vm/class_finalizer.h"
#include "engine_changes/runtime/vm/compiler/frontend/bytecode_reader.h"
#include "engine_changes/runtime/vm/compiler/frontend/constants.h"
#include "engine_changes/runtime/vm/compiler/frontend/kernel_node_readers.h"
#include "engine_changes/runtime/vm/member_resolver.h"

namespace vm::kernel {

// ---- The component --------------------------------------------------------------------------

Value BytecodeMetadataHelper::ReadBytecodeComponent() {
  // The payload's offset is relative to where the payloads start. A negative one means that this
  // kernel has no bytecode, and the result is then null.
  const int64_t payload = MetadataHelper(TranslationHelper(group_, info_), "vm.bytecode")
                              .GetNextMetadataPayloadOffset(0);
  if (payload < 0) return {};
  const int64_t start = payloads_offset_ + payload;
  Reader reader(info_.kernel_binary, start);

  constexpr uint32_t kMagic = 0x44424332;  // "DBC2"
  constexpr uint32_t kOldestVersion = 29;
  constexpr uint32_t kNewestVersion = 30;
  const uint32_t magic = reader.ReadUInt32();
  if (magic != kMagic) {
    KernelFatal("Unexpected Dart bytecode magic %lx", static_cast<unsigned long>(magic));
  }
  const uint32_t version = reader.ReadUInt32();
  // Both ends belong to the range.
  if (version < kOldestVersion || version > kNewestVersion) {
    KernelFatal(
        "Unsupported Dart bytecode format version %ld. This version of Dart VM supports bytecode "
        "format versions from %ld to %ld.",
        static_cast<long>(version), static_cast<long>(kOldestVersion),
        static_cast<long>(kNewestVersion));
  }

  // Each section has a count and an offset. What isn't there stays 0.
  struct Section {
    // For some sections the count isn't used, because they begin with counts of their own.
    int64_t count;
    int64_t offset;
  };
  constexpr int kSections = 13;
  Section sections[kSections];
  for (Section& section : sections) {
    section.count = reader.ReadUInt32();
    const int64_t offset = reader.ReadUInt32();
    // The header counts from its own start: with the payload at 1000, an offset of 52 becomes
    // 1052. From here on no reader has to know where the payload began.
    section.offset = offset == 0 ? 0 : start + offset;
  }
  // The names are bound by position and must follow the order of the sections in the header.
  const auto& [strings, objects, main, library_index, libraries, classes, members, codes,
               source_positions, source_files, line_starts, local_variables, annotations] =
      sections;

  reader.set_offset(strings.offset);
  // First the number of one-byte strings, then that of two-byte ones. Just the sum is needed, so
  // it doesn't matter which operand is evaluated first, and 64 bits keep it from wrapping around.
  const int64_t string_count = int64_t{reader.ReadUInt32()} + reader.ReadUInt32();
  reader.set_offset(objects.offset);
  const int64_t object_count = reader.ReadCount();
  const int64_t contents_size = reader.ReadUInt();
  const int64_t contents_offset = reader.offset();
  // The table of offsets comes after the contents of the objects, and their size is what leads to
  // it.
  const int64_t offsets_offset = contents_offset + contents_size;

  // Fixed slots come first, then one entry for each shared object. ReadSharedObject replaces an
  // entry by the object when it is first asked for.
  Array& record = group_.heap.NewArray(kFirstSharedObject + object_count);
  // These must be in the order of the slot constants, and the assertion below can check no more
  // than how many there are. The third is where the characters start, behind two counts and an end
  // for each string: with 10 strings, 8 + 40 = 48 bytes on.
  const int64_t slots[] = {version,
                           strings.offset,
                           strings.offset + 8 + 4 * string_count,
                           offsets_offset,
                           object_count,
                           contents_offset,
                           main.offset,
                           library_index.count,
                           library_index.offset,
                           libraries.offset,
                           classes.count,
                           classes.offset,
                           members.offset,
                           codes.count,
                           codes.offset,
                           source_positions.offset,
                           source_files.offset,
                           line_starts.offset,
                           local_variables.offset,
                           annotations.offset};
  static_assert(std::size(slots) == kFirstSharedObject);
  std::ranges::transform(slots, record.data(), SmallInteger);
  reader.set_offset(offsets_offset);
  for (int64_t i = 0; i < object_count; ++i) {
    // A small integer here is an offset into the contents and means that the object hasn't been
    // read.
    record.data()[kFirstSharedObject + i] = SmallInteger(reader.ReadUInt());
  }
  // The constructor of BytecodeReaderHelper takes it from here, so this has to happen before the
  // first helper is made.
  info_.bytecode_component = record.value();
  return record.value();
}

// Needs the record that ReadBytecodeComponent has stored in info, and stops with an error if it
// isn't there.
BytecodeReaderHelper::BytecodeReaderHelper(IsolateGroup& group, KernelProgramInfo& info)
    : group_(group),
      info_(info),
      reader_(info.kernel_binary),
      component_(As<Array>(info.bytecode_component)) {
  if (!component_) RaiseCompilationError("The kernel has no bytecode.");
}

// For the fixed slots, which hold integers. The entries of shared objects may hold anything and
// are read by ReadSharedObject.
int64_t BytecodeReaderHelper::Slot(int slot) const { return IntegerOf(component_->data()[slot]); }

// ---- Strings --------------------------------------------------------------------------------

Value BytecodeReaderHelper::ReadString(bool canonical) {
  // The lowest bit tells the kind of string and the rest is its number within that kind. Both
  // kinds share one table with the one-byte strings first, so with 10 of those, reference 7 is
  // two-byte string 3 and entry 13.
  const uint32_t reference = reader_.ReadUInt();
  const bool is_two_byte = reference & 1;
  const int64_t header = Slot(kStringsHeaderOffset);
  const int64_t one_byte_count = reader_.UInt32At(header);
  const int64_t two_byte_count = reader_.UInt32At(header + 4);
  const int64_t index = (reference >> 1) + (is_two_byte ? one_byte_count : 0);
  // A one-byte reference is held to the one-byte strings, as it would otherwise run on into the
  // two-byte ones.
  if (index >= (is_two_byte ? one_byte_count + two_byte_count : one_byte_count)) {
    RaiseCompilationError("The bytecode refers to a string that isn't there.");
  }
  const int64_t ends = header + 8;
  // The table holds where each string ends, and it starts where the one before it ended. With ends
  // 5 and 9, string 0 has bytes 0 to 4 and string 1 has bytes 5 to 8. The first has nothing before
  // it and starts at 0.
  const int64_t start = index == 0 ? 0 : reader_.UInt32At(ends + 4 * (index - 1));
  const int64_t end = reader_.UInt32At(ends + 4 * index);
  if (end < start) RaiseCompilationError("A string of the bytecode ends before it starts.");

  // The characters are far from the reference, so the reader goes there and afterwards continues
  // behind the reference.
  const At at(*this, Slot(kStringContentsOffset) + start);
  const auto bytes = reader_.ReadBytes(end - start);
  std::u16string units(bytes.size() / (is_two_byte ? 2 : 1), u'\0');
  for (size_t i = 0; i < units.size(); ++i) {
    // The low byte of a two-byte unit comes first: 0x41 and 0x04 give 0x0441.
    units[i] = is_two_byte ? bytes[2 * i] | bytes[2 * i + 1] << 8 : bytes[i];
  }
  String& string = NewString(group_.heap, units);
  // The caller gets a new string each time. ReadScript uses this for source text.
  if (!canonical) return string.value();
  // Symbols are known by their UTF-8, which half a surrogate pair doesn't have.
  const Value symbol = group_.symbols.Symbol(group_.heap, ToUtf8(string));
  if (AreEqual(To<String>(symbol), string) || string.size_words == 0) return symbol;
  return group_.canonical.Canonicalize(string).value();
}

// The expected thing goes into the middle of the sentence, so it brings its own article, as in "a
// class".
void BytecodeReaderHelper::RaiseUnexpected(Value value, const char* expected) const {
  RaiseCompilationError("The bytecode refers to " + ToText(value, group_.classes) + " where " +
                        expected + " is expected.");
}

Value BytecodeReaderHelper::ReadSymbol() { return Read<String>("a string").value(); }

// ---- Objects --------------------------------------------------------------------------------

Value BytecodeReaderHelper::ReadObject() {
  // Objects contain others, and reading them comes back here, so how deep the stack gets depends
  // on the bytecode.
  CheckNativeStack();
  const uint32_t header = reader_.ReadUInt();
  // With the lowest bit clear, this word is the header of an object that follows right here. With
  // it set, the rest is the number of a shared object: 7 means object 3, and 1 means number 0,
  // which stands for null.
  if ((header & 1) == 0) return ReadObjectContents(header);
  const int64_t index = header >> 1;
  return index == 0 ? Value() : ReadSharedObject(index);
}

// Reads a shared object the first time it is asked for and keeps it in the component, so that
// later references get the same one. Helpers for the same info share what has been read.
Value BytecodeReaderHelper::ReadSharedObject(int64_t index) {
  if (index >= Slot(kNumObjects)) {
    RaiseCompilationError("The bytecode refers to an object that isn't there.");
  }
  Value& slot = component_->data()[kFirstSharedObject + index];
  if (!slot.IsSmallInteger()) return slot;
  // The entry is still an offset while its object is being read. A reference to itself from inside
  // would therefore start over without end.
  if (!being_read_.insert(index).second) {
    RaiseCompilationError("An object of the bytecode contains itself.");
  }
  const At at(*this, Slot(kObjectContentsOffset) + IntegerOf(slot));
  const uint32_t header = reader_.ReadUInt();
  // The table must lead to an object's contents. An entry that is itself a reference is refused.
  if (header & 1) RaiseCompilationError("An object of the bytecode has no header.");
  const Value object = ReadObjectContents(header);
  being_read_.erase(index);
  // A small integer would be taken for an offset.
  if (!object.IsSmallInteger()) slot = object;
  return object;
}

std::vector<Value> BytecodeReaderHelper::ReadObjects(int64_t count) {
  std::vector<Value> objects;
  objects.reserve(count);
  for (int64_t i = 0; i < count; ++i) objects.push_back(ReadObject());
  return objects;
}

// The kind is in bits 1 to 4, and the bits from 5 up belong to the kind, which is why some readers
// get the header. For 0x26 the kind is 3, a member, and ReadMember takes its bit 0x20 as that of a
// field.
Value BytecodeReaderHelper::ReadObjectContents(uint32_t header) {
  switch (header >> 1 & 0xF) {
    case 1:
      return ReadLibrary();
    case 2:
      return ReadClass();
    case 3:
      return ReadMember(header);
    case 4: {
      // Read to get past it. The closure is found by its index among those in closures_.
      ReadObject();
      const uint32_t index = reader_.ReadUInt();
      if (index >= closures_.size()) RaiseCompilationError("The code has no such closure.");
      return closures_[index]->value();
    }
    case 5: {
      const auto elements = ReadObjects(reader_.ReadCount());
      return NewArrayOf(group_.heap, elements).value();
    }
    case 9:
      return ReadName(header);
    case 10: {
      const auto types = ReadObjects(reader_.ReadCount());
      for (Value type : types) {
        if (!As<TypeObject>(type)) RaiseCompilationError("A type argument isn't a type.");
      }
      return NewTypeArguments(group_, types);
    }
    case 12:
      return ReadConstant(header);
    case 13:
      return ReadArgumentsDescriptor(header);
    case 14:
      return ReadScript(header);
    case 15:
      return ReadType(header);
    default:
      KernelFatal(kUnreachableCode);
  }
}

// Looks among the group's libraries first. The library of an evaluation is tried separately, since
// info_ holds it and it needn't be in that list.
Value BytecodeReaderHelper::ReadLibrary() {
  const Value url = ReadSymbol();
  const auto found = std::ranges::find(group_.libraries, url, &Library::url);
  if (found != group_.libraries.end()) return (*found)->value();
  auto* evaluated = As<Library>(info_.evaluation_library);
  if (evaluated && evaluated->url == url) return evaluated->value();
  KernelFatal("Unable to find library %s", ToText(url, group_.classes).c_str());
}

Value BytecodeReaderHelper::ReadClass() {
  Library& library = Read<Library>("a library");
  const Value name = ReadSymbol();
  // An empty name stands for the library's top-level class, which ReadLibraryDeclaration doesn't
  // look up by name either.
  if (To<String>(name).length == 0) {
    if (!library.top_level.IsNull()) return library.top_level;
    KernelFatal("Unable to find toplevel class %s",
                ToText(library.value(), group_.classes).c_str());
  }
  if (Class* klass = FindClass(group_, library, name)) return klass->value();
  KernelFatal("Unable to find class %s in %s", MemberText(name).c_str(),
              ToText(library.value(), group_.classes).c_str());
}

// Finds a field among the class's own, and a function in up to three steps: the one being
// declared, what ResolveReference finds, and for an unnamed constructor the classes above. A
// member that isn't found ends in a fatal error, so the result is never null.
Value BytecodeReaderHelper::ReadMember(uint32_t header) {
  const bool is_field = header & 0x20, is_constructor = header & 0x40;
  Class& klass = Read<Class>("a class");
  const Value own_name = ReadSymbol();
  const std::string class_text = ToText(klass.value(), group_.classes);
  if (is_field) {
    if (Field* field = FindOwnField(group_, klass, own_name)) return field->value();
    KernelFatal("Unable to find field %s in %s", MemberText(own_name).c_str(), class_text.c_str());
  }
  const Value name =
      is_constructor ? TranslationHelper::ConstructorName(group_, klass, own_name) : own_name;
  // While ReadFunctions is at its signature or annotations, the function isn't among the members
  // of its class and a lookup would miss it.
  if (declared_ && declared_->name == name && declared_->owner == klass.value()) {
    return declared_->value();
  }
  if (Function* function = ResolveReference(group_, klass, name)) return function->value();
  // Precompiled classes have no constructors but factories: "super()" is then that of the class
  // above.
  const bool is_super = is_constructor && To<String>(own_name).length == 0;
  for (auto* above = As<Class>(klass.superclass); is_super && above;
       above = As<Class>(above->superclass)) {
    // The name of a constructor depends on its class, so it is made anew on each step up. The
    // first class that has one wins.
    const Value constructor = TranslationHelper::ConstructorName(group_, *above, own_name);
    if (Function* function = ResolveReference(group_, *above, constructor))
      return function->value();
  }
  KernelFatal("Unable to find function %s in %s", ToText(name, group_.classes).c_str(),
              class_text.c_str());
}

// A private name belongs to a library and comes with it. MemberSymbol makes one name of both, so
// that equal private names of two libraries stay apart. Without a library, the plain name is the
// result.
Value BytecodeReaderHelper::ReadName(uint32_t header) {
  const bool is_public = header & 0x20;
  if (is_public) return ReadString();
  const Value library = ReadObject();
  const Value name = ReadString();
  auto* owner = As<Library>(library);
  return owner ? MemberSymbol(group_, *owner, ToUtf8(To<String>(name))) : name;
}

// The counts come first, then the names. Equal descriptors end up as one object, whichever call
// they were read for.
Value BytecodeReaderHelper::ReadArgumentsDescriptor(uint32_t header) {
  constexpr uint32_t kMostArguments = 255;  // a call instruction counts them in a byte
  const bool has_names = header & 0x20, has_type_arguments = header & 0x40;
  const uint32_t count = reader_.ReadUInt();
  const uint32_t type_arguments = has_type_arguments ? reader_.ReadUInt() : 0;
  std::vector<Value> names;
  if (has_names) names = ReadObjects(reader_.ReadCount());
  // Also keeps the number of positional arguments below from going under zero, as there can't be
  // more names than arguments.
  if (count > kMostArguments || type_arguments > kMostArguments || names.size() > count) {
    RaiseCompilationError("A call has too many arguments.");
  }
  for (Value name : names) {
    if (!As<String>(name)) RaiseCompilationError("The name of an argument isn't a string.");
  }
  ArgumentsDescriptor& descriptor = group_.heap.New<ArgumentsDescriptor>();
  descriptor.type_arguments = type_arguments;
  descriptor.count = count;
  // The count includes the named arguments: 3 arguments with 1 name are 2 positional ones.
  descriptor.positional = count - names.size();
  if (!names.empty()) {
    // The names are made canonical before the descriptor that refers to them, so that two
    // descriptors with equal names also have the same list.
    descriptor.names = group_.canonical.Canonicalize(NewArrayOf(group_.heap, names)).value();
  }
  return group_.canonical.Canonicalize(descriptor).value();
}

// The header's bit 0x20 tells whether there is a source file. Without one, the script has just its
// URL, and both URL fields hold it.
Value BytecodeReaderHelper::ReadScript(uint32_t header) {
  Script& script = group_.heap.New<Script>();
  script.info = info_.value();
  script.url = script.resolved_url = ReadSymbol();
  const bool has_source_file = header & 0x20;
  if (!has_source_file) return script.value();

  const At at(*this, Slot(kSourceFilesOffset) + reader_.ReadUInt());
  const uint32_t flags = reader_.ReadUInt();
  const bool has_line_starts = flags & 1, has_source = flags & 2;
  // Replaces the first URL. The one read before stays in resolved_url.
  script.url = ReadSymbol();
  if (has_line_starts) {
    // Lives in the inner block on purpose: the reference to the source text below is read from the
    // source file's entry, so the reader has to be back there by then.
    const At starts(*this, Slot(kLineStartsOffset) + reader_.ReadUInt());
    const uint32_t count = reader_.ReadCount();
    script.line_starts = reader_.ReadLineStartsData(group_, count);
  }
  if (has_source) script.source = ReadString(false);
  return script.value();
}

// ---- Types ----------------------------------------------------------------------------------

Value BytecodeReaderHelper::ReadType(uint32_t header) {
  // Bits 9 and 10 of the header. Both nullable and legacy have the lower one set, so a legacy type
  // counts as nullable. The kind of type is in bits 5 to 8.
  const uint32_t nullability = header >> 9 & 3;
  const bool nullable = nullability & 1;  // 1 nullable, 3 legacy
  switch (header >> 5 & 0xF) {
    case 1:
      return SimpleType(group_, TypeKind::kDynamic).value();
    case 2:
      return SimpleType(group_, TypeKind::kVoid).value();
    case 3:
      return SimpleType(group_, TypeKind::kNull).value();
    case 4: {
      Class& klass = Read<Class>("a class");
      // The bytecode gives no type arguments here, and -1 says so. The other call below passes how
      // many there are.
      ClassFinalizer::LoadMentioned(group_, klass, -1);
      return ClassType(group_, klass, Value(), nullable).value();
    }
    case 5:
      return ReadTypeParameterType(nullable);
    case 6: {
      Class& klass = Read<Class>("a class");
      const auto& arguments = Read<TypeArguments>("type arguments");
      ClassFinalizer::LoadMentioned(group_, klass, arguments.length);
      return ClassType(group_, klass, arguments.value(), nullable).value();
    }
    case 7:
      return ReadFunctionType(nullable);
    case 8:
      return WithNullability(group_, SimpleType(group_, TypeKind::kNever), nullable).value();
    case 9:
      return ReadRecordType();
    default:
      KernelFatal(kUnreachableCode);
  }
}

// The parent tells whose type parameter it is: that of a function, that of a class, or, if null,
// one of the function type or signature being read. The index counts from the parent's first, and
// is checked before a type is made.
Value BytecodeReaderHelper::ReadTypeParameterType(bool nullable) {
  const Value parent = ReadObject();
  const int64_t index = reader_.ReadUInt();
  const auto check = [&](int64_t count) {
    if (index >= count)
      RaiseCompilationError("The bytecode refers to a type parameter that isn't there.");
  };
  auto* klass = As<Class>(parent);
  if (auto* function = As<Function>(parent)) {
    // A factory's are those of its class.
    const bool is_factory = function->kind == FunctionKind::kConstructor && function->is_static;
    if (!is_factory) {
      const int32_t outer = OuterTypeParameters(*function);
      // What the function itself declares is what is visible in it without the outer ones. With 3
      // visible and 1 from outside, index 0 and 1 are allowed and become the numbers 1 and 2.
      check(VisibleTypeParameters(*function) - outer);
      return TypeParameterType(group_, Value(), static_cast<int32_t>(outer + index), nullable)
          .value();
    }
    klass = &To<Class>(function->owner);
  }
  if (klass) {
    // How many type parameters a class has is known once its declaration has been read. If that is
    // going on right now, ReadTypeParameters has set the count before it came to the bounds.
    ClassFinalizer::LoadDeclaration(group_, *klass);
    check(klass->own_type_parameters);
    return TypeParameterType(group_, klass->value(), static_cast<int32_t>(index), nullable).value();
  }
  if (!parent.IsNull()) KernelFatal(kUnreachableCode);
  // Needs the scope that ReadFunctionSignature and ReadTypeParameters keep. Outside of it there
  // are none and any index is refused.
  check(type_parameters_.all - type_parameters_.outer);
  return TypeParameterType(group_, Value(), static_cast<int32_t>(type_parameters_.outer + index),
                           nullable)
      .value();
}

// Without a function, the signature's type parameters are numbered after those of the scope around
// it.
Value BytecodeReaderHelper::ReadFunctionType(bool nullable) {
  const uint32_t flags = reader_.ReadUInt();
  return ReadFunctionSignature({.optional_positional = (flags & 1) != 0,
                                .optional_named = (flags & 2) != 0,
                                .type_parameters = (flags & 4) != 0,
                                .parameter_flags = (flags & 8) != 0,
                                .all_names = false},
                               nullptr, nullable);
}

Value BytecodeReaderHelper::ReadRecordType() {
  const int64_t positional = reader_.ReadCount();
  const int64_t named = reader_.ReadCount();
  // The positional types come first and without names. After them each name stands right before
  // its type, so the names belong to the last of the types.
  std::vector<Value> types = ReadObjects(positional);
  std::vector<Value> names;
  for (int64_t i = 0; i < named; ++i) {
    names.push_back(ReadSymbol());
    types.push_back(ReadObject());
  }
  for (Value type : types) {
    if (!As<TypeObject>(type)) RaiseCompilationError("The type of a record's field isn't a type.");
  }
  return RecordType(group_, NewTypeArguments(group_, types),
                    RecordShape(group_, types.size(), names), true)
      .value();
}

// ---- Constants ------------------------------------------------------------------------------

Value BytecodeReaderHelper::ReadConstant(uint32_t header) {
  // The kind of constant has the bits from 5 to 10 of the header.
  switch (header >> 5 & 0x3F) {
    case 1:
      return ReadInstanceConstant();
    case 2:
      return ConstantInteger(group_, reader_.ReadSLEB128());
    case 3:
      // The 64 bits of the double are stored as an integer. They are taken over as they are and
      // not converted by value.
      return ConstantDouble(group_, std::bit_cast<double>(reader_.ReadSLEB128()));
    case 4: {
      // Read in a statement of its own, before the elements. C++ doesn't fix the order in which
      // the arguments of a call are evaluated, and the stream has the type first.
      const Value type = ReadObject();
      return ConstantCollection(group_, kArrayClass, {type}, ReadObjects(reader_.ReadCount()));
    }
    case 5: {
      const Value type = ReadObject();
      return ConstantCollection(group_, kSetClass, {type}, ReadObjects(reader_.ReadCount()));
    }
    case 6: {
      const Value key_type = ReadObject();
      const Value value_type = ReadObject();
      // The count is that of the entries, with a key and a value for each: 3 entries are 6
      // objects. It is doubled in 64 bits so that a large count doesn't wrap around.
      return ConstantCollection(group_, kMapClass, {key_type, value_type},
                                ReadObjects(2 * int64_t{reader_.ReadCount()}));
    }
    case 7:
      return ConstantFunction(group_, Read<Function>("a function"));
    case 8:
      return Value::Boolean(reader_.ReadByte() != 0);
    case 9:
      return ConstantSymbol(group_, ReadSymbol());
    case 10: {
      // The closure has to be read before the type arguments, so it isn't read inside the call.
      const Closure& generic = Read<Closure>("a closure");
      return ConstantInstantiation(group_, generic, Read<TypeArguments>("type arguments").value());
    }
    case 11:
      return ReadString();
    case 12: {
      const int64_t positional = reader_.ReadCount();
      const int64_t named = reader_.ReadCount();
      std::vector<Value> names;
      // All the names come before the first value, unlike in a record type, where each name is
      // next to its type.
      for (int64_t i = 0; i < named; ++i) names.push_back(ReadSymbol());
      return ConstantRecord(group_, ReadObjects(positional + named), names);
    }
    default:
      KernelFatal(kUnreachableCode);
  }
}

// After the type come pairs of a field and its value. The fields are given as references to
// members, so their order needn't be that of the class.
Value BytecodeReaderHelper::ReadInstanceConstant() {
  const TypeObject& type = Read<TypeObject>("a type");
  if (type.kind != TypeKind::kClass) RaiseCompilationError("A constant instance needs a class.");
  ConstantFields fields;
  for (uint32_t count = reader_.ReadCount(); count > 0; --count) {
    // The field comes before its value in the stream, and a separate statement keeps it so.
    const Field& field = Read<Field>("a field");
    fields.emplace_back(&field, ReadObject());
  }
  return ConstantInstance(group_, To<Class>(type.klass), type.arguments, fields);
}

}  // namespace vm::kernel
