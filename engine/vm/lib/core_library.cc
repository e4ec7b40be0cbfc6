/*
 * Implements the built-in members of the core classes and enters them in a group's tables. Each
 * function with an Arguments parameter takes its receiver and operands from there by position, and
 * helpers such as StringIn and ReceiverOf turn a value of the wrong type into an error of the
 * program. Functions that call back into the program must expect it to change a collection or
 * start a garbage collection, so they look storage up anew or go through a copy held by a handle.
 * BuildCoreLibrary connects names with functions: its macros turn the entries of core_members.inc
 * into calls of a Builder.
 */
#include "engine/vm/lib/core_library.h"

#include <algorithm>
#include <cmath>

#include "engine/vm/exceptions.h"
#include "engine/vm/lib/future.h"
#include "engine/vm/lib/list.h"
#include "engine/vm/lib/map.h"
#include "engine/vm/lib/string.h"
#include "engine/vm/lib/to_string.h"
#include "engine/vm/resolver.h"
#include "engine/vm/types.h"
#include "engine/vm/vm_entry.h"

namespace vm {
namespace {

IsolateGroup& Group() { return CurrentIsolate("The core library").group; }

void CheckDivisor(int64_t number) {
  if (number == 0) {
    ThrowError(kIntegerDivisionByZeroExceptionClass, "IntegerDivisionByZeroException");
  }
}

void CheckShift(int64_t by) {
  if (by >= 0) return;
  ThrowError(kArgumentErrorClass, "A number can't be shifted by " + std::to_string(by) + ".");
}

}  // namespace

// INT64_MIN divided by -1 is undefined in C++ and stops some processors with a trap. Negating as
// unsigned gives INT64_MIN again, and the right quotient for each other number.
int64_t Quotient(int64_t number, int64_t by) {
  CheckDivisor(by);
  // The one quotient that doesn't fit wraps.
  return by == -1 ? static_cast<int64_t>(-static_cast<uint64_t>(number)) : number / by;
}

// The result isn't negative, whatever the signs. For -7 by 3 the rest is -1, and adding 3 gives 2;
// for -7 by -3 it is also -1, and subtracting -3 gives 2. A divisor of -1 is answered without
// dividing, because INT64_MIN % -1 is undefined.
int64_t Modulo(int64_t number, int64_t by) {
  CheckDivisor(by);
  const int64_t rest = by == -1 ? 0 : number % by;
  return rest >= 0 ? rest : by > 0 ? rest + by : rest - by;
}

int64_t ShiftedLeft(int64_t number, int64_t by) {
  CheckShift(by);
  // A shift by 64 or more is undefined in C++, hence the 0. The unsigned type lets bits fall off
  // at the top: 1 shifted by 63 is INT64_MIN, by 64 it is 0.
  return by > 63 ? 0 : static_cast<int64_t>(static_cast<uint64_t>(number) << by);
}

int64_t ShiftedRight(int64_t number, int64_t by) {
  CheckShift(by);
  // The sign comes in from the left, so after 63 places just 0 or -1 is left and more places
  // change nothing: -5 shifted by 100 is -1.
  return number >> std::min<int64_t>(by, 63);
}

// A program instance equals only itself here, and none of its own code is run. Only `a` decides
// which way is taken.
bool AreEqualObjects(Value a, Value b) {
  return IsProgramInstance(a) ? a == b : AreEqual(Group(), a, b);
}

namespace {

[[noreturn]] void ThrowOutOfRange(int64_t index, int64_t length) {
  ThrowError(kRangeErrorClass, "There are " + std::to_string(length) + " elements, none at " +
                                   std::to_string(index) + ".");
}

// ---- Object ---------------------------------------------------------------------------------

// For instances of the program's own classes these are what its own operators fall back to.
Value ObjectEquals(const Arguments& a) { return Value::Boolean(AreEqualObjects(a[0], a[1])); }
Value ObjectHashCode(const Arguments& a) {
  const int64_t hash = IsProgramInstance(a[0]) ? IdentityHashOf(a[0]) : HashCodeOf(Group(), a[0]);
  // Dropping the two lowest bits leaves 62 and the sign. Equal values still get equal hashes.
  return SmallInteger(hash >> 2);  // what a program gets fits a tagged word
}
Value ObjectRuntimeType(const Arguments& a) { return TypeOf(Group(), a[0]).value(); }
Value ObjectToString(const Arguments& a) {
  IsolateGroup& group = Group();
  if (IsProgramInstance(a[0])) return NewString(ToText(a[0], group.classes));
  return NewString(group.heap, ToStringOf(a[0])).value();
}

Value ObjectNoSuchMethod(const Arguments& a) {
  IsolateGroup& group = Group();
  // The argument may be anything, so without an invocation that has a symbol the text of the
  // argument itself takes the place of the name.
  auto* invocation = As<Invocation>(a[1]);
  auto* symbol = invocation ? As<Symbol>(invocation->member_name) : nullptr;
  const std::string name = symbol ? MemberText(symbol->name) : ToText(a[1], group.classes);
  ThrowError(kNoSuchMethodErrorClass, "Class '" + MemberText(ClassOf(group, a[0]).name) +
                                          "' has no instance method '" + name + "'.");
}

Value ConstructObject(const Arguments&) { return {}; }
Value ConstructError(const Arguments& a) {
  IsolateGroup& group = Group();
  // The cast below checks nothing. For a receiver of another class, it would write the message
  // over whatever lies at that place.
  if (!IsSubclass(&ClassOf(group, a[0]), *group.classes[kErrorClass])) {
    ThrowError(kTypeErrorClass, ToText(a[0], group.classes) + " isn't an error.");
  }
  static_cast<Error*>(ObjectAt(a[0]))->message = a[1];
  return {};
}

Value IsInstance(const Arguments& a) {
  if (auto* type = As<TypeObject>(a[3])) {
    return Value::Boolean(IsInstanceOf(Group(), a[0], *type, a[1], a[2]));
  }
  ThrowError(kTypeErrorClass, ToText(a[3], Group().classes) + " isn't a type.");
}

// ---- Truth ----------------------------------------------------------------------------------

bool TruthIn(Value value) {
  if (value.IsBoolean()) return value == Value::Boolean(true);
  ThrowError(kTypeErrorClass, ToText(value, Group().classes) + " isn't true or false.");
}
// `&` and not `&&`, here and below: both operands are looked at, so a second one that isn't a
// boolean raises an error even after a false first one.
Value BooleanAnd(const Arguments& a) { return Value::Boolean(TruthIn(a[0]) & TruthIn(a[1])); }
Value BooleanOr(const Arguments& a) { return Value::Boolean(TruthIn(a[0]) | TruthIn(a[1])); }
Value BooleanXor(const Arguments& a) { return Value::Boolean(TruthIn(a[0]) ^ TruthIn(a[1])); }

// ---- Numbers --------------------------------------------------------------------------------

template <typename OnIntegers, typename OnDoubles>
Value Calculate(const Arguments& a, OnIntegers on_integers, OnDoubles on_doubles) {
  // One double is enough to make the calculation one of doubles: 1 + 2 is 3, but 1 + 2.0 is 3.0. A
  // mixed comparison is as coarse as doubles are: 2^53 + 1 equals 2^53 there.
  if (IsInteger(a[0]) && IsInteger(a[1])) return on_integers(IntegerOf(a[0]), IntegerOf(a[1]));
  return on_doubles(ToDouble(a[0]), ToDouble(a[1]));
}

// Integers are taken as unsigned so that overflow wraps, where signed overflow would be undefined:
// INT64_MAX + 1 is INT64_MIN. The comparisons below keep the signed type, for as unsigned -1 would
// be greater than all other numbers.
#define ARITHMETIC(name, operation)                                                                \
  Value name(const Arguments& a) {                                                                 \
    return Calculate(                                                                              \
        a, [](uint64_t x, uint64_t y) { return NewInteger(static_cast<int64_t>(x operation y)); }, \
        [](double x, double y) { return NewDouble(x operation y); });                              \
  }
ARITHMETIC(NumberAdd, +)
ARITHMETIC(NumberSubtract, -)
ARITHMETIC(NumberMultiply, *)
#undef ARITHMETIC

#define COMPARISON(name, operation)                                            \
  Value name(const Arguments& a) {                                             \
    return Calculate(                                                          \
        a, [](int64_t x, int64_t y) { return Value::Boolean(x operation y); }, \
        [](double x, double y) { return Value::Boolean(x operation y); });     \
  }
COMPARISON(NumberLess, <)
COMPARISON(NumberGreater, >)
COMPARISON(NumberLessOrEqual, <=)
COMPARISON(NumberGreaterOrEqual, >=)
#undef COMPARISON

Value WholeNumber(double number) {
  if (!std::isfinite(number)) ThrowError("Infinity or NaN isn't an integer.");
  // A cast of a double that doesn't fit is undefined, so numbers beyond the ends become the ends:
  // 1e300 gives INT64_MAX. 2^63 is one more than INT64_MAX and has to be caught by >=, while -2^63
  // is INT64_MIN itself and still fits, hence the plain < below.
  constexpr double kTooLarge = 0x1p63;
  if (number >= kTooLarge) return NewInteger(INT64_MAX);
  return NewInteger(number < -kTooLarge ? INT64_MIN : static_cast<int64_t>(number));
}

// The result is a double for integers too, so 6 by 3 is 2.0. Division by zero gives infinity or
// NaN and no error.
Value NumberDivide(const Arguments& a) { return NewDouble(ToDouble(a[0]) / ToDouble(a[1])); }
Value NumberTruncatingDivide(const Arguments& a) {
  // Integers and doubles fail differently on zero: Quotient raises the error for division by zero,
  // while the infinity or NaN of a double division is refused by WholeNumber.
  return Calculate(
      a, [](int64_t x, int64_t y) { return NewInteger(Quotient(x, y)); },
      [](double x, double y) { return WholeNumber(std::trunc(x / y)); });
}
Value NumberModulo(const Arguments& a) {
  return Calculate(
      a, [](int64_t x, int64_t y) { return NewInteger(Modulo(x, y)); },
      [](double x, double y) {
        // fmod gives the rest the sign of x, so a negative one is lifted by the size of y: for
        // -7.5 and 2 it is -1.5, which becomes 0.5. With y = 0.0 the rest is NaN, which isn't
        // below zero and is returned.
        const double rest = std::fmod(x, y);
        return NewDouble(rest < 0 ? rest + std::fabs(y) : rest);
      });
}
Value NumberNegate(const Arguments& a) {
  if (!IsInteger(a[0])) return NewDouble(-ToDouble(a[0]));
  // Wraps as in Quotient: INT64_MIN negated is INT64_MIN.
  return NewInteger(static_cast<int64_t>(-static_cast<uint64_t>(IntegerOf(a[0]))));
}
Value NumberToInt(const Arguments& a) {
  return IsInteger(a[0]) ? a[0] : WholeNumber(std::trunc(ToDouble(a[0])));
}
Value NumberToDouble(const Arguments& a) { return NewDouble(ToDouble(a[0])); }

Value IntegerAnd(const Arguments& a) { return NewInteger(ToInteger(a[0]) & ToInteger(a[1])); }
Value IntegerOr(const Arguments& a) { return NewInteger(ToInteger(a[0]) | ToInteger(a[1])); }
Value IntegerXor(const Arguments& a) { return NewInteger(ToInteger(a[0]) ^ ToInteger(a[1])); }
Value IntegerNot(const Arguments& a) { return NewInteger(~ToInteger(a[0])); }

Value IntegerShiftLeft(const Arguments& a) {
  return NewInteger(ShiftedLeft(ToInteger(a[0]), ToInteger(a[1])));
}
Value IntegerShiftRight(const Arguments& a) {
  return NewInteger(ShiftedRight(ToInteger(a[0]), ToInteger(a[1])));
}
Value IntegerShiftRightUnsigned(const Arguments& a) {
  const int64_t by = ToInteger(a[1]);
  CheckShift(by);
  // As unsigned, zeros come in from the left instead of the sign: -1 shifted by 60 is 15.
  const auto bits = static_cast<uint64_t>(ToInteger(a[0]));
  return NewInteger(by > 63 ? 0 : static_cast<int64_t>(bits >> by));
}

// ---- Strings --------------------------------------------------------------------------------

String& StringIn(Value value) {
  if (auto* string = As<String>(value)) return *string;
  ThrowError(kTypeErrorClass, ToText(value, Group().classes) + " isn't a string.");
}

Value StringAdd(const Arguments& a) {
  // By units: halves of a surrogate pair come together again.
  return NewString(Group().heap, UnitsOf(StringIn(a[0])) + UnitsOf(StringIn(a[1]))).value();
}
Value StringMultiply(const Arguments& a) {
  const std::u16string units = UnitsOf(StringIn(a[0]));
  // For an empty text the count doesn't matter, so it isn't even required to be an integer.
  const int64_t times = units.empty() ? 0 : ToInteger(a[1]);
  constexpr double kLongest = 1 << 28;
  // Multiplied as doubles, since the integer product could overflow and slip below the limit of
  // 2^28 units. A negative count passes and gives the empty text.
  if (static_cast<double>(times) * units.size() > kLongest) {
    ThrowError(kArgumentErrorClass, "The text would be too long.");
  }
  std::u16string text;
  text.reserve(times > 0 ? times * units.size() : 0);
  for (int64_t i = 0; i < times; ++i) text += units;
  return NewString(Group().heap, text).value();
}
// Counts UTF-16 units, as do the indexes in the functions below. A character that takes a
// surrogate pair counts as two.
Value StringLength(const Arguments& a) { return SmallInteger(StringIn(a[0]).length); }
Value StringIsEmpty(const Arguments& a) { return Value::Boolean(StringIn(a[0]).length == 0); }

Value Substring(String& string, int64_t start, int64_t end) {
  // `end` is exclusive: it may equal the length, and start == end gives an empty text.
  if (start < 0 || end < start || end > string.length) {
    ThrowOutOfRange(start < 0 ? start : end, string.length);
  }
  // A byte becomes one unit, so positions mean the same in both forms of a string.
  const std::u16string part = string.is_one_byte()
                                  ? std::u16string(string.bytes() + start, string.bytes() + end)
                                  : std::u16string(string.units() + start, string.units() + end);
  return NewString(Group().heap, part).value();
}

Value StringAt(const Arguments& a) {
  String& string = StringIn(a[0]);
  const int64_t index = ToInteger(a[1]);
  // Substring checks as well, but for an index equal to the length its message would name the end,
  // one further. Checking first also keeps index + 1 from overflowing.
  if (index < 0 || index >= string.length) ThrowOutOfRange(index, string.length);
  return Substring(string, index, index + 1);
}
Value StringCodeUnitAt(const Arguments& a) {
  String& string = StringIn(a[0]);
  const int64_t index = ToInteger(a[1]);
  if (index < 0 || index >= string.length) ThrowOutOfRange(index, string.length);
  return SmallInteger(string.is_one_byte() ? string.bytes()[index] : string.units()[index]);
}
Value StringSubstring(const Arguments& a) {
  String& string = StringIn(a[0]);
  return Substring(string, ToInteger(a[1]), a[2].IsNull() ? string.length : ToInteger(a[2]));
}

// ---- Lists ----------------------------------------------------------------------------------
// Bytecode can call a method with any receiver.

template <typename T>
T& ReceiverOf(const Arguments& a) {
  if (auto* receiver = As<T>(a[0])) return *receiver;
  ThrowError(kTypeErrorClass, ToText(a[0], Group().classes) + " doesn't have this method.");
}

Value ListIn(const Arguments& a) {
  return As<GrowableList>(a[0]) ? a[0] : ReceiverOf<Array>(a).value();
}

// The reference points into the list's storage. It has to be used at once, before anything makes
// the list grow, shrink or take another array.
Value& ElementIn(Value list, Value index) {
  const auto elements = ElementsOf(list);
  const int64_t at = ToInteger(index);
  if (at < 0 || at >= static_cast<int64_t>(elements.size())) ThrowOutOfRange(at, elements.size());
  return elements[at];
}

GrowableList& GrowableIn(const Arguments& a) {
  if (auto* list = As<GrowableList>(ListIn(a))) return *list;
  ThrowError("A list of fixed length can't grow or shrink.");
}

Value ListGet(const Arguments& a) { return ElementIn(ListIn(a), a[1]); }
Value ListSet(const Arguments& a) {
  // ListIn has checked the receiver by now, so the next line can use a[0] as it is. A list that
  // can't be changed is refused before the index is looked at.
  CheckMutable(ListIn(a));
  ElementIn(a[0], a[1]) = a[2];
  return {};
}
Value ListLast(const Arguments& a) {
  const Value list = ListIn(a);
  // For an empty list the index comes to -1, which ElementIn refuses. ListRemoveLast relies on the
  // same.
  return ElementIn(list, SmallInteger(ElementsOf(list).size() - 1));
}
Value ListAppend(const Arguments& a) {
  ListAdd(a[0], a[1]);
  return {};
}
Value ListInsert(const Arguments& a) {
  GrowableList& list = GrowableIn(a);
  const int64_t index = ToInteger(a[1]);
  // An index equal to the length is allowed and appends.
  if (index < 0 || index > list.length) ThrowOutOfRange(index, list.length);
  Insert(Group().heap, list, index, a[2]);
  return {};
}

// Comparing runs code of the program, which may change the list.
int64_t IndexIn(Value list, Value element) {
  // Both the length and the storage are looked up in each round. A span kept across AreEqual could
  // point into an array the list has left behind.
  for (size_t i = 0; i < ElementsOf(list).size(); ++i) {
    if (AreEqual(Group(), ElementsOf(list)[i], element)) return i;
  }
  return -1;
}
Value ListIndexOf(const Arguments& a) { return SmallInteger(IndexIn(ListIn(a), a[1])); }
Value ListContains(const Arguments& a) { return Value::Boolean(IndexIn(ListIn(a), a[1]) >= 0); }
Value ListRemove(const Arguments& a) {
  GrowableList& list = GrowableIn(a);
  const int64_t index = IndexIn(a[0], a[1]);
  // The comparison that found the element may itself have shortened the list, so the index is
  // checked again before anything is removed.
  if (index < 0 || index >= list.length) return Value::Boolean(false);
  RemoveAt(list, index);
  return Value::Boolean(true);
}
Value RemovedFrom(GrowableList& list, int64_t index) {
  // Does two things before the removal: it refuses an index out of range, and it keeps the element
  // to be returned.
  const Value element = ElementIn(list.value(), SmallInteger(index));
  RemoveAt(list, index);
  return element;
}
Value ListRemoveAt(const Arguments& a) { return RemovedFrom(GrowableIn(a), ToInteger(a[1])); }
Value ListRemoveLast(const Arguments& a) {
  GrowableList& list = GrowableIn(a);
  return RemovedFrom(list, list.length - 1);
}
Value ListClear(const Arguments& a) {
  GrowableList& list = GrowableIn(a);
  list.length = 0;
  // Setting the length alone would leave the old elements in the array, and the array would keep
  // them alive.
  list.elements = Group().heap.NewArray(0).value();
  return {};
}

// ---- Maps and sets --------------------------------------------------------------------------

HashedCollection& HashedIn(const Arguments& a) { return ReceiverOf<HashedCollection>(a); }
HashedCollection& MutableHashedIn(const Arguments& a) {
  CheckMutable(HashedIn(a).value());
  return HashedIn(a);
}

Value HashedContains(const Arguments& a) {
  return Value::Boolean(Find(Group(), HashedIn(a), a[1]) != nullptr);
}
Value HashedClear(const Arguments& a) {
  Clear(Group(), MutableHashedIn(a));
  return {};
}
Value MapGet(const Arguments& a) {
  const Value* found = Find(Group(), HashedIn(a), a[1]);
  // Find returns the place of the key, and in a map the value lies right behind it. A set has a
  // stride of 1, so what lies behind belongs to another element, and the answer is null. A key
  // that is missing and one whose value is null look the same to the caller.
  return found && HashedIn(a).stride() == 2 ? found[1] : Value();
}
Value MapSet(const Arguments& a) {
  Put(Group(), MutableHashedIn(a), a[1], a[2]);
  return {};
}
Value MapRemove(const Arguments& a) {
  // Called just for its checks, so that a map that can't be changed raises the error before the
  // lookup.
  MutableHashedIn(a);
  const Value value = MapGet(a);
  Remove(Group(), HashedIn(a), a[1]);
  return value;
}
Value SetAdd(const Arguments& a) { return Value::Boolean(Put(Group(), MutableHashedIn(a), a[1])); }
Value SetRemove(const Arguments& a) {
  return Value::Boolean(Remove(Group(), MutableHashedIn(a), a[1]));
}

// ---- Going through lists, sets and the keys of maps -----------------------------------------

Value CollectionIn(Value value) {
  if (IsList(value) || As<HashedCollection>(value)) return value;
  ThrowError(kTypeErrorClass, ToText(value, Group().classes) + " isn't a list, set or map.");
}

int64_t LengthOf(Value collection) {
  auto* hashed = As<HashedCollection>(CollectionIn(collection));
  return hashed ? SizeOf(*hashed) : static_cast<int64_t>(ElementsOf(collection).size());
}
Value CollectionLength(const Arguments& a) { return SmallInteger(LengthOf(a[0])); }
Value CollectionIsEmpty(const Arguments& a) { return Value::Boolean(LengthOf(a[0]) == 0); }
Value CollectionIsNotEmpty(const Arguments& a) { return Value::Boolean(LengthOf(a[0]) != 0); }

// The element at `position` or behind, and moves there; absent at the end. The collection may have
// changed since the last one.
Value NextElement(Value collection, int64_t& position) {
  // `position` counts slots, not elements: a map's keys are in slots 0, 2, 4 with their values
  // between, and removed entries leave absent slots that are skipped. Storage and end are read
  // anew in each call, so a list that has become shorter simply ends. When an element before
  // `position` is removed from a list, the rest move up and one of them is passed over.
  auto* hashed = As<HashedCollection>(collection);
  const auto slots = ElementsOf(hashed ? hashed->data : collection);
  const auto end = hashed ? IntegerOf(hashed->used_data) : static_cast<int64_t>(slots.size());
  while (position < end) {
    const Value element = slots[position];
    position += hashed ? hashed->stride() : 1;
    if (!element.IsAbsent()) return element;
  }
  return Value::Absent();
}

Value CollectionFirst(const Arguments& a) {
  int64_t position = 0;
  const Value element = NextElement(CollectionIn(a[0]), position);
  if (element.IsAbsent()) ThrowError("There is no element.");
  return element;
}
Value CollectionForEach(const Arguments& a) {
  int64_t position = 0;
  for (Value element; !(element = NextElement(CollectionIn(a[0]), position)).IsAbsent();) {
    CallClosure(a[1], {element});
  }
  return {};
}
Value MapForEach(const Arguments& a) {
  const HashedCollection& map = HashedIn(a);
  int64_t position = 0;
  for (Value key; !(key = NextElement(a[0], position)).IsAbsent();) {
    // NextElement has already moved past the entry: for the key in slot 2, `position` is 4 and the
    // value is in slot 3. In a set, the same slot holds the element itself. The value is read
    // before the program's code runs and can change the map.
    CallClosure(a[1], {key, ElementsOf(map.data)[position - 1]});
  }
  return {};
}

Value CollectionIterator(const Arguments& a) {
  Iterator& iterator = Group().heap.New<Iterator>();
  iterator.collection = CollectionIn(a[0]);
  return iterator.value();
}
Value IteratorMoveNext(const Arguments& a) {
  Iterator& iterator = ReceiverOf<Iterator>(a);
  const Value element = NextElement(iterator.collection, iterator.position);
  // At the end `current` becomes null. Null can also be an element, so only the returned boolean
  // tells whether there was one.
  iterator.current = element.IsAbsent() ? Value() : element;
  return Value::Boolean(!element.IsAbsent());
}

// ---- Copying --------------------------------------------------------------------------------

bool IsMap(Value value) {
  // Maps and sets are both a HashedCollection; the stride, 2 for key and value or 1, tells them
  // apart.
  auto* hashed = As<HashedCollection>(value);
  return hashed && hashed->stride() == 2;
}

// What is in a list or set now, or in a map: its keys and values in turn. It stays as long as the
// function runs, and no code of the program can change it.
std::span<const Value> Copied(Value collection, bool is_map = false) {
  // Works both ways: a map is refused where a list or set is wanted, and these where a map is
  // wanted.
  if (IsMap(CollectionIn(collection)) != is_map) {
    ThrowError(kTypeErrorClass, ToText(collection, Group().classes) +
                                    (is_map ? " isn't a map." : " isn't a list or set."));
  }
  std::vector<Value> elements;
  if (auto* hashed = As<HashedCollection>(CollectionIn(collection))) {
    ForEachElement(*hashed, [&](const Value* element) {
      elements.insert(elements.end(), element, element + hashed->stride());
    });
  } else {
    const auto all = ElementsOf(collection);
    elements.assign(all.begin(), all.end());
  }
  const Value copy = NewArrayOf(Group().heap, elements).value();
  // Nothing else refers to the copy. The handle makes it a root, so the span stays valid when the
  // caller runs program code and that leads to a collection.
  HandleOf(copy);
  return ElementsOf(copy);
}

// A map takes keys and values in turn.
void PutAll(HashedCollection& collection, std::span<const Value> elements) {
  // The collection may be new and not yet known to anyone else. Hashing and comparing keys can run
  // program code, and a collection then would free it without this handle.
  HandleOf(collection.value());
  const size_t stride = collection.stride();
  // For a map, the pairs are elements 0 and 1, then 2 and 3; a last key without a value is left
  // out. For a set the stride is 1, and the same element is passed as both arguments.
  for (size_t i = 0; i + stride <= elements.size(); i += stride) {
    Put(Group(), collection, elements[i], elements[i + stride - 1]);
  }
}

Value ListAddAll(const Arguments& a) {
  // Called for its check: a list of fixed length is refused even when there is nothing to add.
  GrowableIn(a);
  // Going through a copy lets a list be added to itself: [1, 2] becomes [1, 2, 1, 2], where the
  // original would grow ahead of the loop without end.
  for (Value element : Copied(a[1])) ListAdd(a[0], element);
  return {};
}
Value HashedAddAll(const Arguments& a) {
  // The receiver decides what the source must be: a map takes a map, and a set takes a list or a
  // set.
  PutAll(MutableHashedIn(a), Copied(a[1], IsMap(a[0])));
  return {};
}

template <size_t column>
Value MapColumn(const Arguments& a) {
  std::vector<Value> elements;
  const size_t stride = HashedIn(a).stride();
  ForEachElement(HashedIn(a), [&](const Value* element) {
    // Column 0 is the keys and 1 the values. In a set, the minimum turns both into the element
    // itself, where column 1 would read past it.
    elements.push_back(element[std::min(column, stride - 1)]);
  });
  return NewArrayOf(Group().heap, elements).value();
}

// ---- Making lists, maps and sets ------------------------------------------------------------
// A factory's first argument are the type arguments of what it makes.

template <typename Collection>
Value WithTypes(Collection& collection, Value type_arguments) {
  // Anything else, such as null, leaves the collection with the type arguments it was made with.
  if (As<TypeArguments>(type_arguments)) collection.type_arguments = type_arguments;
  return collection.value();
}

// Takes the array over.
Value NewListOver(Value type_arguments, Array& elements, bool is_growable) {
  // A list of fixed length is the array itself, while a growable one wraps it. In both cases the
  // caller mustn't go on using the array, for changes to it would show in the list.
  if (!is_growable) return WithTypes(elements, type_arguments);
  GrowableList& list = Group().heap.New<GrowableList>();
  list.length = elements.length();
  list.elements = elements.value();
  return WithTypes(list, type_arguments);
}

Value NewListOfLength(Value type_arguments, Value length, Value element, bool is_growable) {
  const int64_t count = ToInteger(length);
  // Checked before the allocation, so a negative or huge count ends in an error of the program.
  if (count < 0 || count > Array::kMaxLength) {
    ThrowError(kRangeErrorClass, "A list can't have " + std::to_string(count) + " elements.");
  }
  Array& elements = Group().heap.NewArray(count);
  // A new array holds nulls already.
  if (!element.IsNull()) std::fill_n(elements.data(), count, element);
  return NewListOver(type_arguments, elements, is_growable);
}

Value NewListOf(Value type_arguments, std::span<const Value> elements, bool is_growable) {
  return NewListOver(type_arguments, NewArrayOf(Group().heap, elements), is_growable);
}

// An argument that wasn't passed is null.
bool IsTrue(Value value, bool usual) {
  // Whatever is neither null nor true counts as false, without an error.
  return value.IsNull() ? usual : value == Value::Boolean(true);
}

// The array of a literal belongs to nobody else.
Value ListFromLiteral(const Arguments& a) {
  auto* elements = As<Array>(a[1]);
  if (!elements) ThrowError(kArgumentErrorClass, "The elements of a literal are in an array.");
  // The list uses the array without copying it, so writing to the list would change a constant
  // array. Such an array is refused here.
  CheckMutable(a[1]);
  return NewListOver(a[0], *elements, true);
}
Value ListPlus(const Arguments& a) {
  // The sum takes its type arguments from the left list alone, and it can grow even when that list
  // can't.
  const Value sum = NewListOf(TypeArgumentsOf(Group(), ListIn(a)), Copied(a[0]), true);
  for (Value element : Copied(a[1])) ListAdd(sum, element);
  return sum;
}
Value ListOfArguments(const Arguments& a) {
  // Leaves out the type arguments in front; the rest, however many, are the elements.
  return NewListOf(a[0], std::span(a.values, a.count).subspan(1), true);
}
Value GrowableListOfLength(const Arguments& a) { return NewListOfLength(a[0], a[1], {}, true); }
Value ListFilled(const Arguments& a) {
  // Without the flag the list has a fixed length, as in ListEmpty. ListFrom and ListGenerate make
  // one that can grow.
  return NewListOfLength(a[0], a[1], a[2], IsTrue(a[3], false));
}
Value ListEmpty(const Arguments& a) { return NewListOf(a[0], {}, IsTrue(a[1], false)); }
Value ListFrom(const Arguments& a) { return NewListOf(a[0], Copied(a[1]), IsTrue(a[2], true)); }
Value ListGenerate(const Arguments& a) {
  const Value list = NewListOfLength(a[0], a[1], {}, IsTrue(a[3], true));
  // The list is known only here while the closure runs, so without a handle a collection during
  // the call would free it.
  HandleOf(list);
  for (int64_t i = 0; i < static_cast<int64_t>(ElementsOf(list).size()); ++i) {
    // The closure runs first and the storage is looked up afterwards, so no pointer into the list
    // is held across the call.
    const Value element = CallClosure(a[2], {SmallInteger(i)});
    ElementsOf(list)[i] = element;
  }
  return list;
}

Value MapEmpty(const Arguments& a) { return WithTypes(NewMap(Group()), a[0]); }
Value SetEmpty(const Arguments& a) { return WithTypes(NewSet(Group()), a[0]); }
Value MapOf(Value type_arguments, std::span<const Value> elements) {
  HashedCollection& map = NewMap(Group());
  PutAll(map, elements);
  return WithTypes(map, type_arguments);
}
Value MapFrom(const Arguments& a) { return MapOf(a[0], Copied(a[1], true)); }
// The array of an empty literal is null.
Value MapFromLiteral(const Arguments& a) {
  // The literal's array has keys and values in turn, just as PutAll wants them. It is copied as a
  // list, since asking Copied for a map would refuse an array.
  return a[1].IsNull() ? MapEmpty(a) : MapOf(a[0], Copied(a[1]));
}
Value SetFrom(const Arguments& a) {
  HashedCollection& set = NewSet(Group());
  PutAll(set, Copied(a[1]));
  return WithTypes(set, a[0]);
}

// The array has the parts of a text with values in it.
Value StringFromLiteral(const Arguments& a) {
  std::u16string text;
  // ToStringOf may run code of the program, hence the copy. The parts are joined as UTF-16 units
  // and turned into a string once, at the end.
  for (Value part : Copied(a[1])) text += ToStringOf(part);
  return NewString(Group().heap, text).value();
}

// ---- Futures --------------------------------------------------------------------------------

Value FutureValue(const Arguments& a) {
  Isolate& isolate = CurrentIsolate(__func__);
  Future& future = NewFuture(isolate.group);
  CompleteFuture(isolate, future, a[0]);
  return future.value();
}
Value FutureError(const Arguments& a) {
  Isolate& isolate = CurrentIsolate(__func__);
  Future& future = NewFuture(isolate.group);
  FailFuture(isolate, future, a[0], NewStackTrace(isolate));
  return future.value();
}
Value FutureThen(const Arguments& a) {
  // The error handler can come in either of two arguments; the first of them wins unless it is
  // null.
  const Value on_error = a[2].IsNull() ? a[3] : a[2];
  return Then(CurrentIsolate(__func__), ReceiverOf<Future>(a), a[1], on_error).value();
}

// ---- The library's own functions ------------------------------------------------------------

Value Print(const Arguments& a) {
  Log(Stream::kOutput, ToUtf8(ToStringOf(a[0])) + "\n");
  return {};
}

Value Identical(const Arguments& a) { return Value::Boolean(IsIdentical(a[0], a[1])); }

// ---- Building -------------------------------------------------------------------------------

class Builder {
 public:
  Builder(IsolateGroup& group, Class& top_level)
      : group_(group), library_(To<Library>(top_level.library)) {}

  // `optional` parameters come behind the others, then one by name.
  Function& Add(Class& klass, std::string_view name, uint16_t parameters, bool is_static,
                CompiledCode entry, uint16_t optional = 0, std::string_view named = {}) {
    // All parameters are dynamic, and a name adds one more: 1 required, 2 optional and a named one
    // make 4 types.
    const std::vector<Value> types(parameters + optional + !named.empty(), dynamic_);
    const Value names[] = {group_.symbols.Symbol(group_.heap, named), Value::Boolean(false)};
    Function& function = group_.heap.New<Function>();
    // AddFactory and AddConstructor set another kind afterwards, and also another name, through
    // the reference that Add returns.
    function.kind = name.starts_with("get:") ? FunctionKind::kGetter : FunctionKind::kRegular;
    function.is_static = is_static;
    function.patch_slot = function.position = function.end_position = -1;
    function.name = MemberSymbol(group_, library_, name);
    function.owner = klass.value();
    function.signature = FunctionType(group_, {.required = parameters,
                                               .optional = optional,
                                               .parameter_types = NewTypeArguments(group_, types),
                                               .names = named.empty() ? Value() : Canonical(names),
                                               .result = dynamic_})
                             .value();
    // Without an entry the function gets no code here. AddPatchable makes its functions so.
    if (entry) {
      Code& code = group_.heap.New<Code>();
      code.entry = entry;
      code.function = function.value();
      function.code = code.value();
    }
    AddFunction(group_, klass, function);
    return function;
  }

  // The type arguments of what it makes come first.
  void AddFactory(Class& klass, std::string_view name, uint16_t parameters, std::string_view named,
                  CompiledCode entry) {
    // `parameters` doesn't count the type arguments, hence the one more: a factory declared with 2
    // takes 3. The C++ function finds the first real argument in a[1].
    Function& factory = Add(klass, name, parameters + 1, true, entry, 0, named);
    factory.kind = FunctionKind::kConstructor;
    const std::string own_name = ToUtf8(To<String>(factory.name));
    // Factories carry the class in their name: "filled" in a class "List" becomes "List.filled". A
    // constructor without a name keeps just the dot, as in "List.".
    factory.name = group_.symbols.Symbol(group_.heap, ToUtf8(klass.name) + "." + own_name);
  }

  void AddConstructor(Class& klass, uint16_t optional, CompiledCode entry) {
    Function& constructor = Add(klass, "", 0, false, entry, optional);
    constructor.kind = FunctionKind::kConstructor;
    constructor.name = group_.symbols.Symbol(group_.heap, ToUtf8(klass.name) + ".");
  }

  void AddPatchable(Class& klass, std::string_view name, uint16_t parameters) {
    Function& function = Add(klass, name, parameters, false, nullptr);
    function.declaration.word = 1;
    // The slot is the index the function is about to get in the table, so it has to be read before
    // push_back: with 5 entries there, it is 5.
    function.patch_slot = static_cast<int32_t>(group_.patch_table.size());
    group_.patch_table.push_back(function.value());
  }

  void AddField(Class& klass, std::string_view name, int64_t word) {
    Field& field = group_.heap.New<Field>();
    field.position = -1;
    field.patch_slot = -1;
    field.index = word;
    field.name = MemberSymbol(group_, library_, name);
    field.owner = klass.value();
    field.type = dynamic_;
    // The qualifier is needed, because inside the class the bare name means this method and not
    // the function of the namespace.
    vm::AddField(group_, klass, field);
  }

 private:
  Value Canonical(std::span<const Value> elements) const {
    return group_.canonical.Canonicalize(NewArrayOf(group_.heap, elements)).value();
  }

  IsolateGroup& group_;
  const Library& library_;
  // Has to stay behind group_, which its initializer uses: members are initialized in the order of
  // their declaration.
  const Value dynamic_ = SimpleType(group_, TypeKind::kDynamic).value();
};

}  // namespace

void BuildCoreLibrary(IsolateGroup& group, Class& top_level) {
  Builder builder(group, top_level);
  // The classes have to be in the table under their ids before this runs; nothing here creates
  // them.
  const auto klass = [&](ClassId id) -> Class& { return *group.classes[id]; };
// The entries in core_members.inc are written with these macros, one for each kind of member. An
// owner is given without the rest of its id: `Error` becomes kErrorClass. The functions they name
// are local to this file, so the list has to be included here, behind their definitions.
#define M(owner, name, parameters, function) \
  builder.Add(klass(k##owner##Class), name, parameters, false, function);
#define S(owner, name, parameters, function) \
  builder.Add(klass(k##owner##Class), name, parameters, true, function);
#define O(owner, name, parameters, optional, named, function) \
  builder.Add(klass(k##owner##Class), name, parameters, false, function, optional, named);
#define N(owner, name, parameters, named, function) \
  builder.AddFactory(klass(k##owner##Class), name, parameters, named, function);
#define C(owner, optional, function) \
  builder.AddConstructor(klass(k##owner##Class), optional, function);
// These belong to no owner: they become static functions of `top_level`.
#define T(name, parameters, function) builder.Add(top_level, name, parameters, true, function);
// Takes no C++ function, as the member gets a patch slot instead of code.
#define P(owner, name, parameters) builder.AddPatchable(klass(k##owner##Class), name, parameters);
#define F(owner, name, word) builder.AddField(klass(k##owner##Class), name, word);
#include "engine/vm/lib/core_members.inc"
#undef M
#undef S
#undef O
#undef N
#undef C
#undef T
#undef P
#undef F
}

}  // namespace vm
