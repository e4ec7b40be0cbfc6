/*
 * Reads a script value loosely as a number, a text or a boolean by trying the kinds that it may
 * hold one after another. Each conversion ends in a fallback for the kinds that it does not name.
 * Lookups by name answer with a null value where nothing is found, so they can be chained.
 */
#include "tarnwell/shadow/plain_js_value.h"

#include <locale.h>
#include <stdlib.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <iterator>

namespace tarnwell::binding {

namespace {

// The host may have set a locale that writes 12,5.
float NumberAtStartOf(const char* text) {
  static const locale_t kPlainNumbers = newlocale(LC_ALL_MASK, "C", nullptr);
  return strtof_l(text, nullptr, kPlainNumbers);
}

}  // namespace

PlainJSValue::PlainJSValue() = default;
PlainJSValue::PlainJSValue(const PlainJSValue&) = default;
PlainJSValue::PlainJSValue(PlainJSValue&&) noexcept = default;
PlainJSValue& PlainJSValue::operator=(const PlainJSValue&) = default;
PlainJSValue& PlainJSValue::operator=(PlainJSValue&&) noexcept = default;
PlainJSValue::~PlainJSValue() = default;

double PlainJSValue::ToNumber() const {
  if (const bool* boolean = As<bool>()) return *boolean;
  if (const double* number = As<double>()) return *number;
  if (const std::string* text = As<std::string>()) return NumberAtStartOf(text->c_str());
  if (const base::AtomString* text = As<base::AtomString>()) {
    return NumberAtStartOf(text->Utf8().c_str());
  }
  return 0;
}

std::string PlainJSValue::ToText() const {
  if (const std::string* text = As<std::string>()) return *text;
  if (const bool* boolean = As<bool>()) return *boolean ? "true" : "false";
  if (const double* number = As<double>()) {
    // Fixed notation takes up to 309 digits for the largest doubles and some 330 characters for
    // the smallest, so 400 hold any of them. 2.0 becomes "2" and 0.5 becomes "0.5".
    char text[400];
    return {text, std::to_chars(text, std::end(text), *number, std::chars_format::fixed).ptr};
  }
  return As<std::monostate>() ? "undefined" : "[object Object]";
}

bool PlainJSValue::ToBoolean() const {
  if (const bool* boolean = As<bool>()) return *boolean;
  if (const double* number = As<double>()) return *number != 0 && !std::isnan(*number);
  if (const std::string* text = As<std::string>()) return !text->empty();
  if (const base::AtomString* text = As<base::AtomString>()) return !text->IsEmpty();
  if (const Native* object = As<Native>()) return *object != nullptr;
  // Left are lists, objects and bytes, which count as true even when they are empty.
  return !As<std::monostate>();
}

const PlainJSValue& PlainJSValue::operator[](std::string_view name) const {
  // Static, so that the returned reference outlives the call: value["a"]["b"] is null if "a" is
  // missing or value is no object.
  static const PlainJSValue kNull;
  const Object* object = As<Object>();
  const PlainJSValue* value = object ? Find(*object, name) : nullptr;
  return value ? *value : kNull;
}

const PlainJSValue* Find(const JSArguments& arguments, std::string_view name) {
  const auto found = std::ranges::find(arguments, name, &JSArguments::value_type::first);
  return found == arguments.end() ? nullptr : &found->second;
}

}  // namespace tarnwell::binding
