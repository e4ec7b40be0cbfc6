/*
 * Finds a shortest chain of references that keeps an object alive and describes it, from the
 * object outwards, as a list that starts with the kind of root. FindRetainingPath searches from
 * the program's variables first and from all roots of the group only if that fails. Search notes
 * for each object which one led to it, and Describe turns each link into an array of slots. The
 * searches borrow the collector's mark, so one has to be destroyed before the next begins or a
 * collection runs.
 */
#include "engine_changes/runtime/vm/object_leak_report.h"

#include <algorithm>

#include "engine/vm/api_call.h"
#include "engine/vm/lib/map.h"
#include "engine/vm/lib/string.h"
#include "engine/vm/resolver.h"

namespace vm {
namespace {

// Limits only what is described. A longer path loses the links next to its root, but the kind of
// root is still given.
constexpr size_t kLongestPath = 5000;
// Elements follow the array's header. Offsets of elements are counted in the backing array, not in
// the list or map that owns it.
constexpr int64_t kElementsOffset = sizeof(Array);

// The slots of a path's object.
enum Slot { kObject, kUrl, kName, kLine, kColumn, kIndex, kKey, kOffset, kClassName, kSlots };

// A search in breadth, so that the way found is the shortest. What was seen carries the collector's
// mark until the search ends.
class Search final : public RootVisitor {
 public:
  Search(IsolateGroup& group, Value target) : group_(group), target_(ObjectAt(target)) {}
  // Reach sets the mark and adds to seen_ together, so this list has every object whose mark must
  // go.
  ~Search() {
    for (const Seen& seen : seen_) seen.object->flags &= ~HeapObject::kMarked;
  }

  struct Seen {
    HeapObject* object;
    int64_t holder;   // an index here, -1: a root
    int64_t element;  // in a list or map, else -1
    int64_t offset;   // of the word that refers to it
    RootKind root;
  };

  using RootVisitor::Visit;
  // Roots get holder_ as it is before Run, which is -1. They all have to be visited before Run
  // begins.
  void Visit(Value value) override { Reach(value, -1, 0); }

  // The objects from the target outwards, or nothing.
  std::vector<Seen> Run() {
    // seen_ is also the queue: Follow appends to it while `next` moves on, and all objects of one
    // distance come before those farther away.
    for (size_t next = 0; next < seen_.size() && found_ < 0; ++next) Follow(next);
    std::vector<Seen> path;
    // If the target is entry 5, held by 2, which is held by the root 0, the path is 5, 2, 0.
    for (int64_t at = found_; at >= 0; at = seen_[at].holder) path.push_back(seen_[at]);
    return path;
  }

 private:
  void Reach(Value value, int64_t element, int64_t offset) {
    // Once the target is found nothing is added, so the first way to it stands. The mark keeps
    // cycles from going on forever.
    if (found_ >= 0 || Heap::IsMarked(value)) return;
    HeapObject* object = ObjectAt(value);
    object->flags |= HeapObject::kMarked;
    // The size before the push is the index that the object is about to get.
    if (object == target_) found_ = seen_.size();
    seen_.push_back({object, holder_, element, offset, kind});
  }

  void Follow(int64_t index) {
    holder_ = index;
    // Copied out of seen_, because Reach may make the vector grow and move its entries.
    HeapObject* object = seen_[index].object;
    const Value value = object->value();
    if (IsList(value)) {
      // A list leads straight to its elements, so the backing array of a growable one is no link
      // of its own.
      const auto elements = ElementsOf(value);
      for (size_t i = 0; i < elements.size(); ++i) {
        Reach(elements[i], i, kElementsOffset + i * sizeof(Value));
      }
      return;
    }
    if (auto* collection = As<HashedCollection>(value)) {
      ForEachElement(*collection, [&](const Value* element) {
        // Key and value both note the slot of the key, by which Describe finds the key again. In
        // the fourth entry of a map with stride 2, slots 6 and 7 are both noted as 6.
        const int64_t slot = element - To<Array>(collection->data).data();
        for (int64_t i = 0; i < collection->stride(); ++i) {
          Reach(element[i], slot, kElementsOffset + (slot + i) * sizeof(Value));
        }
      });
      return;
    }
    // The value of a static field is in a table of each isolate, not in the Field. The Field's own
    // words are followed below as well.
    if (auto* field = As<Field>(value); field && field->is_static) {
      for (const auto& isolate : group_.isolates())
        Reach(isolate->static_fields[field->index], -1, 0);
    }
    if (object->raw_words != HeapObject::kNoReferences && object->size_words > 0) {
      // Word 0 is the header and raw_words more hold no references: with 2 of them the first
      // reference is word 3.
      for (size_t word = 1 + object->raw_words; word < object->size_words; ++word) {
        Reach(object->words()[word], -1, word * sizeof(Value));
      }
    }
    const auto added = group_.heap.AddedWords(*object);
    // Added words are numbered on from the object's own: the second one of an object of 4 words is
    // word 5, at byte 40.
    for (size_t i = 0; i < added.size(); ++i) {
      Reach(added[i], -1, (object->size_words + i) * sizeof(Value));
    }
    // What the C++ object names hangs in the word in which it does.
    if (const NativeObject* owned = OwnedObject(object)) {
      class Named final : public Visitor {
       public:
        // Search can't be passed itself, as its Visit would note offset 0, as for a root.
        explicit Named(Search& search) : search_(search) {}
        void Visit(Value value) override { search_.Reach(value, -1, sizeof(Value)); }

       private:
        Search& search_;
      } named(*this);
      owned->Visit(named);
    }
  }

  IsolateGroup& group_;
  HeapObject* const target_;
  std::vector<Seen> seen_;
  int64_t holder_ = -1;
  int64_t found_ = -1;
};

// The Field objects serve as roots here, and Follow goes from them to the values. A field that is
// met twice does no harm, since it is marked by then.
void VisitVariables(const IsolateGroup& group, Search& search) {
  const auto visit = [&](const Class& klass) {
    for (Value field : ElementsOf(klass.fields)) search.Visit(field);
  };
  for (const Class* klass : group.classes) {
    if (klass) visit(*klass);
  }
  for (const Library* library : group.libraries) visit(To<Class>(library->top_level));
}

// The field of an instance at a word, if any.
const Field* FieldAt(IsolateGroup& group, HeapObject& instance, int64_t word) {
  // Each class lists only its own fields, so the superclasses are searched too. Words that belong
  // to no field give null.
  for (const Class* level = group.classes[instance.class_id]; level;
       level = As<Class>(level->superclass)) {
    for (Value element : ElementsOf(level->fields)) {
      auto* field = As<Field>(element);
      if (field && !field->is_static && WordOf(group, *field, instance.value()) == word) {
        return field;
      }
    }
  }
  return nullptr;
}

// `held` is the next object towards the target, and its offset tells which part of this one refers
// to it. The target holds nothing on the path, so its slots end with the class.
Value Describe(IsolateGroup& group, const Search::Seen& seen, const Search::Seen* held) {
  const Value value = seen.object->value();
  auto* own_field = As<Field>(value);
  const Class& klass = own_field ? To<Class>(own_field->owner) : ClassOf(group, value);
  Array& slots = group.heap.NewArray(kSlots);
  const auto set = [&](Slot slot, Value content) { slots.data()[slot] = content; };
  const auto text = [&](const std::string& content) {
    return NewString(group.heap, content).value();
  };
  // Objects of these classes are the machine's own and are given as text rather than handed out.
  const bool is_of_machine =
      seen.object->class_id >= kApiErrorClass && seen.object->class_id < kObjectClass;
  set(kObject, is_of_machine ? text(ToText(value, group.classes)) : value);
  const auto script_of = [](const Field& field) {
    return As<Script>(field.script.IsNull() ? To<Class>(field.owner).script : field.script);
  };
  const Script* script = own_field ? script_of(*own_field) : As<Script>(klass.script);
  set(kUrl, script ? script->url : To<Library>(klass.library).url);
  set(kClassName, text(MemberText(klass.name)));
  if (!held) return slots.value();

  const Field* field = own_field;
  if (!field && IsProgramInstance(value)) {
    // The offset is in bytes and fields are found by word: byte 24 is word 3.
    field = FieldAt(group, *seen.object, held->offset / sizeof(Value));
  }
  if (field) {
    set(kName, text(MemberText(field->name)));
    const LineAndColumn place = LineAndColumnAt(script_of(*field), field->position);
    // Without a known position, line and column are left out together.
    if (place.line >= 0) {
      set(kLine, SmallInteger(place.line));
      set(kColumn, SmallInteger(place.column));
    }
  } else if (IsList(value)) {
    set(kIndex, SmallInteger(held->element));
  } else if (auto* collection = As<HashedCollection>(value)) {
    const Value key = To<Array>(collection->data).data()[held->element];
    set(kKey, text(ToText(key, group.classes)));
  } else if (auto* context = As<Context>(value)) {
    // Variables come after the fixed part of a context. If that has 3 words, word 5 is variable 2.
    const int64_t first = sizeof(*context) / sizeof(Value);
    set(kIndex, SmallInteger(held->offset / sizeof(Value) - first));
  } else {
    set(kOffset, SmallInteger(held->offset));
  }
  return slots.value();
}

const char* NameOf(RootKind kind) {
  // In the order of RootKind, whose value is the index.
  static constexpr const char* kNames[] = {"unknown", "persistent handle", "local handle", "stack"};
  return kNames[static_cast<int>(kind)];
}

bool IsHeldWeakly(const IsolateGroup& group, Value object) {
  bool held = false;
  group.weak_handles.ForEach([&](const WeakHandle& handle) { held |= handle.object == object; });
  return held;
}

}  // namespace

Value FindRetainingPath(IsolateGroup& group, Value object) {
  std::vector<Search::Seen> path;
  const char* root = "user global";
  {
    // The block ends this search and clears its marks; otherwise the second one would take the
    // objects for seen.
    Search variables(group, object);
    VisitVariables(group, variables);
    path = variables.Run();
  }
  if (path.empty()) {
    Search everything(group, object);
    group.VisitRoots(everything);
    path = everything.Run();
    // The path ends at its root, so the last entry knows the kind.
    root = path.empty() ? "unknown" : NameOf(path.back().root);
  }
  // Without a path and without a weak handle, the answer is a list with just "unknown".
  if (path.empty() && IsHeldWeakly(group, object)) return Value::Absent();

  GrowableList& result = NewGrowableList(group.heap, {});
  Insert(group.heap, result, 0, NewString(group.heap, root).value());
  for (size_t i = 0; i < std::min(path.size(), kLongestPath); ++i) {
    // path[i - 1] is what path[i] holds; the target at 0 has none.
    Insert(group.heap, result, result.length, Describe(group, path[i], i ? &path[i - 1] : nullptr));
  }
  return result.value();
}

}  // namespace vm

using namespace vm;

Dart_Handle Dart_ReportObjectLeaked(Dart_Handle object) {
  const ApiCall call(__func__);
  const Value value = ValueOf(object);
  if (!value.IsHeapObject()) {
    return Answer(call, [](const ApiCall& call) -> Value { call.Refuse("object", "an object"); });
  }
  // The caller's own handle is no reason.
  Value& slot = *reinterpret_cast<Value*>(object);
  // Otherwise the search would find this handle among the roots. The handle must have its value
  // back before the return, as the caller goes on using it.
  slot = Value();
  const Value path = FindRetainingPath(call.group, value);
  slot = value;
  // A null pointer, not a handle to null, tells that only weak handles are left.
  return path.IsAbsent() ? nullptr : call.Return(path);
}
