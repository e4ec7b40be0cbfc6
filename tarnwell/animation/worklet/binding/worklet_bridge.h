#pragma once

#include <v8.h>

#include <memory>
#include <unordered_map>
#include <vector>

#include "tarnwell/animation/worklet/shared_items/mutable_value.h"
#include "tarnwell/jsbinding/isolate_data.h"
#include "tarnwell/runtime/worklet_events.h"

namespace tarnwell {

// Objects that stand for something shared, in either isolate.
struct FrozenObjectBinding final : qp::BindingBase {  // Behind a frozen copy, or a worklet.
  explicit FrozenObjectBinding(SharedValue value) : value(std::move(value)) {}
  const binding::ScriptClass* script_class() const override { return &kClass; }
  void OnFinalized() override;
  static const binding::ScriptClass kClass;
  const SharedValue value;
};
struct RemoteObjectBinding final : qp::BindingBase {
  explicit RemoteObjectBinding(SharedValue value) : value(std::move(value)) {}
  const binding::ScriptClass* script_class() const override { return &kClass; }
  static const binding::ScriptClass kClass;
  const SharedValue value;
};
struct HostFunctionBinding final : qp::BindingBase {
  explicit HostFunctionBinding(SharedValue value) : value(std::move(value)) {}
  const binding::ScriptClass* script_class() const override { return &kClass; }
  static const binding::ScriptClass kClass;
  const SharedValue value;
};
struct AnimatedRefBinding final : qp::BindingBase {
  explicit AnimatedRefBinding(AnimatedRef ref) : ref(std::move(ref)) {}
  const binding::ScriptClass* script_class() const override { return &kClass; }
  static const binding::ScriptClass kClass;
  const AnimatedRef ref;
};
struct MutableValueBinding final : qp::BindingBase {
  explicit MutableValueBinding(base::RefPtr<MutableValue> value) : value(std::move(value)) {}
  const binding::ScriptClass* script_class() const override { return &kClass; }
  void OnFinalized() override;
  static const binding::ScriptClass kClass;
  const base::RefPtr<MutableValue> value;
};

// Turns values of one isolate into what crosses, and back. Isolate's thread, within a
// ScriptScope. There is one for the pages and one for the worklets, on the UI thread.
class WorkletBridge {
 public:
  WorkletBridge(qp::IsolateData& data, std::shared_ptr<WorkletEnvironment> environment, bool is_ui)
      : data_(data), environment_(std::move(environment)), is_ui_(is_ui) {}

  // That of the calling script; throws ScriptError if there is none.
  static WorkletBridge& Current();
  // The object that stood for this has gone. What it stood for may hold a whole page, so it goes at
  // once.
  static void Forget(const void* native);

  qp::IsolateData& data() const { return data_; }
  const std::shared_ptr<WorkletEnvironment>& environment() const { return environment_; }
  bool is_ui() const { return is_ui_; }
  // Null once there are no worklets any more. UI thread.
  WorkletUI* ui() const { return environment_->ui; }

  // Copies all of it first, then freezes what stays with the page. Throws ScriptError, with the
  // script's exception under way: then the page's objects are as they were. `functions`: gets those
  // of the page that nobody has shared before.
  SharedValue Adapt(v8::Local<v8::Value> value, ScriptFunctions* functions = nullptr);

  // The same copy each time for a page, a new one for worklets.
  v8::Local<v8::Value> GetValue(const SharedValue& value);

  // In the order in which a list of values contains them.
  std::vector<base::RefPtr<MutableValue>> ExtractMutableValues(v8::Local<v8::Value> list);

  v8::Local<v8::Value> ObjectOf(MutableValue& value);
  binding::ScriptFunctionPtr Keep(v8::Local<v8::Value> value) const;

  // An own property; undefined if there is none.
  v8::Local<v8::Value> OwnProperty(v8::Local<v8::Object> object, const char* name) const;
  v8::Local<v8::String> Text(std::string_view text) const;
  v8::Local<v8::Context> context() const { return data_.context(); }

 private:
  struct Adapter;
  struct Converter;

  // What scripts get again, as long as they hold it.
  template <typename T>
  struct Entry {
    base::RefPtr<T> native;
    v8::Global<v8::Value> object;  // Weak.
  };
  template <typename T>
  using Table = std::unordered_map<const void*, Entry<T>>;
  template <typename T>
  void Remember(Table<T>& table, T& native, v8::Local<v8::Value> object);
  template <typename T, typename Function>
  v8::Local<v8::Value> Recall(Table<T>& table, T& native, Function&& make);

  void Mark(v8::Local<v8::Object> object, const SharedValue& value);

  qp::IsolateData& data_;
  const std::shared_ptr<WorkletEnvironment> environment_;
  const bool is_ui_;
  Table<const ShareableValue> copies_;
  Table<MutableValue> mutable_values_;
};

}  // namespace tarnwell
