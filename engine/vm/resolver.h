// Finding the members of a program by name, and reading and writing its fields.
#pragma once

#include <string_view>

#include "engine/vm/isolate.h"

namespace vm {

Library* FindLibrary(const IsolateGroup& group, std::string_view url);
Class* FindClass(const IsolateGroup& group, Library& library, std::string_view name);

// Static members of the class itself, or instance members of it and its superclasses.
enum class Side { kStatic, kInstance };
Function* FindFunction(const IsolateGroup& group, Class& klass, std::string_view name, Side side);
Field* FindField(const IsolateGroup& group, Class& klass, std::string_view name, Side side);

Class& ClassOf(const IsolateGroup& group, Value value);

// Where the members of a library, a class or an instance are found.
struct Members {
  Class& klass;
  Side side;
};
Members MembersOf(const IsolateGroup& group, Value container);
bool IsSubclass(const Class* klass, const Class& ancestor);
bool HasType(const IsolateGroup& group, Value value, const DeclaredType& type);

// The function or field that a reference of the program stands for now. Raises an error when there
// is none.
template <typename Member>
Member& MemberAt(const IsolateGroup& group, uint32_t reference);
Class& ClassAt(const IsolateGroup& group, uint32_t class_reference);

// An instance whose fields are null and whose native fields are zero.
HeapObject& NewInstance(Heap& heap, const Class& klass);

// The instance is absent for a static field, whose initializer runs if it hasn't yet.
Value ReadField(Isolate& isolate, Field& field, Value instance);
void WriteField(Isolate& isolate, Field& field, Value instance, Value value);

// What `name` means in a library, a class or an instance: the value of a field or getter, or a
// closure of the function. Absent when there is nothing of that name.
Value GetMember(Thread& thread, Value container, std::string_view name);

}  // namespace vm
