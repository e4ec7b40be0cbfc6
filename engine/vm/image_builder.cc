#include "engine/vm/image_builder.h"

#include <algorithm>

namespace vm {

ImageBuilder::ImageBuilder(IsolateGroup& group, const ProgramImage& image)
    : group_(group), image_(image) {}

void ImageBuilder::Build() {
  group_.first_reference = image_.first_reference_;
  group_.classes.resize(kFirstProgramClass + image_.classes_);
  group_.patch_table.resize(image_.references_);
  BuildPredefinedClasses();
  BuildClasses();
  BuildLibraries();
}

void ImageBuilder::BuildPredefinedClasses() {
  static constexpr std::string_view kNames[] = {
#define V(name, program_name) program_name,
      VM_CLASSES(V)
#undef V
  };
  for (uint32_t id = 1; id < kFirstProgramClass; ++id) NewClass(id, kNames[id - 1]);
  const Class& object = *group_.classes[kObjectClass];
  for (uint32_t id = 1; id < kObjectClass; ++id) {
    group_.classes[id]->superclass = object.value();
  }
}

void ImageBuilder::BuildClasses() {
  std::vector<const ClassDeclaration*> declarations(image_.classes_);
  const auto add = [&](const ClassDeclaration& declaration) {
    declarations[declaration.reference_.reference - image_.first_reference_] = &declaration;
  };
  for (const LibraryDeclaration& library : image_.libraries_) {
    add(library.top_level_);
    std::ranges::for_each(library.classes_, add);
  }
  // In this order a superclass comes before the classes that extend it.
  for (const ClassDeclaration* declaration : declarations) DescribeClass(*declaration);
}

void ImageBuilder::BuildLibraries() {
  for (const LibraryDeclaration& declaration : image_.libraries_) {
    std::vector<Value> classes;
    for (const ClassDeclaration& klass : declaration.classes_) {
      classes.push_back(group_.classes[ClassIdOf(klass)]->value());
    }
    BuildLibrary(declaration.url_, *group_.classes[ClassIdOf(declaration.top_level_)], classes);
  }

  std::vector<Value> classes;
  for (uint32_t id = 1; id < kFirstProgramClass; ++id) {
    classes.push_back(group_.classes[id]->value());
  }
  Class& top_level = group_.heap.New<Class>();
  top_level.name = Symbol("");
  top_level.fields = top_level.functions = NewArray({});
  BuildLibrary("dart:core", top_level, classes);
}

// ---- One of each ----------------------------------------------------------------------------

Class& ImageBuilder::NewClass(uint32_t id, std::string_view name) {
  Class& klass = group_.heap.New<Class>();
  klass.id = id;
  klass.instance_words = 1;
  klass.name = Symbol(name);
  klass.fields = klass.functions = NewArray({});
  group_.classes[id] = &klass;
  return klass;
}

void ImageBuilder::DescribeClass(const ClassDeclaration& declaration) {
  Class& klass = NewClass(ClassIdOf(declaration), declaration.name_);
  const Class& superclass = declaration.superclass_.reference == kNoReference
                                ? *group_.classes[kObjectClass]
                                : *group_.classes[ClassIdOf(declaration.superclass_)];
  klass.superclass = superclass.value();
  klass.stands_for_objects = superclass.stands_for_objects || declaration.stands_for_objects_;

  // The C++ object is the first native field, and all native fields come first.
  const bool new_object = klass.stands_for_objects && !superclass.stands_for_objects;
  const int new_native_fields = declaration.native_fields_ + new_object;
  const bool behind_others = new_native_fields != 0 && superclass.instance_words > 1;
  constexpr int kMostNativeFields = 100;
  if (behind_others || new_native_fields < 0 || new_native_fields > kMostNativeFields) {
    Fatal("Class '%s' can't have native fields behind those of its superclass, nor more than %d.",
          declaration.name_.c_str(), kMostNativeFields);
  }
  klass.native_fields = superclass.native_fields + new_native_fields;
  klass.instance_words = superclass.instance_words + new_native_fields;
  if (klass.instance_words + declaration.fields_.size() > UINT16_MAX) {
    Fatal("Class '%s' has too many fields.", declaration.name_.c_str());
  }

  std::vector<Value> fields;
  for (const FieldDeclaration& field : declaration.fields_) {
    fields.push_back(BuildField(field, klass));
  }
  klass.fields = NewArray(fields);
  std::vector<Value> functions;
  for (const FunctionDeclaration& function : declaration.functions_) {
    functions.push_back(BuildFunction(function, klass));
  }
  klass.functions = NewArray(functions);
}

Value ImageBuilder::BuildField(const FieldDeclaration& declaration, Class& owner) {
  Field& field = group_.heap.New<Field>();
  field.is_static = declaration.is_static;
  field.index = declaration.is_static ? group_.static_field_count++ : owner.instance_words++;
  field.patch_slot = PatchSlot(declaration.reference, field.value());
  field.name = Symbol(declaration.name);
  field.owner = owner.value();
  field.type = Encode(declaration.type);
  if (declaration.initializer) {
    field.initializer = BuildFunction(
        {declaration.name, ProgramImage::Returns(declaration.type),
         FunctionDeclaration::Kind::kStatic, declaration.initializer, "", kNoReference},
        owner);
  }
  return field.value();
}

Value ImageBuilder::BuildFunction(const FunctionDeclaration& declaration, Class& owner) {
  std::vector<Value> types;
  for (const Type& type : declaration.signature.parameters) types.push_back(Encode(type));

  Function& function = group_.heap.New<Function>();
  function.kind = declaration.kind;
  function.parameter_count = static_cast<int16_t>(types.size());
  function.patch_slot = PatchSlot(declaration.reference, function.value());
  function.name = Symbol(declaration.name);
  function.owner = owner.value();
  function.parameter_types = NewArray(types);
  function.result_type = Encode(declaration.signature.result);
  if (declaration.code) {
    Code& code = group_.heap.New<Code>();
    code.entry = declaration.code;
    code.function = function.value();
    function.code = code.value();
  } else {
    function.native_name = Symbol(declaration.native_name);
  }
  return function.value();
}

Library& ImageBuilder::BuildLibrary(std::string_view url, Class& top_level,
                                    std::span<const Value> classes) {
  Library& library = group_.heap.New<Library>();
  library.url = Symbol(url);
  library.top_level = top_level.value();
  library.classes = NewArray(classes);
  top_level.library = library.value();
  for (Value klass : classes) To<Class>(klass).library = library.value();
  group_.libraries.push_back(&library);
  return library;
}

// ---- Helpers --------------------------------------------------------------------------------

Value ImageBuilder::NewArray(std::span<const Value> elements) {
  Array& array = group_.heap.NewArray(elements.size());
  std::ranges::copy(elements, array.data());
  return array.value();
}

uint32_t ImageBuilder::ClassIdOf(ClassRef klass) const {
  const uint32_t index = klass.reference - image_.first_reference_;
  if (index >= image_.classes_) Fatal("The program image refers to a class of another program.");
  return kFirstProgramClass + index;
}

Value ImageBuilder::Encode(const Type& type) const {
  const uint32_t class_id = type.kind == Type::Kind::kInstance ? ClassIdOf(type.klass) : 0;
  return DeclaredType{type.kind, type.nullable, class_id}.Encode();
}

int32_t ImageBuilder::PatchSlot(uint32_t reference, Value member) {
  if (reference == kNoReference) return -1;
  const uint32_t slot = reference - image_.first_reference_;
  group_.patch_table[slot] = member;
  return static_cast<int32_t>(slot);
}

}  // namespace vm
