// What the interpreter's instructions do outside the loop.
#include <algorithm>
#include <string>

#include "engine/vm/exceptions.h"
#include "engine/vm/lib/core_library.h"
#include "engine/vm/resolver.h"
#include "engine/vm/types.h"
#include "engine_changes/runtime/vm/interpreter.h"
#include "engine_changes/runtime/vm/runtime_entries.h"

using enum vm::KernelBytecode::Opcode;

namespace vm {

// ---- Integers and doubles -------------------------------------------------------------------

void Activation::DoIntegerOperation(int opcode) {
  const bool is_unary = opcode == kNegateInt;
  const Value left = is_unary ? sp[0] : sp[-1];
  const Value right = sp[0];
  const auto finish = [&](Value result) {
    if (!is_unary) --sp;
    *sp = result;
  };
  if (opcode == kCompareIntEq && (left.IsNull() || right.IsNull())) {
    return finish(Value::Boolean(left == right));
  }
  for (Value operand : {left, right}) {
    if (operand.IsNull()) {
      static constexpr std::string_view kSymbols[] = {
          "unary-", "+",  "-",  "*",  "~/", "%", "&",  "|",
          "^",      "<<", ">>", "==", ">",  "<", ">=", "<="};
      ThrowError(
          kNoSuchMethodErrorClass,
          "The method '" + std::string(kSymbols[opcode - kNegateInt]) + "' was called on null.");
    }
    if (!IsInteger(operand)) {
      ThrowError(kTypeErrorClass,
                 "type '" + TypeText(TypeOf(group, operand)) + "' is not a subtype of type 'int'");
    }
  }
  const int64_t x = IntegerOf(left);
  const int64_t y = IntegerOf(right);
  const auto ux = static_cast<uint64_t>(x);
  const auto uy = static_cast<uint64_t>(y);
  const auto number = [&](uint64_t result) { finish(NewInteger(static_cast<int64_t>(result))); };
  switch (opcode) {
    case kNegateInt:
      return number(-ux);
    case kAddInt:
      return number(ux + uy);
    case kSubInt:
      return number(ux - uy);
    case kMulInt:
      return number(ux * uy);
    case kTruncDivInt:
      return number(Quotient(x, y));
    case kModInt:
      return number(Modulo(x, y));
    case kBitAndInt:
      return number(ux & uy);
    case kBitOrInt:
      return number(ux | uy);
    case kBitXorInt:
      return number(ux ^ uy);
    case kShlInt:
      return number(ShiftedLeft(x, y));
    case kShrInt:
      return number(ShiftedRight(x, y));
    case kCompareIntEq:
      return finish(Value::Boolean(x == y));
    case kCompareIntGt:
      return finish(Value::Boolean(x > y));
    case kCompareIntLt:
      return finish(Value::Boolean(x < y));
    case kCompareIntGe:
      return finish(Value::Boolean(x >= y));
    case kCompareIntLe:
      return finish(Value::Boolean(x <= y));
    default:
      KernelFatal(kUnreachableCode);
  }
}

bool Activation::IntegerOperation(int opcode) {
  return Guard([&] {
    group.CollectIfNeeded(thread);
    DoIntegerOperation(opcode);
  });
}

bool Activation::DoubleOperation(int opcode) {
  return Guard([&] {
    group.CollectIfNeeded(thread);
    const bool is_unary = opcode == kNegateDouble;
    const Value left = is_unary ? sp[0] : sp[-1];
    const Value right = sp[0];
    const auto finish = [&](Value result) {
      if (!is_unary) --sp;
      *sp = result;
    };
    if (opcode == kCompareDoubleEq && (left.IsNull() || right.IsNull())) {
      return finish(Value::Boolean(left == right));
    }
    for (Value operand : {left, right}) {
      if (operand.IsNull()) {
        ThrowError(kNoSuchMethodErrorClass, "An operator of 'double' was called on null.");
      }
      if (!IsNumber(operand)) {
        ThrowError(kTypeErrorClass, "type '" + TypeText(TypeOf(group, operand)) +
                                        "' is not a subtype of type 'double'");
      }
    }
    const double x = ToDouble(left);
    const double y = ToDouble(right);
    switch (opcode) {
      case kNegateDouble:
        return finish(NewDouble(-x));
      case kAddDouble:
        return finish(NewDouble(x + y));
      case kSubDouble:
        return finish(NewDouble(x - y));
      case kMulDouble:
        return finish(NewDouble(x * y));
      case kDivDouble:
        return finish(NewDouble(x / y));
      case kCompareDoubleEq:
        return finish(Value::Boolean(x == y));
      case kCompareDoubleGt:
        return finish(Value::Boolean(x > y));
      case kCompareDoubleLt:
        return finish(Value::Boolean(x < y));
      case kCompareDoubleGe:
        return finish(Value::Boolean(x >= y));
      case kCompareDoubleLe:
        return finish(Value::Boolean(x <= y));
      default:
        KernelFatal(kUnreachableCode);
    }
  });
}

// ---- Everything else ------------------------------------------------------------------------

bool Activation::Execute(int opcode, int32_t e) {
  return Guard([&] {
    group.CollectIfNeeded(thread);
    DoExecute(opcode, e);
  });
}

namespace {

constexpr int64_t kMostVariables = 60000;  // an object's header tells its size up to there

Context& NewContext(IsolateGroup& group, int64_t length) {
  if (length < 0 || length > kMostVariables) RaiseCompilationError("A context is too large.");
  Context& context = group.heap.New<Context>(length * sizeof(Value));
  context.length = length;
  return context;
}

Context& ContextIn(Value value) {
  if (auto* context = As<Context>(value)) return *context;
  RaiseCompilationError("An instruction expects a context.");
}

TypeObject& TypeIn(Value value) {
  if (auto* type = As<TypeObject>(value)) return *type;
  RaiseCompilationError("An instruction expects a type.");
}

Value NewObject(IsolateGroup& group, Class& klass, Value type_arguments) {
  CompleteClass(group, klass);
  const std::string name = "Class '" + MemberText(klass.name) + "'";
  if (klass.stands_for_objects) ThrowError(name + " needs a C++ object.");
  if (klass.instance_words == 0 || klass.is_abstract) ThrowError(name + " has no instances.");
  HeapObject& instance = NewInstance(group, klass);
  if (klass.type_arguments_word == 0) return instance.value();
  const auto* given = As<TypeArguments>(type_arguments);
  instance.words()[klass.type_arguments_word] =
      given && given->length == klass.type_argument_count
          ? type_arguments
          : DRT_GetInstanceTypeArguments(group, klass.value(), given ? type_arguments : Value());
  return instance.value();
}

Value NewRecord(IsolateGroup& group, const TypeObject& type, Value order, const Value* fields) {
  Array& shape = To<Array>(type.names);
  const int64_t count = IntegerOf(shape.data()[0]);
  const int64_t positional = count - (shape.length() - 1);
  Record& record = group.heap.New<Record>(count * sizeof(Value));
  if (record.size_words == 0) RaiseCompilationError("A record has too many fields.");
  record.shape = shape.value();
  for (int64_t i = 0; i < count; ++i) {
    const bool moved = i >= positional && !order.IsNull();
    const int64_t to = moved ? positional + IntegerOf(To<Array>(order).data()[i - positional]) : i;
    record.fields()[to] = fields[i];
  }
  return record.value();
}

}  // namespace

void Activation::DoExecute(int opcode, int32_t e) {
  const Value* const constants = pool();
  switch (opcode) {
    case kCheckFunctionTypeArgs: {
      if (!descriptor)
        RaiseCompilationError("Type arguments are only known before the first call.");
      const Value passed = descriptor->type_arguments == 0 ? Value() : f[-4 - descriptor->slots()];
      f[e] = As<TypeArguments>(passed) ? passed : Value();
      return;
    }

    // ---- Fields and variables ----
    case kLoadFieldTOS: {
      const Field& field = To<Field>(constants[e + 1]);
      if (sp->IsNull()) ThrowNullError(field.name);
      *sp = InstanceWord(group, field, *sp);
      return;
    }
    case kStoreFieldTOS: {
      const Field& field = To<Field>(constants[e + 1]);
      if (sp[-1].IsNull()) ThrowNullError(field.name);
      InstanceWord(group, field, sp[-1]) = sp[0];
      sp -= 2;
      return;
    }
    case kInitLateField:
      ReadField(isolate, To<Field>(constants[e + 1]), *sp);
      --sp;
      return;
    case kLoadStatic: {
      const Value value = ReadField(isolate, To<Field>(constants[e]), Value::Absent());
      return Push(value);
    }
    case kLoadContextVar:
    case kStoreContextVar:
      ContextIn(sp[opcode == kStoreContextVar ? -1 : 0]);
      RaiseCompilationError("A context has no variable " + std::to_string(e) + ".");
    case kLoadContextParent:
      *sp = ContextIn(*sp).parent;
      return;
    case kStoreContextParent:
      ContextIn(sp[-1]).parent = sp[0];
      sp -= 2;
      return;
    case kStoreIndexedTOS: {
      if (!IsList(sp[-2]) || !IsInteger(sp[-1])) {
        RaiseCompilationError("An instruction expects a list and an index.");
      }
      CheckMutable(sp[-2]);
      const auto elements = ElementsOf(sp[-2]);
      const int64_t index = IntegerOf(sp[-1]);
      if (index < 0 || index >= static_cast<int64_t>(elements.size())) {
        ThrowError(kRangeErrorClass, "The list has " + std::to_string(elements.size()) +
                                         " elements, none at " + std::to_string(index) + ".");
      }
      elements[index] = sp[0];
      sp -= 3;
      return;
    }

    // ---- Making objects ----
    case kAllocate:
      return Push(NewObject(group, To<Class>(constants[e]), Value()));
    case kAllocateT: {
      auto* klass = As<Class>(sp[0]);
      if (!klass) RaiseCompilationError("An instruction expects a class.");
      const Value instance = NewObject(group, *klass, sp[-1]);
      *--sp = instance;
      return;
    }
    case kCreateArrayTOS: {
      if (!IsInteger(*sp)) ThrowError(kArgumentErrorClass, "The length of a list is an integer.");
      const int64_t length = IntegerOf(*sp);
      if (length < 0 || length > Array::kMaxLength) {
        ThrowError(kRangeErrorClass, "A list can't have " + std::to_string(length) + " elements.");
      }
      Array& array = group.heap.NewArray(length);
      if (As<TypeArguments>(sp[-1])) array.type_arguments = sp[-1];
      *--sp = array.value();
      return;
    }
    case kAllocateClosure: {
      Function& target = To<Function>(constants[e]);
      Closure& closure = NewClosure(group, target, Value::Absent());
      // Code of closures expects the closure as its first argument.
      if (target.kind == FunctionKind::kClosure) closure.bound = closure.value();
      return Push(closure.value());
    }
    case kAllocateContext:
      return Push(NewContext(group, e).value());
    case kCloneContext: {
      Context& original = ContextIn(*sp);
      Context& copy = NewContext(group, original.length);
      copy.parent = original.parent;
      std::copy_n(original.variables(), original.length, copy.variables());
      *sp = copy.value();
      return;
    }
    case kAllocateRecord: {
      const TypeObject& type = To<TypeObject>(constants[e]);
      const int64_t fields = IntegerOf(To<Array>(type.names).data()[0]);
      const Value record = NewRecord(group, type, constants[e + 1], sp - fields + 1);
      sp -= fields;
      return Push(record);
    }
    case kRecordGet: {
      auto* record = As<Record>(*sp);
      const int64_t index = IntegerOf(constants[e]);
      if (!record || index < 0 || index >= IntegerOf(To<Array>(record->shape).data()[0])) {
        RaiseCompilationError("An instruction expects a record with this field.");
      }
      *sp = record->fields()[index];
      return;
    }

    // ---- Types ----
    case kAssertAssignable: {
      SubtypeTestCache& cache = To<SubtypeTestCache>(constants[e]);
      const Value value = sp[-4];
      TypeObject& type = TypeIn(sp[-1]);
      const Value arguments = TypeArgumentsOf(group, value);
      const bool cachable = type.is_instantiated && !As<Closure>(value) && !As<Record>(value);
      const uint32_t class_id = ClassIdOf(value);
      if (!cachable || cache.program_version != group.program_version ||
          cache.class_id != class_id || cache.type != type.value() ||
          cache.instance_type_arguments != arguments) {
        if (!IsInstanceOf(group, value, type, sp[-3], sp[-2])) {
          ThrowNotAssignable(TypeOf(group, value), Instantiate(group, type, sp[-3], sp[-2]), sp[0]);
        }
        if (cachable) {
          cache.class_id = class_id;
          cache.program_version = group.program_version;
          cache.type = type.value();
          cache.instance_type_arguments = arguments;
        }
      }
      sp -= 4;
      return;
    }
    case kAssertSubtype: {
      TypeObject& type = Instantiate(group, TypeIn(sp[-2]), sp[-4], sp[-3]);
      TypeObject& bound = Instantiate(group, TypeIn(sp[-1]), sp[-4], sp[-3]);
      if (!IsSubtype(group, type, bound)) ThrowNotAssignable(type, bound, sp[0]);
      sp -= 5;
      return;
    }
    case kAssertBoolean:
      if (sp->IsNull()) ThrowError(kTypeErrorClass, "type 'Null' is not a subtype of type 'bool'");
      ThrowError(kTypeErrorClass,
                 "type '" + TypeText(TypeOf(group, *sp)) + "' is not a subtype of type 'bool'");
    case kLoadTypeArgumentsField:
      *sp = TypeArgumentsOf(group, *sp);
      return;
    case kInstantiateType: {
      const Value type = Instantiate(group, To<TypeObject>(constants[e]), sp[-1], sp[0]).value();
      *--sp = type;
      return;
    }
    case kInstantiateTypeArgumentsTOS: {
      const Value arguments = InstantiateArguments(group, constants[e], sp[-1], sp[0]);
      *--sp = arguments;
      return;
    }
    case kNullCheck:
      ThrowNullError(constants[e]);
    default:
      KernelFatal(kUnreachableCode);
  }
}

}  // namespace vm
