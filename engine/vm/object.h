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
#include <utility>
#include <vector>

#include "engine/vm/include/program_image.h"

namespace vm {

// Predefined classes: layout, the name that a program knows it by, and the class that it extends.
// Typed data has a class for each element type, in the order of Dart_TypedDataType.
#define VM_CLASSES(V)                                                        \
  V(Null, "Null", Object)                                                    \
  V(Boolean, "bool", Object)                                                 \
  V(Number, "num", Object)                                                   \
  V(Integer, "int", Number)                                                  \
  V(Double, "double", Number)                                                \
  V(OneByteString, "String", Object)                                         \
  V(TwoByteString, "String", OneByteString)                                  \
  V(Iterable, "Iterable", Object)                                            \
  V(Array, "List", Iterable)                                                 \
  V(GrowableList, "_GrowableList", Array)                                    \
  V(Map, "Map", Object)                                                      \
  V(Set, "Set", Iterable)                                                    \
  V(Iterator, "Iterator", Object)                                            \
  V(Closure, "Function", Object)                                             \
  V(Record, "Record", Object)                                                \
  V(TypeObject, "Type", Object)                                              \
  V(Symbol, "Symbol", Object)                                                \
  V(Pragma, "pragma", Object)                                                \
  V(Invocation, "Invocation", Object)                                        \
  V(TypedData, "TypedData", Object)                                          \
  V(ByteData, "ByteData", TypedData)                                         \
  V(Int8List, "Int8List", TypedData)                                         \
  V(Uint8List, "Uint8List", TypedData)                                       \
  V(Int16List, "Int16List", TypedData)                                       \
  V(Uint16List, "Uint16List", TypedData)                                     \
  V(Int32List, "Int32List", TypedData)                                       \
  V(Uint32List, "Uint32List", TypedData)                                     \
  V(Int64List, "Int64List", TypedData)                                       \
  V(Uint64List, "Uint64List", TypedData)                                     \
  V(Float32List, "Float32List", TypedData)                                   \
  V(Float64List, "Float64List", TypedData)                                   \
  V(Uint8ClampedList, "Uint8ClampedList", TypedData)                         \
  V(Float32x4List, "Float32x4List", TypedData)                               \
  V(Int32x4List, "Int32x4List", TypedData)                                   \
  V(Float64x2List, "Float64x2List", TypedData)                               \
  V(Pointer, "Pointer", Object)                                              \
  V(Future, "Future", Object)                                                \
  V(FutureOr, "FutureOr", Object)                                            \
  V(SuspendState, "_SuspendState", Object)                                   \
  V(Error, "Error", Object)                                                  \
  V(NoSuchMethodError, "NoSuchMethodError", Error)                           \
  V(TypeError, "TypeError", Error)                                           \
  V(ArgumentError, "ArgumentError", Error)                                   \
  V(RangeError, "RangeError", ArgumentError)                                 \
  V(IntegerDivisionByZeroException, "IntegerDivisionByZeroException", Error) \
  V(StackOverflowError, "StackOverflowError", Error)                         \
  V(StackTrace, "StackTrace", Object)                                        \
  V(ApiError, "ApiError", Object)                                            \
  V(CompilationError, "CompilationError", Object)                            \
  V(FatalError, "FatalError", Object)                                        \
  V(UnhandledException, "UnhandledException", Object)                        \
  V(Class, "Class", Object)                                                  \
  V(Function, "Function", Object)                                            \
  V(Field, "Field", Object)                                                  \
  V(Code, "Code", Object)                                                    \
  V(Bytecode, "Bytecode", Object)                                            \
  V(Script, "Script", Object)                                                \
  V(KernelProgramInfo, "KernelProgramInfo", Object)                          \
  V(ExceptionHandlers, "ExceptionHandlers", Object)                          \
  V(PcDescriptors, "PcDescriptors", Object)                                  \
  V(ParameterTypeCheck, "ParameterTypeCheck", Object)                        \
  V(SubtypeTestCache, "SubtypeTestCache", Object)                            \
  V(TypeArguments, "TypeArguments", Object)                                  \
  V(ArgumentsDescriptor, "ArgumentsDescriptor", Object)                      \
  V(Context, "Context", Object)                                              \
  V(Library, "Library", Object)                                              \
  V(Object, "Object", Object)

enum ClassId : uint32_t {
  kFreeCell = 0,  // marks unused memory of the heap
#define V(name, program_name, superclass) k##name##Class,
  VM_CLASSES(V)
#undef V
      kFirstProgramClass,
};

struct HeapObject {
  enum Flag : uint8_t {
    kMarked = 1,           // reached by the running collection
    kStandsForObject = 2,  // the first native field is a NativeObject, which it owns
    kImmutable = 4,        // a constant list, set or map: writing to it throws
    kHasAddedFields = 8,   // it was given more words later: Heap::WordOf finds them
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
  const Value* data() const { return reinterpret_cast<const Value*>(this + 1); }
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
  static constexpr ClassId kLastClass = kFloat64x2ListClass;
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
  Value bound;    // goes in front of the arguments unless it is absent
  Value context;  // the variables that a function in bytecode shares with the one around it
  Value instantiator_type_arguments;
  Value function_type_arguments;
  Value delayed_type_arguments;  // given when a generic function was instantiated without a call
};

// Maps and sets. The elements lie in the order in which they were added; removed ones leave a gap.
struct HashedCollection : HeapObject {
  static constexpr ClassId kClass = kMapClass;
  static constexpr ClassId kLastClass = kSetClass;
  static constexpr uint8_t kRawWords = 0;
  Value type_arguments;
  Value hash_mask;
  Value data;          // an Array: elements, or keys and values in turn
  Value used_data;     // how many of its slots have been used
  Value deleted_keys;  // how many elements are gaps
  Value index;         // typed data by which elements are found; null until it is first needed
  int stride() const { return class_id == kMapClass ? 2 : 1; }
};

// Goes through a list or a set.
struct Iterator : HeapObject {
  static constexpr ClassId kClass = kIteratorClass;
  static constexpr uint8_t kRawWords = 1;
  int64_t position;
  Value collection;
  Value current;
};

struct Record : HeapObject {
  static constexpr ClassId kClass = kRecordClass;
  static constexpr uint8_t kRawWords = 0;
  Value shape;  // an Array: the number of fields, then the names of the last ones
  Value* fields() { return reinterpret_cast<Value*>(this + 1); }
};

struct Symbol : HeapObject {
  static constexpr ClassId kClass = kSymbolClass;
  static constexpr uint8_t kRawWords = 0;
  Value name;
};

// An annotation that speaks to the machine.
struct Pragma : HeapObject {
  static constexpr ClassId kClass = kPragmaClass;
  static constexpr uint8_t kRawWords = 0;
  Value name;
  Value options;
};

// What noSuchMethod gets.
struct Invocation : HeapObject {
  static constexpr ClassId kClass = kInvocationClass;
  static constexpr uint8_t kRawWords = 0;
  Value member_name;
  Value type_arguments;
  Value positional_arguments;
  Value named_arguments;
};

// An address outside the heap.
struct Pointer : HeapObject {
  static constexpr ClassId kClass = kPointerClass;
  static constexpr uint8_t kRawWords = 1;
  uintptr_t address;
  Value type_arguments;
};

struct Future : HeapObject {
  static constexpr ClassId kClass = kFutureClass;
  static constexpr uint8_t kRawWords = 1;
  enum class State : int64_t { kPending, kValue, kError };
  State state;
  Value type_arguments;
  Value result;  // or the error
  Value stack_trace;
  Value listeners;  // a GrowableList while it is pending; later true if anybody has listened
};

// A function in bytecode that waits for a future.
struct SuspendState : HeapObject {
  static constexpr ClassId kClass = kSuspendStateClass;
  static constexpr uint8_t kRawWords = 1;
  int64_t pc;  // where it goes on, in its instructions
  Value function;
  Value future;  // the one that the function's caller has got
  Value frame;   // an Array: its locals and what lay on the stack
  Value bytecode;
};

// An exception that the machine itself throws.
struct Error : HeapObject {
  static constexpr ClassId kClass = kErrorClass;
  static constexpr ClassId kLastClass = kStackOverflowErrorClass;
  static constexpr uint8_t kRawWords = 0;
  Value message;
};

struct StackTrace : HeapObject {
  static constexpr ClassId kClass = kStackTraceClass;
  static constexpr uint8_t kRawWords = 0;
  Value functions;  // an Array, the innermost first
  Value positions;  // for each its position in its script, negative when it has none
};

// ---- Types ----------------------------------------------------------------------------------
// Equal types of a group are the same object, and so are equal type arguments. See types.h.

enum class TypeKind : uint8_t {
  kDynamic,
  kVoid,
  kNever,
  kNull,
  kClass,
  kTypeParameter,
  kFunction,
  kRecord,
};

struct TypeObject : HeapObject {
  static constexpr ClassId kClass = kTypeObjectClass;
  static constexpr uint8_t kRawWords = 2;
  TypeKind kind;
  bool nullable;
  bool is_instantiated;  // mentions no type parameter from outside
  uint32_t weight;       // how many types it is made of
  // A type parameter's index among the type arguments of the instance or of the running function.
  // Of a generic function type: how many type parameters the functions around it have.
  int32_t index;
  uint16_t required;  // positional parameters of a function type; or positional fields of a record
  uint16_t optional;
  Value klass;      // of a class, or the class that a type parameter belongs to (else a function's)
  Value arguments;  // TypeArguments: of a class its own; types of parameters or fields; or null
  Value names;      // an Array: of named parameters each name and whether it is required; a shape
  Value result;     // of a function type
  Value bounds;     // TypeArguments: those of the function type's own type parameters, or null
};

struct TypeArguments : HeapObject {
  static constexpr ClassId kClass = kTypeArgumentsClass;
  static constexpr uint8_t kRawWords = 2;
  int32_t length;
  bool is_instantiated;
  uint64_t weight;
  Value* types() { return reinterpret_cast<Value*>(this + 1); }
};

// How a call passes its arguments, where that isn't told by their number.
struct ArgumentsDescriptor : HeapObject {
  static constexpr ClassId kClass = kArgumentsDescriptorClass;
  static constexpr uint8_t kRawWords = 2;
  int32_t type_arguments;  // with any, a vector of them is passed in front of the arguments
  int32_t count;           // with the receiver, without that vector
  int32_t positional;
  Value names;  // an Array with those of the last arguments, or null
  int32_t slots() const { return count + (type_arguments > 0); }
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

// Bit 0: whether a member or class was declared in bytecode; above it where, in the kernel.
struct BinaryDeclaration {
  uint32_t word = 0;
  bool is_in_bytecode() const { return word & 1; }
  uint32_t offset() const { return word >> 1; }
};

struct Class : HeapObject {
  static constexpr ClassId kClass = kClassClass;
  static constexpr uint8_t kRawWords = 4;
  // How much of a class declared in bytecode has been read.
  enum class State : uint8_t { kNamed, kLoading, kLoaded, kCompleting, kComplete };
  uint32_t id;
  uint16_t instance_words;  // with the header
  uint8_t native_fields;    // they come first in an instance
  bool stands_for_objects;
  uint16_t type_arguments_word;  // in an instance; 0: its class and superclasses aren't generic
  uint16_t type_argument_count;  // with those of its superclasses, which come first
  uint16_t own_type_parameters;
  State state;
  bool is_abstract;
  BinaryDeclaration declaration;
  bool is_enum;
  bool is_const;            // has a constant constructor
  bool fields_removed;      // by the update that declared it anew
  uint64_t ordinary_words;  // of an instance, without the virtual fields behind them
  Value name;
  Value library;
  Value superclass;  // null for the root
  Value fields;      // Arrays; small integers stand where an update has removed a field
  Value functions;
  Value super_type;       // null for a class that isn't declared in bytecode
  Value interfaces;       // an Array of types, or null
  Value type_parameters;  // see TypeParameters
  Value script;
  Value virtual_fields;   // an Array: each field that an update has added, and its word
  Value initial_words;    // an Array: word and value, of fields that don't start as null
  Value migration_guide;  // the constructor by which an update converts instances
  Value annotations;
};

// Of a class or function: what the machine needs to know of each type parameter.
struct TypeParameters {
  enum Column { kNames, kBounds, kDefaults, kFlags, kColumns };  // each an Array or TypeArguments
};

enum class FunctionKind : uint8_t {
  kRegular,
  kClosure,
  kImplicitClosure,
  kGetter,
  kSetter,
  kConstructor,
  kImplicitGetter,
  kImplicitSetter,
  kImplicitStaticGetter,
  kFieldInitializer,
  kMethodExtractor,
  kNoSuchMethodDispatcher,
  kInvokeFieldDispatcher,
  kIrregexp,
  kDynamicInvocationForwarder,
  kFfiTrampoline,
  kRecordFieldGetter,
};
enum class AsyncModifier : uint8_t { kNone, kAsync, kAsyncGenerator, kGenerator };

struct Function : HeapObject {
  static constexpr ClassId kClass = kFunctionClass;
  static constexpr uint8_t kRawWords = 4;
  FunctionKind kind;
  bool is_static;
  bool is_abstract;
  bool is_external;
  int32_t patch_slot;          // -1: not patchable
  Dart_NativeFunction native;  // once it has been resolved
  BinaryDeclaration declaration;
  AsyncModifier modifier;
  bool is_const;
  bool reload_mark;    // an update means this one to replace the old one
  uint8_t recognized;  // which native the interpreter runs in its place; 0: none
  int32_t position;    // in its script, negative when it has none
  int32_t end_position;
  Value name;
  Value owner;            // a Class
  Value signature;        // a function type, without the receiver
  Value code;             // a Code, or null
  Value native_name;      // or null
  Value bytecode;         // once it has been read
  Value script;           // null: that of the class
  Value data;             // the function, field or checks that it was made for
  Value type_parameters;  // or null
  Value annotations;

  bool has_receiver() const { return !is_static; }
};

// A precompiled function's C++ function.
struct Code : HeapObject {
  static constexpr ClassId kClass = kCodeClass;
  static constexpr uint8_t kRawWords = 1;
  CompiledCode entry;
  Value function;
};

// The instructions of a function, which lie in the kernel that they came with.
struct Bytecode : HeapObject {
  static constexpr ClassId kClass = kBytecodeClass;
  static constexpr uint8_t kRawWords = 5;
  const uint8_t* instructions;
  int64_t instructions_size;
  int32_t instructions_binary_offset;
  int32_t source_positions_binary_offset;  // 0: it has none
  int32_t local_variables_binary_offset;
  int32_t greatest_depth;  // of its locals and what it puts on the stack
  int64_t prologue_depth;
  Value object_pool;  // an Array
  Value function;     // null for what all functions of a kind share
  Value binary;       // keeps the instructions alive
  Value exception_handlers;
  Value pc_descriptors;
};

struct ExceptionHandlers : HeapObject {
  static constexpr ClassId kClass = kExceptionHandlersClass;
  static constexpr uint8_t kRawWords = 1;
  bool has_async_handler;
  Value entries;  // an Array with the columns below for each try block
  enum Column { kOuterTryIndex, kHandlerPc, kFlags, kTypes, kColumns };
};

struct PcDescriptors : HeapObject {
  static constexpr ClassId kClass = kPcDescriptorsClass;
  static constexpr uint8_t kRawWords = 0;
  Value entries;  // an Array: for each try block where it starts and ends, each 1 byte later
};

struct Script : HeapObject {
  static constexpr ClassId kClass = kScriptClass;
  static constexpr uint8_t kRawWords = 1;
  int64_t kernel_script_index;
  Value url;
  Value resolved_url;
  Value source;       // or null
  Value line_starts;  // typed data, or null
  Value info;         // a KernelProgramInfo
};

// A loaded kernel.
struct KernelProgramInfo : HeapObject {
  static constexpr ClassId kClass = kKernelProgramInfoClass;
  static constexpr uint8_t kRawWords = 0;
  Value string_offsets;
  Value string_data;
  Value canonical_names;
  Value metadata_payloads;
  Value metadata_mappings;
  Value scripts;
  Value constants;
  Value bytecode_component;  // an Array; null: the kernel has no bytecode
  Value constants_table;
  Value libraries_cache;
  Value classes_cache;
  Value kernel_binary;
  Value evaluation_library;  // "evaluate:source", which isn't registered
};

// What the forwarder of a dynamic call checks before it passes an argument on.
struct ParameterTypeCheck : HeapObject {
  static constexpr ClassId kClass = kParameterTypeCheckClass;
  static constexpr uint8_t kRawWords = 1;
  int64_t index;  // where the argument lies
  Value param;    // a type parameter whose bound is checked, else null
  Value type_or_bound;
  Value name;
  Value cache;
};

// Remembers the answer to the last test.
struct SubtypeTestCache : HeapObject {
  static constexpr ClassId kClass = kSubtypeTestCacheClass;
  static constexpr uint8_t kRawWords = 1;
  uint32_t class_id;
  uint32_t program_version;  // an update may change what a class is
  Value instance_type_arguments;
  Value type;
};

// Variables that closures share.
struct Context : HeapObject {
  static constexpr ClassId kClass = kContextClass;
  static constexpr uint8_t kRawWords = 1;
  int64_t length;
  Value parent;
  Value* variables() { return reinterpret_cast<Value*>(this + 1); }
};

struct Field : HeapObject {
  static constexpr ClassId kClass = kFieldClass;
  static constexpr uint8_t kRawWords = 4;
  bool is_static;
  bool is_final;
  bool is_const;
  bool is_late;
  int32_t patch_slot;
  // Of the word in an instance, or of the isolate's static field. Of a virtual field: in the table
  // of each class.
  int64_t index;
  BinaryDeclaration declaration;
  bool is_virtual;  // added by an update, so it lies elsewhere in each class
  bool reload_mark;
  bool has_nontrivial_initializer;
  bool has_initializer;
  int64_t position;  // in its script, negative when it has none
  Value name;
  Value owner;
  Value type;
  Value initializer;    // a Function, or null
  Value initial_value;  // unless an initializer tells
  Value script;         // null: that of the class
  Value annotations;
};

struct Library : HeapObject {
  static constexpr ClassId kClass = kLibraryClass;
  static constexpr uint8_t kRawWords = 2;
  enum class State : uint8_t { kAllocated, kInProgress, kLoaded };
  Dart_NativeResolver native_resolver;
  BinaryDeclaration declaration;
  State state;
  bool is_non_nullable;
  bool is_agnostic;  // fits programs with and without sound null safety
  Value url;
  Value top_level;  // a Class with the library's own functions and variables
  Value classes;    // an Array
  Value name;
  Value script;
  Value private_key;   // behind the names that only the library sees; each library has its own
  Value imports;       // an Array, or null
  Value used_scripts;  // an Array with those that its members come from; null: not told
};

template <typename T, int references>
constexpr bool kHasLayout = sizeof(T) == sizeof(Value) * (1 + T::kRawWords + references);
static_assert(kHasLayout<TypeObject, 5> && kHasLayout<Class, 13> && kHasLayout<Function, 10> &&
              kHasLayout<Bytecode, 5> && kHasLayout<Field, 7> && kHasLayout<Library, 8>);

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
inline bool IsNumber(Value value) {
  const uint32_t id = ClassIdOf(value);
  return id == kIntegerClass || id == kDoubleClass;
}
// Boxed numbers are identical when they are equal bit by bit.
inline bool IsIdentical(Value a, Value b) {
  if (a == b) return true;
  if (!a.IsHeapObject() || !b.IsHeapObject() || ClassIdOf(a) != ClassIdOf(b)) return false;
  return IsNumber(a) && ObjectAt(a)->words()[1] == ObjectAt(b)->words()[1];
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

// ---- Printing -------------------------------------------------------------------------------

using ClassTable = std::vector<Class*>;  // by class id

// What a person sees of a value: the text of a string, "[1, 2]", "Instance of 'Counter'".
std::string ToText(Value value, const ClassTable& classes);
// What a list, set, map or record consists of, each value with what is written in front of it.
struct WrittenElements {
  const char* ends = nullptr;  // "[]", "{}" or "()"; null for what has no elements
  std::vector<std::pair<std::string, Value>> elements;
};
WrittenElements ElementsToWrite(Value value, size_t most = SIZE_MAX);
// A member's name as a person writes it: without "get:", "set:" and the keys of private names.
std::string MemberText(Value name);
// "Counter.increment", or the bare name of a library's own function.
std::string QualifiedName(const Function& function);
// Where a position of the function's script is, counted from 1; -1 when it isn't known.
struct LineAndColumn {
  int64_t line = -1;
  int64_t column = -1;
};
LineAndColumn LineAndColumnAt(const Function& function, int64_t position);
LineAndColumn LineAndColumnAt(const Script* script, int64_t position);  // null: not known
// "package:app/main.dart:12:5"; without a position the address alone.
std::string PositionText(const Function& function, int64_t position);
std::string PositionText(const Script& script, int64_t position);

}  // namespace vm
