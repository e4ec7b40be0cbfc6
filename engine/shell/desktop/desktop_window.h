// Simulator windows: each runs a program and shows its frames. The host's loop runs the platform
// tasks, and input comes from the host alone. Everything belongs to the host's main thread, which
// is the platform thread, but for what is marked.
//
//   void* proxy;
//   void (*run_waiting_tasks)(void* proxy);
//   auto* window = FlutterDesktopCreateWindowWithEventLoopProxy(
//       {.title = "One", .width = 375, .height = 667}, {assets, library}, {WakeUp, &loop},
//       arguments, &proxy, &run_waiting_tasks);
//   ...
//   FlutterDesktopDestroyWindow(window);
//
// WakeUp is called on any thread, and has the main thread call run_waiting_tasks(proxy).
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "engine/shell/changed_pixels.h"
#include "tarnwell/base/closure.h"
#include "tarnwell/base/task_runner.h"

namespace engine {

struct FlutterDesktopWindow;

struct FlutterDesktopWindowProperties {
  const char* title = "";
  int width = 0;
  int height = 0;
  bool prevent_resize = false;
  bool hide_window = false;
};

// Absolute paths.
struct FlutterDesktopEngineProperties {
  std::string assets_path = {};
  std::string aot_library_path = {};
  std::vector<std::string> switches = {};
};

// Called on any thread, and never waits.
struct FlutterDesktopEventLoopProxy {
  void (*callback)(void* user_data) = nullptr;
  void* user_data = nullptr;
};

// False without a display.
bool FlutterDesktopInit();
// Runs tasks on the host's thread. Without it other programs get no answers and nobody waits for
// theirs, so no text goes from one to the other.
void FlutterDesktopSetHostRunner(tarnwell::base::RefPtr<tarnwell::base::TaskRunner> runner);

// Null when the engine can't start; the reason is on standard error. The program's main gets
// `entry_arguments`. It draws its first frame when the size that the window has at the end of the
// current turn of the host's loop has reached it.
FlutterDesktopWindow* FlutterDesktopCreateWindowWithEventLoopProxy(
    const FlutterDesktopWindowProperties& window_properties,
    const FlutterDesktopEngineProperties& engine_properties,
    const FlutterDesktopEventLoopProxy& event_loop_proxy,
    const std::vector<const char*>& entry_arguments, void** proxy,
    void (**run_waiting_tasks)(void* proxy));
// Afterwards neither callback is called again.
void FlutterDesktopDestroyWindow(FlutterDesktopWindow* window);

double FlutterDesktopWindowGetScaleFactor(FlutterDesktopWindow* window);
void FlutterDesktopWindowGetFrame(FlutterDesktopWindow* window, int* x, int* y, int* width,
                                  int* height);
void FlutterDesktopWindowSetFrame(FlutterDesktopWindow* window, int x, int y, int width,
                                  int height);
// Pixels for each unit of the program's layout. 0: as the monitor has it.
void FlutterDesktopWindowSetPixelRatioOverride(FlutterDesktopWindow* window, double ratio);

// `callback` gets each frame on the raster thread: rows of red, green, blue and alpha from the top,
// valid during the call.
void FlutterDesktopOnFrameRasterized(FlutterDesktopWindow* window,
                                     void (*callback)(const uint8_t* pixels, size_t size,
                                                      void* user_data),
                                     void* user_data);
// Inside this callback: where the frame isn't as the last one was.
const ChangedPixels& FlutterDesktopChangedPixels(const FlutterDesktopWindow* window);
// What the window shows, 1600 x 1200 pixels from its lower left corner, zero beyond its edges. To
// be freed with delete[].
uint8_t* FlutterDesktopReadPixelsOnWindow(FlutterDesktopWindow* window);

// Places are in units of the window's frame.
void FlutterDesktopDispatchTouchStartEvent(FlutterDesktopWindow* window, double x, double y);
void FlutterDesktopDispatchTouchMoveEvent(FlutterDesktopWindow* window, double x, double y);
void FlutterDesktopDispatchTouchEndEvent(FlutterDesktopWindow* window, double x, double y);
void FlutterDesktopDispatchTouchCancelEvent(FlutterDesktopWindow* window);
void FlutterDesktopDispatchTouchOverEvent(FlutterDesktopWindow* window, double x, double y);
void FlutterDesktopDispatchWheelEvent(FlutterDesktopWindow* window, double x, double y, double dx,
                                      double dy);
void FlutterDesktopDispatchCharEvent(FlutterDesktopWindow* window, uint32_t code_point);
void FlutterDesktopDispatchKeyboardEvent(FlutterDesktopWindow* window, int key, int scancode,
                                         int action, int mods);

// The end takes two steps, for the UI thread may be waiting for the host: ask for it, serve what
// the UI thread needs until `ended` has run (on the IO thread), then terminate.
void FlutterDesktopEndThreads(tarnwell::base::Closure ended);
void FlutterDesktopTerminate();

}  // namespace engine
