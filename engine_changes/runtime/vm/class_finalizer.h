// Completes classes declared by kernels: their superclasses first, then the members, then where
// the fields of their instances lie.
#pragma once

#include "engine/vm/isolate.h"

namespace vm {

class ClassFinalizer {
 public:
  // What IsolateGroup::complete_class points to.
  static void Complete(IsolateGroup& group, Class& klass);

  // What a class extends and which type parameters it has, unless that is known.
  static void LoadDeclaration(IsolateGroup& group, Class& klass);

  // For a class that a type mentions: the same, some time before the type is used. Classes mention
  // others without end, so they are read one after the other and not inside each other. Raises an
  // error when the class takes another number of type arguments; -1: the type has none.
  static void LoadMentioned(IsolateGroup& group, Class& klass, int64_t type_arguments);

  // The words of a class behind those of its superclass, for fields that have none yet; then the
  // virtual fields behind all others.
  static void LayOut(IsolateGroup& group, Class& klass);
};

// Where a named parameter's name stands among those that the prologue loads.
int64_t NamedParameterPosition(const Bytecode& bytecode, Value name, int64_t count);

}  // namespace vm
