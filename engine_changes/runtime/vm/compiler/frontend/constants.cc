#include "engine_changes/runtime/vm/compiler/frontend/constants.h"

#include <algorithm>

#include "engine/vm/exceptions.h"
#include "engine/vm/lib/map.h"
#include "engine/vm/resolver.h"
#include "engine/vm/types.h"

namespace vm::kernel {
namespace {

Value Canonical(IsolateGroup& group, HeapObject& object) {
  return group.canonical.Canonicalize(object).value();
}

}  // namespace

Value ConstantInteger(IsolateGroup& group, int64_t number) {
  const Value integer = NewInteger(number);
  return integer.IsSmallInteger() ? integer : Canonical(group, *ObjectAt(integer));
}

Value ConstantDouble(IsolateGroup& group, double number) {
  return Canonical(group, *ObjectAt(NewDouble(number)));
}

Value ConstantSymbol(IsolateGroup& group, Value name) {
  Symbol& symbol = group.heap.New<Symbol>();
  symbol.name = name;
  return Canonical(group, symbol);
}

Value ConstantCollection(IsolateGroup& group, ClassId id, std::initializer_list<Value> types,
                         std::span<const Value> elements) {
  for (Value type : types) {
    if (!As<TypeObject>(type)) {
      RaiseCompilationError("The type of a constant's element isn't a type.");
    }
  }
  const Value type_arguments = NewTypeArguments(group, {types.begin(), types.size()});
  if (id != kArrayClass) return NewConstantCollection(group, id, type_arguments, elements);
  Array& list = group.heap.NewArray(elements.size());
  list.type_arguments = type_arguments;
  std::ranges::copy(elements, list.data());
  HeapObject& constant = group.canonical.Canonicalize(list);
  constant.flags |= HeapObject::kImmutable;
  return constant.value();
}

Value ConstantRecord(IsolateGroup& group, std::span<const Value> fields,
                     std::span<const Value> names) {
  Record& record = group.heap.New<Record>(fields.size() * sizeof(Value));
  if (record.size_words == 0) RaiseCompilationError("A record has too many fields.");
  record.shape = RecordShape(group, fields.size(), names);
  std::ranges::copy(fields, record.fields());
  return Canonical(group, record);
}

Value ConstantInstance(IsolateGroup& group, Class& klass, Value own_type_arguments,
                       const ConstantFields& fields) {
  CompleteClass(group, klass);
  if (klass.instance_words == 0 || klass.stands_for_objects) {
    RaiseCompilationError("There are no constant instances of " +
                          ToText(klass.value(), group.classes) + ".");
  }
  HeapObject& instance = NewInstance(group, klass);
  if (klass.type_arguments_word != 0) {
    instance.words()[klass.type_arguments_word] =
        InstanceTypeArguments(group, klass, own_type_arguments);
  }
  for (const auto& [field, value] : fields) {
    if (field->is_static) RaiseCompilationError("A constant instance has no static fields.");
    InstanceWord(group, *field, instance.value()) = value;
  }
  return Canonical(group, instance);
}

Value ConstantFunction(IsolateGroup& group, Function& function) {
  return Canonical(group, NewClosure(group, function, Value::Absent()));
}

Value ConstantInstantiation(IsolateGroup& group, const Closure& generic, Value type_arguments) {
  Closure& closure = group.heap.New<Closure>();
  closure.function = generic.function;
  // Code of closures expects the closure itself.
  closure.bound = generic.bound == generic.value() ? closure.value() : generic.bound;
  closure.context = generic.context;
  closure.instantiator_type_arguments = generic.instantiator_type_arguments;
  closure.function_type_arguments = generic.function_type_arguments;
  closure.delayed_type_arguments = type_arguments;
  return Canonical(group, closure);
}

}  // namespace vm::kernel
