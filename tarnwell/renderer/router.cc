#include "tarnwell/renderer/router.h"

#include <algorithm>
#include <functional>
#include <iterator>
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
    if (Relaunches(type)) pushed_pages_.clear();
    page_windows_[event.page_id] = event.window_id;
    event.callback_id = NextCallbackId();
    wait_events_.push_back(std::move(event));
  }
  if (StartsTransition(type) && window.data) SetAnimating(true);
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
  const uint32_t callback_id = AwaitReport(std::move(event));
  if (window.data) SetAnimating(true);
  window.RunInIsolate([=](Window& window) {
    window.data()->slots.Call<Slot::kPopPages>(delta, animated, callback_id);
  });
}

void Router::SwitchTab(RouteEvent event) {
  const int32_t page_id = event.page_id;
  {
    std::unique_lock lock(mutex_);
    if (!pushed_pages_.contains(page_id)) {
      lock.unlock();
      return AddEvent(std::move(event));
    }
  }
  const WindowRef window = FindWindow(event.window_id);
  const uint32_t callback_id = AwaitReport(std::move(event));
  window.RunInIsolate([=](Window& window) {
    window.data()->slots.Call<Slot::kSwitchToTabPage>(page_id, callback_id);
  });
}

uint32_t Router::AwaitReport(RouteEvent event) {
  std::lock_guard lock(mutex_);
  const uint32_t callback_id = event.callback_id = NextCallbackId();
  done_events_.push_back(std::move(event));
  return callback_id;
}

// --- Pages ---

uint32_t Router::Push(PushedPage page) {
  std::vector<RouteEvent> dropped;
  std::optional<RouteEvent> matching;
  {
    std::lock_guard lock(mutex_);
    page.number = ++last_number_;
    pushed_pages_[page.id] = page.number;
    TARNWELL_LOG(kInfo) << "[Tarnwell.Critical] route push wait_events: " << wait_events_.size();
    while (!wait_events_.empty() && !matching) {
      RouteEvent event = std::move(wait_events_.front());
      wait_events_.pop_front();
      if (event.page_id == page.id) {
        matching = event;
        matching->callback = nullptr;
        done_events_.push_back(std::move(event));
      } else {
        dropped.push_back(std::move(event));
      }
    }
    UpdateMark();
  }
  const uint32_t number = page.number;
  if (!matching) return number;
  FindWindow(matching->window_id)
      .RunInIsolate([event = *std::move(matching), page = std::move(page)](Window& window) {
        window.AttachPageWidget(event, page);
      });
  return number;
}

// Contexts go when the collector finds them, maybe long after the next page with this id has come.
void Router::ForgetPage(int32_t page_id, uint32_t number) {
  const int32_t window_id = GetWindowIdByPage(page_id);
  {
    std::lock_guard lock(mutex_);
    const auto pushed = pushed_pages_.find(page_id);
    if (pushed != pushed_pages_.end() && pushed->second == number) pushed_pages_.erase(pushed);
    bool is_awaited = false;
    for (RouteEvent& event : wait_events_) {
      if (event.page_id != page_id) continue;
      is_awaited = true;
      if (number == 0) event.is_abandoned = true;
    }
    if (!is_awaited && !pushed_pages_.contains(page_id)) page_windows_.erase(page_id);
    UpdateMark();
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
  SetAnimating(false);
  std::vector<RouteEvent> taken;  // The last one may be that of the report.
  {
    std::lock_guard lock(mutex_);
    while (!done_events_.empty() && (taken.empty() || taken.back().callback_id != callback_id)) {
      taken.push_back(std::move(done_events_.front()));
      done_events_.pop_front();
    }
  }
  if (taken.empty() || taken.back().callback_id != callback_id || !taken.back().callback) return;
  taken.back().callback();
  route_done_listeners_.Notify(taken.back().type);
}

void Router::OnNavigateBackDoneByGesture(int32_t window_id, int32_t page_id) {
  SetAnimating(false);
  if (const auto runtime = runtime_.Lock())
    runtime->delegate()->NavigateBackDone(window_id, page_id);
  route_done_listeners_.Notify(RouteType::kNavigateBack);
}

void Router::OnNotAttached(uint32_t callback_id) {
  std::vector<RouteEvent> dropped;
  std::lock_guard lock(mutex_);
  Take(done_events_, dropped,
       [callback_id](const RouteEvent& event) { return event.callback_id == callback_id; });
  UpdateMark();
}

base::Subscription Router::AddRouteDoneListener(std::function<void(RouteType)> listener) {
  return route_done_listeners_.Add(std::move(listener));
}

void Router::ForgetWindow(int32_t window_id) {
  const auto is_its_own = [window_id](const RouteEvent& event) {
    return event.window_id == window_id;
  };
  std::vector<RouteEvent> dropped;
  std::lock_guard lock(mutex_);
  Take(wait_events_, dropped, is_its_own);
  Take(done_events_, dropped, is_its_own);
  UpdateMark();
}

// --- The queues ---

void Router::Take(std::deque<RouteEvent>& from, std::vector<RouteEvent>& to,
                  const std::function<bool(const RouteEvent&)>& which) {
  const auto taken = std::stable_partition(from.begin(), from.end(), std::not_fn(which));
  std::move(taken, from.end(), std::back_inserter(to));
  from.erase(taken, from.end());
}

void Router::UpdateMark() {
  const auto is_transition = [](const RouteEvent& event) {
    return StartsTransition(event.type) && !event.is_abandoned;
  };
  if (std::ranges::none_of(wait_events_, is_transition) &&
      std::ranges::none_of(done_events_, is_transition)) {
    animating_ = false;
  }
}

void Router::SetAnimating(bool animating) {
  TARNWELL_LOG(kInfo) << (animating ? "[Tarnwell.Critical] route setAnimatingFlag "
                                    : "[Tarnwell.Critical] route clearAnimatingFlag ");
  animating_ = animating;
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
