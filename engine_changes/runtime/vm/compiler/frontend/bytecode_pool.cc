// The constant pools of functions.
#include <algorithm>

#include "engine/vm/exceptions.h"
#include "engine/vm/resolver.h"
#include "engine/vm/types.h"
#include "engine/vm/vm_entry.h"
#include "engine_changes/runtime/vm/compiler/frontend/bytecode_reader.h"
#include "engine_changes/runtime/vm/member_resolver.h"
#include "engine_changes/runtime/vm/native_entry.h"

namespace vm::kernel {

namespace {

// What an entry is, as its first byte tells. The tags without a name all stand for an object.
enum PoolTag : uint8_t {
  kInteger = 2,
  kRecordField = 3,
  kRecordFieldOrder = 4,
  kInstanceField = 10,
  kClosure = 19,  // with the entries of its own code behind it, up to
  kEndOfClosure = 20,
  kNative = 21,
  kSubtypeTestCache = 22,
  kNoTypeArguments = 24,
  kDirectCall = 28,
  kInterfaceCall = 29,
  kInstantiatedInterfaceCall = 30,
  kDynamicCall = 31,
  kForwardedDynamicCall = 32,
};

}  // namespace

void BytecodeReaderHelper::ReadConstantPool(Function& function, std::span<Value> pool) {
  if (ReadPoolEntries(function, pool, 0) != static_cast<int64_t>(pool.size()) - 1) {
    RaiseCompilationError("The end of a closure's constants has no beginning.");
  }
}

// Fills the pool from `first` on, up to the end of the closure's part or of the pool, and returns
// the last index that it filled.
int64_t BytecodeReaderHelper::ReadPoolEntries(Function& function, std::span<Value> pool,
                                              int64_t first) {
  CheckNativeStack();
  const int64_t size = pool.size();
  for (int64_t i = first; i < size; ++i) {
    // An entry with several slots puts them behind each other.
    const auto fill = [&](std::initializer_list<Value> values) {
      if (i + static_cast<int64_t>(values.size()) > size) {
        RaiseCompilationError("A constant doesn't fit into its pool.");
      }
      std::ranges::copy(values, pool.begin() + i);
      i += values.size() - 1;
    };
    switch (reader_.ReadByte()) {
      case 1:
      case 9:
      case 11:
      case 12:
      case 14:
      case 27:
        pool[i] = ReadObject();
        break;
      case kInteger:
        reader_.ReadUInt();
        pool[i] = SmallInteger(reader_.ReadUInt());
        break;
      case kRecordField: {
        const Array& shape = ReadShape(pool);
        pool[i] = SmallInteger(IntegerOf(shape.data()[0]) - (shape.length() - 1) +
                               ShapeIndex(shape, ReadObject()));
        break;
      }
      case kRecordFieldOrder:
        pool[i] = ReadFieldOrder(ReadShape(pool));
        break;
      case kInstanceField: {
        const Field& field = Read<Field>("a field");
        if (field.is_static) RaiseCompilationError("An instance has no static field.");
        fill({SmallInteger(field.is_virtual ? -field.index : field.index), field.value()});
        break;
      }
      case kClosure:
        i = ReadClosureEntries(function, pool, i);
        break;
      case kEndOfClosure:
        pool[i] = Value();
        return i;
      case kNative:
        pool[i] = ReadNativeEntry(function);
        break;
      case kSubtypeTestCache:
        pool[i] = group_.heap.New<SubtypeTestCache>().value();
        break;
      case kNoTypeArguments:
        pool[i] = NewTypeArguments(group_, {});
        break;
      case kDirectCall:
      case kInterfaceCall: {
        const Value target = ReadObject();
        fill({target, ReadObject()});
        break;
      }
      case kInstantiatedInterfaceCall: {
        const Value target = ReadObject();
        const Value descriptor = ReadObject();
        fill({target, descriptor, ReadObject()});
        break;
      }
      case kDynamicCall: {
        Value selector = ReadObject();
        const std::string name = ToText(selector, group_.classes);
        if (!name.starts_with("get:") && name != "==") {
          selector = group_.symbols.Symbol(group_.heap, "dyn:" + name);
        }
        fill({selector, ReadObject()});
        break;
      }
      case kForwardedDynamicCall: {
        Value target = ReadObject();
        if (auto* callee = As<Function>(target)) {
          target = DynamicInvocationForwarder(group_, *callee).value();
        }
        fill({target, ReadObject()});
        break;
      }
      default:
        KernelFatal(kUnreachableCode);
    }
  }
  return size - 1;
}

// The closure at `index`, and what its code refers to: the index of its end.
int64_t BytecodeReaderHelper::ReadClosureEntries(Function& function, std::span<Value> pool,
                                                 int64_t index) {
  const uint32_t number = reader_.ReadUInt();
  if (number >= closures_.size()) RaiseCompilationError("The code has no such closure.");
  const Function& closure = *closures_[number];
  pool[index] = closure.value();
  const TypeParameterScope outside = type_parameters_;
  type_parameters_ = {OuterTypeParameters(closure), VisibleTypeParameters(closure)};
  const int64_t end = ReadPoolEntries(function, pool, index + 1);
  type_parameters_ = outside;
  if (end >= static_cast<int64_t>(pool.size()) || !pool[end].IsNull()) {
    RaiseCompilationError("A closure's constants have no end.");
  }
  return end;
}

// How many fields a record has, then the names of some: from the type in an earlier entry.
const Array& BytecodeReaderHelper::ReadShape(std::span<const Value> pool) {
  const uint32_t index = reader_.ReadUInt();
  auto* type = index < pool.size() ? As<TypeObject>(pool[index]) : nullptr;
  if (!type || type->kind != TypeKind::kRecord) {
    RaiseCompilationError("A field's record has no type.");
  }
  return To<Array>(type->names);
}

// Where a record has the fields that code names in an order of its own; null for the same order.
Value BytecodeReaderHelper::ReadFieldOrder(const Array& shape) {
  const Array& names = Read<Array>("a list of names");
  if (names.length() != shape.length() - 1) RaiseCompilationError("A record misses a field.");
  // The list itself may be shared with other pools.
  Array& order = group_.heap.NewArray(names.length());
  bool in_order = true;
  for (int64_t i = 0; i < names.length(); ++i) {
    const int64_t index = ShapeIndex(shape, names.data()[i]);
    order.data()[i] = SmallInteger(index);
    in_order &= index == i;
  }
  return in_order ? Value() : order.value();
}

int64_t BytecodeReaderHelper::ShapeIndex(const Array& shape, Value name) const {
  const Value* names = shape.data() + 1;
  const Value* end = names + shape.length() - 1;
  const Value* found = std::find(names, end, name);
  if (found == end) KernelFatal(kUnreachableCode);
  return found - names;
}

Value BytecodeReaderHelper::ReadNativeEntry(Function& function) {
  const Value name = ReadString();
  NativeCallData data{};
  data.recognized = function.recognized;
  if (data.recognized != 0) return NewNativeCallData(group_, data);
  function.native_name = name;
  const TypeObject& signature = To<TypeObject>(function.signature);
  const int64_t count = signature.required + signature.optional + function.has_receiver();
  data.argument_count_tag = count + (function.type_parameters.IsNull() ? 0 : 1);
  if (!flags.link_natives_lazily) {
    try {
      LinkNativeCall(group_, function, data);
    } catch (const ProgramError&) {
      RaiseCompilationError("native function '" + ToText(name, group_.classes) + "' (" +
                            std::to_string(count) + " arguments) cannot be found");
    }
  }
  return NewNativeCallData(group_, data);
}

}  // namespace vm::kernel
