/*
 * Starts a program in an isolate of its own or in that of another engine, passes it what the host
 * sends and gives its scenes to the animator. SetUp has to come before Run, for frames go through
 * the animator that it makes. Metrics and locales are kept here, so that what arrives before the
 * program runs still reaches it after main. Calls into the program go through configuration(),
 * whose null drops them before the start and after End. A frame goes round from ScheduleFrame to
 * the animator, back through OnBeginFrame into the program, and on through Render to the animator
 * again.
 */
#include "engine/shell/engine.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "engine/shell/engine_log.h"
#include "engine/shell/engine_threads.h"
#include "engine/shell/start_up_statistics.h"
#include "engine/ui/ui_objects.h"
#include "tarnwell/base/logging.h"

namespace engine {
namespace {

using fml::stat::Flutter_Stat_Event_Begin;
using fml::stat::Flutter_Stat_Event_End;
using fml::stat::StatEvent;

// One switch for all engines of the process, whichever of them sets it.
std::atomic<bool> enable_parallel_pipeline = false;

}  // namespace

// Not done in the constructor, where weak_from_this() would still be empty: a shared_ptr has to
// own the engine first.
void Engine::SetUp() {
  animator_ =
      std::make_shared<Animator>(weak_from_this(), parts_.create_vsync_waiter(parts_.runners.ui),
                                 parts_.runners, parts_.rasterizer);
}

// ---- The program ----------------------------------------------------------------------------

Engine::RunStatus Engine::Run(RunConfiguration configuration) {
  if (!configuration.IsValid()) {
    TARNWELL_LOG(kError) << "Engine run configuration was invalid.";
    return RunStatus::kFailure;
  }
  // In the isolate of another the application may start again.
  if (is_running_ && !parts_.shared_isolate_mode) return RunStatus::kAlreadyRunning;
  // Kept before the launch, because the configuration is moved away there and the program may read
  // assets as soon as main is called.
  assets_ = configuration.assets;
  return parts_.shared_isolate_mode ? RunInSharedRootIsolate(configuration)
                                    : LaunchRootIsolate(std::move(configuration));
}

Engine::RunStatus Engine::LaunchRootIsolate(RunConfiguration configuration) {
  StatEvent("CreateRootIsolate", 0, Flutter_Stat_Event_Begin);
  Dart_SetLogHandler(DartLogHandler);
  const auto state = CreateRootIsolate(configuration, parts_.runners, parts_.fonts);
  if (!state) return RunStatus::kFailure;
  state_ = state;
  // Set before main is called, so that End after a failing main ends the isolate as well instead
  // of only taking the application out of it.
  owns_isolate_ = true;
  state->set_impeller_enabled(parts_.settings->enable_impeller);
  if (const auto& print = parts_.settings->log_message_callback) {
    // The lambda holds its own copy of the callback and nothing of the engine, so printing doesn't
    // depend on how long the engine lives.
    state->print = [print](const std::string& text) { print("flutter", text); };
  }
  RegisterApplication(*state);
  TARNWELL_LOG(kInfo) << "[halvex]: AppSnapshot DoPrepareIsolate";
  if (const auto& callback = parts_.settings->root_isolate_create_callback) {
    // The scope closes with this block, so the isolate is entered for the callback alone and left
    // again before main is invoked.
    const IsolateScope scope(*state);
    callback();
  }
  StatEvent("CreateRootIsolate", 0, Flutter_Stat_Event_End);

  StatEvent("FrameworkInit", 0, Flutter_Stat_Event_Begin);
  // New kernels have to be in place before main, or it would start in the old code.
  if (configuration.update_kernels) ReloadKernels(*state, configuration.update_kernels());
  if (!InvokeMainEntrypoint(*state, configuration, application_id())) {
    TARNWELL_LOG(kError) << "Could not run the run main Dart entrypoint.";
    End();
    return RunStatus::kFailure;
  }
  is_running_ = true;
  FlushRuntimeState(*state);
  return RunStatus::kSuccess;
}

// Borrows the isolate of the owner, which is held only weakly: if that engine is gone, never ran
// or has ended its isolate, this fails. owns_isolate_ stays false, so End leaves the isolate to
// its owner.
Engine::RunStatus Engine::RunInSharedRootIsolate(const RunConfiguration& configuration) {
  const auto owner = parts_.isolate_owner.lock();
  const auto state = owner ? owner->state_.lock() : nullptr;
  if (state && state->isolate()) {
    state_ = state;
    RegisterApplication(*state);
    if (InvokeMainEntrypoint(*state, configuration, application_id())) {
      is_running_ = true;
      FlushRuntimeState(*state);
      return RunStatus::kSuccess;
    }
  }
  TARNWELL_LOG(kError) << "Could not run in shared root isolate.";
  return RunStatus::kFailure;
}

// Both entries are kept under the application's number, since one isolate may hold several
// applications. End removes the same two if the isolate is borrowed.
void Engine::RegisterApplication(UIDartState& state) {
  const IsolateScope scope(state);
  state.SetPlatformConfiguration(std::make_unique<PlatformConfiguration>(*this, application_id()));
  state.AddSnapshotDelegate(application_id(), parts_.rasterizer);
}

// Hands over what came too early. If the host sent a size before Run, SetViewportMetrics only
// stored it; here the program gets it and the first frame is requested. Without a size no frame is
// requested here, and the first SetViewportMetrics does it. Locales go first, so that this frame
// already knows the language.
void Engine::FlushRuntimeState(UIDartState& state) {
  const IsolateScope scope(state);
  PlatformConfiguration* application = configuration();
  if (!application) return;
  application->DidCreateIsolate(state);
  if (!locales_.empty()) application->UpdateLocales(locales_);
  if (!metrics_.IsEmpty()) {
    application->UpdateWindowMetrics(metrics_);
    ScheduleFrame();
  }
}

void Engine::End() {
  is_running_ = false;
  // Asked before state_ is reset, because configuration() finds the application through state_.
  const bool is_registered = configuration();
  const auto state = state_.lock();
  // From here on configuration() gives null, so whatever the shutdown callback sets off no longer
  // reaches the program. A second End finds no state and returns below.
  state_.reset();
  if (!state || !state->isolate()) return;
  if (std::exchange(owns_isolate_, false)) {
    if (const auto& callback = parts_.settings->root_isolate_shutdown_callback) {
      const IsolateScope scope(*state);
      callback();
    }
    EndIsolate(state);
  } else if (is_registered) {
    // Reached only if the entry is this engine's own; one that another engine registered under the
    // same number stays.
    const IsolateScope scope(*state);
    state->RemovePlatformConfiguration(application_id());
    state->RemoveSnapshotDelegate(application_id());
  }
}

// The pointer belongs to the isolate's state, which is locked only during this call. Use it at
// once on the UI thread and don't keep it.
PlatformConfiguration* Engine::configuration() {
  const auto state = state_.lock();
  PlatformConfiguration* found = state ? state->platform_configuration(application_id()) : nullptr;
  // Another engine's application may be the one that is registered.
  return found && &found->client() == this ? found : nullptr;
}

// ---- From the host --------------------------------------------------------------------------

void Engine::SetViewportMetrics(const ViewportMetrics& metrics) {
  if (metrics == metrics_) return;
  // Stored even if nothing runs yet, for FlushRuntimeState to pass on. Equal metrics have returned
  // above and cost no frame.
  metrics_ = metrics;
  if (!is_running_) return;
  if (auto* application = configuration()) application->UpdateWindowMetrics(metrics);
  ScheduleFrame();
}

void Engine::DispatchPointerDataPacket(std::span<const ::ui::PointerData> pointers) {
  if (auto* application = configuration()) application->DispatchPointerDataPacket(pointers);
}

void Engine::DispatchPlatformMessage(std::unique_ptr<PlatformMessage> message) {
  if (auto* application = configuration()) {
    application->DispatchPlatformMessage(std::move(message));
  } else if (message->respond) {
    // A sender that waits for an answer gets an empty one, or it would wait forever for a program
    // that isn't there.
    message->respond(std::nullopt);
  }
}

void Engine::UpdateLocales(std::vector<std::string> locales) {
  locales_ = std::move(locales);
  if (!is_running_) return;
  if (auto* application = configuration()) application->UpdateLocales(locales_);
}

// ---- Frames ---------------------------------------------------------------------------------

void Engine::ScheduleFrame() {
  const auto& ui = parts_.runners.ui;
  // The animator is touched on the UI thread alone. From another thread the task calls this method
  // again, which then takes this branch. The weak reference lets the engine go while the task is
  // still waiting.
  if (ui->RunsTasksOnCurrentThread()) return animator_->RequestFrame();
  ui->PostTask([weak_this = weak_from_this()] {
    if (const auto engine = weak_this.lock()) engine->ScheduleFrame();
  });
}

void Engine::ScheduleFrameAfter(base::TimeDelta delay) {
  parts_.runners.ui->PostDelayedTask(
      [weak_this = weak_from_this()] {
        const auto engine = weak_this.lock();
        // Checked when the delay is over, since End may have come in the meantime.
        if (engine && engine->is_running_) engine->ScheduleFrame();
      },
      delay);
}

void Engine::OnBeginFrame(base::TimePoint target, int64_t frame_number) {
  // A frame without a size can't be seen; the size brings the next request with it.
  if (metrics_.IsEmpty()) return;
  if (auto* application = configuration()) application->BeginFrame(target, frame_number);
}

void Engine::Render(const Scene& scene) {
  if (metrics_.IsEmpty()) return;
  // The tree is const because it is shared from here on: a later scene makes a new one and never
  // changes this.
  animator_->Render(std::make_shared<const LayerTree>(scene.root,
                                                      static_cast<int>(metrics_.physical_width),
                                                      static_cast<int>(metrics_.physical_height)));
}

void Engine::OnFrameDrawn(const ::ui::FrameTiming& timing) {
  auto* application = configuration();
  if (!application) return;
  if (needs_report_frame_rasterized_) application->ReportFrameRasterized(timing.frame_number);
  // The span covers this one timing and is good only during the call.
  if (needs_report_timings_) application->ReportTimings({&timing, 1});
}

void Engine::OnIdle(base::TimePoint deadline) {
  const auto state = state_.lock();
  if (!state || !state->isolate() || state->is_in_latency_mode) return;
  // Too little time is left to begin anything: with 0.8 ms to the deadline this returns, with 5 ms
  // it goes on.
  if (deadline - base::TimePoint::Now() < std::chrono::milliseconds(1)) return;
  const IsolateScope scope(*state);
  // Dart counts in microseconds, so 16,700,500 ns become 16,700. The machine, the host and the
  // program are then told the same deadline, in this order.
  const int64_t deadline_micros = deadline.nanoseconds() / 1000;
  Dart_NotifyIdle(deadline_micros);
  if (const auto& callback = parts_.settings->idle_notification_callback) {
    callback(deadline_micros);
  }
  if (auto* application = configuration()) application->NotifyIdle(deadline_micros);
}

// ---- Questions and switches -----------------------------------------------------------------

std::string Engine::DefaultRouteName() {
  return parts_.settings->route.empty() ? "/" : parts_.settings->route;
}

void Engine::HandlePlatformMessage(std::unique_ptr<PlatformMessage> message) {
  if (parts_.handle_platform_message) {
    parts_.handle_platform_message(std::move(message));
  } else if (message->respond) {
    message->respond(std::nullopt);
  }
}

void Engine::FreeImagesGpuResources() {
  // Runs at once if this is the IO thread already. The queue is shared by all windows, so images
  // of other engines are released too.
  base::TaskRunner::RunNowOrPostTask(parts_.runners.io, [] {
    TARNWELL_LOG(kInfo) << "drain skia unref queue";
    EngineThreads::Get().io_manager()->unref_queue.Drain();
  });
}

void Engine::ReportMemoryUsage() {
  const auto state = state_.lock();
  if (!state || !state->isolate()) return;
  const IsolateScope scope(*state);
  const Dart_Handle result = Dart_ReportMemoryUsage();
  if (Dart_IsError(result)) {
    // The text is read while the isolate is still entered, because the handle is valid only there.
    TARNWELL_LOG(kError) << "Dart_ReportMemoryUsage: " << Dart_GetError(result) << "\n";
  }
}

MessageBytes Engine::ReadAsset(const std::string& name) {
  return assets_ ? assets_->Read(name) : std::nullopt;
}

void Engine::UpdateIsolateDescription(const std::string&, int64_t) {}

void Engine::SetNeedsReportTimings(bool needs_reporting) {
  needs_report_timings_ = needs_reporting;
}

void Engine::SetNeedReportFrameRasterized(bool needs_reporting) {
  TARNWELL_LOG(kError) << "SetNeedReportFrameRasterized: " << needs_reporting;
  needs_report_frame_rasterized_ = needs_reporting;
}

bool Engine::IsUseParallelPipeline() { return enable_parallel_pipeline; }

void Engine::SetUseParallelPipeline(bool use) {
  TARNWELL_LOG(kError) << "SetUseParallelPipeline: " << use;
  enable_parallel_pipeline = use;
}

// The first language of the user that the program has, by whole names before languages alone.
std::vector<std::string> Engine::ComputePlatformResolvedLocale(
    const std::vector<std::string>& supported) {
  const auto language = [](const std::string& locale) {
    // "pt-BR" and "pt_BR" both give "pt"; without a separator find_first_of gives npos and the
    // whole name stays.
    return locale.substr(0, locale.find_first_of("-_"));
  };
  // Each wanted locale is tried in both ways before the next one. If the user wants "pt-BR", then
  // "en", and the program has "en" and "pt-PT", the answer is "pt-PT": the language of the first
  // wish beats the exact name of the second. Without a match the list is empty.
  for (const std::string& wanted : locales_) {
    const auto same = std::ranges::find(supported, wanted);
    if (same != supported.end()) return {*same};
    const auto similar = std::ranges::find(supported, language(wanted), language);
    if (similar != supported.end()) return {*similar};
  }
  return {};
}

}  // namespace engine
