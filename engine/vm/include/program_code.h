// What the C++ functions of a precompiled program work with: values, errors, and the ways out to
// the embedder and back in.
//
// The collector never moves an object and runs only when a function of the program is called
// through the machine, and inside the embedding interface. Plain values may be held as long as
// nothing but the functions of this header marked [plain] is called. Before anything else is
// called (a function reference, a closure, a handler of the embedder's, Dart_...) whatever is still
// needed afterwards goes into a handle: HandleOf(value), and ValueOf(handle) behind the call. The
// arguments of the running function are safe anyway, and the handles end with it. C++ variables
// that outlive the function hold no values: that is what fields and persistent handles are for.
//
//   vm::Value Greet(const vm::Arguments& arguments) {
//     return vm::NewString("Hello " + vm::ToUtf8(arguments[0]));
//   }
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <exception>
#include <initializer_list>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <typeinfo>
#include <utility>

#include "engine/vm/include/vm_api.h"

namespace vm {

// A tagged word. Bit 0 clear: a small integer in the upper 63 bits. Else bit 1 set: null, a boolean
// or the mark of an absent value. Else the address of a heap object plus 1.
class Value {
 public:
  constexpr Value() = default;  // null
  static constexpr Value FromBits(uintptr_t bits) {
    Value value;
    value.bits_ = bits;
    return value;
  }
  static constexpr Value Boolean(bool value) { return FromBits(value ? kTrue : kFalse); }
  // Stands where no value has been stored yet; program code never sees it.
  static constexpr Value Absent() { return FromBits(kAbsent); }

  constexpr uintptr_t bits() const { return bits_; }
  constexpr bool IsNull() const { return bits_ == kNull; }
  constexpr bool IsAbsent() const { return bits_ == kAbsent; }
  constexpr bool IsBoolean() const { return bits_ == kTrue || bits_ == kFalse; }
  constexpr bool IsSmallInteger() const { return (bits_ & 1) == 0; }
  constexpr bool IsHeapObject() const { return (bits_ & 3) == 1; }

  // Identity.
  friend constexpr bool operator==(Value, Value) = default;

 private:
  enum : uintptr_t { kNull = 0x03, kFalse = 0x13, kTrue = 0x23, kAbsent = 0x33 };
  uintptr_t bits_ = kNull;
};
static_assert(sizeof(Value) == 8);

struct Arguments {
  const Value* values = nullptr;
  int count = 0;
  Value operator[](int index) const { return values[index]; }
};

// A function of the program. It gets as many arguments as its signature says, behind the receiver
// if it has one.
using CompiledCode = Value (*)(const Arguments& arguments);

// ---- Values [plain] -------------------------------------------------------------------------
// The readers raise a ProgramError when the value is of another type.

VM_EXPORT Value NewInteger(int64_t value);
VM_EXPORT Value NewDouble(double value);
VM_EXPORT Value NewString(std::string_view utf8);          // malformed bytes become U+FFFD
VM_EXPORT Value NewList(std::span<const Value> elements);  // growable
inline Value NewList(std::initializer_list<Value> elements) {
  return NewList(std::span(elements.begin(), elements.size()));
}
VM_EXPORT Value NewTypedData(Dart_TypedDataType type, std::span<const uint8_t> bytes);  // a copy

VM_EXPORT bool ToBoolean(Value value);
VM_EXPORT int64_t ToInteger(Value value);
VM_EXPORT double ToDouble(Value value);  // takes integers too
VM_EXPORT std::string ToUtf8(Value string);
VM_EXPORT size_t ListLength(Value list);
VM_EXPORT Value ListAt(Value list, size_t index);
VM_EXPORT void ListSetAt(Value list, size_t index, Value element);
VM_EXPORT void ListAdd(Value growable_list, Value element);
VM_EXPORT std::span<uint8_t> BytesOf(Value typed_data);

VM_EXPORT Dart_Handle HandleOf(Value value);
inline Value ValueOf(Dart_Handle handle) {
  return handle ? *reinterpret_cast<const Value*>(handle) : Value();
}

// ---- Errors ---------------------------------------------------------------------------------

// An error on its way through program code. Catch it by reference; `throw;` passes it on.
class VM_EXPORT ProgramError : public std::exception {
 public:
  explicit ProgramError(Value error);  // an error object; program code calls Throw
  ~ProgramError() override;
  ProgramError(const ProgramError&) = default;
  ProgramError& operator=(const ProgramError&) = default;

  Value error() const;      // null outside the isolate group that it comes from
  Value exception() const;  // what was thrown; null for an error that isn't an exception
  const char* what() const noexcept override;

 private:
  struct State;
  std::shared_ptr<const State> state_;
};

[[noreturn]] VM_EXPORT void Throw(Value exception);
[[noreturn]] VM_EXPORT void ThrowError(std::string_view message);  // an exception with this text

// ---- Objects that stand for C++ objects -----------------------------------------------------

class NativeObject;

class VM_EXPORT Visitor {
 public:
  virtual void Visit(Value value) = 0;
  inline void Visit(const NativeObject* object);

 protected:
  ~Visitor() = default;
};

// A C++ object with a heap object of its own (ClassRef::New). Both live equally long: the heap
// object owns this one, and the others that this one refers to by ordinary pointers stay alive
// because Visit names them. So such pointers are never owners, and destructors don't follow them:
// what they point at may have been deleted in the same collection.
//
// Nothing but that keeps this one alive, not even a method of it that is running: whoever calls one
// which may lead back into the program (a paint handler may take its own node out of the page, and a
// collection follow) holds its heap object in a handle until the method has returned.
class VM_EXPORT NativeObject {
 public:
  NativeObject() = default;
  NativeObject(const NativeObject&) = delete;
  NativeObject& operator=(const NativeObject&) = delete;
  virtual ~NativeObject() = default;
  virtual void Visit(Visitor& visitor) const = 0;

  Value heap_object() const { return heap_object_; }

 private:
  friend VM_EXPORT Value NewInstance(uint32_t class_reference, std::unique_ptr<NativeObject>);
  Value heap_object_;
};

inline void Visitor::Visit(const NativeObject* object) {
  if (object) Visit(object->heap_object());
}

// The C++ object behind an instance, null when it stands for none. [plain]
VM_EXPORT NativeObject* NativeObjectOf(Value instance);

// The same as a T, null for any other object. [plain]
template <typename T>
T* NativeObjectAs(Value instance) {
  NativeObject* const object = NativeObjectOf(instance);
  // Nearly always it is exactly that, which is told here without the calls of a dynamic_cast.
  if (object && typeid(*object) == typeid(T)) return static_cast<T*>(object);
  return dynamic_cast<T*>(object);
}

// The same as a T; anything else raises a ProgramError. [plain]
template <std::derived_from<NativeObject> T>
T& ObjectOf(Value instance) {
  if (auto* object = NativeObjectAs<T>(instance)) return *object;
  ThrowError("The object is of another class than expected.");
}

// ---- Calls ----------------------------------------------------------------------------------

VM_EXPORT Value CallClosure(Value closure, std::span<const Value> arguments);
inline Value CallClosure(Value closure, std::initializer_list<Value> arguments) {
  return CallClosure(closure, std::span(arguments.begin(), arguments.size()));
}

class Isolate;
struct Thread;

// The way in for a function pointer that the program hands out.
class VM_EXPORT ProgramEntry {
 public:
  ProgramEntry();
  ~ProgramEntry();
  ProgramEntry(const ProgramEntry&) = delete;
  ProgramEntry& operator=(const ProgramEntry&) = delete;

  void LogUnhandledError() noexcept;  // inside a catch block
  // Inside a catch block, for the error may have left another isolate current.
  void ReenterIsolate();
  // Ends the entry and gives the caller the value in a handle of its own scope.
  Dart_Handle Return(Value value);

 private:
  void Close();

  Thread& thread_;
  Isolate& isolate_;
  size_t scope_depth_;  // these three as they were
  size_t scope_floor_;
  bool may_raise_;
  bool open_ = true;
};

template <typename Result, typename... Parameters>
struct HandedOut {
  // A value leaves as a handle.
  using Outside = std::conditional_t<std::is_same_v<Result, Value>, Dart_Handle, Result>;

  template <Result (*function)(Parameters...)>
  static Outside Call(Parameters... parameters) noexcept {
    ProgramEntry entry;
    try {
      if constexpr (std::is_same_v<Result, Value>) {
        return entry.Return(function(std::forward<Parameters>(parameters)...));
      } else if constexpr (std::is_same_v<Result, Dart_Handle>) {
        return entry.Return(ValueOf(function(std::forward<Parameters>(parameters)...)));
      } else {
        return function(std::forward<Parameters>(parameters)...);
      }
    } catch (...) {
      entry.LogUnhandledError();
    }
    if constexpr (!std::is_void_v<Outside>) return Outside{};
  }
};

// The C function pointer under which the embedder may call `function`: HandOut<SetText>(). An error
// doesn't leave it (there may be JavaScript on the stack): it is logged, and the caller gets 0,
// null or false.
template <auto function>
constexpr auto HandOut() {
  return []<typename Result, typename... Parameters>(Result (*)(Parameters...)) {
    return &HandedOut<Result, Parameters...>::template Call<function>;
  }(function);
}

// The way out for a handler whose address the embedder gave. Errors can't be raised across it.
class VM_EXPORT ProgramExit {
 public:
  ProgramExit();
  ~ProgramExit();
  ProgramExit(const ProgramExit&) = delete;
  ProgramExit& operator=(const ProgramExit&) = delete;

 private:
  intptr_t state_;  // of the thread, as it was
};

template <typename Result, typename... Parameters, typename... Given>
Result CallHandler(Result (*handler)(Parameters...), Given&&... arguments) {
  ProgramExit exit;
  return handler(std::forward<Given>(arguments)...);
}

}  // namespace vm
