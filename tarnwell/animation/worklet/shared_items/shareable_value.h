#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "tarnwell/base/atom_string.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/renderer/window.h"
#include "tarnwell/shadow/script_class.h"

// What crosses between a page's scripts and the worklets on the UI thread: values without any tie
// to a JavaScript engine, which nobody changes any more. Any thread.
namespace tarnwell {

class MutableValue;
struct FrozenObject;
struct HostFunction;

enum class ValueType : uint8_t {
  kNull,
  kUndefined,
  kBoolean,
  kNumber,
  kString,
  kArray,
  kObject,
  kMutableValue,
  kHostFunction,
  kWorkletFunction,
  kRemoteObject,
  kAnimatedRef,
};

// An element, for the UI thread.
struct AnimatedRef {
  uint32_t view_tag;
  WindowRef window;
};

struct ShareableValue;
using SharedValue = base::RefPtr<const ShareableValue>;

struct ShareableValue : base::RefCountedThreadSafe<ShareableValue> {
  ValueType type = ValueType::kUndefined;
  std::variant<std::monostate, bool, double, std::string, std::vector<SharedValue>,
               base::RefPtr<const FrozenObject>, base::RefPtr<const HostFunction>,
               base::RefPtr<MutableValue>, AnimatedRef>
      value{};
  bool has_host_function = false;  // Is or contains one.
  int levels = 0;                  // Of lists and objects; 0: neither.
  static constexpr uint32_t kMaxSize = 1 << 28;
  // Bytes, with all that it leads to. What occurs twice counts twice, so there is an end to it.
  uint32_t size = sizeof(ShareableValue);

  template <typename T>
  const T& As() const {
    return std::get<T>(value);
  }
};

// A plain object, or a worklet with its text and what it has captured.
struct FrozenObject : base::RefCountedThreadSafe<FrozenObject> {
  std::vector<std::pair<base::AtomString, SharedValue>> properties;  // In their order.

  const ShareableValue* Find(std::string_view name) const;

  // Of a worklet, kept by the UI thread: what "jsThis" is while it runs, and its function if it has
  // no hash to share one by.
  mutable binding::ScriptFunctionPtr closure, function;
};

// A function of the page. It runs there and nowhere else.
struct HostFunction : base::RefCountedThreadSafe<HostFunction> {
  std::string name;
  binding::ScriptFunctionPtr function;
};
using ScriptFunctions = std::vector<binding::ScriptFunctionPtr>;

}  // namespace tarnwell
