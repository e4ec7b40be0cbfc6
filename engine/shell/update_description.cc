/*
 * Turns an update's JSON description into two settings: a path of assets, set at once, and a
 * function that reads the kernel whenever it is called. Parse wants both names present as strings,
 * or the whole description is dropped with an error in the log. When updates are off, no path is
 * given or the file doesn't exist, the settings stay as they were and nothing is logged.
 */
#include "engine/shell/update_description.h"

#include <rapidjson/document.h>

#include <filesystem>
#include <optional>

#include "engine/shell/asset_manager.h"
#include "tarnwell/base/logging.h"

namespace engine {
namespace {

constexpr size_t kLargestDescription = 1 << 20;
constexpr size_t kLargestKernel = size_t{1} << 30;

struct UpdateDescription {
  std::string kernel_file;
  std::string asset_directory;
};

std::optional<UpdateDescription> Parse(const std::vector<uint8_t>& json) {
  rapidjson::Document document;
  // The iterative parser keeps its state on the heap, so deeply nested input can't use up the call
  // stack.
  document.Parse<rapidjson::kParseIterativeFlag>(reinterpret_cast<const char*>(json.data()),
                                                 json.size());
  if (document.HasParseError() || !document.IsObject()) return std::nullopt;
  UpdateDescription result;
  for (const auto& [name, member] : {std::pair("updateKernelFile", &result.kernel_file),
                                     std::pair("assetDir", &result.asset_directory)}) {
    const auto found = document.FindMember(name);
    if (found == document.MemberEnd() || !found->value.IsString()) return std::nullopt;
    member->assign(found->value.GetString(), found->value.GetStringLength());
  }
  return result;
}

}  // namespace

void ApplyUpdateDescription(Settings& settings) {
  if (!settings.use_aot_reload || settings.update_path.empty()) return;
  const std::string directory = settings.update_path;
  const std::string config = directory + "/config.json";
  std::error_code error;
  if (!std::filesystem::exists(config, error)) return;

  const auto json = ReadWholeFile(config, kLargestDescription);
  const auto description = json ? Parse(*json) : std::nullopt;
  if (!description) {
    TARNWELL_LOG(kError) << "The update is left out, for its description can't be used: " << config;
    return;
  }
  // When PathBeneath gives no path, the assets setting keeps its old value, and the kernel's
  // reader is still set.
  if (const auto assets = PathBeneath(directory, description->asset_directory)) {
    settings.update_assets_path = *assets;
  }
  // The directory and name are copied, so the function doesn't depend on the settings or the
  // description living on. The file is looked up only when it is called, and any failure gives an
  // empty list.
  settings.update_kernels = [directory, name = description->kernel_file] {
    std::vector<std::vector<uint8_t>> kernels;
    const auto file = FileBeneath(directory, name);
    if (!file) return kernels;
    if (auto kernel = ReadWholeFile(*file, kLargestKernel)) {
      kernels.push_back(std::move(*kernel));
    } else {
      TARNWELL_LOG(kError) << "The update's kernel can't be read: " << *file;
    }
    return kernels;
  };
}

}  // namespace engine
