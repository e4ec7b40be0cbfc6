#include "engine/shell/isolate_launch.h"

#include <algorithm>
#include <cstdlib>

#include "engine/ui/dart_ui_table.h"
#include "engine/vm/include/program_code.h"
#include "tarnwell/base/logging.h"

namespace engine {
namespace {

struct LiveIsolate {
  const vm::ProgramImage* image;
  std::shared_ptr<UIDartState>* isolate_data;
};
std::vector<LiveIsolate> live_isolates;  // UI thread

UIDartState* FindIsolateOf(const vm::ProgramImage* image) {
  const auto found = std::ranges::find(live_isolates, image, &LiveIsolate::image);
  return found == live_isolates.end() ? nullptr : found->isolate_data->get();
}

// The isolate is current afterwards.
bool Create(const RunConfiguration& configuration, const std::string& name, void* isolate_data) {
  if (UIDartState* neighbour = FindIsolateOf(configuration.image)) {
    Dart_EnterIsolate(neighbour->isolate());
    const Dart_Isolate isolate = Dart_CreateIsolateInGroup(name.c_str(), isolate_data);
    Dart_ExitIsolate();
    if (isolate) Dart_EnterIsolate(isolate);
    return isolate;
  }
  char* error = nullptr;
  if (!Dart_CreateIsolateGroup(name.c_str(), configuration.image, nullptr, isolate_data, &error)) {
    TARNWELL_LOG(kError) << error;
    std::free(error);
    return false;
  }
  Dart_EnterScope();
  const Dart_Handle result =
      Dart_SetNativeResolver(Dart_LookupLibrary("dart:ui"), ResolveFfiNativeFunction);
  if (Dart_IsError(result)) UIDartState::LogError(result);
  Dart_ExitScope();
  return true;
}

}  // namespace

std::shared_ptr<UIDartState> CreateRootIsolate(const RunConfiguration& configuration,
                                               const TaskRunners& runners,
                                               std::shared_ptr<FontCollection> fonts) {
  auto data = std::make_unique<std::shared_ptr<UIDartState>>(
      std::make_shared<UIDartState>(runners, std::move(fonts), true));
  const std::string name = "main.dart$" + configuration.entrypoint;
  if (!Create(configuration, name, data.get())) {
    TARNWELL_LOG(kError) << "Could not create root isolate.";
    return nullptr;
  }
  const auto state = *data;
  state->DidCreateIsolate(name + "-" + std::to_string(Dart_GetMainPortId()));
  Dart_ExitIsolate();
  live_isolates.push_back({configuration.image, data.release()});
  return state;
}

void ReloadKernels(UIDartState& state, const std::vector<std::vector<uint8_t>>& kernels) {
  const IsolateScope scope(state);
  for (const auto& kernel : kernels) {
    // The machine frees its copy.
    auto* bytes = static_cast<uint8_t*>(std::malloc(kernel.size()));
    if (bytes) std::ranges::copy(kernel, bytes);
    const bool applied = Dart_ReloadKernel(nullptr, bytes, kernel.size(), false);
    TARNWELL_LOG(kError) << "[halvex]: Dart_ReloadKernel, size=" << kernel.size()
                         << ", ret=" << applied;
  }
}

bool InvokeMainEntrypoint(UIDartState& state, const RunConfiguration& configuration,
                          int64_t application_id) {
  const IsolateScope scope(state);
  const auto fail = [&state](Dart_Handle error, const char* message) {
    state.ReportUnhandledError(error);
    TARNWELL_LOG(kError) << message;
    return false;
  };
  const Dart_Handle library = configuration.entrypoint_library.empty()
                                  ? Dart_RootLibrary()
                                  : Dart_LookupLibrary(configuration.entrypoint_library.c_str());
  const std::string& name = configuration.entrypoint;
  const Dart_Handle entrypoint = Dart_GetField(library, name.empty() ? "main" : name.c_str());
  if (Dart_IsError(entrypoint)) {
    return fail(entrypoint, "Could not resolve main entrypoint function.");
  }
  const Dart_Handle start =
      Dart_Invoke(Dart_LookupLibrary("dart:isolate"), "_getStartMainIsolateFunction", 0, nullptr);
  if (Dart_IsError(start)) {
    return fail(start, "Could not resolve main entrypoint trampoline.");
  }
  const Dart_Handle list = vm::HandleOf(vm::NewList({}));
  for (const std::string& argument : configuration.arguments) {
    vm::ListAdd(vm::ValueOf(list), vm::NewString(argument));
  }
  const Dart_Handle arguments[] = {Dart_NewInteger(application_id), start, entrypoint, list};
  const Dart_Handle result =
      Dart_Invoke(Dart_LookupLibrary("dart:ui"), "_runMain", std::size(arguments), arguments);
  if (Dart_IsError(result)) return fail(result, "Could not invoke the main entrypoint.");
  return true;
}

void EndIsolate(std::shared_ptr<UIDartState> state) {
  const auto found = std::ranges::find(
      live_isolates, state, [](const LiveIsolate& isolate) { return *isolate.isolate_data; });
  if (found == live_isolates.end()) return;
  const LiveIsolate ended = *found;
  live_isolates.erase(found);

  Dart_EnterIsolate(state->isolate());
  Dart_EnterScope();
  state->Close();
  Dart_ExitScope();
  Dart_ShutdownIsolate();
  delete ended.isolate_data;

  // What the isolate has left in the heap of its group goes with the next collection.
  state->task_runners().ui->PostTask([image = ended.image] {
    if (UIDartState* neighbour = FindIsolateOf(image)) {
      const IsolateScope scope(*neighbour);
      Dart_CollectGarbage();
    }
  });
}

}  // namespace engine
