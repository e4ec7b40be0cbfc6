/*
 * Copies the words of the objects that describe a program, so that an update read over them can be
 * compared with the old state or undone. The constructor saves everything into one vector and has
 * to run before ReloadPhase2LoadKernel changes the objects. Later lookups go by object to an
 * offset in that vector. Undoing takes both RollbackLibraries, for words and static fields, and
 * RestoreOriginalClassTable, for the tables.
 */
#include "engine_changes/runtime/vm/program_reload_context.h"

#include <algorithm>

#include "engine/vm/lib/list.h"

namespace vm {

ProgramReloadContext::ProgramReloadContext(IsolateGroup& group) : group_(group), tables_(group) {
  for (const auto& isolate : group.isolates()) static_fields_.push_back(isolate->static_fields);
  // Most of a program are functions with their code.
  size_t members = 0;
  for (const Class* klass : group.classes) {
    if (klass) members += ElementsOf(klass->functions).size() + ElementsOf(klass->fields).size();
  }
  // Only an estimate that saves reallocations. Too low a guess costs time, not correctness.
  copies_.reserve(2 * members + 5 * group.classes.size());
  words_.reserve((members * (sizeof(Function) + sizeof(Code) + sizeof(Value)) +
                  group.classes.size() * (sizeof(Class) + 4 * sizeof(Array))) /
                 sizeof(Value));
  for (const Class* klass : group.classes) {
    if (klass) SaveClass(*klass);
  }
  for (const Library* library : group.libraries) {
    Save(library->value(), Later::kFound);
    Save(library->classes, Later::kWrittenBack);
    SaveClass(To<Class>(library->top_level));
  }
}

void ProgramReloadContext::SaveClass(const Class& klass) {
  // A class reached both through the class table and as a library's top level is saved once.
  if (found_by_object_.contains(&klass)) return;
  Save(klass.value(), Later::kFound);
  for (Value list : {klass.fields, klass.functions, klass.virtual_fields, klass.initial_words}) {
    Save(list, Later::kFound);
  }
  for (Value list : {klass.fields, klass.functions}) {
    for (Value member : ElementsOf(list)) {
      Save(member, Later::kWrittenBack);
      if (auto* function = As<Function>(member)) Save(function->code, Later::kWrittenBack);
    }
  }
}

void ProgramReloadContext::Save(Value value, Later later) {
  if (!value.IsHeapObject()) return;
  HeapObject* object = ObjectAt(value);
  // Arrays have a size of 0 and carry their length instead: a header of 3 words and 4 elements
  // make 7.
  const size_t count = object->size_words
                           ? object->size_words
                           : sizeof(Array) / sizeof(Value) + To<Array>(value).length();
  // Offsets, not pointers, because words_ may still move while it grows.
  if (later == Later::kFound) found_by_object_.emplace(object, words_.size());
  copies_.push_back({object, words_.size(), count});
  words_.insert(words_.end(), object->words(), object->words() + count);
  // The elements are in an array of their own, which could change while the list's words stay the
  // same.
  if (auto* list = As<GrowableList>(value)) Save(list->elements, later);
}

// Reads the copy where one can be found and the live object otherwise. A growable list gives the
// count itself, since its array may be longer than what is in use.
std::vector<Value> ProgramReloadContext::Elements(Value list) const {
  if (list.IsNull()) return {};
  const auto words_of = [&](Value object) {
    const auto found = found_by_object_.find(ObjectAt(object));
    return found == found_by_object_.end() ? ObjectAt(object)->words()
                                           : words_.data() + found->second;
  };
  const auto* growable =
      As<GrowableList>(list) ? reinterpret_cast<const GrowableList*>(words_of(list)) : nullptr;
  const auto* array =
      reinterpret_cast<const Array*>(words_of(growable ? growable->elements : list));
  return {array->data(), array->data() + (growable ? growable->length : array->length())};
}

Value ProgramReloadContext::ReloadPhase2LoadKernel(kernel::KernelLoader& loader) {
  // The loader's hook refers to this context, which has to outlive its use.
  group_.set_old_classes([this](const Class& klass) { return OldClassOrNull(klass); });
  const Value result = loader.LoadProgram(false);
  return IsErrorObject(result) ? result : Value();
}

void ProgramReloadContext::PropagateLibraryModified(
    const std::vector<std::vector<size_t>>& imported_by, size_t library,
    std::vector<bool>& modified) {
  std::vector<size_t> pending = {library};
  modified[library] = true;
  while (!pending.empty()) {
    const size_t next = pending.back();
    pending.pop_back();
    for (size_t importer : imported_by[next]) {
      // Marked before it is queued, so circular imports come to an end. If 1 imports 0, and both 0
      // and 2 import 1, then a change in 0 marks all three once.
      if (modified[importer]) continue;
      modified[importer] = true;
      pending.push_back(importer);
    }
  }
}

namespace {

class InstanceCollector final : public RootVisitor {
 public:
  using RootVisitor::Visit;
  void Visit(Value value) override {
    if (IsProgramInstance(value)) instances.insert(ObjectAt(value));
  }
  std::unordered_set<const HeapObject*> instances;
};

}  // namespace

// Takes the instances among the canonical objects of now and removes those that the saved tables
// had already.
std::unordered_set<const HeapObject*> ProgramReloadContext::NewConstants() const {
  InstanceCollector before, now;
  tables_.canonical.VisitRoots(before);
  group_.canonical.VisitRoots(now);
  for (const HeapObject* constant : before.instances) now.instances.erase(constant);
  // A member of a local isn't moved by itself on return, so without std::move the set would be
  // copied.
  return std::move(now.instances);
}

// Each object is overwritten where it is, so references to it stay good.
void ProgramReloadContext::RollbackLibraries() {
  for (const Copy& copy : copies_) {
    std::copy_n(words_.data() + copy.offset, copy.count, copy.object->words());
  }
  for (size_t i = 0; i < static_fields_.size(); ++i) {
    // Matched by position, so the group must have the same isolates in the same order as at
    // construction.
    group_.isolates()[i]->static_fields = static_fields_[i];
  }
}

void ProgramReloadContext::RestoreOriginalClassTable() {
  group_.RestoreOriginalClassTable(tables_);
}

}  // namespace vm
