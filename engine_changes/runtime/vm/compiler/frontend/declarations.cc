#include "engine_changes/runtime/vm/compiler/frontend/declarations.h"

#include <algorithm>
#include <string>

#include "engine/vm/exceptions.h"
#include "engine/vm/lib/list.h"
#include "engine/vm/resolver.h"
#include "engine/vm/types.h"
#include "engine_changes/runtime/vm/compiler/frontend/kernel_translation_helper.h"
#include "engine_changes/runtime/vm/member_resolver.h"

namespace vm::kernel {

// ---- Libraries and classes ------------------------------------------------------------------

Library& FindOrAddLibrary(IsolateGroup& group, KernelProgramInfo& info, Value url) {
  const bool is_evaluation = ToText(url, group.classes) == "evaluate:source";
  if (auto* evaluated = As<Library>(info.evaluation_library); evaluated && is_evaluation) {
    return *evaluated;
  }
  const auto found = std::ranges::find(group.libraries, url, &Library::url);
  if (found != group.libraries.end()) return **found;

  Library& library = group.heap.New<Library>();
  library.url = url;
  library.classes = group.heap.NewArray(0).value();
  // Even one that turns out to be damaged has a class for its own members.
  Class& top_level = NewClass(group, library, group.symbols.Symbol(group.heap, ""));
  top_level.state = Class::State::kComplete;
  library.top_level = top_level.value();
  if (is_evaluation) {
    library.private_key = group.symbols.Symbol(group.heap, "");
    info.evaluation_library = library.value();
  } else {
    group.AddLibrary(library);
  }
  return library;
}

Class& NewClass(IsolateGroup& group, Library& library, Value name) {
  Class& klass = group.heap.New<Class>();
  klass.name = name;
  klass.library = library.value();
  klass.fields = klass.functions = group.heap.NewArray(0).value();
  group.AddClass(klass);
  return klass;
}

namespace {

KernelProgramInfo& InfoOf(Value script) {
  auto* declared = As<Script>(script);
  auto* info = declared ? As<KernelProgramInfo>(declared->info) : nullptr;
  if (!info) RaiseCompilationError("Code was declared by a script without a kernel.");
  return *info;
}

}  // namespace

KernelProgramInfo& InfoOf(const Class& klass) { return InfoOf(klass.script); }

KernelProgramInfo& InfoOf(const Function& function) {
  return function.script.IsNull() ? InfoOf(To<Class>(function.owner)) : InfoOf(function.script);
}

void RaiseUnsupportedImport(std::string_view url) {
  RaiseCompilationError("import of " + std::string(url) +
                        " is not supported in the current Dart runtime");
}

// ---- Members --------------------------------------------------------------------------------

namespace {

// What stands for fields that an update has removed.
constexpr int64_t kRemovedInstanceField = 0;
constexpr int64_t kRemovedStaticField = 1;

// The virtual fields that a class inherits, in an array of its own.
std::vector<Value> InheritedVirtualFields(const Class& klass) {
  auto* superclass = As<Class>(klass.superclass);
  if (!superclass) return {};
  if (superclass->virtual_fields.IsNull()) {
    if (superclass->declaration.is_in_bytecode()) {
      Log(Stream::kError, "[halvex] Class " + MemberText(superclass->name) +
                              " is declared in bytecode, but has not set virtual fields.\n");
    }
    return {};
  }
  const auto fields = ElementsOf(superclass->virtual_fields);
  return {fields.begin(), fields.end()};
}

// Whether the annotations of a constructor say that it converts instances for an update.
bool IsMigrationGuide(IsolateGroup& group, Value annotations) {
  if (!IsList(annotations) || ElementsOf(annotations).empty()) return false;
  auto* pragma = As<Pragma>(ElementsOf(annotations)[0]);
  return pragma && ToText(pragma->name, group.classes) == "vm:migration-guide";
}

}  // namespace

ClassMembers::ClassMembers(IsolateGroup& group, Class& klass)
    : group_(group),
      klass_(klass),
      is_replaced_(group.old_class_of && group.old_class_of(klass)),
      virtual_fields_(InheritedVirtualFields(klass)) {
  if (!is_replaced_) return;
  const auto current = ElementsOf(klass.fields);
  fields_.assign(current.begin(), current.end());
  is_declared_.resize(fields_.size());
  for (size_t i = 0; i < fields_.size(); ++i) {
    if (auto* field = As<Field>(fields_[i])) old_places_[field->name.bits()] = i;
  }
}

void ClassMembers::Add(Field& field) {
  const auto add_virtual = [&] {
    field.is_virtual = true;
    field.index = virtual_fields_.size() / 2;
    virtual_fields_.insert(virtual_fields_.end(), {field.value(), SmallInteger(0)});
  };
  const auto old_place = old_places_.find(field.name.bits());
  const Field* old =
      old_place == old_places_.end() ? nullptr : As<Field>(fields_[old_place->second]);
  if (!old || old->is_static != field.is_static) {
    if (field.is_static) {
      field.index = group_.AddStaticField(field.initial_value);
    } else if (is_replaced_) {
      add_virtual();
    }
    fields_.push_back(field.value());
    return;
  }
  is_declared_[old_place->second] = true;
  fields_[old_place->second] = field.value();
  if (old->is_virtual) {
    // Those of the class's own stand behind the inherited ones. An attempt to read the class that
    // failed may have left some.
    add_virtual();
  } else {
    // A constant is another one for whoever reads the old field.
    field.index =
        field.is_static && field.is_const ? group_.AddStaticField(field.initial_value) : old->index;
  }
}

void ClassMembers::Add(Function& function) {
  functions_.push_back(function.value());
  function_names_.insert(function.name.bits());
  if (function.kind == FunctionKind::kConstructor) ReadMarks(function);
  if (function.kind != FunctionKind::kRegular && function.kind != FunctionKind::kGetter) return;
  const Value other = TranslationHelper::OtherGetterName(group_, function.name);
  if (!other.IsNull()) function_names_.insert(other.bits());
}

void ClassMembers::ReadMarks(const Function& constructor) {
  klass_.is_const |= constructor.is_const;
  if (!IsMigrationGuide(group_, constructor.annotations)) return;
  if (!klass_.migration_guide.IsNull()) {
    Log(Stream::kError,
        "[halvex] Class '" + MemberText(klass_.name) + "' has multiple migration guide\n");
  }
  klass_.migration_guide = constructor.value();
}

void ClassMembers::AddEnumSentinel() {
  Field& sentinel = group_.heap.New<Field>();
  sentinel.position = -1;
  sentinel.patch_slot = sentinel.index = -1;
  sentinel.owner = klass_.value();
  sentinel.is_static = sentinel.is_const = sentinel.is_final = true;
  sentinel.name = group_.symbols.Symbol(group_.heap, "_deleted_enum_sentinel");
  sentinel.type = SimpleType(group_, TypeKind::kDynamic).value();
  sentinel.initial_value = Value::Absent();
  Add(sentinel);
}

// An instance field that is gone leaves its word, for precompiled code may use it.
void ClassMembers::KeepWhatIsGone() {
  if (!is_replaced_) return;
  std::unordered_set<uintptr_t> added_names;
  for (size_t i = is_declared_.size(); i < fields_.size(); ++i) {
    added_names.insert(To<Field>(fields_[i]).name.bits());
  }
  for (size_t i = 0; i < is_declared_.size(); ++i) {
    const Field* field = As<Field>(fields_[i]);
    if (is_declared_[i] || !field) continue;
    if (field->is_static) {
      const bool became_another = added_names.contains(field->name.bits());
      if (became_another) fields_[i] = SmallInteger(kRemovedStaticField);
      continue;
    }
    klass_.fields_removed = true;
    fields_[i] = SmallInteger(kRemovedInstanceField);
  }
}

void ClassMembers::Finish(bool discard_fields) {
  if (klass_.is_enum) AddEnumSentinel();
  KeepWhatIsGone();
  if (discard_fields) virtual_fields_.clear();
  klass_.virtual_fields = NewArrayOf(group_.heap, virtual_fields_).value();
  if (!discard_fields) klass_.fields = NewArrayOf(group_.heap, fields_).value();

  for (Value old : ElementsOf(klass_.functions)) {
    const Function& function = To<Function>(old);
    const Field* field = As<Field>(function.data);
    const bool has_lost_field =
        field && klass_.fields_removed && !FindOwnField(group_, klass_, field->name);
    if (!function_names_.contains(function.name.bits()) && !has_lost_field) {
      functions_.push_back(old);
    }
  }
  klass_.functions = NewArrayOf(group_.heap, functions_).value();
}

}  // namespace vm::kernel
