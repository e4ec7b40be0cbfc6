#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <shared_mutex>
#include <string>
#include <unordered_map>

#include "tarnwell/base/callback_list.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/base/weak_ptr.h"
#include "tarnwell/css/feature_flags.h"
#include "tarnwell/renderer/window.h"
#include "tarnwell/runtime/embedder_delegate.h"
#include "tarnwell/runtime/engine.h"
#include "tarnwell/runtime/runtime_delegate.h"

namespace tarnwell {

namespace css {
class CSSParser;
}
class HttpClient;
class Router;
class ScriptEvents;
class WorkletEvents;
struct WorkletEnvironment;

// What ties one host, its scripts, the framework and the windows together. Whoever comes back to it
// from another thread holds a WeakPtr, and does nothing when it has gone:
//
//   runtime.RunOnScriptsThread([](Runtime& runtime) { runtime.script_events()->...; });
class Runtime final : public RuntimeDelegate, public base::RefCountedThreadSafe<Runtime> {
 public:
  Runtime(std::shared_ptr<EmbedderDelegate> delegate, TaskRunners task_runners,
          std::shared_ptr<Engine> engine);
  ~Runtime();

  // The last reference ends it on the scripts' thread.
  void Release() const;
  base::WeakPtr<Runtime> GetWeakPtr() const;

  // --- What others use ---

  const std::shared_ptr<EmbedderDelegate>& delegate() const { return delegate_; }
  const TaskRunners& task_runners() const { return task_runners_; }
  const std::shared_ptr<Engine>& engine() const { return engine_; }
  Router& router() const { return *router_; }
  const std::shared_ptr<css::CSSParser>& css_parser() const { return css_parser_; }

  // At once on the scripts' thread, else posted there.
  void RunOnScriptsThread(std::function<void(Runtime&)> task) const;

  WindowRef GetWindow(int32_t id) const;  // Any thread; empty if there is none.
  WindowRef GetOrCreateWindow(int32_t id);
  // Scripts' thread. A page may be made ahead of its window, or for one that never comes: that one
  // is remembered as long as somebody holds it.
  WindowRef WindowForPage(int32_t id);
  std::shared_ptr<HttpClient> GetHttpClient();  // Any thread.

  // Any thread.
  FeatureFlags feature_flags() const { return feature_flags_; }
  void set_feature_flags(FeatureFlags flags) { feature_flags_ = flags; }
  ColorScheme color_scheme() const { return color_scheme_; }
  bool enable_dark_mode() const { return enable_dark_mode_; }
  bool accessibility_enabled() const { return accessibility_enabled_; }
  std::string shell_name() const;
  void set_shell_name(std::string name);

  // Called on the scripts' thread.
  base::Subscription OnBrightnessChanged(std::function<void(ColorScheme)> callback);
  base::Subscription OnAccessibilityChanged(std::function<void(bool)> callback);

  // Scripts' thread. Null while there is no context.
  ScriptEvents* script_events() const { return script_events_; }
  void set_script_events(ScriptEvents* events) { script_events_ = events; }

  // UI thread.
  const std::shared_ptr<WorkletEnvironment>& worklet_environment() const {
    return worklet_environment_;
  }
  WorkletEvents* worklet_events() const;                             // Null without worklets.
  std::set<std::string>& pending_fonts() { return pending_fonts_; }  // Families that are loading.

  // --- What the framework reports. UI thread. ---

  void OnAccessibilityChanged(bool enabled);
  void OnLowMemory();
  void ReportTimings(int32_t window_id, int32_t page_id, const double (&times)[5]);

  // Not on the UI thread, for it waits for that one: takes down windows and worklets.
  void Destroy();

  // --- RuntimeDelegate ---

  void NotifyNavigateTo(int32_t window_id, int32_t page_id, PageConfigPtr config,
                        base::Closure done) override;
  void NotifyRedirectTo(int32_t window_id, int32_t page_id, PageConfigPtr config,
                        base::Closure done) override;
  void NotifyNavigateBack(int32_t window_id, int32_t page_id, int32_t delta, bool animated,
                          base::Closure done) override;
  void NotifyAppLaunch(int32_t window_id, int32_t page_id, PageConfigPtr config,
                       base::Closure done) override;
  void NotifyReLaunch(int32_t window_id, int32_t page_id, PageConfigPtr config,
                      base::Closure done) override;
  void NotifyAutoReLaunch(int32_t window_id, int32_t page_id, PageConfigPtr config,
                          base::Closure done) override;
  void NotifySwitchTab(int32_t window_id, int32_t page_id, PageConfigPtr config,
                       base::Closure done) override;
  void NotifyRouteDone(int32_t window_id) override;
  void NotifyWindowReady(int32_t window_id) override;
  void NotifyWindowDestroy(int32_t window_id) override;
  void DestroyWindow(int32_t window_id) override;
  void ForgetWindow(int32_t window_id) override;
  bool HasClosed(int32_t window_id) const override;
  void UpdateWindowViewport(int32_t window_id, float width, float height) override;
  void SetSafeareaInsetsForWindow(int32_t window_id, float left, float top, float right,
                                  float bottom) override;
  void UpdateKeyboardStatus(int32_t window_id, int32_t status, double start_height,
                            double end_height, int32_t duration) override;
  void UpdateRuntimeInfo(int32_t window_id, std::shared_ptr<const RuntimeInfo> info) override;
  void UpdateColorSchemeConfig(int32_t color_scheme, bool enable_dark_mode) override;
  void UpdateEnableDarkMode(bool enable) override;
  void OnPlatformBrightnessChanged(int32_t color_scheme) override;
  void UpdateAccessibilityEnable(bool enable) override;
  void SetCronetConfig(std::shared_ptr<const HttpClientConfig> config) override;
  void ShutdownJSEngine() override;

 private:
  struct WindowContext {
    std::shared_ptr<Window> window;
    std::shared_ptr<WindowData> data;
    bool is_ready = false;  // The framework has told so, and what waited for it is done.
    WindowRef Ref() const { return {window, data}; }
  };

  WindowRef KnownWindow(int32_t id) const;  // With a warning if there is none.
  void ShutDownWindow(int32_t id, WindowContext context);
  void FreePicturesWithoutWindows();
  std::shared_ptr<HttpClient> http_client() const;  // Null if nobody has asked for one.

  base::WeakPtrFactory weak_factory_;
  const std::shared_ptr<EmbedderDelegate> delegate_;
  const TaskRunners task_runners_;
  const std::shared_ptr<Engine> engine_;
  const std::shared_ptr<css::CSSParser> css_parser_;
  const std::unique_ptr<Router> router_;
  const std::shared_ptr<WorkletEnvironment> worklet_environment_;

  mutable std::shared_mutex windows_mutex_;
  std::unordered_map<int32_t, WindowContext> windows_;
  std::set<int32_t> destroy_when_ready_;
  std::multiset<int32_t> closed_;  // By the host, and the framework hasn't heard of it yet.

  mutable std::mutex mutex_;  // Of the next three.
  std::string shell_name_;
  std::shared_ptr<const HttpClientConfig> http_config_;
  std::shared_ptr<HttpClient> http_client_;

  std::atomic<FeatureFlags> feature_flags_{};
  std::atomic<ColorScheme> color_scheme_{ColorScheme::kLight};
  std::atomic<bool> enable_dark_mode_{false};
  std::atomic<bool> accessibility_enabled_{false};
  base::CallbackList<ColorScheme> brightness_callbacks_;
  base::CallbackList<bool> accessibility_callbacks_;
  ScriptEvents* script_events_ = nullptr;
  std::set<std::string> pending_fonts_;
};

}  // namespace tarnwell
