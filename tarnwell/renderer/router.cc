#include "tarnwell/renderer/router.h"

#include <algorithm>
#include <atomic>
#include <optional>
#include <utility>
#include <vector>

#include "tarnwell/base/logging.h"
#include "tarnwell/renderer/window.h"
#include "tarnwell/runtime/runtime.h"

namespace tarnwell {
namespace {

uint32_t NextCallbackId() {
  static std::atomic<uint32_t> next{0};
  return next++;
}

// Touches mean nothing until such a transition is reported done.
bool StartsTransition(RouteType type) {
  return type == RouteType::kNavigateTo || type == RouteType::kNavigateBack;
}

bool Relaunches(RouteType type) {
  return type == RouteType::kReLaunch || type == RouteType::kAutoReLaunch;
}

}  // namespace

Router::Router(base::WeakPtr<Runtime> runtime) : runtime_(std::move(runtime)) {}
Router::~Router() = default;

// --- The host's events: each is in its queue before the framework hears of it, for it may answer
// at once ---

void Router::AddEvent(RouteEvent event) {
  const WindowRef window = FindWindow(event.window_id);
  const RouteType type = event.type;
  const std::shared_ptr<PageConfig> config = event.page_config;
  {
    std::lock_guard lock(mutex_);
    Routes& routes = routes_[event.window_id];
    if (Relaunches(type)) routes.pushed_pages.clear();
    page_windows_[event.page_id] = event.window_id;
    event.callback_id = NextCallbackId();
    routes.wait_events.push_back(std::move(event));
    if (StartsTransition(type) && window.data) routes.SetAnimating(true);
  }
  if (Relaunches(type)) {
    window.RunInIsolate(
        [type](Window& window) { window.data()->slots.Call<Slot::kRelaunchPages>(type); });
  }
  if (config) {
    window.RunInIsolate(
        [config](Window& window) { window.data()->slots.Call<Slot::kFillPageConfig>(*config); });
  }
}

void Router::Pop(RouteEvent event, int32_t delta, bool animated) {
  const WindowRef window = FindWindow(event.window_id);
  // The framework doesn't know those that still wait, and would leave others.
  const int32_t shown = delta - LeaveWaitingPages(event.window_id, delta);
  const uint32_t callback_id = AwaitReport(std::move(event), window.data != nullptr);
  window.RunInIsolate([=](Window& window) {
    window.data()->slots.Call<Slot::kPopPages>(shown, animated, callback_id);
  });
}

int32_t Router::LeaveWaitingPages(int32_t window_id, int32_t most) {
  std::vector<RouteEvent> dropped;  // Go when the lock has gone.
  std::lock_guard lock(mutex_);
  std::deque<RouteEvent>& waiting = routes_[window_id].wait_events;
  int32_t left = 0;
  while (left < most && !waiting.empty()) {
    const RouteType type = waiting.back().type;
    if (type != RouteType::kNavigateTo && type != RouteType::kRedirectTo) break;
    if (type == RouteType::kNavigateTo) ++left;  // The other one leaves with what it replaces.
    dropped.push_back(std::move(waiting.back()));
    waiting.pop_back();
  }
  return left;
}

void Router::SwitchTab(RouteEvent event) {
  const int32_t page_id = event.page_id;
  {
    std::unique_lock lock(mutex_);
    if (!routes_[event.window_id].pushed_pages.contains(page_id)) {
      lock.unlock();
      return AddEvent(std::move(event));
    }
  }
  const WindowRef window = FindWindow(event.window_id);
  const uint32_t callback_id = AwaitReport(std::move(event), false);
  window.RunInIsolate([=](Window& window) {
    window.data()->slots.Call<Slot::kSwitchToTabPage>(page_id, callback_id);
  });
}

uint32_t Router::AwaitReport(RouteEvent event, bool animates) {
  std::lock_guard lock(mutex_);
  Routes& routes = routes_[event.window_id];
  const uint32_t callback_id = event.callback_id = NextCallbackId();
  routes.done_events.push_back(std::move(event));
  if (animates) routes.SetAnimating(true);
  return callback_id;
}

// --- Pages ---

uint32_t Router::Push(PushedPage page) {
  std::vector<RouteEvent> dropped;  // Go when the lock has gone: callbacks belong to others.
  std::optional<RouteEvent> matching;
  {
    std::lock_guard lock(mutex_);
    page.number = ++last_number_;
    Routes& routes = routes_[page.window_id];
    routes.pushed_pages[page.id] = page.number;
    TARNWELL_LOG(kInfo) << "[Tarnwell.Critical] route push wait_events: "
                        << routes.wait_events.size();
    while (!routes.wait_events.empty() && !matching) {
      RouteEvent event = std::move(routes.wait_events.front());
      routes.wait_events.pop_front();
      const bool was_repeated = event.is_abandoned && routes.Awaits(page.id);
      if (event.page_id == page.id && !was_repeated) {
        matching = event;
        matching->callback = nullptr;
        routes.done_events.push_back(std::move(event));
      } else {
        dropped.push_back(std::move(event));
      }
    }
    routes.UpdateMark();
  }
  const uint32_t number = page.number;
  if (!matching) return number;
  FindWindow(matching->window_id)
      .RunInIsolate([event = *std::move(matching), page = std::move(page)](Window& window) {
        window.AttachPageWidget(event, page);
      });
  return number;
}

void Router::Update(const PushedPage& page) {
  {
    std::lock_guard lock(mutex_);
    const auto routes = routes_.find(page.window_id);
    if (routes == routes_.end()) return;
    const auto pushed = routes->second.pushed_pages.find(page.id);
    if (pushed == routes->second.pushed_pages.end() || pushed->second != page.number) return;
  }
  FindWindow(page.window_id).RunInIsolate([page](Window& window) { window.UpdatePage(page); });
}

// Contexts go when the collector finds them, maybe long after the next page with this id has come.
void Router::ForgetPage(int32_t page_id, int32_t window_id, uint32_t number) {
  {
    std::lock_guard lock(mutex_);
    Routes& routes = routes_[window_id];
    const auto pushed = routes.pushed_pages.find(page_id);
    if (pushed != routes.pushed_pages.end() && pushed->second == number) {
      routes.pushed_pages.erase(pushed);
    }
    if (number == 0) {
      for (RouteEvent& event : routes.wait_events) {
        if (event.page_id == page_id) event.is_abandoned = true;
      }
    }
    const bool has_come_again = routes.Awaits(page_id) || routes.pushed_pages.contains(page_id);
    const auto window = page_windows_.find(page_id);
    if (!has_come_again && window != page_windows_.end() && window->second == window_id) {
      page_windows_.erase(window);
    }
    routes.UpdateMark();
    // The window may have gone before its pages.
    if (routes.pushed_pages.empty() && routes.wait_events.empty() && routes.done_events.empty()) {
      routes_.erase(window_id);
    }
  }
  const auto runtime = runtime_.Lock();
  if (!runtime) return;
  base::TaskRunner::RunNowOrPostTask(runtime->task_runners().ui,
                                     [window = runtime->GetWindow(window_id).window, number] {
                                       if (const auto locked = window.lock())
                                         locked->ForgetPage(number);
                                     });
}

int32_t Router::GetWindowIdByPage(int32_t page_id) const {
  std::lock_guard lock(mutex_);
  const auto found = page_windows_.find(page_id);
  return found == page_windows_.end() ? -1 : found->second;
}

// --- The framework's reports ---

void Router::OnRouteDone(uint32_t callback_id) {
  TARNWELL_LOG(kInfo) << "[Tarnwell.Critical] notifyRouteDone cb: " << callback_id;
  const auto is_reported = [callback_id](const RouteEvent& event) {
    return event.callback_id == callback_id;
  };
  std::vector<RouteEvent> taken;  // The last one may be that of the report.
  {
    std::lock_guard lock(mutex_);
    if (closed_routes_.erase(callback_id) > 0) return;
    const auto window = std::ranges::find_if(routes_, [&](const auto& entry) {
      return std::ranges::any_of(entry.second.done_events, is_reported);
    });
    for (auto& [id, routes] : routes_) {
      if (window != routes_.end() && window->first != id) continue;
      routes.SetAnimating(false);
      while (!routes.done_events.empty() && (taken.empty() || !is_reported(taken.back()))) {
        taken.push_back(std::move(routes.done_events.front()));
        routes.done_events.pop_front();
      }
    }
  }
  if (taken.empty() || !is_reported(taken.back()) || !taken.back().callback) return;
  taken.back().callback();
  route_done_listeners_.Notify(taken.back().type);
}

void Router::OnNavigateBackDoneByGesture(int32_t window_id, int32_t page_id) {
  {
    std::lock_guard lock(mutex_);
    const auto routes = routes_.find(window_id);  // None: the window has gone meanwhile.
    if (routes != routes_.end()) routes->second.SetAnimating(false);
  }
  if (const auto runtime = runtime_.Lock())
    runtime->delegate()->NavigateBackDone(window_id, page_id);
  route_done_listeners_.Notify(RouteType::kNavigateBack);
}

void Router::OnNotAttached(const RouteEvent& event) {
  RouteEvent dropped;  // Goes when the lock has gone.
  std::lock_guard lock(mutex_);
  const auto window = routes_.find(event.window_id);
  if (window == routes_.end()) return;
  Routes& routes = window->second;
  const auto found =
      std::ranges::find(routes.done_events, event.callback_id, &RouteEvent::callback_id);
  if (found != routes.done_events.end()) {
    std::swap(dropped, *found);
    routes.done_events.erase(found);
  }
  routes.UpdateMark();
}

base::Subscription Router::AddRouteDoneListener(std::function<void(RouteType)> listener) {
  return route_done_listeners_.Add(std::move(listener));
}

bool Router::IsAnimating(int32_t window_id) const {
  std::lock_guard lock(mutex_);
  const auto found = routes_.find(window_id);
  return found != routes_.end() && found->second.animating;
}

void Router::ForgetWindow(int32_t window_id) {
  decltype(routes_)::node_type dropped;  // Goes when the lock has gone.
  std::lock_guard lock(mutex_);
  dropped = routes_.extract(window_id);
  if (!dropped) return;
  for (const RouteEvent& event : dropped.mapped().done_events) {
    closed_routes_.insert(event.callback_id);
  }
}

// --- The routes of a window ---

bool Router::Routes::Awaits(int32_t page_id) const {
  return std::ranges::find(wait_events, page_id, &RouteEvent::page_id) != wait_events.end();
}

void Router::Routes::SetAnimating(bool is_animating) {
  TARNWELL_LOG(kInfo) << (is_animating ? "[Tarnwell.Critical] route setAnimatingFlag "
                                       : "[Tarnwell.Critical] route clearAnimatingFlag ");
  animating = is_animating;
}

void Router::Routes::UpdateMark() {
  const auto is_transition = [](const RouteEvent& event) {
    return StartsTransition(event.type) && !event.is_abandoned;
  };
  if (std::ranges::none_of(wait_events, is_transition) &&
      std::ranges::none_of(done_events, is_transition)) {
    animating = false;
  }
}

WindowRef Router::FindWindow(int32_t id) const {
  const auto runtime = runtime_.Lock();
  if (!runtime) return {};
  WindowRef window = runtime->GetWindow(id);
  // One that the framework hasn't brought up yet.
  if (!window.data && runtime->delegate()->HasWindow(id)) window = runtime->GetOrCreateWindow(id);
  return window;
}

// --- For worklets ---

void Router::StartUserGesture(const WindowRef& window) {
  window.RunInIsolate([](Window& window) { window.data()->slots.Call<Slot::kStartUserGesture>(); });
}

void Router::StopUserGesture(const WindowRef& window) {
  window.RunInIsolate([](Window& window) { window.data()->slots.Call<Slot::kStopUserGesture>(); });
}

void Router::UpdateAnimationController(const WindowRef& window, int32_t which, double value) {
  window.RunInIsolate([which, value](Window& window) {
    window.data()->slots.Call<Slot::kUpdateRouteAnimation>(which, value);
  });
}

void Router::NavigatorPop(const WindowRef& window) {
  window.RunInIsolate([](Window& window) { window.data()->slots.Call<Slot::kNavigatorPop>(); });
}

}  // namespace tarnwell
