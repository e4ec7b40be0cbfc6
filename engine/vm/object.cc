/*
 * Turns values, names and source positions into text for messages. ToText goes down into nested
 * values, within limits on depth and number, and names an instance of the program by its class
 * without calling its toString. ElementsToWrite takes lists, sets, maps and records apart, both
 * for ToText and for the writer of toString texts. Positions become lines and columns by a search
 * in the line starts of the script; where a script or position is missing, the text gets shorter
 * instead of failing.
 */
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

// The fewest digits that give the number again, as scripts write them, but with a point or an
// exponent.
std::string ToText(double number) {
  if (std::isnan(number)) return "NaN";
  if (std::isinf(number)) return number < 0 ? "-Infinity" : "Infinity";
  char buffer[32];
  const std::string_view text(
      buffer,
      std::to_chars(buffer, std::end(buffer), number, std::chars_format::scientific).ptr - buffer);
  // For 125 the text is "1.25e+02", which gives the digits "1.25" and the exponent 2.
  std::string digits(text.substr(0, text.find('e')));
  const int exponent = std::stoi(std::string(text.substr(digits.size() + 1)));
  if (exponent < -6 || exponent > 20) {
    // A negative exponent brings its own sign, so the results are "1e-7" and "1e+21".
    return digits.append(exponent < 0 ? "e" : "e+").append(std::to_string(exponent));
  }
  // Zeros and the point have to go behind a minus sign.
  const size_t first = std::signbit(number) ? 1 : 0;
  std::erase(digits, '.');
  // 0.00125 has the digits "125" and the exponent -3: three zeros in front make "000125", and the
  // point behind the first digit gives "0.00125".
  if (exponent < 0) digits.insert(first, -exponent, '0');
  const size_t point = first + std::max(exponent, 0) + 1;
  // At least one digit follows the point: "125" with its point at 3 is filled up to "1250" and
  // becomes "125.0".
  digits.resize(std::max(digits.size(), point + 1), '0');
  return digits.insert(point, 1, '.');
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

// They can contain themselves and be long; a message needs neither.
constexpr int kDeepestList = 3;
// A map's keys and values count separately, so this is 50 of its pairs.
constexpr size_t kMostElements = 100;

std::string ToText(Value value, const ClassTable& classes, int depth) {
  if (value.IsNull() || value.IsAbsent()) return "null";
  if (value.IsBoolean()) return value == Value::Boolean(true) ? "true" : "false";
  if (IsInteger(value)) return std::to_string(IntegerOf(value));
  if (auto* number = As<Double>(value)) return ToText(number->number);
  if (auto* string = As<String>(value)) return ToUtf8(*string);
  // The message can be any value, even one that leads back to the error, so it counts as a level
  // of depth too.
  if (auto* error = As<Error>(value)) {
    return depth < kDeepestList ? ToText(error->message, classes, depth + 1) : "...";
  }
  if (auto* closure = As<Closure>(value)) {
    return "Closure '" + QualifiedName(To<Function>(closure->function)) + "'";
  }
  if (auto* type = As<TypeObject>(value)) return TypeText(*type);
  if (auto* symbol = As<Symbol>(value)) return "Symbol(\"" + MemberText(symbol->name) + "\")";
  // Asks for one more than is shown: a 101st element tells that there are more, and "..." is
  // written in its place.
  if (const WrittenElements written = ElementsToWrite(value, kMostElements + 1); written.ends) {
    std::string text(1, written.ends[0]);
    // At the greatest depth the loop doesn't run at all, so a list inside three others is "[...]",
    // whatever it holds.
    for (size_t i = 0; i < written.elements.size() && depth < kDeepestList; ++i) {
      const auto& [before, element] = written.elements[i];
      text += before;
      text += i == kMostElements ? "..." : ToText(element, classes, depth + 1);
    }
    if (depth == kDeepestList) text += "...";
    return text + written.ends[1];
  }
  if (auto* klass = As<Class>(value)) return "Class '" + MemberText(klass->name) + "'";
  if (auto* library = As<Library>(value)) return "Library '" + NameOf(library->url) + "'";
  if (auto* function = As<Function>(value)) return "Function '" + QualifiedName(*function) + "'";
  if (ClassIdOf(value) == kFreeCell) Fatal("A value was used after it had been collected.");
  return "Instance of '" + MemberText(classes[ClassIdOf(value)]->name) + "'";
}

}  // namespace

WrittenElements ElementsToWrite(Value value, size_t most) {
  WrittenElements written;
  // Elements beyond `most` are dropped, though the collection is still gone through to its end.
  const auto add = [&](const std::string& before, Value element) {
    if (written.elements.size() < most) written.elements.emplace_back(before, element);
  };
  const auto comma = [&] { return std::string(written.elements.empty() ? "" : ", "); };
  if (IsList(value)) {
    written.ends = "[]";
    for (Value element : ElementsOf(value)) add(comma(), element);
  } else if (auto* collection = As<HashedCollection>(value)) {
    written.ends = "{}";
    ForEachElement(*collection, [&](const Value* element) {
      add(comma(), element[0]);
      if (collection->stride() == 2) add(": ", element[1]);
    });
  } else if (auto* record = As<Record>(value)) {
    written.ends = "()";
    Array& shape = To<Array>(record->shape);
    const int64_t count = IntegerOf(shape.data()[0]);
    // The names belong to the last fields. With a count of 3 and one name, two fields are
    // positional, and field 2 finds its name at 1 + 2 - 2 = 1 in the shape.
    const int64_t positional = count - (shape.length() - 1);
    for (int64_t i = 0; i < count; ++i) {
      const bool has_name = i >= positional;
      add(comma() + (has_name ? MemberText(shape.data()[1 + i - positional]) + ": " : ""),
          record->fields()[i]);
    }
  }
  return written;
}

std::string ToText(Value value, const ClassTable& classes) { return ToText(value, classes, 0); }

std::string MemberText(Value name) {
  std::string text = NameOf(name);
  // Goes through the prefixes in this order, so "dyn:get:x" loses both and becomes "x".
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
  // `has_owner` is also true when the class has no name, so that no "." is left in front.
  return (has_owner ? "" : owner + ".") + name;
}

namespace {
// Null when neither the function nor its class has a script; LineAndColumnAt and PositionText both
// allow for that.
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
  // Without a script the library's URL is used, and as the place is unknown then, no numbers
  // follow it.
  return WithPlace(
      NameOf(script ? script->url : To<Library>(To<Class>(function.owner).library).url),
      LineAndColumnAt(script, position));
}

std::string PositionText(const Script& script, int64_t position) {
  return WithPlace(NameOf(script.url), LineAndColumnAt(&script, position));
}

}  // namespace vm
