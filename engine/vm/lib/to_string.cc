/*
 * Writes a value as its program sees it, going through nested collections and records and calling
 * toString on the program's own instances. A Writer gathers the result in `text`, while Write and
 * WriteElements call each other for what is nested. Program code runs in between, so the elements
 * of a collection are taken out once, before the first is written, and later changes to it don't
 * show. It needs a current isolate.
 */
#include "engine/vm/lib/to_string.h"

#include <algorithm>

#include "engine/vm/exceptions.h"
#include "engine/vm/lib/list.h"
#include "engine/vm/lib/string.h"
#include "engine/vm/resolver.h"
#include "engine/vm/vm_entry.h"

namespace vm {
namespace {

class Writer {
 public:
  explicit Writer(IsolateGroup& group) : group_(group) {}

  void Write(Value value) {
    // CallToString returns a String or throws, so an instance goes on into the first branch below.
    if (IsProgramInstance(value)) value = CallToString(value);
    if (auto* string = As<String>(value)) {
      text += UnitsOf(*string);
    } else if (const WrittenElements written = ElementsToWrite(value); written.ends) {
      text += written.ends[0];
      WriteElements(value, written);
      text += written.ends[1];
    } else {
      text += UnitsOf(ToText(value, group_.classes));
    }
  }

  std::u16string text;

 private:
  Value CallToString(Value value) {
    Function* function = FindFunction(group_, ClassOf(group_, value), "toString", Side::kInstance);
    const Value string = Call(Thread::Current(), *function, {&value, 1});
    if (As<String>(string)) return string;
    ThrowError(kTypeErrorClass, ToText(string, group_.classes) + " isn't a string.");
  }

  void WriteElements(Value collection, const WrittenElements& written) {
    // Looks only among the collections still being written: a list that holds just itself gives
    // "[[...]]", while one that occurs twice side by side is written in full both times.
    if (std::ranges::find(around_, collection) != around_.end()) {
      text += u"...";
      return;
    }
    CheckNativeStack();
    around_.push_back(collection);
    Keep(written);
    for (const auto& [before, element] : written.elements) {
      text += UnitsOf(before);
      Write(element);
    }
    around_.pop_back();
  }

  // What the program does meanwhile may take them out of the collection.
  void Keep(const WrittenElements& written) const {
    // The vector in `written` lies outside the heap, so its values are copied into an Array of the
    // heap, for which a handle is made.
    std::vector<Value> elements;
    for (const auto& [before, element] : written.elements) elements.push_back(element);
    HandleOf(NewArrayOf(group_.heap, elements).value());
  }

  IsolateGroup& group_;
  std::vector<Value> around_;  // collections can contain themselves
};

}  // namespace

std::u16string ToStringOf(Value value) {
  Writer writer(CurrentIsolate(__func__).group);
  writer.Write(value);
  return std::move(writer.text);
}

}  // namespace vm
