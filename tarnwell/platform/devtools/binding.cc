#include <node.h>
#include <node_api.h>

#include <string>

#include "engine/shell/desktop/desktop_window.h"
#include "tarnwell/base/build_info.h"
#include "tarnwell/base/logging.h"
#include "tarnwell/jsbinding/isolate_data.h"
#include "tarnwell/jsbinding/js_engine.h"
#include "tarnwell/jsbinding/value_conversion.h"
#include "tarnwell/platform/devtools/devtools_shell.h"

// The add-on's entry: gives the host's script two globals.
namespace tarnwell {

namespace {

// In the order that lets nobody wait for a thread that has gone. Nothing else takes anything down.
void End(void* isolate) {
  qp::IsolateData* data = qp::IsolateData::Of(static_cast<v8::Isolate*>(isolate));
  if (!data) return;
  data->StopScripts();
  if (DevtoolsShell* shell = DevtoolsShell::instance(); shell && IsMainThread()) shell->End();
  data->End();
}

// After "exit" Node refuses to run scripts, but its loop still brings what other threads have for
// them.
void StopScriptsOnExit(v8::Local<v8::Context> context) {
  v8::Isolate* isolate = context->GetIsolate();
  const auto stop = [](const v8::FunctionCallbackInfo<v8::Value>& call) {
    if (qp::IsolateData* data = qp::IsolateData::Of(call.GetIsolate())) data->StopScripts();
  };
  // A host may hide it from the pages' scripts, also by a getter that throws.
  const v8::TryCatch hidden(isolate);
  v8::Local<v8::Value> process;
  const auto name = qp::FromUtf8(isolate, "process");
  if (!context->Global()->Get(context, name).ToLocal(&process) || !process->IsObject()) return;
  v8::Local<v8::Value> arguments[] = {qp::FromUtf8(isolate, "exit"),
                                      v8::Function::New(context, stop).ToLocalChecked()};
  node::MakeCallback(isolate, process.As<v8::Object>(), "once", 2, arguments, {0, 0});
}

bool InitTarnwellAddon(napi_env env) {
  // A Worker gets the globals, but can't open windows.
  if (IsMainThread() && !engine::FlutterDesktopInit()) {
    TARNWELL_LOG(kError) << "Check failed: success. failed to init flutter desktop";
    napi_throw_error(env, "-10001", "tarnwell desktop init failed");
    return false;
  }

  v8::Isolate* isolate = v8::Isolate::GetCurrent();
  const v8::HandleScope scope(isolate);
  const v8::Local<v8::Context> context = isolate->GetCurrentContext();
  qp::IsolateData* data = qp::IsolateData::Of(isolate);
  if (!data) {
    data = &qp::IsolateData::Create(context, /*in_node=*/true);
    node::Environment* environment = node::GetCurrentEnvironment(context);
    StopScriptsOnExit(context);
    node::AtExit(environment, End, isolate);
    if (IsMainThread()) {
      qp::JSEngine::SetPlatform(node::GetMultiIsolatePlatform(environment));
    }
  }

  const auto set = [&](const char* name, v8::Local<v8::Value> value) {
    context->Global()->Set(context, qp::FromUtf8(isolate, name), value).Check();
  };
  set("TarnwellShell", data->ConstructorOf(DevtoolsShell::kClass));
  set("TarnwellDebugInfo", qp::ToV8(*data, binding::PlainJSValue::Object{
                                               {"tarnwell_git_rev", base::kTarnwellRevision},
                                               {"flutter_engine_git_rev", base::kEngineRevision},
                                               {"tarnwell_version", base::kVersion}}));
  return true;
}

}  // namespace
}  // namespace tarnwell

NAPI_MODULE_INIT(/* napi_env env, napi_value exports */) {
  // V8 changes with each major version of Node: in another one the process would just end.
  const napi_node_version* node = nullptr;
  napi_get_node_version(env, &node);
  if (node->major != NODE_MAJOR_VERSION) {
    const std::string reason = "tarnwell.node was built for Node " +
                               std::to_string(NODE_MAJOR_VERSION) + " and can't run in Node " +
                               std::to_string(node->major);
    napi_throw_error(env, nullptr, reason.c_str());
    return nullptr;
  }
  return tarnwell::InitTarnwellAddon(env) ? exports : nullptr;
}
