// Applies an update kernel to a running program.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine_changes/runtime/vm/instance_morpher.h"
#include "engine_changes/runtime/vm/program_reload_context.h"
#include "engine_changes/runtime/vm/reload_reasons.h"

namespace vm {

class IsolateGroupReloadContext {
 public:
  explicit IsolateGroupReloadContext(Thread& thread);
  ~IsolateGroupReloadContext();

  // Whether the program has changed. Tells the embedder how it went, unless the bytes are no
  // kernel.
  bool Reload(std::span<const uint8_t> kernel);

  void ReportOnJSON(std::string& buffer, int64_t final_library_count) const;

 private:
  void FindModifiedLibraries(const kernel::Program& program);
  size_t CountModified() const;
  void ReadModifiedClasses();
  void Load(const kernel::Program& program);
  void FinalizeClasses();
  void FinalizeClass(Class& klass);
  void ReadCode(const Class& klass, const Class* old);
  void PairMembers();
  void PairFunctions(Class& klass, const Class& old);
  void PairFields(Class& klass, const Class& old);
  void PatchResume();
  void CheckClasses();
  void LayOutAnew(Class& klass);
  static bool HasGuide(const Class& klass);
  void DropMadeOnDemand();
  void Commit();
  void DropOriginalClassTable();
  void RollBack();
  void Finish(size_t final_library_count);

  void AddReason(std::string message);

  Thread& thread_;
  IsolateGroup& group_;
  const int64_t start_milliseconds_;
  std::unique_ptr<ProgramReloadContext> program_;
  std::vector<Library*> modified_;
  std::vector<Class*> declared_;  // the classes in the update
  std::vector<std::unique_ptr<ReasonForCancelling>> reasons_;
  InstanceMorpher morpher_;
  int64_t saved_libraries_ = -1;
  bool is_skipped_ = false;
};

}  // namespace vm
