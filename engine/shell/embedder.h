// How a host runs a program in a window of its own. One call starts an engine; the host tells it
// the size of the window and what the pointer does, and gets its frames:
//
//   FlutterRendererConfig renderer{.type = kSoftware};
//   renderer.software.surface_present_callback = ShowFrame;
//   FlutterProjectArgs args;
//   args.assets_path = "...";
//   args.aot_data = Dart_OpenProgramImage("...", &error);
//   args.custom_task_runners = &runners;
//   FlutterEngine engine;
//   FlutterEngineRun(&renderer, &args, user_data, &engine);
//   FlutterEngineSendWindowMetricsEvent(engine, {2, 750, 1334});
//   ...
//   FlutterEngineShutdown(engine);
//
// Everything is called on the platform thread, which runs the tasks of the given runner; nothing
// here waits for the program.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>

#include "engine/shell/changed_pixels.h"
#include "engine/ui/include/ui_data.h"
#include "engine/ui/platform_configuration.h"
#include "engine/ui/task_runners.h"
#include "engine/vm/include/vm_api.h"

namespace engine {

struct EmbedderEngine;
using FlutterEngine = EmbedderEngine*;

enum FlutterEngineResult {
  kSuccess = 0,
  kInvalidLibraryVersion,
  kInvalidArguments,
  kInternalInconsistency,
};

// ---- How frames are shown -------------------------------------------------------------------
// The callbacks come on the raster thread.

enum FlutterRendererType { kOpenGL, kSoftware, kMetal, kVulkan };

struct FlutterOpenGLRendererConfig {
  size_t struct_size = sizeof(FlutterOpenGLRendererConfig);
  bool (*make_current)(void* user_data) = nullptr;
  bool (*clear_current)(void* user_data) = nullptr;
  bool (*present)(void* user_data) = nullptr;
  uint32_t (*fbo_callback)(void* user_data) = nullptr;
  bool (*make_resource_current)(void* user_data) = nullptr;
  void* (*gl_proc_resolver)(void* user_data, const char* name) = nullptr;
  // Whether anybody would see a frame. Always, if there is no such callback.
  bool (*is_visible)(void* user_data) = nullptr;
};

struct FlutterSoftwareRendererConfig {
  size_t struct_size = sizeof(FlutterSoftwareRendererConfig);
  // Rows from the top; in memory a pixel is blue, green, red, alpha.
  bool (*surface_present_callback)(void* user_data, const void* pixels, size_t row_bytes,
                                   size_t height) = nullptr;
};

struct FlutterRendererConfig {
  FlutterRendererType type = kOpenGL;
  FlutterOpenGLRendererConfig open_gl = {};
  FlutterSoftwareRendererConfig software = {};
};

// ---- What is run ----------------------------------------------------------------------------

struct FlutterCustomTaskRunners {
  size_t struct_size = sizeof(FlutterCustomTaskRunners);
  base::TaskRunner* platform_task_runner = nullptr;
};

struct FlutterCompositor {
  size_t struct_size = sizeof(FlutterCompositor);
  void* user_data = nullptr;
  bool (*create_backing_store_callback)(void* user_data) = nullptr;
  bool (*collect_backing_store_callback)(void* user_data) = nullptr;
  bool (*present_layers_callback)(void* user_data) = nullptr;
};

struct FlutterSnapshotBuffer {
  const uint8_t* data = nullptr;
  size_t size = 0;
};

// Members that nobody reads keep the others in their places.
struct FlutterProjectArgs {
  // A caller that was built with fewer members says so here; those behind it aren't read.
  size_t struct_size = sizeof(FlutterProjectArgs);
  const char* assets_path = nullptr;
  const char* main_path__unused__ = nullptr;
  const char* packages_path__unused__ = nullptr;
  const char* icu_data_path = nullptr;
  int command_line_argc = 0;
  const char* const* command_line_argv = nullptr;  // the first is the program's name
  // Platform thread.
  void (*platform_message_callback)(std::unique_ptr<PlatformMessage> message,
                                    void* user_data) = nullptr;
  FlutterSnapshotBuffer vm_snapshot_data = {};
  FlutterSnapshotBuffer vm_snapshot_instructions = {};
  FlutterSnapshotBuffer isolate_snapshot_data = {};
  FlutterSnapshotBuffer isolate_snapshot_instructions = {};
  void (*root_isolate_create_callback)(void* user_data) = nullptr;  // UI thread, in the isolate
  void (*update_semantics_node_callback)(const void*, void*) = nullptr;
  void (*update_semantics_custom_action_callback)(const void*, void*) = nullptr;
  const char* persistent_cache_path = nullptr;
  bool is_persistent_cache_read_only = false;
  // Asks for a tick, on the UI thread; the answer is FlutterEngineOnVsync. Without it the engine
  // has a clock of its own.
  void (*vsync_callback)(void* user_data, intptr_t baton) = nullptr;
  const char* custom_dart_entrypoint = nullptr;
  const FlutterCustomTaskRunners* custom_task_runners = nullptr;
  bool shutdown_dart_vm_when_done = false;
  const FlutterCompositor* compositor = nullptr;
  int64_t dart_old_gen_heap_size = -1;
  const vm::ProgramImage* aot_data = nullptr;  // the program
  int dart_entrypoint_argc = 0;
  const char* const* dart_entrypoint_argv = nullptr;
  void (*log_message_callback)(const char* tag, const char* text, void* user_data) = nullptr;
  const char* log_tag = nullptr;
  void (*update_semantics_callback)(const void*, void*) = nullptr;
  void (*update_semantics_callback2)(const void*, void*) = nullptr;
  double display_refresh_rate = 0;  // 0 without a display
};

// The engine belongs to the caller as soon as `engine_out` is set, even if its launch fails.
FlutterEngineResult FlutterEngineRun(const FlutterRendererConfig* config,
                                     const FlutterProjectArgs* args, void* user_data,
                                     FlutterEngine* engine_out);
// Afterwards no callback comes any more. It waits for one that is running, so none may wait for the
// platform thread.
FlutterEngineResult FlutterEngineShutdown(FlutterEngine engine);

FlutterEngineResult FlutterEngineSendWindowMetricsEvent(FlutterEngine engine,
                                                        const ViewportMetrics& metrics);
FlutterEngineResult FlutterEngineSendPointerEvent(FlutterEngine engine,
                                                  std::span<const ::ui::PointerData> events);
FlutterEngineResult FlutterEngineSendPlatformMessage(FlutterEngine engine,
                                                     std::unique_ptr<PlatformMessage> message);
// Any thread. Times are nanoseconds on the system's one clock.
FlutterEngineResult FlutterEngineOnVsync(FlutterEngine engine, intptr_t baton,
                                         base::TimePoint start, base::TimePoint target);
// `callback` gets red, green, blue and alpha of every pixel of each frame, on the raster thread.
FlutterEngineResult FlutterEngineOnFrameRasterized(FlutterEngine engine,
                                                   FrameRasterizedCallback callback);
// Shows the last frame once more.
FlutterEngineResult FlutterEngineScheduleRepaint(FlutterEngine engine);

}  // namespace engine
