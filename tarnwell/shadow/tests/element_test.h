/*
 * Puts one element into a page and calls its script members by name, without a JavaScript engine.
 * The constructor creates the element, appends it and runs an update, so a test begins with an
 * element that has been styled.
 */
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "tarnwell/shadow/node_factory.h"
#include "tarnwell/shadow/tests/script_call_double.h"
#include "tarnwell/widgets/tests/widget_document.h"

namespace tarnwell {

// An element of a page, called as scripts do.
class ElementTest : public testing::Test {
 protected:
  ElementTest(std::string_view tag, std::string_view id) : element(Make(tag, id)) {
    page.root().AppendChild(node());
    page.Update();
  }

  // The new element stands in no parent yet. The tag has to be one whose node is a ShadowNode, as
  // the cast isn't checked.
  base::RefPtr<Node> Make(std::string_view tag, std::string_view id) {
    base::RefPtr<Node> made = NodeFactory::Create(base::AtomString::FromUtf8("empty"),
                                                  base::AtomString::FromUtf8(tag), page.tree());
    static_cast<ShadowNode&>(*made).SetId(base::AtomString::FromUtf8(id));
    return made;
  }
  ShadowNode& node() { return static_cast<ShadowNode&>(*element); }

  // An Error as its message.
  std::string Call(std::string_view name, std::vector<binding::PlainJSValue> arguments) {
    return CallOf(node(), name, std::move(arguments));
  }
  // The first member of that name decides. Too few arguments give its message without a call, and
  // an empty string means that the call went through; its result is dropped.
  static std::string CallOf(ShadowNode& node, std::string_view name,
                            std::vector<binding::PlainJSValue> arguments,
                            binding::ScriptFunctionPtr function = nullptr) {
    for (const auto& members : node.script_class()->members) {
      for (const binding::ScriptMember& member : members) {
        if (member.name != name) continue;
        binding::ScriptCallDouble call(&node, std::move(arguments));
        call.function = std::move(function);
        if (call.count() < member.least) return member.message;
        try {
          member.call(call);
        } catch (const binding::ScriptError& error) {
          return error.message;
        }
        return "";
      }
    }
    return "no such member";
  }

  // Declared before `element`, whose initializer already needs the tree.
  WidgetDocument page;
  const base::RefPtr<Node> element;
};

}  // namespace tarnwell
