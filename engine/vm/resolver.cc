#include "engine/vm/resolver.h"

#include <algorithm>

#include "engine/vm/exceptions.h"
#include "engine/vm/lib/list.h"
#include "engine/vm/vm_entry.h"

namespace vm {
namespace {

bool IsStatic(const Function& function) { return !function.has_receiver(); }
bool IsStatic(const Field& field) { return field.is_static; }

template <typename Member>
Member* FindMember(const IsolateGroup& group, Class& klass, std::string_view name, Side side,
                   Value Class::*members) {
  const Value symbol = group.symbols.Find(name);
  if (symbol.IsNull()) return nullptr;
  for (Class* level = &klass; level; level = As<Class>(level->superclass)) {
    for (Value element : ElementsOf(level->*members)) {
      Member& member = To<Member>(element);
      if (member.name == symbol && IsStatic(member) == (side == Side::kStatic)) return &member;
    }
    if (side == Side::kStatic) break;
  }
  return nullptr;
}

Value& InstanceWord(const IsolateGroup& group, const Field& field, Value instance) {
  if (!IsProgramInstance(instance) ||
      !IsSubclass(&ClassOf(group, instance), To<Class>(field.owner))) {
    ThrowError(ToText(field.name, group.classes) + " isn't a field of " +
               ToText(instance, group.classes) + ".");
  }
  return ObjectAt(instance)->words()[field.index];
}

}  // namespace

Library* FindLibrary(const IsolateGroup& group, std::string_view url) {
  const Value symbol = group.symbols.Find(url);
  const auto found = std::ranges::find(group.libraries, symbol, &Library::url);
  return symbol.IsNull() || found == group.libraries.end() ? nullptr : *found;
}

Class* FindClass(const IsolateGroup& group, Library& library, std::string_view name) {
  const Value symbol = group.symbols.Find(name);
  for (Value klass : ElementsOf(library.classes)) {
    if (To<Class>(klass).name == symbol) return &To<Class>(klass);
  }
  return nullptr;
}

Function* FindFunction(const IsolateGroup& group, Class& klass, std::string_view name, Side side) {
  return FindMember<Function>(group, klass, name, side, &Class::functions);
}

Field* FindField(const IsolateGroup& group, Class& klass, std::string_view name, Side side) {
  return FindMember<Field>(group, klass, name, side, &Class::fields);
}

Class& ClassOf(const IsolateGroup& group, Value value) { return *group.classes[ClassIdOf(value)]; }

Members MembersOf(const IsolateGroup& group, Value container) {
  if (auto* library = As<Library>(container)) return {To<Class>(library->top_level), Side::kStatic};
  if (auto* klass = As<Class>(container)) return {*klass, Side::kStatic};
  return {ClassOf(group, container), Side::kInstance};
}

bool IsSubclass(const Class* klass, const Class& ancestor) {
  while (klass && klass != &ancestor) klass = As<Class>(klass->superclass);
  return klass;
}

bool HasType(const IsolateGroup& group, Value value, const DeclaredType& type) {
  if (value.IsNull()) return type.nullable;
  switch (type.kind) {
    case Type::Kind::kAny:
      return true;
    case Type::Kind::kBoolean:
      return value.IsBoolean();
    case Type::Kind::kInteger:
      return IsInteger(value);
    case Type::Kind::kDouble:
      return As<Double>(value);
    case Type::Kind::kString:
      return As<String>(value);
    case Type::Kind::kList:
      return IsList(value);
    case Type::Kind::kTypedData:
      return As<TypedData>(value);
    case Type::Kind::kClosure:
      return As<Closure>(value);
    case Type::Kind::kInstance:
      return IsSubclass(&ClassOf(group, value), *group.classes[type.class_id]);
  }
  return false;
}

template <typename Member>
Member& MemberAt(const IsolateGroup& group, uint32_t reference) {
  const uint32_t slot = reference - group.first_reference;
  if (slot < group.patch_table.size()) [[likely]] {
    if (auto* member = As<Member>(group.patch_table[slot])) [[likely]]
      return *member;
  }
  RaiseApiError(
      "A reference of the program stands for nothing here: the member isn't patchable, was never "
      "declared, or belongs to another program.");
}
template Function& MemberAt<Function>(const IsolateGroup&, uint32_t);
template Field& MemberAt<Field>(const IsolateGroup&, uint32_t);

Class& ClassAt(const IsolateGroup& group, uint32_t class_reference) {
  const uint32_t index = class_reference - group.first_reference;
  if (index >= group.classes.size() - kFirstProgramClass) {
    RaiseApiError(
        "A reference to a class stands for nothing here: it was never declared, or "
        "belongs to another program.");
  }
  return *group.classes[kFirstProgramClass + index];
}

HeapObject& NewInstance(Heap& heap, const Class& klass) {
  return *heap.Allocate(klass.id, klass.instance_words * sizeof(Value), klass.native_fields);
}

Value ReadField(Isolate& isolate, Field& field, Value instance) {
  if (!field.is_static) return InstanceWord(isolate.group, field, instance);
  const size_t index = field.index;
  if (!isolate.static_fields[index].IsAbsent()) return isolate.static_fields[index];
  Value value;
  if (auto* initializer = As<Function>(field.initializer)) {
    value = Call(Thread::Current(), *initializer, {});
  }
  return isolate.static_fields[index] = value;
}

void WriteField(Isolate& isolate, Field& field, Value instance, Value value) {
  (field.is_static ? isolate.static_fields[field.index]
                   : InstanceWord(isolate.group, field, instance)) = value;
}

Value GetMember(Thread& thread, Value container, std::string_view name) {
  Isolate& isolate = *thread.isolate;
  const IsolateGroup& group = isolate.group;
  const auto [klass, side] = MembersOf(group, container);
  const Value receiver = side == Side::kStatic ? Value::Absent() : container;

  if (Field* field = FindField(group, klass, name, side)) {
    return ReadField(isolate, *field, receiver);
  }
  Function* function = FindFunction(group, klass, name, side);
  if (!function) return Value::Absent();
  if (function->kind == FunctionDeclaration::Kind::kGetter) {
    return Call(thread, *function, {&receiver, 1});
  }
  Closure& closure = isolate.group.heap.New<Closure>();
  closure.function = function->value();
  closure.bound = receiver;
  return closure.value();
}

}  // namespace vm
