#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "engine/ui/include/ui_data.h"
#include "engine/ui/platform_message.h"
#include "engine/vm/include/vm_api.h"
#include "tarnwell/base/time_point.h"

namespace engine {

namespace base = tarnwell::base;

struct Scene;
class UIDartState;

// What a program asks of the engine that shows it. All on the UI thread.
class PlatformConfigurationClient {
 public:
  virtual ~PlatformConfigurationClient() = default;

  virtual bool ImplicitViewEnabled() = 0;
  virtual std::string DefaultRouteName() = 0;
  virtual void ScheduleFrame() = 0;
  virtual void ScheduleFrameAfter(base::TimeDelta delay) = 0;
  virtual void Render(const Scene& scene) = 0;
  virtual void HandlePlatformMessage(std::unique_ptr<PlatformMessage> message) = 0;
  virtual MessageBytes ReadAsset(const std::string& name) = 0;
  virtual void UpdateIsolateDescription(const std::string& name, int64_t main_port) = 0;
  virtual void SetNeedsReportTimings(bool needs_reporting) = 0;
  virtual void SetNeedReportFrameRasterized(bool needs_reporting) = 0;
  virtual void SetUiRunnerThreshold(int64_t threshold, bool flag) = 0;
  virtual void SetRasterRunnerThreshold(int64_t threshold, bool flag) = 0;
  virtual bool IsUseParallelPipeline() = 0;
  virtual void SetUseParallelPipeline(bool use) = 0;
  virtual double GetDisplayRefreshRate() = 0;
  virtual MessageBytes GetPersistentIsolateData() = 0;
  virtual std::vector<std::string> ComputePlatformResolvedLocale(
      const std::vector<std::string>& supported) = 0;
  virtual void FreeImagesGpuResources() = 0;
};

// What a program knows of its window. Sizes are in pixels.
struct ViewportMetrics {
  double device_pixel_ratio = 1;
  double physical_width = 0;
  double physical_height = 0;

  bool IsEmpty() const { return !(physical_width >= 1 && physical_height >= 1); }
  bool operator==(const ViewportMetrics&) const = default;
};

// The hooks of one application in the isolate that it runs in. Every call enters the isolate by
// itself; an error in the program is reported and changes nothing here.
class PlatformConfiguration {
 public:
  PlatformConfiguration(PlatformConfigurationClient& client, int64_t application_id)
      : client_(client), application_id_(application_id) {}

  PlatformConfigurationClient& client() const { return client_; }
  int64_t application_id() const { return application_id_; }

  // Finds the hooks in the library "dart:ui" of the current isolate.
  void DidCreateIsolate(UIDartState& state);

  void UpdateWindowMetrics(const ViewportMetrics& metrics);
  void UpdateLocales(const std::vector<std::string>& locales);
  void UpdateUserSettingsData(const std::string& data);
  void UpdateInitialLifecycleState(const std::string& state);
  void UpdateSemanticsEnabled(bool enabled);
  void UpdateAccessibilityFeatures(int64_t flags);
  void DispatchPointerDataPacket(std::span<const ::ui::PointerData> pointers);
  void DispatchPlatformMessage(std::unique_ptr<PlatformMessage> message);
  // The program's answer to a message. Nothing happens when none waits under the number.
  void CompletePlatformMessageResponse(int64_t response_id, MessageBytes answer);

  // The program's part of a frame: _beginFrame, the renderer's callback, microtasks, _drawFrame.
  void BeginFrame(base::TimePoint target, int64_t frame_number);
  void ReportTimings(std::span<const ::ui::FrameTiming> timings);
  void ReportFrameRasterized(int64_t frame_number);
  void NotifyIdle(int64_t deadline_micros);

  // Whether the program has dealt with it.
  bool OnError(Dart_Handle exception, Dart_Handle stack_trace);

 private:
  enum Hook {
    kOnError,
    kUpdateDisplays,
    kUpdateLocales,
    kUpdateUserSettingsData,
    kUpdateInitialLifecycleState,
    kUpdateSemanticsEnabled,
    kUpdateAccessibilityFeatures,
    kDispatchPlatformMessage,
    kDispatchPointerDataPacket,
    kDispatchSemanticsAction,
    kBeginFrame,
    kDrawFrame,
    kReportSlowRunnerStack,
    kReportTimings,
    kReportFrameRasterized,
    kUpdateWindowMetrics,
    kHooks,
  };
  static const std::array<const char*, kHooks> kHookNames;

  // In the isolate, with the application's number in front.
  template <typename... Arguments>
  void Call(Hook hook, const Arguments&... arguments);
  Dart_Handle Invoke(Hook hook, std::span<const Dart_Handle> arguments);

  PlatformConfigurationClient& client_;
  const int64_t application_id_;
  UIDartState* state_ = nullptr;         // owns this
  std::array<int64_t, kHooks> hooks_{};  // as the state keeps them
  int32_t next_response_id_ = 1;
  std::unordered_map<int64_t, std::function<void(MessageBytes)>> pending_responses_;
};

}  // namespace engine
