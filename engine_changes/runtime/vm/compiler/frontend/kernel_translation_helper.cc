/*
 * Turns the numbers that a kernel uses for names into strings, interned symbols, libraries and
 * classes of the isolate group. A name is a pair in canonical_names, its parent and its string,
 * and walking the parents tells what it lies in. Lookups try the caches in info_ first, then the
 * group by name. A required lookup that finds nothing raises a compilation error in the plain
 * helper, while the building one makes the library or class. The lookups are virtual, so the
 * shared naming methods follow whichever helper they run in.
 */
#include "engine_changes/runtime/vm/compiler/frontend/kernel_translation_helper.h"

#include "engine/vm/exceptions.h"
#include "engine/vm/lib/map.h"
#include "engine/vm/lib/string.h"
#include "engine/vm/lib/typed_data.h"
#include "engine/vm/resolver.h"
#include "engine_changes/runtime/vm/class_finalizer.h"
#include "engine_changes/runtime/vm/compiler/frontend/declarations.h"

namespace vm::kernel {
namespace {

// Callers pass numbers from the kernel unchecked and rely on this test. ParentOf(-1), for
// instance, asks for element -2 and raises here.
uint32_t Uint32At(Value typed_data, int64_t index) {
  auto* data = As<TypedData>(typed_data);
  if (!data || index < 0 || index >= data->length) {
    RaiseCompilationError("The kernel refers to a name that isn't there.");
  }
  return reinterpret_cast<const uint32_t*>(data->data)[index];
}

}  // namespace

// ---- The kernel's tables --------------------------------------------------------------------

std::string TranslationHelper::StringAt(int64_t index) const {
  const uint32_t start = Uint32At(info_.string_offsets, index);
  // A string ends where the next begins, so the table needs one entry more than there are strings.
  // With offsets 0, 3, 8, string 1 is the five bytes from 3 on.
  const uint32_t end = Uint32At(info_.string_offsets, index + 1);
  const auto bytes = BytesIn(To<TypedData>(info_.string_data));
  if (end < start || end > bytes.size())
    RaiseCompilationError("A string of the kernel is damaged.");
  return {reinterpret_cast<const char*>(bytes.data()) + start, end - start};
}

int64_t TranslationHelper::ParentOf(int64_t name) const {
  // The parent is stored plus one, so that 0 can stand for the root. For name 5, element 10 is
  // read, and a 3 there means parent 2. Widening before the subtraction makes 0 into -1 instead of
  // a huge unsigned number.
  const int64_t parent = int64_t{Uint32At(info_.canonical_names, 2 * name)} - 1;
  // Names are told after their parents, so no chain of them is endless.
  if (parent >= name) RaiseCompilationError("A name of the kernel lies in itself.");
  return parent;
}

std::string TranslationHelper::NameAt(int64_t name) const {
  return StringAt(Uint32At(info_.canonical_names, 2 * name + 1));
}

// ---- Names of members -----------------------------------------------------------------------

Value TranslationHelper::ManglePrivateName(const Library* parent, std::string_view name) const {
  // Without a library even a name with an underscore is interned as it is.
  return parent && name.starts_with('_') ? MemberSymbol(group_, *parent, name)
                                         : group_.symbols.Symbol(group_.heap, name);
}

const Library* TranslationHelper::QualifierOf(int64_t name) const {
  // Null for a public name, which ManglePrivateName then leaves alone.
  return NameAt(name).starts_with('_') ? LookupLibraryByKernelLibrary(ParentOf(name)) : nullptr;
}

Value TranslationHelper::DartGetterName(int64_t name) const {
  return group_.symbols.Symbol(group_.heap, "get:" + ToUtf8(To<String>(MemberName(name))));
}

Value TranslationHelper::DartSetterName(int64_t name) const {
  return DartSetterName(QualifierOf(name), NameAt(name));
}

Value TranslationHelper::DartSetterName(const Library* parent, std::string_view name) const {
  // Both "x" and "x=" end up as "set:x". The sign has to go before mangling, while it is still the
  // last character.
  if (name.ends_with('=')) name.remove_suffix(1);
  const Value mangled = ManglePrivateName(parent, name);
  return group_.symbols.Symbol(group_.heap, "set:" + ToUtf8(To<String>(mangled)));
}

// A private name lies in its library's, that in the kind's, that in the class's or library's.
int64_t TranslationHelper::KindOf(int64_t member) const {
  // For a public m the parent is already the kind, such as "@methods". For _m the parent is the
  // library, and one more step up reaches the kind.
  return ParentOf(NameAt(member).starts_with('_') ? ParentOf(member) : member);
}

Value TranslationHelper::DartFactoryName(int64_t name) const {
  const int64_t klass = ParentOf(KindOf(name));
  // The class may be private itself, so its name is mangled with its own library before the
  // member's is appended, as in "C.named".
  const Value class_name =
      ManglePrivateName(LookupLibraryByKernelLibrary(ParentOf(klass)), NameAt(klass));
  return group_.symbols.Symbol(
      group_.heap, ToUtf8(To<String>(class_name)) + "." + ToUtf8(To<String>(MemberName(name))));
}

Value TranslationHelper::DartProcedureName(int64_t name) const {
  const std::string kind = NameAt(KindOf(name));
  if (kind == "@setters") return DartSetterName(name);
  if (kind == "@getters") return DartGetterName(name);
  if (kind == "@methods") return MemberName(name);
  // Whatever is no setter, getter or method is named after its class.
  return DartFactoryName(name);
}

Value TranslationHelper::ConstructorName(IsolateGroup& group, const Class& klass, Value name) {
  return group.symbols.Symbol(group.heap,
                              ToUtf8(To<String>(klass.name)) + "." + ToUtf8(To<String>(name)));
}

Value TranslationHelper::OtherGetterName(const IsolateGroup& group, Value name) {
  const std::string text = ToUtf8(To<String>(name));
  return group.symbols.Find(text.starts_with("get:") ? text.substr(4) : "get:" + text);
}

// ---- Libraries and classes ------------------------------------------------------------------

void TranslationHelper::LookupFailed(int64_t name) const {
  std::string text = "Lookup failed: " + NameAt(name);
  // The walk ends at -1, since ParentOf rejects a parent that isn't smaller than its child. The
  // text reads like "m in @methods in C in" the library's name.
  for (int64_t parent = ParentOf(name); parent >= 0; parent = ParentOf(parent)) {
    text += " in " + NameAt(parent);
  }
  RaiseCompilationError(text);
}

Library* TranslationHelper::LookupLibraryByKernelLibrary(int64_t name, bool required) const {
  HashedCollection& cache = To<HashedCollection>(info_.libraries_cache);
  if (const Value* known = Find(group_, cache, SmallInteger(name))) return &To<Library>(known[1]);
  Library* library = FindLibrary(group_, NameAt(name));
  // Only a hit is cached, so a library that is added after a failed lookup can still be found.
  if (library) {
    Put(group_, cache, SmallInteger(name), library->value());
  } else if (required) {
    LookupFailed(name);
  }
  return library;
}

Class* TranslationHelper::LookupClassByKernelClass(int64_t name, bool required) const {
  HashedCollection& cache = To<HashedCollection>(info_.classes_cache);
  if (const Value* known = Find(group_, cache, SmallInteger(name))) return &To<Class>(known[1]);
  // The library isn't required here, so that a failure is reported for the class, with its library
  // in the text.
  Library* library = LookupLibraryByKernelLibrary(ParentOf(name), false);
  Class* klass =
      library ? FindClass(group_, *library, ManglePrivateName(library, NameAt(name))) : nullptr;
  if (klass) {
    // This comes before the class is cached, because a later hit in the cache returns without
    // looking at the declaration.
    if (klass->declaration.is_in_bytecode()) ClassFinalizer::LoadDeclaration(group_, *klass);
    Put(group_, cache, SmallInteger(name), klass->value());
  } else if (required) {
    LookupFailed(name);
  }
  return klass;
}

Class& TranslationHelper::EnclosingClass(int64_t member) const {
  const int64_t enclosing = ParentOf(KindOf(member));
  // A parent of -1 means that the enclosing name is a library, whose own members belong to its
  // top_level class.
  Class& klass = ParentOf(enclosing) < 0
                     ? To<Class>(LookupLibraryByKernelLibrary(enclosing)->top_level)
                     : *LookupClassByKernelClass(enclosing);
  // A class that is being completed is left alone, or a lookup made during completion would start
  // it over.
  if (klass.state != Class::State::kCompleting) CompleteClass(group_, klass);
  return klass;
}

Library* BuildingTranslationHelper::LookupLibraryByKernelLibrary(int64_t name,
                                                                 bool required) const {
  // Asking with false gives null for a missing library, where a required lookup would raise before
  // one could be made.
  Library* known = TranslationHelper::LookupLibraryByKernelLibrary(name, false);
  if (known || !required) return known;
  return &FindOrAddLibrary(group(), info(), ManglePrivateName(nullptr, NameAt(name)));
}

Class* BuildingTranslationHelper::LookupClassByKernelClass(int64_t name, bool required) const {
  Class* known = TranslationHelper::LookupClassByKernelClass(name, false);
  if (known || !required) return known;
  // The library has to exist first, made if need be, because a private class name is mangled with
  // it.
  Library& library = *LookupLibraryByKernelLibrary(ParentOf(name));
  Class& klass = NewClass(group(), library, ManglePrivateName(&library, NameAt(name)));
  if (info().evaluation_library != library.value()) AddToLibrary(group(), library, klass);
  return &klass;
}

}  // namespace vm::kernel
