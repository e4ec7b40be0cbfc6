// Constants of kernels, in whichever form they are told. Equal ones are the same object, and what
// they are made of has to be constant too.
#pragma once

#include <initializer_list>
#include <span>
#include <utility>
#include <vector>

#include "engine/vm/isolate.h"

namespace vm::kernel {

Value ConstantInteger(IsolateGroup& group, int64_t number);
Value ConstantDouble(IsolateGroup& group, double number);
Value ConstantSymbol(IsolateGroup& group, Value name);

// A List, Set or Map, a map's keys and values in turn. As many types as its class has parameters.
Value ConstantCollection(IsolateGroup& group, ClassId id, std::initializer_list<Value> types,
                         std::span<const Value> elements);
// The names are those of the last fields.
Value ConstantRecord(IsolateGroup& group, std::span<const Value> fields,
                     std::span<const Value> names);

using ConstantFields = std::vector<std::pair<const Field*, Value>>;
Value ConstantInstance(IsolateGroup& group, Class& klass, Value own_type_arguments,
                       const ConstantFields& fields);

Value ConstantFunction(IsolateGroup& group, Function& function);
Value ConstantInstantiation(IsolateGroup& group, const Closure& generic, Value type_arguments);

}  // namespace vm::kernel
