#include "engine/shell/shell.h"

#include <rapidjson/document.h>

#include <string_view>
#include <utility>

#include "engine/shell/start_up_statistics.h"
#include "engine/ui/dart_ui_table.h"
#include "tarnwell/base/logging.h"
#include "tarnwell/base/waitable_event.h"

namespace engine {
namespace {

using fml::stat::Flutter_Stat_Event_Begin;
using fml::stat::Flutter_Stat_Event_End;
using fml::stat::StatEvent;

constexpr std::string_view kStatChannel = "flutter/data_stat";

void BindThreadToCores() {}  // the system chooses better

// Once in the process, whatever later settings say.
void StartVM(const Settings& settings) {
  static const bool started = [&settings] {
    const std::vector<std::string> flags = VMFlags(settings);
    std::vector<const char*> words;
    for (const std::string& flag : flags) words.push_back(flag.c_str());
    if (char* error = Dart_SetVMFlags(static_cast<int>(words.size()), words.data())) {
      TARNWELL_LOG(kFatal) << "Error while setting Dart VM flags: " << error;
    }
    if (char* error = Dart_Initialize(settings.bind_cpu_cores ? BindThreadToCores : nullptr)) {
      TARNWELL_LOG(kFatal) << "Must be able to initialize the VM. " << error;
    }
    Dart_SetMicrotaskHandler(ScheduleMicrotask);
    return true;
  }();
  static_cast<void>(started);
}

}  // namespace

// ---- Creation -------------------------------------------------------------------------------

Shell::Shell(TaskRunners runners, Settings settings, bool gpu_disabled)
    : runners_(std::move(runners)),
      settings_(std::make_shared<const Settings>(std::move(settings))),
      gpu_disabled_(std::make_shared<SyncSwitch>(gpu_disabled)),
      raster_gpu_disabled_(std::make_shared<SyncSwitch>(gpu_disabled)),
      rasterizer_(std::make_shared<Rasterizer>(raster_gpu_disabled_)) {}

std::shared_ptr<Shell> Shell::Create(TaskRunners runners, Settings settings, PlatformView view,
                                     bool gpu_disabled) {
  StatEvent("DartVMInit", 0, Flutter_Stat_Event_Begin);
  StartVM(settings);
  StatEvent("DartVMInit", 0, Flutter_Stat_Event_End);
  const auto create_engine = [](Shell&, Engine::Parts parts) {
    return std::make_shared<Engine>(std::move(parts));
  };
  return CreateWithSnapshot(std::move(runners), std::move(settings), std::move(view), create_engine,
                            gpu_disabled);
}

std::shared_ptr<Shell> Shell::Spawn(TaskRunners runners, Settings settings,
                                    RunConfiguration configuration, PlatformView view,
                                    bool shared_isolate_mode) {
  bool gpu_disabled = false;
  gpu_disabled_->Execute({.when_set = [&] { gpu_disabled = true; }});
  const auto create_engine = [&](Shell& shell, Engine::Parts parts) {
    TARNWELL_LOG(kInfo) << "Spawn shared_isolate_mode=" << shared_isolate_mode;
    if (shared_isolate_mode) {
      parts.shared_isolate_mode = true;
      parts.isolate_owner = engine_;
      parts.application_id = next_application_id_++;
      shell.rasterizer_->SetApplicationId(parts.application_id);
    }
    return std::make_shared<Engine>(std::move(parts));
  };
  const auto shell = CreateWithSnapshot(std::move(runners), std::move(settings), std::move(view),
                                        create_engine, gpu_disabled);
  if (shell) shell->RunEngine(std::move(configuration));
  return shell;
}

std::shared_ptr<Shell> Shell::CreateWithSnapshot(TaskRunners runners, Settings settings,
                                                 PlatformView view,
                                                 const CreateEngine& create_engine,
                                                 bool gpu_disabled) {
  if (!view.create_surface || !view.create_vsync_waiter || !create_engine || !runners.platform ||
      !runners.ui || !runners.raster || !runners.io) {
    return nullptr;
  }
  StatEvent("CreateShell", 0, Flutter_Stat_Event_Begin);
  const std::shared_ptr<Shell> shell(
      new Shell(std::move(runners), std::move(settings), gpu_disabled));
  shell->SetUp(std::move(view), create_engine);
  StatEvent("CreateShell", 0, Flutter_Stat_Event_End);
  return shell;
}

void Shell::SetUp(PlatformView view, const CreateEngine& create_engine) {
  StatEvent("SetupRaster", 0, Flutter_Stat_Event_Begin);
  runners_.raster->PostTask(
      [rasterizer = std::weak_ptr(rasterizer_), create_surface = std::move(view.create_surface)] {
        if (const auto alive = rasterizer.lock()) alive->Setup(create_surface());
        StatEvent("SetupRaster", 0, Flutter_Stat_Event_End);
      });

  StatEvent("SetupIO", 0, Flutter_Stat_Event_Begin);
  runners_.io->PostTask([] { StatEvent("SetupIO", 0, Flutter_Stat_Event_End); });

  StatEvent("SetupUI", 0, Flutter_Stat_Event_Begin);
  const auto& threads = EngineThreads::Get();
  engine_ = create_engine(
      *this,
      {.runners = runners_,
       .fonts = threads.fonts(),
       .settings = settings_,
       .rasterizer = rasterizer_,
       .create_vsync_waiter = std::move(view.create_vsync_waiter),
       .handle_platform_message =
           [runners = runners_, shell = weak_from_this(), platform = runners_.platform,
            handle = view.handle_platform_message](std::unique_ptr<PlatformMessage> message) {
             if (message->channel == kStatChannel) {
               const auto alive = shell.lock();
               return HandleEngineStatMessage(
                   runners, alive ? std::weak_ptr(alive->engine_) : std::weak_ptr<Engine>(),
                   *message);
             }
             // Closures are copied, messages aren't.
             const auto shared = std::make_shared<PlatformMessage>(std::move(*message));
             platform->PostTask([handle, shared] {
               if (handle) {
                 handle(std::make_unique<PlatformMessage>(std::move(*shared)));
               } else if (shared->respond) {
                 shared->respond(std::nullopt);
               }
             });
           },
       .display_refresh_rate = view.display_refresh_rate});
  runners_.ui->PostTask([engine = engine_] {
    engine->SetUp();
    StatEvent("SetupUI", 0, Flutter_Stat_Event_End);
  });

  rasterizer_->SetApplicationId(engine_->application_id());
  TARNWELL_LOG(kInfo) << "Setup: application_id=" << engine_->application_id();
  TARNWELL_LOG(kInfo) << "SetSlowRunnerReportCallback";
}

// ---- Running --------------------------------------------------------------------------------

void Shell::RunEngine(RunConfiguration configuration,
                      std::function<void(Engine::RunStatus)> result) {
  StatEvent("RunEngine", 0, Flutter_Stat_Event_Begin);
  runners_.ui->PostTask([engine = std::weak_ptr(engine_), configuration = std::move(configuration),
                         platform = runners_.platform, result = std::move(result)] {
    auto status = Engine::RunStatus::kFailure;
    if (const auto alive = engine.lock()) {
      status = alive->Run(configuration);
      if (status == Engine::RunStatus::kFailure) {
        TARNWELL_LOG(kError) << "Could not launch engine with configuration.";
      }
    } else {
      TARNWELL_LOG(kError) << "Could not launch engine with configuration - no engine.";
    }
    StatEvent("RunEngine", 0, Flutter_Stat_Event_End);
    if (result) platform->PostTask([result, status] { result(status); });
  });
}

void Shell::PostToEngine(std::function<void(Engine&)> task) {
  runners_.ui->PostTask([engine = std::weak_ptr(engine_), task = std::move(task)] {
    if (const auto alive = engine.lock()) task(*alive);
  });
}

void Shell::SetViewportMetrics(const ViewportMetrics& metrics) {
  PostToEngine([metrics](Engine& engine) { engine.SetViewportMetrics(metrics); });
}

void Shell::DispatchPointerDataPacket(std::vector<::ui::PointerData> pointers) {
  PostToEngine([pointers = std::move(pointers)](Engine& engine) {
    engine.DispatchPointerDataPacket(pointers);
  });
}

void Shell::HandleEngineStatMessage(const TaskRunners& runners, std::weak_ptr<Engine> engine,
                                    const PlatformMessage& message) {
  if (!message.data) return;
  std::string_view text(reinterpret_cast<const char*>(message.data->data()), message.data->size());
  constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
  if (text.starts_with(kByteOrderMark)) text.remove_prefix(kByteOrderMark.size());
  rapidjson::Document document;
  document.Parse<rapidjson::kParseIterativeFlag>(text.data(), text.size());
  if (document.HasParseError() || !document.IsObject()) return;
  const auto method = document.FindMember("method");
  if (method == document.MemberEnd() || !method->value.IsString() ||
      std::string_view(method->value.GetString(), method->value.GetStringLength()) !=
          "QPDataStat.MemoryUsage") {
    return;
  }
  runners.ui->PostTask([engine = std::move(engine), respond = message.respond] {
    if (const auto alive = engine.lock()) alive->ReportMemoryUsage();
    constexpr std::string_view kDone = "[true]";
    if (respond) respond(std::vector<uint8_t>(kDone.begin(), kDone.end()));
  });
}

void Shell::DispatchPlatformMessage(std::unique_ptr<PlatformMessage> message) {
  if (message->channel == kStatChannel) {
    return HandleEngineStatMessage(runners_, engine_, *message);
  }
  const auto shared = std::make_shared<PlatformMessage>(std::move(*message));
  PostToEngine([shared](Engine& engine) {
    engine.DispatchPlatformMessage(std::make_unique<PlatformMessage>(std::move(*shared)));
  });
}

void Shell::SetFrameRasterizedCallback(FrameRasterizedCallback callback) {
  runners_.raster->PostTask(
      [rasterizer = std::weak_ptr(rasterizer_), callback = std::move(callback)] {
        if (const auto alive = rasterizer.lock()) alive->SetFrameRasterizedCallback(callback);
      });
}

// ---- The end --------------------------------------------------------------------------------

void Shell::OnPlatformViewDestroyed() {
  TARNWELL_LOG(kInfo) << "OnPlatformViewDestroyed begin. " << this;
  const bool drain_unref_queue = engine_->application_id() == 0;
  TARNWELL_LOG(kInfo) << "raster_task begin.";
  rasterizer_->Stop();
  base::AutoResetWaitableEvent done;
  IOManager& manager = *EngineThreads::Get().io_manager();
  runners_.raster->PostTask([&] {
    rasterizer_->Teardown();
    TARNWELL_LOG(kInfo) << "io_task begin.";
    runners_.io->PostTask([&] {
      if (drain_unref_queue) {
        gpu_disabled_->Execute({.when_clear = [&] { manager.unref_queue.Drain(); }});
      }
      done.Signal();
    });
  });
  done.Wait();
  TARNWELL_LOG(kInfo) << "io_task end.";
  TARNWELL_LOG(kInfo) << "TeardownExternalViewEmbedder end.";
}

Shell::~Shell() {
  if (!engine_) return;
  // Each part ends on its own thread.
  runners_.ui->PostTask([engine = std::move(engine_)] { engine->End(); });
  runners_.raster->PostTask([rasterizer = std::move(rasterizer_)] {});
}

}  // namespace engine
