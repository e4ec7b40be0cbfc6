// How a precompiled program describes itself. Its shared object exports DescribeProgram, which runs
// once in a process; every isolate group that is created from the image gets libraries, classes and
// functions of its own.
//
//   vm::FunctionRef greet;
//   vm::FieldRef value;
//
//   void DescribeProgram(vm::ProgramImage& b) {
//     auto& app = b.Library("package:app/main.dart");  // the first one is the root library
//     greet = app.Function("greet", b.Returns(b.String()).Takes({b.String()}), Greet, kPatchable);
//     app.Class("Counter").Field("value", b.Int(), &value).Method("increment", Increment);
//   }
//
// An update can replace a patchable function while the program runs. It is therefore called through
// the reference that declaring it returned, never by its C++ name. Functions that aren't patchable
// are called like any other C++ function.
#pragma once

#include <deque>
#include <vector>

#include "engine/vm/include/program_code.h"

namespace vm {

// ---- References to what was declared --------------------------------------------------------
// Valid in every group that runs the program. Without a declaration behind them they raise errors.

inline constexpr uint32_t kNoReference = UINT32_MAX;

VM_EXPORT Value CallFunction(uint32_t reference, std::span<const Value> arguments);
VM_EXPORT Value NewClosure(uint32_t reference, Value bound);  // [plain]
VM_EXPORT Value GetField(uint32_t reference, Value instance);
VM_EXPORT void SetField(uint32_t reference, Value instance, Value value);  // [plain]
VM_EXPORT Value NewInstance(uint32_t class_reference, std::unique_ptr<NativeObject> object);
VM_EXPORT bool IsInstance(uint32_t class_reference, Value value);  // [plain]

struct FunctionRef {
  uint32_t reference = kNoReference;

  template <std::same_as<Value>... Values>
  Value operator()(Values... arguments) const {
    const Value values[sizeof...(arguments) + 1] = {arguments...};
    return CallFunction(reference, {values, sizeof...(arguments)});
  }
  // A closure that takes the arguments behind the first, which is `bound`. [plain]
  Value Bind(Value bound) const { return NewClosure(reference, bound); }
  Value Closure() const { return NewClosure(reference, Value::Absent()); }  // [plain]
};

// Reading a static field for the first time may run its initializer; everything else is plain.
struct FieldRef {
  uint32_t reference = kNoReference;

  Value Get(Value instance) const { return GetField(reference, instance); }
  void Set(Value instance, Value value) const { SetField(reference, instance, value); }
  Value GetStatic() const { return GetField(reference, Value::Absent()); }
  void SetStatic(Value value) const { SetField(reference, Value::Absent(), value); }
};

struct ClassRef {
  uint32_t reference = kNoReference;

  Value New() const { return NewInstance(reference, nullptr); }  // [plain]
  // For a class that StandsForObjects: the new instance owns `object`. [plain]
  Value New(std::unique_ptr<NativeObject> object) const {
    return NewInstance(reference, std::move(object));
  }
  bool IsInstance(Value value) const { return vm::IsInstance(reference, value); }  // [plain]
};

// ---- Declarations ---------------------------------------------------------------------------

struct Type {
  enum class Kind : uint8_t {
    kAny,
    kBoolean,
    kInteger,
    kDouble,
    kString,
    kList,
    kTypedData,
    kClosure,
    kInstance,
  };
  Kind kind = Kind::kAny;
  bool nullable = false;
  ClassRef klass;  // of kInstance

  Type OrNull() const { return {kind, true, klass}; }
};

struct Signature {
  Type result;
  std::vector<Type> parameters;  // without the receiver

  Signature Takes(std::vector<Type> types) const { return {result, std::move(types)}; }
};

enum Patching : bool { kFixed, kPatchable };

struct FieldDeclaration {
  std::string name;
  Type type;
  bool is_static = false;
  CompiledCode initializer = nullptr;  // of a static field; runs when it is first read
  uint32_t reference = kNoReference;
};

struct FunctionDeclaration {
  enum class Kind : uint8_t { kStatic, kMethod, kGetter };
  std::string name;
  Signature signature;
  Kind kind = Kind::kStatic;
  CompiledCode code = nullptr;
  std::string native_name;  // when it has no code: what the library's native resolver is asked for
  uint32_t reference = kNoReference;
};

class VM_EXPORT ClassDeclaration {
 public:
  ClassDeclaration(ProgramImage& image, std::string name, ClassRef reference);

  ClassDeclaration& Extends(ClassRef superclass);  // one that has been declared before
  // Words for the embedder. A superclass then has no fields at all.
  ClassDeclaration& NativeFields(int count);
  // Its instances, and those of subclasses, are made with a NativeObject.
  ClassDeclaration& StandsForObjects();

  ClassDeclaration& Field(std::string name, Type type, FieldRef* reference = nullptr);
  ClassDeclaration& StaticField(std::string name, Type type, CompiledCode initializer = nullptr,
                                FieldRef* reference = nullptr);
  // Without a signature: no parameters, any result.
  ClassDeclaration& Method(std::string name, CompiledCode code, Patching patching = kFixed,
                           FunctionRef* reference = nullptr);
  ClassDeclaration& Method(std::string name, Signature signature, CompiledCode code,
                           Patching patching = kFixed, FunctionRef* reference = nullptr);
  ClassDeclaration& StaticMethod(std::string name, Signature signature, CompiledCode code,
                                 Patching patching = kFixed, FunctionRef* reference = nullptr);
  ClassDeclaration& Getter(std::string name, Type type, CompiledCode code,
                           Patching patching = kFixed, FunctionRef* reference = nullptr);

  operator ClassRef() const { return reference_; }

 private:
  friend class ImageBuilder;
  friend class LibraryDeclaration;
  ClassDeclaration& Add(FunctionDeclaration function, Patching patching, FunctionRef* reference);

  ProgramImage& image_;
  std::string name_;
  ClassRef reference_;
  ClassRef superclass_;
  int native_fields_ = 0;
  bool stands_for_objects_ = false;
  std::vector<FieldDeclaration> fields_;
  std::vector<FunctionDeclaration> functions_;
};

class VM_EXPORT LibraryDeclaration {
 public:
  LibraryDeclaration(ProgramImage& image, std::string url);

  ClassDeclaration& Class(std::string name);
  FunctionRef Function(std::string name, Signature signature, CompiledCode code,
                       Patching patching = kFixed);
  // A function of the embedder's, found by the library's native resolver.
  FunctionRef Native(std::string name, Signature signature, std::string native_name);
  FieldRef Variable(std::string name, Type type, CompiledCode initializer = nullptr);

 private:
  friend class ImageBuilder;
  friend class ProgramImage;
  ProgramImage& image_;
  std::string url_;
  ClassDeclaration top_level_;  // holds the library's own functions and variables
  std::deque<ClassDeclaration> classes_;
};

class VM_EXPORT ProgramImage {
 public:
  ProgramImage();
  ProgramImage(const ProgramImage&) = delete;
  ProgramImage& operator=(const ProgramImage&) = delete;

  LibraryDeclaration& Library(std::string url);  // a new one, or the one declared before

  static Signature Returns(Type type) { return {type, {}}; }
  static Type Any() { return {Type::Kind::kAny, true, {}}; }
  static Type Bool() { return {Type::Kind::kBoolean, false, {}}; }
  static Type Int() { return {Type::Kind::kInteger, false, {}}; }
  static Type Double() { return {Type::Kind::kDouble, false, {}}; }
  static Type String() { return {Type::Kind::kString, false, {}}; }
  static Type List() { return {Type::Kind::kList, false, {}}; }
  static Type TypedData() { return {Type::Kind::kTypedData, false, {}}; }
  static Type Closure() { return {Type::Kind::kClosure, false, {}}; }
  static Type Instance(ClassRef klass) { return {Type::Kind::kInstance, false, klass}; }

 private:
  friend class ClassDeclaration;
  friend class ImageBuilder;
  friend class LibraryDeclaration;
  uint32_t NewReference();
  ClassRef NewClassReference();

  // References count from here, so that those of two programs never mean the same.
  const uint32_t first_reference_;
  uint32_t references_ = 0;
  uint32_t classes_ = 0;
  std::deque<LibraryDeclaration> libraries_;
};

}  // namespace vm

// What a program's shared object exports.
extern "C" VM_EXPORT void DescribeProgram(vm::ProgramImage& image);
