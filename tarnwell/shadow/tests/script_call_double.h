/*
 * Stands in for a call from a script: a test gives the receiver and the arguments, hands the
 * object to a member, and then looks at `result` or `function`. Arguments are converted as they
 * are read, by the loose rules of PlainJSValue. Functions are the exception, as they come from a
 * field of their own and not from the arguments.
 */
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnwell/base/saturated_cast.h"
#include "tarnwell/shadow/script_class.h"

namespace tarnwell::binding {

// A call of a member without a JavaScript engine.
class ScriptCallDouble final : public ScriptCall {
 public:
  ScriptCallDouble(qp::BindingBase* receiver, std::vector<PlainJSValue> arguments)
      : receiver_(receiver), arguments_(std::move(arguments)) {}

  PlainJSValue result;
  ScriptFunctionPtr function;  // Given for every argument that is to be a function.

  int count() const override { return static_cast<int>(arguments_.size()); }
  // A missing argument is looked up like a given one and counts as whatever an empty value does.
  // Booleans, strings and arrays end up as kOther.
  ValueKind Kind(int index) const override {
    if (At(index).As<std::monostate>()) return ValueKind::kNull;
    if (At(index).As<double>()) return ValueKind::kNumber;
    const bool is_object =
        At(index).As<PlainJSValue::Native>() || At(index).As<PlainJSValue::Object>();
    return is_object ? ValueKind::kObject : ValueKind::kOther;
  }
  qp::BindingBase* receiver() const override { return receiver_; }
  Runtime* runtime() const override { return nullptr; }

  void Read(int index, bool& value) override { value = At(index).ToBoolean(); }
  // The number is cut to an integer: 2.9 is read as 2.
  void Read(int index, int32_t& value) override { ReadInteger(index, value); }
  void Read(int index, uint32_t& value) override { ReadInteger(index, value); }
  void Read(int index, int64_t& value) override { ReadInteger(index, value); }
  void Read(int index, double& value) override { value = At(index).ToNumber(); }
  // Unlike numbers and booleans, text isn't converted: for an argument that holds no string,
  // `value` keeps what it had.
  void Read(int index, std::string& value) override {
    if (const std::string* text = At(index).As<std::string>()) value = *text;
  }
  void Read(int index, PlainJSValue& value) override { value = At(index); }
  PlainJSValue ReadProperty(int index, const char* name) override { return At(index)[name]; }
  // Works on a copy, from which the unwanted properties are erased. An argument that is no object
  // gives an empty list.
  PlainJSValue::Object ReadProperties(
      int index, const std::function<bool(std::string_view)>& is_wanted) override {
    PlainJSValue::Object properties;
    if (const auto* all = At(index).As<PlainJSValue::Object>()) properties = *all;
    std::erase_if(properties, [&](const auto& property) { return !is_wanted(property.first); });
    return properties;
  }
  // The index doesn't matter, so a member that takes two functions gets the same one twice.
  void Read(int /*index*/, ScriptFunctionPtr& value) override { value = function; }
  ScriptFunctionPtr KeepFor(qp::BindingBase&, int /*index*/) override { return function; }
  ScriptFunctionPtr Keep(qp::BindingBase&) override { return nullptr; }
  void Read(int index, qp::BindingBase*& value) override {
    const PlainJSValue::Native* object = At(index).As<PlainJSValue::Native>();
    value = object ? object->get() : nullptr;
  }

  void Return(const PlainJSValue& value) override { result = value; }
  // Overwrites the function that was given for the arguments.
  void Return(const ScriptFunctionPtr& value) override { function = value; }

 private:
  // Lets members read past the last argument. The empty value is static because a reference to it
  // is returned.
  const PlainJSValue& At(int index) const {
    static const PlainJSValue kMissing;
    return index < count() ? arguments_[index] : kMissing;
  }
  template <typename Integer>
  void ReadInteger(int index, Integer& value) const {
    value = base::SaturatedCast<Integer>(At(index).ToNumber());
  }

  qp::BindingBase* const receiver_;
  const std::vector<PlainJSValue> arguments_;
};

}  // namespace tarnwell::binding
