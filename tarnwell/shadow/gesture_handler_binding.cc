#include "tarnwell/shadow/gesture_handler_binding.h"

#include <string>
#include <vector>

#include "tarnwell/shadow/shadow_node.h"

namespace tarnwell::binding {

namespace {

// Tags are texts: 1 and "1" are the same.
std::vector<std::string> SimultaneousHandlersOf(const PlainJSValue& configuration) {
  std::vector<std::string> tags;
  if (const auto* list = configuration["simultaneousHandlers"].As<PlainJSValue::Array>()) {
    for (const PlainJSValue& tag : *list) tags.push_back(tag.ToText());
  }
  return tags;
}

GestureHandlerInfo InfoOf(uint32_t id, uint32_t type, const PlainJSValue& configuration) {
  GestureHandlerInfo info{static_cast<GestureType>(type), configuration["tag"].ToText(),
                          SimultaneousHandlersOf(configuration)};
  if (info.tag.empty()) info.tag = std::to_string(id);
  return info;
}

void Attach(GestureHandlerBinding&, uint32_t id, uint32_t type, const PlainJSValue& configuration,
            ShadowNode* element) {
  if (element) element->gestures().Attach(id, InfoOf(id, type, configuration));
}

// To what the element does with fingers by itself.
void AttachNative(GestureHandlerBinding&, uint32_t id, uint32_t type,
                  const PlainJSValue& configuration, ShadowNode* element) {
  if (element) element->AttachNativeGestureHandler(id, InfoOf(id, type, configuration));
}

void Update(GestureHandlerBinding&, uint32_t id, ShadowNode* element,
            const PlainJSValue& configuration) {
  if (element) {
    element->gestures().SetSimultaneousHandlers(id, SimultaneousHandlersOf(configuration));
  }
}

constexpr char kAttachNeeds[] = "attachGestureHandler expects 4 argument";
constexpr char kAttachNativeNeeds[] = "attachNativeViewGestureHandler expects 4 argument";

constexpr ScriptMember kMembers[] = {
    Method<&Attach>("attachGestureHandler", 4, kAttachNeeds, 4),
    Method<&AttachNative>("attachNativeViewGestureHandler", 4, kAttachNativeNeeds, 4),
    Method<&Update>("updateGestureHandler"),
    // Handlers go with their element.
    Method<[](GestureHandlerBinding&) {}>("dropGestureHandler"),
    Method<&AttachNative>("proxyScrollViewGestureHandler", 4, kAttachNativeNeeds, 4),
};

}  // namespace

const ScriptClass GestureHandlerBinding::kClass{
    "GestureHandler", {kMembers}, [](ScriptCall&) -> base::RefPtr<qp::BindingBase> {
      return base::MakeRefCounted<GestureHandlerBinding>();
    }};

}  // namespace tarnwell::binding
