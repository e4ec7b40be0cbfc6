#pragma once

#include "tarnwell/base/weak_ptr.h"
#include "tarnwell/shadow/script_class.h"

namespace tarnwell::binding {

// `TarnwellGlobal.navigator`: the page's scripts tell which page is to be shown.
class NavigatorBinding final : public qp::BindingBase {
 public:
  explicit NavigatorBinding(base::WeakPtr<Runtime> runtime) : runtime_(std::move(runtime)) {}

  static const ScriptClass kClass;
  const ScriptClass* script_class() const override { return &kClass; }

  const base::WeakPtr<Runtime>& runtime() const { return runtime_; }

 private:
  const base::WeakPtr<Runtime> runtime_;
};

}  // namespace tarnwell::binding
