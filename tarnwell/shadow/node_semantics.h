#pragma once

#include <string_view>

#include "tarnwell/shadow/plain_js_value.h"
#include "tarnwell/widgets/semantics_info.h"
#include "tarnwell/widgets/widget_maker.h"

namespace tarnwell {

class ShadowNode;

// What screen readers are told of one element.
class NodeSemantics {
 public:
  explicit NodeSemantics(ShadowNode& node) : node_(node) {}

  static bool KnowsAttribute(std::string_view name) { return name.starts_with("aria"); }
  void HandleAttributes(const binding::JSArguments& attributes);

  void AddStep(WidgetSteps& steps);  // For its node.

 private:
  ShadowNode& node_;
  SemanticsInfo info_;
};

}  // namespace tarnwell
