#pragma once

#include <cstdint>
#include <memory>

#include "tarnwell/base/closure.h"
#include "tarnwell/renderer/ffi_types.h"

namespace tarnwell {

struct HttpClientConfig;

// What a host tells the renderer. The scripts' thread, if nothing else is told.
class RuntimeDelegate {
 public:
  // --- Routes. `done` is called when the framework has finished the transition. ---

  using PageConfigPtr = std::shared_ptr<PageConfig>;
  virtual void NotifyNavigateTo(int32_t window_id, int32_t page_id, PageConfigPtr config,
                                base::Closure done) = 0;
  virtual void NotifyRedirectTo(int32_t window_id, int32_t page_id, PageConfigPtr config,
                                base::Closure done) = 0;
  virtual void NotifyNavigateBack(int32_t window_id, int32_t page_id, int32_t delta, bool animated,
                                  base::Closure done) = 0;
  virtual void NotifyAppLaunch(int32_t window_id, int32_t page_id, PageConfigPtr config,
                               base::Closure done) = 0;
  virtual void NotifyReLaunch(int32_t window_id, int32_t page_id, PageConfigPtr config,
                              base::Closure done) = 0;
  virtual void NotifyAutoReLaunch(int32_t window_id, int32_t page_id, PageConfigPtr config,
                                  base::Closure done) = 0;
  virtual void NotifySwitchTab(int32_t window_id, int32_t page_id, PageConfigPtr config,
                               base::Closure done) = 0;
  virtual void NotifyRouteDone(int32_t window_id) = 0;

  // --- Windows ---

  virtual void NotifyWindowReady(int32_t window_id) = 0;  // UI thread.
  virtual void NotifyWindowDestroy(int32_t window_id) = 0;
  virtual void DestroyWindow(int32_t window_id) = 0;  // One that isn't there yet goes as it comes.
  // The host's window has ended; its id may come again.
  virtual void ForgetWindow(int32_t window_id) = 0;
  // UI thread: whether the framework is about to open a window that the host has closed. Its id
  // belongs to the next one.
  virtual bool HasClosed(int32_t window_id) const = 0;
  virtual void UpdateWindowViewport(int32_t window_id, float width, float height) = 0;
  // From now on these hold, whatever the framework reports.
  virtual void SetSafeareaInsetsForWindow(int32_t window_id, float left, float top, float right,
                                          float bottom) = 0;
  virtual void UpdateKeyboardStatus(int32_t window_id, int32_t status, double start_height,
                                    double end_height, int32_t duration) = 0;
  virtual void UpdateRuntimeInfo(int32_t window_id, std::shared_ptr<const RuntimeInfo> info) = 0;

  // --- Appearance, settings, the end ---

  virtual void UpdateColorSchemeConfig(int32_t color_scheme, bool enable_dark_mode) = 0;
  virtual void UpdateEnableDarkMode(bool enable) = 0;
  virtual void OnPlatformBrightnessChanged(int32_t color_scheme) = 0;
  virtual void UpdateAccessibilityEnable(bool enable) = 0;
  virtual void SetCronetConfig(std::shared_ptr<const HttpClientConfig> config) = 0;
  virtual void ShutdownJSEngine() = 0;

 protected:
  ~RuntimeDelegate() = default;
};

}  // namespace tarnwell
