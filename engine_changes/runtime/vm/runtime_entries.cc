#include "engine_changes/runtime/vm/runtime_entries.h"

#include "engine/vm/lib/typed_data.h"
#include "engine/vm/resolver.h"
#include "engine/vm/types.h"
#include "engine_changes/runtime/vm/bytecode.h"
#include "engine_changes/runtime/vm/ffi.h"
#include "engine_changes/runtime/vm/member_resolver.h"

namespace vm {

Function* DRT_InterpretedInstanceCallMissHandler(IsolateGroup& group, Value receiver, Value name) {
  return ResolveMember(group, ClassOf(group, receiver), name);
}

void DRT_CompileInterpretedFunction(Function&) { KernelFatal(kUnreachableCode); }

Value DRT_GetInstanceTypeArguments(IsolateGroup& group, Value class_or_type, Value type_arguments) {
  if (auto* klass = As<Class>(class_or_type)) {
    return InstanceTypeArguments(group, *klass, type_arguments);
  }
  const TypeObject& type = To<TypeObject>(class_or_type);
  return InstanceTypeArguments(group, To<Class>(type.klass), type.arguments);
}

NativeTypeInfo DRT_GetNativeTypeInfo(IsolateGroup& group, TypeObject& type) {
  const NativeType native = NativeType::From(group, type);
  if (native.kind != NativeType::Kind::kNumber) KernelFatal(kUnimplementedCode);
  return {ElementSize(native.element), ClassIdOf(native.element)};
}

Thread& DLRT_GetThreadForBytecodeNativeCallbackTrampoline() { return Thread::Current(); }

}  // namespace vm
