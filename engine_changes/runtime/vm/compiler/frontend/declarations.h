// What a kernel declares, put into the running program, in whichever form the kernel tells it.
//
// A class that an update declares anew keeps the words of its instances: a field that stays keeps
// its place, a new one becomes a virtual field, found through a table of each class.
#pragma once

#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "engine/vm/isolate.h"

namespace vm::kernel {

// The library of that address. A new one has a class for its own members and isn't loaded yet.
Library& FindOrAddLibrary(IsolateGroup& group, KernelProgramInfo& info, Value url);
// In no list of the library yet.
Class& NewClass(IsolateGroup& group, Library& library, Value name);

// The kernel that declares it.
KernelProgramInfo& InfoOf(const Class& klass);
KernelProgramInfo& InfoOf(const Function& function);

[[noreturn]] void RaiseUnsupportedImport(std::string_view url);

// By parameter, the receiver included: which of them the function itself checks, so that a dynamic
// call needn't.
struct ParameterCovariance {
  std::vector<bool> covariant;
  std::vector<bool> generic_covariant_impl;
};

// The members of a class: those that are added, then what it had and isn't declared again.
class ClassMembers {
 public:
  ClassMembers(IsolateGroup& group, Class& klass);

  // Gives the field its place. A static one starts with its initial value.
  void Add(Field& field);
  void Add(Function& function);
  // The class has them from now on.
  void Finish(bool discard_fields = false);

 private:
  // What a constructor or factory says of the class.
  void ReadMarks(const Function& constructor);
  void AddEnumSentinel();
  void KeepWhatIsGone();

  IsolateGroup& group_;
  Class& klass_;
  const bool is_replaced_;  // by an update
  std::vector<Value> fields_;
  std::vector<Value> virtual_fields_;                 // each with its word
  std::unordered_map<uintptr_t, size_t> old_places_;  // by name
  std::vector<bool> is_declared_;                     // by old place
  std::vector<Value> functions_;
  std::unordered_set<uintptr_t> function_names_;
};

}  // namespace vm::kernel
