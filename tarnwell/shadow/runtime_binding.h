/*
 * Links scripts and the runtime in both directions. The runtime reports events through the
 * ScriptEvents overrides, which pass them to script functions kept by kind, and scripts reach the
 * native side through the members of kClass. Values that scripts hand over stay here under a
 * number until they are removed.
 */
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <unordered_map>
#include <utility>

#include "tarnwell/base/weak_ptr.h"
#include "tarnwell/runtime/script_events.h"
#include "tarnwell/shadow/script_class.h"

namespace tarnwell {
class ShadowNode;
}

namespace tarnwell::binding {

// The functions that a script registers for all of its pages.
enum class RuntimeCallback : uint8_t {
  kTouch,
  kMouse,
  kTransition,
  kAnimation,
  kTriggerEvent,
  kPerformance,
  kFontFace,
  kNavigateBackIntercept,
};

// `TarnwellGlobal.runtime`: what scripts tell the runtime, and hear from it.
class RuntimeBinding final : public qp::BindingBase, public ScriptEvents {
 public:
  explicit RuntimeBinding(Runtime& runtime);
  ~RuntimeBinding() override;

  static const ScriptClass kClass;
  const ScriptClass* script_class() const override { return &kClass; }

  // Also for elements and animations.
  void Call(RuntimeCallback callback, std::initializer_list<PlainJSValue> arguments) const;
  void SetCallback(RuntimeCallback callback, ScriptFunctionPtr function) {
    callbacks_[static_cast<size_t>(callback)] = std::move(function);
  }

  const base::WeakPtr<Runtime>& runtime() const { return runtime_; }

  // Values that scripts keep by number.
  uint32_t AddValue(ScriptFunctionPtr value);
  // An id that is unknown or was removed before changes nothing.
  void RemoveValue(uint32_t id) { values_.erase(id); }
  ScriptFunctionPtr GetValue(uint32_t id) const;

  // --- ScriptEvents ---

  void OnTouch(const OwnedTouchEvent& event) override;
  void OnMouse(const OwnedMouseEvent& event) override;
  void OnTimings(int32_t page_id, const std::array<double, 5>& times) override;
  void OnNavigateBackIntercept(int32_t value) override;
  void OnFontFace(int32_t first, int32_t second) override;
  void OnTransition(const AnimationEvent& event) override;
  void OnAnimation(const AnimationEvent& event) override;

 private:
  // Weak, since the runtime may go first: lock it for each use and check the result.
  const base::WeakPtr<Runtime> runtime_;
  // Indexed by the value of RuntimeCallback, from kTouch at 0 to kNavigateBackIntercept at 7. A
  // further enumerator needs a larger array, or its index would lie past the end.
  std::array<ScriptFunctionPtr, 8> callbacks_;
  uint32_t next_value_ = 0;
  std::unordered_map<uint32_t, ScriptFunctionPtr> values_;
};

}  // namespace tarnwell::binding
