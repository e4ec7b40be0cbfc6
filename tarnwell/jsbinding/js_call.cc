/*
 * Carries calls from native code into scripts, and turns what goes wrong there into text. JSCall
 * and RunJS both pass through Enter, which reports what the script throws and returns an empty
 * result. JSCompanion's Call and CallForValue open a ScriptScope and go on to CallInScope, which
 * asks whether the function may still run, calls it through JSCall and then notes whether it was
 * ended for good.
 */
#include "tarnwell/jsbinding/js_call.h"

#include <node.h>

#include <algorithm>
#include <cstdio>
#include <string>
#include <tuple>
#include <vector>

#include "tarnwell/jsbinding/value_conversion.h"

namespace tarnwell::qp {

namespace {

// The result is escaped into the caller's handle scope, so one must be open already.
template <typename Function>
v8::MaybeLocal<v8::Value> Enter(IsolateData& data, Function&& function) {
  v8::Isolate* isolate = data.isolate();
  v8::EscapableHandleScope scope(isolate);
  const v8::Local<v8::Context> context = data.context();
  // Or promises and ticks of the callback would wait for the host's next event.
  std::optional<node::CallbackScope> callback_scope;
  if (data.in_node()) callback_scope.emplace(isolate, data.receiver(), node::async_context{0, 0});

  // Declared after callback_scope, so it goes first: what promises and ticks throw while that
  // scope closes isn't reported here.
  const v8::TryCatch try_catch(isolate);
  v8::MaybeLocal<v8::Value> result = function(context);
  // A terminated script counts as caught, too, but has thrown nothing to describe. Its caller just
  // gets the empty result.
  if (try_catch.HasCaught() && !try_catch.HasTerminated()) ReportException(isolate, try_catch);
  v8::Local<v8::Value> value;
  if (!result.ToLocal(&value)) return {};
  return scope.Escape(value);
}

}  // namespace

v8::MaybeLocal<v8::Value> JSCall(IsolateData& data, v8::Local<v8::Value> function,
                                 v8::Local<v8::Value> receiver,
                                 std::initializer_list<binding::PlainJSValue> arguments) {
  std::vector<v8::Local<v8::Value>> values;
  values.reserve(arguments.size());
  for (const auto& argument : arguments) values.push_back(ToV8(data, argument));
  return JSCall(data, function, receiver, values);
}

v8::MaybeLocal<v8::Value> JSCall(IsolateData& data, v8::Local<v8::Value> function,
                                 v8::Local<v8::Value> receiver,
                                 std::span<v8::Local<v8::Value>> values) {
  // JSCompanion passes undefined once the owner has gone; this makes it an empty result before the
  // cast below.
  if (!data.runs_scripts() || !function->IsFunction()) return {};
  return Enter(data, [&](v8::Local<v8::Context> context) {
    return function.As<v8::Function>()->Call(context, receiver, static_cast<int>(values.size()),
                                             values.data());
  });
}

void RunJS(IsolateData& data, const std::string& source, const std::string& name) {
  if (!data.runs_scripts()) return;
  const ScriptScope scope(data);
  std::ignore = Enter(data, [&](v8::Local<v8::Context> context) -> v8::MaybeLocal<v8::Value> {
    v8::ScriptOrigin origin = OriginNamed(data.isolate(), FromUtf8(data.isolate(), name));
    v8::Local<v8::Script> script;
    {
      // Takes the syntax error before Enter's try_catch sees it, so that isn't reported. Run() is
      // outside, so what the running script throws still is.
      const v8::TryCatch silent(data.isolate());
      const auto text = FromUtf8(data.isolate(), source);
      if (!v8::Script::Compile(context, text, &origin).ToLocal(&script)) return {};
    }
    return script->Run(context);
  });
}

namespace {

std::string TextOf(v8::Isolate* isolate, v8::Local<v8::Value> value) {
  // The conversion may call a script's own toString, which can throw; then *text is null and the
  // fixed text stands in.
  const v8::TryCatch ignore(isolate);
  const v8::String::Utf8Value text(isolate, value);
  return *text ? std::string(*text, text.length()) : "<string conversion failed>";
}

}  // namespace

std::string DescribeException(v8::Local<v8::Context> context, v8::Local<v8::Value> exception,
                              v8::Local<v8::Message> message) {
  constexpr size_t kLongest = 511;
  v8::Isolate* isolate = context->GetIsolate();
  std::string text = TextOf(isolate, exception);
  if (!message.IsEmpty() && message->GetScriptResourceName()->IsString()) {
    text = TextOf(isolate, message->GetScriptResourceName()) + ":" +
           std::to_string(message->GetLineNumber(context).FromMaybe(0)) + ": " + text;
    text.resize(std::min(text.size(), kLongest));
  }
  v8::Local<v8::Value> stack;
  const bool has_stack =
      v8::TryCatch::StackTrace(context, exception).ToLocal(&stack) && stack->IsString();
  return text + "\n" + (has_stack ? TextOf(isolate, stack) : "");
}

void ReportException(v8::Isolate* isolate, const v8::TryCatch& try_catch) {
  const v8::HandleScope scope(isolate);
  const auto text_of = [&](v8::Local<v8::Value> value) { return TextOf(isolate, value); };
  const std::string exception = text_of(try_catch.Exception());
  const v8::Local<v8::Message> message = try_catch.Message();
  if (message.IsEmpty()) {
    std::fprintf(stderr, "%s\n", exception.c_str());
    return;
  }
  const v8::Local<v8::Context> context = isolate->GetCurrentContext();
  const int start = message->GetStartColumn(), end = message->GetEndColumn();
  std::string report = text_of(message->GetScriptResourceName()) + ":" +
                       std::to_string(message->GetLineNumber(context).FromMaybe(0)) + ": " +
                       exception + "\n";
  v8::Local<v8::String> line;
  if (message->GetSourceLine(context).ToLocal(&line)) report += text_of(line) + "\n";
  // Columns 4 to 7 give four spaces and three carets below the source line. Without max, a
  // negative count would become a huge size.
  report.append(std::max(start, 0), ' ').append(std::max(end - start, 0), '^') += "\n";
  v8::Local<v8::Value> stack;
  if (try_catch.StackTrace(context).ToLocal(&stack) && stack->IsString() &&
      stack.As<v8::String>()->Length() > 0) {
    report += text_of(stack) + "\n";
  }
  std::fwrite(report.data(), 1, report.size(), stderr);
}

v8::MaybeLocal<v8::Value> JSCompanion::CallInScope(
    std::initializer_list<binding::PlainJSValue> arguments, This self) const {
  IsolateData& data = kept_.data();
  if (!data.runs_scripts() || !MayRun()) return {};
  const v8::Local<v8::Object> receiver =
      self == This::kGlobal ? data.context()->Global() : data.receiver();
  const binding::ScriptFunctionPtr kept(this);  // It may set another handler in its place.
  const v8::MaybeLocal<v8::Value> result = JSCall(data, Get(), receiver, arguments);
  // Writes to a member, so `kept` must still hold this object. TakeEnd() forgets the end as it
  // tells of it, so an outer call that returns later isn't blamed for it.
  DidRun();
  return result;
}

void JSCompanion::Call(std::initializer_list<binding::PlainJSValue> arguments, This self) const {
  // Asked before the scope, which would enter the isolate for nothing. CallInScope asks again, for
  // another thread may stop the scripts meanwhile.
  if (!kept_.data().runs_scripts()) return;
  const ScriptScope scope(kept_.data());
  std::ignore = CallInScope(arguments, self);
}

std::optional<binding::PlainJSValue> JSCompanion::CallForValue(
    std::initializer_list<binding::PlainJSValue> arguments, This self) const {
  if (!kept_.data().runs_scripts()) return std::nullopt;
  const ScriptScope scope(kept_.data());
  v8::Local<v8::Value> value;
  if (!CallInScope(arguments, self).ToLocal(&value)) return std::nullopt;
  // Converted while the scope is open, as `value` is a local handle.
  return ToPlain(kept_.data(), value);
}

}  // namespace tarnwell::qp
