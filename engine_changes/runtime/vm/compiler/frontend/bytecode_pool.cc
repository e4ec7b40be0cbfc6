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
  const auto shape_at = [&](uint32_t index) -> const Array& {
    auto* type = index < pool.size() ? As<TypeObject>(pool[index]) : nullptr;
    if (!type || type->kind != TypeKind::kRecord)
      RaiseCompilationError("A field's record has no type.");
    return To<Array>(type->names);
  };
  for (int64_t i = first; i < size; ++i) {
    // An entry with several slots puts them behind each other.
    const auto fill = [&](std::initializer_list<Value> values) {
      if (i + static_cast<int64_t>(values.size()) > size) {
        RaiseCompilationError("A constant doesn't fit into its pool.");
      }
      std::ranges::copy(values, pool.begin() + i);
      i += values.size() - 1;
    };
    switch (const uint8_t tag = reader_.ReadByte()) {
      case 1:
      case 9:
      case 11:
      case 12:
      case 14:
      case 27:
        pool[i] = ReadObject();
        break;
      case 2:
        reader_.ReadUInt();
        pool[i] = SmallInteger(reader_.ReadUInt());
        break;
      case 3: {
        const Array& shape = shape_at(reader_.ReadUInt());
        pool[i] = SmallInteger(IntegerOf(shape.data()[0]) - (shape.length() - 1) +
                               ShapeIndex(shape, ReadObject()));
        break;
      }
      case 4: {
        const Array& shape = shape_at(reader_.ReadUInt());
        const Array& names = Read<Array>("a list of names");
        if (names.length() != shape.length() - 1) RaiseCompilationError("A record misses a field.");
        // The list itself may be shared with other pools.
        Array& order = group_.heap.NewArray(names.length());
        bool in_order = true;
        for (int64_t name = 0; name < names.length(); ++name) {
          const int64_t index = ShapeIndex(shape, names.data()[name]);
          order.data()[name] = SmallInteger(index);
          in_order &= index == name;
        }
        pool[i] = in_order ? Value() : order.value();
        break;
      }
      case 10: {
        const Field& field = Read<Field>("a field");
        if (field.is_static) RaiseCompilationError("An instance has no static field.");
        fill({SmallInteger(field.is_virtual ? -field.index : field.index), field.value()});
        break;
      }
      case 19: {
        const uint32_t index = reader_.ReadUInt();
        if (index >= closures_.size()) RaiseCompilationError("The code has no such closure.");
        pool[i] = closures_[index]->value();
        const TypeParameterScope outside = type_parameters_;
        type_parameters_ = {OuterTypeParameters(*closures_[index]),
                            VisibleTypeParameters(*closures_[index])};
        i = ReadPoolEntries(function, pool, i + 1);
        type_parameters_ = outside;
        if (i >= size || !pool[i].IsNull()) {
          RaiseCompilationError("A closure's constants have no end.");
        }
        break;
      }
      case 20:
        pool[i] = Value();
        return i;
      case 21:
        pool[i] = ReadNativeEntry(function);
        break;
      case 22:
        pool[i] = group_.heap.New<SubtypeTestCache>().value();
        break;
      case 24:
        pool[i] = NewTypeArguments(group_, {});
        break;
      case 28:
      case 29:
      case 31:
      case 32: {
        Value target = ReadObject();
        if (tag == 31) {
          const std::string name = ToText(target, group_.classes);
          if (!name.starts_with("get:") && name != "==") {
            target = group_.symbols.Symbol(group_.heap, "dyn:" + name);
          }
        } else if (auto* callee = As<Function>(target); callee && tag == 32) {
          target = DynamicInvocationForwarder(group_, *callee).value();
        }
        fill({target, ReadObject()});
        break;
      }
      case 30: {
        const Value target = ReadObject();
        const Value descriptor = ReadObject();
        fill({target, descriptor, ReadObject()});
        break;
      }
      default:
        KernelFatal(kUnreachableCode);
    }
  }
  return size - 1;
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
