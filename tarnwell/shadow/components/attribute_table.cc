#include "tarnwell/shadow/components/attribute_table.h"

#include "css/sheet/exports.h"

namespace tarnwell {

namespace internal {

Color ParseColor(const std::string& text) {
  const uint32_t abgr = BOParseColorFromString(text.c_str());
  return Color((abgr & 0xFF00FF00) | (abgr & 0xFF) << 16 | (abgr >> 16 & 0xFF));
}

// Only the boolean false takes it back.
void SetHidden(ShadowNode& node, const binding::PlainJSValue& value) {
  static const ScopedClass kHidden{0,
                                   base::AtomString::FromUtf8("__zt_builtin_component_hidden__")};
  const bool* boolean = value.As<bool>();
  if (boolean && !*boolean) {
    node.RemoveScopedClass(kHidden);
  } else {
    node.AddScopedClass(kHidden);
  }
}

// Nothing takes it back.
void SetListItem(ShadowNode& node, const binding::PlainJSValue&) {
  node.SetFlag(ShadowNodeFlags::kListItem);
}

}  // namespace internal

void HandleSharedAttributes(ShadowNode& node, const binding::JSArguments& attributes) {
  for (const auto& [name, value] : attributes) {
    if (name == "hidden") internal::SetHidden(node, value);
    if (name == "listItem") internal::SetListItem(node, value);
  }
}

}  // namespace tarnwell
