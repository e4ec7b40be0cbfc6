// Types as objects: making them, testing values against them, writing them as text.
//
// Equal types of a group are the same object. An instance of a generic class has one vector of type
// arguments with those of its superclasses first, its own behind them; a class's type parameter is
// an index in it. Null stands for a vector of which every type is `dynamic`.
#pragma once

#include <span>
#include <string>

#include "engine/vm/isolate.h"

namespace vm {

// ---- Making types ---------------------------------------------------------------------------

TypeObject& SimpleType(IsolateGroup& group, TypeKind kind);  // dynamic, void, Never, Null
// `arguments` are the class's own, or null.
TypeObject& ClassType(IsolateGroup& group, Class& klass, Value arguments, bool nullable);
// `klass` is null for a type parameter of a function.
TypeObject& TypeParameterType(IsolateGroup& group, Value klass, int32_t index, bool nullable);
TypeObject& RecordType(IsolateGroup& group, Value field_types, Value shape, bool nullable);

struct FunctionTypeParts {
  uint16_t required = 0;  // positional parameters
  uint16_t optional = 0;
  Value parameter_types = {};  // TypeArguments, or null
  Value names = {};  // an Array: of each named parameter its name and whether it is required
  Value result = {};
  Value bounds = {};  // of its own type parameters
  int32_t outer_type_parameters = 0;
  bool nullable = false;
};
TypeObject& FunctionType(IsolateGroup& group, const FunctionTypeParts& parts);

TypeObject& WithNullability(IsolateGroup& group, TypeObject& type, bool nullable);
// Never null, unlike a vector in an instance.
Value NewTypeArguments(IsolateGroup& group, std::span<const Value> types);

// What a record looks like: the number of its fields, then the names of the last ones.
Value RecordShape(IsolateGroup& group, int64_t fields, std::span<const Value> names);

// ---- Type arguments -------------------------------------------------------------------------

// With everything that isn't told by the vectors replaced.
TypeObject& Instantiate(IsolateGroup& group, TypeObject& type, Value class_arguments,
                        Value function_arguments);
Value InstantiateArguments(IsolateGroup& group, Value arguments, Value class_arguments,
                           Value function_arguments);
// The vector of an instance whose class has these arguments of its own.
Value InstanceTypeArguments(IsolateGroup& group, Class& klass, Value own_arguments);
Value TypeArgumentsOf(const IsolateGroup& group, Value instance);
// The type at an index of a vector, which may be null.
TypeObject& TypeArgumentAt(IsolateGroup& group, Value arguments, int64_t index);

// ---- Tests ----------------------------------------------------------------------------------

// Whether every value passes, null as well.
bool IsTopType(const TypeObject& type);
bool IsSubtype(IsolateGroup& group, TypeObject& type, TypeObject& other);
TypeObject& TypeOf(IsolateGroup& group, Value value);
bool IsInstanceOf(IsolateGroup& group, Value value, TypeObject& type, Value class_arguments = {},
                  Value function_arguments = {});

std::string TypeText(TypeObject& type);  // "Map<String, int?>"

}  // namespace vm
