/*
 * Reads the types of a kernel from the reader's position and builds the group's type objects from
 * them. BuildType reads a tag and hands over to a builder, which comes back to BuildType for the
 * parts, so the order of reads has to match the kernel's layout even where a value is dropped.
 * References to type parameters are plain indices, resolved against the class, member and local
 * parameters in active_. BuildTypeParameters adds the local ones, and BuildFunctionType takes them
 * away again once its result is read. BuildSignature does the same work for a declared function
 * and stores the type in it.
 */
#include "engine_changes/runtime/vm/compiler/frontend/type_translator.h"

#include <algorithm>

#include "engine/vm/lib/list.h"
#include "engine/vm/resolver.h"
#include "engine/vm/vm_entry.h"
#include "engine_changes/runtime/vm/class_finalizer.h"

namespace vm::kernel {
namespace {

// Counts the names column, so a function without an array and one with an empty array both give 0.
int64_t TypeParametersOf(const Function& function) {
  auto* parameters = As<Array>(function.type_parameters);
  return parameters ? To<Array>(parameters->data()[TypeParameters::kNames]).length() : 0;
}

}  // namespace

TypeObject& TypeTranslator::BuildType() {
  // Types nest as deeply as the kernel says, and each level is another native call.
  CheckNativeStack();
  switch (const int tag = reader_.ReadTag()) {
    // An invalid type is taken as dynamic. Neither tag is followed by a nullability or other
    // operands, so nothing more is read.
    case kInvalidType:
    case kDynamicType:
      return SimpleType(group_, TypeKind::kDynamic);
    case kVoidType:
      return SimpleType(group_, TypeKind::kVoid);
    case kNullType:
      return SimpleType(group_, TypeKind::kNull);
    case kNeverType: {
      const bool nullable = ReadNullability();
      return WithNullability(group_, SimpleType(group_, TypeKind::kNever), nullable);
    }
    case kInterfaceType:
    case kSimpleInterfaceType:
      return BuildClassType(tag == kInterfaceType);
    case kFunctionType:
    case kSimpleFunctionType:
      return BuildFunctionType(tag == kSimpleFunctionType);
    case kTypeParameterType:
      return BuildTypeParameterType();
    case kIntersectionType: {
      // Only the first side is kept. The second must still be passed over, or the next read would
      // start in the middle of this type.
      TypeObject& type = BuildType();
      reader_.SkipDartType();
      return type;
    }
    case kRecordType:
      return BuildRecordType();
    case kExtensionType:
      // These three are read only to get past them. The nullability of the result is the one that
      // the representing type carries itself.
      reader_.ReadNullability();
      reader_.ReadReference();
      reader_.SkipListOfDartTypes();
      return BuildType();  // what represents it
    case kFutureOrType:
      return BuildFutureOr();
    default:
      reader_.ReportUnexpectedTag("type", tag);
  }
}

// ---- Classes --------------------------------------------------------------------------------

Value TypeTranslator::BuildTypeArguments() {
  std::vector<Value> types;
  for (uint32_t left = reader_.ReadCount(); left > 0; --left) types.push_back(BuildType().value());
  return NewTypeArguments(group_, types);
}

TypeObject& TypeTranslator::BuildClassType(bool with_arguments) {
  const bool nullable = ReadNullability();
  Class& klass = *reader_.names().LookupClassByKernelClass(reader_.ReadReference());
  const Value arguments = with_arguments ? BuildTypeArguments() : Value();
  const auto* vector = As<TypeArguments>(arguments);
  // -1 stands for a class mentioned without arguments, whether the tag has no list or the list is
  // empty. Two arguments are passed on as 2.
  ClassFinalizer::LoadMentioned(group_, klass, vector && vector->length > 0 ? vector->length : -1);
  return ClassType(group_, klass, arguments, nullable);
}

// A value or a future of it: where the value alone says as much, it stands alone.
TypeObject& TypeTranslator::BuildFutureOr() {
  const bool nullable = ReadNullability();
  TypeObject& type = BuildType();
  const bool is_object = type.kind == TypeKind::kClass && To<Class>(type.klass).id == kObjectClass;
  if (IsTopType(type)) return type;
  // FutureOr<Object> is just Object, and a question mark on either of the two makes the result
  // nullable.
  if (is_object) return WithNullability(group_, type, type.nullable || nullable);
  // Never has no values, so FutureOr<Never> leaves Future<Never>. For Null the value alone is
  // null, which gives a nullable Future<Null>. FutureOr<int> stays what it is.
  const bool is_future = type.kind == TypeKind::kNever || type.kind == TypeKind::kNull;
  const Value argument = type.value();
  return ClassType(group_, *group_.classes[is_future ? kFutureClass : kFutureOrClass],
                   NewTypeArguments(group_, {&argument, 1}),
                   nullable || type.kind == TypeKind::kNull);
}

// ---- Type parameters ------------------------------------------------------------------------

int32_t TypeTranslator::OuterTypeParameterCount() const {
  // The number of function type parameters already in scope, which is where a nested function type
  // starts numbering its own. A member with two inside one generic function type with one gives 3.
  // The parameters of the class aren't counted, as they are numbered apart.
  const int64_t of_member = active_.member && !in_constant_ ? TypeParametersOf(*active_.member) : 0;
  return static_cast<int32_t>(of_member + active_.local_type_parameters.size());
}

TypeObject& TypeTranslator::BuildTypeParameterType() {
  const bool nullable = ReadNullability();
  int64_t index = reader_.ReadUInt();
  // The kernel numbers the parameters in one row: those of the class, of the member, then the
  // local ones. Each group that the index passes is subtracted, so the order of the calls matters.
  // With two in the class and one in the member, index 3 becomes 1, then 0, and means the first
  // local one.
  const auto is_among = [&](int64_t count) {
    if (index < count) return true;
    index -= count;
    return false;
  };
  if (!in_constant_) {
    const Class* klass = active_.klass;
    const Function* member = active_.member;
    // A factory has the type parameters of its class once more.
    const bool is_factory =
        member && member->kind == FunctionKind::kConstructor && member->is_static;
    const int64_t of_class = klass ? klass->own_type_parameters : 0;
    // The second test runs on the index that the first has lowered. In a factory of a class with
    // two parameters, index 3 becomes 1 and so means the second parameter of the class.
    if (is_among(of_class) || (is_factory && is_among(of_class))) {
      return TypeParameterType(group_, klass->value(), static_cast<int32_t>(index), nullable);
    }
    if (member && is_among(TypeParametersOf(*member))) {
      // A null owner marks a parameter of a function. Its index counts from the member's first,
      // and the local ones are numbered on from there.
      return TypeParameterType(group_, Value(), static_cast<int32_t>(index), nullable);
    }
  }
  // In a constant the index arrives here unchanged, so it counts local parameters alone.
  if (!is_among(active_.local_type_parameters.size())) {
    const std::string where = active_.member  ? QualifiedName(*active_.member)
                              : active_.klass ? MemberText(active_.klass->name)
                                              : "a constant";
    reader_.ReportError("Unbound type parameter found in " + where +
                        ". Please tell the makers of the kernel.");
  }
  TypeObject& type = To<TypeObject>(active_.local_type_parameters[index]);
  // The stored type is the one that doesn't take null, so a nullable mention asks for its own
  // variant.
  return nullable ? WithNullability(group_, type, true) : type;
}

Value TypeTranslator::BuildTypeParameters(Value owner) {
  const uint32_t count = reader_.ReadCount();
  // The nodes are read twice from here: first for names and flags, then for bounds and defaults.
  // In T extends Comparable<T> the bound can be built only when T is already known.
  const int64_t start = reader_.offset();
  Array& names = group_.heap.NewArray(count);
  Array& parameter_flags = group_.heap.NewArray(count);
  for (uint32_t i = 0; i < count; ++i) {
    TypeParameterHelper node(reader_);
    node.Finish();
    const std::string name = reader_.names().StringAt(node[TypeParameterNode::kName]);
    const Library* library = active_.klass ? &To<Library>(active_.klass->library) : nullptr;
    // Without an active class there is no library, and a private name stays plain.
    names.data()[i] = reader_.names().ManglePrivateName(library, name);
    parameter_flags.data()[i] = SmallInteger(node[TypeParameterNode::kFlags]);
  }
  Array& parameters = group_.heap.NewArray(TypeParameters::kColumns);
  parameters.data()[TypeParameters::kNames] = names.value();
  parameters.data()[TypeParameters::kFlags] = parameter_flags.value();

  // A bound may mention them, and the class.
  const int32_t outer = OuterTypeParameterCount();
  // Mentions in the bounds are looked up through active_, not through this owner, so a class or
  // function has to be the active one already if its bounds mention its parameters.
  if (auto* klass = As<Class>(owner)) {
    klass->type_parameters = parameters.value();
    // BuildTypeParameterType measures the range of the class with this field. A count above 65535
    // is held there instead of wrapping around.
    klass->own_type_parameters = static_cast<uint16_t>(std::min<uint32_t>(count, UINT16_MAX));
  } else if (auto* function = As<Function>(owner)) {
    function->type_parameters = parameters.value();
  } else {
    // outer was taken before this loop because each push raises the count. With outer 2 and two
    // parameters, the indices are 2 and 3. They stay in the list on return, so that the caller can
    // read what mentions them and then remove them.
    for (uint32_t i = 0; i < count; ++i) {
      active_.local_type_parameters.push_back(
          TypeParameterType(group_, Value(), static_cast<int32_t>(outer + i), false).value());
    }
  }
  std::vector<Value> bounds;
  std::vector<Value> defaults;
  reader_.set_offset(start);
  for (uint32_t i = 0; i < count; ++i) {
    // Name and flags are passed over this time. The default ends the node, so after it the reader
    // stands at the next parameter.
    TypeParameterHelper(reader_).ReadUntilExcluding(TypeParameterNode::kBound);
    bounds.push_back(BuildType().value());
    defaults.push_back(BuildType().value());
  }
  // The owner holds this same array, so it gets the two last columns along with it.
  parameters.data()[TypeParameters::kBounds] = NewTypeArguments(group_, bounds);
  parameters.data()[TypeParameters::kDefaults] = NewTypeArguments(group_, defaults);
  return parameters.value();
}

// ---- Functions ------------------------------------------------------------------------------

void TypeTranslator::Signature::AddNamed(Value name, bool required, TypeObject& type) {
  // Names and flags alternate in one list, while the type goes behind those already there. The
  // positional types must therefore be added first: (int, {bool b}) gives the types int, bool and
  // the names b, false.
  names.insert(names.end(), {name, Value::Boolean(required)});
  types.push_back(type.value());
}

TypeObject& TypeTranslator::NewFunctionType(const Signature& signature, uint32_t required,
                                            TypeObject& result, Value type_parameters,
                                            int32_t outer, bool nullable) {
  constexpr size_t kMostParameters = 10000;
  // This must precede the narrowing below. It keeps positional minus required from wrapping and
  // both counts within 16 bits. Three positional parameters with two required leave one optional.
  if (required > signature.positional || signature.types.size() > kMostParameters) {
    reader_.ReportError("A function's parameters are counted wrongly.");
  }
  Value names;
  if (!signature.names.empty()) {
    names = group_.canonical.Canonicalize(NewArrayOf(group_.heap, signature.names)).value();
  }
  auto* parameters = As<Array>(type_parameters);
  // BuildTypeParameters returns an array even for no parameters, so a null test alone wouldn't
  // tell a generic function.
  const bool is_generic =
      parameters && To<Array>(parameters->data()[TypeParameters::kNames]).length() > 0;
  return FunctionType(group_,
                      {.required = static_cast<uint16_t>(required),
                       .optional = static_cast<uint16_t>(signature.positional - required),
                       .parameter_types = NewTypeArguments(group_, signature.types),
                       .names = names,
                       .result = result.value(),
                       .bounds = is_generic ? parameters->data()[TypeParameters::kBounds] : Value(),
                       .outer_type_parameters = outer,
                       .nullable = nullable});
}

// A receiver isn't among the parameters of a function type: calls bind it.
TypeObject& TypeTranslator::BuildFunctionType(bool is_simple) {
  const bool nullable = ReadNullability();
  // Both counts are taken before the type's own parameters are added: outer must leave them out,
  // and locals is the size to go back to.
  const int32_t outer = OuterTypeParameterCount();
  const size_t locals = active_.local_type_parameters.size();
  const Value type_parameters = is_simple ? Value() : BuildTypeParameters(Value());
  uint32_t required = 0;
  if (!is_simple) {
    required = reader_.ReadUInt();
    // The total isn't needed, since the positional and named lists each bring their own count.
    reader_.ReadUInt();  // all of them
  }
  Signature signature;
  signature.positional = reader_.ReadCount();
  // The simple form stores no such number: its parameters are all positional and required.
  if (is_simple) required = static_cast<uint32_t>(signature.positional);
  for (size_t i = 0; i < signature.positional; ++i) signature.types.push_back(BuildType().value());
  for (uint32_t left = is_simple ? 0 : reader_.ReadCount(); left > 0; --left) {
    const Value name = reader_.ReadStringReference();
    // The type is built in a statement of its own because the flag byte follows it in the kernel,
    // and the order in which arguments of a call are evaluated isn't fixed.
    TypeObject& type = BuildType();
    signature.AddNamed(name, reader_.ReadByte() & 1, type);
  }
  TypeObject& result = BuildType();
  // Not before the result is built, which may mention the type's own parameters too.
  active_.local_type_parameters.resize(locals);
  return NewFunctionType(signature, required, result, type_parameters, outer, nullable);
}

void TypeTranslator::BuildSignature(Function& function, FunctionNodeHelper& node) {
  constexpr int64_t kRequired = 1 << 6;  // of a variable's flags
  node.ReadUntilExcluding(FunctionNode::kTypeParameters);
  const Value type_parameters = BuildTypeParameters(function.value());
  // An empty array is dropped from the function, so that null means not generic.
  if (TypeParametersOf(function) == 0) function.type_parameters = Value();
  // The type parameters were read without the node's help, so it has to be told where the reader
  // now stands.
  node.SetNext(FunctionNode::kParameterCount);
  node.ReadUntilExcluding(FunctionNode::kPositionalParameters);

  Signature signature;
  // The positional list comes first and the named one second, both of the same nodes, which is
  // also the order that AddNamed needs.
  for (const bool is_named : {false, true}) {
    for (uint32_t left = reader_.ReadCount(); left > 0; --left) {
      VariableDeclarationHelper variable(reader_);
      variable.ReadUntilExcluding(VariableNode::kType);
      TypeObject& type = BuildType();
      if (is_named) {
        const std::string name = reader_.names().StringAt(variable[VariableNode::kName]);
        signature.AddNamed(reader_.names().ManglePrivateName(nullptr, name),
                           variable[VariableNode::kFlags] & kRequired, type);
      } else {
        signature.types.push_back(type.value());
        ++signature.positional;
      }
      // BuildType has consumed the type, so the node goes on at the initializer, and finishing it
      // brings the reader to the next variable.
      variable.SetNext(VariableNode::kInitializer);
      variable.Finish();
    }
  }
  TypeObject& result = BuildType();
  // The node is left here unfinished, and its owner can read on from this field.
  node.SetNext(FunctionNode::kFutureValueType);
  // A declared function's own parameters are numbered from 0, hence no outer ones.
  function.signature =
      NewFunctionType(signature, static_cast<uint32_t>(node[FunctionNode::kRequiredCount]), result,
                      type_parameters, 0, false)
          .value();
}

// ---- Records --------------------------------------------------------------------------------

TypeObject& TypeTranslator::BuildRecordType() {
  const bool nullable = ReadNullability();
  std::vector<Value> types;
  std::vector<Value> names;
  for (uint32_t left = reader_.ReadCount(); left > 0; --left) types.push_back(BuildType().value());
  for (uint32_t left = reader_.ReadCount(); left > 0; --left) {
    names.push_back(reader_.ReadStringReference());
    types.push_back(BuildType().value());
    // A named field ends with a byte that isn't used but has to be passed.
    reader_.ReadByte();
  }
  // Positional types come first and named ones last, and the shape is given the total. (int,
  // {String a}) has two types and one name.
  return RecordType(group_, NewTypeArguments(group_, types),
                    RecordShape(group_, types.size(), names), nullable);
}

}  // namespace vm::kernel
