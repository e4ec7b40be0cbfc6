/*
 * Fills classes, fields and functions from the syntax tree of a kernel. ReadDeclaration takes what
 * a class says about itself and its supertypes; FinishLoading then finds the end of its node,
 * reads the members and lays the class out. Both move one shared reader, so a step depends on
 * where the one before left the cursor, and the active member tells the type reader whose
 * signature it is in. Initial values are noted on the way and read once the class is complete.
 * ReadParameterCovariance stands apart: it goes back to a function's node with a reader of its
 * own.
 */
#include "engine_changes/runtime/vm/kernel_class_loader.h"

#include <algorithm>

#include "engine/vm/exceptions.h"
#include "engine/vm/lib/list.h"
#include "engine/vm/lib/typed_data.h"
#include "engine/vm/resolver.h"
#include "engine_changes/runtime/vm/bytecode.h"
#include "engine_changes/runtime/vm/class_finalizer.h"
#include "engine_changes/runtime/vm/compiler/frontend/bytecode_reader.h"

namespace vm::kernel {
namespace {

enum ClassFlag : int64_t { kAbstractClass = 1, kEnumClass = 2 };
enum FieldFlag : int64_t { kFinalField = 1, kConstField = 2, kStaticField = 4, kLateField = 0x20 };
enum ProcedureFlag : int64_t {
  kStaticProcedure = 1,
  kAbstractProcedure = 2,
  kExternalProcedure = 4,
  kConstProcedure = 8,
};
enum ConstructorFlag : int64_t { kConstConstructor = 1, kExternalConstructor = 2 };
// Consecutive numbers, not bits like the flags above, so they are compared with == and their order
// matters: a factory is 4.
enum ProcedureKind : int64_t { kMethod, kGetter, kSetter, kOperator, kFactory };

}  // namespace

// Reads the index backwards from the library's end. With end 1000 and 2 procedures, their count is
// at 996, three offsets start at 984, and the class count is at 980; with 3 classes their four
// offsets start at 964. Each initializer needs the ones before it, so the fields must stay
// declared in this order.
LibraryIndex::LibraryIndex(Reader kernel, int64_t end)
    : kernel_(kernel),
      procedure_count_(kernel.UInt32At(end - 4)),
      class_count_(kernel.UInt32At(end - 8 - 4 * (procedure_count_ + 1))),
      classes_(end - 8 - 4 * (procedure_count_ + 1 + class_count_ + 1)) {
  // The class offsets haven't been read yet, so a class count that is too large shows up only as a
  // negative start.
  if (classes_ < 0) RaiseCompilationError("A library of the kernel has no index.");
}

KernelClassLoader::KernelClassLoader(IsolateGroup& group, Class& klass)
    : group_(group),
      klass_(klass),
      info_(InfoOf(klass)),
      names_(group, info_),
      reader_(names_, info_.kernel_binary, klass.declaration.offset()),
      constants_(names_, &klass),
      active_{&klass, nullptr, {}},
      types_(reader_, active_),
      patched_(names_, "vm.patch-constraints.metadata") {
  MetadataHelper force_patchable(names_, "vm.force-patchable.metadata");
  // A payload on the class itself marks its fields and procedures, whether or not they have one of
  // their own.
  is_force_patchable_ =
      force_patchable.GetNextMetadataPayloadOffset(klass.declaration.offset()) >= 0;
}

bool KernelClassLoader::is_top_level() const {
  // This class has no node of its own: its declaration offset is that of the library, which is why
  // ReadDeclaration and FinishLoading treat it separately.
  return To<Library>(klass_.library).top_level == klass_.value();
}

Value KernelClassLoader::ScriptAt(int64_t source) const {
  Array& scripts = To<Array>(info_.scripts);
  // A member may name another source than its class does. An index behind the known scripts falls
  // back to the script of the class.
  return source < scripts.length() ? scripts.data()[source] : klass_.script;
}

// ---- Declarations ---------------------------------------------------------------------------

void KernelClassLoader::ReadDeclaration() {
  // Flags and supertypes are cleared first, since the node may leave some of them out and the
  // branch for top-level classes doesn't set them.
  klass_.state = Class::State::kLoading;
  klass_.own_type_parameters = 0;
  klass_.type_parameters = klass_.super_type = klass_.migration_guide = Value();
  klass_.is_const = klass_.is_abstract = klass_.is_enum = false;
  klass_.interfaces = group_.heap.NewArray(0).value();
  if (is_top_level()) {
    LibraryHelper(reader_).ReadUntilExcluding(LibraryNode::kAnnotations);
    klass_.annotations = ReadVMAnnotations();
  } else {
    ClassHelper node(reader_);
    node.ReadUntilExcluding(ClassNode::kAnnotations);
    klass_.is_abstract = node[ClassNode::kFlags] & kAbstractClass;
    klass_.is_enum = node[ClassNode::kFlags] & kEnumClass;
    klass_.annotations = ReadVMAnnotations();
    types_.BuildTypeParameters(klass_.value());
    // Null stands for a class that declares no type parameters itself.
    if (klass_.own_type_parameters == 0) klass_.type_parameters = Value();
    ReadSupertypes();
  }
  klass_.state = Class::State::kLoaded;
}

void KernelClassLoader::ReadSupertypes() {
  const auto read_class = [&] {
    TypeObject& type = types_.BuildType();
    if (type.kind != TypeKind::kClass) {
      reader_.ReportError(TypeText(type) + " can't be extended or implemented.");
    }
    return type.value();
  };
  const Class& object = *group_.classes[kObjectClass];
  if (reader_.ReadOption()) {
    klass_.super_type = read_class();
    klass_.superclass = To<TypeObject>(klass_.super_type).klass;
  } else if (&klass_ != &object) {
    klass_.superclass = object.value();
  }
  std::vector<Value> interfaces;
  if (reader_.ReadOption()) interfaces.push_back(read_class());  // what is mixed in
  for (uint32_t left = reader_.ReadCount(); left > 0; --left) interfaces.push_back(read_class());
  klass_.interfaces = NewArrayOf(group_.heap, interfaces).value();
}

// ---- Members --------------------------------------------------------------------------------

// The index of the library tells where its classes end, that of the kernel where the library does.
int64_t KernelClassLoader::EndOfNode() const {
  // A binary search for the entry equal to start; the one behind it is the end. The offsets must
  // ascend, and there is one more than count, so index + 1 exists for the last entry too. With
  // 100, 180, 260 and a count of 2, start 180 gives 260.
  const auto end_of = [](int64_t start, int64_t count, const auto& offset_at) {
    int64_t index = 0;
    for (int64_t end = count; index < end;) {
      const int64_t middle = index + (end - index) / 2;
      if (offset_at(middle) < start) {
        index = middle + 1;
      } else {
        end = middle;
      }
    }
    // A node that isn't in the index has no known end, and reading on from a guess would take
    // foreign bytes for members.
    if (index == count || offset_at(index) != start) KernelFatal(kUnreachableCode);
    return offset_at(index + 1);
  };
  const auto program = Program::ReadFrom(BytesIn(To<TypedData>(info_.kernel_binary)));
  const int64_t end =
      end_of(To<Library>(klass_.library).declaration.offset(), program->library_count,
             [&](int64_t library) { return program->LibraryOffset(library); });
  if (is_top_level()) return end;
  const LibraryIndex index(reader_, end);
  return end_of(klass_.declaration.offset(), index.class_count(),
                [&](int64_t klass) { return index.ClassOffset(klass); });
}

void KernelClassLoader::FinishLoading() {
  const int64_t end = EndOfNode();
  ClassMembers members(group_, klass_);
  reader_.set_offset(klass_.declaration.offset());
  // The number of procedures is the last word, their offsets lie in front of it.
  const int64_t procedure_count = reader_.UInt32At(end - 4);
  // The offsets are one more than the procedures, the last being their end: with end 500 and 3
  // procedures they start at 480.
  const int64_t procedures = end - 4 - 4 * (procedure_count + 1);
  if (is_top_level()) {
    const LibraryIndex index(reader_, end);
    // The offset behind the last class is where the library's remaining lists start. Two counts
    // come before the fields; both must be 0, which also leaves the cursor at the fields. Their
    // sum is the same whichever operand is read first.
    reader_.set_offset(index.ClassOffset(index.class_count()));
    if (reader_.ReadCount() + reader_.ReadCount() > 0) {
      reader_.ReportError("Extensions need a kernel with bytecode.");
    }
    ReadFields(members);
  } else {
    ClassHelper(reader_).ReadUntilExcluding(ClassNode::kFields);
    ReadFields(members);
    // Constructors lie right behind the fields, so this relies on ReadFields having consumed its
    // whole list.
    ReadConstructors(members);
  }
  for (int64_t i = 0; i < procedure_count; ++i) {
    // Procedures are reached through their offsets, so ReadProcedure needn't read its node to the
    // end.
    reader_.set_offset(reader_.UInt32At(procedures + 4 * i));
    ReadProcedure(members);
  }
  members.Finish();
  ClassFinalizer::LayOut(group_, klass_);
  klass_.state = Class::State::kComplete;
  // Has to come last: a constant can be an instance of this very class, as the values of an enum
  // are, and needs its members and layout.
  ReadInitialValues();
}

void KernelClassLoader::ReadFields(ClassMembers& members) {
  for (uint32_t left = reader_.ReadCount(); left > 0; --left) {
    const int64_t offset = reader_.offset();
    FieldHelper node(reader_);
    node.ReadUntilExcluding(FieldNode::kName);
    const int64_t bits = node[FieldNode::kFlags];
    Field& field = group_.heap.New<Field>();
    field.position = node[FieldNode::kPosition];
    field.patch_slot = -1;
    field.index = -1;
    field.owner = klass_.value();
    field.name = reader_.ReadNameAsFieldName();
    field.script = ScriptAt(node[FieldNode::kSource]);
    field.is_static = bits & kStaticField;
    field.is_const = bits & kConstField;
    field.is_final = bits & kFinalField;
    field.is_late = bits & kLateField;
    // Metadata is looked up by where the node starts, hence the offset taken before the helper
    // moved the cursor.
    field.reload_mark = is_force_patchable_ || patched_.GetNextMetadataPayloadOffset(offset) >= 0;
    node.SetNext(FieldNode::kAnnotations);
    node.ReadUntilExcluding(FieldNode::kType);
    field.type = types_.BuildType().value();
    field.has_initializer = reader_.ReadOption();
    // Just the place of the expression is kept. It is skipped here so that the next field can be
    // read, and ReadInitialValues comes back to it.
    const int64_t expression = reader_.offset();
    if (field.has_initializer) {
      reader_.SkipExpression();
    } else if (field.is_late) {
      // Differs from null, which is a value that a late field may have been given.
      field.initial_value = Value::Absent();
    }
    // Whether Add makes a new static slot shows in the size of the table: 12 before and 13 after
    // means a new one. A static field that gets no new slot keeps the value it has, as
    // ReadInitialValues doesn't touch its slot then.
    const size_t statics = group_.initial_static_fields.size();
    members.Add(field);
    if (field.has_initializer) {
      initial_values_.push_back(
          {&field, expression, group_.initial_static_fields.size() > statics});
    }
  }
}

Function& KernelClassLoader::NewFunction(int64_t offset, int64_t source, int64_t position,
                                         int64_t end_position) {
  Function& function = group_.heap.New<Function>();
  function.patch_slot = -1;
  // The offset sits above the lowest bit, which stays 0: 300 is stored as 600.
  function.declaration.word = static_cast<uint32_t>(offset << 1);
  function.owner = klass_.value();
  function.script = ScriptAt(source);
  function.position = static_cast<int32_t>(position);
  function.end_position = static_cast<int32_t>(end_position);
  // Calls end there, for nothing can compile it.
  function.code = InterpreterGroup::Of(group_).lazy_compile->value();
  // Types read from here on belong to this function and may name its type parameters. Callers set
  // the member back to null when they are done.
  active_.member = &function;
  return function;
}

void KernelClassLoader::ReadConstructors(ClassMembers& members) {
  for (uint32_t left = reader_.ReadCount(); left > 0; --left) {
    const int64_t offset = reader_.offset();
    ConstructorHelper node(reader_);
    node.ReadUntilExcluding(ConstructorNode::kAnnotations);
    Function& function =
        NewFunction(offset, node[ConstructorNode::kSource], node[ConstructorNode::kPosition],
                    node[ConstructorNode::kEndPosition]);
    function.kind = FunctionKind::kConstructor;
    function.is_const = node[ConstructorNode::kFlags] & kConstConstructor;
    function.is_external = node[ConstructorNode::kFlags] & kExternalConstructor;
    function.name = names_.DartFactoryName(node[ConstructorNode::kReference]);
    function.annotations = ReadVMAnnotations();
    FunctionNodeHelper signature(reader_);
    types_.BuildSignature(function, signature);
    // Constructors are read one after another without offsets, so both helpers must run to their
    // ends for the cursor to reach the next node. SetNext tells the outer one that annotations and
    // function have been read already.
    signature.Finish();
    node.SetNext(ConstructorNode::kInitializers);
    node.Finish();
    members.Add(function);
  }
  active_.member = nullptr;
}

void KernelClassLoader::ReadProcedure(ClassMembers& members) {
  const int64_t offset = reader_.offset();
  ProcedureHelper node(reader_);
  node.ReadUntilExcluding(ProcedureNode::kAnnotations);
  const int64_t bits = node[ProcedureNode::kFlags];
  const int64_t kind = node[ProcedureNode::kKind];
  Function& function =
      NewFunction(offset, node[ProcedureNode::kSource], node[ProcedureNode::kPosition],
                  node[ProcedureNode::kEndPosition]);
  // Methods and operators are both regular. A factory shares its kind with constructors, and
  // is_static below tells the two apart.
  function.kind = kind == kGetter    ? FunctionKind::kGetter
                  : kind == kSetter  ? FunctionKind::kSetter
                  : kind == kFactory ? FunctionKind::kConstructor
                                     : FunctionKind::kRegular;
  function.is_static = bits & kStaticProcedure || kind == kFactory;
  function.is_abstract = bits & kAbstractProcedure;
  function.is_external = bits & kExternalProcedure;
  function.is_const = bits & kConstProcedure;
  function.reload_mark = is_force_patchable_ || patched_.GetNextMetadataPayloadOffset(offset) >= 0;
  function.name = names_.DartProcedureName(node[ProcedureNode::kReference]);
  function.annotations = ReadVMAnnotations();
  if (!function.annotations.IsNull()) {
    for (Value annotation : ElementsOf(function.annotations)) {
      const Pragma& pragma = To<Pragma>(annotation);
      if (ToText(pragma.name, group_.classes) != "vm:external-name") continue;
      // The library's resolver knows its code.
      if (!As<String>(pragma.options)) reader_.ReportError("The name of a native isn't a string.");
      function.native_name = pragma.options;
      // Takes back the lazy_compile code that NewFunction put in, so that the function doesn't
      // look as if it had code.
      function.code = {};
    }
  }
  node.SetNext(ProcedureNode::kStubTarget);
  node.ReadUntilExcluding(ProcedureNode::kFunction);
  FunctionNodeHelper signature(reader_);
  types_.BuildSignature(function, signature);  // and what is behind it nobody needs
  members.Add(function);
  active_.member = nullptr;
}

ParameterCovariance ReadParameterCovariance(IsolateGroup& group, Function& function) {
  enum Flag : int64_t { kGenericCovariantImpl = 0x10, kCovariant = 0x80 };  // of a variable
  KernelProgramInfo& info = InfoOf(function);
  if (function.declaration.is_in_bytecode()) {
    return BytecodeReaderHelper(group, info).ReadParameterCovariance(function);
  }
  const TranslationHelper names(group, info);
  const int64_t offset = function.declaration.offset();
  // The tag is read to learn what kind of node the declaration points at; then the cursor goes
  // back, for the helpers start at the tag themselves.
  KernelReaderHelper reader(names, info.kernel_binary, offset);
  const int tag = reader.ReadTag();
  reader.set_offset(offset);
  if (tag == kProcedure) {
    ProcedureHelper(reader).ReadUntilExcluding(ProcedureNode::kFunction);
  } else if (tag == kConstructor) {
    ConstructorHelper(reader).ReadUntilExcluding(ConstructorNode::kFunction);
  } else if (tag != kFunctionNode) {
    reader.ReportUnexpectedTag("a procedure, a constructor or a function node", tag);
  }
  FunctionNodeHelper(reader).ReadUntilExcluding(FunctionNode::kPositionalParameters);
  // A receiver comes first.
  ParameterCovariance covariance{std::vector<bool>(function.has_receiver()),
                                 std::vector<bool>(function.has_receiver())};
  for (int lists = 2; lists > 0; --lists) {  // positional and named ones
    for (uint32_t left = reader.ReadCount(); left > 0; --left) {
      VariableDeclarationHelper variable(reader);
      // Reads the whole variable, which fills in the flags used below and brings the cursor to the
      // next one.
      variable.Finish();
      covariance.covariant.push_back(variable[VariableNode::kFlags] & kCovariant);
      covariance.generic_covariant_impl.push_back(variable[VariableNode::kFlags] &
                                                  kGenericCovariantImpl);
    }
  }
  return covariance;
}

// ---- Constants ------------------------------------------------------------------------------

Value KernelClassLoader::ReadExpression() {
  int payload = 0;
  const int tag = reader_.ReadTag(&payload);
  if (tag == kConstantExpression) {
    reader_.ReadPosition();
    return constants_.ReadConstant(reader_.ReadUInt());
  }
  if (!IsIntegerLiteral(tag)) reader_.ReportUnexpectedTag("expression", tag);
  return NewInteger(reader_.ReadIntegerLiteral(tag, payload));
}

void KernelClassLoader::ReadInitialValues() {
  for (const auto& [field, offset, is_new_static] : initial_values_) {
    reader_.set_offset(offset);
    field->initial_value = ReadExpression();
    // Instance fields stop here as well, since they have no static slot to fill.
    if (!is_new_static) continue;
    group_.initial_static_fields[field->index] = field->initial_value;
    // Isolates have static fields of their own, so a new slot needs its value in those that
    // already run, not just in the group's initial ones.
    for (const auto& isolate : group_.isolates()) {
      isolate->static_fields[field->index] = field->initial_value;
    }
  }
  ClassFinalizer::LayOut(group_, klass_);  // instances start with these values
}

// Others may have options that nothing here could read.
Value KernelClassLoader::ReadVMAnnotations() {
  static constexpr const char* kKnown[] = {"vm:external-name", "vm:invisible",
                                           "vm:isolate-unsendable", "vm:migration-guide"};
  std::vector<Value> pragmas;
  for (uint32_t left = reader_.ReadCount(); left > 0; --left) {
    const int tag = reader_.ReadTag();
    if (tag != kConstantExpression) {
      reader_.ReportError(std::string("Not a constant expression: unexpected kernel tag ") +
                          TagName(tag) + " (" + std::to_string(tag) + ")");
    }
    reader_.ReadPosition();
    const int64_t constant = reader_.ReadUInt();
    const int64_t name = constants_.PragmaName(constant);
    const auto is_name = [&](const char* text) { return constants_.IsStringConstant(name, text); };
    if (name >= 0 && std::ranges::any_of(kKnown, is_name)) {
      pragmas.push_back(constants_.ReadConstant(constant));
    }
  }
  // Null rather than an empty list when nothing known was found; ReadProcedure tests for that
  // before it goes through the elements.
  return pragmas.empty() ? Value() : NewArrayOf(group_.heap, pragmas).value();
}

}  // namespace vm::kernel
