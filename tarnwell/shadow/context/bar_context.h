#pragma once

#include "tarnwell/shadow/context.h"

namespace tarnwell::binding {

// What stands above or below the pages of a window: an app bar or a tab bar.
class BarContext final : public ContextBinding {
 public:
  BarContext(Window::Bar bar, ScriptCall& call);
  ~BarContext() override;

  static const ScriptClass kAppBarClass, kTabBarClass;
  const ScriptClass* script_class() const override {
    return bar_ == Window::Bar::kApp ? &kAppBarClass : &kTabBarClass;
  }

  void StartRender(base::Closure on_rendered) override;
  void ShowNewRoots() override;
  int64_t GetContextId() const override { return id_; }

 private:
  // Hands it to the window.
  base::Closure Attachment(base::Closure on_attached);

  const Window::Bar bar_;
  const int64_t id_;
};

}  // namespace tarnwell::binding
