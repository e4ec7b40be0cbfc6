/*
 * Brings living objects into the shape of their updated class without replacing them. Add fills a
 * table by class id; MorphInstances walks the heap once, appends the words that instances lack and
 * gathers those with a guide to run. The guides run only after the walk, each on the instance
 * itself and a copy of its state, which also serves to undo a guide that fails.
 */
#include "engine_changes/runtime/vm/instance_morpher.h"

#include <algorithm>

#include "engine/vm/lib/list.h"
#include "engine/vm/resolver.h"
#include "engine/vm/vm_entry.h"

namespace vm {
namespace {

// That of the class, or of the nearest one above it.
Function* GuideOf(const Class& klass) {
  // The nearest guide wins, and the search ends there even if CanRun then refuses it.
  for (const Class* level = &klass; level; level = As<Class>(level->superclass)) {
    if (auto* guide = As<Function>(level->migration_guide)) return guide;
  }
  return nullptr;
}

// A guide takes the old instance. One for a class that stands for C++ objects can't run, nor one
// from a kernel without bytecode.
bool CanRun(const Function& guide) {
  const TypeObject& signature = To<TypeObject>(guide.signature);
  return guide.declaration.is_in_bytecode() && signature.required == 1 &&
         !To<Class>(guide.owner).stands_for_objects;
}

}  // namespace

// Keyed by id because that is what an instance carries.
void InstanceMorpher::Add(Class& klass) { classes_[klass.id] = &klass; }

size_t InstanceMorpher::MorphInstances(Thread& thread,
                                       const std::unordered_set<const HeapObject*>& new_instances) {
  if (classes_.empty()) return 0;
  // Garbage goes first, so that the walk doesn't convert dead objects or run guides on them.
  group_.Collect(thread);
  std::vector<Value> guided;
  size_t count = 0;
  group_.heap.ForEach([&](HeapObject& instance) {
    const auto found = classes_.find(instance.class_id);
    if (found == classes_.end()) return;
    ++count;
    AddFields(instance, *found->second);
    Function* guide = GuideOf(*found->second);
    if (guide && CanRun(*guide) && !new_instances.contains(&instance))
      guided.push_back(instance.value());
  });

  // Guides run code, and that may collect.
  Isolate& isolate = *thread.isolate;
  const HandleStack::Mark mark = isolate.handles.mark();
  // The vector is unknown to the collector; the list in a handle keeps the instances alive while
  // guides run.
  isolate.handles.New(NewGrowableList(group_.heap, guided).value());
  for (Value instance : guided) RunGuide(thread, instance, *GuideOf(ClassOf(group_, instance)));
  isolate.handles.Release(mark);
  return count;
}

void InstanceMorpher::AddFields(HeapObject& instance, const Class& klass) {
  if (klass.instance_words <= instance.size_words) return;
  std::vector<Value> words(klass.instance_words - instance.size_words);
  const auto initial =
      klass.initial_words.IsNull() ? std::span<Value>() : ElementsOf(klass.initial_words);
  // The list holds pairs of word and value. If the instance has 3 words and the class 5, two are
  // added: a pair for word 4 fills words[1], while one for word 2 gives -1 and is skipped, as the
  // instance has that word already. Words without a pair stay null.
  for (size_t i = 0; i < initial.size(); i += 2) {
    const int64_t word = IntegerOf(initial[i]) - instance.size_words;
    if (word >= 0) words[word] = initial[i + 1];
  }
  group_.heap.AddWords(instance, std::move(words));
}

void InstanceMorpher::RunGuide(Thread& thread, Value value, Function& guide) {
  HeapObject& instance = *ObjectAt(value);
  const size_t size = instance.size_words;
  HeapObject& copy =
      *group_.heap.Allocate(instance.class_id, size * sizeof(Value), instance.raw_words);
  std::copy_n(instance.words() + 1, size - 1, copy.words() + 1);
  const auto added = group_.heap.AddedWords(instance);
  const std::vector<Value> added_before(added.begin(), added.end());
  if (!added.empty()) group_.heap.AddWords(copy, added_before);

  const auto take_from = [&](HeapObject& source) {
    std::copy_n(source.words() + 1, size - 1, instance.words() + 1);
    const auto words = group_.heap.AddedWords(source);
    std::copy_n(words.begin(), std::min(words.size(), group_.heap.AddedWords(instance).size()),
                group_.heap.AddedWords(instance).begin());
  };
  Isolate& isolate = *thread.isolate;
  const HandleStack::Mark mark = isolate.handles.mark();
  // Until the guide gets the copy, nothing else would keep it alive.
  isolate.handles.New(copy.value());
  try {
    const Value arguments[] = {value, copy.value()};
    // A static guide gets only the copy; a method gets the instance as its receiver and then the
    // copy.
    const Value result = Call(thread, guide, std::span(arguments).last(guide.is_static ? 1 : 2));
    const bool is_factory = guide.is_static && result.IsHeapObject() && result != value &&
                            ObjectAt(result)->class_id == instance.class_id;
    // A static guide may return another object of the same class: its words are taken over into
    // the old instance, so that references to that one stay valid.
    if (is_factory) {
      // What it made may hold the added fields among its own words.
      for (size_t word = instance.raw_words + 1; word < ClassOf(group_, value).instance_words;
           ++word) {
        group_.heap.WordOf(instance, word) = group_.heap.WordOf(*ObjectAt(result), word);
      }
    }
  } catch (const ProgramError& error) {
    ReenterIsolate(isolate);
    // Whatever the guide had changed in the instance's fields is undone, added ones included, and
    // the next guide can run.
    take_from(copy);
    Log(Stream::kError, std::string("[halvex] ") + error.what() + "\n");
  }
  isolate.handles.Release(mark);
}

}  // namespace vm
