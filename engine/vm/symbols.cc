/*
 * Keeps one string object for each name: Symbol makes it on first use, Find only looks, and
 * VisitRoots reports them all as roots, so a symbol stays valid as long as the table.
 */
#include "engine/vm/symbols.h"

#include "engine/vm/lib/string.h"

namespace vm {

Value SymbolTable::Symbol(Heap& heap, std::string_view name) {
  if (const auto found = symbols_.find(name); found != symbols_.end()) return found->second;
  const Value symbol = NewString(heap, name).value();
  symbols_.emplace(name, symbol);
  return symbol;
}

Value SymbolTable::Find(std::string_view name) const {
  const auto found = symbols_.find(name);
  return found == symbols_.end() ? Value() : found->second;
}

void SymbolTable::VisitRoots(RootVisitor& marker) const {
  for (const auto& [name, symbol] : symbols_) marker.Visit(symbol);
}

}  // namespace vm
