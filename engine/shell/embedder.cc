/*
 * Starts and ends engines for a host and passes its events on to them. FlutterEngineRun checks the
 * host's structs, turns them into settings, a run configuration and a platform view, and gets a
 * shell: spawned from a live engine with the same program image, or else created afresh. Callbacks
 * that may come on the UI thread go through a link that the shutdown closes. Requests for ticks
 * leave through that link with a number, and the answers are posted back to the UI thread. The
 * list of live engines has no lock, so starting and shutting down belong on the platform thread.
 */
#include "engine/shell/embedder.h"

#include <algorithm>
#include <cstdio>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "engine/shell/engine_threads.h"
#include "engine/shell/gl_surface.h"
#include "engine/shell/shell.h"
#include "engine/shell/update_description.h"
#include "tarnwell/base/logging.h"

namespace engine {

namespace {

// The way to those callbacks of the host that come on the UI thread, which nobody waits for. After
// the shutdown they don't come any more.
class HostLink {
 public:
  explicit HostLink(void* user_data) : user_data_(user_data) {}

  // The lock is held for as long as the callback runs, so that Close can't return in the middle of
  // one. A callback therefore mustn't wait for the thread that shuts the engine down. The mutex is
  // recursive because a callback may come back here on its own thread.
  template <typename Callback>
  void Call(Callback callback) {
    // One may lead to another: what is created prints.
    const std::lock_guard lock(mutex_);
    if (is_open_) callback(user_data_);
  }
  // Waits for a callback that is running on another thread. Later calls find the link closed and
  // do nothing, so the host may free its user data afterwards as far as this link is concerned.
  void Close() {
    const std::lock_guard lock(mutex_);
    is_open_ = false;
  }

 private:
  std::recursive_mutex mutex_;
  bool is_open_ = true;
  void* const user_data_;
};

}  // namespace

// What the host holds as its handle. The shell is null until the launch has succeeded, and vsync
// stays null if the host gives no ticks. The image isn't owned: its address tells which engines
// run the same program. The link is shared with closures that may outlive this struct.
struct EmbedderEngine {
  std::shared_ptr<Shell> shell;
  const vm::ProgramImage* image;
  std::shared_ptr<class EmbedderVsync> vsync;
  std::shared_ptr<HostLink> host;
};

namespace {

// Not owned. An engine gets in only when it has a shell and is taken out before it is deleted, so
// a shell can be spawned from any entry without a check.
std::vector<EmbedderEngine*> live_engines;  // platform thread

FlutterEngineResult Fail(FlutterEngineResult result, const char* function, const char* message,
                         int line) {
  // The result is the index, so the names have to stay in the order of the enum's values.
  static constexpr const char* kNames[] = {"kSuccess", "kInvalidLibraryVersion",
                                           "kInvalidArguments", "kInternalInconsistency"};
  std::fprintf(stderr, "%s (%d): '%s' returned '%s'. %s\n", "embedder.cc", line, function,
               kNames[result], message);
  return result;
}
// A macro, so that the line told is that of the failed check. It returns from the function around
// it, which must itself return a FlutterEngineResult.
#define FAIL(result, function, message) return Fail(result, function, message, __LINE__)

constexpr const char* kInitialize = "FlutterEngineInitialize";

// A member, or its default when the caller's struct ends before it.
template <typename Struct, typename Member>
Member Given(const Struct* given, Member Struct::*member) {
  // Only the address is taken here; nothing is read until the size is known to suffice. A member
  // of 8 bytes at offset 40, for example, needs a struct_size of at least 48. The struct mustn't
  // be null, and a host that leaves struct_size at 0 gets defaults for everything read this way.
  const auto* end = reinterpret_cast<const char*>(&(given->*member)) + sizeof(Member);
  const size_t needed = end - reinterpret_cast<const char*>(given);
  return needed <= given->struct_size ? given->*member : Struct().*member;
}

// ---- Surfaces and ticks ---------------------------------------------------------------------

class SoftwareSurface final : public Surface {
 public:
  SoftwareSurface(const FlutterSoftwareRendererConfig& config, void* user_data)
      : config_(config), user_data_(user_data) {}
  // The host gets one pointer and the bytes per row, so the rows have to lie one after another in
  // memory. This goes to the host directly, not through HostLink.
  bool Present(const std::shared_ptr<const Bitmap>& frame) override {
    return config_.surface_present_callback(user_data_, frame->Row(0).data(), frame->row_bytes(),
                                            frame->height());
  }

 private:
  const FlutterSoftwareRendererConfig config_;
  void* const user_data_;
};

}  // namespace

// Ticks that the host gives, each for the request with its number. UI thread.
class EmbedderVsync {
 public:
  EmbedderVsync(void (*request)(void*, intptr_t), std::shared_ptr<HostLink> host)
      : request_(request), host_(std::move(host)) {}

  // A new request replaces the one before. If 1 is still open when 2 is made, an answer to 1 is
  // ignored. Once the link is closed the host isn't asked, and the callback just stays here.
  void AwaitVsync(VsyncWaiter::Callback callback) {
    waiting_ = std::move(callback);
    ++baton_;
    host_->Call([this](void* user_data) { request_(user_data, baton_); });
  }
  void OnVsync(intptr_t baton, base::TimePoint start, base::TimePoint target) {
    if (baton != baton_ || !waiting_) return;
    // Emptied before the call, because the callback may ask for the next tick at once and what it
    // stores must not be wiped out. A second answer with the same number then finds nothing
    // waiting.
    std::exchange(waiting_, nullptr)(start, target);
  }

 private:
  void (*const request_)(void*, intptr_t);
  const std::shared_ptr<HostLink> host_;
  VsyncWaiter::Callback waiting_;
  intptr_t baton_ = 0;
};

namespace {

// The shell owns its waiter, but the host's answers arrive through the engine's handle. Both
// therefore share the EmbedderVsync behind this one.
class EmbedderVsyncWaiter final : public VsyncWaiter {
 public:
  explicit EmbedderVsyncWaiter(std::shared_ptr<EmbedderVsync> vsync) : vsync_(std::move(vsync)) {}
  void AwaitVsync(Callback callback) override { vsync_->AwaitVsync(std::move(callback)); }

 private:
  const std::shared_ptr<EmbedderVsync> vsync_;
};

// ---- Reading the arguments ------------------------------------------------------------------

bool IsValid(const FlutterRendererConfig* config) {
  if (!config) return false;
  switch (config->type) {
    case kOpenGL:
      return config->open_gl.make_current && config->open_gl.clear_current &&
             config->open_gl.present && config->open_gl.gl_proc_resolver;
    case kSoftware:
      return config->software.surface_present_callback;
    case kMetal:
    case kVulkan:
      // CheckArguments refuses these two further on, with another result and message than for a
      // broken configuration.
      return true;  // there is nothing to show frames with: told later
  }
  return false;
}

bool IsValid(const FlutterCompositor* compositor) {
  // No compositor at all is fine, but one that is given needs all three callbacks.
  return !compositor || (Given(compositor, &FlutterCompositor::create_backing_store_callback) &&
                         Given(compositor, &FlutterCompositor::collect_backing_store_callback) &&
                         Given(compositor, &FlutterCompositor::present_layers_callback));
}

// The strings are copied, so the host's array need not outlive the call. A count of 0 or less, or
// no array, gives an empty list; within the count no entry may be null.
std::vector<std::string> Texts(int count, const char* const* texts) {
  return count > 0 && texts ? std::vector<std::string>(texts, texts + count)
                            : std::vector<std::string>();
}

using Args = FlutterProjectArgs;

Settings MakeSettings(const Args* args, const std::shared_ptr<HostLink>& host) {
  // The command line comes first, so what the host's struct says below replaces what was set from
  // it.
  Settings settings = SettingsFromCommandLine(
      Texts(Given(args, &Args::command_line_argc), Given(args, &Args::command_line_argv)));
  // Read without Given, since CheckArguments has already refused a missing path.
  settings.assets_path = args->assets_path;
  settings.old_gen_heap_size = Given(args, &Args::dart_old_gen_heap_size);
  ApplyUpdateDescription(settings);

  if (const auto callback = Given(args, &Args::root_isolate_create_callback)) {
    // The closure holds the link and not the engine, so it may still be called after the shutdown,
    // when it does nothing.
    settings.root_isolate_create_callback = [callback, host] { host->Call(callback); };
  }
  if (const auto callback = Given(args, &Args::log_message_callback)) {
    const char* tag = Given(args, &Args::log_tag);
    // The tag is copied because messages come long after the host's struct may have gone. A null
    // or empty one leaves each message the tag it came with.
    settings.log_message_callback = [callback, host, own_tag = std::string(tag ? tag : "")](
                                        const std::string& usual_tag, const std::string& text) {
      // Capturing by reference is enough: Call runs this before it returns or not at all.
      host->Call([&](void* user_data) {
        callback((own_tag.empty() ? usual_tag : own_tag).c_str(), text.c_str(), user_data);
      });
    };
  }
  return settings;
}

// Has to run before FlutterEngineRun moves the settings into the shell.
RunConfiguration MakeRunConfiguration(const Args* args, const Settings& settings) {
  auto assets = std::make_shared<AssetManager>();
  if (!settings.update_assets_path.empty()) {
    assets->AddDirectory(settings.update_assets_path, AssetManager::Links::kStayInside);
  }
  assets->AddDirectory(settings.assets_path);  // a program can do without
  TARNWELL_LOG(kInfo) << "[halvex]: PrecompiledCode: 1, aot_reload_enable: "
                      << settings.use_aot_reload;
  RunConfiguration configuration;
  configuration.image = Given(args, &Args::aot_data);
  configuration.assets = std::move(assets);
  // Null and "" both leave the configuration's own default entrypoint.
  if (const char* name = Given(args, &Args::custom_dart_entrypoint); name && *name) {
    configuration.entrypoint = name;
  }
  configuration.arguments =
      Texts(Given(args, &Args::dart_entrypoint_argc), Given(args, &Args::dart_entrypoint_argv));
  configuration.update_kernels = settings.update_kernels;
  return configuration;
}

PlatformView MakePlatformView(const FlutterRendererConfig& config, const Args* args,
                              void* user_data, std::shared_ptr<EmbedderVsync> vsync) {
  PlatformView view;
  // Whatever isn't software is taken for OpenGL, which holds only because CheckArguments lets no
  // other type through. The configuration is copied into the closure, since the surface is made
  // later.
  if (config.type == kSoftware) {
    view.create_surface = [config = config.software, user_data] {
      return std::make_unique<SoftwareSurface>(config, user_data);
    };
  } else {
    view.create_surface = [config = config.open_gl, user_data] {
      return std::make_unique<GLSurface>(config, user_data);
    };
  }
  view.display_refresh_rate = Given(args, &Args::display_refresh_rate);
  view.create_vsync_waiter =
      [vsync, rate = view.display_refresh_rate](
          const base::RefPtr<base::TaskRunner>& ui) -> std::unique_ptr<VsyncWaiter> {
    // Without a vsync_callback there is no EmbedderVsync, and a timer at the display's rate gives
    // the ticks instead.
    if (vsync) return std::make_unique<EmbedderVsyncWaiter>(vsync);
    return std::make_unique<TimerVsyncWaiter>(ui, rate);
  };
  if (const auto callback = Given(args, &Args::platform_message_callback)) {
    // The message is handed over to the host for good. The user data is passed directly here, so
    // closing the link doesn't stop this callback.
    view.handle_platform_message = [callback, user_data](std::unique_ptr<PlatformMessage> message) {
      callback(std::move(message), user_data);
    };
  }
  return view;
}

// Whether an engine can be made of what the host gives. The first fault is told.
FlutterEngineResult CheckArguments(const FlutterRendererConfig* config, const Args* args) {
  // The order counts: args has to be there before Given can read it, and the renderer has to be
  // found valid before its type is looked at again below.
  if (!args) {
    FAIL(kInvalidArguments, kInitialize, "The Flutter project arguments were missing.");
  }
  if (!Given(args, &Args::assets_path)) {
    FAIL(kInvalidArguments, kInitialize,
         "The assets path in the Flutter project arguments was missing.");
  }
  if (Given(args, &Args::main_path__unused__)) {
    TARNWELL_LOG(kWarning) << "FlutterProjectArgs.main_path is deprecated and should be set null.";
  }
  if (Given(args, &Args::packages_path__unused__)) {
    TARNWELL_LOG(kWarning)
        << "FlutterProjectArgs.packages_path is deprecated and should be set null.";
  }
  if (!IsValid(config)) {
    FAIL(kInvalidArguments, kInitialize, "The renderer configuration was invalid.");
  }
  // One buffer with data is enough to count as snapshots.
  const bool has_snapshots = std::ranges::any_of(
      std::initializer_list<FlutterSnapshotBuffer Args::*>{
          &Args::vm_snapshot_data, &Args::vm_snapshot_instructions, &Args::isolate_snapshot_data,
          &Args::isolate_snapshot_instructions},
      [&](auto buffer) { return Given(args, buffer).data != nullptr; });
  if (Given(args, &Args::aot_data) && has_snapshots) {
    FAIL(kInvalidArguments, kInitialize,
         "Multiple AOT sources specified. Embedders should provide either *_snapshot_* buffers or "
         "aot_data, not both.");
  }
  // Counts the ways of getting semantics, not the callbacks. The node and custom action callbacks
  // are one way together: both of them give 1, but one of them with update_semantics_callback2
  // gives 2 and is refused.
  const int semantics_callbacks = (Given(args, &Args::update_semantics_callback2) != nullptr) +
                                  (Given(args, &Args::update_semantics_callback) != nullptr) +
                                  (Given(args, &Args::update_semantics_node_callback) ||
                                   Given(args, &Args::update_semantics_custom_action_callback));
  if (semantics_callbacks > 1) {
    FAIL(kInvalidArguments, kInitialize,
         "Multiple semantics update callbacks provided. Embedders should provide either "
         "`update_semantics_callback2`, `update_semantics_callback`, or both "
         "`update_semantics_node_callback` and `update_semantics_custom_action_callback`.");
  }
  if (!IsValid(Given(args, &Args::compositor))) {
    FAIL(kInvalidArguments, kInitialize, "Compositor arguments were invalid.");
  }
  if (config->type != kOpenGL && config->type != kSoftware) {
    FAIL(kInternalInconsistency, kInitialize, "Could not infer platform view creation callback.");
  }
  const FlutterCustomTaskRunners* runners = Given(args, &Args::custom_task_runners);
  if (!runners) {
    FAIL(kInvalidArguments, kInitialize,
         "Could not set up or infer thread configuration to run the Flutter engine on.");
  }
  if (!runners->platform_task_runner) {
    FAIL(kInternalInconsistency, kInitialize, "Task runner configuration was invalid.");
  }
  // Texts would quietly make an empty list of this, so it has to be caught here.
  if (Given(args, &Args::dart_entrypoint_argc) > 0 && !Given(args, &Args::dart_entrypoint_argv)) {
    FAIL(kInvalidArguments, kInitialize,
         "Could not determine Dart entrypoint arguments as dart_entrypoint_argc was set, but "
         "dart_entrypoint_argv was null.");
  }
  return kSuccess;
}

}  // namespace

// ---- Running --------------------------------------------------------------------------------

FlutterEngineResult FlutterEngineRun(const FlutterRendererConfig* config, const Args* args,
                                     void* user_data, FlutterEngine* engine_out) {
  if (!engine_out) {
    FAIL(kInvalidArguments, kInitialize, "The engine out parameter was missing.");
  }
  const FlutterEngineResult result = CheckArguments(config, args);
  if (result != kSuccess) return result;
  const auto host = std::make_shared<HostLink>(user_data);
  Settings settings = MakeSettings(args, host);
  RunConfiguration run = MakeRunConfiguration(args, settings);
  if (!run.IsValid()) {
    FAIL(kInvalidArguments, kInitialize,
         "Could not infer the Flutter project to run from given arguments.");
  }

  // The image is noted before run is moved away. The host gets its handle before the shell exists,
  // so it already has it if something calls back during the launch.
  auto* engine = new EmbedderEngine{nullptr, run.image, nullptr, host};
  *engine_out = engine;
  if (const auto request = Given(args, &Args::vsync_callback)) {
    engine->vsync = std::make_shared<EmbedderVsync>(request, host);
  }
  // The host brings only the platform runner; those for the engine's other work come from
  // EngineThreads.
  const TaskRunners runners = EngineThreads::Get().RunnersFor(base::RefPtr<base::TaskRunner>(
      Given(args, &Args::custom_task_runners)->platform_task_runner));
  PlatformView view = MakePlatformView(*config, args, user_data, engine->vsync);
  // Images are compared by address. A neighbour's Spawn takes the run configuration along, while a
  // shell made by Create has to be told to run it.
  const auto neighbour = std::ranges::find(live_engines, run.image, &EmbedderEngine::image);
  if (neighbour != live_engines.end()) {
    engine->shell =
        (*neighbour)->shell->Spawn(runners, std::move(settings), std::move(run), std::move(view));
  } else {
    engine->shell = Shell::Create(runners, std::move(settings), std::move(view));
    if (engine->shell) engine->shell->RunEngine(std::move(run));
  }
  // The handle stays with the host even so. The functions that need a shell refuse it, and
  // FlutterEngineShutdown still frees it.
  if (!engine->shell) {
    FAIL(kInvalidArguments, "FlutterEngineRunInitialized",
         "Could not launch the engine using supplied initialization arguments.");
  }
  live_engines.push_back(engine);
  return kSuccess;
}

FlutterEngineResult FlutterEngineShutdown(FlutterEngine engine) {
  if (!engine) return kInvalidArguments;
  // First out of the list, so that no new engine is spawned from this one. Then the link is
  // closed, so that none of its callbacks reach the host while the shell is taken down. The handle
  // is invalid afterwards.
  std::erase(live_engines, engine);
  engine->host->Close();
  if (engine->shell) engine->shell->OnPlatformViewDestroyed();
  delete engine;
  return kSuccess;
}

// ---- From the host --------------------------------------------------------------------------

FlutterEngineResult FlutterEngineSendWindowMetricsEvent(FlutterEngine engine,
                                                        const ViewportMetrics& metrics) {
  // The shell is null after a failed launch.
  if (!engine || !engine->shell) return kInvalidArguments;
  engine->shell->SetViewportMetrics(metrics);
  return kSuccess;
}

FlutterEngineResult FlutterEngineSendPointerEvent(FlutterEngine engine,
                                                  std::span<const ::ui::PointerData> events) {
  if (!engine || !engine->shell) return kInvalidArguments;
  engine->shell->DispatchPointerDataPacket({events.begin(), events.end()});
  return kSuccess;
}

// The message is used up in any case: if the engine is refused, it is destroyed on return.
FlutterEngineResult FlutterEngineSendPlatformMessage(FlutterEngine engine,
                                                     std::unique_ptr<PlatformMessage> message) {
  if (!engine || !engine->shell || !message) return kInvalidArguments;
  engine->shell->DispatchPlatformMessage(std::move(message));
  return kSuccess;
}

FlutterEngineResult FlutterEngineOnVsync(FlutterEngine engine, intptr_t baton,
                                         base::TimePoint start, base::TimePoint target) {
  if (!engine || !engine->vsync) return kInvalidArguments;
  // EmbedderVsync has no lock and belongs to the UI thread, so the answer is posted there. The
  // task shares ownership of it and can still run after the engine is deleted.
  engine->shell->task_runners().ui->PostTask(
      [vsync = engine->vsync, baton, start, target] { vsync->OnVsync(baton, start, target); });
  return kSuccess;
}

FlutterEngineResult FlutterEngineOnFrameRasterized(FlutterEngine engine,
                                                   FrameRasterizedCallback callback) {
  if (!engine || !engine->shell) return kInvalidArguments;
  engine->shell->SetFrameRasterizedCallback(std::move(callback));
  return kSuccess;
}

FlutterEngineResult FlutterEngineScheduleRepaint(FlutterEngine engine) {
  if (!engine || !engine->shell) return kInvalidArguments;
  // The task holds the rasterizer only weakly: if the shell has gone by the time the raster thread
  // gets to it, nothing is painted.
  engine->shell->task_runners().raster->PostTask([rasterizer = engine->shell->rasterizer()] {
    if (const auto alive = rasterizer.lock()) alive->PresentAgain();
  });
  return kSuccess;
}

}  // namespace engine
