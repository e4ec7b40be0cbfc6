// How calls in bytecode find their function, and how their arguments get into it.
#include <algorithm>
#include <string>
#include <vector>

#include "engine/vm/exceptions.h"
#include "engine/vm/lib/list.h"
#include "engine/vm/lib/map.h"
#include "engine/vm/lib/string.h"
#include "engine/vm/resolver.h"
#include "engine/vm/types.h"
#include "engine_changes/runtime/vm/compiler/frontend/constants.h"
#include "engine_changes/runtime/vm/ffi.h"
#include "engine_changes/runtime/vm/interpreter.h"
#include "engine_changes/runtime/vm/member_resolver.h"
#include "engine_changes/runtime/vm/runtime_entries.h"

using enum vm::KernelBytecode::Opcode;

namespace vm {

// ---- Calls ----------------------------------------------------------------------------------

void ThrowNullError(Value selector) {
  ThrowError(kNoSuchMethodErrorClass,
             "The method '" + MemberText(selector) + "' was called on null.");
}

void ThrowNotAssignable(TypeObject& type, TypeObject& expected, Value name) {
  std::string text =
      "type '" + TypeText(type) + "' is not a subtype of type '" + TypeText(expected) + "'";
  const std::string assigned = MemberText(name);  // casts assign to nothing
  if (!assigned.empty()) text += " of '" + assigned + "'";
  ThrowError(kTypeErrorClass, text);
}

namespace {

const ArgumentsDescriptor& WithoutReceiver(IsolateGroup& group,
                                           const ArgumentsDescriptor& descriptor) {
  if (descriptor.type_arguments == 0 && descriptor.names.IsNull()) {
    return group.PlainDescriptor(descriptor.count - 1);
  }
  ArgumentsDescriptor& shorter = group.heap.New<ArgumentsDescriptor>();
  shorter.type_arguments = descriptor.type_arguments;
  shorter.count = descriptor.count - 1;
  shorter.positional = descriptor.positional - 1;
  shorter.names = descriptor.names;
  return static_cast<ArgumentsDescriptor&>(group.canonical.Canonicalize(shorter));
}

std::string WrongArguments(const Function& function, const ArgumentsDescriptor& descriptor) {
  const TypeObject& signature = To<TypeObject>(function.signature);
  const int receivers = function.has_receiver();
  std::string text = QualifiedName(function) + " was called with " +
                     std::to_string(descriptor.positional - receivers) + " arguments";
  if (auto* names = As<Array>(descriptor.names)) {
    for (int64_t i = 0; i < names->length(); ++i) {
      text += i == 0 ? " and '" : ", '";
      text += MemberText(names->data()[i]);
      text += '\'';
    }
  }
  if (descriptor.type_arguments > 0) {
    text += " and " + std::to_string(descriptor.type_arguments) + " type arguments";
  }
  text += ", but takes " + std::to_string(signature.required);
  if (signature.optional > 0) {
    text += " to " + std::to_string(signature.required + signature.optional);
  }
  return text + ".";
}

// As code writes it: #name, and #name= for a setter.
Value SymbolOf(IsolateGroup& group, Value selector) {
  std::string name = ToUtf8(To<String>(selector));
  if (name.starts_with("dyn:")) name.erase(0, 4);
  const bool is_setter = name.starts_with("set:");
  if (is_setter || name.starts_with("get:")) name.erase(0, 4);
  if (is_setter)
    name.insert(std::min(name.find('@'), name.size()), 1, '=');  // before a private key
  return kernel::ConstantSymbol(group, group.symbols.Symbol(group.heap, name));
}

}  // namespace

Value CallNoSuchMethod(Thread& thread, Value receiver, Value selector,
                       std::span<const Value> arguments, const ArgumentsDescriptor& descriptor) {
  if (receiver.IsNull()) ThrowNullError(selector);
  IsolateGroup& group = thread.isolate->group;
  const bool has_types = descriptor.type_arguments > 0;
  const auto given = arguments.subspan(has_types + 1);
  const size_t positional = descriptor.positional - 1;

  Invocation& invocation = group.heap.New<Invocation>();
  invocation.member_name = SymbolOf(group, selector);
  if (has_types) invocation.type_arguments = arguments[0];
  invocation.positional_arguments = NewArrayOf(group.heap, given.first(positional)).value();
  HashedCollection& named = NewMap(group);
  if (auto* names = As<Array>(descriptor.names)) {
    for (int64_t i = 0; i < names->length(); ++i) {
      Put(group, named, kernel::ConstantSymbol(group, names->data()[i]), given[positional + i]);
    }
  }
  invocation.named_arguments = named.value();

  const Value symbol = group.symbols.Symbol(group.heap, "noSuchMethod");
  Function* method = ResolveMember(group, ClassOf(group, receiver), symbol);
  const Value values[] = {receiver, invocation.value()};
  return Call(thread, *method, values);
}

bool Activation::CollectAndCheck() {
  return Guard([&] {
    if (sp >= interpreter.overflow_limit_) {
      ThrowError(kStackOverflowErrorClass, "Stack overflow.");
    }
    vm::CheckStack(thread, group);
  });
}

bool Activation::StackOverflow() {
  return Guard([] { ThrowError(kStackOverflowErrorClass, "Stack overflow."); });
}

Activation::Entered Activation::EnterOther(Function& callee, int slots) {
  bool interpret = false;
  const bool returned = Guard([&] {
    if (callee.code == data.lazy_compile->value()) {
      if (!IsInterpretable(group, callee)) {
        KernelFatal("expected: Function::HasCode(function) || Function::HasBytecode(function)");
      }
      interpret = true;
      return;
    }
    const Value result = Call(thread, callee, {sp - slots + 1, static_cast<size_t>(slots)},
                              NullIfPlain(*descriptor));
    // The call instruction tells how many values lie there; one may have gone unused.
    sp -= pc[-1];
    Push(result);
    descriptor = nullptr;
  });
  if (!returned) return Entered::kCaught;
  return interpret ? Entered::kInterpret : Entered::kReturned;
}

bool Activation::FindTarget(Value selector, int slots, Function*& target) {
  const Value receiver = sp[1 - slots + (descriptor->type_arguments > 0)];
  const uint32_t class_id = ClassIdOf(receiver);
  const LookupCache::Entry* known =
      data.lookup_cache.Find(class_id, group.program_version, selector, descriptor);
  if (known) {
    target = known->target;
  } else {
    const bool found =
        Guard([&] { target = DRT_InterpretedInstanceCallMissHandler(group, receiver, selector); });
    if (!found) return false;
    data.lookup_cache.Insert({class_id, group.program_version, selector, descriptor, target});
  }
  return target || InvokeNoSuchMethod(selector, slots);
}

bool Activation::InvokeNoSuchMethod(Value selector, int slots) {
  return Guard([&] {
    const std::span arguments(sp - slots + 1, static_cast<size_t>(slots));
    const Value receiver = arguments[descriptor->type_arguments > 0];
    const Value result = CallNoSuchMethod(thread, receiver, selector, arguments, *descriptor);
    sp -= slots;
    Push(result);
    descriptor = nullptr;
  });
}

// On the stack: type arguments if any are passed, the closure, the arguments, and the closure
// again.
Activation::Entered Activation::PrepareClosureCall(int slots, Function*& callee) {
  bool returned = false;
  const bool fine = Guard([&] {
    const Value called = *sp;
    auto* closure = As<Closure>(called);
    if (called.IsNull()) ThrowNullError(data.call_name);
    if (!closure) ThrowError(kTypeErrorClass, ToText(called, group.classes) + " isn't a closure.");
    Value* first = sp - slots;
    const bool has_types = descriptor->type_arguments > 0;
    if (!closure->delayed_type_arguments.IsNull() && !has_types) {
      const Value result =
          CallClosure(thread, *closure, {first + 1, static_cast<size_t>(slots - 1)},
                      &WithoutReceiver(group, *descriptor));
      sp = first - 1;
      Push(result);
      descriptor = nullptr;
      returned = true;
      return;
    }
    --sp;
    callee = &To<Function>(closure->function);
    if (!closure->bound.IsAbsent()) {
      first[has_types] = closure->bound;
      return;
    }
    if (has_types) first[1] = first[0];
    first[0] = Value();
    descriptor = &WithoutReceiver(group, *descriptor);
  });
  if (!fine) return Entered::kCaught;
  return returned ? Entered::kReturned : Entered::kInterpret;
}

// ---- Prologues ------------------------------------------------------------------------------

namespace {

bool IsRequired(const Function& function, Value name) {
  auto* names = As<Array>(To<TypeObject>(function.signature).names);
  for (int64_t i = 0; names && i < names->length(); i += 2) {
    if (names->data()[i] == name) return names->data()[i + 1] == Value::Boolean(true);
  }
  return false;
}

}  // namespace

// Brings the arguments into the locals from `first` on. The instructions behind the entry load the
// defaults, for named parameters after their names. False: the function can't be called like this.
bool Activation::CopyParameters(int fixed, int optional, int named, int first) {
  const int given = descriptor->positional;
  const int given_named = descriptor->count - given;
  if (given < fixed || given > fixed + optional || (given_named > 0 && named == 0)) return false;

  const Value* arguments = f - 4 - descriptor->count;
  const Value* constants = pool();
  pc += KernelBytecode::kInstructionSize[*pc];
  const auto next_constant = [&] {
    const Value constant = constants[KernelBytecode::Decode(pc).values[1]];
    pc += KernelBytecode::kInstructionSize[*pc];
    return constant;
  };
  if (first > 0) f[0] = Value();
  Value* local = std::copy_n(arguments, given, f + first);
  for (int i = 0; i < optional; ++i) {
    const Value initial = next_constant();
    if (fixed + i >= given) *local++ = initial;
  }
  int matched = 0;
  for (int i = 0; i < named; ++i) {
    const Value name = next_constant();
    Value value = next_constant();
    int position = 0;
    while (position < given_named && To<Array>(descriptor->names).data()[position] != name) {
      ++position;
    }
    if (position < given_named) {
      value = arguments[given + position];
      ++matched;
    } else if (IsRequired(function(), name)) {
      return false;
    }
    *local++ = value;
  }
  sp = local - 1;
  return matched == given_named;
}

// The body can't run without its arguments; what the receiver answers is the function's result.
bool Activation::PrologueNoSuchMethod() {
  sp = f - 1;
  return Guard([&] {
    Function& called = function();
    const bool has_object = called.has_receiver() && called.kind != FunctionKind::kClosure;
    if (!has_object || descriptor->count == 0) {
      ThrowError(kNoSuchMethodErrorClass, WrongArguments(called, *descriptor));
    }
    Push(CallNoSuchMethod(thread, ArgumentAt(0), called.name, PassedArguments(), *descriptor));
  });
}

// ---- Functions that the machine makes -------------------------------------------------------

namespace {

// "$1" is the first positional field; -1: the record has no such field.
int64_t RecordFieldIndex(const Record& record, const std::string& name) {
  const Array& shape = To<Array>(record.shape);
  const int64_t positional = IntegerOf(shape.data()[0]) - (shape.length() - 1);
  for (int64_t i = 1; i < shape.length(); ++i) {
    if (MemberText(shape.data()[i]) == name) return positional + i - 1;
  }
  for (int64_t i = 0; i < positional; ++i) {
    if (name == '$' + std::to_string(i + 1)) return i;
  }
  return -1;
}

bool IsSubtypeOfBound(IsolateGroup& group, Value passed, const ParameterTypeCheck& check,
                      Value class_arguments) {
  TypeObject& argument = TypeArgumentAt(group, passed, To<TypeObject>(check.param).index);
  return IsSubtype(
      group, argument,
      Instantiate(group, To<TypeObject>(check.type_or_bound), class_arguments, passed));
}

}  // namespace

void Activation::CheckForwardedArguments(Array& checks) {
  const Function& target = To<Function>(checks.data()[0]);
  const Value class_arguments =
      target.has_receiver() ? TypeArgumentsOf(group, ArgumentAt(0)) : Value();
  const Value type_arguments =
      descriptor->type_arguments > 0 ? f[-4 - descriptor->slots()] : checks.data()[1];
  const int first = target.modifier != AsyncModifier::kNone;
  for (int64_t i = 2; i < checks.length(); ++i) {
    const ParameterTypeCheck& check = To<ParameterTypeCheck>(checks.data()[i]);
    if (!check.param.IsNull()) {
      if (type_arguments.IsNull()) continue;  // the function takes its own defaults
      if (!IsSubtypeOfBound(group, type_arguments, check, class_arguments)) {
        ThrowError(kTypeErrorClass, "The type argument '" + MemberText(check.name) + "' of " +
                                        QualifiedName(target) + " isn't within its bound.");
      }
      continue;
    }
    // Where the argument is now: the told place is that behind the target's prologue.
    Value argument = Value::Absent();
    const TypeObject& signature = To<TypeObject>(target.signature);
    const int64_t positional = signature.required + signature.optional + target.has_receiver();
    if (check.index < 0) {
      if (descriptor->count == positional) argument = f[check.index];
    } else if (check.index - first < positional) {
      if (check.index - first < descriptor->positional) argument = ArgumentAt(check.index - first);
    } else if (auto* names = As<Array>(descriptor->names)) {
      for (int64_t name = 0; name < names->length(); ++name) {
        if (names->data()[name] == check.name) argument = ArgumentAt(descriptor->positional + name);
      }
    }
    if (argument.IsAbsent()) continue;
    TypeObject& type = To<TypeObject>(check.type_or_bound);
    if (IsInstanceOf(group, argument, type, class_arguments, type_arguments)) continue;
    ThrowNotAssignable(TypeOf(group, argument),
                       Instantiate(group, type, class_arguments, type_arguments), check.name);
  }
}

// By name each is called as it should be; a reference to one can be called with anything.
void Activation::CheckInternalCall(int opcode) const {
  const Function& running = function();
  const bool has_fixed_count = opcode <= kVMInternal_MethodExtractor ||
                               opcode == kVMInternal_RecordFieldGetter ||
                               opcode == kVMInternal_FfiTrampolineNative;
  const int count = To<TypeObject>(running.signature).required + running.has_receiver();
  if (has_fixed_count ? descriptor->slots() != count || !descriptor->names.IsNull()
                      : descriptor->positional < running.has_receiver()) {
    ThrowError(kNoSuchMethodErrorClass, WrongArguments(running, *descriptor));
  }
}

void Activation::SetField(Field& field) {
  const Value value = ArgumentAt(!field.is_static);
  const Value instance = field.is_static ? Value::Absent() : ArgumentAt(0);
  const Value class_arguments = TypeArgumentsOf(group, instance);
  TypeObject& type = To<TypeObject>(field.type);
  if (!IsInstanceOf(group, value, type, class_arguments)) {
    ThrowNotAssignable(TypeOf(group, value), Instantiate(group, type, class_arguments, Value()),
                       field.name);
  }
  WriteField(isolate, field, instance, value);
}

// With all arguments but the receiver; type arguments stay in front.
Value Activation::CallWithoutReceiver(Closure& closure) {
  std::vector<Value> rest(PassedArguments().begin(), PassedArguments().end());
  rest.erase(rest.begin() + (descriptor->type_arguments > 0));
  return CallClosure(thread, closure, rest, &WithoutReceiver(group, *descriptor));
}

// What the getter answers is called.
void Activation::CallValueOf(Function& getter) {
  const Value object = ArgumentAt(0);
  const Value value = Call(thread, getter, {&object, 1});
  auto* closure = As<Closure>(value);
  if (value.IsNull()) ThrowNullError(data.call_name);
  if (!closure) {
    ThrowError(kNoSuchMethodErrorClass, ToText(value, group.classes) + " can't be called.");
  }
  Push(value);  // where it stays alive
  interpreter.top_ = sp + 1;
  *sp = CallWithoutReceiver(*closure);
}

Activation::Entered Activation::Internal(int opcode, Function*& callee) {
  auto entered = Entered::kReturned;
  const bool fine = Guard([&] {
    CheckInternalCall(opcode);
    Function& running = function();
    const auto receiver = [&] { return ArgumentAt(0); };
    switch (opcode) {
      case kVMInternal_ImplicitGetter:
        return Push(ReadField(isolate, To<Field>(running.data), receiver()));
      case kVMInternal_ImplicitStaticGetter:
        return Push(ReadField(isolate, To<Field>(running.data), Value::Absent()));
      case kVMInternal_ImplicitSetter:
        SetField(To<Field>(running.data));
        return Push(Value());
      case kVMInternal_MethodExtractor:
        return Push(NewClosure(group, To<Function>(running.data), receiver()).value());
      case kVMInternal_RecordFieldGetter: {
        auto* record = As<Record>(receiver());
        const int64_t index = record ? RecordFieldIndex(*record, MemberText(running.name)) : -1;
        if (index >= 0) return Push(record->fields()[index]);
        [[fallthrough]];
      }
      case kVMInternal_NoSuchMethodDispatcher:
        return Push(
            CallNoSuchMethod(thread, receiver(), running.name, PassedArguments(), *descriptor));
      case kVMInternal_InvokeClosure:
        if (!As<Closure>(receiver())) ThrowNullError(data.call_name);
        return Push(CallWithoutReceiver(To<Closure>(receiver())));
      case kVMInternal_InvokeField:
        return CallValueOf(To<Function>(running.data));
      case kVMInternal_ForwardDynamicInvocation: {
        Array& checks = To<Array>(running.data);
        CheckForwardedArguments(checks);
        callee = &To<Function>(checks.data()[0]);
        break;
      }
      case kVMInternal_FfiTrampolineNative:
        return Push(CallNativeFunction(isolate, running, PassedArguments()));
      case kVMInternal_FfiTrampolineCallback:
        CallCallbackTarget(thread, running, ArgumentAt(0));
        return Push(Value());
      case kVMInternal_Resume:
        Resume();
        entered = Entered::kCaught;  // It goes on elsewhere.
        return;
      case kVMInternal_ImplicitClosureFunction:
        callee = &To<Function>(running.data);
        break;
      default:
        KernelFatal(kUnimplementedCode);
    }
    callee = &CurrentVersion(group, *callee);
    if (callee->code == data.interpret_call->value() ||
        (callee->code == data.lazy_compile->value() && IsInterpretable(group, *callee))) {
      entered = Entered::kInterpret;
      return;
    }
    Push(Call(thread, *callee, PassedArguments(), NullIfPlain(*descriptor)));
  });
  return fine ? entered : Entered::kCaught;
}

}  // namespace vm
