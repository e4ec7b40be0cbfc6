#pragma once

#include <functional>
#include <vector>

#include "tarnwell/shadow/context.h"

namespace tarnwell::binding {

// One page of a mini-app.
class PageContext final : public ContextBinding {
 public:
  explicit PageContext(ScriptCall& call);
  ~PageContext() override;

  static const ScriptClass kClass;
  const ScriptClass* script_class() const override { return &kClass; }

  // Has the window show it, once the host wants it to.
  void StartRender(base::Closure on_rendered) override;
  void ShowNewRoots() override;
  int64_t GetContextId() const override { return id_; }

  void AttachCustomRoute(ScriptCall& call);
  void UpdateRouteConfig(const UnreadArgument& options);
  void SetNavigateBackInterception(const std::optional<bool>& intercept);

  bool is_tab = false;

 private:
  enum class State : uint8_t { kNew, kStarted, kPushed };

  PushedPage Page() const;
  // The framework learns of the page first.
  void TellWhenPushed(std::function<void(Window&)> call);

  const int32_t id_;
  State state_ = State::kNew;
  uint32_t number_ = 0;  // Of the router, once it is pushed.
  PageRouteConfig route_config_;
  std::vector<std::function<void(Window&)>> after_push_;
};

}  // namespace tarnwell::binding
