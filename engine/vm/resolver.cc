/*
 * Turns names and references into members, and reads and writes fields. A name first becomes a
 * symbol, with the key of the library if it is private; then the member lists of a class are
 * searched for that symbol by identity, and for instance members those of its superclasses too.
 * GetMember joins these steps with reading, calling or making a closure. References skip the names
 * and index the tables of the group. Classes are completed before their members or layout are
 * used, as their lists may not have been read until then.
 */
#include "engine/vm/resolver.h"

#include <algorithm>

#include "engine/vm/exceptions.h"
#include "engine/vm/lib/list.h"
#include "engine/vm/lib/string.h"
#include "engine/vm/vm_entry.h"

namespace vm {
namespace {

// These overloads let FindOwn treat functions and fields alike. A function is static here when it
// has no receiver.
bool IsStatic(const Function& function) { return !function.has_receiver(); }
bool IsStatic(const Field& field) { return field.is_static; }
bool IsAbstract(const Function& function) { return function.is_abstract; }
bool IsAbstract(const Field&) { return false; }

// Behind the key, or where it belongs.
std::string WithKey(const Library& library, std::string_view name) {
  // The key goes behind the whole name, prefix included: with a key "@1", "get:_x" becomes
  // "get:_x@1".
  return std::string(name) + ToUtf8(To<String>(library.private_key));
}

// The member of the class itself. An abstract one tells what subclasses have: it hides nothing that
// is inherited.
template <typename Member>
Member* FindOwn(IsolateGroup& group, const Class& klass, Value symbol, Side side,
                Value Class::*members) {
  for (Value element : FromFirstNamed<Member>(group, klass.*members, symbol)) {
    auto* member = As<Member>(element);
    // The name is compared again because the part may begin before the first match and goes on
    // past it. A static and an instance member may share a name, so a wrong side means to go on,
    // not to stop. Entries that aren't of this kind, such as the integers of removed fields, give
    // null and are skipped.
    if (member && member->name == symbol && IsStatic(*member) == (side == Side::kStatic) &&
        !IsAbstract(*member)) {
      return member;
    }
  }
  return nullptr;
}

// Calls `visit` with the class and its superclasses until it returns true. Static members aren't
// inherited.
template <typename Visit>
void WalkLevels(IsolateGroup& group, Class& klass, Side side, Visit visit) {
  for (Class* level = &klass; level; level = As<Class>(level->superclass)) {
    // This has to come before the visit, which would otherwise search lists that may not be filled
    // yet.
    CompleteClass(group, *level);
    if (visit(*level) || side == Side::kStatic) return;
  }
}

template <typename Member>
Member* FindMember(IsolateGroup& group, Class& klass, std::string_view name, Side side,
                   Value Class::*members) {
  Member* found = nullptr;
  WalkLevels(group, klass, side, [&](const Class& level) {
    // The symbol is looked up anew at each level, since a superclass may lie in another library,
    // where the same private name has another key. A null symbol means that no member can have the
    // name, so the level is passed over.
    const Value symbol = FindMemberSymbol(group, To<Library>(level.library), name);
    if (!symbol.IsNull()) found = FindOwn<Member>(group, level, symbol, side, members);
    return found != nullptr;
  });
  return found;
}

}  // namespace

// ---- Names ----------------------------------------------------------------------------------

bool IsPrivateName(std::string_view name) {
  // Both prefixes are four characters long: "get:_x" is judged as "_x" and is private, "get:x" is
  // not.
  if (name.starts_with("get:") || name.starts_with("set:")) name.remove_prefix(4);
  return name.starts_with('_');
}

Value MemberSymbol(IsolateGroup& group, const Library& library, std::string_view name) {
  return IsPrivateName(name) ? group.symbols.Symbol(group.heap, WithKey(library, name))
                             : group.symbols.Symbol(group.heap, name);
}

// Makes no symbol, so that asking for unknown names doesn't fill the table.
Value FindMemberSymbol(const IsolateGroup& group, const Library& library, std::string_view name) {
  return IsPrivateName(name) ? group.symbols.Find(WithKey(library, name))
                             : group.symbols.Find(name);
}

// ---- Looking up -----------------------------------------------------------------------------

Library* FindLibrary(const IsolateGroup& group, std::string_view url) {
  const Value symbol = group.symbols.Find(url);
  const auto found = std::ranges::find(group.libraries, symbol, &Library::url);
  // A url without a symbol belongs to no library; the test for null keeps such a search from
  // matching by accident.
  return symbol.IsNull() || found == group.libraries.end() ? nullptr : *found;
}

Class* FindClass(IsolateGroup& group, const Library& library, Value symbol) {
  for (Value klass : FromFirstNamed<Class>(group, library.classes, symbol)) {
    if (To<Class>(klass).name == symbol) return &To<Class>(klass);
  }
  return nullptr;
}

Class* FindClass(IsolateGroup& group, const Library& library, std::string_view name) {
  return FindClass(group, library, FindMemberSymbol(group, library, name));
}

Function* FindFunction(IsolateGroup& group, Class& klass, std::string_view name, Side side) {
  return FindMember<Function>(group, klass, name, side, &Class::functions);
}

Field* FindField(IsolateGroup& group, Class& klass, std::string_view name, Side side) {
  return FindMember<Field>(group, klass, name, side, &Class::fields);
}

Class& ClassOf(const IsolateGroup& group, Value value) { return *group.classes[ClassIdOf(value)]; }

namespace {

void Append(IsolateGroup& group, Value& list, Value element) {
  // The first addition replaces the list by a growable copy. `list` is a reference to the field of
  // the class or library, so the owner sees the new list at once.
  if (!As<GrowableList>(list)) list = NewGrowableList(group.heap, ElementsOf(list)).value();
  GrowableList& growable = To<GrowableList>(list);
  Insert(group.heap, growable, growable.length, element);
  // Comes after the insertion, so that whatever reacts to the change finds the new member in
  // place.
  group.ProgramChanged();
}

}  // namespace

void AddFunction(IsolateGroup& group, Class& klass, Function& function) {
  Append(group, klass.functions, function.value());
}

void AddField(IsolateGroup& group, Class& klass, Field& field) {
  Append(group, klass.fields, field.value());
}

void AddToLibrary(IsolateGroup& group, Library& library, Class& klass) {
  klass.library = library.value();
  Append(group, library.classes, klass.value());
}

Members MembersOf(const IsolateGroup& group, Value container) {
  // Libraries and classes are objects themselves, so they are tested first: asked for a member,
  // they give their static ones and not those of the class they are instances of.
  if (auto* library = As<Library>(container)) return {To<Class>(library->top_level), Side::kStatic};
  if (auto* klass = As<Class>(container)) return {*klass, Side::kStatic};
  return {ClassOf(group, container), Side::kInstance};
}

// A class counts as a subclass of itself, and null is a subclass of nothing.
bool IsSubclass(const Class* klass, const Class& ancestor) {
  while (klass && klass != &ancestor) klass = As<Class>(klass->superclass);
  return klass;
}

template <typename Member>
Member& MemberAt(const IsolateGroup& group, uint32_t reference) {
  // The subtraction is unsigned, so one comparison refuses numbers on both sides of the range.
  // With a first reference of 1048576, the number 5 gives 4293918725, far beyond the table.
  const uint32_t slot = reference - group.first_reference;
  if (slot < group.image_references) [[likely]] {
    // A slot that holds the other kind of member, such as a field where a function is wanted,
    // gives null and ends in the error below.
    if (auto* member = As<Member>(group.patch_table[slot])) [[likely]]
      return *member;
  }
  RaiseApiError(
      "A reference of the program stands for nothing here: the member isn't patchable, was never "
      "declared, or belongs to another program.");
}
// The header only declares the template, so the two kinds that other files link against are made
// here.
template Function& MemberAt<Function>(const IsolateGroup&, uint32_t);
template Field& MemberAt<Field>(const IsolateGroup&, uint32_t);

Class& ClassAt(const IsolateGroup& group, uint32_t class_reference) {
  const uint32_t index = class_reference - group.first_reference;
  if (index >= group.image_classes) {
    RaiseApiError(
        "A reference to a class stands for nothing here: it was never declared, or "
        "belongs to another program.");
  }
  // The classes of the image follow each other in the table from kFirstProgramClass on, in the
  // order of their references.
  return *group.classes[kFirstProgramClass + index];
}

// ---- Instances ------------------------------------------------------------------------------

HeapObject& NewInstance(IsolateGroup& group, Class& klass) {
  // The size, the native fields and the initial words are known only once the class is complete.
  CompleteClass(group, klass);
  HeapObject& instance =
      *group.heap.Allocate(klass.id, klass.instance_words * sizeof(Value), klass.native_fields);
  if (!klass.initial_words.IsNull()) {
    const auto words = ElementsOf(klass.initial_words);
    // The words come in pairs, a place and its value: the pair 3, v stores v in word 3.
    for (size_t i = 0; i < words.size(); i += 2) {
      instance.words()[IntegerOf(words[i])] = words[i + 1];
    }
  }
  return instance;
}

Value& InstanceWord(IsolateGroup& group, const Field& field, Value instance) {
  // Must be checked before the word is computed: in an object of another class the same index
  // would lie in a foreign field or outside the object.
  if (!instance.IsHeapObject() || !IsSubclass(&ClassOf(group, instance), To<Class>(field.owner))) {
    ThrowError(MemberText(field.name) + " isn't a field of " + ToText(instance, group.classes) +
               ".");
  }
  return group.heap.WordOf(*ObjectAt(instance), WordOf(group, field, instance));
}

int64_t WordOf(const IsolateGroup& group, const Field& field, Value instance) {
  if (!field.is_virtual) return field.index;
  // For a virtual field, the index is the number of a pair in a table of the instance's own class,
  // and the second of the pair is the word. Index 2 reads element 5. So one field can lie at
  // different words in different classes.
  return IntegerOf(ElementsOf(ClassOf(group, instance).virtual_fields)[2 * field.index + 1]);
}

Value ReadField(Isolate& isolate, Field& field, Value instance) {
  const Value current = field.is_static ? isolate.static_fields[field.index]
                                        : InstanceWord(isolate.group, field, instance);
  // Absent means not yet initialized, which differs from null: a field that holds null is returned
  // as it is.
  if (!current.IsAbsent()) return current;
  Value value;
  if (auto* initializer = As<Function>(field.initializer)) {
    value = Call(Thread::Current(), *initializer, {&instance, field.is_static ? 0u : 1u});
  } else if (field.is_late) {
    // Thrown before anything is written, so the field stays absent and can still be assigned
    // later.
    ThrowError("LateInitializationError: Field '" + MemberText(field.name) +
               "' has not been initialized.");
  }
  // Looks up the place again after the initializer has run, instead of keeping a reference to it
  // across the call. A field with neither an initializer nor `late` gets null here.
  WriteField(isolate, field, instance, value);
  return value;
}

void WriteField(Isolate& isolate, Field& field, Value instance, Value value) {
  (field.is_static ? isolate.static_fields[field.index]
                   : InstanceWord(isolate.group, field, instance)) = value;
}

Value GetMember(Thread& thread, Value container, std::string_view name) {
  Isolate& isolate = *thread.isolate;
  IsolateGroup& group = isolate.group;
  const Members members = MembersOf(group, container);
  const Side side = members.side;
  const Value receiver = side == Side::kStatic ? Value::Absent() : container;

  Field* field = nullptr;
  Function* getter = nullptr;
  Function* method = nullptr;
  // All three kinds are looked up at one level before going on to the superclass, so that a getter
  // in a subclass hides a field or method of the same name above it.
  WalkLevels(group, members.klass, side, [&](const Class& level) {
    const Library& library = To<Library>(level.library);
    const Value symbol = FindMemberSymbol(group, library, name);
    // Looked up apart from the plain name, as a getter alone leaves "x" without a symbol.
    const Value getter_symbol = FindMemberSymbol(group, library, "get:" + std::string(name));
    if (!symbol.IsNull()) {
      field = FindOwn<Field>(group, level, symbol, side, &Class::fields);
      method = FindOwn<Function>(group, level, symbol, side, &Class::functions);
    }
    if (!getter_symbol.IsNull()) {
      getter = FindOwn<Function>(group, level, getter_symbol, side, &Class::functions);
    }
    return field || getter || method;
  });

  if (field) return ReadField(isolate, *field, receiver);
  if (getter) return Call(thread, *getter, {&receiver, side == Side::kStatic ? 0u : 1u});
  if (!method) return Value::Absent();
  // An absent receiver, as for static functions, leaves the closure with nothing bound.
  return NewClosure(group, *method, receiver).value();
}

Closure& NewClosure(IsolateGroup& group, Function& function, Value bound) {
  Closure& closure = group.heap.New<Closure>();
  closure.function = function.value();
  closure.bound = bound;
  return closure;
}

}  // namespace vm
