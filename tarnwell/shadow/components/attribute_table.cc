#include "tarnwell/shadow/components/attribute_table.h"

namespace tarnwell {

namespace internal {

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
