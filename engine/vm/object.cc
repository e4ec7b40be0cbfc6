#include "engine/vm/object.h"

#include <charconv>
#include <cmath>

#include "engine/vm/base.h"
#include "engine/vm/lib/list.h"
#include "engine/vm/lib/string.h"

namespace vm {
namespace {

std::string ToText(double number) {
  if (std::isnan(number)) return "NaN";
  if (std::isinf(number)) return number < 0 ? "-Infinity" : "Infinity";
  char digits[32];
  const auto end = std::to_chars(digits, digits + sizeof(digits), number).ptr;
  std::string text(digits, end);
  return text.find_first_of(".e") == std::string::npos ? text + ".0" : text;
}

std::string NameOf(Value name) { return name.IsNull() ? "" : ToUtf8(To<String>(name)); }

// Lists can contain themselves and be long; a message needs neither.
constexpr int kDeepestList = 3;
constexpr size_t kMostElements = 100;

std::string ToText(Value value, const ClassTable& classes, int list_depth) {
  if (value.IsNull() || value.IsAbsent()) return "null";
  if (value.IsBoolean()) return value == Value::Boolean(true) ? "true" : "false";
  if (IsInteger(value)) return std::to_string(IntegerOf(value));
  if (auto* number = As<Double>(value)) return ToText(number->number);
  if (auto* string = As<String>(value)) return ToUtf8(*string);
  if (IsList(value)) {
    const auto elements = ElementsOf(value);
    if (list_depth == kDeepestList) return "[...]";
    std::string text = "[";
    for (size_t i = 0; i < elements.size(); ++i) {
      if (i > 0) text += ", ";
      if (i == kMostElements) return text + "...]";
      text += ToText(elements[i], classes, list_depth + 1);
    }
    return text + "]";
  }
  if (auto* error = As<Error>(value)) return ToText(error->message, classes, list_depth);
  if (auto* closure = As<Closure>(value)) {
    return "Closure '" + QualifiedName(To<Function>(closure->function)) + "'";
  }
  if (auto* klass = As<Class>(value)) return "Class '" + NameOf(klass->name) + "'";
  if (auto* library = As<Library>(value)) return "Library '" + NameOf(library->url) + "'";
  if (auto* function = As<Function>(value)) return "Function '" + QualifiedName(*function) + "'";
  if (ClassIdOf(value) == kFreeCell) Fatal("A value was used after it had been collected.");
  return "Instance of '" + NameOf(classes[ClassIdOf(value)]->name) + "'";
}

}  // namespace

std::string ToText(Value value, const ClassTable& classes) { return ToText(value, classes, 0); }

std::string QualifiedName(const Function& function) {
  const std::string owner = NameOf(To<Class>(function.owner).name);
  return (owner.empty() ? "" : owner + ".") + NameOf(function.name);
}

}  // namespace vm
