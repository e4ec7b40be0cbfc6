/*
 * Turns the declarations of a program image into the classes, fields, functions and libraries of
 * an isolate group. Build sizes the tables and makes the predefined classes; then come bare
 * program classes, the libraries that list them and, last, the contents of the program's classes.
 * Making the bare classes first lets types and superclasses be looked up by id whatever library
 * declares them. Members that have a reference are also entered in the group's patch table. New
 * objects are held in plain vectors and C++ references meanwhile, which relies on heap allocation
 * never collecting.
 */
#include "engine/vm/image_builder.h"

#include <algorithm>

#include "engine/vm/lib/core_library.h"
#include "engine/vm/lib/list.h"
#include "engine/vm/lib/string.h"
#include "engine/vm/resolver.h"
#include "engine/vm/types.h"

namespace vm {

ImageBuilder::ImageBuilder(IsolateGroup& group, const ProgramImage& image)
    : group_(group), image_(image) {}

// The tables get their full size first, because NewClass and PatchSlot store by index without
// growing them. Program classes follow the predefined ones, so the class with the image's first
// reference has the id kFirstProgramClass.
void ImageBuilder::Build() {
  group_.first_reference = image_.first_reference_;
  group_.image_classes = image_.classes_;
  group_.image_references = image_.references_;
  group_.classes.resize(kFirstProgramClass + image_.classes_);
  group_.patch_table.resize(image_.references_);
  BuildPredefinedClasses();
  BuildLibraries();
}

void ImageBuilder::BuildPredefinedClasses() {
  static constexpr struct {
    std::string_view name;
    ClassId superclass;
  } kRows[] = {
#define V(name, program_name, superclass) {program_name, k##superclass##Class},
      VM_CLASSES(V)
#undef V
  };
  // Row 0 describes id 1. The classes are all made before superclasses are linked, since a
  // superclass such as kObjectClass can have a higher id than the class that extends it.
  for (uint32_t id = 1; id < kFirstProgramClass; ++id) NewClass(id, Symbol(kRows[id - 1].name));
  for (uint32_t id = 1; id < kObjectClass; ++id) {
    group_.classes[id]->superclass = group_.classes[kRows[id - 1].superclass]->value();
  }

  static constexpr struct {
    ClassId id;
    uint16_t type_parameters;  // its own
    uint16_t word;             // of the type arguments in an instance
  } kGenericClasses[] = {
      {kIterableClass, 1, 0}, {kArrayClass, 1, 1},   {kGrowableListClass, 0, 2},
      {kMapClass, 2, 1},      {kSetClass, 1, 1},     {kFutureClass, 1, 2},
      {kFutureOrClass, 1, 0}, {kPointerClass, 1, 2},
  };
  for (const auto& row : kGenericClasses) {
    Class& klass = *group_.classes[row.id];
    klass.own_type_parameters = row.type_parameters;
    // A class without type parameters of its own still has the argument it passes to its
    // superclass: kGrowableListClass has 0 parameters but 1 argument, while kMapClass has 2 of
    // both.
    klass.type_argument_count = std::max<uint16_t>(row.type_parameters, 1);
    klass.type_arguments_word = row.word;
  }
  // Of these the program can make instances, and extend all but the last two.
  for (uint32_t id = 1; id < kObjectClass; ++id) group_.classes[id]->instance_words = 0;
  for (uint32_t id = kErrorClass; id <= kStackOverflowErrorClass; ++id) {
    group_.classes[id]->instance_words = sizeof(Error) / sizeof(Value);
  }
  group_.classes[kIterableClass]->instance_words = 1;
  group_.classes[kIterableClass]->is_abstract = true;
  group_.classes[kSymbolClass]->instance_words = sizeof(vm::Symbol) / sizeof(Value);
  group_.classes[kPragmaClass]->instance_words = sizeof(Pragma) / sizeof(Value);
  // Has to follow the assignments above, as it copies the final sizes.
  for (uint32_t id = 1; id < kFirstProgramClass; ++id) {
    group_.classes[id]->ordinary_words = group_.classes[id]->instance_words;
  }
}

// In the order of their references a superclass comes before the classes that extend it.
void ImageBuilder::BuildClasses() {
  // Sorts the declarations, which are grouped by library, by their references: with a first
  // reference of 100, reference 102 goes to place 2. Each place must be filled, for the last loop
  // dereferences them all. Describing starts only when the names and libraries of all classes are
  // set.
  std::vector<const ClassDeclaration*> declarations(image_.classes_);
  for (const LibraryDeclaration& library : image_.libraries_) {
    const Class& top_level = *group_.classes[ClassIdOf(library.top_level_)];
    const auto add = [&](const ClassDeclaration& declaration) {
      declarations[declaration.reference_.reference - image_.first_reference_] = &declaration;
      Class& klass = *group_.classes[ClassIdOf(declaration)];
      klass.library = top_level.library;
      klass.name = MemberSymbol(group_, To<Library>(klass.library), declaration.name_);
    };
    add(library.top_level_);
    std::ranges::for_each(library.classes_, add);
  }
  for (const ClassDeclaration* declaration : declarations) DescribeClass(*declaration);
}

void ImageBuilder::BuildLibraries() {
  for (uint32_t i = 0; i < image_.classes_; ++i) NewClass(kFirstProgramClass + i, Value());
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
  // Made without NewClass, so it gets no place in the table of classes and can be reached through
  // its library.
  Class& top_level = group_.heap.New<Class>();
  top_level.state = Class::State::kComplete;
  top_level.name = Symbol("");
  top_level.fields = top_level.functions = NewArray({});
  const Library& core = BuildLibrary("dart:core", top_level, classes);
  // The predefined classes were named before there was a library to ask for a key, so their names
  // are made again here.
  for (Value value : classes) {
    Class& klass = To<Class>(value);
    klass.name = MemberSymbol(group_, core,
                              ToUtf8(To<vm::String>(klass.name)));  // private ones have its key
  }
  BuildCoreLibrary(group_, top_level);
  BuildClasses();
}

// ---- One of each ----------------------------------------------------------------------------

Class& ImageBuilder::NewClass(uint32_t id, Value name) {
  Class& klass = group_.heap.New<Class>();
  klass.id = id;
  klass.instance_words = 1;
  klass.state = Class::State::kComplete;
  klass.name = name;
  // Both share one empty array, so members are added by putting a new array in its place, as
  // DescribeClass does.
  klass.fields = klass.functions = NewArray({});
  group_.classes[id] = &klass;
  return klass;
}

void ImageBuilder::DescribeClass(const ClassDeclaration& declaration) {
  Class& klass = *group_.classes[ClassIdOf(declaration)];
  const Class& superclass = declaration.superclass_.reference == kNoReference
                                ? *group_.classes[kObjectClass]
                                : *group_.classes[ClassIdOf(declaration.superclass_)];
  klass.superclass = superclass.value();
  klass.stands_for_objects = superclass.stands_for_objects || declaration.stands_for_objects_;

  // The C++ object is the first native field, and all native fields come first.
  const bool new_object = klass.stands_for_objects && !superclass.stands_for_objects;
  // A class directly under kObjectClass with 2 native fields that newly stands for objects gets 3
  // native words. Behind the header they are words 1 to 3, and its first ordinary field is word 4.
  // A superclass with more than the header, even if that is native fields alone, rules out new
  // ones.
  const int new_native_fields = declaration.native_fields_ + new_object;
  const bool behind_others = new_native_fields != 0 && superclass.instance_words > 1;
  constexpr int kMostNativeFields = 100;
  if (behind_others || new_native_fields < 0 || new_native_fields > kMostNativeFields) {
    Fatal("Class '%s' can't have native fields behind those of its superclass, nor more than %d.",
          declaration.name_.c_str(), kMostNativeFields);
  }
  klass.native_fields = superclass.native_fields + new_native_fields;
  klass.instance_words = superclass.instance_words + new_native_fields;
  // Tested before BuildField counts instance_words up. Static fields are included, though they
  // take no word in an instance.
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
  klass.ordinary_words = klass.instance_words;
}

// For a static field the index is what AddStaticField returns; for another it is the field's word
// in the instance, and the owner grows by one. So the order of declaration fixes the layout. A
// static field starts as absent rather than null, which keeps "not stored yet" apart from a stored
// null.
Value ImageBuilder::BuildField(const FieldDeclaration& declaration, Class& owner) {
  Field& field = group_.heap.New<Field>();
  field.position = -1;
  field.is_static = declaration.is_static;
  field.index =
      declaration.is_static ? group_.AddStaticField(Value::Absent()) : owner.instance_words++;
  field.patch_slot = PatchSlot(declaration.reference, field.value());
  field.name = MemberSymbol(group_, To<Library>(owner.library), declaration.name);
  field.owner = owner.value();
  field.type = TypeFor(declaration.type).value();
  if (declaration.initializer) {
    // The initializer becomes a static function that returns the field's type. It has no patch
    // slot and isn't listed among the functions of the class.
    field.initializer = BuildFunction(
        {declaration.name, ProgramImage::Returns(declaration.type),
         FunctionDeclaration::Kind::kStatic, declaration.initializer, "", kNoReference},
        owner);
  }
  return field.value();
}

Value ImageBuilder::BuildFunction(const FunctionDeclaration& declaration, Class& owner) {
  const bool is_getter = declaration.kind == FunctionDeclaration::Kind::kGetter;
  std::vector<Value> types;
  for (const Type& type : declaration.signature.parameters) types.push_back(TypeFor(type).value());

  Function& function = group_.heap.New<Function>();
  function.kind = is_getter ? FunctionKind::kGetter : FunctionKind::kRegular;
  function.is_static = declaration.kind == FunctionDeclaration::Kind::kStatic;
  function.position = function.end_position = -1;
  function.patch_slot = PatchSlot(declaration.reference, function.value());
  function.name = MemberSymbol(group_, To<Library>(owner.library),
                               (is_getter ? "get:" : "") + declaration.name);
  function.owner = owner.value();
  function.signature =
      FunctionType(group_, {.required = static_cast<uint16_t>(types.size()),
                            .parameter_types = NewTypeArguments(group_, types),
                            .result = TypeFor(declaration.signature.result).value()})
          .value();
  // A function with compiled code and its Code object refer to each other; one without code keeps
  // the name of its native function instead.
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
  // BuildClasses and MemberSymbol depend on this link, so a library has to be built before the
  // members of its classes.
  for (Value klass : classes) To<Class>(klass).library = library.value();
  library.state = Library::State::kLoaded;
  group_.AddLibrary(library);
  return library;
}

// ---- Helpers --------------------------------------------------------------------------------

Value ImageBuilder::NewArray(std::span<const Value> elements) {
  return NewArrayOf(group_.heap, elements).value();
}

// The subtraction is unsigned, so one comparison catches both sides. With a first reference of 100
// and 3 classes, 101 gives index 1, while 99 wraps around to 4294967295 and ends in Fatal.
uint32_t ImageBuilder::ClassIdOf(ClassRef klass) const {
  const uint32_t index = klass.reference - image_.first_reference_;
  if (index >= image_.classes_) Fatal("The program image refers to a class of another program.");
  return kFirstProgramClass + index;
}

TypeObject& ImageBuilder::TypeFor(const Type& type) const {
  // Indexed by the number of the kind, so the order must match Type::Kind. kAny returns before the
  // lookup and ignores `nullable`.
  static constexpr ClassId kClasses[] = {kObjectClass,    kBooleanClass,       kIntegerClass,
                                         kDoubleClass,    kOneByteStringClass, kArrayClass,
                                         kTypedDataClass, kClosureClass};
  if (type.kind == Type::Kind::kAny) return SimpleType(group_, TypeKind::kDynamic);
  const uint32_t id = type.kind == Type::Kind::kInstance ? ClassIdOf(type.klass)
                                                         : kClasses[static_cast<int>(type.kind)];
  return ClassType(group_, *group_.classes[id], Value(), type.nullable);
}

// Classes and members are numbered from the same first reference, so slots are offsets from it and
// must lie below the image's references_. A member without a reference gets -1 and leaves the
// table alone.
int32_t ImageBuilder::PatchSlot(uint32_t reference, Value member) {
  if (reference == kNoReference) return -1;
  const uint32_t slot = reference - image_.first_reference_;
  group_.patch_table[slot] = member;
  return static_cast<int32_t>(slot);
}

}  // namespace vm
