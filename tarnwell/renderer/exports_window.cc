#include <cstdlib>
#include <memory>
#include <string>

#include "tarnwell/base/logging.h"
#include "tarnwell/renderer/exports.h"
#include "tarnwell/renderer/handles.h"
#include "tarnwell/renderer/router.h"
#include "tarnwell/runtime/image_loader.h"
#include "tarnwell/runtime/runtime.h"
#include "tarnwell/runtime/script_events.h"

namespace tarnwell {
namespace {

WindowHandle* GetWindowWithTable(RuntimeHandle* runtime, int32_t id, FfiTable* table,
                                 Object owner) {
  const std::unique_ptr<FfiTable> taken(table);
  return WithRuntime(runtime, [&](Runtime& runtime) -> WindowHandle* {
    if (runtime.HasClosed(id)) return nullptr;
    const WindowRef window = runtime.GetOrCreateWindow(id);
    window.data->slots = *taken;
    return NewHandle(owner, WindowHandle{window});
  });
}

}  // namespace

// --- Windows ---

WindowHandle* CreateWindow(RuntimeHandle* runtime, int32_t id, FfiTable* table, Object owner,
                           Size size, EdgeInsets insets, double device_pixel_ratio) {
  TARNWELL_LOG(kInfo) << "CreateWindow id=" << id << ", window_width=" << size.width
                      << ", window_height=" << size.height
                      << ", device_pixel_ratio= " << device_pixel_ratio;
  WindowHandle* handle = GetWindowWithTable(runtime, id, table, owner);
  if (handle) {
    handle->window.data->SetDevicePixelRatio(device_pixel_ratio);
    handle->window.data->DispatchViewportEventImpl(size, insets);
  }
  return handle;
}

WindowHandle* CreateEmptyWindow(RuntimeHandle* runtime, int32_t id, FfiTable* table, Object owner) {
  TARNWELL_LOG(kInfo) << "CreateEmptyWindow runtime_ptr=" << runtime << ", id=" << id;
  return GetWindowWithTable(runtime, id, table, owner);
}

void NotifyWindowReady(RuntimeHandle* runtime, int32_t id) {
  TARNWELL_LOG(kInfo) << "NotifyWindow: id=" << id;
  WithRuntime(runtime, [id](Runtime& runtime) { runtime.NotifyWindowReady(id); });
}

void SetDevicePixelRatio(WindowHandle* window, double ratio) {
  WithWindow(window, [ratio](Window& window) {
    TARNWELL_LOG(kInfo) << "SetDevicePixelRatio " << ratio;
    window.data()->SetDevicePixelRatio(ratio);
  });
}

void OnViewportChanged(WindowHandle* window, Size size, EdgeInsets insets) {
  WithWindow(window,
             [&](Window& window) { window.data()->DispatchViewportEventImpl(size, insets); });
}

// --- The platform's state ---

void UpdatePlatformBrightness(RuntimeHandle* runtime, int32_t brightness) {
  WithRuntime(runtime, [=](Runtime& runtime) { runtime.OnPlatformBrightnessChanged(brightness); });
}

void UpdateAccessibility(RuntimeHandle* runtime, bool enabled) {
  WithRuntime(runtime, [=](Runtime& runtime) { runtime.OnAccessibilityChanged(enabled); });
}

void DidChangeAppLifecycleState(RuntimeHandle* runtime, int32_t state) {
  constexpr uint8_t kDetached = 4;
  if (static_cast<uint8_t>(state) != kDetached) return;
  WithRuntime(runtime, [](Runtime&) { ImageLoader::GetInstance().PruneAllCache(); });
}

void DidHaveMemoryPressure(RuntimeHandle* runtime) {
  WithRuntime(runtime, [](Runtime& runtime) { runtime.OnLowMemory(); });
}

void ReportFrameTiming(RuntimeHandle* runtime, int32_t window_id, int32_t page_id,
                       const double (&times)[5]) {
  WithRuntime(runtime, [&](Runtime& runtime) { runtime.ReportTimings(window_id, page_id, times); });
}

void DoKVReport(RuntimeHandle* runtime, int32_t id, Utf8 value) {
  WithRuntime(runtime,
              [&](Runtime& runtime) { runtime.delegate()->KVReport(id, std::string(value)); });
}

void DoIDKeyReport(RuntimeHandle* runtime, int32_t id, int32_t key, int32_t value) {
  WithRuntime(runtime, [=](Runtime& runtime) { runtime.delegate()->IDKeyReport(id, key, value); });
}

void HandleNativeViewPointerEvent(RuntimeHandle* runtime, int64_t view_id,
                                  NativePointerEvent* event) {
  WithRuntime(runtime, [=](Runtime& runtime) {
    runtime.delegate()->HandleNativeViewPointerEvent(view_id, event);
  });
}

// --- Logs ---

void LogVerbose(Utf8, Utf8) {}
void LogDebug(Utf8, Utf8) {}
void LogInfo(Utf8 tag, Utf8 message) { TARNWELL_LOG(kInfo) << tag << ":" << message; }
void LogWarning(Utf8 tag, Utf8 message) { TARNWELL_LOG(kWarning) << tag << ":" << message; }
void LogError(Utf8 tag, Utf8 message) { TARNWELL_LOG(kError) << tag << ":" << message; }
void TraceBeginDart(Utf8, Utf8) {}
void TraceInstantDart(Utf8, Utf8) {}
void TraceEndDart() {}
void TraceFlushDart() {}

// --- Routes ---

void HandlePageRouteDone(RuntimeHandle* runtime, uint32_t callback_id) {
  WithRuntime(runtime, [=](Runtime& runtime) { runtime.router().OnRouteDone(callback_id); });
}

void NotifyNavigateBackByGesture(RuntimeHandle* runtime, WindowHandle* window, int32_t page_id) {
  WithWindow(window, [&](Window& window) {
    TARNWELL_LOG(kInfo) << "[Tarnwell.Critical] notifyBackByGesture page: " << page_id;
    WithRuntime(runtime,
                [&](Runtime& runtime) { runtime.delegate()->NavigateBack(window.id(), page_id); });
  });
}

void NotifyNavigateBackDoneByGesture(RuntimeHandle* runtime, WindowHandle* window,
                                     int32_t page_id) {
  WithWindow(window, [&](Window& window) {
    TARNWELL_LOG(kInfo) << "[Tarnwell.Critical] notifyBackDoneByGesture page: " << page_id;
    WithRuntime(runtime, [&](Runtime& runtime) {
      runtime.router().OnNavigateBackDoneByGesture(window.id(), page_id);
    });
  });
}

void OnNavigateBackIntercept(RuntimeHandle* runtime, int32_t value) {
  TellScripts(runtime, [value](ScriptEvents& events) { events.OnNavigateBackIntercept(value); });
}

// --- Fonts, scripts ---

void AddPendingFont(RuntimeHandle* runtime, Utf8 family) {
  WithRuntime(runtime, [&](Runtime& runtime) { runtime.pending_fonts().emplace(family); });
}

void RemovePendingFont(RuntimeHandle* runtime, Utf8 family) {
  WithRuntime(runtime,
              [&](Runtime& runtime) { runtime.pending_fonts().erase(std::string(family)); });
}

void NotifyFontFaceLoad(RuntimeHandle* runtime, int32_t first, int32_t second) {
  TellScripts(runtime, [=](ScriptEvents& events) { events.OnFontFace(first, second); });
}

void EvaluateJavaScript(RuntimeHandle* runtime, Utf8 source) {
  WithRuntime(runtime, [&](Runtime& runtime) {
    runtime.RunOnScriptsThread([source = std::string(source)](Runtime& runtime) {
      runtime.engine()->Run(source, "tarnwell_app.js");
    });
  });
}

void DrawParagraph(RuntimeHandle* runtime) {
  WithRuntime(runtime, [](Runtime&) {
    TARNWELL_LOG(kError) << "TextPainter::DrawParagraph is not supported";
  });
}

Dart_Handle GetInstanceIdInTestMode() {
  const char* id = std::getenv("TNW_TEST_INSTANCE_ID");
  return Dart_NewStringFromCString_DL(id ? id : "");
}

}  // namespace tarnwell
