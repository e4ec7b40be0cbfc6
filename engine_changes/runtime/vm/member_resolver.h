// The members that calls by name reach, and those that are made when a name is first asked for:
// accessors of fields, closures of methods, dispatchers, and the checks of dynamic calls.
#pragma once

#include <span>

#include "engine/vm/isolate.h"

namespace vm {

// The function that a call of `symbol` reaches in instances of a class, or null.
Function* ResolveMember(IsolateGroup& group, Class& klass, Value symbol);
// The same for a reference from bytecode, which may mean a static member too.
Function* ResolveReference(IsolateGroup& group, Class& klass, Value symbol);
// A field of the class itself, of either kind.
Field* FindOwnField(IsolateGroup& group, Class& klass, Value symbol);

// The function that checks the arguments of a dynamic call; the target itself where there is
// nothing to check.
Function& DynamicInvocationForwarder(IsolateGroup& group, Function& target);

// A getter or setter that just reads or writes the field. It isn't added to the class.
Function& NewAccessor(IsolateGroup& group, Field& field, bool is_setter, Value name);
Function& NewFieldInitializer(IsolateGroup& group, Field& field);

// A function of a kind for which the interpreter has ready-made bytecode.
Function& NewSynthetic(IsolateGroup& group, FunctionKind kind, bool is_static, Value name,
                       Value owner, Value data);
Value PlainSignature(IsolateGroup& group, std::span<const Value> parameters, Value result);

const char* FunctionKindName(FunctionKind kind);

}  // namespace vm
