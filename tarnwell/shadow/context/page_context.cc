/*
 * Takes a page from its creation to the router and keeps it up to date there. The state moves from
 * kNew over kStarted to kPushed: StartRender begins this, and the push itself happens in the
 * callback of the document's own StartRender. Settings made before the push stay in fields that
 * the push takes along, while calls meant for the window wait in after_push_ and are sent on right
 * after it. The destructor tells the router to forget the page, whatever state it has reached.
 */
#include "tarnwell/shadow/context/page_context.h"

#include <string>
#include <utility>

#include "tarnwell/base/logging.h"
#include "tarnwell/css/css_color.h"
#include "tarnwell/renderer/router.h"
#include "tarnwell/runtime/runtime.h"

namespace tarnwell::binding {

PageContext::PageContext(ScriptCall& call)
    : ContextBinding(Kind::kPage, call), id_(call.Argument<int32_t>(0)) {
  TARNWELL_LOG(kInfo) << "[Tarnwell.Critical] new PageContext " << id_;
}

PageContext::~PageContext() {
  TARNWELL_LOG(kInfo) << "[Tarnwell.Critical] delete PageContext " << id_;
  // Also one that never started: touches would wait for it.
  if (const auto runtime = this->runtime().Lock()) {
    // A page that was never pushed still has 0 as its number.
    runtime->router().ForgetPage(id_, window_id(), number_);
  }
}

void PageContext::StartRender(base::Closure on_rendered) {
  // A second call does nothing, and its callback is dropped.
  if (state_ != State::kNew) return;
  state_ = State::kStarted;
  document().StartRender([this, on_rendered = std::move(on_rendered)] {
    const auto runtime = this->runtime().Lock();
    // Without a runtime the page stays in kStarted, so calls that wait in after_push_ are not
    // sent.
    if (!runtime) return;
    PushedPage page = Page();
    page.on_attached = on_rendered;
    // Page() was built before this, so the push itself carries the old number 0. Later snapshots
    // for Update carry the one returned here.
    number_ = runtime->router().Push(std::move(page));
    state_ = State::kPushed;
    // The queue is emptied before its calls are sent, and they go in the order they came. The
    // state is already kPushed, so calls from now on bypass the queue.
    for (auto& call : std::exchange(after_push_, {})) window().RunInIsolate(std::move(call));
  });
}

// This is a snapshot: a later change to is_tab or to the route's config doesn't reach a page that
// was already built.
PushedPage PageContext::Page() const {
  PushedPage page{};
  page.id = id_;
  page.window_id = window_id();
  page.number = number_;
  page.is_tab = is_tab;
  page.route_config = route_config_;
  document().FillPage(page);
  return page;
}

void PageContext::ShowNewRoots() {
  if (state_ != State::kPushed) return;  // The push takes them along.
  // The page is built now and not when the task runs, and the runtime is held weakly, so the task
  // needs neither the context nor a living runtime.
  document().RunWhenShown([runtime = runtime(), page = Page()] {
    if (const auto living = runtime.Lock()) living->router().Update(page);
  });
}

void PageContext::TellWhenPushed(std::function<void(Window&)> call) {
  if (state_ == State::kPushed) {
    window().RunInIsolate(std::move(call));
  } else {
    after_push_.push_back(std::move(call));
  }
}

// --- The route ---

void PageContext::AttachCustomRoute(ScriptCall& call) {
  // With fewer than `least` arguments the flag is false and the argument isn't read. For index 12
  // that takes 13 arguments. Indexes 13 and 14 both ask for 15, so a call with 14 arguments leaves
  // both false.
  const auto flag = [&](int index, int least = 0) {
    return call.count() >= least && call.Argument<bool>(index);
  };
  const auto text = [&](int index) { return call.Argument<std::string>(index); };

  PageRouteConfig config;
  config.option0 = flag(0);
  config.option1 = flag(1);
  config.option2 = flag(2);
  config.option3 = call.Argument<uint32_t>(3);
  config.option4 = call.Argument<uint32_t>(4);
  const std::string color = text(5);
  // Whether a color was given is kept apart from the color itself, which is parsed even from empty
  // text.
  config.option5Set = !color.empty();
  config.option5Color = css::ParseColor(color);
  config.option6 = flag(6);
  config.option7 = text(7);
  config.option8 = flag(8);
  config.option9 = flag(9);
  config.option10 = text(10);
  config.option11 = text(11);
  config.option12 = flag(12, 13);
  config.option13 = flag(13, 15);
  config.option14 = flag(14, 15);
  config.option15 = flag(15, 16);
  if (call.count() >= 17) {
    const std::string axis = text(16);
    // "vertical" gives 1, "multi" gives 2 and any other text 0. With fewer than 17 arguments the
    // config's own default stays.
    config.option16 = axis == "vertical" ? 1 : axis == "multi" ? 2 : 0;
  }
  // The new config replaces the old one as a whole, so a value that UpdateRouteConfig stored
  // earlier is not carried over. It happens only after all arguments have been read.
  route_config_ = std::move(config);
}

void PageContext::UpdateRouteConfig(const UnreadArgument& options) {
  if (options.Kind() != ValueKind::kObject) return;
  const bool force = options["forceSecondaryAnimation"].ToBoolean();
  route_config_.forceSecondaryAnimation = force;
  if (state_ != State::kPushed) return;  // The push takes it along.
  // The state is known to be kPushed here, so this goes to the window directly and is not queued.
  TellWhenPushed([id = id_, force](Window& window) {
    window.data()->slots.Call<Slot::kUpdateRouteConfig>(id, force);
  });
}

void PageContext::SetNavigateBackInterception(const std::optional<bool>& intercept) {
  // Before StartRender the request is dropped, not remembered. Between StartRender and the push it
  // waits in the queue.
  if (!intercept || state_ == State::kNew) return;
  TellWhenPushed([id = id_, intercept = *intercept](Window& window) {
    window.data()->slots.Call<Slot::kSetNavigateBackInterception>(id, intercept);
  });
}

// --- For scripts ---

namespace {

constexpr ScriptMember kPageMembers[] = {
    Method<[](PageContext& self, ScriptCall& call) { self.AttachCustomRoute(call); }>(
        "attachCustomRoute"),
    Method<[](PageContext& self, const UnreadArgument& options) {
      self.UpdateRouteConfig(options);
    }>("updateRouteConfig"),
    Method<[](PageContext& self) { return self.is_tab; }>("isTab"),
    Method<[](PageContext& self) { self.is_tab = true; }>("setAsTab"),
    Accessor<[](PageContext& self) { return self.GetContextId(); }>("id"),
    Method<[](PageContext& self, const std::optional<bool>& intercept) {
      self.SetNavigateBackInterception(intercept);
    }>("setNavigateBackInterception"),
};

}  // namespace

const ScriptClass PageContext::kClass{"PageContext",
                                      {kContextMembers, kPageMembers},
                                      [](ScriptCall& call) -> base::RefPtr<qp::BindingBase> {
                                        return base::MakeRefCounted<PageContext>(call);
                                      }};

}  // namespace tarnwell::binding
