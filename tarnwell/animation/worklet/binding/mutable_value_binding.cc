/*
 * Gives script the classes MutableValue and RemoteObject, and runs the watchers that compute one
 * value from others. Values cross between threads as SharedValue, made by the calling thread's
 * WorkletBridge and turned back into script values by the receiving one. Assigning to a value and
 * the result of a watcher's getter both end in CallValueSetter on the UI thread, while the raw
 * accessor writes directly. A watcher is owned by its target value and is started by listeners on
 * its inputs.
 */
#include <cstdint>
#include <utility>

#include "tarnwell/animation/worklet/binding/worklet_bridge.h"
#include "tarnwell/animation/worklet/binding/worklet_functions.h"
#include "tarnwell/animation/worklet/binding/worklet_ids.h"
#include "tarnwell/jsbinding/binding_class.h"
#include "tarnwell/jsbinding/js_call.h"

// The objects "MutableValue" and "RemoteObject", the same for pages and worklets.
namespace tarnwell {

using binding::Accessor;
using binding::Method;
using binding::ScriptCall;
using binding::ScriptMember;

namespace {

void GetValue(MutableValueBinding& self, ScriptCall& call) {
  qp::V8Arguments(call).GetReturnValue().Set(WorkletBridge::Current().GetValue(self.value->Get()));
}

// Stores the value as it is, without CallValueSetter, so a function or an animation isn't
// interpreted here.
void SetRawValue(MutableValueBinding& self, ScriptCall& call) {
  self.value->Set(WorkletBridge::Current().Adapt(qp::V8Arguments(call)[0]));
}

// What becomes of a new value is decided by the core function, on the UI thread. A page reads its
// own value at once.
void SetValue(MutableValueBinding& self, ScriptCall& call) {
  WorkletBridge& bridge = WorkletBridge::Current();
  const v8::Local<v8::Value> value = qp::V8Arguments(call)[0];
  if (bridge.is_ui()) {
    if (bridge.ui()) bridge.ui()->CallValueSetter(*self.value, value, false);
    return;
  }
  const SharedValue shared = bridge.Adapt(value);
  // A function is left for the core function to interpret, so it is never stored early. If 3 is
  // held and the page writes 5, then 5 is stored now and the UI thread is told so; writing 3 again
  // stores nothing here, but the task below still runs.
  const bool already_set =
      !value->IsFunction() && !value->StrictEquals(bridge.GetValue(self.value->Get()));
  if (already_set) self.value->Set(shared);
  const auto& environment = bridge.environment();
  // The task takes the shared form, because a v8::Local belongs to this isolate and to the running
  // call.
  base::TaskRunner::RunNowOrPostTask(
      environment->task_runners.ui, [environment, target = self.value, shared, already_set] {
        WorkletUI* ui = environment->ui;
        // Checked in the task and not before it, as the worklets may have ended while it waited.
        if (!ui || !ui->data().runs_scripts()) return;
        const qp::ScriptScope scope(ui->data());
        const v8::TryCatch reported(ui->data().isolate());
        ui->CallValueSetter(*target, ui->bridge().GetValue(shared), already_set);
      });
}

// Besides script, StartMapper sets this id, on each of a mapper's inputs.
binding::PlainJSValue GetWindowId(MutableValueBinding& self) {
  const std::optional<int32_t> id = self.value->window_id;
  return id ? binding::PlainJSValue(*id) : binding::PlainJSValue::Native();
}

// The kept animation belongs to the UI thread's isolate. On a page nothing is returned, which
// script sees as undefined, and the setter below ignores the write.
void GetAnimation(MutableValueBinding& self, ScriptCall& call) {
  if (WorkletBridge::Current().is_ui()) call.Return(self.value->animation);
}

void SetAnimation(MutableValueBinding& self, ScriptCall& call) {
  const WorkletBridge& bridge = WorkletBridge::Current();
  if (bridge.is_ui()) self.value->animation = bridge.Keep(qp::V8Arguments(call)[0]);
}

// The value becomes what the getter says, whenever an input changes.
void InstallGetter(MutableValueBinding& self, ScriptCall& call) {
  WorkletBridge& bridge = WorkletBridge::Current();
  const auto& arguments = qp::V8Arguments(call);
  auto inputs = bridge.ExtractMutableValues(arguments[1]);
  const auto& environment = bridge.environment();
  NextWorkletId();  // Watchers and mappers are counted together.
  base::TaskRunner::RunNowOrPostTask(environment->task_runners.ui, [environment,
                                                                    target = self.value,
                                                                    getter =
                                                                        bridge.Adapt(arguments[0]),
                                                                    inputs = std::move(inputs)] {
    if (!environment->ui || !environment->ui->data().runs_scripts()) return;
    const qp::ScriptScope scope(environment->ui->data());
    auto watcher = std::make_unique<MutableWatcher>();
    watcher->getter = environment->ui->bridge().Keep(environment->ui->bridge().GetValue(getter));
    // The listener holds the target weakly, or an input would keep alive each value computed from
    // it. Once the target has gone, Lock() gives null and RunWatcher returns.
    for (const auto& input : inputs) {
      watcher->subscriptions.push_back(input->AddListener(
          [environment, weak = target->GetWeakPtr()] { RunWatcher(environment, weak.Lock()); }));
    }
    // Replaces an earlier watcher along with its subscriptions. This may happen while that
    // watcher's getter is still running, which RunWatcher allows for.
    target->watcher = std::move(watcher);
  });
}

// "value" and "_value" read alike and differ only in how they write.
constexpr ScriptMember kMutableMembers[] = {
    Accessor<&GetValue, &SetValue>("value"),
    Accessor<&GetWindowId, [](MutableValueBinding& self,
                              int32_t id) { self.value->window_id = id; }>("_windowId"),
    Accessor<&GetValue, &SetRawValue>("_value"),
    Accessor<&GetAnimation, &SetAnimation>("_animation"),
    Method<&InstallGetter>("installGetter", 2,
                           "Failed to execute installGetter : 2 argument required", 2),
};

}  // namespace

// Atomic, because pages and worklets ask for ids from different threads. The first id is 0.
uint32_t NextWorkletId() {
  static std::atomic<uint32_t> next_id{0};
  return next_id++;
}

// Runs on the UI thread, from a listener on an input. A getter that fails leaves the target's
// value as it was.
void RunWatcher(const std::shared_ptr<WorkletEnvironment>& environment,
                const base::RefPtr<MutableValue>& target) {
  WorkletUI* ui = environment->ui;
  if (!ui || !target || !target->watcher || !ui->data().runs_scripts()) return;
  MutableWatcher* const watcher = target->watcher.get();
  // A getter that writes to one of its own inputs would come back here through the listener; the
  // running mark ends that recursion.
  if (watcher->runs.AreEndless() || watcher->runs.IsRunning()) return;
  watcher->runs.Begin();
  const qp::ScriptScope scope(ui->data());
  const v8::TryCatch reported(ui->data().isolate());
  const binding::ScriptFunctionPtr kept = watcher->getter;  // It may set another in its place.
  const auto& companion = static_cast<const qp::JSCompanion&>(*kept);
  const v8::Local<v8::Value> getter = companion.Get();
  v8::Local<v8::Value> value;
  if (getter->IsFunction() && companion.MayRun() &&
      getter.As<v8::Function>()
          ->Call(ui->bridge().context(), ui->bridge().context()->Global(), 0, nullptr)
          .ToLocal(&value)) {
    ui->CallValueSetter(*target, value, false);
  }
  // Reached after a failed call too, so that each run is closed.
  companion.DidRun();
  // If the getter installed another watcher, this one is already destroyed, so its pointer may be
  // compared but not followed.
  if (target->watcher.get() == watcher) watcher->runs.End();
}

const binding::ScriptClass MutableValueBinding::kClass{
    "MutableValue", {kMutableMembers}, [](ScriptCall& call) -> base::RefPtr<qp::BindingBase> {
      // Called without an argument, the value starts as undefined, which is what V8 answers for an
      // index past the end.
      WorkletBridge& bridge = WorkletBridge::Current();
      auto value = base::MakeRefCounted<MutableValue>(bridge.environment()->task_runners.ui);
      value->Set(bridge.Adapt(qp::V8Arguments(call)[0]));
      return base::MakeRefCounted<MutableValueBinding>(std::move(value));
    }};

// A plain copy for whoever reads it.
const binding::ScriptClass RemoteObjectBinding::kClass{
    "RemoteObject", {}, [](ScriptCall& call) -> base::RefPtr<qp::BindingBase> {
      const SharedValue source = WorkletBridge::Current().Adapt(qp::V8Arguments(call)[0]);
      auto remote = base::MakeRefCounted<ShareableValue>();
      remote->type = ValueType::kRemoteObject;
      const auto* object = std::get_if<base::RefPtr<const FrozenObject>>(&source->value);
      // The frozen object is shared, not copied. Anything else, such as the number 5, gives an
      // empty object.
      remote->value =
          object ? *object : base::RefPtr<const FrozenObject>(base::MakeRefCounted<FrozenObject>());
      remote->has_host_function = source->has_host_function;
      remote->levels = source->levels;
      remote->size = source->size;
      return base::MakeRefCounted<RemoteObjectBinding>(std::move(remote));
    }};

}  // namespace tarnwell
