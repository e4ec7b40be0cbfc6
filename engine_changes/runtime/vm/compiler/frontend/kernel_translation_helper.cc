#include "engine_changes/runtime/vm/compiler/frontend/kernel_translation_helper.h"

#include "engine/vm/exceptions.h"
#include "engine/vm/lib/map.h"
#include "engine/vm/lib/string.h"
#include "engine/vm/lib/typed_data.h"
#include "engine/vm/resolver.h"
#include "engine_changes/runtime/vm/compiler/frontend/bytecode_reader.h"
#include "engine_changes/runtime/vm/member_resolver.h"

namespace vm::kernel {
namespace {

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
  const uint32_t end = Uint32At(info_.string_offsets, index + 1);
  const auto bytes = BytesIn(To<TypedData>(info_.string_data));
  if (end < start || end > bytes.size())
    RaiseCompilationError("A string of the kernel is damaged.");
  return {reinterpret_cast<const char*>(bytes.data()) + start, end - start};
}

int64_t TranslationHelper::ParentOf(int64_t name) const {
  const int64_t parent = int64_t{Uint32At(info_.canonical_names, 2 * name)} - 1;
  // Names are told after their parents, so no chain of them is endless.
  if (parent >= name) RaiseCompilationError("A name of the kernel lies in itself.");
  return parent;
}

std::string TranslationHelper::NameAt(int64_t name) const {
  return StringAt(Uint32At(info_.canonical_names, 2 * name + 1));
}

// The section ends with the number of mappings; each lies in front of the next.
int64_t TranslationHelper::MetadataOffset(std::string_view metadata, uint32_t node_offset) const {
  const Reader mappings(info_.metadata_mappings);
  int64_t at = mappings.size() - 4;
  if (at < 0) return -1;
  for (uint32_t left = mappings.UInt32At(at); left > 0; --left) {
    const int64_t entries = mappings.UInt32At(at -= 4);
    at -= 8 * entries;
    const int64_t first = at;
    const uint32_t name = mappings.UInt32At(at -= 4);
    if (StringAt(name) != metadata) continue;
    for (int64_t entry = 0; entry < entries; ++entry) {
      if (mappings.UInt32At(first + 8 * entry) == node_offset) {
        return mappings.UInt32At(first + 8 * entry + 4);
      }
    }
    return -1;
  }
  return -1;
}

// ---- Names of members -----------------------------------------------------------------------

Value TranslationHelper::ManglePrivateName(const Library* parent, std::string_view name) const {
  return parent && name.starts_with('_') ? MemberSymbol(group_, *parent, name)
                                         : group_.symbols.Symbol(group_.heap, name);
}

const Library* TranslationHelper::QualifierOf(int64_t name) const {
  return NameAt(name).starts_with('_') ? LookupLibraryByKernelLibrary(ParentOf(name)) : nullptr;
}

Value TranslationHelper::DartGetterName(int64_t name) const {
  const Value mangled = ManglePrivateName(QualifierOf(name), NameAt(name));
  return group_.symbols.Symbol(group_.heap, "get:" + ToUtf8(To<String>(mangled)));
}

Value TranslationHelper::DartSetterName(int64_t name) const {
  return DartSetterName(QualifierOf(name), NameAt(name));
}

Value TranslationHelper::DartSetterName(const Library* parent, std::string_view name) const {
  if (name.ends_with('=')) name.remove_suffix(1);
  const Value mangled = ManglePrivateName(parent, name);
  return group_.symbols.Symbol(group_.heap, "set:" + ToUtf8(To<String>(mangled)));
}

Value TranslationHelper::DartFactoryName(int64_t name) const {
  // A private name lies in its library's, that in the kind's, that in the class's.
  const bool is_private = NameAt(name).starts_with('_');
  const int64_t klass = ParentOf(ParentOf(is_private ? ParentOf(name) : name));
  const Value class_name =
      ManglePrivateName(LookupLibraryByKernelLibrary(ParentOf(klass)), NameAt(klass));
  const Value member = ManglePrivateName(QualifierOf(name), NameAt(name));
  return group_.symbols.Symbol(group_.heap,
                               ToUtf8(To<String>(class_name)) + "." + ToUtf8(To<String>(member)));
}

Value TranslationHelper::DartProcedureName(int64_t name) const {
  const bool is_private = NameAt(name).starts_with('_');
  const std::string kind = NameAt(ParentOf(is_private ? ParentOf(name) : name));
  if (kind == "@setters") return DartSetterName(name);
  if (kind == "@getters") return DartGetterName(name);
  if (kind == "@methods") return ManglePrivateName(QualifierOf(name), NameAt(name));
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
  for (int64_t parent = ParentOf(name); parent > 0; parent = ParentOf(parent)) {
    text += " in " + NameAt(parent);
  }
  RaiseCompilationError(text);
}

Library* TranslationHelper::LookupLibraryByKernelLibrary(int64_t name, bool required) const {
  HashedCollection& cache = To<HashedCollection>(info_.libraries_cache);
  if (const Value* known = Find(group_, cache, SmallInteger(name))) return &To<Library>(known[1]);
  Library* library = FindLibrary(group_, NameAt(name));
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
  Library* library = LookupLibraryByKernelLibrary(ParentOf(name), false);
  Class* klass = library ? FindClass(*library, ManglePrivateName(library, NameAt(name))) : nullptr;
  if (klass) {
    const bool is_named = klass->state == Class::State::kNamed;
    if (is_named && klass->declaration.is_in_bytecode()) {
      BytecodeReader::LoadClassDeclaration(group_, *klass);
    }
    Put(group_, cache, SmallInteger(name), klass->value());
  } else if (required) {
    LookupFailed(name);
  }
  return klass;
}

}  // namespace vm::kernel
