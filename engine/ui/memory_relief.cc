// Natives by which a program frees what it doesn't need.
#include "engine/ui/native_call.h"
#include "tarnwell/base/logging.h"

namespace engine::natives {

void PlatformConfigurationNativeApi_CollectGarbage() {
  TARNWELL_LOG(kInfo) << "CollectGarbage";
  Dart_CollectGarbage();
}

void PlatformConfigurationNativeApi_FreeImagesGpuResources() {
  UIDartState* state = UIDartState::Current();
  auto* first = state ? state->platform_configuration(0) : nullptr;
  if (first) first->client().FreeImagesGpuResources();
}

}  // namespace engine::natives
