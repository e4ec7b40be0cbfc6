/*
 * Turns the navigation calls of scripts into route events for the router. The table in kMembers
 * ties each script name to a native function, which locks the runtime, logs the request and hands
 * over an event made by EventOf. Switching tabs and going back have router calls of their own; the
 * other kinds go through AddEvent.
 */
#include "tarnwell/shadow/router_binding.h"

#include "tarnwell/base/logging.h"
#include "tarnwell/renderer/router.h"
#include "tarnwell/runtime/runtime.h"

namespace tarnwell::binding {

namespace {

constexpr const char* NameOf(RouteType type) {
  switch (type) {
    case RouteType::kAppLaunch:
      return "appLaunch";
    case RouteType::kSwitchTab:
      return "switchTab";
    case RouteType::kReLaunch:
      return "reLaunch";
    case RouteType::kAutoReLaunch:
      return "autoReLaunch";
    case RouteType::kNavigateTo:
      return "navigateTo";
    case RouteType::kRedirectTo:
      return "redirectTo";
    case RouteType::kNavigateBack:
      return "navigateBack";
  }
  return "";
}

// Each event gets a fresh default page config. Its callback captures the type alone, so it may run
// after the binding is gone.
RouteEvent EventOf(RouteType type, int32_t window_id, int32_t page_id) {
  return {.page_id = page_id,
          .window_id = window_id,
          .type = type,
          .callback =
              [type] { TARNWELL_LOG(kInfo) << "[Tarnwell.Critical] " << NameOf(type) << " done"; },
          .page_config = std::make_shared<PageConfig>()};
}

// With the type as a template argument, one body gives a separate function for each script name,
// and the router call is chosen at compile time.
template <RouteType type>
void Notify(NavigatorBinding& self, int32_t window_id, int32_t page_id) {
  // The lock holds the runtime until the call is over. Once the runtime is gone, a request is
  // dropped without a log line or an error.
  const auto runtime = self.runtime().Lock();
  if (!runtime) return;
  TARNWELL_LOG(kInfo) << "[Tarnwell.Critical] " << NameOf(type) << " page: " << page_id;
  RouteEvent event = EventOf(type, window_id, page_id);
  if constexpr (type == RouteType::kSwitchTab) {
    runtime->router().SwitchTab(std::move(event));
  } else {
    runtime->router().AddEvent(std::move(event));
  }
}

void NotifyNavigateBack(NavigatorBinding& self, int32_t window_id, int32_t page_id, int32_t delta,
                        bool animated) {
  const auto runtime = self.runtime().Lock();
  if (!runtime) return;
  TARNWELL_LOG(kInfo) << "[Tarnwell.Critical] navigateBack page: " << page_id << " delta: " << delta
                      << " animated: " << animated;
  runtime->router().Pop(EventOf(RouteType::kNavigateBack, window_id, page_id), delta, animated);
}

constexpr ScriptMember kMembers[] = {
    Method<&Notify<RouteType::kAppLaunch>>("notifyAppLaunch", 2,
                                           "Navigator.appLaunch expects 2 parameter", 2),
    Method<&Notify<RouteType::kNavigateTo>>("notifyNavigateTo", 2,
                                            "Navigator.navigateTo expects 2 parameter", 2),
    Method<&NotifyNavigateBack>("notifyNavigateBack", 4,
                                "Navigator.navigateBack expects 4 parameter", 4),
    Method<&Notify<RouteType::kSwitchTab>>("notifySwitchTab", 2,
                                           "Navigator.switchTab expects 2 parameter", 2),
    Method<&Notify<RouteType::kRedirectTo>>("notifyRedirectTo", 2,
                                            "Navigator.redirectTo expects 2 parameter", 2),
    Method<&Notify<RouteType::kReLaunch>>("notifyReLaunch", 2,
                                          "Navigator.reLaunch expects 2 parameter", 2),
};

}  // namespace

// The function given here throws, so a script gets no second navigator from it and is pointed to
// the one that exists.
const ScriptClass NavigatorBinding::kClass{
    "Navigator", {kMembers}, [](ScriptCall&) -> base::RefPtr<qp::BindingBase> {
      throw ScriptError{"use TarnwellGlobal.navigator"};
    }};

}  // namespace tarnwell::binding
