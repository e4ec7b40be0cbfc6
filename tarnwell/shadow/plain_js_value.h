#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

#include "tarnwell/base/atom_string.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/shadow/binding_base.h"

namespace tarnwell {
class BufferWrap;
}

namespace tarnwell::binding {

// A value on its way between scripts and native code, complete in itself: any thread may hold one.
//
//   if (const double* ratio = value["ratio"].As<double>()) ...
//   return PlainJSValue::Object{{"width", box.width}, {"height", box.height}};
class PlainJSValue {
 public:
  using Array = std::vector<PlainJSValue>;
  // A list that holds one list: Array{PlainJSValue(inner)}. Array{inner} is a copy of it in clang.
  using Object = std::vector<std::pair<std::string, PlainJSValue>>;  // The first of a name counts.
  using Native = base::RefPtr<qp::BindingBase>;     // One of our objects; null is undefined.
  using Bytes = std::shared_ptr<const BufferWrap>;  // An ArrayBuffer or a view of one.

  PlainJSValue();  // null
  PlainJSValue(const PlainJSValue& other);
  PlainJSValue(PlainJSValue&& other) noexcept;
  PlainJSValue& operator=(const PlainJSValue& other);
  PlainJSValue& operator=(PlainJSValue&& other) noexcept;
  ~PlainJSValue();
  // Of numbers, texts and the types above. An AtomString reaches scripts without a copy.
  template <typename T>
  requires(!std::is_same_v<std::remove_cvref_t<T>, PlainJSValue>) PlainJSValue(T&& value)
      : value_(Hold(std::forward<T>(value))) {}

  // Null if it is of another kind.
  template <typename T>
  const T* As() const {
    return std::get_if<T>(&value_);
  }
  template <typename Function>
  decltype(auto) Visit(Function&& function) const {
    return std::visit(std::forward<Function>(function), value_);
  }

  // The loose reading: true is 1, "12.5px" is 12.5; "px", lists and objects are 0.
  double ToNumber() const;
  // As scripts make a text of it; "undefined" if there is none.
  std::string ToText() const;
  // As in a script's `if`.
  bool ToBoolean() const;
  // null if there is none of this name.
  const PlainJSValue& operator[](std::string_view name) const;

 private:
  using Value = std::variant<std::monostate, bool, double, std::string, Array, Object, Native,
                             Bytes, base::AtomString>;

  template <typename T>
  static Value Hold(T&& value) {
    using Plain = std::remove_cvref_t<T>;
    if constexpr (std::is_same_v<Plain, std::nullptr_t>) {
      return std::monostate();
    } else if constexpr (std::is_same_v<Plain, bool> || std::is_same_v<Plain, Array> ||
                         std::is_same_v<Plain, Object> || std::is_same_v<Plain, base::AtomString>) {
      return std::forward<T>(value);
    } else if constexpr (std::is_arithmetic_v<Plain> || std::is_enum_v<Plain>) {
      return static_cast<double>(value);
    } else if constexpr (std::is_same_v<Plain, base::String>) {
      return value.Utf8();
    } else if constexpr (std::is_convertible_v<T, std::string>) {
      return Value(std::in_place_type<std::string>, std::forward<T>(value));
    } else if constexpr (std::is_convertible_v<T, std::string_view>) {
      return std::string(std::string_view(value));
    } else if constexpr (std::is_convertible_v<T, qp::BindingBase*>) {
      return Native(static_cast<qp::BindingBase*>(value));
    } else if constexpr (std::is_convertible_v<T, Native>) {
      return Native(std::forward<T>(value));
    } else {
      return Bytes(std::forward<T>(value));
    }
  }

  Value value_;
};

// What scripts set on an element: names and values.
using JSArguments = PlainJSValue::Object;
// Null if there is none of this name.
const PlainJSValue* Find(const JSArguments& arguments, std::string_view name);

}  // namespace tarnwell::binding
