/*
 * Connects programs with C functions in both directions by means of libffi. NativeType says how a
 * value lies in C memory and converts it both ways, and NativeSignature makes of a function type
 * the description that libffi needs. For a call to C, NativeFunctionAt wraps an address in a
 * closure over a trampoline, and CallNativeFunction later converts the arguments, calls and reads
 * the result. For a call from C, NativeCallbackFor hands out the address of a NativeCallback; its
 * Run passes a CallbackBlock through a trampoline to CallCallbackTarget, which calls the closure
 * and writes the result for C.
 */
#include "engine_changes/runtime/vm/ffi.h"

#include <ffi.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <memory>
#include <vector>

#include "engine/vm/exceptions.h"
#include "engine/vm/lib/list.h"
#include "engine/vm/lib/string.h"
#include "engine/vm/lib/typed_data.h"
#include "engine/vm/resolver.h"
#include "engine/vm/types.h"
#include "engine/vm/vm_entry.h"
#include "engine_changes/runtime/vm/bytecode.h"
#include "engine_changes/runtime/vm/member_resolver.h"
#include "engine_changes/runtime/vm/runtime_entries.h"

namespace vm {
namespace {

// ---- Types ----------------------------------------------------------------------------------

template <typename Integer>
constexpr Dart_TypedDataType ElementFor() {
  constexpr Dart_TypedDataType kSigned[] = {kDartInt8, kDartInt16, kDartInt32, kDartInt64};
  constexpr Dart_TypedDataType kUnsigned[] = {kDartUint8, kDartUint16, kDartUint32, kDartUint64};
  // The logarithm of the size: 4 bytes have a bit width of 3, so the index is 2, the place of the
  // 32 bit elements.
  constexpr int kIndex = std::bit_width(sizeof(Integer)) - 1;
  return std::is_signed_v<Integer> ? kSigned[kIndex] : kUnsigned[kIndex];
}

struct NamedType {
  std::string_view name;
  Dart_TypedDataType element;
};
constexpr NamedType kNumbers[] = {{"Int8", kDartInt8},     {"Uint8", kDartUint8},
                                  {"Int16", kDartInt16},   {"Uint16", kDartUint16},
                                  {"Int32", kDartInt32},   {"Uint32", kDartUint32},
                                  {"Int64", kDartInt64},   {"Uint64", kDartUint64},
                                  {"Float", kDartFloat32}, {"Double", kDartFloat64}};
// Sizes and signs come from the compiler, so they fit the platform this is built for: Long becomes
// Int64 where long has 8 bytes and Int32 where it has 4.
constexpr NamedType kAbiSpecificIntegers[] = {
    {"Char", ElementFor<char>()},
    {"SignedChar", ElementFor<signed char>()},
    {"UnsignedChar", ElementFor<unsigned char>()},
    {"Short", ElementFor<short>()},
    {"UnsignedShort", ElementFor<unsigned short>()},
    {"Int", ElementFor<int>()},
    {"UnsignedInt", ElementFor<unsigned>()},
    {"Long", ElementFor<long>()},
    {"UnsignedLong", ElementFor<unsigned long>()},
    {"LongLong", ElementFor<long long>()},
    {"UnsignedLongLong", ElementFor<unsigned long long>()},
    {"IntPtr", ElementFor<intptr_t>()},
    {"UintPtr", ElementFor<uintptr_t>()},
    {"Size", ElementFor<size_t>()},
    {"WChar", ElementFor<wchar_t>()},
};

// The result points into the table given, or is null if the name isn't there.
const NamedType* Find(std::span<const NamedType> types, std::string_view name) {
  const auto found = std::ranges::find(types, name, &NamedType::name);
  return found == types.end() ? nullptr : &*found;
}

// The name of a class of "dart:ffi", else nothing.
std::string NameInFfi(const TypeObject& type) {
  // Comparing the library as well keeps a program's own class called Int32 from being taken for
  // the C type.
  if (type.kind != TypeKind::kClass) return {};
  const Class& klass = To<Class>(type.klass);
  const Value url = To<Library>(klass.library).url;
  return ToUtf8(url) == "dart:ffi" ? MemberText(klass.name) : "";
}

// Calls `visit` with a number of the C type of such elements.
template <typename Visit>
auto WithNumber(Dart_TypedDataType element, Visit visit) {
  // The number passed on is zero and serves only to carry its type, so a visitor can be a template
  // over it. All cases must return the same type, since there is one return type for the function.
  switch (element) {
    case kDartInt8:
      return visit(int8_t());
    case kDartUint8:
      return visit(uint8_t());
    case kDartInt16:
      return visit(int16_t());
    case kDartUint16:
      return visit(uint16_t());
    case kDartInt32:
      return visit(int32_t());
    case kDartUint32:
      return visit(uint32_t());
    case kDartUint64:
      return visit(uint64_t());
    case kDartFloat32:
      return visit(float());
    case kDartFloat64:
      return visit(double());
    // 64 bit signed integers, and any element not named above.
    default:
      return visit(int64_t());
  }
}

}  // namespace

// Recognizes void and pointers before it looks for numbers in the two tables. A type that is none
// of these, such as a class of the program, is an error and not a default.
NativeType NativeType::From(IsolateGroup& group, TypeObject& type) {
  if (type.kind == TypeKind::kVoid) return {Kind::kVoid};
  const std::string name = NameInFfi(type);
  if (name == "Void") return {Kind::kVoid};
  const bool is_pointer = type.kind == TypeKind::kClass && type.klass.IsHeapObject() &&
                          To<Class>(type.klass).id == kPointerClass;
  // The type a pointer points to isn't kept; what counts for a call is only an unsigned integer as
  // wide as an address.
  if (name == "Pointer" || is_pointer) return {Kind::kPointer, ElementFor<uintptr_t>()};
  for (std::span<const NamedType> types :
       {std::span<const NamedType>(kNumbers), std::span<const NamedType>(kAbiSpecificIntegers)}) {
    if (const NamedType* number = Find(types, name)) return {Kind::kNumber, number->element};
  }
  RaiseCompilationError("C has no type like '" + ToText(type.value(), group.classes) + "'.");
}

// Takes exactly one type argument, and that has to be an integer. Fixed ones like Int32 pass as
// well as Long; Float, Void and Pointer don't.
NativeType AbiSpecificInteger(IsolateGroup& group, Value type_arguments) {
  auto* arguments = As<TypeArguments>(type_arguments);
  if (arguments && arguments->length == 1) {
    const NativeType type = NativeType::From(group, To<TypeObject>(arguments->types()[0]));
    if (type.is_integer()) return type;
  }
  RaiseCompilationError("The type argument names no integer of C.");
}

// A pointer isn't one, though its element is an integer type, so the kind has to be asked first.
bool NativeType::is_integer() const {
  return kind == Kind::kNumber && element != kDartFloat32 && element != kDartFloat64;
}

int64_t NativeType::size() const { return kind == Kind::kVoid ? 0 : ElementSize(element); }

// Copies the bytes out, so the memory needn't be aligned. The C type decides the sign: the byte FF
// is -1 as Int8 and 255 as Uint8. A Uint64 above the largest int64_t comes out negative.
Value NativeType::Read(const void* memory) const {
  if (kind == Kind::kVoid) return {};
  return WithNumber(element, [&]<typename Number>(Number number) {
    std::memcpy(&number, memory, sizeof(number));
    if constexpr (std::is_floating_point_v<Number>) return NewDouble(number);
    if (kind == Kind::kNumber) return NewInteger(static_cast<int64_t>(number));
    return NewPointer(CurrentIsolate(__func__).group, static_cast<uintptr_t>(number));
  });
}

// Changes just as many bytes as the type has. Integers that don't fit lose their upper bits: 300
// written as Uint8 becomes 44. The value is converted before memory is touched, so an error in the
// conversion leaves it as it was.
void NativeType::Write(Value value, void* memory) const {
  if (kind == Kind::kVoid) return;
  WithNumber(element, [&]<typename Number>(Number number) {
    if constexpr (std::is_floating_point_v<Number>) {
      number = static_cast<Number>(ToDouble(value));
    } else {
      number = static_cast<Number>(kind == Kind::kPointer ? AddressOf(value) : ToInteger(value));
    }
    std::memcpy(memory, &number, sizeof(number));
  });
}

// ---- Memory ---------------------------------------------------------------------------------

Value NewPointer(IsolateGroup& group, uintptr_t address) {
  // Holds the bare address; the memory behind it isn't owned or checked here.
  Pointer& pointer = group.heap.New<Pointer>();
  pointer.address = address;
  return pointer.value();
}

// Null is address 0 and typed data stands for its first byte, so both can be passed where C
// expects a pointer.
uintptr_t AddressOf(Value pointer) {
  if (pointer.IsNull()) return 0;
  if (auto* data = As<TypedData>(pointer)) return reinterpret_cast<uintptr_t>(data->data);
  if (auto* object = As<Pointer>(pointer)) return object->address;
  ThrowError(kArgumentErrorClass,
             ToText(pointer, CurrentIsolate(__func__).group.classes) + " isn't a pointer.");
}

// Gives the place of `size` bytes at a byte offset. Typed data knows its length and is checked;
// behind a bare address only the neighbourhood of null can be ruled out.
uint8_t* MemoryAt(Value base, int64_t offset, int64_t size) {
  if (auto* data = As<TypedData>(base)) {
    const int64_t length = BytesIn(*data).size();
    // Subtracting avoids the overflow that offset + size could have. With 8 bytes of data and a
    // size of 4, offsets 0 to 4 pass; a size above the length makes the limit negative, so none
    // does.
    if (offset < 0 || offset > length - size) {
      ThrowError(kRangeErrorClass, "There are " + std::to_string(length) + " bytes, not " +
                                       std::to_string(size) + " from " + std::to_string(offset) +
                                       " on.");
    }
    return data->data + offset;
  }
  constexpr uintptr_t kFirstPage = 4096;  // nothing is ever there
  const uintptr_t address = AddressOf(base) + offset;
  // Both are needed: a null base with an offset of 8192 passes the second test, and a base of 4096
  // with an offset of -4096 passes the first.
  if (AddressOf(base) < kFirstPage || address < kFirstPage) {
    ThrowError(kArgumentErrorClass, "Nothing lies behind a null pointer.");
  }
  return reinterpret_cast<uint8_t*>(address);
}

// ---- Functions ------------------------------------------------------------------------------

namespace {

// Gives pointers to libffi's own descriptions, which last as long as the program, so a signature
// can keep them.
ffi_type* LibraryTypeOf(const NativeType& type) {
  if (type.kind == NativeType::Kind::kVoid) return &ffi_type_void;
  if (type.kind == NativeType::Kind::kPointer) return &ffi_type_pointer;
  return WithNumber(type.element, []<typename Number>(Number) {
    if constexpr (std::is_floating_point_v<Number>) {
      return std::is_same_v<Number, float> ? &ffi_type_float : &ffi_type_double;
    } else {
      ffi_type* const signed_types[] = {&ffi_type_sint8, &ffi_type_sint16, &ffi_type_sint32,
                                        &ffi_type_sint64};
      ffi_type* const unsigned_types[] = {&ffi_type_uint8, &ffi_type_uint16, &ffi_type_uint32,
                                          &ffi_type_uint64};
      // The same index as in ElementFor: 2 bytes have a bit width of 2, so index 1 gives the 16
      // bit type.
      constexpr int kIndex = std::bit_width(sizeof(Number)) - 1;
      return std::is_signed_v<Number> ? signed_types[kIndex] : unsigned_types[kIndex];
    }
  });
}

// How a C function is called. Stays where it is, for the library keeps pointers into it.
struct NativeSignature {
  // Checks the whole type before anything can be called with it; later code relies on parameters
  // and result having a C type.
  NativeSignature(IsolateGroup& group, Value function_type) {
    auto* type = As<TypeObject>(function_type);
    // Optional, named and generic parameters have no counterpart in C.
    const bool is_plain = type && type->kind == TypeKind::kFunction && type->optional == 0 &&
                          type->names.IsNull() && type->bounds.IsNull();
    if (!is_plain) RaiseCompilationError("The type of a C function is one with plain parameters.");
    for (int i = 0; i < type->required; ++i) {
      parameters.push_back(NativeType::From(group, TypeArgumentAt(group, type->arguments, i)));
      if (parameters.back().kind == NativeType::Kind::kVoid) {
        RaiseCompilationError("A C function takes nothing of type void.");
      }
      parameter_types.push_back(LibraryTypeOf(parameters.back()));
    }
    result = NativeType::From(group, To<TypeObject>(type->result));
    // The description keeps the pointer to parameter_types' data, so the vector has to be complete
    // by now and may not grow afterwards.
    const ffi_status status =
        ffi_prep_cif(&interface, FFI_DEFAULT_ABI, static_cast<unsigned>(parameters.size()),
                     LibraryTypeOf(result), parameter_types.data());
    if (status != FFI_OK) RaiseCompilationError("C functions of this type can't be called.");
  }
  // A copy would have vectors of its own, while its interface still pointed into those of the
  // original.
  NativeSignature(const NativeSignature&) = delete;
  NativeSignature& operator=(const NativeSignature&) = delete;

  std::vector<NativeType> parameters;
  std::vector<ffi_type*> parameter_types;
  NativeType result;
  ffi_cif interface;
};

// Small integers are returned as wide as a register.
void WriteResult(const NativeType& type, Value value, void* result) {
  // The memory at `result` needs room for a whole ffi_arg, even for an Int8, as libffi asks of a
  // callback's result. Floating point numbers and pointers are written in their own size, and for
  // void nothing is written.
  if (!type.is_integer()) return type.Write(value, result);
  WithNumber(type.element, [&]<typename Number>(Number) {
    // Cutting to the C type comes first, so the widening repeats the right sign: 200 as Int8 is
    // -56, and as Uint8 it stays 200.
    const auto wide = static_cast<ffi_sarg>(static_cast<Number>(ToInteger(value)));
    std::memcpy(result, &wide, sizeof(wide));
  });
}

// Both directions use the same kind of function and differ in the columns filled: a callback has a
// target and an exceptional result, a function of C has an address. Parameters are dynamic, since
// the conversion to C types happens during the call.
Function& NewTrampoline(IsolateGroup& group, const NativeSignature& signature,
                        std::array<Value, FfiTrampoline::kColumns> columns) {
  const Value dynamic = SimpleType(group, TypeKind::kDynamic).value();
  const std::vector<Value> parameters(signature.parameters.size(), dynamic);
  Function& trampoline = NewSynthetic(group, FunctionKind::kFfiTrampoline, true,
                                      group.symbols.Symbol(group.heap, "<C function>"),
                                      To<Library>(group.classes[kObjectClass]->library).top_level,
                                      NewArrayOf(group.heap, columns).value());
  trampoline.signature = PlainSignature(group, parameters, dynamic);
  return trampoline;
}

// What a call from C brings. A pointer to it is the argument of the trampoline.
struct CallbackBlock {
  // Lies on the stack of Run, so the pointer to it is good only until that call returns.
  const NativeSignature* signature;
  void* result;
  void** arguments;
};

class NativeCallback {
 public:
  // libffi keeps `this` and the address of signature_.interface, so the object can't move and has
  // to live as long as C may call the function.
  NativeCallback(Isolate& isolate, Value closure, Value native_type, Value exceptional_return)
      : isolate_(isolate), signature_(isolate.group, native_type) {
    // Converted up front, so a value that doesn't fit the result type is an error here, not during
    // a call from C.
    WriteResult(signature_.result, exceptional_return, exceptional_return_);
    // libffi gives two addresses: the returned one is for filling in and freeing the closure, and
    // code_ is the one C can call.
    closure_.reset(static_cast<ffi_closure*>(ffi_closure_alloc(sizeof(ffi_closure), &code_)));
    if (!closure_ ||
        ffi_prep_closure_loc(closure_.get(), &signature_.interface, Enter, this, code_) != FFI_OK) {
      RaiseApiError("There is no room for a function that C can call.");
    }
    IsolateGroup& group = isolate.group;
    trampoline_ = &NewTrampoline(group, signature_, {closure, native_type, {}, exceptional_return});
    // trampoline_ is a bare pointer, so this handle is what keeps the trampoline, and through its
    // array the closure, from being collected.
    group.persistent_handles.New(trampoline_->value());  // as long as the program
  }

  void* code() const { return code_; }

 private:
  static void Enter(ffi_cif*, void* result, void** arguments, void* callback) {
    static_cast<NativeCallback*>(callback)->Run(result, arguments);
  }

  // No error may leave it, for there is C code below.
  void Run(void* result, void** arguments) noexcept {
    // Comes first, so C finds a defined result on every way out: a wrong thread, an error or a
    // normal return, which overwrites it.
    if (signature_.result.kind != NativeType::Kind::kVoid) {
      std::memcpy(result, exceptional_return_, sizeof(exceptional_return_));
    }
    Thread& thread = DLRT_GetThreadForBytecodeNativeCallbackTrampoline();
    // Running the closure on a thread that has another isolate would mix up two programs, so the
    // call ends with the exceptional result.
    if (thread.isolate != &isolate_) {
      return Log(Stream::kError,
                 "C code has called a function of a program that doesn't run on its thread.\n");
    }
    // Stands outside the try block because the handler still needs it to log the error.
    ProgramEntry entry;
    try {
      CallbackBlock block{&signature_, result, arguments};
      const Value argument = NewPointer(isolate_.group, reinterpret_cast<uintptr_t>(&block));
      Call(thread, *trampoline_, {&argument, 1});
    } catch (...) {
      entry.LogUnhandledError();
    }
  }

  struct Free {
    void operator()(ffi_closure* closure) const { ffi_closure_free(closure); }
  };

  Isolate& isolate_;
  NativeSignature signature_;
  Function* trampoline_ = nullptr;
  // Declared after signature_, so it is destroyed first and the closure never outlives the
  // description it points to.
  std::unique_ptr<ffi_closure, Free> closure_;
  void* code_ = nullptr;
  // Already in the form of WriteResult, so Run can copy it as it is.
  uint8_t exceptional_return_[sizeof(ffi_arg)] = {};
};

}  // namespace

// The signature made here checks the type early and gives the number of parameters, but isn't
// kept; CallNativeFunction makes it anew from the type in the trampoline.
Value NativeFunctionAt(IsolateGroup& group, Value pointer, Value native_type) {
  const NativeSignature signature(group, native_type);
  // The result isn't needed: the call throws for a null pointer, before there is a closure that
  // could jump there.
  MemoryAt(pointer, 0, 0);
  return NewClosure(group, NewTrampoline(group, signature, {Value(), native_type, pointer, {}}),
                    Value::Absent())
      .value();
}

Value NativeCallbackFor(Isolate& isolate, Value closure, Value native_type,
                        Value exceptional_return) {
  // The callback is looked up by isolate, function, bound value, C type and exceptional result.
  // Asking again with the same ones gives the same address, while another exceptional result gives
  // a new function.
  auto* target = As<Closure>(closure);
  if (!target) ThrowError(kArgumentErrorClass, "C can only call functions.");
  IsolateGroup& group = isolate.group;
  // Closures of the same method are the same function.
  auto& callback =
      InterpreterGroup::Of(group)
          .native_callbacks[{reinterpret_cast<uintptr_t>(&isolate), target->function.bits(),
                             target->bound == closure ? closure.bits() : target->bound.bits(),
                             native_type.bits(), exceptional_return.bits()}];
  // The lookup has already made an empty entry. If the constructor throws, it stays empty and the
  // next request tries again.
  if (!callback) {
    callback = std::make_shared<NativeCallback>(isolate, closure, native_type, exceptional_return);
  }
  return NewPointer(
      group, reinterpret_cast<uintptr_t>(static_cast<NativeCallback*>(callback.get())->code()));
}

// Needs as many arguments as the type has parameters, for each is converted by the parameter at
// its index.
Value CallNativeFunction(Isolate& isolate, const Function& trampoline,
                         std::span<const Value> arguments) {
  const Value* data = To<Array>(trampoline.data).data();
  NativeSignature signature(isolate.group, data[FfiTrampoline::kNativeType]);
  // One slot of 8 bytes holds any number or pointer. The vector has its full size from the start,
  // so the addresses taken below stay good.
  std::vector<uint64_t> slots(arguments.size());
  std::vector<void*> addresses(arguments.size());
  for (size_t i = 0; i < arguments.size(); ++i) {
    signature.parameters[i].Write(arguments[i], &slots[i]);
    addresses[i] = &slots[i];
  }
  uint64_t result = 0;
  isolate.OpenScope();
  // The depth before OpenScope: with 2 scopes open it is 3 now and 2 is kept, so closing also
  // covers scopes that C opened and left.
  const size_t depth = isolate.scope_depth() - 1;
  {
    // Lasts for the C call alone; scopes are closed and the result is turned into a value after
    // its end.
    const ProgramExit exit;
    ffi_call(&signature.interface,
             reinterpret_cast<void (*)()>(AddressOf(data[FfiTrampoline::kAddress])), &result,
             addresses.data());
  }
  isolate.CloseScopes(depth);
  return signature.result.Read(&result);
}

// The other end of Run: turns the C arguments into values, in their order, and calls the closure
// with them.
void CallCallbackTarget(Thread& thread, const Function& trampoline, Value pointer) {
  const auto& block = *reinterpret_cast<const CallbackBlock*>(AddressOf(pointer));
  std::vector<Value> arguments;
  for (size_t i = 0; i < block.signature->parameters.size(); ++i) {
    arguments.push_back(block.signature->parameters[i].Read(block.arguments[i]));
  }
  Closure& target = To<Closure>(To<Array>(trampoline.data).data()[FfiTrampoline::kCallbackTarget]);
  // The closure runs before anything is written, so if it throws, the exceptional result that Run
  // put there remains and the error goes on to Run's handler.
  WriteResult(block.signature->result, CallClosure(thread, target, arguments), block.result);
}

}  // namespace vm
