#pragma once

#include "tarnwell/shadow/plain_js_value.h"
#include "tarnwell/widgets/semantics_info.h"
#include "tarnwell/widgets/widget_maker.h"

namespace tarnwell {

class ShadowNode;

// What screen readers are told of one element.
class NodeSemantics {
 public:
  explicit NodeSemantics(ShadowNode& node) : node_(node) {}

  // Whether there is something for it.
  static bool IsIn(const binding::JSArguments& attributes);
  void HandleAttributes(const binding::JSArguments& attributes);

  void AddStep(WidgetSteps& steps);  // For its node.

 private:
  ShadowNode& node_;
  SemanticsInfo info_;
};

}  // namespace tarnwell
