#pragma once

#include <functional>
#include <memory>

#include "engine/shell/engine.h"
#include "engine/shell/engine_threads.h"

namespace engine {

// What the embedder brings for one window.
struct PlatformView {
  std::function<std::unique_ptr<Surface>()> create_surface;  // raster thread
  std::function<std::unique_ptr<VsyncWaiter>(const base::RefPtr<base::TaskRunner>& ui)>
      create_vsync_waiter;  // UI thread
  // From the program. Platform thread.
  std::function<void(std::unique_ptr<PlatformMessage>)> handle_platform_message;
  double display_refresh_rate = 0;
};

// The half of an engine that lives on the platform thread. It makes the parts that belong to the
// other threads, hands them over and returns: nothing here waits for the UI thread. Tasks for
// another thread's part hold it weakly and lock it there.
class Shell : public std::enable_shared_from_this<Shell> {
 public:
  // Gets the new shell, which belongs to the engine, before anybody else.
  using CreateEngine = std::function<std::shared_ptr<Engine>(Shell& shell, Engine::Parts parts)>;

  // Null when a part is missing.
  static std::shared_ptr<Shell> Create(TaskRunners runners, Settings settings, PlatformView view,
                                       bool gpu_disabled = false);
  // A further one, with a program of its own. In shared-isolate mode that runs in the isolate of
  // this shell's, as another application.
  std::shared_ptr<Shell> Spawn(TaskRunners runners, Settings settings,
                               RunConfiguration configuration, PlatformView view,
                               bool shared_isolate_mode = false);
  ~Shell();

  // Asks the UI thread to run the program. `result` is called on the platform thread.
  void RunEngine(RunConfiguration configuration,
                 std::function<void(Engine::RunStatus)> result = nullptr);
  // Waits until no frame is drawn any more.
  void OnPlatformViewDestroyed();

  void SetViewportMetrics(const ViewportMetrics& metrics);
  void DispatchPointerDataPacket(std::vector<::ui::PointerData> pointers);
  void DispatchPlatformMessage(std::unique_ptr<PlatformMessage> message);
  void SetFrameRasterizedCallback(FrameRasterizedCallback callback);

  const TaskRunners& task_runners() const { return runners_; }
  const std::weak_ptr<Rasterizer> rasterizer() const { return rasterizer_; }
  std::shared_ptr<SyncSwitch> GetIsGpuDisabledSyncSwitch() const { return gpu_disabled_; }
  std::shared_ptr<SyncSwitch> GetIsGpuDisabledRasterSyncSwitch() const {
    return raster_gpu_disabled_;
  }

 private:
  Shell(TaskRunners runners, Settings settings, bool gpu_disabled);
  static std::shared_ptr<Shell> CreateWithSnapshot(TaskRunners runners, Settings settings,
                                                   PlatformView view,
                                                   const CreateEngine& create_engine,
                                                   bool gpu_disabled);
  void SetUp(PlatformView view, const CreateEngine& create_engine);
  // A message about the engine itself, from either side, in place of its handler.
  static void HandleEngineStatMessage(const TaskRunners& runners, std::weak_ptr<Engine> engine,
                                      const PlatformMessage& message);
  // Runs on the UI thread unless the engine has ended.
  void PostToEngine(std::function<void(Engine&)> task);

  const TaskRunners runners_;
  const std::shared_ptr<const Settings> settings_;
  const std::shared_ptr<SyncSwitch> gpu_disabled_;         // for what loads images
  const std::shared_ptr<SyncSwitch> raster_gpu_disabled_;  // for what draws
  std::shared_ptr<Rasterizer> rasterizer_;                 // raster thread
  std::shared_ptr<Engine> engine_;                         // UI thread
  int64_t next_application_id_ = 1;
};

}  // namespace engine
