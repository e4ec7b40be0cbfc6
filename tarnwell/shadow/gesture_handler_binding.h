#pragma once

#include "tarnwell/shadow/script_class.h"

namespace tarnwell::binding {

// `TarnwellGlobal.gestureHandlerModule`: attaches gesture handlers to elements. What they hear is
// told to worklets, by the handler's id.
class GestureHandlerBinding final : public qp::BindingBase {
 public:
  static const ScriptClass kClass;
  const ScriptClass* script_class() const override { return &kClass; }
};

}  // namespace tarnwell::binding
