// Gives a new isolate group the classes and functions of its program.
#pragma once

#include "engine/vm/isolate.h"

namespace vm {

class ImageBuilder {
 public:
  ImageBuilder(IsolateGroup& group, const ProgramImage& image);

  void Build();

 private:
  void BuildPredefinedClasses();
  void BuildClasses();
  void BuildLibraries();

  Class& NewClass(uint32_t id, Value name);
  void DescribeClass(const ClassDeclaration& declaration);
  Value BuildField(const FieldDeclaration& declaration, Class& owner);
  Value BuildFunction(const FunctionDeclaration& declaration, Class& owner);
  Library& BuildLibrary(std::string_view url, Class& top_level, std::span<const Value> classes);

  Value Symbol(std::string_view name) { return group_.symbols.Symbol(group_.heap, name); }
  Value NewArray(std::span<const Value> elements);
  uint32_t ClassIdOf(ClassRef klass) const;
  TypeObject& TypeFor(const Type& type) const;
  // The patch slot of a member that has one. `member` becomes its content.
  int32_t PatchSlot(uint32_t reference, Value member);

  IsolateGroup& group_;
  const ProgramImage& image_;
};

}  // namespace vm
