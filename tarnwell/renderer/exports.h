#pragma once
// The renderer's functions that the framework calls. The object that contains the virtual machine
// exports them, so the framework calls them like any other function, on the UI thread. Whatever
// they are given is theirs for the call alone, unless told. A runtime or window that has gone:
// nothing happens, and the answer is null, false or 0, unless told.

#include <memory>

#include "tarnwell/renderer/ffi_types.h"

namespace tarnwell {
class EmbedderDelegate;
class FfiTable;
class RuntimeHolder;
struct WindowHandle;

struct TouchPoint {
  int64_t identifier;
  double x, y, client_x, client_y, page_x, page_y;
};
struct TouchEvent {  // x and y: in the target.
  std::span<const TouchPoint> touches, changed_touches;
  Utf8 type;
  Peer target;
  int64_t time_stamp;
  bool bubbles, cancelable, composed;
};
struct MouseEvent {
  Utf8 type;
  Peer target;
  double client_x, client_y, screen_x, screen_y, page_x, page_y;
  int64_t time_stamp;
  bool bubbles, cancelable, composed;
};
struct GestureEvent {
  int32_t state, pointer_count;
  double values[10];
};
struct NativeOriginalPointerEvent {
  int64_t identifier;
  Utf8 type;
  double delta_x, delta_y, local_x, local_y, client_x, client_y, radius_x, radius_y;
  double rotation_angle, tilt, force;
  int64_t time_stamp;
};
struct NativePointerEvent;
struct IntersectionReport {
  Rect bounding_client_rect, intersection_rect, root_bounds;
  float ratio;
  bool is_intersecting;
};

#pragma GCC visibility push(default)
extern "C" {

// --- The host's: scripts' thread ---

RuntimeHolder* CreateRuntime(std::unique_ptr<EmbedderDelegate> delegate);
void InstallJSEngine(RuntimeHolder* holder, void* isolate, void* context);
void ShutdownJSEngine(RuntimeHolder* holder);
void DestroyRuntime(RuntimeHolder* holder);  // Takes the holder.

// --- Start ---

int InitDartAPIDLTarnwell(const Dart_ApiData* data);  // -1: another major version than 2.
RuntimeHolder* CreateRuntimeHolder();                 // Only where no host has made one.
void SetCurrentDartIsolate(RuntimeHolder* holder);
void InitializeUITaskRunner(RuntimeHolder* holder);
void InstallJSEngineFromDart(RuntimeHolder* holder);  // Goes with CreateRuntimeHolder.
FfiTable* AllocateFfiTable();
void Register(FfiTable* table, int32_t key, void* function);
void RuntimeHolderSetFfiTable(RuntimeHolder* holder, FfiTable* table);  // Takes the table.
void NotifyFlutterReady(RuntimeHolder* holder);
// Handles live as long as the object that owns them.
RuntimeHandle* ShareRuntimeFromRuntimeShell(RuntimeHolder* holder, Object owner, Utf8 shell_name);

// --- Windows and the platform's state ---

// Both take the table, always.
WindowHandle* CreateWindow(RuntimeHandle* runtime, int32_t id, FfiTable* table, Object owner,
                           Size size, EdgeInsets insets, double device_pixel_ratio);
WindowHandle* CreateEmptyWindow(RuntimeHandle* runtime, int32_t id, FfiTable* table, Object owner);
void NotifyWindowReady(RuntimeHandle* runtime, int32_t id);
void SetDevicePixelRatio(WindowHandle* window, double ratio);
void OnViewportChanged(WindowHandle* window, Size size, EdgeInsets insets);
void UpdatePlatformBrightness(RuntimeHandle* runtime, int32_t brightness);
void UpdateAccessibility(RuntimeHandle* runtime, bool enabled);
void DidChangeAppLifecycleState(RuntimeHandle* runtime, int32_t state);
void DidHaveMemoryPressure(RuntimeHandle* runtime);
void ReportFrameTiming(RuntimeHandle* runtime, int32_t window_id, int32_t page_id,
                       const double (&times)[5]);
void DoKVReport(RuntimeHandle* runtime, int32_t id, Utf8 value);
void DoIDKeyReport(RuntimeHandle* runtime, int32_t id, int32_t key, int32_t value);
void HandleNativeViewPointerEvent(RuntimeHandle* runtime, int64_t view_id,
                                  NativePointerEvent* event);

// --- Logs; verbose, debug and trace do nothing ---

void LogVerbose(Utf8 tag, Utf8 message);
void LogDebug(Utf8 tag, Utf8 message);
void LogInfo(Utf8 tag, Utf8 message);
void LogWarning(Utf8 tag, Utf8 message);
void LogError(Utf8 tag, Utf8 message);
void TraceBeginDart(Utf8 name, Utf8 arguments);
void TraceInstantDart(Utf8 name, Utf8 arguments);
void TraceEndDart();
void TraceFlushDart();

// --- Input ---

void HandleTouchEvent(RuntimeHandle* runtime, const TouchEvent& event);
void HandleMouseEvent(RuntimeHandle* runtime, const MouseEvent& event);

// --- Worklets ---

void HandleGestureEvent(RuntimeHandle* runtime, int32_t handler, GestureType type,
                        const GestureEvent& event);
bool ShouldAcceptGesture(RuntimeHandle* runtime, int32_t handler);
bool ShouldGestureResponse(RuntimeHandle* runtime, int32_t handler,
                           const NativeOriginalPointerEvent& event);
double AdjustDecelerationVelocity(RuntimeHandle* runtime, int32_t handler, double velocity);
void NotifyUserGestureInProgressChange(RuntimeHandle* runtime, Utf8 key, bool in_progress);
// Without a runtime: `current`.
NativeRect HandleHeroOnFrame(RuntimeHandle* runtime, Utf8 key, const NativeRect& from,
                             const NativeRect& to, const NativeRect& current, double progress,
                             uint8_t direction);
void HandlePageRoute(RuntimeHandle* runtime, Utf8 key, uint8_t status, double progress);

// --- Layout and children that are mounted late; the first argument is a peer ---

void YogaCalculateLayout(Peer layout_node, double width, double height);
void YogaMarkDescendantsDirty(Peer layout_node);
void YogaTriggerIntersection(Peer layout_node, const IntersectionReport& report);
void OnLayoutFinished(Peer layout_node, double x, double y, double width, double height);
ObjectOrNull ListViewMountChild(Peer container, int32_t index);
ObjectOrNull GridViewMountChild(Peer container, int32_t index);
ObjectOrNull ScrollViewMountChild(Peer container, int32_t index);

// --- Routes, fonts, scripts, pictures ---

void HandlePageRouteDone(RuntimeHandle* runtime, uint32_t callback_id);
void NotifyNavigateBackByGesture(RuntimeHandle* runtime, WindowHandle* window, int32_t page_id);
void NotifyNavigateBackDoneByGesture(RuntimeHandle* runtime, WindowHandle* window, int32_t page_id);
void OnNavigateBackIntercept(RuntimeHandle* runtime, int32_t value);
void AddPendingFont(RuntimeHandle* runtime, Utf8 family);
void RemovePendingFont(RuntimeHandle* runtime, Utf8 family);
void NotifyFontFaceLoad(RuntimeHandle* runtime, int32_t, int32_t);
void EvaluateJavaScript(RuntimeHandle* runtime, Utf8 source);
void DrawParagraph(RuntimeHandle* runtime);  // Not supported: an error line.
// Calls and deletes the completion, with no bytes if there is no picture.
void SceneToImage(Object scene, uint32_t width, uint32_t height, ImageByteFormat format,
                  ByteCompletion* completion);
Dart_Handle GetInstanceIdInTestMode();  // A string.

// --- Resources ---

DataOrNull LoadResourceSync(RuntimeHandle* runtime, Utf8 path);
// The answers come through DeliverResource and DeliverHttpBody.
void LoadResourceAsync(RuntimeHandle* runtime, WindowHandle* window, Utf8 path,
                       int32_t callback_id);
void ForwardHttpGet(RuntimeHandle* runtime, WindowHandle* window, Utf8 url, Object callback);
DataOrNull GetSplashCacheImage(Utf8 shell_name, Utf8 page_key, int32_t color_scheme);

}  // extern "C"
#pragma GCC visibility pop
}  // namespace tarnwell
