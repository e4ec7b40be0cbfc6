// The embedding interface: values, lists and errors.
#include <cstring>

#include "engine/vm/api_call.h"
#include "engine/vm/lib/string.h"
#include "engine/vm/lib/typed_data.h"

using namespace vm;

// ---- Simple values --------------------------------------------------------------------------

namespace {

constexpr Value kNull;
constexpr Value kTrue = Value::Boolean(true);
constexpr Value kFalse = Value::Boolean(false);

// Good everywhere, for ever.
Dart_Handle HandleOfConstant(const Value& constant) {
  return reinterpret_cast<Dart_Handle>(const_cast<Value*>(&constant));
}

template <typename Predicate>
bool Test(const char* function, Dart_Handle handle, Predicate predicate) {
  const ApiCall call(function);
  return predicate(ValueOf(handle));
}

template <typename T>
constexpr auto kIs = [](Value value) { return As<T>(value) != nullptr; };

}  // namespace

Dart_Handle Dart_Null() { return HandleOfConstant(kNull); }
Dart_Handle Dart_True() { return HandleOfConstant(kTrue); }
Dart_Handle Dart_False() { return HandleOfConstant(kFalse); }

bool Dart_IsNull(Dart_Handle object) {
  return Test(__func__, object, [](Value value) { return value.IsNull(); });
}
bool Dart_IsBoolean(Dart_Handle object) {
  return Test(__func__, object, [](Value value) { return value.IsBoolean(); });
}
bool Dart_IsInteger(Dart_Handle object) { return Test(__func__, object, IsInteger); }
bool Dart_IsDouble(Dart_Handle object) { return Test(__func__, object, kIs<Double>); }
bool Dart_IsNumber(Dart_Handle object) {
  return Test(__func__, object, [](Value value) { return IsInteger(value) || As<Double>(value); });
}
bool Dart_IsString(Dart_Handle object) { return Test(__func__, object, kIs<String>); }
bool Dart_IsList(Dart_Handle object) { return Test(__func__, object, IsList); }
bool Dart_IsClosure(Dart_Handle object) { return Test(__func__, object, kIs<Closure>); }
bool Dart_IsTypedData(Dart_Handle object) { return Test(__func__, object, kIs<TypedData>); }

Dart_Handle Dart_BooleanValue(Dart_Handle boolean, bool* value) {
  return Answer(ApiCall(__func__), [&](const ApiCall& call) {
    const Value given = call.Get(boolean, "boolean");
    if (!given.IsBoolean()) call.Refuse("boolean", "a boolean");
    call.CheckPointer("value", value);
    *value = given == Value::Boolean(true);
    return Value();
  });
}

Dart_Handle Dart_NewInteger(int64_t value) {
  return Make(ApiCall(__func__), [&](const ApiCall&) { return NewInteger(value); });
}

Dart_Handle Dart_NewIntegerFromUint64(uint64_t value) {
  return Make(ApiCall(__func__), [&](const ApiCall& call) {
    if (value > INT64_MAX) call.Refuse("value", "at most 9223372036854775807");
    return NewInteger(static_cast<int64_t>(value));
  });
}

Dart_Handle Dart_IntegerToInt64(Dart_Handle integer, int64_t* value) {
  return Answer(ApiCall(__func__), [&](const ApiCall& call) {
    call.CheckPointer("value", value);
    *value = call.GetInteger(integer);
    return Value();
  });
}

Dart_Handle Dart_NewDouble(double value) {
  return Make(ApiCall(__func__), [&](const ApiCall&) { return NewDouble(value); });
}

Dart_Handle Dart_DoubleValue(Dart_Handle number, double* value) {
  return Answer(ApiCall(__func__), [&](const ApiCall& call) {
    call.CheckPointer("value", value);
    const Value given = call.Get(number, "number");
    if (!IsInteger(given) && !As<Double>(given)) call.Refuse("number", "a number");
    *value = ToDouble(given);
    return Value();
  });
}

// ---- Strings --------------------------------------------------------------------------------

namespace {
Dart_Handle NewStringFromBytes(const char* function, const char* text, intptr_t length) {
  return Make(ApiCall(function), [&](const ApiCall& call) {
    if (length < 0) call.Refuse("length", "at least 0");
    if (length > 0) call.CheckPointer("text", text);
    const std::string_view utf8(text, length);
    if (!IsWellFormedUtf8(utf8)) call.Refuse("text", "well-formed UTF-8");
    return NewString(call.heap, utf8).value();
  });
}
}  // namespace

Dart_Handle Dart_NewStringFromCString(const char* text) {
  return NewStringFromBytes(__func__, text, text ? std::strlen(text) : 1);
}

Dart_Handle Dart_NewStringFromUTF8(const uint8_t* text, intptr_t length) {
  return NewStringFromBytes(__func__, reinterpret_cast<const char*>(text), length);
}

Dart_Handle Dart_StringToCString(Dart_Handle string, const char** text) {
  return Answer(ApiCall(__func__), [&](const ApiCall& call) {
    call.CheckPointer("text", text);
    const std::string utf8 = ToUtf8(call.Get<String>(string, "string", "a string"));
    if (utf8.find('\0') != std::string::npos) {
      call.Refuse("string", "without a zero character");
    }
    *text = call.isolate.scope_zone().Copy(utf8);
    return Value();
  });
}

Dart_Handle Dart_StringToUTF8(Dart_Handle string, uint8_t** text, intptr_t* length) {
  return Answer(ApiCall(__func__), [&](const ApiCall& call) {
    call.CheckPointer("text", text);
    call.CheckPointer("length", length);
    const std::string utf8 = ToUtf8(call.Get<String>(string, "string", "a string"));
    *text = reinterpret_cast<uint8_t*>(call.isolate.scope_zone().Copy(utf8));
    *length = utf8.size();
    return Value();
  });
}

// ---- Lists ----------------------------------------------------------------------------------

Dart_Handle Dart_NewList(intptr_t length) {
  return Make(ApiCall(__func__), [&](const ApiCall& call) {
    call.CheckRange("length", length, Array::kMaxLength + 1);
    return call.heap.NewArray(length).value();
  });
}

Dart_Handle Dart_ListLength(Dart_Handle list, intptr_t* length) {
  return Answer(ApiCall(__func__), [&](const ApiCall& call) {
    call.CheckPointer("length", length);
    *length = ElementsOf(call.GetList(list)).size();
    return Value();
  });
}

Dart_Handle Dart_ListGetAt(Dart_Handle list, intptr_t index) {
  return Answer(ApiCall(__func__), [&](const ApiCall& call) {
    const auto elements = ElementsOf(call.GetList(list));
    call.CheckRange("index", index, elements.size());
    return elements[index];
  });
}

Dart_Handle Dart_ListSetAt(Dart_Handle list, intptr_t index, Dart_Handle value) {
  return Answer(ApiCall(__func__), [&](const ApiCall& call) {
    const auto elements = ElementsOf(call.GetList(list));
    call.CheckRange("index", index, elements.size());
    elements[index] = call.Get(value, "value");
    return Value();
  });
}

Dart_Handle Dart_ListGetAsBytes(Dart_Handle list, intptr_t offset, uint8_t* bytes,
                                intptr_t length) {
  return Answer(ApiCall(__func__), [&](const ApiCall& call) {
    const Value value = call.Get(list, "list");
    auto* typed_data = As<TypedData>(value);
    if (!typed_data && !IsList(value)) call.Refuse("list", "a list or typed data");
    const int64_t size = typed_data ? BytesIn(*typed_data).size() : ElementsOf(value).size();
    call.CheckRange("offset", offset, size + 1);
    call.CheckRange("length", length, size - offset + 1);
    if (length == 0) return Value();
    call.CheckPointer("bytes", bytes);
    if (typed_data) {
      std::memcpy(bytes, typed_data->data + offset, length);
      return Value();
    }
    for (Value element : ElementsOf(value).subspan(offset, length)) {
      if (!IsInteger(element) || IntegerOf(element) < 0 || IntegerOf(element) > UINT8_MAX) {
        call.Refuse("list", "a list of integers from 0 to 255");
      }
      *bytes++ = static_cast<uint8_t>(IntegerOf(element));
    }
    return Value();
  });
}

// ---- Growable lists -------------------------------------------------------------------------

namespace {

Value GetGeneric(const ApiCall& call, const Dart_GenericHandle& generic) {
  switch (generic.kind) {
    case kDartGenericNull:
      return Value();
    case kDartGenericPersistent:
      return call.Get(static_cast<Dart_PersistentHandle>(const_cast<void*>(generic.handle)),
                      "elements");
    case kDartGenericWeak:
      // The object of a finalizable handle may be gone, and the handle with it.
      if (auto* weak = call.group.weak_handles.Find(reinterpret_cast<uintptr_t>(generic.handle))) {
        return weak->object;
      }
      return Value();
  }
  call.Refuse("elements", "handles of a known kind, not " + std::to_string(generic.kind));
}

Value GetElement(const ApiCall& call, const void* element, bool is_persistent) {
  void* handle = const_cast<void*>(element);
  return is_persistent ? call.Get(static_cast<Dart_PersistentHandle>(handle), "element")
                       : call.Get(static_cast<Dart_Handle>(handle), "element");
}

GrowableList& GetGrowable(const ApiCall& call, Dart_PersistentHandle list) {
  return call.Get<GrowableList>(list, "list", "a growable list");
}

}  // namespace

Dart_Handle Dart_NewGrowableListOfGenericHandles(const Dart_GenericHandle* elements,
                                                 intptr_t length) {
  return Make(ApiCall(__func__), [&](const ApiCall& call) {
    call.CheckRange("length", length, Array::kMaxLength + 1);
    if (length > 0) call.CheckPointer("elements", elements);
    GrowableList& list = NewGrowableList(call.heap, {});
    list.elements = call.heap.NewArray(length).value();
    list.length = length;
    Value* out = ElementsOf(list.value()).data();
    for (intptr_t i = 0; i < length; ++i) out[i] = GetGeneric(call, elements[i]);
    return list.value();
  });
}

Dart_Handle Dart_GrowableListGetLength(Dart_PersistentHandle list, intptr_t* length) {
  return Answer(ApiCall(__func__), [&](const ApiCall& call) {
    call.CheckPointer("length", length);
    *length = GetGrowable(call, list).length;
    return Value();
  });
}

Dart_Handle Dart_GrowableListGetAt(Dart_PersistentHandle list, intptr_t index) {
  return Answer(ApiCall(__func__), [&](const ApiCall& call) {
    GrowableList& growable = GetGrowable(call, list);
    call.CheckRange("index", index, growable.length);
    return ElementsOf(growable.value())[index];
  });
}

Dart_Handle Dart_GrowableListSetAt(Dart_PersistentHandle list, intptr_t index, const void* element,
                                   bool is_persistent) {
  return Answer(ApiCall(__func__), [&](const ApiCall& call) {
    GrowableList& growable = GetGrowable(call, list);
    call.CheckRange("index", index, growable.length);
    ElementsOf(growable.value())[index] = GetElement(call, element, is_persistent);
    return Value();
  });
}

Dart_Handle Dart_GrowableListInsert(Dart_PersistentHandle list, intptr_t index, const void* element,
                                    bool is_persistent) {
  return Make(ApiCall(__func__), [&](const ApiCall& call) {
    GrowableList& growable = GetGrowable(call, list);
    call.CheckRange("index", index, growable.length + 1);
    Insert(call.heap, growable, index, GetElement(call, element, is_persistent));
    return Value();
  });
}

Dart_Handle Dart_GrowableListRemoveAt(Dart_PersistentHandle list, intptr_t index) {
  return Answer(ApiCall(__func__), [&](const ApiCall& call) {
    GrowableList& growable = GetGrowable(call, list);
    call.CheckRange("index", index, growable.length);
    RemoveAt(growable, index);
    return Value();
  });
}

// ---- Typed data -----------------------------------------------------------------------------

Dart_Handle Dart_NewExternalTypedData(Dart_TypedDataType type, void* data, intptr_t length) {
  return Make(ApiCall(__func__), [&](const ApiCall& call) {
    call.CheckRange("type", type, kDartTypedDataTypes);
    call.CheckRange("length", length, kLargestExternalSize / ElementSize(type));
    if (length > 0) call.CheckPointer("data", data);
    return NewExternalTypedData(call.heap, type, data, length).value();
  });
}

Dart_Handle Dart_NewExternalTypedDataWithFinalizer(Dart_TypedDataType type, void* data,
                                                   intptr_t length, void* peer,
                                                   intptr_t external_size,
                                                   Dart_HandleFinalizer finalizer) {
  const Dart_Handle object = Dart_NewExternalTypedData(type, data, length);
  if (IsErrorObject(ValueOf(object))) return object;
  return Answer(ApiCall(__func__), [&](const ApiCall& call) {
    if (!Dart_NewFinalizableHandle(object, peer, external_size, finalizer)) {
      call.Refuse("external_size", "a number of bytes");
    }
    return ValueOf(object);
  });
}

Dart_Handle Dart_TypedDataAcquireData(Dart_Handle object, Dart_TypedDataType* type, void** data,
                                      intptr_t* length) {
  return Answer(ApiCall(__func__), [&](const ApiCall& call) {
    TypedData& typed_data = call.Get<TypedData>(object, "object", "typed data");
    if (type) *type = typed_data.type();
    if (data) *data = typed_data.data;
    if (length) *length = typed_data.length;
    return Value();
  });
}

Dart_Handle Dart_TypedDataReleaseData(Dart_Handle object) {
  // Nothing moves, so there is nothing to let go.
  return Dart_TypedDataAcquireData(object, nullptr, nullptr, nullptr);
}

// ---- Errors ---------------------------------------------------------------------------------

bool Dart_IsError(Dart_Handle handle) { return Test(__func__, handle, IsErrorObject); }
bool Dart_IsApiError(Dart_Handle handle) { return Test(__func__, handle, kIs<ApiError>); }
bool Dart_IsUnhandledExceptionError(Dart_Handle handle) {
  return Test(__func__, handle, kIs<UnhandledException>);
}
bool Dart_IsCompilationError(Dart_Handle handle) {
  return Test(__func__, handle, kIs<CompilationError>);
}
bool Dart_IsFatalError(Dart_Handle handle) { return Test(__func__, handle, kIs<FatalError>); }

const char* Dart_GetError(Dart_Handle handle) {
  const ApiCall call(__func__);
  const Value value = ValueOf(handle);
  if (!IsErrorObject(value)) return "";
  const std::string report = [&] {
    const ProgramEntry entry;
    return ErrorReport(call.isolate, value);
  }();
  return call.isolate.scope_zone().Copy(report);
}

bool Dart_ErrorHasException(Dart_Handle handle) {
  return Test(__func__, handle, kIs<UnhandledException>);
}

namespace {
UnhandledException& GetUnhandled(const ApiCall& call, Dart_Handle handle) {
  auto* unhandled = As<UnhandledException>(ValueOf(handle));
  if (!unhandled) call.Refuse("handle", "an unhandled exception error");
  return *unhandled;
}
}  // namespace

Dart_Handle Dart_ErrorGetException(Dart_Handle handle) {
  return Answer(ApiCall(__func__),
                [&](const ApiCall& call) { return GetUnhandled(call, handle).exception; });
}

Dart_Handle Dart_ErrorGetStackTrace(Dart_Handle handle) {
  return Answer(ApiCall(__func__),
                [&](const ApiCall& call) { return GetUnhandled(call, handle).stack_trace; });
}

Dart_Handle Dart_NewApiError(const char* message) {
  return Make(ApiCall(__func__), [&](const ApiCall& call) {
    return NewMessageError<ApiError>(call.group, message ? message : "");
  });
}

Dart_Handle Dart_NewCompilationError(const char* message) {
  return Make(ApiCall(__func__), [&](const ApiCall& call) {
    return NewMessageError<CompilationError>(call.group, message ? message : "");
  });
}

Dart_Handle Dart_NewUnhandledExceptionError(Dart_Handle exception) {
  return Make(ApiCall(__func__), [&](const ApiCall& call) {
    return NewUnhandledException(call.isolate, call.Get(exception, "exception"));
  });
}

namespace {
Dart_Handle CantRaise(const ApiCall& call) {
  return Answer(call, [](const ApiCall& call) -> Value {
    RaiseApiError(std::string(call.function) +
                  " expects to be called from a native function of the program.");
  });
}
}  // namespace

Dart_Handle Dart_PropagateError(Dart_Handle error) {
  const ApiCall call(__func__);
  const Value value = ValueOf(error);
  if (!IsErrorObject(value)) {
    return Answer(call, [](const ApiCall& call) -> Value { call.Refuse("error", "an error"); });
  }
  if (!Thread::Current().may_raise) return CantRaise(call);
  Raise(value);
}

Dart_Handle Dart_ThrowException(Dart_Handle exception) {
  const ApiCall call(__func__);
  if (!Thread::Current().may_raise) return CantRaise(call);
  Throw(ValueOf(exception));
}
