// Brings a kernel into the running program: its libraries become libraries of the isolate group,
// their classes and code are read when they are first needed.
//
//   const char* error;
//   auto program = kernel::Program::ReadFrom(bytes, &error);
//   const Value library = kernel::KernelLoader(group, *program).LoadProgram(true);
#pragma once

#include <string>
#include <unordered_set>
#include <vector>

#include "engine_changes/runtime/vm/compiler/frontend/kernel_node_readers.h"
#include "engine_changes/runtime/vm/kernel_binary.h"

namespace vm::kernel {

class KernelLoader {
 public:
  // Keeps a copy of the kernel's bytes. Errors are raised.
  KernelLoader(IsolateGroup& group, const Program& program);

  // The main library, null when there is none, or an error object. Classes that are pending are
  // completed at once if `process_pending_classes` is set.
  Value LoadProgram(bool process_pending_classes);

  KernelProgramInfo& info() { return info_; }

  // What an update, of one or more components, brings.
  struct Modified {
    std::unordered_set<std::string> urls;  // of its libraries
    std::vector<Library*> libraries;       // those of the group that are among them
    int64_t classes = 0;
    int64_t procedures = 0;
  };
  static Modified FindModifiedLibraries(IsolateGroup& group, const Program& program);

 private:
  void WalkIncrementalKernel(Modified& found);
  void LoadLibrary(int64_t index);
  void CheckNullSafety(const Library& library, int64_t flags) const;
  Value ReadImports(const Library& library, KernelReaderHelper& reader) const;
  void ReadStrings();
  void ReadCanonicalNames();
  void ReadScripts();
  void TakeKnownSource(Script& script) const;
  void ReadConstants();
  Value MainLibrary();
  Value View(int64_t begin, int64_t end) const;  // of the kernel's bytes

  IsolateGroup& group_;
  const Program& program_;
  KernelProgramInfo& info_;
  const BuildingTranslationHelper names_;
};

}  // namespace vm::kernel
