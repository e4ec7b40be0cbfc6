// Brings a kernel into the running program: its libraries become libraries of the isolate group,
// their classes and code are read when they are first needed.
//
//   const char* error;
//   auto program = kernel::Program::ReadFrom(bytes, &error);
//   const Value library = kernel::KernelLoader(group, *program).LoadProgram(true);
#pragma once

#include "engine_changes/runtime/vm/compiler/frontend/kernel_translation_helper.h"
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

  // The libraries of the group that an update declares anew, each once.
  static std::vector<Library*> FindModifiedLibraries(IsolateGroup& group, const Program& program);

 private:
  std::vector<Value> LibraryUrls();
  void ReadStrings();
  void ReadCanonicalNames();
  void ReadScripts();
  void ReadConstants();
  Value MainLibrary();
  Value View(int64_t begin, int64_t end) const;  // of the kernel's bytes

  IsolateGroup& group_;
  const Program& program_;
  KernelProgramInfo& info_;
};

}  // namespace vm::kernel
