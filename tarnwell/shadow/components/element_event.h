#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>

#include "tarnwell/css/developer_log.h"
#include "tarnwell/renderer/ffi_types.h"
#include "tarnwell/shadow/script_class.h"
#include "tarnwell/widgets/widget.h"

// What happens to an element, from the framework to the function that a script has registered. An
// event is one row: the member with which scripts register, and the handler that the framework
// gets.
//
//   using Node = InputShadowNode;
//   constexpr ElementEvent<Node, InputHandlers> kEvents[] = {
//       EVENT(Node, "onFocus", "OnFocus expects 1 parameters", on_focus, focus, on_focus),
//   };
//
// `script` of each row stands among the members of the element's class; `wire` of each row is
// called when its widget is made.
namespace tarnwell::binding {

template <class Node, class Handlers>
struct ElementEvent {
  ScriptMember script;                        // Keeps the function.
  void (*wire)(const Node& node, Handlers&);  // Sets a handler, if there is a function.
};

namespace internal {

// A text that the framework lends is gone when the scripts get to it.
template <typename T>
using Kept = std::conditional_t<std::is_same_v<T, Utf8>, std::string, T>;

// Stands where a script took its function away: the widget goes on telling, so that whoever
// registers next is heard.
class Silence final : public ScriptFunction {
  void Call(std::initializer_list<PlainJSValue>, This) const override {}
  std::optional<PlainJSValue> CallForValue(std::initializer_list<PlainJSValue>,
                                           This) const override {
    return std::nullopt;
  }
};

}  // namespace internal

// Keeps a function that the widget hears of when it is made, and never again. Whoever registers it
// later would wait for its calls in vain, and is told so.
template <auto member>
void ListenFromTheStart(decltype(internal::ClassOf(member))& node, std::string_view event,
                        ScriptFunctionPtr function) {
  if (node.IsInflated()) {
    if (function && !(node.*member)) {
      return css::TellDeveloper(
          css::DeveloperLogLevel::kWarning,
          std::string(event) + " counts only if it is registered before the element is shown");
    }
    if (!function && node.*member) function = base::MakeRefCounted<internal::Silence>();
  }
  node.*member = std::move(function);
}

// The way back, as a handler of the framework: with the same values the function that `member`
// keeps is called on the scripts' thread, or `member` itself, a function of the node that does
// more. Nothing happens when the node has gone.
template <auto member, typename... Args>
void Report(Peer peer, Args... args) {
  using Node = decltype(internal::ClassOf(member));
  auto values = std::make_tuple(internal::Kept<Args>(args)...);
  peer->template PostToNode<Node>([values = std::move(values)](Node& node) {
    std::apply(
        [&](const auto&... value) {
          if constexpr (std::is_member_function_pointer_v<decltype(member)>) {
            (node.*member)(value...);
          } else if (node.*member) {
            (node.*member)->Call({PlainJSValue(value)...});
          }
        },
        values);
  });
}

}  // namespace tarnwell::binding

// `function`: where the node keeps what the script gave; `handler`: its place among the framework's
// handlers; `report`: what is called, `function` again or a member function of the node.
#define EVENT(Node, name, message, function, handler, report)                                  \
  {                                                                                            \
    ::tarnwell::binding::Method<[](Node& node, ::tarnwell::binding::ScriptFunctionPtr given) { \
      ::tarnwell::binding::ListenFromTheStart<&Node::function>(node, name, std::move(given));  \
    }>(name, 1, message, 1),                                                                   \
        [](const Node& node, auto& handlers) {                                                 \
          if (node.function) handlers.handler = ::tarnwell::binding::Report<&Node::report>;    \
        }                                                                                      \
  }
