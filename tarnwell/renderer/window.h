#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "tarnwell/base/closure.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/base/weak_ptr.h"
#include "tarnwell/renderer/animator.h"
#include "tarnwell/renderer/pointer_news.h"
#include "tarnwell/renderer/router.h"
#include "tarnwell/renderer/window_data.h"
#include "tarnwell/runtime/embedder_delegate.h"

namespace tarnwell {

class FlutterEngine;
class KeyboardAnimationController;
class Runtime;
class WorkletEvents;
class WidgetManager;
class WorkletAnimationController;
struct WidgetSurroundings;
enum class FontDisplay : uint8_t;

// The renderer's side of one window, and the only way into the framework. UI thread.
class Window : public std::enable_shared_from_this<Window> {
 public:
  Window(int32_t id, base::WeakPtr<Runtime> runtime, TaskRunners task_runners,
         std::shared_ptr<WindowData> data);
  ~Window();  // Not inline: WidgetManager is only declared here.
  Window(const Window&) = delete;
  Window& operator=(const Window&) = delete;

  int32_t id() const { return id_; }
  const std::shared_ptr<WindowData>& data() const { return data_; }
  Animator& animator() { return *animator_; }
  WorkletEvents* worklet_events() const;  // Null without worklets.
  WorkletAnimationController& worklets() { return *worklets_; }
  KeyboardAnimationController& keyboard() { return *keyboard_; }
  PointerNews& pointer_news() { return pointer_news_; }

  // Now, also inside itself; or in this order when the window is ready. Inside, slots may be
  // called.
  void RunInIsolate(std::function<void(Window&)> task);

  // --- Pages and bars ---

  // Scripts may keep elements of a document for ever. Their widgets go when it has ended and isn't
  // shown any more, or with the window: a single one would keep all that was shown around it.
  void AddDocument(std::weak_ptr<WidgetSurroundings> document);
  void EndDocument(WidgetSurroundings& document);
  void AttachPageWidget(const RouteEvent& event, const PushedPage& page);  // By the router.
  void UpdatePage(const PushedPage& page);  // It has other roots now.
  void ForgetPage(uint32_t number);
  enum class Bar : uint8_t { kApp, kTab };
  void AttachBar(Bar bar, PushedPage content);  // In place of the one before.
  // Asked before the first page is attached: true if the closure will be called once its images are
  // there.
  void SetPreloadBarrier(std::function<bool(base::Closure)> barrier);

  // --- The host's notifications ---

  void OnKeyboardStatusChanged(int32_t status, double start_height, double end_height,
                               int32_t duration);
  void UpdateRuntimeInfo(const RuntimeInfo& info);
  void LoadFontFace(const std::string& family, const std::vector<std::string>& sources,
                    FontDisplay display, int32_t request);

  // --- Begin and end ---

  void OnReady(base::RefPtr<FlutterEngine> engine);  // Inside its isolate.
  void Shutdown();

  std::unordered_map<uint32_t, base::RefPtr<WidgetManager>> operation_widgets;  // By view tag.

 private:
  void TakeDownEndedDocuments();
  void Attach(const RouteEvent& event, const PushedPage& page);
  void AttachWaitingPage();

  const int32_t id_;
  const base::WeakPtr<Runtime> runtime_;
  const TaskRunners task_runners_;
  const std::shared_ptr<WindowData> data_;
  const std::shared_ptr<Animator> animator_;
  const base::RefPtr<WorkletAnimationController> worklets_;
  const base::RefPtr<KeyboardAnimationController> keyboard_;
  PointerNews pointer_news_;
  base::RefPtr<FlutterEngine> engine_;  // Null until the window is ready.
  std::deque<std::function<void(Window&)>> pending_tasks_;
  bool is_shut_down_ = false;
  uint32_t last_forgotten_ = 0;  // page

  std::function<bool(base::Closure)> preload_barrier_;
  std::shared_ptr<const base::Closure> waiting_page_;  // For its images.
  std::vector<std::weak_ptr<WidgetSurroundings>> documents_;
};

// Any thread may hold one.
struct WindowRef {
  std::weak_ptr<Window> window;
  std::shared_ptr<WindowData> data;

  // On the UI thread, at once if this is it; nothing if the window has gone.
  void RunInIsolate(std::function<void(Window&)> task) const;
};

}  // namespace tarnwell
