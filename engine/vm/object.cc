#include "engine/vm/object.h"

#include <charconv>
#include <cmath>

#include "engine/vm/base.h"
#include "engine/vm/lib/list.h"
#include "engine/vm/lib/map.h"
#include "engine/vm/lib/string.h"
#include "engine/vm/types.h"

namespace vm {
namespace {

std::string ToText(double number) {
  if (std::isnan(number)) return "NaN";
  if (std::isinf(number)) return number < 0 ? "-Infinity" : "Infinity";
  const double size = std::fabs(number);
  const bool is_plain = size == 0 || (size >= 1e-6 && size < 1e21);
  char digits[64];
  const auto format = is_plain ? std::chars_format::fixed : std::chars_format::scientific;
  std::string text(digits, std::to_chars(digits, std::end(digits), number, format).ptr);
  if (is_plain) return text.find('.') == std::string::npos ? text + ".0" : text;
  const size_t exponent = text.find('e') + 2;  // behind its sign; it has two digits at least
  return text[exponent] == '0' ? text.erase(exponent, 1) : text;
}

// Bytecode can put anything where a name belongs.
std::string NameOf(Value name) {
  auto* string = As<String>(name);
  return string ? ToUtf8(*string) : "";
}

// The start of each line of a script, as numbers of its characters.
int64_t LineStartAt(TypedData& starts, int64_t index) {
  return starts.type() == kDartUint16 ? reinterpret_cast<uint16_t*>(starts.data)[index]
                                      : reinterpret_cast<uint32_t*>(starts.data)[index];
}

// Lists can contain themselves and be long; a message needs neither.
constexpr int kDeepestList = 3;
constexpr size_t kMostElements = 100;

std::string RecordText(Record& record, const ClassTable& classes, int depth);
std::string CollectionText(HashedCollection& collection, const ClassTable& classes, int depth);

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
  if (auto* type = As<TypeObject>(value)) return TypeText(*type);
  if (auto* symbol = As<Symbol>(value)) return "Symbol(\"" + MemberText(symbol->name) + "\")";
  if (auto* record = As<Record>(value)) return RecordText(*record, classes, list_depth);
  if (auto* collection = As<HashedCollection>(value)) {
    return CollectionText(*collection, classes, list_depth);
  }
  if (auto* klass = As<Class>(value)) return "Class '" + MemberText(klass->name) + "'";
  if (auto* library = As<Library>(value)) return "Library '" + NameOf(library->url) + "'";
  if (auto* function = As<Function>(value)) return "Function '" + QualifiedName(*function) + "'";
  if (ClassIdOf(value) == kFreeCell) Fatal("A value was used after it had been collected.");
  return "Instance of '" + MemberText(classes[ClassIdOf(value)]->name) + "'";
}

std::string RecordText(Record& record, const ClassTable& classes, int depth) {
  Array& shape = To<Array>(record.shape);
  const int64_t count = IntegerOf(shape.data()[0]);
  const int64_t positional = count - (shape.length() - 1);
  if (depth == kDeepestList) return "(...)";
  std::string text = "(";
  for (int64_t i = 0; i < count; ++i) {
    if (i > 0) text += ", ";
    if (i >= positional) text += MemberText(shape.data()[1 + i - positional]) + ": ";
    text += ToText(record.fields()[i], classes, depth + 1);
  }
  return text + ")";
}

std::string CollectionText(HashedCollection& collection, const ClassTable& classes, int depth) {
  if (depth == kDeepestList) return "{...}";
  std::string text = "{";
  size_t shown = 0;
  ForEachElement(collection, [&](const Value* element) {
    if (shown > kMostElements) return;
    if (shown > 0) text += ", ";
    if (shown++ == kMostElements) {
      text += "...";
      return;
    }
    text += ToText(element[0], classes, depth + 1);
    if (collection.stride() == 2) text += ": " + ToText(element[1], classes, depth + 1);
  });
  return text + "}";
}

}  // namespace

std::string ToText(Value value, const ClassTable& classes) { return ToText(value, classes, 0); }

std::string MemberText(Value name) {
  std::string text = NameOf(name);
  for (std::string_view prefix : {"dyn:", "get:", "set:"}) {
    if (text.starts_with(prefix)) text.erase(0, prefix.size());
  }
  // The key of a private name is "@" and a number.
  for (size_t at = text.find('@'); at != std::string::npos; at = text.find('@', at)) {
    const size_t end = text.find_first_not_of("0123456789", at + 1);
    if (end == at + 1 || at + 1 == text.size()) {
      ++at;
    } else {
      text.erase(at, end == std::string::npos ? end : end - at);
    }
  }
  return text;
}

std::string QualifiedName(const Function& function) {
  const std::string owner = MemberText(To<Class>(function.owner).name);
  const std::string name = MemberText(function.name);
  // A constructor has the class in its name.
  const bool has_owner = owner.empty() || function.kind == FunctionKind::kConstructor;
  return (has_owner ? "" : owner + ".") + name;
}

namespace {
const Script* ScriptOf(const Function& function) {
  return As<Script>(function.script.IsNull() ? To<Class>(function.owner).script : function.script);
}
}  // namespace

LineAndColumn LineAndColumnAt(const Script* script, int64_t position) {
  auto* starts = script ? As<TypedData>(script->line_starts) : nullptr;
  if (position < 0 || !starts || starts->length == 0) return {};
  // The last line that starts at the position or in front of it.
  int64_t line = 0;
  for (int64_t end = starts->length; end - line > 1;) {
    const int64_t middle = line + (end - line) / 2;
    (LineStartAt(*starts, middle) <= position ? line : end) = middle;
  }
  return {line + 1, position - LineStartAt(*starts, line) + 1};
}

namespace {

std::string WithPlace(std::string text, LineAndColumn place) {
  if (place.line < 0) return text;
  for (int64_t number : {place.line, place.column}) {
    text += ':';
    text += std::to_string(number);
  }
  return text;
}

}  // namespace

LineAndColumn LineAndColumnAt(const Function& function, int64_t position) {
  return LineAndColumnAt(ScriptOf(function), position);
}

std::string PositionText(const Function& function, int64_t position) {
  const Script* script = ScriptOf(function);
  return WithPlace(
      NameOf(script ? script->url : To<Library>(To<Class>(function.owner).library).url),
      LineAndColumnAt(script, position));
}

std::string PositionText(const Script& script, int64_t position) {
  return WithPlace(NameOf(script.url), LineAndColumnAt(&script, position));
}

}  // namespace vm
