#include <node.h>

#include <memory>
#include <string>
#include <string_view>

#include "tarnwell/base/host_thread_wait.h"
#include "tarnwell/base/thread.h"
#include "tarnwell/jsbinding/isolate_data.h"
#include "tarnwell/jsbinding/js_engine.h"
#include "tarnwell/jsbinding/value_conversion.h"
#include "tarnwell/renderer/exports.h"
#include "tarnwell/runtime/runtime.h"
#include "tarnwell/runtime/runtime_holder.h"
#include "tarnwell/shadow/scheduler.h"
#include "tarnwell/shadow/shadow_node.h"
#include "tarnwell/shadow/shadow_node_binding.h"
#include "tarnwell/shadow/shadow_tree.h"
#include "tarnwell/style/style_sink.h"

// An add-on for tests: the renderer's scripts without windows.
namespace tarnwell {
namespace {

using binding::PlainJSValue;

// Answers what it was given.
class TestElement final : public ShadowNode {
 public:
  explicit TestElement(ShadowTree& tree) : ShadowNode(tree, ShadowNodeType::kDefault) {
    SetScriptClass(kClass);
  }

  static const binding::ScriptClass kClass;

  bool KnowsAttribute(std::string_view /*name*/) const override { return true; }

  binding::JSArguments attributes;

 private:
  void HandleSetAttributes(const binding::JSArguments& changes) override { attributes = changes; }
};

constexpr binding::ScriptMember kMembers[] = {
    binding::Accessor<[](TestElement& self) { return PlainJSValue(self.attributes); }>("given"),
    binding::Accessor<[](TestElement& self) {
      return self.attributes.empty() ? 0 : self.attributes[0].second.ToNumber();
    }>("givenNumber"),
};
const binding::ScriptClass TestElement::kClass{"TestElement", {binding::kNodeMembers, kMembers}};

// Nobody sees the page.
struct NoUpdates final : SchedulerDelegate {
  void ScheduleUpdate() override {}
  void PostUITask(base::Closure) override {}
  void SetSchedulerClient(base::WeakPtr<SchedulerClient>) override {}
  void FlushTasks() override {}
};

void MakeElement(const v8::FunctionCallbackInfo<v8::Value>& info) {
  static StyleSink& sink = *new StyleSink();
  static const auto& tree = *new auto(base::MakeRefCounted<ShadowTree>(
      ShadowTree::Host{.parser = nullptr, .scheduler = std::make_shared<NoUpdates>()}, sink));
  info.GetReturnValue().Set(
      qp::IsolateData::Of(info.GetIsolate())->ObjectOf(*base::MakeRefCounted<TestElement>(*tree)));
}

// Brings up a runtime in which nobody but the framework takes part, runs the scripts in it one
// after the other, and takes it down.
void RunStandalone(const v8::FunctionCallbackInfo<v8::Value>& info) {
  base::Thread ui("ui");
  RuntimeHolder* holder = CreateRuntimeHolder();
  holder->SetUITaskRunner(ui.GetRunner());
  InstallJSEngineFromDart(holder);
  {
    const base::RefPtr<Runtime> runtime = holder->runtime();
    for (int i = 0; i < info.Length(); ++i) {
      const std::string script = qp::ToUtf8(info.GetIsolate(), info[i].As<v8::String>());
      base::HostThreadWait::Run([=] { runtime->engine()->Run(script, "standalone.js"); });
    }
  }
  ShutdownJSEngine(holder);
  DestroyRuntime(holder);
}

}  // namespace
}  // namespace tarnwell

NODE_MODULE_INIT() {
  using tarnwell::qp::IsolateData;
  v8::Isolate* isolate = context->GetIsolate();
  IsolateData::Create(context, /*in_node=*/true);
  node::Environment* environment = node::GetCurrentEnvironment(context);
  tarnwell::qp::JSEngine::SetPlatform(node::GetMultiIsolatePlatform(environment));
  node::AtExit(
      environment,
      [](void* isolate) { IsolateData::Of(static_cast<v8::Isolate*>(isolate))->End(); }, isolate);
  NODE_SET_METHOD(exports, "element", tarnwell::MakeElement);
  NODE_SET_METHOD(exports, "standalone", tarnwell::RunStandalone);
}
