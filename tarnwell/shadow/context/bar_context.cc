/*
 * Implements app bars and tab bars with one class, where bar_ tells them apart and also picks the
 * script class. StartRender lets the document start rendering and then hands the bar's content to
 * the window. ShowNewRoots hands over new content in the same way once the document is shown. Both
 * go through Attachment, which packs the content into a closure.
 */
#include "tarnwell/shadow/context/bar_context.h"

#include <utility>

#include "tarnwell/base/logging.h"
#include "tarnwell/renderer/router.h"

namespace tarnwell::binding {

BarContext::BarContext(Window::Bar bar, ScriptCall& call)
    : ContextBinding(bar == Window::Bar::kApp ? Kind::kAppBar : Kind::kTabBar, call),
      bar_(bar),
      id_(call.Argument<int64_t>(0)) {
  // The name depends on bar_, which is set by the time the constructor's body runs.
  TARNWELL_LOG(kInfo) << "[Tarnwell.Critical] new " << script_class()->name << " " << id_;
}

BarContext::~BarContext() {
  TARNWELL_LOG(kInfo) << "[Tarnwell.Critical] delete " << script_class()->name << " " << id_;
}

base::Closure BarContext::Attachment(base::Closure on_attached) {
  PushedPage content{};
  content.id = static_cast<int32_t>(id_);
  document().FillPage(content);
  content.on_attached = std::move(on_attached);
  // The closure carries copies of all it needs and doesn't refer to the context, so it can run
  // after the context has gone.
  return [window = window(), bar = bar_, content = std::move(content)] {
    window.RunInIsolate([=](Window& window) { window.AttachBar(bar, content); });
  };
}

void BarContext::StartRender(base::Closure on_rendered) {
  document().StartRender(
      [this, on_rendered = std::move(on_rendered)] { Attachment(on_rendered)(); });
}

void BarContext::ShowNewRoots() { document().RunWhenShown(Attachment(nullptr)); }

namespace {

constexpr ScriptMember kBarMembers[] = {
    Accessor<[](BarContext& self) { return self.GetContextId(); }>("id")};

// One instance for each kind of bar, because the script class takes a function that gets nothing
// but the call.
template <Window::Bar bar>
base::RefPtr<qp::BindingBase> Create(ScriptCall& call) {
  return base::MakeRefCounted<BarContext>(bar, call);
}

}  // namespace

const ScriptClass BarContext::kAppBarClass{
    "AppBarContext", {kContextMembers, kBarMembers}, &Create<Window::Bar::kApp>};
const ScriptClass BarContext::kTabBarClass{
    "TabBarContext", {kContextMembers, kBarMembers}, &Create<Window::Bar::kTab>};

}  // namespace tarnwell::binding
