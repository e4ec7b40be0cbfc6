/*
 * Turns the rows of a ScriptClass into V8 templates and runs the native functions behind them.
 * Each function template carries a pointer to its row, from which the callback learns what to do.
 * The callback wraps V8's arguments in a V8ScriptCall, which finds the native receiver and
 * converts values, and runs the row's function within Guard. A conversion that fails in V8 throws
 * a ScriptError without a message, and Guard then leaves V8's own exception standing.
 */
#include "tarnwell/jsbinding/binding_class.h"

#include <exception>
#include <functional>
#include <string>
#include <string_view>

#include "tarnwell/jsbinding/isolate_data.h"
#include "tarnwell/jsbinding/js_call.h"
#include "tarnwell/jsbinding/value_conversion.h"
#include "tarnwell/runtime/runtime.h"

namespace tarnwell::qp {

namespace {

using binding::ScriptClass;
using binding::ScriptError;
using binding::ScriptMember;
using binding::ValueKind;
using Info = v8::FunctionCallbackInfo<v8::Value>;

v8::Local<v8::String> Name(v8::Isolate* isolate, const char* name) {
  return v8::String::NewFromUtf8(isolate, name, v8::NewStringType::kInternalized).ToLocalChecked();
}

class V8ScriptCall final : public binding::ScriptCall {
 public:
  // The receiver is looked up once, here. It is null if the script called the member on something
  // that isn't ours or has no native object.
  V8ScriptCall(const Info& info, IsolateData& data)
      : info(info), data_(data), receiver_(data.NativeOf(info.This())) {}

  const Info& info;

  int count() const override { return info.Length(); }
  BindingBase* receiver() const override { return receiver_; }
  Runtime* runtime() const override {
    // Locked at the first request and then held until the call is over, so the runtime can't go
    // away in the middle. Null if it has gone already.
    if (!runtime_) runtime_ = data_.runtime.Lock();
    return runtime_.get();
  }
  ValueKind Kind(int index) const override {
    const v8::Local<v8::Value> value = info[index];
    // The order matters: a Number object and a function are objects too, so they must be told
    // apart before the last test. Strings and booleans end as kOther.
    if (value->IsNullOrUndefined()) return ValueKind::kNull;
    if (value->IsNumber() || value->IsNumberObject()) return ValueKind::kNumber;
    if (value->IsFunction()) return ValueKind::kFunction;
    return value->IsObject() ? ValueKind::kObject : ValueKind::kOther;
  }

  void Read(int index, bool& value) override { value = info[index]->BooleanValue(isolate()); }
  // The conversion follows the script's rules and may run its valueOf, which can throw. 2.7 gives
  // 2, 4294967301 wraps round to 5, and a missing argument, which V8 reads as undefined, gives 0.
  void Read(int index, int32_t& value) override { value = Get(info[index]->Int32Value(context())); }
  void Read(int index, uint32_t& value) override {
    value = Get(info[index]->Uint32Value(context()));
  }
  void Read(int index, int64_t& value) override {
    value = Get(info[index]->IntegerValue(context()));
  }
  void Read(int index, double& value) override { value = Get(info[index]->NumberValue(context())); }
  void Read(int index, std::string& value) override { value = ToText(isolate(), info[index]); }
  void Read(int index, binding::PlainJSValue& value) override {
    value = ToPlain(data_, info[index]);
  }
  binding::PlainJSValue ReadProperty(int index, const char* name) override {
    // A getter that throws counts as a property that isn't there; its exception ends with this
    // scope.
    const v8::TryCatch ignore(isolate());
    v8::Local<v8::Value> value;
    if (!info[index]->IsObject() ||
        !info[index].As<v8::Object>()->Get(context(), Name(isolate(), name)).ToLocal(&value)) {
      return {};
    }
    return ToPlain(data_, value);
  }
  binding::PlainJSValue::Object ReadProperties(
      int index, const std::function<bool(std::string_view)>& is_wanted) override {
    return PropertiesOf(data_, info[index], is_wanted);
  }
  void Read(int index, binding::ScriptFunctionPtr& value) override {
    // For null or undefined the caller's value stays as it was.
    if (!info[index]->IsNullOrUndefined()) {
      value = base::MakeRefCounted<JSCompanion>(data_, info.This(), info[index]);
    }
  }
  binding::ScriptFunctionPtr KeepFor(BindingBase& owner, int index) override {
    return base::MakeRefCounted<JSCompanion>(data_, data_.ObjectOf(owner).As<v8::Object>(),
                                             info[index]);
  }
  binding::ScriptFunctionPtr Keep(BindingBase& object) override {
    return base::MakeRefCounted<JSCompanion>(data_, v8::Local<v8::Object>(),
                                             data_.ObjectOf(object));
  }
  void Read(int index, BindingBase*& value) override { value = data_.NativeOf(info[index]); }

  void Return(const binding::PlainJSValue& value) override {
    // Numbers go straight into the return slot, without a V8 value made by ToV8.
    if (const double* number = value.As<double>()) return info.GetReturnValue().Set(*number);
    info.GetReturnValue().Set(ToV8(data_, value));
  }
  void Return(const binding::ScriptFunctionPtr& value) override {
    // The cast is unchecked, so the function must be a JSCompanion. For a null one the script gets
    // undefined, V8's default.
    if (value) info.GetReturnValue().Set(static_cast<const JSCompanion&>(*value).Get());
  }

 private:
  v8::Isolate* isolate() const { return info.GetIsolate(); }
  v8::Local<v8::Context> context() const { return isolate()->GetCurrentContext(); }

  template <typename T>
  static T Get(v8::Maybe<T> value) {
    // Nothing means that V8 has an exception pending, so ours carries no text.
    if (value.IsNothing()) throw ScriptError{};
    return value.FromJust();
  }

  IsolateData& data_;
  BindingBase* const receiver_;
  mutable base::RefPtr<Runtime> runtime_;
};

// No exception of ours may reach V8's frames.
template <typename Function>
void Guard(v8::Isolate* isolate, Function&& function) {
  try {
    function();
  } catch (const ScriptError& error) {
    // An empty message says that the exception is V8's and pending already; throwing here would
    // put another in its place.
    if (!error.message.empty()) ThrowError(isolate, error.message);
  } catch (const std::exception& error) {
    ThrowError(isolate, error.what());
  }
}

template <typename T>
const T& Row(const Info& info) {
  // The template holds the bare address of the row, so rows must outlive the isolate's templates,
  // as static ones do.
  return *static_cast<const T*>(info.Data().As<v8::External>()->Value());
}

void CallMember(const Info& info) {
  IsolateData* data = IsolateData::Of(info.GetIsolate());
  // Without the isolate's data the call does nothing and the script gets undefined.
  if (!data) return;
  V8ScriptCall call(info, *data);
  // A foreign or empty receiver gives undefined too, not an exception.
  if (!call.receiver()) return;
  Guard(info.GetIsolate(), [&] {
    const auto& member = Row<ScriptMember>(info);
    // Both bounds are allowed: with least 1 and most 2, calls with 0 or 3 arguments throw. Getters
    // come through here as well, with no arguments, so an accessor's least must be 0.
    if (info.Length() < member.least || info.Length() > member.most) {
      throw ScriptError{member.message};
    }
    // A row may name a member that has no function; scripts can see it, but calling it throws.
    if (!member.call) throw ScriptError{std::string(member.name) + " isn't available yet"};
    member.call(call);
  });
}

void SetMember(const Info& info) {
  IsolateData* data = IsolateData::Of(info.GetIsolate());
  if (!data) return;
  V8ScriptCall call(info, *data);
  // MakeClassTemplate installs this only for rows with a setter, so set needs no test. The new
  // value is argument 0.
  if (call.receiver()) Guard(info.GetIsolate(), [&] { Row<ScriptMember>(info).set(call); });
}

// An object that a script makes by itself has nothing behind it, unless the class can make it.
void Construct(const Info& info) {
  IsolateData* data = IsolateData::Of(info.GetIsolate());
  // Without new, This is no fresh object, and its fields must not be touched.
  if (!info.IsConstructCall()) return;
  const v8::Local<v8::Object> object = info.This();
  // Must come before V8ScriptCall, whose constructor reads the native pointer from the object. V8
  // lets a field be read as an aligned pointer only after it was set as one.
  for (int i = 0; i < object->InternalFieldCount(); ++i) {
    object->SetAlignedPointerInInternalField(i, nullptr);
  }
  const auto& script_class = Row<ScriptClass>(info);
  if (!data || !script_class.create) return;
  Guard(info.GetIsolate(), [&] {
    V8ScriptCall call(info, *data);
    // The local reference keeps the native object alive until Bind has taken one for the script's
    // object. If create gives null, the object stays empty.
    if (const auto native = script_class.create(call)) data->Bind(*native, object);
  });
}

template <typename T>
v8::Local<v8::FunctionTemplate> FunctionOf(v8::Isolate* isolate, v8::FunctionCallback callback,
                                           const T& row) {
  return v8::FunctionTemplate::New(isolate, callback,
                                   v8::External::New(isolate, const_cast<T*>(&row)));
}

}  // namespace

v8::Local<v8::FunctionTemplate> MakeClassTemplate(v8::Isolate* isolate,
                                                  const ScriptClass& script_class) {
  const auto result = FunctionOf(isolate, Construct, script_class);
  result->SetClassName(Name(isolate, script_class.name));
  // As in a browser: by this, frameworks tell nodes from data, which they wrap in proxies.
  result->PrototypeTemplate()->Set(v8::Symbol::GetToStringTag(isolate),
                                   Name(isolate, script_class.name),
                                   static_cast<v8::PropertyAttribute>(v8::ReadOnly | v8::DontEnum));
  // Accessors go on the instance template, so each object has them as its own properties; methods
  // go on the prototype and are shared. An accessor without a setter gets an empty template, which
  // makes it read-only.
  for (const auto& members : script_class.members) {
    for (const ScriptMember& member : members) {
      const auto function = FunctionOf(isolate, CallMember, member);
      if (member.is_accessor) {
        result->InstanceTemplate()->SetAccessorProperty(Name(isolate, member.name), function,
                                                        member.set
                                                            ? FunctionOf(isolate, SetMember, member)
                                                            : v8::Local<v8::FunctionTemplate>());
      } else {
        result->PrototypeTemplate()->Set(Name(isolate, member.name), function, v8::DontDelete);
      }
    }
  }
  return result;
}

void ThrowError(v8::Isolate* isolate, std::string_view message) {
  // This only marks the exception as pending: the C++ code runs on and should return to V8 soon.
  isolate->ThrowException(v8::Exception::Error(FromUtf8(isolate, message)));
}

std::string ToText(v8::Isolate* isolate, v8::Local<v8::Value> value) {
  v8::Local<v8::String> text;
  // Fails for a symbol, or when the script's toString throws; V8 then holds the exception.
  if (!value->ToString(isolate->GetCurrentContext()).ToLocal(&text)) throw ScriptError{};
  return ToUtf8(isolate, text);
}

// The cast is unchecked: the call must be a V8ScriptCall. The reference is good only while V8's
// callback runs.
const Info& V8Arguments(binding::ScriptCall& call) { return static_cast<V8ScriptCall&>(call).info; }

v8::Local<v8::Value> ValueOf(const binding::UnreadArgument& argument) {
  // The argument only points at its call, so it must be read before that call returns.
  return V8Arguments(*argument.call)[argument.index];
}

}  // namespace tarnwell::qp
