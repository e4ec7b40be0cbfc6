/*
 * Builds an indented text of an instance and what it refers to. ToCStringWithFields answers for
 * plain values and arrays itself and gives the rest to a Printer, whose AppendFields and
 * AppendField call each other to go down through the field values. Both add to one string and
 * share a set of what has been printed, which ends cycles.
 */
#include "engine/vm/instance_printer.h"

#include <set>

#include "engine/vm/lib/list.h"
#include "engine/vm/lib/string.h"
#include "engine/vm/resolver.h"

namespace vm {
namespace {

constexpr int kDeepest = 64;  // below it only the text form

class Printer {
 public:
  explicit Printer(IsolateGroup& group) : group_(group) {}

  // The part of the instance that this class declares, its superclasses first.
  void AppendFields(Value instance, Class& klass, int depth) {
    Line(depth);
    char address[32];
    std::snprintf(address, sizeof(address), "(%p)", static_cast<void*>(ObjectAt(instance)));
    text_ += address;
    // The key holds the class as well as the instance, because AppendFields runs for the same
    // instance again with each superclass; by the instance alone, the superclass part would count
    // as a duplicate. The set isn't emptied, so an instance that two fields share is written out
    // just once.
    if (!visited_.insert({instance.bits(), klass.id}).second) {
      text_ += " (duplicated)\n";
      return;
    }
    // A field's value lies two levels below its owner. A linked list printed from depth 0, with no
    // superclass parts between, shows 33 nodes with their fields, at depths 0 to 64; the next one,
    // at 66, gets the short text.
    if (depth > kDeepest) {
      text_ += ToText(instance, group_.classes);
      return;
    }
    text_ += MemberText(klass.name) + " {";
    auto* superclass = As<Class>(klass.superclass);
    if (superclass && superclass->id != kObjectClass) {
      text_ += '\n';
      AppendFields(instance, *superclass, depth + 1);
    }
    for (Value element : ElementsOf(klass.fields)) {
      auto* field = As<Field>(element);
      if (field && !field->is_static && !field->is_virtual)
        AppendField(instance, *field, depth + 1);
    }
    // False while the part of a superclass is printed, so virtual fields come once, after the
    // declared ones.
    const bool is_own_class = &klass == &ClassOf(group_, instance);
    if (is_own_class && !klass.virtual_fields.IsNull()) {
      text_ += '\n';
      Line(depth + 1);
      text_ += "VirtualFields: {";
      const auto pairs = ElementsOf(klass.virtual_fields);
      // The entries come in twos with the field first, hence the step.
      for (size_t i = 0; i < pairs.size(); i += 2) {
        AppendField(instance, To<Field>(pairs[i]), depth + 2);
      }
      text_ += '\n';
      Line(depth + 1);
      text_ += '}';
    }
    text_ += '\n';
    Line(depth);
    text_ += '}';
  }

  std::string Take() { return std::move(text_); }

 private:
  void Line(int depth) { text_.append(depth, '\t'); }

  void AppendField(Value instance, const Field& field, int depth) {
    text_ += '\n';
    Line(depth);
    text_ += flags.show_internal_names ? ToUtf8(To<String>(field.name)) : MemberText(field.name);
    text_ += ": ";
    const Value value = InstanceWord(group_, field, instance);
    if (IsProgramInstance(value)) {
      text_ += '\n';
      AppendFields(value, ClassOf(group_, value), depth + 1);
      return;
    }
    if (!IsList(value)) {
      text_ += ToText(value, group_.classes);
      return;
    }
    const auto elements = ElementsOf(value);
    text_ += '(' + std::to_string(elements.size()) + " element(s)): [\n";
    for (size_t i = 0; i < elements.size(); ++i) {
      if (i > 0) text_ += ",\n";
      Line(depth + 2);
      if (IsProgramInstance(elements[i])) {
        AppendFields(elements[i], ClassOf(group_, elements[i]), depth + 2);
      } else {
        text_ += ToText(elements[i], group_.classes);
      }
    }
    text_ += '\n';
    Line(depth + 1);
    text_ += ']';
  }

  IsolateGroup& group_;
  std::string text_;
  std::set<std::pair<uintptr_t, uint32_t>> visited_;
};

}  // namespace

std::string ToCStringWithFields(IsolateGroup& group, Value instance, int depth) {
  if (!instance.IsHeapObject()) return ToText(instance, group.classes);
  // Each element that is a program instance gets a Printer of its own, so one that occurs twice in
  // the array is written out twice. `depth` has no effect here; elements start at 1.
  if (auto* array = As<Array>(instance)) {
    std::string text = '(' + std::to_string(array->length()) + " element(s)): [";
    for (Value element : ElementsOf(instance)) {
      text += '\n';
      text += IsProgramInstance(element) ? ToCStringWithFields(group, element, 1)
                                         : '\t' + ToText(element, group.classes);
      text += ',';
    }
    return text + "\n]";
  }
  Printer printer(group);
  printer.AppendFields(instance, ClassOf(group, instance), depth);
  return printer.Take();
}

}  // namespace vm
