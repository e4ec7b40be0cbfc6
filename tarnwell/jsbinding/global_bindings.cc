/*
 * Fills the global object TarnwellGlobal, through which page scripts reach the native side. It
 * takes the host's object if there is one, puts a new one in front if that refuses additions, and
 * adds the constructors and ready-made instances of the table. The links from the isolate's data
 * to the runtime and the worklets are set first. Failures to set a property are passed over, so
 * one refusal doesn't stop the rest.
 */
#include "tarnwell/jsbinding/global_bindings.h"

#include <tuple>

#include "tarnwell/animation/worklet/binding/worklet_binding.h"
#include "tarnwell/base/build_info.h"
#include "tarnwell/base/logging.h"
#include "tarnwell/jsbinding/value_conversion.h"
#include "tarnwell/runtime/runtime.h"
#include "tarnwell/shadow/context/bar_context.h"
#include "tarnwell/shadow/context/page_context.h"
#include "tarnwell/shadow/gesture_handler_binding.h"
#include "tarnwell/shadow/router_binding.h"
#include "tarnwell/shadow/runtime_binding.h"

namespace tarnwell::qp {

namespace {

using binding::PlainJSValue;
using binding::ScriptClass;

template <typename T>
base::RefPtr<BindingBase> Make(Runtime& runtime) {
  // Takes the constructor with a plain reference if the class has one, and otherwise hands over a
  // weak pointer.
  if constexpr (std::is_constructible_v<T, Runtime&>) {
    return base::MakeRefCounted<T>(runtime);
  } else {
    return base::MakeRefCounted<T>(runtime.GetWeakPtr());
  }
}

// instance_name and make go together: SetupBindings uses the name whenever make is set. A row
// without them yields a constructor alone.
struct GlobalMember {
  const char* constructor_name;
  const ScriptClass& script_class;
  const char* instance_name = nullptr;  // With an instance of it.
  base::RefPtr<BindingBase> (*make)(Runtime&) = nullptr;
};

const GlobalMember kGlobalMembers[] = {
    {"NavigatorBinding", binding::NavigatorBinding::kClass, "navigator",
     &Make<binding::NavigatorBinding>},
    {"PageContext", binding::PageContext::kClass},
    {"TabBarContext", binding::BarContext::kTabBarClass},
    {"AppBarContext", binding::BarContext::kAppBarClass},
    {"RuntimeBinding", binding::RuntimeBinding::kClass, "runtime", &Make<binding::RuntimeBinding>},
    {"WorkletBinding", binding::WorkletBinding::kClass, "workletModule",
     &Make<binding::WorkletBinding>},
    {"GestureHandler", binding::GestureHandlerBinding::kClass, "gestureHandlerModule",
     [](Runtime&) -> base::RefPtr<BindingBase> {
       return base::MakeRefCounted<binding::GestureHandlerBinding>();
     }},
};

}  // namespace

void SetupBindings(Runtime& runtime, IsolateData& data) {
  TARNWELL_LOG(kInfo) << "VzLoad Engine::SetupBindings " << &runtime;
  v8::Isolate* isolate = data.isolate();
  const v8::HandleScope scope(isolate);
  const v8::Local<v8::Context> context = data.context();
  const v8::Context::Scope context_scope(context);
  // Weak, so the isolate's data doesn't keep the runtime alive. V8ScriptCall::runtime locks it for
  // each call that asks.
  data.runtime = runtime.GetWeakPtr();
  data.worklets =
      std::make_shared<WorkletBridge>(data, runtime.worklet_environment(), /*is_ui=*/false);

  const v8::TryCatch ignore(isolate);  // The host may have an object of its own that refuses.
  // Defines an own property without running setters. The result is false if the object refuses or
  // V8 throws.
  const auto set = [&](v8::Local<v8::Object> object, const char* name, v8::Local<v8::Value> value) {
    return object->CreateDataProperty(context, FromUtf8(isolate, name), value).FromMaybe(false);
  };
  set(context->Global(), "_WORKLET", v8::False(isolate));

  v8::Local<v8::Value> existing;
  const auto name = FromUtf8(isolate, "TarnwellGlobal");
  // A getter that throws, or a value that isn't an object, counts as nothing there, and a new
  // object takes its place.
  const bool exists =
      context->Global()->Get(context, name).ToLocal(&existing) && existing->IsObject();
  auto global = exists ? existing.As<v8::Object>() : v8::Object::New(isolate);

  const auto nothing = v8::Function::New(context, [](const auto&) {}).ToLocalChecked();
  // This first property doubles as the test whether the object accepts new ones.
  if (!set(global, "requestGarbageCollectionForTesting", nothing)) {
    // Frozen: ours stands in front of it, and what it has can still be read.
    global = v8::Object::New(isolate);
    // Must precede the final Set of the global, so that scripts find the host's properties behind
    // ours.
    global->SetPrototype(context, existing).Check();
    set(global, "requestGarbageCollectionForTesting", nothing);
  }
  set(global, "userAgent", FromUtf8(isolate, base::kUserAgent));
  set(global, "features",
      ToV8(data, PlainJSValue::Object{{"eventDefaultPrevented", 1}, {"contextOperation", 1}}));
  std::ignore = context->Global()->Set(context, name, global);  // A `var` can't be made anew.

  for (const GlobalMember& member : kGlobalMembers) {
    set(global, member.constructor_name, data.ConstructorOf(member.script_class));
    // The temporary reference lasts to the end of the statement. By then ObjectOf has bound the
    // instance, and the script's object holds a reference of its own.
    if (member.make) set(global, member.instance_name, data.ObjectOf(*member.make(runtime)));
  }

  v8::Local<v8::Value> worklets;
  // Read back, not remembered, since setting it may have failed. Without an object there, the four
  // shared classes are left out.
  if (!global->Get(context, FromUtf8(isolate, "workletModule")).ToLocal(&worklets) ||
      !worklets->IsObject()) {
    return;
  }
  for (const ScriptClass* shared : {&MutableValueBinding::kClass, &RemoteObjectBinding::kClass,
                                    &FrozenObjectBinding::kClass, &HostFunctionBinding::kClass}) {
    set(worklets.As<v8::Object>(), shared->name, data.ConstructorOf(*shared));
  }
}

}  // namespace tarnwell::qp
