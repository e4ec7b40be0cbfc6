// The program as it was before an update, to compare the new one with, or to take the update back.
//
// Every object that describes the program keeps its place while an update is read into it. Its
// words are copied here first; taking the update back writes them back. Until that is decided no
// program code runs and nothing is collected, so there is nothing else to undo.
#pragma once

#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "engine_changes/runtime/vm/kernel_loader.h"

namespace vm {

class ProgramReloadContext {
 public:
  explicit ProgramReloadContext(IsolateGroup& group);

  // The copies: read only, never stored in the heap. Null for what the update brings anew. The
  // arrays of a copied class are copies too, see Elements.
  const Class* OldClassOrNull(const Class& klass) const { return OldOrNull(klass); }
  const Library* OldLibraryOrNull(const Library& library) const { return OldOrNull(library); }
  // What an array or growable list had in it.
  std::vector<Value> Elements(Value list) const;

  // Null, or an error object.
  Value ReloadPhase2LoadKernel(kernel::KernelLoader& loader);

  // Marks a library and all that import it, directly or not; `imported_by` by library.
  static void PropagateLibraryModified(const std::vector<std::vector<size_t>>& imported_by,
                                       size_t library, std::vector<bool>& modified);

  // Instances that reading the update has made.
  std::unordered_set<const HeapObject*> NewConstants() const;

  void RollbackLibraries();  // words and static fields
  void RestoreOriginalClassTable();
  size_t old_library_count() const { return tables_.libraries.size(); }

 private:
  template <typename T>
  const T* OldOrNull(const T& object) const {
    const auto found = found_by_object_.find(&object);
    return found == found_by_object_.end()
               ? nullptr
               : reinterpret_cast<const T*>(words_.data() + found->second);
  }
  // What is asked for later has to be found again; most of it isn't.
  enum class Later : bool { kWrittenBack, kFound };
  void Save(Value value, Later later);
  void SaveClass(const Class& klass);

  struct Copy {
    HeapObject* object;
    size_t offset;  // in words_
    size_t count;
  };

  IsolateGroup& group_;
  const ProgramTables tables_;
  std::vector<std::vector<Value>> static_fields_;  // by isolate
  std::vector<Copy> copies_;
  std::vector<Value> words_;
  std::unordered_map<const HeapObject*, size_t> found_by_object_;  // offsets
};

}  // namespace vm
