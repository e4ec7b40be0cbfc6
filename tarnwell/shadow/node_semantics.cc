/*
 * Collects the aria attributes of an element in info_ and passes them on by two paths: a change
 * updates the semantics widget that already stands in the chain, while a rebuild of the chain
 * makes a new one from the stored state. HandleAttributes writes info_ and AddStep copies it, so
 * attributes that come before there is a widget still count.
 */
#include "tarnwell/shadow/node_semantics.h"

#include <algorithm>
#include <string>
#include <string_view>

#include "tarnwell/shadow/shadow_node.h"
#include "tarnwell/shadow/shadow_tree.h"
#include "tarnwell/widgets/semantics.h"

namespace tarnwell {

namespace {

// Null if there is none of this type.
template <typename T>
const T* FindOf(const binding::JSArguments& attributes, std::string_view name) {
  const binding::PlainJSValue* value = binding::Find(attributes, name);
  return value ? value->As<T>() : nullptr;
}

}  // namespace

void NodeSemantics::HandleAttributes(const binding::JSArguments& attributes) {
  uint8_t changed = 0;
  if (const auto* label = FindOf<std::string>(attributes, "ariaLabel")) {
    info_.label = *label;
    changed |= Semantics::kLabel;
    // A label clears hidden unless ariaHidden was set in an earlier call. If both come in this
    // call, the block for ariaHidden runs later and its value wins.
    if (!node_.HasFlag(ShadowNodeFlags::kAriaHiddenSet)) {
      info_.hidden = false;
      changed |= Semantics::kHidden;
    }
  }
  if (const auto* role = FindOf<std::string>(attributes, "ariaRole")) {
    info_.role = *role;
    changed |= Semantics::kRole;
  }
  if (const auto* hidden = FindOf<std::string>(attributes, "ariaHidden")) {
    info_.hidden = *hidden == "true";
    changed |= Semantics::kHidden;
    node_.SetFlag(ShadowNodeFlags::kAriaHiddenSet);
  }
  if (const auto* disabled = FindOf<bool>(attributes, "ariaDisabled")) {
    info_.disabled = *disabled;
    changed |= Semantics::kDisabled;
  }
  if (changed == 0) return;
  node_.ChangeWidgets([info = info_, changed](WidgetManager& chain) {
    if (auto* widget = chain.GetAs<Semantics>(WidgetIdentifier::kSemantics)) {
      widget->Update(info, changed);
    }
  });
}

void NodeSemantics::AddStep(WidgetSteps& steps) {
  if (!node_.HasLayoutNode() || !node_.tree()->accessibility_enabled()) return;
  node_.HandleSemantics(info_);
  // Being hidden or disabled alone adds no widget; HandleSemantics has been told of both by then.
  if (info_.label.empty() && info_.role.empty()) return;
  steps.push_back([info = info_](WidgetManager& chain) {
    chain.Set(WidgetIdentifier::kSemantics, base::MakeRefCounted<Semantics>(chain, info));
  });
}

}  // namespace tarnwell
