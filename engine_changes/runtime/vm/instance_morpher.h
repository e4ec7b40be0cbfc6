// Gives instances that exist the fields that an update has added to their class.
#pragma once

#include <unordered_map>
#include <unordered_set>

#include "engine/vm/isolate.h"

namespace vm {

class InstanceMorpher {
 public:
  explicit InstanceMorpher(IsolateGroup& group) : group_(group) {}

  // Instances of the class, and of no other, are to be converted.
  void Add(Class& klass);
  bool empty() const { return classes_.empty(); }

  // Every instance gets its new fields, then the migration guides run, but for those that are new
  // already. Returns how many there were.
  size_t MorphInstances(Thread& thread, const std::unordered_set<const HeapObject*>& new_instances);

 private:
  void AddFields(HeapObject& instance, const Class& klass);
  void RunGuide(Thread& thread, Value instance, Function& guide);

  IsolateGroup& group_;
  std::unordered_map<uint32_t, Class*> classes_;
};

}  // namespace vm
