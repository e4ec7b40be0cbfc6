/*
 * Follows an event from the framework's handler to the script function registered for it. The
 * function is registered through the event's script member, then `wire` fills the handlers, and
 * these are called with the widget of the element as peer. What arrived is checked after the
 * page's tasks have run.
 */
#include "tarnwell/shadow/components/element_event.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "tarnwell/shadow/shadow_node.h"
#include "tarnwell/shadow/tests/script_call_double.h"
#include "tarnwell/widgets/tests/widget_document.h"

namespace tarnwell::binding {
namespace {

class Field final : public ShadowNode {
 public:
  explicit Field(ShadowTree& tree) : ShadowNode(tree, ShadowNodeType::kInput) {}

  // The element sees the event first and passes on the text without the cursor.
  void TellText(const std::string& text, uint32_t cursor) {
    told = text + " " + std::to_string(cursor);
    on_focus->Call({text});
  }

  ScriptFunctionPtr on_focus, on_blur;
  std::string told;
};

struct Handlers {
  void (*focus)(Peer, Utf8, uint32_t) = nullptr;
  void (*blur)(Peer, Utf8, uint32_t) = nullptr;
  OnPeerBool confirm = nullptr;
};

// onFocus goes through TellText, the others straight to their function. onConfirm shares on_focus
// with onFocus, so one registration makes both of them heard.
constexpr ElementEvent<Field, Handlers> kEvents[] = {
    EVENT(Field, "onFocus", "OnFocus expects 1 parameters", on_focus, focus, TellText),
    EVENT(Field, "onBlur", "OnBlur expects 1 parameters", on_blur, blur, on_blur),
    EVENT(Field, "onConfirm", "OnConfirm expects 1 parameters", on_focus, confirm, on_focus),
};

struct Listener final : ScriptFunction {
  void Call(std::initializer_list<PlainJSValue> arguments, This) const override {
    heard.emplace_back(arguments);
  }
  std::optional<PlainJSValue> CallForValue(std::initializer_list<PlainJSValue>,
                                           This) const override {
    return std::nullopt;
  }
  mutable std::vector<std::vector<PlainJSValue>> heard;
};

TEST(ElementEvent, ReachesTheFunctionThatWasRegistered) {
  WidgetDocument page;
  const auto field = base::MakeRefCounted<Field>(page.tree());
  const auto listener = base::MakeRefCounted<Listener>();
  ScriptCallDouble call(field.get(), {PlainJSValue()});
  call.function = listener;
  kEvents[0].script.call(call);
  page.root().AppendChild(*field);
  // Gives the field the widget that serves as peer below.
  page.Update();

  Handlers handlers;
  for (const auto& event : kEvents) event.wire(*field, handlers);
  ASSERT_TRUE(handlers.focus && handlers.confirm);
  EXPECT_FALSE(handlers.blur);  // Nobody listens: the framework needn't tell.

  Widget* peer = field->widgets().head();
  {
    std::string lent = "text";
    handlers.focus(peer, lent, 7);
    // The text is lent for the call alone. It changes before the tasks run, so the event must have
    // kept its own copy.
    lent = "gone";
  }
  handlers.confirm(peer, true);
  page.RunTasks();
  EXPECT_EQ(field->told, "text 7");
  ASSERT_EQ(listener->heard.size(), 2u);
  EXPECT_EQ(*listener->heard[0][0].As<std::string>(), "text");
  EXPECT_TRUE(*listener->heard[1][0].As<bool>());
}

}  // namespace
}  // namespace tarnwell::binding
