// Finding the members of a program by name, and reading and writing its fields.
#pragma once

#include <string_view>

#include "engine/vm/isolate.h"
#include "engine/vm/lib/list.h"

namespace vm {

// ---- Names ----------------------------------------------------------------------------------
// A getter of x is called "get:x", a setter "set:x". A name that begins with "_" is followed by the
// key of its library, so that no other library's name is the same.

bool IsPrivateName(std::string_view name);
// The symbol for a name as code of the library writes it.
Value MemberSymbol(IsolateGroup& group, const Library& library, std::string_view name);
// The same, or null when nothing in the program has this name.
Value FindMemberSymbol(const IsolateGroup& group, const Library& library, std::string_view name);

// ---- Looking up -----------------------------------------------------------------------------

Library* FindLibrary(const IsolateGroup& group, std::string_view url);
Class* FindClass(IsolateGroup& group, const Library& library, Value symbol);
Class* FindClass(IsolateGroup& group, const Library& library, std::string_view name);

// The part of a list of members that begins with the first of this name; in short lists it may
// begin earlier. Whoever looks for one that is static, say, goes on from there.
template <typename Member>
std::span<Value> FromFirstNamed(IsolateGroup& group, Value members, Value symbol) {
  constexpr size_t kShort = 16;
  const auto elements = ElementsOf(members);
  if (elements.size() <= kShort) return elements;
  IsolateGroup::NameIndex& index = group.name_indexes[members.bits()];
  for (; index.covered < elements.size(); ++index.covered) {
    auto* member = As<Member>(elements[index.covered]);  // integers stand for removed fields
    if (member) index.places.emplace(member->name.bits(), index.covered);
  }
  const auto found = index.places.find(symbol.bits());
  return found == index.places.end() ? std::span<Value>() : elements.subspan(found->second);
}

// Static members of the class itself, or instance members of it and its superclasses.
enum class Side { kStatic, kInstance };
Function* FindFunction(IsolateGroup& group, Class& klass, std::string_view name, Side side);
Field* FindField(IsolateGroup& group, Class& klass, std::string_view name, Side side);

Class& ClassOf(const IsolateGroup& group, Value value);

// Where the members of a library, a class or an instance are found.
struct Members {
  Class& klass;
  Side side;
};
Members MembersOf(const IsolateGroup& group, Value container);
bool IsSubclass(const Class* klass, const Class& ancestor);

// Members lie in the order in which they were added.
void AddFunction(IsolateGroup& group, Class& klass, Function& function);
void AddField(IsolateGroup& group, Class& klass, Field& field);
void AddToLibrary(IsolateGroup& group, Library& library, Class& klass);

// Has the rest of a class declared in bytecode read.
inline void CompleteClass(IsolateGroup& group, Class& klass) {
  if (klass.state != Class::State::kComplete) group.complete_class(group, klass);
}

// The function or field that a reference of the program stands for now. Raises an error when there
// is none.
template <typename Member>
Member& MemberAt(const IsolateGroup& group, uint32_t reference);
Class& ClassAt(const IsolateGroup& group, uint32_t class_reference);

// ---- Instances ------------------------------------------------------------------------------

// An instance whose fields have what they start as and whose native fields are zero.
HeapObject& NewInstance(IsolateGroup& group, Class& klass);

// `bound` goes in front of the arguments unless it is absent.
Closure& NewClosure(IsolateGroup& group, Function& function, Value bound);

// The word of an instance in which the field lies.
int64_t WordOf(const IsolateGroup& group, const Field& field, Value instance);

// The place of a field, which may be absent there. Throws when the instance doesn't have the field.
Value& InstanceWord(IsolateGroup& group, const Field& field, Value instance);

// The instance is absent for a static field. The initializer runs if it hasn't yet.
Value ReadField(Isolate& isolate, Field& field, Value instance);
void WriteField(Isolate& isolate, Field& field, Value instance, Value value);

// What `name` means in a library, a class or an instance: the value of a field or getter, or a
// closure of the function. Absent when there is nothing of that name.
Value GetMember(Thread& thread, Value container, std::string_view name);

}  // namespace vm
