#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <unordered_map>
#include <vector>

#include "tarnwell/base/callback_list.h"
#include "tarnwell/base/closure.h"
#include "tarnwell/base/weak_ptr.h"
#include "tarnwell/renderer/ffi_types.h"

namespace tarnwell {

class Runtime;
struct WindowRef;

// What the host wants to happen with a page.
struct RouteEvent {
  int32_t page_id = 0, window_id = 0;
  RouteType type = RouteType::kAppLaunch;
  base::Closure callback{};  // When the framework reports the transition done. UI thread.
  uint32_t callback_id = 0;  // Given by the router.
  std::shared_ptr<PageConfig> page_config{};
  bool is_abandoned = false;  // The page that it waits for has gone; another one may come.
};

// A page that has started rendering, as the window needs it.
struct PushedPage {
  int32_t id, window_id;
  uint32_t number;  // Given by the router: ids come again when the host starts its app anew.
  bool is_tab;
  PageRouteConfig route_config;
  // The render object of the page's root, and of its host's; null: not mounted. UI thread.
  std::function<ObjectOrNull()> page, host;
  base::Closure on_attached;
};

// Brings together what the host announces and what pages render, and tells the framework. An event
// waits until its page has started; then it waits for the framework's report. Windows don't wait
// for each other. Any thread.
class Router {
 public:
  explicit Router(base::WeakPtr<Runtime> runtime);
  ~Router();

  // --- The host's events ---

  void AddEvent(RouteEvent event);
  void Pop(RouteEvent event, int32_t delta, bool animated);
  void SwitchTab(RouteEvent event);

  // --- Pages ---

  uint32_t Push(PushedPage page);  // Answers its number.
  // It has other roots now.
  void Update(const PushedPage& page);
  // Its context has gone: so do these functions. 0: it never started.
  void ForgetPage(int32_t page_id, int32_t window_id, uint32_t number);
  int32_t GetWindowIdByPage(int32_t page_id) const;  // -1: not known.

  // --- The framework's reports ---

  void OnRouteDone(uint32_t callback_id);
  void OnNavigateBackDoneByGesture(int32_t window_id, int32_t page_id);
  void OnNotAttached(const RouteEvent& event);  // By the window: no report will come.
  base::Subscription AddRouteDoneListener(std::function<void(RouteType)> listener);
  // A transition is under way: touches mean nothing.
  bool IsAnimating(int32_t window_id) const;
  // Its events go.
  void ForgetWindow(int32_t window_id);

  // --- For worklets that drive a transition themselves ---

  static void StartUserGesture(const WindowRef& window);
  static void StopUserGesture(const WindowRef& window);
  static void UpdateAnimationController(const WindowRef& window, int32_t which, double value);
  static void NavigatorPop(const WindowRef& window);

 private:
  // The routes of one window.
  struct Routes {
    bool Awaits(int32_t page_id) const;
    void SetAnimating(bool is_animating);
    void UpdateMark();  // It falls with the last event that set it.

    std::unordered_map<int32_t, uint32_t> pushed_pages{};  // Their numbers, by id.
    std::deque<RouteEvent> wait_events{}, done_events{};
    bool animating = false;
  };

  // Drops the events of pages that haven't come yet, from the last one on. Answers how many pages
  // less there are.
  int32_t LeaveWaitingPages(int32_t window_id, int32_t most);
  uint32_t AwaitReport(RouteEvent event, bool animates);
  WindowRef FindWindow(int32_t id) const;

  const base::WeakPtr<Runtime> runtime_;
  base::CallbackList<RouteType> route_done_listeners_;

  mutable std::mutex mutex_;
  std::unordered_map<int32_t, Routes> routes_;  // By the window's id.
  std::set<uint32_t> closed_routes_;  // Of windows that have gone, while no report has come.
  std::unordered_map<int32_t, int32_t> page_windows_;
  uint32_t last_number_ = 0;
};

}  // namespace tarnwell
