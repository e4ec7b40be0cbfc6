#pragma once

#include <v8.h>

#include <initializer_list>
#include <optional>
#include <span>
#include <string>

#include "tarnwell/jsbinding/isolate_data.h"
#include "tarnwell/shadow/script_class.h"

namespace tarnwell::qp {

// What a script is called in reports.
inline v8::ScriptOrigin OriginNamed([[maybe_unused]] v8::Isolate* isolate,
                                    v8::Local<v8::String> name) {
#if V8_MAJOR_VERSION < 12
  return v8::ScriptOrigin(isolate, name);
#else
  return v8::ScriptOrigin(name);
#endif
}

// The only door into scripts from outside of them, within a ScriptScope. Empty if there is
// nothing to call, if it has thrown, which is reported, if it had to be ended, or after the end.
v8::MaybeLocal<v8::Value> JSCall(IsolateData& data, v8::Local<v8::Value> function,
                                 v8::Local<v8::Value> receiver,
                                 std::initializer_list<binding::PlainJSValue> arguments);
v8::MaybeLocal<v8::Value> JSCall(IsolateData& data, v8::Local<v8::Value> function,
                                 v8::Local<v8::Value> receiver,
                                 std::span<v8::Local<v8::Value>> arguments);

// What it throws is reported. One that doesn't parse does nothing.
void RunJS(IsolateData& data, const std::string& source, const std::string& name);

// Where it was thrown, if that is known, what, and the stack.
std::string DescribeException(v8::Local<v8::Context> context, v8::Local<v8::Value> exception,
                              v8::Local<v8::Message> message);
// On standard error: where it was thrown, with the line.
void ReportException(v8::Isolate* isolate, const v8::TryCatch& try_catch);

// A script's value that one of our objects keeps.
class JSCompanion final : public binding::ScriptFunction {
 public:
  JSCompanion(IsolateData& data, v8::Local<v8::Object> owner, v8::Local<v8::Value> value)
      : kept_(data, owner, value) {}

  IsolateData& data() const { return kept_.data(); }
  v8::Local<v8::Value> Get() const { return kept_.Get(); }
  void HandOver(v8::Local<v8::Object> owner) const { kept_.HandOver(owner); }

  // Within a ScriptScope: what the function returns, as it is.
  v8::MaybeLocal<v8::Value> CallInScope(std::initializer_list<binding::PlainJSValue> arguments,
                                        This self) const;

  // Around a call, for those who call what they Get() themselves. False: it was ended for good.
  bool MayRun() const { return !was_ended_ && data().GoesOnFrom(visit_); }
  void DidRun() const { was_ended_ |= data().TakeEnd(); }

  void Call(std::initializer_list<binding::PlainJSValue> arguments, This self) const override;
  std::optional<binding::PlainJSValue> CallForValue(
      std::initializer_list<binding::PlainJSValue> arguments, This self) const override;

 private:
  const KeptValue kept_;
  const uint64_t visit_ = kept_.data().visits;  // In which somebody asked for it.
  mutable bool was_ended_ = false;
};

}  // namespace tarnwell::qp
