/*
 * Runs the native calls of bytecode. A table pairs members of core libraries with C++ functions
 * defined here, and a row's number, counted from 1, is what NativeCallData::recognized holds; 0
 * there means that the embedder supplies the function. Activation::NativeCall finds the arguments
 * on the interpreter's stack, calls through the table or through a trampoline that is linked at
 * first use, and leaves one result in their place. The table's functions check types and ranges
 * with helpers such as Expect and ToLength, which throw inside the Guard of NativeCall.
 */
#include "engine_changes/runtime/vm/native_entry.h"

#include <algorithm>
#include <cmath>

#include "engine/vm/exceptions.h"
#include "engine/vm/include/program_code.h"
#include "engine/vm/lib/core_library.h"
#include "engine/vm/lib/list.h"
#include "engine/vm/lib/map.h"
#include "engine/vm/lib/typed_data.h"
#include "engine/vm/resolver.h"
#include "engine_changes/runtime/vm/ffi.h"
#include "engine_changes/runtime/vm/interpreter.h"

namespace vm {
namespace {

// Bytecode may pass anything, so each function looks at what it gets.

Isolate& Current() { return CurrentIsolate("A native function"); }

// Throws instead of returning when the value has another type, so callers use the reference
// without a test. `expected` brings its own article, as in "5 isn't a string."
template <typename T>
T& Expect(Value value, const char* expected) {
  if (auto* object = As<T>(value)) return *object;
  ThrowError(kArgumentErrorClass,
             ToText(value, Current().group.classes) + " isn't " + expected + ".");
}

// Both ends are included: with `most` at 10, the lengths 0 and 10 pass, -1 and 11 throw. Callers
// do this before they allocate or store, so a refused length changes nothing.
int64_t ToLength(Value value, int64_t most) {
  const int64_t length = ToInteger(value);
  if (length >= 0 && length <= most) return length;
  ThrowError(kRangeErrorClass, "Nothing can have " + std::to_string(length) + " elements.");
}

Value Nothing(const Arguments&) { return {}; }

// ---- Objects --------------------------------------------------------------------------------

Value ClassIdOfValue(const Arguments& a) { return SmallInteger(ClassIdOf(a[0])); }
Value Has63BitSmis(const Arguments&) { return Value::Boolean(true); }
Value ObjectEquals(const Arguments& a) { return Value::Boolean(AreEqualObjects(a[0], a[1])); }

Value AllocateArray(const Arguments& a) {
  Array& array = Current().group.heap.NewArray(ToLength(a[1], Array::kMaxLength));
  // Anything else in a[0], null for instance, leaves the array with the type arguments that
  // NewArray gave it.
  if (As<TypeArguments>(a[0])) array.type_arguments = a[0];
  return array.value();
}
Value LengthOfList(const Arguments& a) { return SmallInteger(ListLength(a[0])); }
// The room in the backing array, which may be more than the elements in use that LengthOfList
// counts.
Value CapacityOfList(const Arguments& a) {
  const auto& list = Expect<GrowableList>(a[0], "a growable list");
  return SmallInteger(To<Array>(list.elements).length());
}

Value LengthOfString(const Arguments& a) {
  return SmallInteger(Expect<String>(a[0], "a string").length);
}
Value IsEmptyString(const Arguments& a) {
  return Value::Boolean(Expect<String>(a[0], "a string").length == 0);
}

// The state, the value that it waited for, and the error with its stack trace, if there is one.
Value ResumeSuspended(const Arguments& a) {
  Function& resume = InterpreterGroup::Of(Current().group).ResumeFunction();
  const bool failed = !a[2].IsNull();
  // An error takes the place of the value, and only then is the stack trace passed on. The call
  // gets either {state, value} or {state, error, trace}; in the first case a[3] is in the array
  // but cut off by first(2).
  const Value arguments[] = {a[0], failed ? a[2] : a[1], a[3]};
  return Call(Thread::Current(), resume, std::span(arguments).first(failed ? 3 : 2));
}

// ---- Maps and sets --------------------------------------------------------------------------

HashedCollection& CollectionIn(const Arguments& a) {
  return Expect<HashedCollection>(a[0], "a map or set");
}
// The setters below go through this before they change a field, so an unmodifiable collection
// throws while it is still whole. SetIndex doesn't, because it only drops what can be built again.
HashedCollection& MutableCollectionIn(const Arguments& a) {
  CheckMutable(CollectionIn(a).value());
  return CollectionIn(a);
}
Value GetIndex(const Arguments& a) { return CollectionIn(a).index; }
Value GetData(const Arguments& a) { return CollectionIn(a).data; }
Value GetUsedData(const Arguments& a) { return CollectionIn(a).used_data; }
Value GetHashMask(const Arguments& a) { return CollectionIn(a).hash_mask; }
Value GetDeletedKeys(const Arguments& a) { return CollectionIn(a).deleted_keys; }

// The machine builds the index itself when it is missing, and what a program has written into one
// may be anything.
Value SetIndex(const Arguments& a) {
  if (!a[1].IsNull()) Expect<TypedData>(a[1], "an index");
  CollectionIn(a).index = Value();
  return {};
}
Value SetData(const Arguments& a) {
  HashedCollection& collection = MutableCollectionIn(a);
  const Array& data = Expect<Array>(a[1], "a list of fixed length");
  // The new array becomes the store of a mutable collection, so it has to be mutable itself.
  CheckMutable(a[1]);
  collection.data = data.value();
  // An index describes places in the old array and would mislead lookups in the new one.
  collection.index = Value();
  // Only whole entries count: an array of 7 with a stride of 2 has room for 6. If 8 slots were in
  // use before, the count is cut to 6, so that it stays within the array and remains a multiple of
  // the stride.
  const int64_t room = data.length() - data.length() % collection.stride();
  if (IntegerOf(collection.used_data) > room) collection.used_data = SmallInteger(room);
  return {};
}
Value SetUsedData(const Arguments& a) {
  HashedCollection& collection = MutableCollectionIn(a);
  // The limit is the array that is there now, so a program that grows a collection has to set its
  // data before its used data.
  const int64_t used = ToLength(a[1], To<Array>(collection.data).length());
  if (used % collection.stride() != 0) ThrowError("A map has a value for each key.");
  collection.used_data = SmallInteger(used);
  collection.index = Value();
  return {};
}
Value SetHashMask(const Arguments& a) {
  MutableCollectionIn(a).hash_mask = SmallInteger(ToLength(a[1], kMaxSmallInteger));
  return {};
}
Value SetDeletedKeys(const Arguments& a) {
  HashedCollection& collection = MutableCollectionIn(a);
  // used_data counts slots, but deleted keys are counted by entry: 6 slots with a stride of 2
  // allow at most 3.
  const int64_t elements = IntegerOf(collection.used_data) / collection.stride();
  collection.deleted_keys = SmallInteger(ToLength(a[1], elements));
  return {};
}

// ---- Typed data -----------------------------------------------------------------------------

constexpr int64_t kMostBytes = int64_t{1} << 38;

template <Dart_TypedDataType type>
Value NewTypedDataFor(const Arguments& a) {
  // The limit is one of bytes, turned into elements: for elements of 8 bytes it is 2^35. The size
  // in bytes therefore can't overflow when it is computed from an accepted length.
  const int64_t length = ToLength(a[0], kMostBytes / ElementSize(type));
  return NewTypedDataOfLength(Current().group.heap, type, length).value();
}
TypedData& TypedDataIn(const Arguments& a) { return Expect<TypedData>(a[0], "typed data"); }
Value LengthOfTypedData(const Arguments& a) { return SmallInteger(TypedDataIn(a).length); }
// Typed data passes for its own store, see StoreOfView, so the offset in it has to be 0. The two
// answers belong together. The call of TypedDataIn is there for its check alone.
Value OffsetOfView(const Arguments& a) {
  TypedDataIn(a);
  return SmallInteger(0);
}
Value StoreOfView(const Arguments& a) { return TypedDataIn(a).value(); }

// ---- Numbers --------------------------------------------------------------------------------

template <double (*function)(double)>
Value Calculate(const Arguments& a) {
  return NewDouble(function(ToDouble(a[0])));
}
Value Atan2(const Arguments& a) { return NewDouble(std::atan2(ToDouble(a[0]), ToDouble(a[1]))); }

// ---- C memory and C functions ---------------------------------------------------------------

Value Load(const NativeType& type, Value base, int64_t offset) {
  return type.Read(MemoryAt(base, offset, type.size()));
}
Value Store(const NativeType& type, Value base, int64_t offset, Value value) {
  type.Write(value, MemoryAt(base, offset, type.size()));
  return {};
}

template <Dart_TypedDataType element>
Value LoadNumber(const Arguments& a) {
  return Load({NativeType::Kind::kNumber, element}, a[0], ToInteger(a[1]));
}
template <Dart_TypedDataType element>
Value StoreNumber(const Arguments& a) {
  return Store({NativeType::Kind::kNumber, element}, a[0], ToInteger(a[1]), a[2]);
}
constexpr NativeType kPointer = {NativeType::Kind::kPointer, kDartUint64};
Value LoadPointer(const Arguments& a) { return Load(kPointer, a[0], ToInteger(a[1])); }
Value StorePointer(const Arguments& a) { return Store(kPointer, a[0], ToInteger(a[1]), a[2]); }

// The integer type comes first here, which moves the base to a[1] and the offset to a[2]. Its size
// is looked up at each call.
NativeType IntegerIn(const Arguments& a) { return AbiSpecificInteger(Current().group, a[0]); }
Value LoadAbiSpecific(const Arguments& a) { return Load(IntegerIn(a), a[1], ToInteger(a[2])); }
Value StoreAbiSpecific(const Arguments& a) {
  return Store(IntegerIn(a), a[1], ToInteger(a[2]), a[3]);
}
// Behind the offset an index, counted in such integers.
int64_t PlaceOf(const NativeType& type, const Arguments& a) {
  // Unsigned, so that a huge index wraps around instead of being undefined behaviour. Negative
  // ones still work: offset 8, index -1 and size 4 give 8 - 4 = 4.
  const auto index = static_cast<uint64_t>(ToInteger(a[3]));
  return static_cast<int64_t>(ToInteger(a[2]) + index * type.size());
}
Value LoadAbiSpecificAt(const Arguments& a) {
  const NativeType type = IntegerIn(a);
  return Load(type, a[1], PlaceOf(type, a));
}
Value StoreAbiSpecificAt(const Arguments& a) {
  const NativeType type = IntegerIn(a);
  return Store(type, a[1], PlaceOf(type, a), a[4]);
}

template <Dart_TypedDataType element>
Value AsExternalTypedData(const Arguments& a) {
  const int64_t length = ToLength(a[1], kMostBytes / ElementSize(element));
  // ToLength has already bounded the length, so this product is at most kMostBytes.
  uint8_t* const memory = MemoryAt(a[0], 0, length * ElementSize(element));
  Heap& heap = Current().group.heap;
  TypedData& view = NewExternalTypedData(heap, element, memory, length);
  if (As<TypedData>(a[0])) heap.AddWords(view, {a[0]});  // keeps alive what it lies in
  return view.value();
}

// The integer's bits are the address, so one in the upper half comes as a negative number.
// GetAddress turns it back in the same way.
Value FromAddress(const Arguments& a) {
  return NewPointer(Current().group, static_cast<uintptr_t>(ToInteger(a[0])));
}
Value GetAddress(const Arguments& a) { return NewInteger(static_cast<int64_t>(AddressOf(a[0]))); }

// By processor and system: Linux, macOS, Windows on x64 are 0 to 2, on ARM 3 to 5.
Value Abi(const Arguments&) {
#ifdef __aarch64__
  constexpr int kFirst = 3;
#else
  constexpr int kFirst = 0;
#endif
#if defined(__APPLE__)
  return SmallInteger(kFirst + 1);
#elif defined(_WIN32)
  return SmallInteger(kFirst + 2);
#else
  // Any system that is neither of the two above is answered as Linux.
  return SmallInteger(kFirst);
#endif
}

Value AsFunction(const Arguments& a) { return NativeFunctionAt(Current().group, a[0], a[1]); }
Value FromFunction(const Arguments& a) { return NativeCallbackFor(Current(), a[0], a[1], a[2]); }

// ---- The table ------------------------------------------------------------------------------

struct RecognizedMethod {
  // What RecognizedKindNamed looks for; RecognizedKindOf compares the three names that follow.
  std::string_view kind;
  std::string_view library;
  std::string_view klass;
  std::string_view member;
  // So many values are taken from the stack, and `function` may read no further than a[arguments -
  // 1].
  int arguments;
  CompiledCode function;
};
// A row's number is its place, so a row put in between shifts the numbers of all that follow.
constexpr RecognizedMethod kMethods[] = {
#define R(kind, library, klass, member, arguments, function) \
  {#kind, library, klass, member, arguments, function},
#include "engine_changes/runtime/vm/recognized_methods.inc"
#undef R
};
// Numbers run from 1 to the count of rows and must fit in a uint8_t beside the 0 for none.
static_assert(std::size(kMethods) < UINT8_MAX);

// The first row that matches wins. A match in the third row lies 2 behind the start and gives 3.
template <typename Matches>
uint8_t NumberOf(Matches matches) {
  const auto found = std::ranges::find_if(kMethods, matches);
  return found == std::end(kMethods) ? 0 : static_cast<uint8_t>(found - kMethods + 1);
}

}  // namespace

uint8_t RecognizedKindOf(const IsolateGroup& group, const Function& function) {
  // Only external functions in libraries of the "dart:" scheme can have a row. The cheap tests
  // come first and spare the others the making of texts.
  if (!function.is_external) return 0;
  const Class& klass = To<Class>(function.owner);
  const std::string library = ToText(To<Library>(klass.library).url, group.classes);
  if (!library.starts_with("dart:")) return 0;
  const std::string class_name = MemberText(klass.name);
  // Behind a private name stands its library's key.
  std::string member = ToText(function.name, group.classes);
  // Without an '@', find gives npos and the minimum keeps the whole name; "_next@17" becomes
  // "_next".
  member.resize(std::min(member.size(), member.find('@')));
  return NumberOf([&](const RecognizedMethod& method) {
    return method.member == member && method.library == library && method.klass == class_name;
  });
}

uint8_t RecognizedKindNamed(std::string_view kind) {
  return NumberOf([&](const RecognizedMethod& method) { return method.kind == kind; });
}

int NativeArgumentCount(const NativeCallData& native) {
  // The table decides for recognized functions, whatever their tag says. For the others the count
  // is in some bits of the tag, and the mask removes the rest.
  if (native.recognized) return kMethods[native.recognized - 1].arguments;
  return static_cast<int>(native.argument_count_tag & NativeCallData::kArgumentCountMask);
}

// ---- Calls ----------------------------------------------------------------------------------

Value AutoScopeNativeCallWrapper(Isolate& isolate, Dart_NativeFunction function,
                                 const Arguments& arguments) {
  isolate.OpenScope();
  // The depth before this call's own scope was opened. Closing down to it also ends scopes that
  // the function opened and left behind.
  const size_t depth = isolate.scope_depth() - 1;
  const auto* slots = reinterpret_cast<const uint64_t*>(arguments.values);
  // The result is read out of its handle before the scopes close, since a local handle doesn't
  // outlive its scope.
  const Value result = ValueOf(function({slots, arguments.count}));
  isolate.CloseScopes(depth);
  return result;
}

void LinkNativeCall(const IsolateGroup& group, Function& function, NativeCallData& native) {
  // The type arguments of a generic function take one place on the stack but aren't counted when
  // the embedder is asked: 3 values then mean 2 arguments.
  const int type_arguments = function.type_parameters.IsNull() ? 0 : 1;
  native.function = ResolveNative(group, function, NativeArgumentCount(native) - type_arguments);
  native.trampoline = AutoScopeNativeCallWrapper;
}

bool Activation::NativeCall(NativeCallData& native) {
  return Guard([&] {
    // Done first, while the arguments are still on the stack and no result is held outside it.
    group.CollectIfNeeded(thread);
    const int count = NativeArgumentCount(native);
    // sp is at the topmost value, so three arguments begin at sp - 2.
    const Arguments arguments{sp - count + 1, count};
    Value result;
    if (native.recognized) {
      result = kMethods[native.recognized - 1].function(arguments);
    } else {
      // When no function is found this throws before the field is set, so the next call looks
      // again.
      if (!native.function) LinkNativeCall(group, function(), native);
      result = native.trampoline(isolate, native.function, arguments);
      // The embedder's functions report failure by returning an error object, which must not reach
      // the program as a value.
      if (IsErrorObject(result)) Raise(result);
    }
    // The arguments stay on the stack until the call is over. A throw skips this and leaves sp as
    // it was.
    sp -= count;
    Push(result);
  });
}

}  // namespace vm
