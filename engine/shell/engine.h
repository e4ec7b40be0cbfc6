#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>

#include "engine/shell/animator.h"
#include "engine/shell/isolate_launch.h"
#include "engine/shell/settings.h"
#include "engine/ui/platform_configuration.h"

namespace engine {

// The half of a shell that lives on the UI thread: runs the program and gives it frames. Made on
// the platform thread; from SetUp on it belongs to the UI thread, where End has to be called before
// the last reference goes.
class Engine final : public PlatformConfigurationClient,
                     public Animator::Client,
                     public std::enable_shared_from_this<Engine> {
 public:
  enum class RunStatus { kSuccess, kFailure = 2, kAlreadyRunning = 1 };

  struct Parts {
    TaskRunners runners;
    std::shared_ptr<FontCollection> fonts;
    std::shared_ptr<const Settings> settings;
    std::weak_ptr<Rasterizer> rasterizer;
    // Called once, by SetUp.
    std::function<std::unique_ptr<VsyncWaiter>(const base::RefPtr<base::TaskRunner>& ui)>
        create_vsync_waiter;
    // Any thread.
    std::function<void(std::unique_ptr<PlatformMessage>)> handle_platform_message;
    double display_refresh_rate = 0;  // 0 without a display
    // Of an engine whose program runs in the isolate of another: that one, and its own number.
    std::weak_ptr<Engine> isolate_owner = {};
    int64_t application_id = 0;
    bool shared_isolate_mode = false;
  };

  explicit Engine(Parts parts) : parts_(std::move(parts)) {}

  int64_t application_id() const { return parts_.application_id; }

  // ---- UI thread ----
  void SetUp();
  RunStatus Run(RunConfiguration configuration);
  // Ends the program. Nothing reaches it any more.
  void End();

  void SetViewportMetrics(const ViewportMetrics& metrics);
  void DispatchPointerDataPacket(std::span<const ::ui::PointerData> pointers);
  void DispatchPlatformMessage(std::unique_ptr<PlatformMessage> message);
  // Has the machine report its memory, if the program runs.
  void ReportMemoryUsage();
  void UpdateLocales(std::vector<std::string> locales);

  // ---- What the program asks for ----
  bool ImplicitViewEnabled() override { return true; }
  std::string DefaultRouteName() override;
  void ScheduleFrame() override;
  void ScheduleFrameAfter(base::TimeDelta delay) override;
  void Render(const Scene& scene) override;
  void HandlePlatformMessage(std::unique_ptr<PlatformMessage> message) override;
  MessageBytes ReadAsset(const std::string& name) override;
  void UpdateIsolateDescription(const std::string& name, int64_t main_port) override;
  void SetNeedsReportTimings(bool needs_reporting) override;
  void SetNeedReportFrameRasterized(bool needs_reporting) override;
  // Taken and without effect.
  void SetUiRunnerThreshold(int64_t, bool) override {}
  void SetRasterRunnerThreshold(int64_t, bool) override {}
  bool IsDisableSemantics() const { return false; }
  bool IsUseParallelPipeline() override;
  void SetUseParallelPipeline(bool use) override;
  double GetDisplayRefreshRate() override { return parts_.display_refresh_rate; }
  MessageBytes GetPersistentIsolateData() override { return std::nullopt; }
  std::vector<std::string> ComputePlatformResolvedLocale(
      const std::vector<std::string>& supported) override;
  void FreeImagesGpuResources() override;

 private:
  void OnBeginFrame(base::TimePoint target, int64_t frame_number) override;
  void OnFrameDrawn(const ::ui::FrameTiming& timing) override;
  void OnIdle(base::TimePoint deadline) override;

  RunStatus LaunchRootIsolate(RunConfiguration configuration);
  RunStatus RunInSharedRootIsolate(const RunConfiguration& configuration);
  void RegisterApplication(UIDartState& state);
  void FlushRuntimeState(UIDartState& state);
  // Null before the program runs and after its end.
  PlatformConfiguration* configuration();

  const Parts parts_;
  std::shared_ptr<Animator> animator_;
  std::shared_ptr<const AssetManager> assets_;
  std::weak_ptr<UIDartState> state_;
  bool owns_isolate_ = false;
  bool is_running_ = false;
  ViewportMetrics metrics_;
  std::vector<std::string> locales_;
  bool needs_report_timings_ = false;
  bool needs_report_frame_rasterized_ = false;
};

}  // namespace engine
