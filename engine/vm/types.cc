/*
 * Builds the types of the running program, fills in their type parameters, tests values and types
 * against them and writes them as text. The makers fill a fresh TypeObject and pass it through
 * Canonical, which returns one shared object for equal types; that is why types, shapes and bounds
 * can be compared by identity and must not be changed afterwards. Instantiate rebuilds a type
 * through the same makers. IsInstanceOf decides from the value's class where it can and otherwise
 * compares TypeOf the value through IsSubtype. Type argument vectors hold the superclasses'
 * arguments first and the class's own last.
 */
#include "engine/vm/types.h"

#include <algorithm>
#include <climits>

#include "engine/vm/exceptions.h"
#include "engine/vm/resolver.h"
#include "engine/vm/vm_entry.h"

namespace vm {
namespace {

constexpr uint64_t kLargestWeight = 60000;  // an object's header tells its size up to there

// Null stands for absent parts and weighs nothing. A vector weighs as much as its types together.
uint64_t WeightOf(Value types) {
  if (auto* arguments = As<TypeArguments>(types)) return arguments->weight;
  return types.IsNull() ? 0 : To<TypeObject>(types).weight;
}

bool IsInstantiated(Value types) {
  if (auto* arguments = As<TypeArguments>(types)) return arguments->is_instantiated;
  return types.IsNull() || To<TypeObject>(types).is_instantiated;
}

void CheckWeight(uint64_t weight) {
  if (weight > kLargestWeight) RaiseCompilationError("A type is made of too many others.");
}

TypeObject& NewType(IsolateGroup& group, TypeKind kind, bool nullable) {
  TypeObject& type = group.heap.New<TypeObject>();
  type.kind = kind;
  type.nullable = nullable;
  return type;
}

// Derives the fields that depend on the parts and returns the shared object, so callers must go on
// with the result and not with what they passed in. A part counts as often as it occurs: int
// weighs 1, List<int> 2, Map<int, List<int>> 1 + 1 + 2 = 4. A pair type nested in both its
// arguments weighs 1, 3, 7 and so on, and the limit stops it at 65535 although its objects are
// shared.
TypeObject& Canonical(IsolateGroup& group, TypeObject& type) {
  const uint64_t weight =
      1 + WeightOf(type.arguments) + WeightOf(type.result) + WeightOf(type.bounds);
  CheckWeight(weight);
  type.weight = static_cast<uint32_t>(weight);
  // A function type with an index above 0 still numbers its own parameters behind those around it,
  // so it needs a pass through Instantiate even if it mentions none of them.
  type.is_instantiated = type.kind != TypeKind::kTypeParameter && IsInstantiated(type.arguments) &&
                         IsInstantiated(type.result) && IsInstantiated(type.bounds) &&
                         type.index == 0;
  return static_cast<TypeObject&>(group.canonical.Canonicalize(type));
}

// Gives an empty span for null, which stands for arguments that are all dynamic. Callers have to
// treat a missing entry as dynamic.
std::span<Value> TypesOf(Value arguments) {
  auto* types = As<TypeArguments>(arguments);
  return types ? std::span(types->types(), types->length) : std::span<Value>();
}

bool IsClass(const TypeObject& type, ClassId id) {
  return type.kind == TypeKind::kClass && To<Class>(type.klass).id == id;
}

}  // namespace

// ---- Making types ---------------------------------------------------------------------------

TypeObject& SimpleType(IsolateGroup& group, TypeKind kind) {
  // Never is the one simple kind that has no room for null.
  return Canonical(group, NewType(group, kind, kind != TypeKind::kNever));
}

TypeObject& ClassType(IsolateGroup& group, Class& klass, Value arguments, bool nullable) {
  const auto types = TypesOf(arguments);
  // List<dynamic> and a bare List must become the same object, so arguments that are all dynamic
  // are dropped. This also holds for an empty vector. The tests below rely on it when they take
  // null arguments to match anything.
  const bool all_dynamic = std::ranges::all_of(
      types, [](Value type) { return To<TypeObject>(type).kind == TypeKind::kDynamic; });
  TypeObject& type = NewType(group, TypeKind::kClass, nullable);
  type.klass = klass.value();
  type.arguments = all_dynamic ? Value() : arguments;
  return Canonical(group, type);
}

// A null klass marks a parameter of a function; otherwise the index counts among the own
// parameters of that class.
TypeObject& TypeParameterType(IsolateGroup& group, Value klass, int32_t index, bool nullable) {
  TypeObject& type = NewType(group, TypeKind::kTypeParameter, nullable);
  type.klass = klass;
  type.index = index;
  return Canonical(group, type);
}

TypeObject& RecordType(IsolateGroup& group, Value field_types, Value shape, bool nullable) {
  TypeObject& type = NewType(group, TypeKind::kRecord, nullable);
  type.arguments = field_types;
  type.names = shape;
  return Canonical(group, type);
}

TypeObject& FunctionType(IsolateGroup& group, const FunctionTypeParts& parts) {
  TypeObject& type = NewType(group, TypeKind::kFunction, parts.nullable);
  type.required = parts.required;
  type.optional = parts.optional;
  type.arguments = parts.parameter_types;
  type.names = parts.names;
  type.result = parts.result;
  type.bounds = parts.bounds;
  // The index says where the function's own parameters start to count. Without bounds it has none,
  // and any other number than 0 would keep equal types apart.
  type.index = parts.bounds.IsNull() ? 0 : parts.outer_type_parameters;
  return Canonical(group, type);
}

TypeObject& WithNullability(IsolateGroup& group, TypeObject& type, bool nullable) {
  if (type.nullable == nullable) return type;
  switch (type.kind) {
    case TypeKind::kDynamic:
    case TypeKind::kVoid:
    case TypeKind::kNull:
      return type;
    // Nothing but null is left in a nullable Never. The kinds above include null already, so they
    // stay as they are.
    case TypeKind::kNever:
      return SimpleType(group, TypeKind::kNull);
    default:
      break;
  }
  // The type is shared by all who use it, so the change goes into a copy, which then gets its own
  // canonical object.
  TypeObject& copy = group.heap.New<TypeObject>();
  copy = type;
  copy.nullable = nullable;
  return Canonical(group, copy);
}

Value NewTypeArguments(IsolateGroup& group, std::span<const Value> types) {
  uint64_t weight = 0;
  for (Value type : types) weight += WeightOf(type);
  // The count is held to the limit as well, since it sets the object's size. Both are checked
  // before anything is allocated.
  CheckWeight(std::max(weight, types.size()));
  TypeArguments& arguments = group.heap.New<TypeArguments>(types.size_bytes());
  arguments.length = static_cast<int32_t>(types.size());
  arguments.weight = weight;
  arguments.is_instantiated = std::ranges::all_of(types, IsInstantiated);
  std::ranges::copy(types, arguments.types());
  return group.canonical.Canonicalize(arguments).value();
}

// The first entry counts all fields, the named ones included, and the names follow: (1, name: "x")
// has the shape [2, name]. Records of the same form share one shape, so comparing shapes is
// comparing references.
Value RecordShape(IsolateGroup& group, int64_t fields, std::span<const Value> names) {
  Array& shape = group.heap.NewArray(1 + names.size());
  shape.data()[0] = SmallInteger(fields);
  std::ranges::copy(names, shape.data() + 1);
  return group.canonical.Canonicalize(shape).value();
}

// ---- Type arguments -------------------------------------------------------------------------

TypeObject& TypeArgumentAt(IsolateGroup& group, Value arguments, int64_t index) {
  // An index outside the vector gives dynamic, which also covers a null vector.
  const auto types = TypesOf(arguments);
  return index >= 0 && index < static_cast<int64_t>(types.size())
             ? To<TypeObject>(types[index])
             : SimpleType(group, TypeKind::kDynamic);
}

namespace {

// Replaces type parameters. Those from `own_parameters` on belong to a function type inside.
class Instantiation {
 public:
  Instantiation(IsolateGroup& group, Value class_arguments, Value function_arguments)
      : group_(group), class_arguments_(class_arguments), function_arguments_(function_arguments) {}

  // Returns the same vector if it has no type parameters, so nothing is allocated for the common
  // case of finished types.
  Value OfArguments(Value arguments, int32_t own_parameters) {
    if (IsInstantiated(arguments)) return arguments;
    std::vector<Value> types;
    for (Value type : TypesOf(arguments)) {
      types.push_back(Of(To<TypeObject>(type), own_parameters).value());
    }
    return NewTypeArguments(group_, types);
  }

  TypeObject& Of(TypeObject& type, int32_t own_parameters) {
    if (type.is_instantiated) return type;
    CheckNativeStack();
    switch (type.kind) {
      case TypeKind::kTypeParameter:
        return OfParameter(type, own_parameters);
      case TypeKind::kClass:
        return ClassType(group_, To<Class>(type.klass), OfArguments(type.arguments, own_parameters),
                         type.nullable);
      case TypeKind::kRecord:
        return RecordType(group_, OfArguments(type.arguments, own_parameters), type.names,
                          type.nullable);
      default:
        break;
    }
    // A generic function's own parameters aren't replaced but move down by the number of outer
    // ones that vanish. In <X1>(X0, X1) => X1 with index 1 and int for X0, own_parameters becomes
    // 1: X0 turns into int, X1 into X0 and the index into 0, which gives <X0>(int, X0) => X0. The
    // minimum keeps the start of the outermost generic function for those nested in it. Without
    // bounds the difference passed as the index is ignored by FunctionType.
    if (!type.bounds.IsNull()) own_parameters = std::min(own_parameters, type.index);
    return FunctionType(
        group_,
        {type.required, type.optional, OfArguments(type.arguments, own_parameters), type.names,
         Of(To<TypeObject>(type.result), own_parameters).value(),
         OfArguments(type.bounds, own_parameters), type.index - own_parameters, type.nullable});
  }

 private:
  TypeObject& OfParameter(TypeObject& type, int32_t own_parameters) {
    const bool of_class = !type.klass.IsNull();
    if (!of_class && type.index >= own_parameters) {
      return TypeParameterType(group_, Value(), type.index - own_parameters, type.nullable);
    }
    TypeObject& argument =
        of_class ? TypeArgumentAt(group_, class_arguments_, PlaceOf(To<Class>(type.klass), type))
                 : TypeArgumentAt(group_, function_arguments_, type.index);
    // Nullability is added but not taken away: T? with int gives int?, and T with int? stays int?.
    return type.nullable ? WithNullability(group_, argument, true) : argument;
  }

  // Behind those of the superclasses, which a factory doesn't get.
  int64_t PlaceOf(const Class& klass, const TypeObject& parameter) const {
    // With three type arguments of which one is its own, a class finds T0 at 0 + 2 in a full
    // vector and at 0 in a factory's vector of one. A vector may be longer than the class needs
    // when it comes from a subclass, so the test isn't for equality.
    const bool has_all = TypesOf(class_arguments_).size() >= klass.type_argument_count;
    const int64_t inherited = klass.type_argument_count - klass.own_type_parameters;
    return parameter.index + (has_all ? inherited : 0);
  }

  IsolateGroup& group_;
  const Value class_arguments_;
  const Value function_arguments_;
};

}  // namespace

TypeObject& Instantiate(IsolateGroup& group, TypeObject& type, Value class_arguments,
                        Value function_arguments) {
  // INT_MAX says that no generic function type has been entered yet, so function parameters of any
  // number are replaced.
  return Instantiation(group, class_arguments, function_arguments).Of(type, INT_MAX);
}

Value InstantiateArguments(IsolateGroup& group, Value arguments, Value class_arguments,
                           Value function_arguments) {
  return Instantiation(group, class_arguments, function_arguments).OfArguments(arguments, INT_MAX);
}

// Makes the full vector that an instance carries. For B<T> extends A<List<T>>, B<int> starts as
// [dynamic, int]; the supertype's argument becomes List<int>, and the result is [List<int>, int].
// Its front is the vector of A, so code of the superclass finds its arguments in the same places.
Value InstanceTypeArguments(IsolateGroup& group, Class& klass, Value own_arguments) {
  if (klass.type_argument_count == 0) return {};
  CheckNativeStack();
  const size_t inherited = klass.type_argument_count - klass.own_type_parameters;
  if (inherited == 0 || klass.super_type.IsNull()) return own_arguments;

  std::vector<Value> vector(klass.type_argument_count,
                            SimpleType(group, TypeKind::kDynamic).value());
  const auto own = TypesOf(own_arguments);
  // The own arguments may be null or too few; the places left over stay dynamic. They have to be
  // in place before the supertype's arguments are instantiated from this vector.
  std::copy_n(own.begin(), std::min<size_t>(own.size(), klass.own_type_parameters),
              vector.begin() + inherited);
  // What the superclass gets may be made of the class's own.
  TypeObject& super_type = To<TypeObject>(klass.super_type);
  const Value super_arguments =
      InstantiateArguments(group, super_type.arguments, NewTypeArguments(group, vector), Value());
  const auto types =
      TypesOf(InstanceTypeArguments(group, To<Class>(klass.superclass), super_arguments));
  std::copy_n(types.begin(), std::min(types.size(), inherited), vector.begin());
  return NewTypeArguments(group, vector);
}

Value TypeArgumentsOf(const IsolateGroup& group, Value instance) {
  if (!instance.IsHeapObject()) return {};
  // 0 marks a class whose instances hold no type arguments.
  const uint16_t word = ClassOf(group, instance).type_arguments_word;
  return word == 0 ? Value() : ObjectAt(instance)->words()[word];
}

// ---- Tests ----------------------------------------------------------------------------------

bool IsTopType(const TypeObject& type) {
  const TypeObject* inner = &type;
  // FutureOr of a top type is a top type itself, so FutureOr<FutureOr<void>> is unwrapped down to
  // void. Without an argument it is FutureOr<dynamic>.
  while (IsClass(*inner, kFutureOrClass)) {
    const auto types = TypesOf(inner->arguments);
    if (types.empty()) return true;
    inner = &To<TypeObject>(types[0]);
  }
  return inner->kind == TypeKind::kDynamic || inner->kind == TypeKind::kVoid ||
         (inner->nullable && IsClass(*inner, kObjectClass));
}

namespace {

// FutureOr<int?> isn't marked nullable but takes null through its argument, hence the look inside.
bool AcceptsNull(const TypeObject& type) {
  if (type.nullable) return true;
  if (!IsClass(type, kFutureOrClass)) return false;
  const auto types = TypesOf(type.arguments);
  return types.empty() || AcceptsNull(To<TypeObject>(types[0]));
}

// The type arguments with which `klass` is a `target`: those of the target are the last of the
// first `target.type_argument_count`.
bool FindSupertype(IsolateGroup& group, Class& klass, Value vector, const Class& target,
                   Value& result) {
  CheckNativeStack();
  // The vector stays the same on the way up, because a superclass's arguments are its front part.
  // An interface has no such share and gets a vector of its own, made from the arguments that the
  // class declares for it.
  for (Class* level = &klass; level; level = As<Class>(level->superclass)) {
    if (level == &target) {
      result = vector;
      return true;
    }
    if (!level->interfaces.IsHeapObject()) continue;
    Array& interfaces = To<Array>(level->interfaces);
    for (int64_t i = 0; i < interfaces.length(); ++i) {
      TypeObject& type = To<TypeObject>(interfaces.data()[i]);
      Class& interface = To<Class>(type.klass);
      // Comes before the interface's superclass and argument counts are read below.
      CompleteClass(group, interface);
      const Value own = InstantiateArguments(group, type.arguments, vector, Value());
      if (FindSupertype(group, interface, InstanceTypeArguments(group, interface, own), target,
                        result)) {
        return true;
      }
    }
  }
  return false;
}

// Compares the arguments place by place, and each may be a subtype of the expected one. With B<T>
// extends A<List<T>>, testing B<int> against A<List<num>> finds [List<int>, int], starts at 1 - 1
// = 0 and compares List<int> with List<num>.
bool ArgumentsMatch(IsolateGroup& group, Class& klass, Value vector, const TypeObject& other) {
  Class& target = To<Class>(other.klass);
  Value found;
  if (!FindSupertype(group, klass, vector, target, found)) return false;
  if (other.arguments.IsNull()) return true;
  const size_t first = target.type_argument_count - target.own_type_parameters;
  const auto expected = TypesOf(other.arguments);
  for (size_t i = 0; i < expected.size(); ++i) {
    if (!IsSubtype(group, TypeArgumentAt(group, found, first + i), To<TypeObject>(expected[i]))) {
      return false;
    }
  }
  return true;
}

bool IsFunctionSubtype(IsolateGroup& group, const TypeObject& type, const TypeObject& other) {
  // The function may not require more than its callers pass and must take all that they may pass:
  // (int, [int]) => void fits (int) => void, since 1 <= 1 and 2 >= 1. The bounds have to be the
  // same object.
  if (type.bounds != other.bounds || type.required > other.required ||
      type.required + type.optional < other.required + other.optional) {
    return false;
  }
  const auto types = TypesOf(type.arguments);
  const auto other_types = TypesOf(other.arguments);
  // Parameters are compared the other way round, because callers pass what the other type
  // declares: (Object) => int fits (int) => Object.
  const auto takes = [&](size_t index, size_t other_index) {
    return IsSubtype(group, To<TypeObject>(other_types[other_index]), To<TypeObject>(types[index]));
  };
  const size_t positional = type.required + type.optional;
  const size_t other_positional = other.required + other.optional;
  for (size_t i = 0; i < other_positional; ++i) {
    if (!takes(i, i)) return false;
  }

  const auto names_of = [](const TypeObject& function) {
    auto* names = As<Array>(function.names);
    return names ? std::span(names->data(), names->length()) : std::span<Value>();
  };
  const auto names = names_of(type);
  const auto other_names = names_of(other);
  size_t found = 0;
  // Names come in pairs with a flag for required, so the name at i has its type at i / 2 behind
  // the positional ones. A name that the other type lacks is acceptable if it's optional. The
  // count in found makes sure in the end that no name of the other type is left unmatched.
  for (size_t i = 0; i < names.size(); i += 2) {
    size_t j = 0;
    while (j < other_names.size() && other_names[j] != names[i]) j += 2;
    const bool required = names[i + 1] == Value::Boolean(true);
    if (j == other_names.size()) {
      if (required) return false;
      continue;
    }
    ++found;
    const bool other_required = other_names[j + 1] == Value::Boolean(true);
    if ((required && !other_required) || !takes(positional + i / 2, other_positional + j / 2)) {
      return false;
    }
  }
  return found == other_names.size() / 2 &&
         IsSubtype(group, To<TypeObject>(type.result), To<TypeObject>(other.result));
}

}  // namespace

bool IsSubtype(IsolateGroup& group, TypeObject& type, TypeObject& other) {
  // Equal types are one object, so this settles them without a walk.
  if (&type == &other || IsTopType(other)) return true;
  CheckNativeStack();
  if (type.kind == TypeKind::kNever) return true;
  if (type.kind == TypeKind::kDynamic || type.kind == TypeKind::kVoid) return false;
  if (type.kind == TypeKind::kNull) return AcceptsNull(other);
  // Settles null for all that follows, which is why the later steps can drop the nullability of
  // the type or ignore it.
  if (type.nullable && !AcceptsNull(other)) return false;

  // The left side has to be split before the right. For FutureOr<int> and FutureOr<num>, int and
  // Future<int> each find their match; splitting the right side first would ask whether the whole
  // FutureOr<int> fits num or Future<num>, and neither holds.
  if (IsClass(type, kFutureOrClass)) {
    TypeObject& inner = TypeArgumentAt(group, type.arguments, 0);
    return IsSubtype(group, inner, other) &&
           IsSubtype(group, ClassType(group, *group.classes[kFutureClass], type.arguments, false),
                     other);
  }
  if (IsClass(other, kFutureOrClass)) {
    return IsSubtype(group, WithNullability(group, type, false),
                     TypeArgumentAt(group, other.arguments, 0)) ||
           IsSubtype(group, WithNullability(group, type, false),
                     ClassType(group, *group.classes[kFutureClass], other.arguments, false));
  }
  if (IsClass(other, kObjectClass)) return true;
  // Two mentions of the same parameter can still be different objects if just one is nullable, so
  // the parts are compared.
  if (type.kind == TypeKind::kTypeParameter || other.kind == TypeKind::kTypeParameter) {
    return type.kind == other.kind && type.klass == other.klass && type.index == other.index;
  }
  switch (type.kind) {
    case TypeKind::kFunction:
      return other.kind == TypeKind::kFunction ? IsFunctionSubtype(group, type, other)
                                               : IsClass(other, kClosureClass);
    case TypeKind::kRecord: {
      if (other.kind != TypeKind::kRecord) return IsClass(other, kRecordClass);
      const auto types = TypesOf(type.arguments);
      const auto other_types = TypesOf(other.arguments);
      // Equal shapes are one object. With the same names and count, the fields are then compared
      // pair by pair.
      return type.names == other.names &&
             std::ranges::equal(types, other_types, [&](Value field, Value other_field) {
               return IsSubtype(group, To<TypeObject>(field), To<TypeObject>(other_field));
             });
    }
    default:
      break;
  }
  if (other.kind != TypeKind::kClass) return false;
  Class& klass = To<Class>(type.klass);
  CompleteClass(group, klass);
  CompleteClass(group, To<Class>(other.klass));
  return ArgumentsMatch(group, klass, InstanceTypeArguments(group, klass, type.arguments), other);
}

TypeObject& TypeOf(IsolateGroup& group, Value value) {
  if (value.IsNull() || value.IsAbsent()) return SimpleType(group, TypeKind::kNull);
  if (auto* closure = As<Closure>(value)) {
    TypeObject& signature = To<TypeObject>(To<Function>(closure->function).signature);
    const Value instance = closure->bound.IsAbsent() ? Value() : closure->bound;
    // Type arguments stored in the closure come first; without them, those of the bound instance
    // stand in. An absent instance has become null above and yields none.
    const Value class_arguments = closure->instantiator_type_arguments.IsNull()
                                      ? TypeArgumentsOf(group, instance)
                                      : closure->instantiator_type_arguments;
    return Instantiate(group, signature, class_arguments, closure->function_type_arguments);
  }
  // A record's type is made from the present values of its fields, so (1, true) gives (int, bool).
  // Records can hold records, hence the stack check.
  if (auto* record = As<Record>(value)) {
    CheckNativeStack();
    const int64_t count = IntegerOf(To<Array>(record->shape).data()[0]);
    std::vector<Value> types;
    for (int64_t i = 0; i < count; ++i) {
      types.push_back(TypeOf(group, record->fields()[i]).value());
    }
    return RecordType(group, NewTypeArguments(group, types), record->shape, false);
  }
  Class* klass = &ClassOf(group, value);
  // Programs see one type for both string forms and one for fixed and growable lists, so the class
  // that stands for both is used.
  if (klass->id == kTwoByteStringClass) klass = group.classes[kOneByteStringClass];
  if (klass->id == kGrowableListClass) klass = group.classes[kArrayClass];
  const auto vector = TypesOf(TypeArgumentsOf(group, value));
  // A type names just the class's own arguments, which are the last: [List<int>, int] of a B<int>
  // gives [int]. A null vector leaves none to take.
  const size_t own = std::min<size_t>(klass->own_type_parameters, vector.size());
  return ClassType(group, *klass, own == 0 ? Value() : NewTypeArguments(group, vector.last(own)),
                   false);
}

bool IsInstanceOf(IsolateGroup& group, Value value, TypeObject& declared, Value class_arguments,
                  Value function_arguments) {
  if (declared.kind == TypeKind::kDynamic) return true;
  TypeObject& type = declared.is_instantiated
                         ? declared
                         : Instantiate(group, declared, class_arguments, function_arguments);
  if (value.IsNull()) return AcceptsNull(type) || IsTopType(type) || type.kind == TypeKind::kNull;
  Class& klass = ClassOf(group, value);
  if (type.kind == TypeKind::kClass) {
    // Without type arguments any vector matches, so the class alone can say yes. A no isn't final,
    // because the walk below also goes through the interfaces.
    if (type.arguments.IsNull() && IsSubclass(&klass, To<Class>(type.klass))) return true;
    if (type.nullable && IsClass(type, kObjectClass)) return true;
    // Closures and records need a type made from the value, and FutureOr has to be split by
    // IsSubtype. Other values are tested with the vector they carry, without making a type for
    // them.
    const bool by_class =
        !Is<Closure>(klass.id) && !Is<Record>(klass.id) && !IsClass(type, kFutureOrClass);
    if (by_class) {
      CompleteClass(group, To<Class>(type.klass));
      return ArgumentsMatch(group, klass, TypeArgumentsOf(group, value), type);
    }
  }
  return IsSubtype(group, TypeOf(group, value), type);
}

// ---- Text -----------------------------------------------------------------------------------

namespace {

void Append(std::string& text, TypeObject& type);

void AppendAll(std::string& text, std::span<const Value> types) {
  for (const Value& type : types) {
    // Comparing addresses finds the first element, so the loop variable must be a reference.
    if (&type != types.data()) text += ", ";
    Append(text, To<TypeObject>(type));
  }
}

// Named parameters or fields: `names` has a name every `step` values.
void AppendNamed(std::string& text, std::span<const Value> types, std::span<const Value> names,
                 size_t step, bool behind_others) {
  // Functions use a step of 2, for a name and its required flag, and records a step of 1. Types
  // advance by one in both cases, so the type at i belongs to the name at step * i.
  if (names.empty()) return;
  text += behind_others ? ", {" : "{";
  for (size_t i = 0; i < types.size(); ++i) {
    if (i > 0) text += ", ";
    if (step == 2 && names[2 * i + 1] == Value::Boolean(true)) text += "required ";
    Append(text, To<TypeObject>(types[i]));
    text += ' ';
    text += MemberText(names[step * i]);
  }
  text += "}";
}

void AppendFunction(std::string& text, TypeObject& type) {
  const auto types = TypesOf(type.arguments);
  auto* names = As<Array>(type.names);
  if (!type.bounds.IsNull()) {
    text += "<";
    for (size_t i = 0; i < TypesOf(type.bounds).size(); ++i) {
      text += i > 0 ? ", X" : "X";
      // Numbered from the index, like the mentions inside: a function type behind one outer
      // parameter starts with <X1>. The bounds serve here just for their count.
      text += std::to_string(type.index + i);
    }
    text += ">";
  }
  text += "(";
  AppendAll(text, types.first(type.required));
  if (type.optional > 0) {
    text += type.required > 0 ? ", [" : "[";
    AppendAll(text, types.subspan(type.required, type.optional));
    text += "]";
  }
  const size_t positional = type.required + type.optional;
  if (names) {
    AppendNamed(text, types.subspan(positional), {names->data(), size_t(names->length())}, 2,
                positional > 0);
  }
  text += ") => ";
  Append(text, To<TypeObject>(type.result));
}

void Append(std::string& text, TypeObject& type) {
  CheckNativeStack();
  const auto types = TypesOf(type.arguments);
  switch (type.kind) {
    case TypeKind::kDynamic:
      text += "dynamic";
      return;
    case TypeKind::kVoid:
      text += "void";
      return;
    case TypeKind::kNever:
      text += "Never";
      return;
    case TypeKind::kNull:
      text += "Null";
      return;
    case TypeKind::kClass:
      text += MemberText(To<Class>(type.klass).name);
      if (!types.empty()) {
        text += "<";
        AppendAll(text, types);
        text += ">";
      }
      break;
    case TypeKind::kTypeParameter: {
      auto* owner = As<Class>(type.klass);
      text += owner ? 'T' : 'X';
      text += std::to_string(type.index);
      break;
    }
    case TypeKind::kFunction:
      AppendFunction(text, type);
      break;
    case TypeKind::kRecord: {
      Array& shape = To<Array>(type.names);
      // The shape starts with the field count, so one entry isn't a name. For (int, {String name})
      // the shape [2, name] gives one named field, and 2 - 1 = 1 positional one goes first.
      const size_t named = shape.length() - 1;
      text += "(";
      AppendAll(text, types.first(types.size() - named));
      AppendNamed(text, types.last(named), {shape.data() + 1, named}, 1, types.size() > named);
      text += ")";
      break;
    }
  }
  // The simple kinds have returned above; dynamic, void and Null are marked nullable and would
  // otherwise get a question mark.
  if (type.nullable) text += "?";
}

}  // namespace

std::string TypeText(TypeObject& type) {
  std::string text;
  Append(text, type);
  return text;
}

}  // namespace vm
