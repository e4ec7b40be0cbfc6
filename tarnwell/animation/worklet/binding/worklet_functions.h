#pragma once

#include <v8.h>

#include <map>
#include <memory>
#include <span>
#include <vector>

#include "tarnwell/animation/worklet/binding/worklet_bridge.h"
#include "tarnwell/animation/worklet/worklet_ui_data.h"
#include "tarnwell/jsbinding/js_engine.h"

namespace tarnwell {

// What a worklet is in the calling isolate: for worklets a function that runs now, for a page one
// that runs on the UI thread later.
v8::Local<v8::Function> FunctionOfWorklet(WorkletBridge& bridge, const SharedValue& worklet);
// What a function of the page is for worklets: one that warns, with "__callAsync".
v8::Local<v8::Function> FunctionOfHost(WorkletBridge& bridge, const SharedValue& function);

// The UI thread's half: the isolate in which worklets run. UI thread.
class WorkletUI {
 public:
  // Null if there can't be worklets.
  static std::unique_ptr<WorkletUI> Create(Runtime& runtime);
  ~WorkletUI();

  qp::JSEngine& engine() { return *engine_; }
  qp::IsolateData& data() { return engine_->data(); }
  WorkletBridge& bridge() { return *data().worklets; }
  WorkletUIData& events() { return *events_; }

  // --- Within a ScriptScope ---

  v8::MaybeLocal<v8::Value> Call(const ShareableValue& worklet, v8::Local<v8::Value> receiver,
                                 std::span<v8::Local<v8::Value>> arguments);
  // Leaves it to the core function what becomes of a new value.
  void CallValueSetter(MutableValue& target, v8::Local<v8::Value> value, bool already_set);
  void SetConsole(v8::Local<v8::Value> console);

  SharedValue core_function;

  // Elements that mappers move, by view tag.
  std::map<uint32_t, base::RefPtr<WidgetManager>> nodes;

 private:
  WorkletUI() = default;

  v8::Local<v8::Value> GetWorkletFunction(const ShareableValue& worklet);
  v8::Local<v8::Value> ClosureOf(const FrozenObject& worklet);
  void Report(v8::Local<v8::Value> exception, v8::Local<v8::Message> message);
  static void OnPromiseRejected(v8::PromiseRejectMessage rejection);

  std::shared_ptr<WorkletEnvironment> environment_;
  std::unique_ptr<qp::JSEngine> engine_;
  std::unique_ptr<WorkletUIData> events_;
  std::map<int64_t, binding::ScriptFunctionPtr> functions_;  // By "__workletHash".
  bool has_console_ = false;
  bool is_reporting_ = false;
};

}  // namespace tarnwell
