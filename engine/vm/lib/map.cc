/*
 * Compares and hashes values, and builds maps and sets that keep their order on top of that. Keys,
 * with a map's values, lie one after another in `data`; `index` is a hash table of places in it,
 * which Find builds when it is null and which is dropped when it no longer fits. AreEqual and
 * HashCodeOf have to agree: equal values need equal hashes. Both may call the program's code,
 * which may change the very collection at hand, so Find reads its fields again after a comparison.
 * Put and Remove don't look at kImmutable; a caller that may hold a constant checks first.
 */
#include "engine/vm/lib/map.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "engine/vm/lib/string.h"
#include "engine/vm/lib/typed_data.h"
#include "engine/vm/resolver.h"
#include "engine/vm/vm_entry.h"

namespace vm {
namespace {

constexpr int64_t kSmallestIndex = 8;

uint64_t Mixed(uint64_t hash) {
  hash *= 0x9E3779B97F4A7C15;
  return hash ^ hash >> 32;
}

// Integers and doubles of the same value are equal keys. Large integers that merely become the same
// double aren't of the same value.
bool IsWhole(double number) {
  // Infinity fails the bounds and NaN the first comparison, so the casts to int64_t behind this
  // test are defined.
  return number == std::floor(number) && number >= -0x1p63 && number < 0x1p63;
}
int64_t HashOfNumber(double number) {
  // A whole double hashes as the integer does, 3.0 like 3, because AreEqualNumbers takes them for
  // equal. The cast also turns -0.0 into 0.
  return static_cast<int64_t>(
      Mixed(IsWhole(number) ? static_cast<int64_t>(number) : std::bit_cast<uint64_t>(number)));
}
bool AreEqualNumbers(Value a, Value b) {
  if (IsInteger(a) == IsInteger(b)) {
    return IsInteger(a) ? IntegerOf(a) == IntegerOf(b) : ToDouble(a) == ToDouble(b);
  }
  // Compared as integers: 2^53 + 1 would round to 2^53 as a double and seem equal to it, while the
  // cast of the double gives exactly 2^53, and the two differ.
  const double number = ToDouble(IsInteger(a) ? b : a);
  return IsWhole(number) && static_cast<int64_t>(number) == IntegerOf(IsInteger(a) ? a : b);
}

// The class of the program's own that says how its instances compare, or null.
Function* OwnMember(IsolateGroup& group, Value value, std::string_view name) {
  if (!IsProgramInstance(value)) return nullptr;
  // A member inherited from Object counts as none, so the callers fall back to identity without a
  // call.
  Function* member = FindFunction(group, ClassOf(group, value), name, Side::kInstance);
  return member && To<Class>(member->owner).id != kObjectClass ? member : nullptr;
}

std::span<uint32_t> IndexOf(const HashedCollection& collection) {
  auto* index = As<TypedData>(collection.index);
  return index ? std::span(reinterpret_cast<uint32_t*>(index->data), index->length)
               : std::span<uint32_t>();
}

// Goes from the place of the hash to the next empty entry, around the end if need be. The mask
// needs a size that is a power of two, and the loop ends only if an entry is empty. Entries are
// slots plus 1, as 0 means empty: a map's second key, at slot 2, is stored as 3.
void Enter(std::span<uint32_t> index, int64_t hash, int64_t slot) {
  size_t at = hash & (index.size() - 1);
  while (index[at] != 0) at = (at + 1) & (index.size() - 1);
  index[at] = static_cast<uint32_t>(slot + 1);
}

// Twice the elements or more, gaps included, so at least half of the entries stay empty: 5
// elements give 10, rounded up to 16.
int64_t IndexSize(const HashedCollection& collection) {
  const int64_t elements = IntegerOf(collection.used_data) / collection.stride();
  return std::bit_ceil<uint64_t>(std::max(kSmallestIndex, 2 * elements));
}

// Computing the hashes may run code that changes the collection.
void BuildIndex(IsolateGroup& group, HashedCollection& collection) {
  const int64_t size = IndexSize(collection);
  TypedData& index = NewTypedDataOfLength(group.heap, kDartUint32, size);
  // Held apart, as a hash code may put a shorter array into the collection while `used` still
  // counts the slots of this one.
  const Value data = collection.data;
  const int64_t used = IntegerOf(collection.used_data);
  collection.index = index.value();
  collection.hash_mask = SmallInteger(size - 1);
  for (int64_t slot = 0; slot < used; slot += collection.stride()) {
    const Value key = To<Array>(data).data()[slot];
    if (!key.IsAbsent()) Enter(IndexOf(collection), HashCodeOf(group, key), slot);
    // Hashing has led to the index being dropped or built anew, and the slots of this loop don't
    // belong to the new state.
    if (collection.index != index.value()) return;
  }
}

// Without the gaps, and with room for more.
void MakeRoom(IsolateGroup& group, HashedCollection& collection) {
  const int64_t stride = collection.stride();
  int64_t kept = 0;  // counted, for bytecode may have set `deleted_keys`
  ForEachElement(collection, [&](const Value*) { kept += stride; });
  // Counted in slots: three pairs are 6, doubled 12, rounded up to 16. An empty map gets 8, for
  // four pairs.
  Array& larger = group.heap.NewArray(std::bit_ceil<uint64_t>(std::max(4 * stride, 2 * kept)));
  Value* out = larger.data();
  ForEachElement(collection,
                 [&](const Value* element) { out = std::copy_n(element, stride, out); });
  collection.data = larger.value();
  collection.used_data = SmallInteger(kept);
  collection.deleted_keys = SmallInteger(0);
  // The elements have moved, so the old entries would lead to wrong slots.
  collection.index = Value();
}

HashedCollection& NewCollection(IsolateGroup& group, ClassId id) {
  HashedCollection& collection = group.heap.New<HashedCollection>(id, 0);
  Clear(group, collection);
  return collection;
}

}  // namespace

bool AreEqual(IsolateGroup& group, Value a, Value b) {
  if (IsNumber(a) && IsNumber(b)) return AreEqualNumbers(a, b);  // NaN isn't even equal to itself
  if (a == b) return true;
  auto* text = As<String>(a);
  auto* other_text = As<String>(b);
  if (text && other_text) return AreEqual(*text, *other_text);
  auto* record = As<Record>(a);
  auto* other_record = As<Record>(b);
  if (record && other_record) {
    if (record->shape != other_record->shape) return false;
    // Records can hold records, and each level of them takes more of the native stack.
    CheckNativeStack();
    for (int64_t i = 0; i < IntegerOf(To<Array>(record->shape).data()[0]); ++i) {
      if (!AreEqual(group, record->fields()[i], other_record->fields()[i])) return false;
    }
    return true;
  }
  // Different closure objects are equal when function and bound value are the same. One that is
  // bound to itself equals only itself.
  if (auto* closure = As<Closure>(a)) {
    auto* other = As<Closure>(b);
    return other && closure->function == other->function && closure->bound == other->bound &&
           closure->bound != a;
  }
  // Only the class of `a` is asked, so the order of the two matters; Find passes the stored key as
  // `a`.
  if (Function* equality = OwnMember(group, a, "==")) {
    const Value values[] = {a, b};
    return Call(Thread::Current(), *equality, values) == Value::Boolean(true);
  }
  return false;
}

// Follows the cases of AreEqual. Leaving something out, like a closure's bound value, only makes
// more keys collide, but nothing may enter a hash in which two equal values can differ.
int64_t HashCodeOf(IsolateGroup& group, Value value) {
  if (IsInteger(value)) return static_cast<int64_t>(Mixed(IntegerOf(value)));
  if (auto* number = As<Double>(value)) return HashOfNumber(number->number);
  if (auto* text = As<String>(value)) {
    return static_cast<int64_t>(Mixed(std::hash<std::string_view>()(MemoryOf(*text))));
  }
  if (auto* record = As<Record>(value)) {
    CheckNativeStack();
    uint64_t hash = record->shape.bits();
    for (int64_t i = 0; i < IntegerOf(To<Array>(record->shape).data()[0]); ++i) {
      hash = Mixed(hash ^ HashCodeOf(group, record->fields()[i]));
    }
    return static_cast<int64_t>(hash);
  }
  if (auto* closure = As<Closure>(value)) return Mixed(closure->function.bits());
  if (Function* hash_code = OwnMember(group, value, "get:hashCode")) {
    const Value hash = Call(Thread::Current(), *hash_code, {&value, 1});
    return static_cast<int64_t>(Mixed(ToInteger(hash)));
  }
  return IdentityHashOf(value);
}

// Takes the bits of the word itself, so the small integer 3, whose bits are 6, hashes differently
// here than in HashCodeOf.
int64_t IdentityHashOf(Value value) {
  return static_cast<int64_t>(Mixed(value.bits()));  // objects never move
}

HashedCollection& NewMap(IsolateGroup& group) { return NewCollection(group, kMapClass); }
HashedCollection& NewSet(IsolateGroup& group) { return NewCollection(group, kSetClass); }

Value NewConstantCollection(IsolateGroup& group, ClassId id, Value type_arguments,
                            std::span<const Value> elements) {
  HashedCollection& collection = NewCollection(group, id);
  collection.type_arguments = type_arguments;
  if (!elements.empty()) {
    // The elements are taken as they come: a repeated key isn't noticed, so the caller has to pass
    // distinct ones.
    Array& data = group.heap.NewArray(std::bit_ceil(elements.size()));
    std::ranges::copy(elements, data.data());
    collection.data = group.canonical.Canonicalize(data).value();
    collection.used_data = SmallInteger(elements.size());
  }
  // The index is built when it is first needed, and then it is this large.
  collection.hash_mask = SmallInteger(IndexSize(collection) - 1);
  // From here on the object that Canonicalize returns counts, which need not be the one built
  // above.
  HeapObject& constant = group.canonical.Canonicalize(collection);
  constant.flags |= HeapObject::kImmutable;
  return constant.value();
}

// A map with 10 used slots and one gap has 10 / 2 - 1 = 4 pairs.
int64_t SizeOf(const HashedCollection& collection) {
  return IntegerOf(collection.used_data) / collection.stride() - IntegerOf(collection.deleted_keys);
}

// The result points into `data`, so it is good only until the collection changes or program code
// runs again.
Value* Find(IsolateGroup& group, HashedCollection& collection, Value key) {
  const int64_t hash = HashCodeOf(group, key);
  if (IndexOf(collection).empty()) BuildIndex(group, collection);
  // This bound ends the search even when it meets no empty entry.
  const size_t tries = IndexOf(collection).size();
  for (size_t i = 0; i < tries; ++i) {
    const auto index = IndexOf(collection);
    const uint32_t entry = index.empty() ? 0 : index[(hash + i) & (index.size() - 1)];
    if (entry == 0) return nullptr;
    const int64_t slot = entry - 1;
    if (slot >= IntegerOf(collection.used_data)) return nullptr;
    const Value known = To<Array>(collection.data).data()[slot];
    if (!known.IsAbsent() && AreEqual(group, known, key)) {
      // The comparison may have replaced `data`, also by a shorter array, so the slot is checked
      // against the one that is there now.
      return slot < To<Array>(collection.data).length() ? To<Array>(collection.data).data() + slot
                                                        : nullptr;
    }
  }
  return nullptr;
}

bool Put(IsolateGroup& group, HashedCollection& collection, Value key, Value value) {
  // A known key keeps its place in the order and its first key object; only the value is replaced.
  if (Value* known = Find(group, collection, key)) {
    if (collection.stride() == 2) known[1] = value;
    return false;
  }
  // Comes before `data` and `used_data` are read, as a hash code of the program may change both.
  const int64_t hash = HashCodeOf(group, key);
  if (IntegerOf(collection.used_data) + collection.stride() > To<Array>(collection.data).length()) {
    MakeRoom(group, collection);
  }
  const int64_t slot = IntegerOf(collection.used_data);
  Value* element = To<Array>(collection.data).data() + slot;
  element[0] = key;
  if (collection.stride() == 2) element[1] = value;
  collection.used_data = SmallInteger(slot + collection.stride());
  const auto index = IndexOf(collection);
  // Keeps the index at most half full: one of 8 entries takes four elements, and at the fifth 10 >
  // 8 drops it. After MakeRoom it is empty and fails this test too. The next Find builds one that
  // fits.
  const bool has_room = static_cast<size_t>(2 * (slot / collection.stride() + 1)) <= index.size();
  if (has_room) {
    Enter(index, hash, slot);
  } else {
    collection.index = Value();
  }
  return true;
}

bool Remove(IsolateGroup& group, HashedCollection& collection, Value key) {
  Value* known = Find(group, collection, key);
  if (!known) return false;
  // The index keeps its entry for the gap, so that searches for keys entered behind it still pass
  // through. The slot isn't used again; gaps go when MakeRoom or Clear replaces the array.
  known[0] = Value::Absent();
  if (collection.stride() == 2) known[1] = Value();
  collection.deleted_keys = SmallInteger(IntegerOf(collection.deleted_keys) + 1);
  return true;
}

// Puts a new array in place instead of emptying the old one, which BuildIndex may still be going
// through. NewCollection relies on it to fill in the fields of a fresh object.
void Clear(IsolateGroup& group, HashedCollection& collection) {
  collection.hash_mask = collection.used_data = collection.deleted_keys = SmallInteger(0);
  collection.data = group.heap.NewArray(0).value();
  collection.index = Value();
}

}  // namespace vm
