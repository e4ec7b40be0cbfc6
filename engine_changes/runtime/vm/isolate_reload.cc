#include "engine_changes/runtime/vm/isolate_reload.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <unordered_map>

#include "engine/vm/api_call.h"
#include "engine/vm/exceptions.h"
#include "engine/vm/lib/list.h"
#include "engine/vm/resolver.h"
#include "engine/vm/types.h"
#include "engine_changes/runtime/vm/class_finalizer.h"
#include "engine_changes/runtime/vm/interpreter.h"
#include "engine_changes/runtime/vm/qp_stat.h"

namespace vm {
namespace {

int64_t WallClockMilliseconds() {
  using namespace std::chrono;
  return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

void Trace(const std::string& line) {
  if (flags.trace_reload) Log(Stream::kError, line);
}

void Warn(const std::string& text) { Log(Stream::kError, "[halvex] " + text + "\n"); }

// What the machine has made for the members of a class as it was.
bool IsMadeOnDemand(const Function& function) {
  return function.kind >= FunctionKind::kImplicitGetter &&
         function.kind != FunctionKind::kFieldInitializer;
}

// Members of a class by their names.
template <typename Member>
class NamedMembers {
 public:
  explicit NamedMembers(const std::vector<Value>& members) {
    for (Value value : members) {
      auto* member = As<Member>(value);  // integers stand for removed fields
      if (member) members_[member->is_static].emplace(member->name.bits(), member);
    }
  }
  Member* Find(Value name, bool is_static) const {
    const auto found = members_[is_static].find(name.bits());
    return found == members_[is_static].end() ? nullptr : found->second;
  }

 private:
  std::unordered_map<uint64_t, Member*> members_[2];  // of instances, static
};

}  // namespace

IsolateGroupReloadContext::IsolateGroupReloadContext(Thread& thread)
    : thread_(thread),
      group_(thread.isolate->group),
      start_milliseconds_(WallClockMilliseconds()),
      morpher_(group_) {
  group_.reload_attempted = true;
  group_.BeginReload();
}

IsolateGroupReloadContext::~IsolateGroupReloadContext() {
  group_.set_old_classes(nullptr);
  group_.EndReload(thread_);
}

void IsolateGroupReloadContext::AddReason(std::string message) {
  reasons_.push_back(std::make_unique<ReasonForCancelling>(std::move(message)));
}

bool IsolateGroupReloadContext::Reload(std::span<const uint8_t> kernel) {
  const char* error = nullptr;
  const auto program = kernel::Program::ReadFrom(kernel, &error);
  if (!program) {
    Log(Stream::kError, std::string("[halvex]: Can't load Kernel binary: ") + error + ".\n");
    return false;
  }
  const KernelErrorsAreRaised errors_are_raised;
  program_ = std::make_unique<ProgramReloadContext>(group_);
  FindModifiedLibraries(*program);
  if (modified_.empty() && reasons_.empty()) {
    Trace("---- SKIPPING RELOAD (No libraries were modified)\n");
    is_skipped_ = true;
    RollBack();  // looking at the kernel has left names and caches
    Finish(program_->old_library_count());
    return false;
  }

  Trace("---- STARTING RELOAD\n");
  ReadModifiedClasses();
  if (reasons_.empty()) Load(*program);
  if (reasons_.empty()) FinalizeClasses();
  if (reasons_.empty()) PairMembers();
  if (reasons_.empty()) PatchResume();
  if (reasons_.empty()) CheckClasses();
  if (flags.reload_force_rollback && reasons_.empty()) AddReason("Reload was forced to roll back.");
  const bool applied = reasons_.empty();
  if (applied) {
    Commit();
  } else {
    Trace("---- ROLLING BACK");
    RollBack();
  }
  if (flags.gc_during_reload) group_.Collect(thread_);
  Finish(group_.libraries.size());
  return applied;
}

// ---- Reading --------------------------------------------------------------------------------

void IsolateGroupReloadContext::FindModifiedLibraries(const kernel::Program& program) {
  try {
    const auto received = kernel::KernelLoader::FindModifiedLibraries(group_, program);
    modified_ = received.libraries;
    if (flags.trace_reload_verbose) {
      Log(Stream::kError, "---- The update has " + std::to_string(received.classes) +
                              " classes and " + std::to_string(received.procedures) +
                              " procedures\n");
    }
  } catch (const ProgramError& error) {
    AddReason(error.what());
  }
  saved_libraries_ = group_.libraries.size() - CountModified();
}

// Whoever imports a modified library counts as well, but stays as it is.
size_t IsolateGroupReloadContext::CountModified() const {
  std::vector<Library*>& libraries = group_.libraries;
  const auto index_of = [&](const Library& library) {
    return static_cast<size_t>(std::ranges::find(libraries, &library) - libraries.begin());
  };
  std::vector<std::vector<size_t>> imported_by(libraries.size());
  for (size_t i = 0; i < libraries.size(); ++i) {
    if (libraries[i]->imports.IsNull()) continue;
    for (Value imported : ElementsOf(libraries[i]->imports)) {
      const size_t index = index_of(To<Library>(imported));
      if (index < libraries.size()) imported_by[index].push_back(i);
    }
  }
  std::vector<bool> is_modified(libraries.size());
  for (const Library* library : modified_) {
    ProgramReloadContext::PropagateLibraryModified(imported_by, index_of(*library), is_modified);
  }
  return std::ranges::count(is_modified, true);
}

// Members that the update doesn't declare again stay, so they have to be known before.
void IsolateGroupReloadContext::ReadModifiedClasses() {
  bool has_read = false;
  for (const Library* library : modified_) {
    const auto elements = ElementsOf(library->classes);
    std::vector<Value> classes(elements.begin(), elements.end());
    classes.push_back(library->top_level);
    for (Value value : classes) {
      Class& klass = To<Class>(value);
      if (klass.state == Class::State::kComplete) continue;
      has_read = true;
      try {
        CompleteClass(group_, klass);
      } catch (const ProgramError&) {
        // The update may have a better one.
      }
    }
  }
  if (has_read) program_ = std::make_unique<ProgramReloadContext>(group_);
}

void IsolateGroupReloadContext::Load(const kernel::Program& program) {
  Trace("---- CHECKPOINTING LIBRARIES\n---- CHECKPOINTING CLASSES\n---- System had " +
        std::to_string(group_.classes.size()) + " classes\n");
  for (Library* library : modified_) library->state = Library::State::kAllocated;
  // Those of earlier kernels have nothing to say here.
  for (Class* klass : group_.classes) {
    if (klass) klass->migration_guide = Value();
  }
  try {
    for (const kernel::Program& component : kernel::ComponentsOf(program.kernel_data)) {
      kernel::KernelLoader loader(group_, component);
      const Value error = program_->ReloadPhase2LoadKernel(loader);
      if (!error.IsNull()) AddReason(ErrorText(group_, error));
    }
  } catch (const ProgramError& error) {
    AddReason(error.what());
  }
  Trace(reasons_.empty() ? "---- LOAD SUCCEEDED\n" : "---- LOAD FAILED, ABORTING RELOAD\n");
}

// What nobody has read yet of other kernels can wait as before.
void IsolateGroupReloadContext::FinalizeClasses() {
  const auto is_of_update = [&](const Class& klass) {
    if (klass.state == Class::State::kComplete) return false;
    const Class* old = program_->OldClassOrNull(klass);
    return !old || old->state == Class::State::kComplete ||
           std::ranges::find(modified_, &To<Library>(klass.library)) != modified_.end();
  };
  const auto add_from = [&](size_t first) {
    for (; first < group_.classes.size(); ++first) {
      Class* klass = group_.classes[first];
      if (klass && is_of_update(*klass)) declared_.push_back(klass);
    }
    return first;
  };
  size_t seen = add_from(0);
  for (size_t i = 0; i < declared_.size(); ++i) {
    try {
      FinalizeClass(*declared_[i]);
    } catch (const ProgramError& error) {
      AddReason(error.what());
    }
    seen = add_from(seen);  // what a class mentions and nobody declares
  }
  for (const Library* library : group_.libraries) {
    const Library* old = program_->OldLibraryOrNull(*library);
    const bool was_loaded = !old || old->state == Library::State::kLoaded;
    if (library->state == Library::State::kLoaded || !was_loaded) continue;
    AddReason("Library '" + ToText(library->url, group_.classes) +
              "' is not loaded. Did you forget to call Dart_FinalizeLoading?");
  }
}

void IsolateGroupReloadContext::FinalizeClass(Class& klass) {
  ClassFinalizer::LoadDeclaration(group_, klass);
  const Class* old = program_->OldClassOrNull(klass);
  if (old) {
    if (auto reason = CheckReplacement(group_, *program_, *old, klass)) {
      reasons_.push_back(std::move(reason));
      return;
    }
    const std::string name = MemberText(klass.name);
    const std::string id = std::to_string(klass.id);
    Trace("Finalized replacement class for " + name + "\n");
    Trace("Class `" + name + "` can be reloaded (" + id + " and " + id + ")\n");
  }
  CompleteClass(group_, klass);
  ReadCode(klass, old);
}

// Reads the code of all that will run. A damaged function mustn't take the place of one that works,
// and what replaces something may call what is new.
void IsolateGroupReloadContext::ReadCode(const Class& klass, const Class* old) {
  const auto elements = [&](Value Class::*members) {
    return old ? program_->Elements(old->*members) : std::vector<Value>();
  };
  const NamedMembers<Function> old_functions(elements(&Class::functions));
  const NamedMembers<Field> old_fields(elements(&Class::fields));
  const auto will_run = [](const auto& member, const auto& old_members) {
    return member.reload_mark || !old_members.Find(member.name, member.is_static);
  };
  for (Value member : ElementsOf(klass.functions)) {
    Function& function = To<Function>(member);
    if (!IsMadeOnDemand(function) && !function.is_abstract && will_run(function, old_functions)) {
      IsInterpretable(group_, function);
    }
  }
  for (Value member : ElementsOf(klass.fields)) {
    auto* field = As<Field>(member);
    auto* initializer = field ? As<Function>(field->initializer) : nullptr;
    if (initializer && will_run(*field, old_fields)) IsInterpretable(group_, *initializer);
  }
}

// ---- Pairing --------------------------------------------------------------------------------

void IsolateGroupReloadContext::PairMembers() {
  for (Class* klass : declared_) {
    const Class* old = program_->OldClassOrNull(*klass);
    if (!old) continue;
    PairFunctions(*klass, *old);
    PairFields(*klass, *old);
  }
}

void IsolateGroupReloadContext::PairFunctions(Class& klass, const Class& old) {
  const NamedMembers<Function> old_functions(program_->Elements(old.functions));
  const auto warn = [](const Function& function, const char* problem) {
    Warn("Function \"" + QualifiedName(function) + "\" is marked as patched, but " + problem);
  };

  std::vector<Value> functions;
  for (Value member : ElementsOf(klass.functions)) {
    Function& function = To<Function>(member);
    Function* before = old_functions.Find(function.name, function.is_static);
    if (before == &function) {  // isn't declared again
      if (function.script.IsNull()) function.script = old.script;
      functions.push_back(member);
      continue;
    }
    if (!before) {
      // Tearing off a method leads through no slot, so a getter can't take its place there.
      const Value other = kernel::TranslationHelper::OtherGetterName(group_, function.name);
      if (function.reload_mark && !other.IsNull() &&
          old_functions.Find(other, function.is_static)) {
        warn(function, "has not been instrumented");
      }
      functions.push_back(member);
      continue;
    }
    const bool can_run = !function.is_abstract &&
                         (function.declaration.is_in_bytecode() || !function.native_name.IsNull());
    if (function.reload_mark && before->patch_slot >= 0 && can_run) {
      function.patch_slot = before->patch_slot;
      group_.patch_table[function.patch_slot] = function.value();
      functions.push_back(member);
      continue;
    }
    if (function.reload_mark) {
      warn(function, can_run ? "has not been instrumented" : "the update has no bytecode for it");
    }
    functions.push_back(before->value());
  }
  klass.functions = NewArrayOf(group_.heap, functions).value();
}

void IsolateGroupReloadContext::PairFields(Class& klass, const Class& old) {
  const NamedMembers<Field> old_fields(program_->Elements(old.fields));
  for (Value member : ElementsOf(klass.fields)) {
    auto* field = As<Field>(member);
    if (!field) continue;
    Field* before = old_fields.Find(field->name, field->is_static);
    if (before == field && field->script.IsNull()) field->script = old.script;
    if (!before || before == field) {
      const bool is_new_instance_field = !before && !field->is_static && !field->is_late;
      if (is_new_instance_field && field->initial_value.IsNull() &&
          !To<TypeObject>(field->type).nullable) {
        Warn("Non-late field \"" + MemberText(field->name) + "\" has non-nullable type \"" +
             TypeText(To<TypeObject>(field->type)) +
             "\", but was added without non-trivial initializer, the value of this field in all "
             "migrating instance will be null");
      }
      continue;
    }
    if (field->reload_mark && before->patch_slot < 0) {
      Warn("Field \"" + MemberText(klass.name) + "." + MemberText(field->name) +
           "\" is marked as patched, but has not been instrumented");
    } else if (field->reload_mark) {
      field->patch_slot = before->patch_slot;
      group_.patch_table[field->patch_slot] = field->value();
    }
    if (!field->is_static || field->is_const) continue;
    // The value is shared with the old field. Who hasn't one yet starts with the update's.
    group_.initial_static_fields[field->index] = field->initial_value;
    for (const auto& isolate : group_.isolates()) {
      Value& value = isolate->static_fields[field->index];
      if (value.IsAbsent()) value = field->initial_value;
    }
  }
}

// Functions that wait go on in the interpreter.
void IsolateGroupReloadContext::PatchResume() {
  constexpr char kName[] = "_internalBytecodeResume";
  Class& state = *group_.classes[kSuspendStateClass];
  Function* resume = FindFunction(group_, state, kName, Side::kInstance);
  if (!resume || resume->patch_slot < 0) {
    Warn(std::string("_SuspendState.") + kName +
         " should be patchable, but has not been instrumented");
    return;
  }
  group_.patch_table[resume->patch_slot] = resume->value();
  InterpreterGroup::Of(group_).ResumeFunction();
}

// ---- Checking -------------------------------------------------------------------------------

// Classes below one that has gained fields find them elsewhere than it does.
void IsolateGroupReloadContext::CheckClasses() {
  Trace("---- VALIDATING RELOAD\n");
  for (Class* klass : group_.classes) {
    if (!klass || klass->state != Class::State::kComplete) continue;
    try {
      LayOutAnew(*klass);
    } catch (const ProgramError& error) {
      AddReason(error.what());
    }
    const Class* old = program_->OldClassOrNull(*klass);
    if (!old) continue;
    if (klass->instance_words > old->instance_words || HasGuide(*klass)) morpher_.Add(*klass);
  }
}

// Its own, or an inherited one.
bool IsolateGroupReloadContext::HasGuide(const Class& klass) {
  for (const Class* level = &klass; level; level = As<Class>(level->superclass)) {
    if (!level->migration_guide.IsNull()) return true;
  }
  return false;
}

// A class that isn't in the update takes over the virtual fields of its superclass, and so do those
// below it, which were read before it had them.
void IsolateGroupReloadContext::LayOutAnew(Class& klass) {
  std::vector<Class*> chain;
  for (Class* level = &klass; level; level = As<Class>(level->superclass)) chain.push_back(level);
  const auto fields_of = [](const Class& owner) {
    return owner.virtual_fields.IsNull() ? std::span<Value>() : ElementsOf(owner.virtual_fields);
  };
  for (size_t i = chain.size() - 1; i-- > 0;) {
    Class& level = *chain[i];
    const auto inherited = fields_of(*chain[i + 1]);
    const auto current = fields_of(level);
    if (inherited.empty() && current.empty()) continue;
    std::vector<Value> fields(inherited.begin(), inherited.end());
    for (size_t field = 0; field < current.size(); field += 2) {
      if (To<Field>(current[field]).owner != level.value()) continue;
      fields.insert(fields.end(), {current[field], current[field + 1]});
    }
    if (fields.size() == current.size()) continue;
    for (size_t field = inherited.size(); field < fields.size(); field += 2) {
      To<Field>(fields[field]).index = field / 2;
    }
    level.virtual_fields = NewArrayOf(group_.heap, fields).value();
    ClassFinalizer::LayOut(group_, level);
    morpher_.Add(level);  // constants of a new class may have been made already
  }
}

// ---- Deciding -------------------------------------------------------------------------------

void IsolateGroupReloadContext::DropMadeOnDemand() {
  const auto drop = [&](Class& klass) {
    std::vector<Value> kept;
    const auto functions = ElementsOf(klass.functions);
    std::ranges::copy_if(functions, std::back_inserter(kept),
                         [](Value function) { return !IsMadeOnDemand(To<Function>(function)); });
    if (kept.size() < functions.size()) klass.functions = NewArrayOf(group_.heap, kept).value();
  };
  for (Class* klass : group_.classes) {
    if (klass) drop(*klass);
  }
  group_.ProgramChanged();
}

void IsolateGroupReloadContext::Commit() {
  Trace("---- COMMITTING RELOAD\n");
  DropMadeOnDemand();
  if (flags.trace_reload) {
    for (size_t i = 0; i < group_.libraries.size(); ++i) {
      Trace("Lib '" + ToText(group_.libraries[i]->url, group_.classes) + "' at index " +
            std::to_string(i) + "\n");
    }
  }
  const auto new_constants = program_->NewConstants();
  DropOriginalClassTable();
  const size_t morphed = morpher_.MorphInstances(thread_, new_constants);
  Trace("MorphInstance: \nFound " + std::to_string(morphed) + " object" +
        (morphed == 1 ? "" : "s") + " subject to morphing.\n");
  if (flags.identity_reload && morphed > 0) {
    Log(Stream::kError, "Identity reload failed! Some instances were morphed\n");
  }
  Trace("---- DONE COMMIT\n");
}

void IsolateGroupReloadContext::DropOriginalClassTable() {
  program_.reset();
  group_.set_old_classes(nullptr);
}

void IsolateGroupReloadContext::RollBack() {
  program_->RollbackLibraries();
  program_->RestoreOriginalClassTable();
  group_.ProgramChanged();
}

// ---- Reporting ------------------------------------------------------------------------------

void IsolateGroupReloadContext::Finish(size_t final_library_count) {
  std::string report;
  ReportOnJSON(report, final_library_count);
  if (!QPStat::Report(report) && !reasons_.empty()) Warn(report);
}

void IsolateGroupReloadContext::ReportOnJSON(std::string& buffer,
                                             int64_t final_library_count) const {
  const auto add = [&](const char* name, int64_t number) {
    buffer += ",\"";
    buffer += name;
    buffer += "\":";
    buffer += std::to_string(number);
  };
  buffer += "{\"type\":\"ReloadReport\",\"AOTReload\":{\"success\":";
  buffer += !reasons_.empty() ? '0' : is_skipped_ ? '1' : '2';
  if (!reasons_.empty()) {
    for (const auto& reason : reasons_) reason->AppendTo(buffer);
    buffer += "}}";
    return;
  }
  const int64_t saved = is_skipped_ ? final_library_count : saved_libraries_;
  add("finalLibraryCount", final_library_count);
  for (const char* name : {"receivedLibraryCount", "receivedLibrariesBytes", "receivedClassesCount",
                           "receivedProceduresCount"}) {
    add(name, 0);
  }
  add("savedLibraryCount", saved);
  add("loadedLibraryCount", final_library_count - saved);
  add("reloadCost", WallClockMilliseconds() - start_milliseconds_);
  buffer += "}}";
}

}  // namespace vm

// ---- The embedder's side --------------------------------------------------------------------

using namespace vm;

bool Dart_ReloadKernel(void*, uint8_t* kernel, intptr_t size, bool) {
  const std::unique_ptr<uint8_t, decltype(&std::free)> owner(kernel, std::free);
  const ApiCall call(__func__);
  Thread& thread = Thread::Current();
  constexpr uintptr_t kNeededStack = 64 * 1024;
  const bool has_stack =
      reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) > thread.stack_limit + kNeededStack;
  if (!kernel || size < 1 || call.group.is_reloading() || call.group.reloaded || !has_stack) {
    return false;
  }
  ProgramEntry entry;  // migration guides are called
  IsolateGroupReloadContext context(thread);
  call.group.reloaded = context.Reload({kernel, static_cast<size_t>(size)});
  return call.group.reloaded;
}

bool Dart_IsReloadEnabled() { return true; }
bool Dart_IsReloading() { return false; }
