// The objects of the heap: their layouts, and what can be asked of every value.
//
// Each object starts with a header of one word that says where its references are: behind
// `raw_words` words of plain data, everything up to its end is a Value. So the collector needs no
// knowledge of the classes, and a new kind of object is one struct and one row of the class table.
#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <string>
#include <vector>

#include "engine/vm/include/program_image.h"

namespace vm {

// Predefined classes: layout, and the name that a program knows it by. Typed data has a class for
// each element type, in the order of Dart_TypedDataType.
#define VM_CLASSES(V)                         \
  V(Null, "Null")                             \
  V(Boolean, "bool")                          \
  V(Integer, "int")                           \
  V(Double, "double")                         \
  V(OneByteString, "String")                  \
  V(TwoByteString, "String")                  \
  V(Array, "List")                            \
  V(GrowableList, "List")                     \
  V(Closure, "Function")                      \
  V(ByteData, "ByteData")                     \
  V(Int8List, "Int8List")                     \
  V(Uint8List, "Uint8List")                   \
  V(Int16List, "Int16List")                   \
  V(Uint16List, "Uint16List")                 \
  V(Int32List, "Int32List")                   \
  V(Uint32List, "Uint32List")                 \
  V(Int64List, "Int64List")                   \
  V(Uint64List, "Uint64List")                 \
  V(Float32List, "Float32List")               \
  V(Float64List, "Float64List")               \
  V(Error, "Error")                           \
  V(StackTrace, "StackTrace")                 \
  V(ApiError, "ApiError")                     \
  V(CompilationError, "CompilationError")     \
  V(FatalError, "FatalError")                 \
  V(UnhandledException, "UnhandledException") \
  V(Class, "Class")                           \
  V(Function, "Function")                     \
  V(Field, "Field")                           \
  V(Code, "Code")                             \
  V(Library, "Library")                       \
  V(Object, "Object")

enum ClassId : uint32_t {
  kFreeCell = 0,  // marks unused memory of the heap
#define V(name, program_name) k##name##Class,
  VM_CLASSES(V)
#undef V
      kFirstProgramClass,
};

struct HeapObject {
  enum Flag : uint8_t {
    kMarked = 1,           // reached by the running collection
    kStandsForObject = 2,  // the first native field is a NativeObject, which it owns
  };
  // In `raw_words`: the object holds no references at all.
  static constexpr uint8_t kNoReferences = UINT8_MAX;

  uint32_t class_id;
  uint8_t flags;
  uint8_t raw_words;
  uint16_t size_words;  // with the header; 0 when it doesn't fit, then the heap knows

  Value value() const { return Value::FromBits(reinterpret_cast<uintptr_t>(this) + 1); }
  Value* words() { return reinterpret_cast<Value*>(this); }
};
static_assert(sizeof(HeapObject) == sizeof(Value));

// ---- Values of the program ------------------------------------------------------------------

// An integer that doesn't fit into a tagged word.
struct Integer : HeapObject {
  static constexpr ClassId kClass = kIntegerClass;
  static constexpr uint8_t kRawWords = kNoReferences;
  int64_t number;
};

struct Double : HeapObject {
  static constexpr ClassId kClass = kDoubleClass;
  static constexpr uint8_t kRawWords = kNoReferences;
  double number;
};

// Counts UTF-16 code units; a string whose units are all below 256 takes a byte for each.
struct String : HeapObject {
  static constexpr ClassId kClass = kOneByteStringClass;
  static constexpr ClassId kLastClass = kTwoByteStringClass;
  static constexpr uint8_t kRawWords = kNoReferences;
  int64_t length;
  bool is_one_byte() const { return class_id == kOneByteStringClass; }
  uint8_t* bytes() { return reinterpret_cast<uint8_t*>(this + 1); }
  char16_t* units() { return reinterpret_cast<char16_t*>(this + 1); }
};

struct Array : HeapObject {
  static constexpr ClassId kClass = kArrayClass;
  static constexpr uint8_t kRawWords = 0;
  static constexpr int64_t kMaxLength = (int64_t{1} << 59) - 1;
  Value type_arguments;
  Value length_value;  // a small integer
  Value* data() { return reinterpret_cast<Value*>(this + 1); }
  int64_t length() const { return static_cast<int64_t>(length_value.bits()) >> 1; }
};
static_assert(sizeof(Array) == 24, "interpreted code finds the elements at byte 24");

struct GrowableList : HeapObject {
  static constexpr ClassId kClass = kGrowableListClass;
  static constexpr uint8_t kRawWords = 1;
  int64_t length;
  Value type_arguments;
  Value elements;  // an Array with room for at least `length`
};

// Every kind of typed data. The elements lie behind the object itself or outside the heap.
struct TypedData : HeapObject {
  static constexpr ClassId kClass = kByteDataClass;
  static constexpr ClassId kLastClass = kFloat64ListClass;
  static constexpr uint8_t kRawWords = kNoReferences;
  int64_t length;  // in elements
  uint8_t* data;
  Dart_TypedDataType type() const {
    return static_cast<Dart_TypedDataType>(class_id - kByteDataClass);
  }
};

struct Closure : HeapObject {
  static constexpr ClassId kClass = kClosureClass;
  static constexpr uint8_t kRawWords = 0;
  Value function;
  Value bound;  // goes in front of the arguments unless it is absent
};

// An exception that the machine itself throws.
struct Error : HeapObject {
  static constexpr ClassId kClass = kErrorClass;
  static constexpr uint8_t kRawWords = 0;
  Value message;
};

struct StackTrace : HeapObject {
  static constexpr ClassId kClass = kStackTraceClass;
  static constexpr uint8_t kRawWords = 0;
  Value functions;  // an Array, the innermost first
};

// ---- Errors: what a call returns in place of a value ----------------------------------------

struct MessageError : HeapObject {
  static constexpr uint8_t kRawWords = 0;
  Value message;
};
struct ApiError : MessageError {
  static constexpr ClassId kClass = kApiErrorClass;
};
struct CompilationError : MessageError {
  static constexpr ClassId kClass = kCompilationErrorClass;
};
// Ends the isolate's program. Nothing in the machine makes one yet.
struct FatalError : MessageError {
  static constexpr ClassId kClass = kFatalErrorClass;
};

struct UnhandledException : HeapObject {
  static constexpr ClassId kClass = kUnhandledExceptionClass;
  static constexpr uint8_t kRawWords = 0;
  Value exception;
  Value stack_trace;
};

// ---- The program itself ---------------------------------------------------------------------

struct Class : HeapObject {
  static constexpr ClassId kClass = kClassClass;
  static constexpr uint8_t kRawWords = 1;
  uint32_t id;
  uint16_t instance_words;  // with the header
  uint8_t native_fields;    // they come first in an instance
  bool stands_for_objects;
  Value name;
  Value library;
  Value superclass;  // null for the root
  Value fields;      // Arrays
  Value functions;
};

struct Function : HeapObject {
  static constexpr ClassId kClass = kFunctionClass;
  static constexpr uint8_t kRawWords = 2;
  FunctionDeclaration::Kind kind;
  int16_t parameter_count;     // without the receiver
  int32_t patch_slot;          // -1: not patchable
  Dart_NativeFunction native;  // once it has been resolved
  Value name;
  Value owner;            // a Class
  Value parameter_types;  // an Array of encoded types
  Value result_type;
  Value code;         // a Code, or null
  Value native_name;  // or null

  bool has_receiver() const { return kind != FunctionDeclaration::Kind::kStatic; }
};

// A precompiled function's C++ function.
struct Code : HeapObject {
  static constexpr ClassId kClass = kCodeClass;
  static constexpr uint8_t kRawWords = 1;
  CompiledCode entry;
  Value function;
};

struct Field : HeapObject {
  static constexpr ClassId kClass = kFieldClass;
  static constexpr uint8_t kRawWords = 2;
  bool is_static;
  int32_t patch_slot;
  int64_t index;  // of the word in an instance, or of the isolate's static field
  Value name;
  Value owner;
  Value type;
  Value initializer;  // a Function, or null
};

struct Library : HeapObject {
  static constexpr ClassId kClass = kLibraryClass;
  static constexpr uint8_t kRawWords = 1;
  Dart_NativeResolver native_resolver;
  Value url;
  Value top_level;  // a Class with the library's own functions and variables
  Value classes;    // an Array
};

// ---- Access ---------------------------------------------------------------------------------

inline HeapObject* ObjectAt(Value value) { return reinterpret_cast<HeapObject*>(value.bits() - 1); }

inline uint32_t ClassIdOf(Value value) {
  if (value.IsHeapObject()) return ObjectAt(value)->class_id;
  if (value.IsSmallInteger()) return kIntegerClass;
  return value.IsBoolean() ? kBooleanClass : kNullClass;
}

template <typename T>
constexpr bool Is(uint32_t class_id) {
  if constexpr (requires { T::kLastClass; }) {
    return class_id >= T::kClass && class_id <= T::kLastClass;
  } else {
    return class_id == T::kClass;
  }
}

// The object when it is a T, else null.
template <typename T>
T* As(Value value) {
  return value.IsHeapObject() && Is<T>(ObjectAt(value)->class_id) ? static_cast<T*>(ObjectAt(value))
                                                                  : nullptr;
}

// The object where nothing but a T can stand.
template <typename T>
T& To(Value value) {
  return *static_cast<T*>(ObjectAt(value));
}

inline constexpr int64_t kMaxSmallInteger = std::numeric_limits<int64_t>::max() >> 1;
inline constexpr int64_t kMinSmallInteger = std::numeric_limits<int64_t>::min() >> 1;
constexpr bool FitsSmallInteger(int64_t number) {
  return number >= kMinSmallInteger && number <= kMaxSmallInteger;
}
constexpr Value SmallInteger(int64_t number) {
  return Value::FromBits(static_cast<uintptr_t>(number) << 1);
}

inline bool IsInteger(Value value) { return ClassIdOf(value) == kIntegerClass; }
// Of a value that IsInteger.
inline int64_t IntegerOf(Value value) {
  return value.IsSmallInteger() ? static_cast<int64_t>(value.bits()) >> 1
                                : To<Integer>(value).number;
}
inline bool IsList(Value value) {
  const uint32_t id = ClassIdOf(value);
  return id == kArrayClass || id == kGrowableListClass;
}
inline bool IsErrorObject(Value value) {
  const uint32_t id = ClassIdOf(value);
  return id >= kApiErrorClass && id <= kUnhandledExceptionClass;
}
inline bool IsProgramInstance(Value value) {
  return value.IsHeapObject() && ObjectAt(value)->class_id >= kFirstProgramClass;
}

// The C++ object that the instance stands for and owns, or null.
inline NativeObject* OwnedObject(HeapObject* object) {
  return object->flags & HeapObject::kStandsForObject
             ? reinterpret_cast<NativeObject*>(object->words()[1].bits())
             : nullptr;
}

// ---- Types ----------------------------------------------------------------------------------
// A declared type is kept as a small integer.

struct DeclaredType {
  Type::Kind kind;
  bool nullable;
  uint32_t class_id;  // of an instance

  Value Encode() const {
    return SmallInteger(static_cast<int>(kind) | nullable << 8 | int64_t{class_id} << 16);
  }
  static DeclaredType Decode(Value value) {
    const int64_t code = IntegerOf(value);
    return {static_cast<Type::Kind>(code & 0xFF), (code & 0x100) != 0,
            static_cast<uint32_t>(code >> 16)};
  }
};

// ---- Printing -------------------------------------------------------------------------------

using ClassTable = std::vector<Class*>;  // by class id

// What a person sees of a value: the text of a string, "[1, 2]", "Instance of 'Counter'".
std::string ToText(Value value, const ClassTable& classes);
// "Counter.increment", or the bare name of a library's own function.
std::string QualifiedName(const Function& function);

}  // namespace vm
