// The names of a program: one string object for each, so that names are compared by identity.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "engine/vm/heap.h"

namespace vm {

class SymbolTable {
 public:
  // Makes the symbol if there is none yet.
  Value Symbol(Heap& heap, std::string_view name);
  // The symbol, or null when nothing in the program has this name.
  Value Find(std::string_view name) const;

  void VisitRoots(RootVisitor& marker) const;

 private:
  struct Hash {
    using is_transparent = void;
    size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
  };
  std::unordered_map<std::string, Value, Hash, std::equal_to<>> symbols_;
};

}  // namespace vm
