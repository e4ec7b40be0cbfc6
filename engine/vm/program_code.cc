// The plain functions of include/program_code.h: none of them collects.
#include "engine/vm/include/program_code.h"

#include "engine/vm/exceptions.h"
#include "engine/vm/lib/list.h"
#include "engine/vm/lib/string.h"
#include "engine/vm/lib/typed_data.h"
#include "engine/vm/resolver.h"

namespace vm {
namespace {

// The callers hand in their own __func__, so CurrentIsolate gets the name of the public function
// instead of this helper's. Because this never returns, code after a failed check can rely on the
// value having the right type.
[[noreturn]] void ThrowNotA(const char* type, Value value, const char* function) {
  ThrowError(ToText(value, CurrentIsolate(function).group.classes) + " isn't " + type + ".");
}

// Returns a reference into the list's own storage, which is what lets ListSetAt assign through it.
// Use it at once, before anything can move or replace the elements.
Value& ElementAt(Value list, size_t index, const char* function) {
  if (!IsList(list)) ThrowNotA("a list", list, function);
  const auto elements = ElementsOf(list);
  // The index is unsigned, so one comparison is enough: with 3 elements, index 3 throws, and so
  // does a -1 that was converted to a huge size_t.
  if (index >= elements.size()) {
    ThrowError("The list has " + std::to_string(elements.size()) + " elements, none at " +
               std::to_string(index) + ".");
  }
  return elements[index];
}

}  // namespace

Value NewInteger(int64_t value) {
  // A value that fits is encoded without the heap, so this path doesn't look up the current
  // isolate at all.
  if (FitsSmallInteger(value)) return SmallInteger(value);
  return CurrentIsolate(__func__).group.heap.NewNumber<Integer>(value);
}

Value NewDouble(double value) {
  return CurrentIsolate(__func__).group.heap.NewNumber<Double>(value);
}

Value NewString(std::string_view utf8) {
  return NewString(CurrentIsolate(__func__).group.heap, utf8).value();
}

Value NewList(std::span<const Value> elements) {
  return NewGrowableList(CurrentIsolate(__func__).group.heap, elements).value();
}

Value NewTypedData(Dart_TypedDataType type, std::span<const uint8_t> bytes) {
  Heap& heap = CurrentIsolate(__func__).group.heap;
  const int64_t element_size = ElementSize(type);
  // Checked before allocating, so that the division below is exact and the copy fills the new data
  // completely. With 4-byte elements, 12 bytes give length 3, while 10 leave a remainder of 2 and
  // throw.
  if (bytes.size() % element_size != 0) ThrowError("The bytes end within an element.");
  TypedData& typed_data = NewTypedDataOfLength(heap, type, bytes.size() / element_size);
  std::ranges::copy(bytes, typed_data.data);
  return typed_data.value();
}

bool ToBoolean(Value value) {
  // There is no notion of truthiness: an integer 0 throws rather than counting as false.
  if (!value.IsBoolean()) ThrowNotA("a boolean", value, __func__);
  return value == Value::Boolean(true);
}

int64_t ToInteger(Value value) {
  if (!IsInteger(value)) ThrowNotA("an integer", value, __func__);
  return IntegerOf(value);
}

double ToDouble(Value value) {
  if (auto* number = As<Double>(value)) return number->number;
  if (!IsInteger(value)) ThrowNotA("a number", value, __func__);
  // Integers beyond 2^53 in magnitude may be rounded here: 9007199254740993 becomes
  // 9007199254740992.
  return static_cast<double>(IntegerOf(value));
}

std::string ToUtf8(Value value) {
  auto* string = As<String>(value);
  if (!string) ThrowNotA("a string", value, __func__);
  return ToUtf8(*string);
}

size_t ListLength(Value list) {
  if (!IsList(list)) ThrowNotA("a list", list, __func__);
  return ElementsOf(list).size();
}

Value ListAt(Value list, size_t index) { return ElementAt(list, index, __func__); }

void ListSetAt(Value list, size_t index, Value element) {
  Value& place = ElementAt(list, index, __func__);
  // Both checks come before the write, so a failed call leaves the list as it was. The range is
  // checked first and decides which error is reported when both would fail.
  CheckMutable(list);
  place = element;
}

void ListAdd(Value growable_list, Value element) {
  auto* list = As<GrowableList>(growable_list);
  if (!list) ThrowNotA("a growable list", growable_list, __func__);
  // Inserting at the current length appends. Lists of other kinds, though readable through ListAt,
  // have already been turned away above.
  Insert(CurrentIsolate(__func__).group.heap, *list, list->length, element);
}

std::span<uint8_t> BytesOf(Value value) {
  auto* typed_data = As<TypedData>(value);
  if (!typed_data) ThrowNotA("typed data", value, __func__);
  return BytesIn(*typed_data);
}

Dart_Handle HandleOf(Value value) { return CurrentIsolate(__func__).handles.New(value); }

// ---- Members of the program -----------------------------------------------------------------

Value NewClosure(uint32_t reference, Value bound) {
  IsolateGroup& group = CurrentIsolate(__func__).group;
  return NewClosure(group, MemberAt<Function>(group, reference), bound).value();
}

Value GetField(uint32_t reference, Value instance) {
  Isolate& isolate = CurrentIsolate(__func__);
  return ReadField(isolate, MemberAt<Field>(isolate.group, reference), instance);
}

void SetField(uint32_t reference, Value instance, Value value) {
  Isolate& isolate = CurrentIsolate(__func__);
  WriteField(isolate, MemberAt<Field>(isolate.group, reference), instance, value);
}

Value NewInstance(uint32_t class_reference, std::unique_ptr<NativeObject> object) {
  IsolateGroup& group = CurrentIsolate(__func__).group;
  Class& klass = ClassAt(group, class_reference);
  // Catches both mismatches: a class that needs an object but got null, and a plain class that got
  // one. The unique_ptr still owns the object when this throws, so it is destroyed.
  if (klass.stands_for_objects != (object != nullptr)) {
    ThrowError(ToText(klass.value(), group.classes) +
               (object ? " doesn't stand for C++ objects." : " needs a C++ object."));
  }
  HeapObject& instance = NewInstance(group, klass);
  if (object) {
    // Links the two both ways. This must precede release(), which empties the unique_ptr and
    // leaves the instance's word 1 holding the object's raw address.
    object->heap_object_ = instance.value();
    instance.flags |= HeapObject::kStandsForObject;
    instance.words()[1] = Value::FromBits(reinterpret_cast<uintptr_t>(object.release()));
  }
  return instance.value();
}

bool IsInstance(uint32_t class_reference, Value value) {
  const IsolateGroup& group = CurrentIsolate(__func__).group;
  return IsSubclass(&ClassOf(group, value), ClassAt(group, class_reference));
}

NativeObject* NativeObjectOf(Value instance) {
  // The test comes first because ObjectAt needs a heap object; a small integer gives null. The
  // caller gets a plain pointer and must not delete it.
  return instance.IsHeapObject() ? OwnedObject(ObjectAt(instance)) : nullptr;
}

}  // namespace vm
