/*
 * Makes the functions through which page and worklets call each other, and runs the isolate of the
 * worklets. A call from one side to the other adapts its arguments where it is made and turns them
 * into script values in a task on the other thread; its result is dropped. A worklet that calls
 * another runs it at once, and one that calls a page function directly only causes a warning.
 * Worklets run through WorkletUI::Call, which compiles on first use, swaps the global jsThis
 * around the run and reports errors. Tasks ask the environment for the WorkletUI anew, since it
 * may have ended meanwhile.
 */
#include "tarnwell/animation/worklet/binding/worklet_functions.h"

#include <string>
#include <tuple>
#include <utility>

#include "tarnwell/animation/worklet/binding/worklet_ui_binding.h"
#include "tarnwell/base/logging.h"
#include "tarnwell/base/saturated_cast.h"
#include "tarnwell/css/developer_log.h"
#include "tarnwell/jsbinding/binding_class.h"
#include "tarnwell/jsbinding/js_call.h"
#include "tarnwell/jsbinding/value_conversion.h"
#include "tarnwell/runtime/runtime.h"
#include "tarnwell/widgets/widget_manager.h"

namespace tarnwell {

namespace {

using Info = v8::FunctionCallbackInfo<v8::Value>;
using Values = std::vector<SharedValue>;

constexpr char kSolutions[] =
    "\nPossible solutions are:\na) If you want to synchronously execute this method, mark it as a "
    "Worklet\nb) If you want to execute this method on the JS thread, wrap it using runOnJS ";

const qp::JSCompanion& Kept(const binding::ScriptFunctionPtr& value) {
  return static_cast<const qp::JSCompanion&>(*value);
}

// A bridge function's data is the object of its value, so the collector keeps and frees both.
template <typename T>
const SharedValue& ValueBehind(WorkletBridge& bridge, const Info& info) {
  // T has to be the binding that FunctionOfWorklet or FunctionOfHost made for this function.
  // Another would throw std::bad_cast, which Guarded doesn't catch.
  return dynamic_cast<T&>(*bridge.data().NativeOf(info.Data())).value;
}

Values AdaptArguments(WorkletBridge& bridge, const Info& info) {
  Values values;
  for (int i = 0; i < info.Length(); ++i) values.push_back(bridge.Adapt(info[i]));
  return values;
}

std::vector<v8::Local<v8::Value>> ConvertAll(WorkletBridge& bridge, const Values& values) {
  std::vector<v8::Local<v8::Value>> result;
  for (const auto& value : values) result.push_back(bridge.GetValue(value));
  return result;
}

// No exception of ours may reach V8's frames.
template <void (*callback)(WorkletBridge& bridge, const Info& info)>
void Guarded(const Info& info) {
  try {
    callback(WorkletBridge::Current(), info);
  } catch (const binding::ScriptError& error) {
    // Without a message the script's exception is already under way and goes on by itself.
    if (!error.message.empty()) qp::ThrowError(info.GetIsolate(), error.message);
  }
}

void CreateWorkletFunctionFromWorklet(WorkletBridge& bridge, const Info& info) {
  if (!bridge.ui()) return;
  std::vector<v8::Local<v8::Value>> arguments;
  // Both functions live in the same isolate, so arguments and receiver go over as they are,
  // without a copy.
  for (int i = 0; i < info.Length(); ++i) arguments.push_back(info[i]);
  v8::Local<v8::Value> result;
  if (bridge.ui()
          ->Call(*ValueBehind<FrozenObjectBinding>(bridge, info), info.This(), arguments)
          .ToLocal(&result)) {
    info.GetReturnValue().Set(result);
  }
}

void CreateHostFuncionFromWorklet(WorkletBridge& bridge, const Info& info) {
  const auto& environment = bridge.environment();
  // The captures are made at once, on the calling thread, as Adapt needs the page's isolate. If an
  // argument can't be shared, ScriptError leaves before anything is posted.
  base::TaskRunner::RunNowOrPostTask(
      environment->task_runners.ui,
      [environment, worklet = ValueBehind<FrozenObjectBinding>(bridge, info),
       values = AdaptArguments(bridge, info)] {
        WorkletUI* ui = environment->ui;
        if (!ui || !ui->data().runs_scripts()) return;
        const qp::ScriptScope scope(ui->data());
        // Call reports an error and throws it again; nobody is left here to catch it, so this
        // drops it.
        const v8::TryCatch reported(ui->data().isolate());
        auto arguments = ConvertAll(ui->bridge(), values);
        std::ignore = ui->Call(*worklet, ui->data().receiver(), arguments);
      });
}

void CreateWarnFunctionFromHost(WorkletBridge& bridge, const Info& info) {
  const std::string& name =
      ValueBehind<HostFunctionBinding>(bridge, info)->As<base::RefPtr<const HostFunction>>()->name;
  std::string location;
  v8::Local<v8::Value> self, place;
  // While a worklet runs, jsThis is the object that ClosureOf made, with its __location. Whatever
  // is missing on the way leaves the location empty.
  if (bridge.context()->Global()->Get(bridge.context(), bridge.Text("jsThis")).ToLocal(&self) &&
      self->IsObject() &&
      self.As<v8::Object>()->Get(bridge.context(), bridge.Text("__location")).ToLocal(&place) &&
      place->IsString()) {
    location = qp::ToUtf8(info.GetIsolate(), place.As<v8::String>());
  }
  // Only a log entry: the page's function isn't called and the worklet gets undefined. A function
  // named load shows as function {load}.
  TARNWELL_LOG(kWarning) << "\nWarn: Tried to synchronously call "
                         << (name.empty() ? "anonymous function" : "function {" + name + "}")
                         << " from a different thread.\n\nOccurred in worklet location: "
                         << location << kSolutions;
}

void CreateAsyncFunctionFromHost(WorkletBridge& bridge, const Info& info) {
  const auto& environment = bridge.environment();
  base::TaskRunner::RunNowOrPostTask(
      environment->task_runners.js, [function = ValueBehind<HostFunctionBinding>(bridge, info)
                                                    ->As<base::RefPtr<const HostFunction>>()
                                                    ->function,
                                     values = AdaptArguments(bridge, info)] {
        // From here on only the data of the kept function counts, that of the page's isolate; the
        // bridge of the call belongs to the worklets' and may not be used in this task.
        const qp::JSCompanion& kept = Kept(function);
        if (!kept.data().runs_scripts() || !kept.data().worklets) return;
        const qp::ScriptScope scope(kept.data());
        auto arguments = ConvertAll(*kept.data().worklets, values);
        std::ignore = qp::JSCall(kept.data(), kept.Get(), kept.data().receiver(), arguments);
      });
}

v8::Local<v8::Function> NewFunction(WorkletBridge& bridge, v8::FunctionCallback callback,
                                    v8::Local<v8::Value> data) {
  return v8::Function::New(bridge.context(), callback, data).ToLocalChecked();
}

}  // namespace

// On the UI thread the function runs the worklet at once, on the page it hands it to the UI
// thread. The binding is the function's data, so the worklet stays as long as a script has the
// function.
v8::Local<v8::Function> FunctionOfWorklet(WorkletBridge& bridge, const SharedValue& worklet) {
  const auto behind = base::MakeRefCounted<FrozenObjectBinding>(worklet);
  // To the collector it is a small function, whatever it has captured.
  behind->AdjustAmountOfExternalAllocatedMemory(static_cast<int32_t>(worklet->size));
  return NewFunction(bridge,
                     bridge.is_ui() ? Guarded<CreateWorkletFunctionFromWorklet>
                                    : Guarded<CreateHostFuncionFromWorklet>,
                     bridge.data().ObjectOf(*behind));
}

// A direct call only warns; __callAsync does the work. One holder serves as data for both and as
// __primalFunction, by which AdaptHostFunction finds the shared value when a worklet passes the
// function on.
v8::Local<v8::Function> FunctionOfHost(WorkletBridge& bridge, const SharedValue& function) {
  const auto behind = bridge.data().ObjectOf(*base::MakeRefCounted<HostFunctionBinding>(function));
  const auto result = NewFunction(bridge, Guarded<CreateWarnFunctionFromHost>, behind);
  const auto define = [&](const char* name, v8::Local<v8::Value> value) {
    std::ignore = result->DefineOwnProperty(
        bridge.context(), bridge.Text(name), value,
        static_cast<v8::PropertyAttribute>(v8::ReadOnly | v8::DontEnum | v8::DontDelete));
  };
  define("__callAsync", NewFunction(bridge, Guarded<CreateAsyncFunctionFromHost>, behind));
  define("__primalFunction", behind);
  return result;
}

// --- The UI thread's isolate ---

std::unique_ptr<WorkletUI> WorkletUI::Create(Runtime& runtime) {
  std::unique_ptr<WorkletUI> ui(new WorkletUI());
  ui->environment_ = runtime.worklet_environment();
  ui->engine_ = qp::JSEngine::Create(runtime.task_runners().ui);
  if (!ui->engine_) return nullptr;
  ui->engine_->EndRunaways();  // All windows wait for this thread.
  qp::IsolateData& data = ui->data();
  data.runtime = runtime.GetWeakPtr();
  data.worklets = std::make_shared<WorkletBridge>(data, ui->environment_, /*is_ui=*/true);
  // Sets the global _frameTimestamp, to undefined without a time. The callback holds the isolate's
  // data by reference, so it may not be called after that has gone.
  ui->events_ = std::make_unique<WorkletUIData>([&data](std::optional<double> milliseconds) {
    if (!data.runs_scripts()) return;
    const qp::ScriptScope scope(data);
    v8::Local<v8::Value> value = v8::Undefined(data.isolate());
    if (milliseconds) value = v8::Number::New(data.isolate(), *milliseconds);
    std::ignore = data.context()->Global()->Set(
        data.context(), qp::FromUtf8(data.isolate(), "_frameTimestamp"), value);
  });
  // Raw pointers that the destructor clears. They are set before the globals, so the bridge can
  // already give this WorkletUI while SetupWorkletGlobals runs.
  ui->environment_->events = ui->events_.get();
  ui->environment_->ui = ui.get();
  const qp::ScriptScope scope(data);
  SetupWorkletGlobals(*ui);
  data.isolate()->SetPromiseRejectCallback(OnPromiseRejected);
  return ui;
}

WorkletUI::~WorkletUI() {
  if (!environment_) return;
  // Tasks that are still waiting hold the environment, not this object; with null here they return
  // without doing anything.
  environment_->events = nullptr;
  environment_->ui = nullptr;
}

v8::Local<v8::Value> WorkletUI::ClosureOf(const FrozenObject& worklet) {
  // Made once and kept with the worklet: a closure made for each run would lose what an earlier
  // run has set on jsThis, as GetValue makes new copies for worklets.
  if (!worklet.closure) {
    const auto closure = v8::Object::New(data().isolate());
    for (const auto& [name, value] : worklet.properties) {
      const std::string text = name.Utf8();
      if (text != "_closure" && text != "__location") continue;
      std::ignore = closure->Set(bridge().context(), bridge().Text(text), bridge().GetValue(value));
    }
    worklet.closure = bridge().Keep(closure);
  }
  return Kept(worklet.closure).Get();
}

v8::Local<v8::Value> WorkletUI::GetWorkletFunction(const ShareableValue& worklet) {
  const FrozenObject& object = *worklet.As<base::RefPtr<const FrozenObject>>();
  const ShareableValue* hash = object.Find("__workletHash");
  const bool has_hash = hash && hash->type == ValueType::kNumber;
  // With a hash, all copies of one worklet share a function, which is compiled once. Without one
  // it is kept with this copy alone. The reference lets the code below fill whichever place
  // applies.
  binding::ScriptFunctionPtr& function =
      has_hash ? functions_[base::SaturatedCast<int64_t>(hash->As<double>())] : object.function;
  if (!function) {
    const auto text = [&](const char* name) {
      const ShareableValue* value = object.Find(name);
      return value && value->type == ValueType::kString ? value->As<std::string>() : std::string();
    };
    // The brackets make it an expression: function f() {} alone would be a declaration and give
    // undefined. Without asString this is (), a syntax error that is reported like any other.
    const std::string source = std::string("(").append(text("asString")).append(")");
    v8::ScriptOrigin origin = qp::OriginNamed(data().isolate(), bridge().Text(text("__location")));
    v8::Local<v8::Script> script;
    v8::Local<v8::Value> result = v8::Undefined(data().isolate());
    const v8::TryCatch try_catch(data().isolate());
    if (!v8::Script::Compile(bridge().context(), bridge().Text(source), &origin).ToLocal(&script) ||
        !script->Run(bridge().context()).ToLocal(&result)) {
      // Nothing is kept after a termination, so the next call compiles again.
      if (try_catch.HasTerminated()) return v8::Undefined(data().isolate());
      // Once: its function does nothing from now on.
      Report(try_catch.Exception(), try_catch.Message());
      result = v8::Undefined(data().isolate());
    }
    // After an error it is undefined that is kept; Call sees that it isn't a function and skips
    // it.
    function = bridge().Keep(result);
  }
  return Kept(function).Get();
}

v8::MaybeLocal<v8::Value> WorkletUI::Call(const ShareableValue& worklet,
                                          v8::Local<v8::Value> receiver,
                                          std::span<v8::Local<v8::Value>> arguments) {
  v8::EscapableHandleScope scope(data().isolate());
  const v8::Local<v8::Context> context = bridge().context();
  const v8::Local<v8::Value> function = GetWorkletFunction(worklet);
  if (!function->IsFunction() || !data().runs_scripts()) {
    return scope.Escape(v8::Undefined(data().isolate()).As<v8::Value>());
  }
  const v8::Local<v8::Object> global = context->Global();
  const v8::Local<v8::String> js_this = bridge().Text("jsThis");
  v8::Local<v8::Value> before;
  // Worklets may call each other. If A calls B, jsThis goes from A's closure to B's and back, so A
  // still finds its own after the call.
  if (!global->Get(context, js_this).ToLocal(&before)) before = v8::Undefined(data().isolate());
  std::ignore =
      global->Set(context, js_this, ClosureOf(*worklet.As<base::RefPtr<const FrozenObject>>()));

  // The error waits until "jsThis" is back, or it would be lost.
  v8::TryCatch try_catch(data().isolate());
  const v8::MaybeLocal<v8::Value> result = function.As<v8::Function>()->Call(
      context, receiver, static_cast<int>(arguments.size()), arguments.data());
  if (try_catch.HasTerminated()) {
    // "jsThis" may hold a page, but can't be set before the scripts around this one have ended,
    // too.
    environment_->task_runners.ui->PostTask([environment = environment_] {
      WorkletUI* ui = environment->ui;
      if (!ui || !ui->data().runs_scripts()) return;
      const qp::ScriptScope scope(ui->data());
      std::ignore =
          ui->bridge().context()->Global()->Set(ui->bridge().context(), ui->bridge().Text("jsThis"),
                                                v8::Object::New(ui->data().isolate()));
    });
    return {};
  }
  std::ignore = global->Set(context, js_this, before);
  if (try_catch.HasCaught()) {
    Report(try_catch.Exception(), try_catch.Message());
    // A worklet around this one can catch it; the task of CreateHostFuncionFromWorklet drops it.
    try_catch.ReThrow();
  }
  v8::Local<v8::Value> value;
  if (!result.ToLocal(&value)) return {};
  return scope.Escape(value);
}

void WorkletUI::SetConsole(v8::Local<v8::Value> console) {
  has_console_ = true;
  std::ignore =
      bridge().context()->Global()->Set(bridge().context(), bridge().Text("console"), console);
}

// Through the worklets' console; V8's own would swallow it.
void WorkletUI::Report(v8::Local<v8::Value> exception, v8::Local<v8::Message> message) {
  const v8::Local<v8::Context> context = bridge().context();
  const std::string text =
      "Javascript worklet error\n" + qp::DescribeException(context, exception, message);
  // A console that throws must not replace the error which is being reported, so its own is
  // dropped.
  const v8::TryCatch ignore(data().isolate());
  v8::Local<v8::Value> console, error;
  if (has_console_ && context->Global()->Get(context, bridge().Text("console")).ToLocal(&console) &&
      console->IsObject() &&
      console.As<v8::Object>()->Get(context, bridge().Text("error")).ToLocal(&error) &&
      error->IsFunction()) {
    v8::Local<v8::Value> argument = bridge().Text(text);
    // Put back rather than cleared: if the console's function leads to another Report, the inner
    // one mustn't end the state that the outer one still needs.
    const bool was_reporting = std::exchange(is_reporting_, true);
    std::ignore = error.As<v8::Function>()->Call(context, console, 1, &argument);
    is_reporting_ = was_reporting;
  } else {
    css::TellDeveloper(css::DeveloperLogLevel::kError, text);
  }
}

// Whoever handles a promise does so before the next task; what nobody handles is an error.
void WorkletUI::OnPromiseRejected(v8::PromiseRejectMessage rejection) {
  // A handler that is added later brings another event; it needs no answer, as the task asks
  // HasHandler itself.
  if (rejection.GetEvent() != v8::kPromiseRejectWithNoHandler) return;
  const qp::IsolateData* data = qp::IsolateData::Of(rejection.GetPromise()->GetIsolate());
  if (!data || !data->worklets) return;
  const auto& environment = data->worklets->environment();
  // A console that rejects would hear of itself for ever.
  if (!environment->ui || environment->ui->is_reporting_) return;
  // Keep holds the promise until the task runs, even if no script does.
  environment->task_runners.ui->PostTask(
      [environment, promise = data->worklets->Keep(rejection.GetPromise())] {
        WorkletUI* ui = environment->ui;
        if (!ui || !ui->data().runs_scripts()) return;
        const qp::ScriptScope scope(ui->data());
        const auto rejected = Kept(promise).Get().As<v8::Promise>();
        if (rejected->HasHandler()) return;
        const v8::Local<v8::Value> error = rejected->Result();
        ui->Report(error, v8::Exception::CreateMessage(ui->data().isolate(), error));
      });
}

void WorkletUI::CallValueSetter(MutableValue& target, v8::Local<v8::Value> value,
                                bool already_set) {
  // Does nothing as long as there is no worklet to call.
  if (!core_function || core_function->type != ValueType::kWorkletFunction) return;
  v8::Local<v8::Value> arguments[] = {value, v8::Boolean::New(data().isolate(), already_set)};
  // The target is the receiver, so the worklet sees it as this. An exception isn't caught here and
  // stays with the caller.
  std::ignore = Call(*core_function, bridge().ObjectOf(target), arguments);
}

}  // namespace tarnwell
