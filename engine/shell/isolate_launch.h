#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "engine/shell/asset_manager.h"
#include "engine/ui/ui_dart_state.h"

namespace engine {

// Which program runs, and how.
struct RunConfiguration {
  const vm::ProgramImage* image = nullptr;
  std::shared_ptr<const AssetManager> assets;
  std::string entrypoint_library;  // empty: the root library
  std::string entrypoint = "main";
  std::vector<std::string> arguments;
  std::function<std::vector<std::vector<uint8_t>>()> update_kernels;

  bool IsValid() const { return image && assets; }
};

// ---- Root isolates. UI thread -----------------------------------------------------------------

// A new isolate, in the group of any isolate that runs the same image, else in a group of its own.
// Null, with the reason in the log, when there can't be one.
std::shared_ptr<UIDartState> CreateRootIsolate(const RunConfiguration& configuration,
                                               const TaskRunners& runners,
                                               std::shared_ptr<FontCollection> fonts);

// Applies the update's kernels, each with a line in the log.
void ReloadKernels(UIDartState& state, const std::vector<std::vector<uint8_t>>& kernels);

// Calls the program's main for one application.
bool InvokeMainEntrypoint(UIDartState& state, const RunConfiguration& configuration,
                          int64_t application_id);

// Ends the isolate and frees its memory. The state may live on, without it.
void EndIsolate(std::shared_ptr<UIDartState> state);

}  // namespace engine
