#pragma once

#include <atomic>
#include <climits>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <typeinfo>
#include <utility>

#include "tarnwell/base/atom_string.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/shadow/plain_js_value.h"

// What scripts can call: a class is a table of members, a member is a plain typed function.
//
//   void AddClass(ShadowNode& node, const base::AtomString& name, uint32_t scope);
//   constexpr ScriptMember kMembers[] = {
//       Method<&AddClass>("addClass", 2, "addClass requires 2 arguments"),
//       Accessor<&IsConnected>("isConnected"),
//       {"scrollTo"},  // Has a name, but isn't available yet, and says so.
//   };
//
// A member is called when the receiver is of its type and all arguments are there and converted.
// Conversions may run scripts, which may change anything; nothing does while the member runs.
namespace tarnwell {
class Runtime;
}

namespace tarnwell::binding {

// Whatever a script gave to keep, usually a function. Held and dropped on any thread, called on
// that of its scripts. Without a function, or when its owner has gone, a call does nothing.
class ScriptFunction : public base::RefCountedThreadSafe<ScriptFunction> {
 public:
  virtual ~ScriptFunction() = default;

  enum class This : uint8_t { kReceiver, kGlobal };
  virtual void Call(std::initializer_list<PlainJSValue> arguments,
                    This self = This::kReceiver) const = 0;
  // None also if the function has thrown.
  virtual std::optional<PlainJSValue> CallForValue(std::initializer_list<PlainJSValue> arguments,
                                                   This self = This::kReceiver) const = 0;
};
using ScriptFunctionPtr = base::RefPtr<const ScriptFunction>;

// Thrown by members: becomes a plain Error. Without a text the script's own exception is under way.
struct ScriptError {
  std::string message;
};

template <typename T>
constexpr bool kIsOptional = false;
template <typename T>
constexpr bool kIsOptional<std::optional<T>> = true;

enum class ValueKind : uint8_t {
  kNull,    // Or undefined, or not given.
  kNumber,  // Or a Number object.
  kFunction,
  kObject,
  kOther,
};

class ScriptCall;

// An argument that nobody has read: for members that need less of it than a copy of all that it
// leads to, or that keep it for somebody else than the receiver.
struct UnreadArgument {
  ScriptCall* call;
  int index;

  ValueKind Kind() const;
  // A property as scripts read it, which may run some. Null if it throws.
  PlainJSValue operator[](const char* name) const;
  // Whatever it is, for as long as the owner wants it, and no longer than the owner lives.
  ScriptFunctionPtr KeepFor(qp::BindingBase& owner) const;
};

// A dynamic_cast that is quick for the class that it has met last: a script's next call is mostly
// for another object of the same kind.
template <typename T>
T* CastTo(qp::BindingBase* object) {
  static std::atomic<const std::type_info*> known{nullptr};
  if (!object) return nullptr;
  const std::type_info& type = typeid(*object);
  if (known.load(std::memory_order_relaxed) == &type) return static_cast<T*>(object);
  T* result = dynamic_cast<T*>(object);
  if (result) known.store(&type, std::memory_order_relaxed);
  return result;
}

// One call of a member by a script.
class ScriptCall {
 public:
  virtual int count() const = 0;
  virtual ValueKind Kind(int index) const = 0;
  virtual qp::BindingBase* receiver() const = 0;
  virtual Runtime* runtime() const = 0;  // Null once it has gone.

  // Converted as scripts do it; throws ScriptError if that fails.
  virtual void Read(int index, bool& value) = 0;
  virtual void Read(int index, int32_t& value) = 0;
  virtual void Read(int index, uint32_t& value) = 0;
  virtual void Read(int index, int64_t& value) = 0;
  virtual void Read(int index, double& value) = 0;
  virtual void Read(int index, std::string& value) = 0;
  virtual void Read(int index, PlainJSValue& value) = 0;
  virtual PlainJSValue ReadProperty(int index, const char* name) = 0;
  // Those of an object whose names are wanted.
  virtual PlainJSValue::Object ReadProperties(
      int index, const std::function<bool(std::string_view name)>& is_wanted) = 0;
  // Kept by the receiver, or by whatever `new` makes. Null if there is no such argument.
  virtual void Read(int index, ScriptFunctionPtr& value) = 0;
  virtual ScriptFunctionPtr KeepFor(qp::BindingBase& owner, int index) = 0;
  // What scripts have for this object, for as long as somebody has the answer.
  virtual ScriptFunctionPtr Keep(qp::BindingBase& object) = 0;
  virtual void Read(int index, qp::BindingBase*& value) = 0;

  virtual void Return(const PlainJSValue& value) = 0;
  virtual void Return(const ScriptFunctionPtr& value) = 0;  // The kept value itself.

  template <typename T>
  T Argument(int index) {
    if constexpr (kIsOptional<T>) {  // Not given: none.
      if (index >= count()) return std::nullopt;
      return Argument<typename T::value_type>(index);
    } else if constexpr (std::is_pointer_v<T>) {  // Null unless the script gave one of these.
      qp::BindingBase* object = nullptr;
      Read(index, object);
      return CastTo<std::remove_pointer_t<T>>(object);
    } else if constexpr (std::is_same_v<T, base::AtomString>) {
      return base::AtomString::FromUtf8(Argument<std::string>(index));
    } else if constexpr (std::is_same_v<T, UnreadArgument>) {
      return {this, index};
    } else {
      T value{};
      Read(index, value);
      return value;
    }
  }

 protected:
  ~ScriptCall() = default;
};

inline ValueKind UnreadArgument::Kind() const { return call->Kind(index); }
inline PlainJSValue UnreadArgument::operator[](const char* name) const {
  return call->ReadProperty(index, name);
}
inline ScriptFunctionPtr UnreadArgument::KeepFor(qp::BindingBase& owner) const {
  return call->KeepFor(owner, index);
}

// Members that need more than their arguments take the call itself: R (T&, ScriptCall&).
template <auto function, typename Result, typename T, typename... Args>
void Invoke(ScriptCall& call, Result (*)(T&, Args...)) {
  T* self = CastTo<T>(call.receiver());
  if (!self) return;
  const auto apply = [&]() -> Result {
    if constexpr (std::is_same_v<std::tuple<Args...>, std::tuple<ScriptCall&>>) {
      return function(*self, call);
    } else {
      // Braces convert the arguments in their order.
      auto arguments = [&]<int... index>(std::integer_sequence<int, index...>) {
        return std::tuple<T&, std::remove_cvref_t<Args>...>{
            *self, call.Argument<std::remove_cvref_t<Args>>(index)...};
      }
      (std::make_integer_sequence<int, sizeof...(Args)>());
      return std::apply(function, std::move(arguments));
    }
  };
  if constexpr (std::is_void_v<Result>) {
    apply();
  } else {
    call.Return(apply());
  }
}

struct ScriptMember {
  const char* name;
  void (*call)(ScriptCall&) = nullptr;  // Null: "NAME isn't available yet".
  int least = 0, most = INT_MAX;        // Of arguments; else an Error with the message.
  const char* message = nullptr;
  bool is_accessor = false;
  void (*set)(ScriptCall&) = nullptr;
};

// Of a function, or of a lambda without captures.
template <auto function>
constexpr ScriptMember Method(const char* name, int least = 0, const char* message = nullptr,
                              int most = INT_MAX) {
  return {name, [](ScriptCall& call) { Invoke<function>(call, +function); }, least, most, message};
}

template <auto function>
constexpr ScriptMember Accessor(const char* name) {
  ScriptMember member = Method<function>(name);
  member.is_accessor = true;
  return member;
}

// That can be written, too.
template <auto get, auto set>
constexpr ScriptMember Accessor(const char* name) {
  ScriptMember member = Accessor<get>(name);
  member.set = Method<set>(name).call;
  return member;
}

namespace internal {
template <typename T, typename Member>
T ClassOf(Member T::*);
}

// Puts a script's function into a member of the native object:
//   Method<&SetCallback<&Swiper::on_change>>("onChange", 1, "onChange expects 1 parameters")
template <auto member>
void SetCallback(decltype(internal::ClassOf(member))& object, ScriptFunctionPtr callback) {
  object.*member = std::move(callback);
}

struct ScriptClass {
  const char* name;
  std::initializer_list<std::span<const ScriptMember>> members;    // {kNodeMembers, kSwiperMembers}
  base::RefPtr<qp::BindingBase> (*create)(ScriptCall&) = nullptr;  // For `new`.
};

}  // namespace tarnwell::binding
